/*
 * Acts as a two-channel device without hardware: a timer calls each stream's procedure with silent
 * input, and the output is dropped or written to a WAV file. Streams share the Implementation with
 * the device, so they can outlive it. Changes of speed, rate or started state all lead to
 * restartClock(), which works out the timer's interval. At speed 0 the timers rest and step() runs
 * blocks on the caller's thread instead.
 */
#include "platform/audio/NullDevice.h"

#include <array>
#include <cmath>
#include <mutex>
#include <utility>

#include "platform/audio/BlockClock.h"
#include "platform/audio/WavWriter.h"
#include "platform/base/Bytes.h"

namespace {

constexpr uint32_t channelCount = 2;
// The first is the rate of a new device. setRate() accepts exact matches only.
constexpr std::array supportedRates {44100.0, 48000.0, 88200.0, 96000.0, 176400.0, 192000.0};

}  // namespace

struct NullDevice::Implementation {
    std::mutex mutex;  // the recording has its own, so that streams can be stopped under this one
    double rate = supportedRates.front();
    // A factor on real time: 2 halves the interval between blocks, and 0 leaves the blocks to
    // step().
    double speed = 1;
    // Not owned: a stream adds itself in its constructor and removes itself in its destructor.
    std::vector<Stream*> streams;

    std::mutex recordingMutex;
    std::optional<WavWriter> recording;

    bool isInUse(AudioSide side) const;
    void restartClocks();
};

class NullDevice::Stream : public AudioStream {
public:
    // Under the device's mutex.
    Stream(std::shared_ptr<Implementation> device, AudioStreamSetup streamSetup)
        : setup(std::move(streamSetup)),
          m_device(std::move(device)),
          m_silence(setup.frames),
          m_clock([this] { play(); })
    {
        // Both channels point to the same block of zeros, which the procedure can only read.
        if (setup.hasInputs)
            m_inputs.assign(channelCount, m_silence.data());
        // m_samples may move its inner vectors as it grows, but a moved vector keeps its memory,
        // so pointers already in m_outputs stay valid.
        for (uint32_t i = 0; setup.hasOutputs && i < channelCount; ++i)
            m_outputs.push_back(m_samples.emplace_back(setup.frames).data());
        m_device->streams.push_back(this);
    }

    ~Stream() override
    {
        // Comes before the lock, because stop() takes the same mutex.
        stop();
        std::lock_guard lock(m_device->mutex);
        std::erase(m_device->streams, this);
    }

    bool start() override
    {
        std::lock_guard lock(m_device->mutex);
        m_isStarted = true;
        restartClock();
        return true;
    }

    void stop() override
    {
        // play() itself takes only recordingMutex, so a block that is under way can end while this
        // is held.
        std::lock_guard lock(m_device->mutex);
        m_isStarted = false;
        restartClock();
    }

    // Under the device's mutex, as the next one.
    void restartClock()
    {
        // Nanoseconds: 512 frames at 48000 Hz and speed 2 give 5,333,333. The test of the speed
        // also keeps the divisor from being 0.
        if (m_isStarted && m_device->speed > 0)
            m_clock.start(static_cast<uint64_t>(1e9 * setup.frames / (m_device->rate * m_device->speed)));
        else
            m_clock.stop();
    }

    void step()
    {
        if (m_isStarted)
            play();
    }

    const AudioStreamSetup setup;

private:
    void play()
    {
        // Cleared for each block, so that a channel the procedure leaves alone is silent and does
        // not repeat the last block.
        for (auto& channel : m_samples)
            std::fill(channel.begin(), channel.end(), 0.0F);
        setup.procedure({setup.frames, m_inputs, m_outputs});
        if (!setup.hasOutputs)
            return;
        // Taken after the procedure has returned, so record() and stopRecording() need not wait
        // for it. As open() admits one stream with outputs at a time, the blocks of two never mix
        // in a recording.
        std::lock_guard lock(m_device->recordingMutex);
        if (m_device->recording)
            m_device->recording->write(m_outputs, setup.frames);
    }

    std::shared_ptr<Implementation> m_device;
    bool m_isStarted = false;
    std::vector<float> m_silence;
    std::vector<std::vector<float>> m_samples;
    std::vector<const float*> m_inputs;
    std::vector<float*> m_outputs;
    // Declared last and so destroyed first, while the buffers that play() uses still exist.
    BlockClock m_clock;
};

// The caller holds the mutex. A stream counts from when it is opened, even if it is not started.
bool NullDevice::Implementation::isInUse(AudioSide side) const
{
    return std::any_of(streams.begin(), streams.end(), [side](const Stream* stream) {
        return side == AudioSide::Input ? stream->setup.hasInputs : stream->setup.hasOutputs;
    });
}

void NullDevice::Implementation::restartClocks()
{
    for (auto* stream : streams)
        stream->restartClock();
}

NullDevice::NullDevice() : m_implementation(std::make_shared<Implementation>()) {}

NullDevice::~NullDevice() = default;

void NullDevice::setSpeed(double speed)
{
    std::lock_guard lock(m_implementation->mutex);
    m_implementation->speed = speed;
    m_implementation->restartClocks();
}

void NullDevice::step(uint32_t blocks)
{
    // Held during all blocks, so a procedure called from here must not use what locks it again,
    // such as rate() or stop().
    std::lock_guard lock(m_implementation->mutex);
    if (m_implementation->speed > 0)
        return;
    // Streams take turns: each started one plays its first block before any plays its second.
    for (uint32_t i = 0; i < blocks; ++i) {
        for (auto* stream : m_implementation->streams)
            stream->step();
    }
}

bool NullDevice::record(const std::filesystem::path& wavFile)
{
    // rate() locks the other mutex, so it is asked before this one is taken and the two are not
    // nested.
    const auto currentRate = static_cast<uint32_t>(*rate());
    std::lock_guard lock(m_implementation->recordingMutex);
    auto& recording = m_implementation->recording;
    recording.emplace(wavFile, channelCount, currentRate);
    if (!recording->isGood())
        recording.reset();
    return recording.has_value();
}

bool NullDevice::stopRecording()
{
    std::lock_guard lock(m_implementation->recordingMutex);
    // Taken out under the lock, so no block can be written once the file is being finished. The
    // result is false if nothing was being recorded.
    auto recording = std::exchange(m_implementation->recording, std::nullopt);
    return recording && recording->finish();
}

std::string NullDevice::name() const { return "No Audio Device"; }

std::string NullDevice::uniqueId() const { return "null"; }

std::optional<uint32_t> NullDevice::transport() const { return bytes::fourCC("bltn"); }

uint32_t NullDevice::clockDomain() const { return bytes::fourCC("null"); }

std::vector<AudioFormat> NullDevice::formats(AudioSide) const
{
    std::vector<AudioFormat> formats;
    for (const double supported : supportedRates)
        formats.push_back({supported, channelCount});
    return formats;
}

std::optional<AudioFormat> NullDevice::format(AudioSide) const { return AudioFormat {*rate(), channelCount}; }

bool NullDevice::setFormat(AudioSide, const AudioFormat& format)
{
    // The channels are checked first, so a format with the wrong number leaves the rate as it was.
    return format.channels == channelCount && setRate(format.rate);
}

std::vector<AudioRange<double>> NullDevice::rates() const
{
    std::vector<AudioRange<double>> ranges;
    // Both ends are equal, as the values between the supported rates are not available.
    for (const double supported : supportedRates)
        ranges.push_back({supported, supported});
    return ranges;
}

std::optional<double> NullDevice::rate() const
{
    std::lock_guard lock(m_implementation->mutex);
    return m_implementation->rate;
}

bool NullDevice::setRate(double rate)
{
    if (std::find(supportedRates.begin(), supportedRates.end(), rate) == supportedRates.end())
        return false;
    {
        // The block ends the lock before announce(), so that a listener can ask for rate().
        std::lock_guard lock(m_implementation->mutex);
        // Setting the present rate succeeds without restarting clocks or notifying listeners.
        if (std::exchange(m_implementation->rate, rate) == rate)
            return true;
        m_implementation->restartClocks();
    }
    announce(AudioProperty::Rate);
    return true;
}

AudioRange<uint32_t> NullDevice::blockSizes() const { return {16, 4096}; }

// Nothing is stored, since each stream brings its own block size: the answer only tells whether
// open() would accept it.
bool NullDevice::requestBlockSize(uint32_t frames) { return blockSizes().contains(frames); }

std::optional<uint32_t> NullDevice::latency(AudioSide) const { return 0; }

std::unique_ptr<AudioStream> NullDevice::open(AudioStreamSetup setup)
{
    // Covers the check and the constructor, which adds the stream to the list that the check
    // reads. One stream for input and another for output can be open together.
    std::lock_guard lock(m_implementation->mutex);
    if (!setup.procedure || !blockSizes().contains(setup.frames)
        || (setup.hasInputs && m_implementation->isInUse(AudioSide::Input))
        || (setup.hasOutputs && m_implementation->isInUse(AudioSide::Output)))
        return nullptr;
    return std::make_unique<Stream>(m_implementation, std::move(setup));
}
