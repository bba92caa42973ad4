// A stream on JACK devices: ports of our client, connected to those of one device for each side. While there is no
// server, a timer calls the procedure instead.
#pragma once

#include <array>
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
    // Returns null if the device lacks what the setup asks for, or its ports are in use.
    static std::unique_ptr<JackStream> open(JackDevices& owner, std::shared_ptr<JackDevice> device,
        AudioStreamSetup setup);
    ~JackStream() override;

    bool start() override;
    void stop() override;
    bool moveTo(AudioSide side, const std::shared_ptr<AudioDevice>& device) override;
    bool takeOverload() override;

    // The caller of this and the next four holds the owner's mutex.
    bool isOn(const JackDevice& device, AudioSide side) const { return m_devices[size_t(side)].get() == &device; }
    // Connects the ports of a device in use anew if they are others by now.
    void connectChangedPorts();
    bool hasLostOutput() const;
    // Moves to `next` if AudioStreamSetup::replacesLostOutput is set.
    void replaceLostOutput(const std::shared_ptr<JackDevice>& next);
    // True if the stream has outputs and none is connected.
    bool isOutputUnconnected() const;

    // Called on JACK's real-time thread.
    void play(const JackCycle& cycle);

    // Runs the timer only while the stream is started and there is no server. The caller holds the owner's mutex.
    void updateClock(bool hasServer);

private:
    struct Channel {
        std::shared_ptr<JackPort> port;
        std::vector<float> spare;  // used while the port has no buffer
    };
    using Channels = std::vector<Channel>;

    JackStream(JackDevices& owner, const std::shared_ptr<JackDevice>& device, AudioStreamSetup setup);
    Channels makeChannels(AudioSide side, const JackDevice& device, const AudioStreamSetup& setup) const;
    bool hasChannelsFor(const JackDevice& device, AudioSide side);
    void connectTo(const std::shared_ptr<JackDevice>& next, AudioSide side);
    void keepChanges(AudioSide side, bool mayBeUnconnected);
    Channels& channelsOf(AudioSide side) { return side == AudioSide::Input ? m_inputs : m_outputs; }
    void shareSpeaker(uint32_t frames);
    void playOnClock();

    JackDevices& m_owner;
    // By AudioSide; null: none. Guarded by the owner's mutex, like the next.
    std::array<std::shared_ptr<JackDevice>, 2> m_devices;
    std::array<std::vector<std::string>, 2> m_ports;  // of these devices, when they were connected
    std::atomic<size_t> m_sharedSpeaker = 0;          // the output that also plays the next channel, from 1; 0: none
    const uint32_t m_frames;
    const bool m_replacesLostOutput;
    Channels m_inputs;
    Channels m_outputs;
    std::vector<const float*> m_inputBuffers;
    std::vector<float*> m_outputBuffers;
    Reblocker m_reblocker;
    std::atomic<bool> m_isStarted = false;
    BlockClock m_clock;
};
