// Builds audio files from chunks, for tests.
//     aiffFile(aiffCommon(2, 16, 44100) + aiffChunk("NAME", "Beat") + aiffSound(4 * frames))
#pragma once

#include <string>
#include <type_traits>

#include "platform/base/Bytes.h"
#include "platform/base/ExtendedRate.h"

// Files and chunks are std::string values holding raw bytes, so chunks are joined with + and
// passed on to the function that wraps them. packed() turns typed fields into bytes in a given
// order; the AIFF functions reach it through big(), the WAVE functions through little(). Lengths
// are computed from the finished data, so inner parts must be complete before they are wrapped.
inline namespace platform_testing {

// Concatenates numbers and strings without padding.
template <typename... Fields>
std::string packed(ByteOrder order, const Fields&... fields)
{
    ByteWriter writer(order);
    const auto write = [&writer](const auto& field) {
        // The argument's type decides how many bytes a number takes, hence the casts in the
        // callers.
        if constexpr (std::is_arithmetic_v<std::decay_t<decltype(field)>>)
            writer.write<std::decay_t<decltype(field)>>(field);
        else
            writer.writeText(field);
    };
    (write(fields), ...);
    return {writer.data().begin(), writer.data().end()};
}
template <typename... Fields> std::string big(const Fields&... fields) { return packed(ByteOrder::Big, fields...); }
template <typename... Fields> std::string little(const Fields&... fields) { return packed(ByteOrder::Little, fields...); }

inline std::string zeros(size_t count) { return std::string(count, '\0'); }

inline std::string aiffChunk(const std::string& type, const std::string& data)
{
    // The length leaves out the padding: three bytes of data give length 3, then one zero keeps
    // the next chunk at an even offset.
    return type + big(uint32_t(data.size())) + data + zeros(data.size() % 2);
}
inline std::string aiffFile(const std::string& chunks, const std::string& type = "AIFF")
{
    // The 4 counts the type, but "FORM" and the length itself are not counted.
    return "FORM" + big(uint32_t(4 + chunks.size())) + type + chunks;
}
inline std::string aiffCommon(uint16_t channels, uint16_t bits, int32_t sampleRate, const std::string& compression = {})
{
    uint8_t rate[10];
    storeExtendedRate(rate, sampleRate);
    // The frame count stays 0, whatever aiffSound() adds. The compression is appended as it is,
    // without a length byte.
    return aiffChunk("COMM", big(channels, uint32_t(0), bits, std::string(rate, rate + 10), compression));
}
// Eight zero bytes, for offset and block size, precede the silent samples.
inline std::string aiffSound(size_t numBytes) { return aiffChunk("SSND", zeros(8 + numBytes)); }

inline std::string waveChunk(const std::string& type, const std::string& data)
{
    return type + little(uint32_t(data.size())) + data + zeros(data.size() % 2);
}
inline std::string waveFile(const std::string& chunks)
{
    return "RIFF" + little(uint32_t(4 + chunks.size())) + "WAVE" + chunks;
}
inline std::string waveFormat(uint16_t tag, uint16_t channels, uint16_t bits, uint32_t sampleRate)
{
    // Samples take whole bytes: 12 bits in two channels give 2 * (19 / 8) = 4.
    const auto blockAlign = uint16_t(channels * ((bits + 7) / 8));
    return waveChunk("fmt ", little(tag, channels, sampleRate, sampleRate * blockAlign, blockAlign, bits));
}

}  // namespace platform_testing
