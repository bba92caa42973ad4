// An audio device: what is known about it, and streams that play through it.
//
//     AudioStreamSetup setup { .hasInputs = true, .hasOutputs = true, .frames = device->blockSizes().clamp(512) };
//     setup.procedure = [](const AudioBlock& block) { ... };
//     auto stream = device->open(std::move(setup));
//     if (stream && stream->start()) ...
//
// A property that a device does not have answers std::nullopt, false or an empty list; that is also what all of them do
// once the device is gone. Everything here is called from any thread but those that play.
#pragma once

#include <algorithm>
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
    uint32_t frames = 0;
    // Called on the device's thread, which plays: no locks, no allocation, no system calls.
    std::function<void(const AudioBlock&)> procedure;
};

// A procedure's place in a device, from open() to the object's end. It outlives no AudioDevices.
class AudioStream {
public:
    virtual ~AudioStream() = default;

    // From now on the procedure is called. False when the device is gone.
    virtual bool start() = 0;

    // When it returns, the procedure is not running and will not be called. What is connected to the stream stays
    // connected. Not from within the procedure.
    virtual void stop() = 0;
};

class AudioDevice {
public:
    virtual ~AudioDevice() = default;

    // Stays for the whole run; never 0.
    AudioDeviceId id() const { return m_id; }

    virtual std::string name() const = 0;
    // The same in every run.
    virtual std::string uniqueId() const = 0;
    virtual std::optional<std::string> modelId() const { return {}; }
    virtual std::optional<std::string> manufacturer() const { return {}; }
    virtual std::optional<std::string> configurationApplication() const { return {}; }
    // A four-character code; 'bltn' marks a device that is part of the machine.
    virtual std::optional<uint32_t> transport() const { return {}; }
    virtual std::vector<AudioDeviceId> subDevices() const { return {}; }
    virtual bool isAlive() const { return true; }
    // A stream plays, but somebody has taken off all connections of its outputs.
    virtual bool isOutputUnconnected() const { return false; }
    // Devices with the same number run on one clock; 0 is not known.
    virtual uint32_t clockDomain() const { return 0; }

    // Formats that can be chosen; none when the device has no such side.
    virtual std::vector<AudioFormat> formats(AudioSide side) const = 0;
    virtual std::optional<AudioFormat> format(AudioSide side) const = 0;
    virtual bool setFormat(AudioSide side, const AudioFormat& format) = 0;
    virtual std::vector<AudioRange<double>> rates() const = 0;
    virtual std::optional<double> rate() const = 0;
    virtual bool setRate(double rate) = 0;

    // The numbers of frames that a stream can have without extra delay. Where another program decides, this is one
    // number, and it can change at any time: open streams keep theirs, at the price of some delay, until they are
    // opened anew.
    virtual AudioRange<uint32_t> blockSizes() const = 0;
    // Asks for another number where it is shared with other programs, all of which get it: only when the user says so.
    virtual bool requestBlockSize(uint32_t frames) = 0;

    // Frames between the wire and a stream, its own block not counted.
    virtual std::optional<uint32_t> latency(AudioSide side) const = 0;
    virtual std::optional<uint32_t> safetyOffset(AudioSide) const { return {}; }

    // Channels count from 0.
    virtual std::optional<std::string> channelName(AudioSide, uint32_t /* channel */) const { return {}; }
    virtual std::optional<std::string> streamName(AudioSide, uint32_t /* channel */) const { return {}; }
    // Volumes go from 0 to 1; without a channel it is that of the whole side.
    virtual std::optional<float> volume(AudioSide, std::optional<uint32_t> /* channel */) const { return {}; }
    virtual bool setVolume(AudioSide, std::optional<uint32_t> /* channel */, float) { return false; }
    virtual std::optional<AudioRange<double>> decibels(AudioSide, std::optional<uint32_t> /* channel */) const
    {
        return {};
    }
    // The same volume as decibels() counts it.
    virtual std::optional<float> gain(AudioSide, std::optional<uint32_t> /* channel */) const { return {}; }
    virtual bool setGain(AudioSide, std::optional<uint32_t> /* channel */, float /* decibels */) { return false; }
    virtual std::optional<bool> isMuted(AudioSide) const { return {}; }
    virtual bool setMuted(AudioSide, bool) { return false; }
    // Which socket or microphone the side is switched to, as a four-character code, and those that there are.
    virtual std::optional<uint32_t> dataSource(AudioSide) const { return {}; }
    virtual std::vector<AudioSource> dataSources(AudioSide) const { return {}; }
    virtual bool setDataSource(AudioSide, uint32_t /* code */) { return false; }
    // Whose clock the device follows, and those that it can follow.
    virtual std::optional<uint32_t> clockSource() const { return {}; }
    virtual std::vector<AudioSource> clockSources() const { return {}; }

    // Properties of the maker's own, by their four-character code, as the bytes that its driver defines.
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

    // Null when the device is gone, lacks what is asked for, or has it in use. Streams begin stopped.
    virtual std::unique_ptr<AudioStream> open(AudioStreamSetup setup) = 0;

protected:
    // Tells those that listen to AudioDevices, once the device is in its list.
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
