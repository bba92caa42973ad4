// A simulated audio device that is driven by a test. Register it with AudioDevices::add.
//
//     auto device = std::make_shared<TestDevice>("Stage Box", 2, 2);
//     devices.add(device);
//     device->play(10);                     // ten blocks, on the test's thread
#pragma once

#include <algorithm>
#include <array>
#include <deque>

#include "platform/audio/AudioDevice.h"

inline namespace engine_tests {

// Tests set the public fields and the overrides report them, so a change takes effect at the next
// query. open() makes streams that enter themselves in m_streams, and play() runs the procedures
// of the started ones directly on the caller's thread. What they output collects in `played`, from
// which hear() can feed it back as input.
class TestDevice : public AudioDevice {
public:
    TestDevice(std::string name, uint32_t outputs, uint32_t inputs, uint32_t transport = bytes::fourCC("usb "))
        : deviceName(std::move(name)), channels { outputs, inputs }, transportCode(transport)
    {
    }

    std::string deviceName;
    std::string hardware;              // see hardwareId()
    std::array<uint32_t, 2> channels;  // by AudioSide
    // Makes format() return nothing, while formats() still lists what the device can do.
    bool isPassedOver = false;         // the system prefers others
    uint32_t transportCode;
    std::vector<double> supportedRates { 44100, 48000 };
    std::vector<AudioRange<double>> rateRanges;
    double currentRate = 48000;
    // If false, setRate() and setFormat() fail and leave currentRate as it is. If true, they
    // accept a rate even if supportedRates lacks it.
    bool takesRates = true;
    bool isMovable = false;               // see hasMovableStreams()
    AudioDeviceId output = 0;             // to which the last stream that was opened here has moved
    AudioRange<uint32_t> sizes { 14, 4096 };
    std::array<uint32_t, 2> latencies { 0, 0 };
    std::array<uint32_t, 2> safetyOffsets { 0, 0 };
    uint32_t clock = 0;
    uint32_t source = 0;
    std::vector<AudioDeviceId> parts;
    std::vector<std::string> inputNames;
    // Also decides which volumes exist: input channels below its size have one, outputs and the
    // device as a whole have none.
    std::vector<float> inputVolumes;

    // Recorded output, by channel.
    std::vector<std::vector<float>> played;
    // Constant input values for the first inputs. If `loopBack` is above 0, the other inputs receive the outputs,
    // delayed by that many frames.
    std::vector<float> heard;
    uint32_t loopBack = 0;

    void play(int blocks = 1)
    {
        for (int i = 0; i < blocks; ++i) {
            // Loops over a copy, because a procedure that opens a stream changes m_streams. The
            // new stream is first played in the next round.
            for (Stream* stream : std::vector(m_streams))
                stream->play();
        }
    }
    int numStreams() const { return int(m_streams.size()); }
    int numStarted() const
    {
        const auto isStarted = [](const Stream* stream) { return stream->isStarted; };
        return int(std::count_if(m_streams.begin(), m_streams.end(), isStarted));
    }

    using AudioDevice::announce;

    std::string name() const override { return deviceName; }
    std::string uniqueId() const override { return "test " + deviceName; }
    std::string hardwareId() const override { return hardware; }
    bool hasHardwareId(const std::string& id) const override { return id == hardware; }
    std::optional<uint32_t> transport() const override { return transportCode; }
    std::vector<AudioDeviceId> subDevices() const override { return parts; }
    uint32_t clockDomain() const override { return clock; }
    std::vector<AudioFormat> formats(AudioSide side) const override
    {
        std::vector<AudioFormat> formats;
        for (const double rate : supportedRates) {
            // A side without channels offers no formats.
            if (countOf(side) > 0)
                formats.push_back({ rate, countOf(side) });
        }
        return formats;
    }
    std::optional<AudioFormat> format(AudioSide side) const override
    {
        if (countOf(side) == 0 || isPassedOver)
            return std::nullopt;
        return AudioFormat {currentRate, countOf(side)};
    }
    // Only the rate is taken over. The channel count of the requested format is ignored.
    bool setFormat(AudioSide, const AudioFormat& format) override { return setRate(format.rate); }
    std::vector<AudioRange<double>> rates() const override { return rateRanges; }
    std::optional<double> rate() const override { return currentRate; }
    bool setRate(double rate) override
    {
        if (takesRates)
            currentRate = rate;
        return takesRates;
    }
    AudioRange<uint32_t> blockSizes() const override { return sizes; }
    // Refuses every request, so code under test has to cope with the block size it has.
    bool requestBlockSize(uint32_t) override { return false; }
    std::optional<uint32_t> latency(AudioSide side) const override { return latencies[size_t(side)]; }
    std::optional<uint32_t> safetyOffset(AudioSide side) const override { return safetyOffsets[size_t(side)]; }
    std::optional<std::string> channelName(AudioSide side, uint32_t channel) const override
    {
        if (side == AudioSide::Output || channel >= inputNames.size())
            return std::nullopt;
        return inputNames[channel];
    }
    std::optional<std::string> streamName(AudioSide side, uint32_t channel) const override
    {
        // Channels count from 0 and names from 1: output channel 0 is "Out 1".
        return (side == AudioSide::Output ? "Out " : "In ") + std::to_string(channel + 1);
    }
    std::optional<float> volume(AudioSide side, std::optional<uint32_t> channel) const override
    {
        if (side == AudioSide::Output || !channel || *channel >= inputVolumes.size())
            return std::nullopt;
        return inputVolumes[*channel];
    }
    bool setVolume(AudioSide side, std::optional<uint32_t> channel, float value) override
    {
        // volume() does the range check, so once it returns a value, `channel` is known to be set
        // and within inputVolumes.
        const bool exists = volume(side, channel).has_value();
        if (exists)
            inputVolumes[*channel] = value;
        return exists;
    }
    std::optional<uint32_t> dataSource(AudioSide) const override { return source; }

    bool hasMovableStreams() const override { return isMovable; }
    std::unique_ptr<AudioStream> open(AudioStreamSetup setup) override
    {
        // The caller owns the stream, which keeps a reference to this device and uses it in its
        // destructor. The device must therefore outlive its streams.
        return std::make_unique<Stream>(*this, std::move(setup));
    }

private:
    struct Stream : AudioStream {
        Stream(TestDevice& owner, AudioStreamSetup streamSetup) : device(owner), setup(std::move(streamSetup))
        {
            // Registers its own address, so a stream must stay where it was built until the
            // destructor removes it.
            device.m_streams.push_back(this);
        }
        ~Stream() override { std::erase(device.m_streams, this); }
        bool start() override { return isStarted = true; }
        void stop() override { isStarted = false; }
        bool moveTo(AudioSide side, const std::shared_ptr<AudioDevice>& next) override
        {
            // Only a move of the output side is recorded. For the input side, the result still
            // tells whether the device allows moves.
            if (device.isMovable && side == AudioSide::Output)
                device.output = next->id();
            return device.isMovable;
        }

        void play()
        {
            if (!isStarted)
                return;
            // The buffers start silent, so a procedure that writes nothing is recorded as silence.
            // A stream without outputs passes an empty list.
            std::vector<std::vector<float>> outputs(setup.hasOutputs ? device.channels[0] : 0, silence());
            std::vector<std::vector<float>> inputs;
            for (uint32_t i = 0; setup.hasInputs && i < device.channels[1]; ++i)
                inputs.push_back(device.hear(i, setup.frames));
            std::vector<const float*> from;
            std::vector<float*> to;
            for (const auto& channel : inputs)
                from.push_back(channel.data());
            for (auto& channel : outputs)
                to.push_back(channel.data());
            setup.procedure({ setup.frames, from, to });
            // Without this return, resize(0) below would wipe what another stream has recorded.
            if (!setup.hasOutputs)
                return;
            device.played.resize(outputs.size());
            // Appends, so `played` holds the whole history. Its length is also the time from which
            // hear() counts, and two started output streams would both lengthen it.
            for (size_t i = 0; i < outputs.size(); ++i)
                device.played[i].insert(device.played[i].end(), outputs[i].begin(), outputs[i].end());
        }
        std::vector<float> silence() const { return std::vector<float>(setup.frames); }

        TestDevice& device;
        const AudioStreamSetup setup;
        bool isStarted = false;
    };

    // The value of the side is the index, so Output must be 0 and Input 1, the order in which the
    // constructor fills `channels`.
    uint32_t countOf(AudioSide side) const { return channels[size_t(side)]; }

    // Returns the next input block, which starts where the last played block has ended.
    std::vector<float> hear(uint32_t channel, uint32_t frames) const
    {
        std::vector<float> samples(frames, channel < heard.size() ? heard[channel] : 0.0F);
        // Input n receives output n, but only if `heard` gives it no constant. With one value in
        // `heard`, input 0 is constant and input 1 hears output 1. Until the first output block
        // has been played, `played` is empty and the input stays silent.
        if (loopBack == 0 || channel < heard.size() || channel >= played.size())
            return samples;
        const auto& sound = played[channel];
        for (uint32_t i = 0; i < frames; ++i) {
            // Signed, since the position is negative until loopBack frames have passed. With 512
            // frames played and a delay of 100, a block begins at frame 412. From i = 100 on it
            // would need frames that are not played yet, and these are 0, so a delay should be no
            // shorter than a block.
            const auto at = int64_t(sound.size()) + i - loopBack;
            samples[i] = at >= 0 && at < int64_t(sound.size()) ? sound[size_t(at)] : 0;
        }
        return samples;
    }

    // Pointers only: the streams belong to whoever called open().
    std::vector<Stream*> m_streams;
};

}  // namespace engine_tests
