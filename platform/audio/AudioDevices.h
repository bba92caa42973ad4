// The machine's audio devices: those of the JACK server, when one runs, and one that needs no hardware, which is always
// there. From any thread but those that play.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "platform/audio/AudioDevice.h"
#include "platform/base/Bytes.h"

class JackClient;
class NullDevice;

// What an event is about. Makers' own properties keep their own codes.
enum class AudioProperty : uint32_t {
    // of a device
    Rate = bytes::fourCC("nsrt"),
    Alive = bytes::fourCC("livn"),
    Volume = bytes::fourCC("volm"),
    Format = bytes::fourCC("pft "),
    ChannelName = bytes::fourCC("chnm"),
    BlockSizes = bytes::fourCC("fsz#"),
    Configuration = bytes::fourCC("diff"),  // so much changed that streams should be opened anew
    // of the whole list; `device` is 0
    Devices = bytes::fourCC("dev#"),
    DefaultOutput = bytes::fourCC("dOut"),
    DefaultInput = bytes::fourCC("dIn "),
};

struct AudioEvent {
    AudioDeviceId device = 0;
    AudioProperty property {};
    AudioSide side = AudioSide::Output;
    uint32_t channel = 0;
};

class AudioDevices {
public:
    // Without `jack` there is only the null device. `jack` outlives the object.
    explicit AudioDevices(JackClient* jack = nullptr);
    ~AudioDevices();
    AudioDevices(const AudioDevices&) = delete;
    AudioDevices& operator=(const AudioDevices&) = delete;

    // The program's devices, for code that nobody hands them to: the object that lives, or null.
    static AudioDevices* current();

    // The null device stands last.
    std::vector<std::shared_ptr<AudioDevice>> devices() const;
    // Null when there is no such device (any more).
    std::shared_ptr<AudioDevice> find(AudioDeviceId id) const;
    std::shared_ptr<AudioDevice> findUniqueId(const std::string& uniqueId) const;
    // The device that the system prefers; the null device when there is no other.
    std::shared_ptr<AudioDevice> defaultDevice(AudioSide side) const;
    NullDevice& nullDevice() const;

    // Calls `hear` for every event, on a thread of its own, until the returned object goes; no call runs afterwards.
    [[nodiscard]] std::shared_ptr<void> listen(std::function<void(const AudioEvent&)> hear);

    // For devices of another kind, such as those that tests make up: lists one, takes one from the list, tells listeners.
    void add(std::shared_ptr<AudioDevice> device);
    void remove(AudioDeviceId id);
    void post(const AudioEvent& event);

private:
    class Implementation;
    std::unique_ptr<Implementation> m_implementation;
};
