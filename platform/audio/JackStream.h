// A stream on a JACK device: ports of the program's client that are connected to those of the device. While there is no
// server, a clock calls the procedure in its place.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "platform/audio/BlockClock.h"
#include "platform/audio/JackDevice.h"
#include "platform/audio/Reblocker.h"
#include "platform/jack/JackClient.h"

class JackDevices;

class JackStream : public AudioStream {
public:
    // Null when the device lacks what is asked for, or has it in use.
    static std::unique_ptr<JackStream> open(JackDevices& owner, std::shared_ptr<JackDevice> device,
        AudioStreamSetup setup);
    ~JackStream() override;

    bool start() override;
    void stop() override;

    const JackDevice& device() const { return *m_device; }
    // It has outputs, and none of them leads anywhere.
    bool isOutputUnconnected() const;

    // On JACK's thread.
    void play(const JackCycle& cycle);

    // Lets the clock run exactly while the stream is started and there is no server. Under the owner's mutex.
    void updateClock(bool hasServer);

private:
    struct Channel {
        std::shared_ptr<JackPort> port;
        std::vector<float> spare;  // in place of the port's buffer when it has none
    };
    using Channels = std::vector<Channel>;

    JackStream(JackDevices& owner, std::shared_ptr<JackDevice> device, AudioStreamSetup setup);
    Channels makeChannels(AudioSide side, bool isUsed) const;
    void playOnClock();

    JackDevices& m_owner;
    const std::shared_ptr<JackDevice> m_device;
    const uint32_t m_frames;
    Channels m_inputs;
    Channels m_outputs;
    std::vector<const float*> m_inputBuffers;
    std::vector<float*> m_outputBuffers;
    Reblocker m_reblocker;
    std::atomic<bool> m_isStarted = false;
    BlockClock m_clock;
};
