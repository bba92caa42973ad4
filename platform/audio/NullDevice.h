// A device without hardware, driven by a timer. Its input is silent; its output is discarded or written to a WAV file.
#pragma once

#include <filesystem>
#include <memory>

#include "platform/audio/AudioDevice.h"

class NullDevice : public AudioDevice {
public:
    NullDevice();
    ~NullDevice() override;

    // 1: real time; 8: eight times as fast; 0: the timer stops, and only step() processes blocks.
    void setSpeed(double speed);
    // Processes `blocks` blocks of every started stream on the calling thread. Only at speed 0.
    void step(uint32_t blocks = 1);

    // Records the output as 32-bit floats until stopRecording(). Returns false if the file cannot be written.
    bool record(const std::filesystem::path& wavFile);
    // Completes the file. Returns false if any write has failed.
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
