/*
 * Writes a provisional header for zero frames, appends interleaved little-endian samples after it,
 * and finally overwrites the header with the real sizes. Both headers must have the same length,
 * or the second would damage the sound.
 */
#include "platform/audio/WavWriter.h"

#include "platform/base/Bytes.h"

namespace {

constexpr uint16_t floatSamples = 3;
// The RIFF header takes 12 bytes, the format chunk 8 + 18, the fact chunk 12 and the head of the
// data chunk 8.
constexpr uint32_t headerSize = 58;

}  // namespace

WavWriter::WavWriter(const std::filesystem::path& path, uint32_t channels, uint32_t rate)
    : m_file(path, std::ios::binary), m_channels(channels), m_rate(rate)
{
    writeHeader();
}

void WavWriter::write(std::span<const float* const> channels, uint32_t frames)
{
    m_bytes.resize(size_t(frames) * m_channels * sizeof(float));
    auto* to = m_bytes.data();
    for (uint32_t frame = 0; frame < frames; ++frame) {
        for (uint32_t channel = 0; channel < m_channels; ++channel, to += sizeof(float))
            bytes::storeLittle(to, channels[channel][frame]);
    }
    m_file.write(reinterpret_cast<const char*>(m_bytes.data()), static_cast<std::streamsize>(m_bytes.size()));
    m_frames += frames;
}

bool WavWriter::finish()
{
    m_file.seekp(0);
    writeHeader();
    m_file.close();
    // Checked after close(), which can still fail while flushing. The product is computed in 64
    // bits, so it does not wrap before the comparison.
    return m_file.good() && m_frames * m_channels * sizeof(float) + headerSize <= UINT32_MAX;
}

void WavWriter::writeHeader()
{
    const auto frameSize = static_cast<uint16_t>(m_channels * sizeof(float));
    const auto dataSize = static_cast<uint32_t>(m_frames * frameSize);
    ByteWriter header(ByteOrder::Little);
    header.writeText("RIFF");
    // The RIFF size leaves out its own first 8 bytes.
    header.write<uint32_t>(headerSize - 8 + dataSize);
    header.writeText("WAVEfmt ");
    header.write<uint32_t>(18);
    header.write<uint16_t>(floatSamples);
    header.write<uint16_t>(static_cast<uint16_t>(m_channels));
    header.write<uint32_t>(m_rate);
    // Bytes per second: stereo at 48000 Hz has frames of 8 bytes, hence 384000.
    header.write<uint32_t>(m_rate * frameSize);
    header.write<uint16_t>(frameSize);
    header.write<uint16_t>(8 * sizeof(float));
    // The size of the format extension, which is empty; these two bytes bring the chunk to 18.
    header.write<uint16_t>(0);
    header.writeText("fact");
    header.write<uint32_t>(4);
    header.write<uint32_t>(static_cast<uint32_t>(m_frames));
    header.writeText("data");
    header.write<uint32_t>(dataSize);
    m_file.write(reinterpret_cast<const char*>(header.data().data()), static_cast<std::streamsize>(header.size()));
}
