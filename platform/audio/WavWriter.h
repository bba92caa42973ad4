// Streams audio into a WAV file of 32-bit floats.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <span>
#include <vector>

class WavWriter {
public:
    WavWriter(const std::filesystem::path& path, uint32_t channels, uint32_t rate);

    // Appends `frames` frames, taken from one buffer per channel.
    void write(std::span<const float* const> channels, uint32_t frames);
    // Completes the header. Returns false if a write has failed or the sound exceeds the size limit of WAV files.
    bool finish();

    bool isGood() const { return m_file.good(); }

private:
    void writeHeader();

    std::ofstream m_file;
    uint32_t m_channels;
    uint32_t m_rate;
    uint64_t m_frames = 0;
    std::vector<uint8_t> m_bytes;
};
