// An audio device: what is known about it, and streams that play through it.
//
//     AudioStreamSetup setup { .hasInputs = true, .hasOutputs = true, .frames = device->blockSizes().clamp(512) };
//     setup.procedure = [](const AudioBlock& block) { ... };
//     auto stream = device->open(std::move(setup));
//     if (stream && stream->start()) ...
//
// Properties that a device lacks read as std::nullopt, false or an empty list; so do all properties of a device that is
// gone. Unless noted, thread-safe but not real-time safe.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/audio/AudioEvents.h"

template <typename T>
struct AudioRange {
    T minimum {};
    T maximum {};

    bool contains(T value) const { return value >= minimum && value <= maximum; }
    T clamp(T value) const { return std::clamp(value, minimum, maximum); }
    bool operator==(const AudioRange&) const = default;
};

// Samples are floats in one buffer per channel, whatever the hardware takes.
struct AudioFormat {
    double rate = 0;
    uint32_t channels = 0;

    bool operator==(const AudioFormat&) const = default;
};

// A socket, a microphone or a clock that a device can be switched to.
struct AudioSource {
    uint32_t code = 0;
    std::string name;

    bool operator==(const AudioSource&) const = default;
};

struct AudioBlock {
    uint32_t frames = 0;                    // the same number in every call of a stream
    std::span<const float* const> inputs;   // one buffer per channel
    std::span<float* const> outputs;        // one buffer per channel, cleared before the call
};

struct AudioStreamSetup {
    bool hasInputs = false;
    bool hasOutputs = false;
    // Channels that the stream has at least, by AudioSide, if it can move: room for larger devices. Those that the
    // present device lacks are silent.
    std::array<uint32_t, 2> minimumChannels {};
    uint32_t frames = 0;
    // If its output device disappears, a stream that can move continues on the default one at once, without waiting for
    // the caller, who may be busy. The caller then confirms this, or decides otherwise, with moveTo().
    bool replacesLostOutput = false;
    // Called on the device's real-time thread: no locks, no allocation, no system calls.
    std::function<void(const AudioBlock&)> procedure;
};

class AudioDevice;

// Keeps a procedure registered with a device, from open() until the stream is destroyed. Destroy it before
// AudioDevices.
class AudioStream {
public:
    virtual ~AudioStream() = default;

    // Starts calling the procedure. Returns false if the device is gone.
    virtual bool start() = 0;

    // Blocks until the procedure has returned; it is not called afterwards. The ports stay connected. Never call it
    // from within the procedure.
    virtual void stop() = 0;

    // Takes the sound of one side from or to another device while the stream plays on; null: none. No more than a
    // period is lost. Returns false if that needs a new stream: see AudioDevice::hasMovableStreams().
    virtual bool moveTo(AudioSide, const std::shared_ptr<AudioDevice>&) { return false; }

    // True once after sound was lost because the procedure took too long. Call it on one thread.
    virtual bool takeOverload() { return false; }
};

class AudioDevice {
public:
    virtual ~AudioDevice() = default;

    // Never 0. Constant while the program runs, but not across runs.
    AudioDeviceId id() const { return m_id; }

    virtual std::string name() const = 0;
    // Constant across runs, so it can be stored.
    virtual std::string uniqueId() const = 0;
    virtual std::optional<std::string> modelId() const { return {}; }
    // A text to store that recognises the device under another name, as another profile gives it, and in another
    // socket. Empty if only its name is known.
    virtual std::string hardwareId() const { return {}; }
    // Whether hardwareId() has once returned this text for the same device.
    virtual bool hasHardwareId(const std::string& /* id */) const { return false; }
    virtual std::optional<std::string> manufacturer() const { return {}; }
    virtual std::optional<std::string> configurationApplication() const { return {}; }
    // A four-character code; 'bltn' marks a device that is part of the machine.
    virtual std::optional<uint32_t> transport() const { return {}; }
    virtual std::vector<AudioDeviceId> subDevices() const { return {}; }
    virtual bool isAlive() const { return true; }
    // True if a stream is playing but all of its outputs have been disconnected, for instance with a patchbay.
    virtual bool isOutputUnconnected() const { return false; }
    // Devices with the same number share a clock. 0: unknown.
    virtual uint32_t clockDomain() const { return 0; }

    // The formats to choose from; empty if the device has no inputs or outputs, respectively.
    virtual std::vector<AudioFormat> formats(AudioSide side) const = 0;
    virtual std::optional<AudioFormat> format(AudioSide side) const = 0;
    virtual bool setFormat(AudioSide side, const AudioFormat& format) = 0;
    virtual std::vector<AudioRange<double>> rates() const = 0;
    virtual std::optional<double> rate() const = 0;
    virtual bool setRate(double rate) = 0;

    // Block sizes, in frames, that a stream can have without extra delay. Where another program decides, there is only
    // one, which can change at any time: open streams then keep their block size, at the price of some delay, until
    // they are reopened.
    virtual AudioRange<uint32_t> blockSizes() const = 0;
    // Requests another block size from a server that is shared with other programs. It changes for all of them, so call
    // this only when the user asks for it.
    virtual bool requestBlockSize(uint32_t frames) = 0;

    // Latency in frames between the connector and the stream, without the stream's own block.
    virtual std::optional<uint32_t> latency(AudioSide side) const = 0;
    virtual std::optional<uint32_t> safetyOffset(AudioSide) const { return {}; }

    // Channels count from 0.
    virtual std::optional<std::string> channelName(AudioSide, uint32_t /* channel */) const { return {}; }
    virtual std::optional<std::string> streamName(AudioSide, uint32_t /* channel */) const { return {}; }
    // Volumes range from 0 to 1. Without a channel: the master volume of all inputs or outputs.
    virtual std::optional<float> volume(AudioSide, std::optional<uint32_t> /* channel */) const { return {}; }
    virtual bool setVolume(AudioSide, std::optional<uint32_t> /* channel */, float) { return false; }
    virtual std::optional<AudioRange<double>> decibels(AudioSide, std::optional<uint32_t> /* channel */) const
    {
        return {};
    }
    // The same volume in dB, within the range that decibels() returns.
    virtual std::optional<float> gain(AudioSide, std::optional<uint32_t> /* channel */) const { return {}; }
    virtual bool setGain(AudioSide, std::optional<uint32_t> /* channel */, float /* decibels */) { return false; }
    virtual std::optional<bool> isMuted(AudioSide) const { return {}; }
    virtual bool setMuted(AudioSide, bool) { return false; }
    // The selected connector or microphone, as a four-character code, and the available ones.
    virtual std::optional<uint32_t> dataSource(AudioSide) const { return {}; }
    virtual std::vector<AudioSource> dataSources(AudioSide) const { return {}; }
    virtual bool setDataSource(AudioSide, uint32_t /* code */) { return false; }
    // The selected clock source, and the available ones.
    virtual std::optional<uint32_t> clockSource() const { return {}; }
    virtual std::vector<AudioSource> clockSources() const { return {}; }

    // Vendor-specific properties by four-character code, as raw bytes in the driver's own format.
    virtual std::optional<std::vector<uint8_t>> makersProperty(uint32_t /* code */, AudioSide,
        std::optional<uint32_t> /* channel */) const
    {
        return {};
    }
    virtual bool setMakersProperty(uint32_t /* code */, AudioSide, std::optional<uint32_t> /* channel */,
        std::span<const uint8_t>)
    {
        return false;
    }

    // True if a stream can have its inputs and outputs on any two devices of this kind, and move between them. On the
    // null device it then runs on, unconnected.
    virtual bool hasMovableStreams() const { return false; }
    // Returns a stopped stream, or null if the device is gone, in use, or lacks what the setup asks for.
    virtual std::unique_ptr<AudioStream> open(AudioStreamSetup setup) = 0;

protected:
    // Notifies the listeners of AudioDevices; does nothing until the device is in its list.
    void announce(
        AudioProperty property, AudioSide side = AudioSide::Output, std::optional<uint32_t> channel = {}) const
    {
        if (const auto events = m_events.lock())
            events->post({m_id, property, side, channel});
    }

private:
    friend class AudioDevices;
    AudioDeviceId m_id = 0;
    std::weak_ptr<AudioEvents> m_events;
};
