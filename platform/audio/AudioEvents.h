// Changes of audio devices, delivered to listeners on a notification thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "platform/base/Bytes.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Listeners.h"
#include "platform/base/Semaphore.h"

using AudioDeviceId = uint32_t;  // 0: no device

enum class AudioSide : uint8_t { Output, Input };

// What has changed. Vendor-specific properties use their own codes.
enum class AudioProperty : uint32_t {
    // of a device
    Rate = bytes::fourCC("nsrt"),
    Alive = bytes::fourCC("livn"),
    Volume = bytes::fourCC("volm"),
    Gain = bytes::fourCC("vold"),
    GainRange = bytes::fourCC("vdb#"),
    Mute = bytes::fourCC("mute"),
    DataSource = bytes::fourCC("ssrc"),
    ClockSource = bytes::fourCC("csrc"),
    Format = bytes::fourCC("pft "),
    ChannelName = bytes::fourCC("chnm"),
    BlockSizes = bytes::fourCC("fsz#"),
    Configuration = bytes::fourCC("diff"),  // streams should be reopened
    Connections = bytes::fourCC("conn"),    // see AudioDevice::isOutputUnconnected
    // of the whole list; `device` is 0
    Devices = bytes::fourCC("dev#"),
    DefaultOutput = bytes::fourCC("dOut"),
    DefaultInput = bytes::fourCC("dIn "),
};

struct AudioEvent {
    AudioDeviceId device = 0;
    AudioProperty property {};
    AudioSide side = AudioSide::Output;
    std::optional<uint32_t> channel = {};  // none: all inputs or outputs
};

class AudioEvents {
public:
    AudioEvents();
    ~AudioEvents() { end(); }
    AudioEvents(const AudioEvents&) = delete;
    AudioEvents& operator=(const AudioEvents&) = delete;

    // Queues the event for all listeners and returns at once; order is kept. Not real-time safe.
    void post(const AudioEvent& event);

    // Listens until the token is destroyed, which waits for a running call.
    [[nodiscard]] std::shared_ptr<void> listen(std::function<void(const AudioEvent&)> hear);

    // Stops delivery for good. Never call it from a listener.
    void end();

private:
    Listeners<AudioEvent> m_listeners;
    HandoffQueue<AudioEvent> m_waiting {16};
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;
    std::thread m_thread;
};
