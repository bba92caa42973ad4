// The device that needs no hardware: plays into nothing, or into a WAV file, on a clock of its own. It hears silence.
#pragma once

#include <filesystem>
#include <memory>

#include "platform/audio/AudioDevice.h"

class NullDevice : public AudioDevice {
public:
    NullDevice();
    ~NullDevice() override;

    // 1 is real time, 8 eight times as fast. At 0 the clock stands, and only step() lets streams play.
    void setSpeed(double speed);
    // Plays `blocks` blocks of every stream that is started, on the calling thread. Only while the clock stands.
    void step(uint32_t blocks = 1);

    // Writes what is played from now on (32-bit floats) until stopRecording(). False when the file cannot be written.
    bool record(const std::filesystem::path& wavFile);
    // Finishes the file; false when something of it could not be written.
    bool stopRecording();

    std::string name() const override;
    std::string uniqueId() const override;
    std::optional<uint32_t> transport() const override;
    uint32_t clockDomain() const override;
    std::vector<AudioFormat> formats(AudioSide side) const override;
    std::optional<AudioFormat> format(AudioSide side) const override;
    bool setFormat(AudioSide side, const AudioFormat& format) override;
    std::vector<AudioRange<double>> rates() const override;
    std::optional<double> rate() const override;
    bool setRate(double rate) override;
    AudioRange<uint32_t> blockSizes() const override;
    bool requestBlockSize(uint32_t frames) override;
    std::optional<uint32_t> latency(AudioSide side) const override;
    std::unique_ptr<AudioStream> open(AudioStreamSetup setup) override;

private:
    struct Implementation;
    class Stream;
    std::shared_ptr<Implementation> m_implementation;
};
