/*
 * Compares audio stream formats and turns them into text. In a comparison, a zero field means
 * unknown and fits anything, and flags of linear PCM that make no difference to the samples are
 * masked out first. Describe() gives a short name for a format, while Print() writes one line with
 * the common fields and then details that depend on the format. Both have a branch of their own
 * for linear PCM and otherwise fall back on the four characters of the format's code.
 */
#include "kxfiles/Source/XStream/Utility/CAStreamFormat.h"

#include <algorithm>

#include "platform/audio/codecs/AudioTypes.h"

namespace CAStreamFormat {

namespace {

bool has(const AudioStreamBasicDescription& format, uint32_t flag) { return (format.formatFlags & flag) != 0; }

// The flags of linear PCM that matter when it is compared with `other`.
uint32_t significantFlags(const AudioStreamBasicDescription& format, const AudioStreamBasicDescription& other)
{
    // This flag says only that no other is set, which tells such a format from one whose flags are
    // unknown.
    uint32_t ignored = kPCMFlagsAreAllClear;
    // Packed samples fill their container, so there are no spare bits to align against.
    if (has(format, kPCMIsPacked) && has(other, kPCMIsPacked))
        ignored |= kPCMIsAlignedHigh;
    // Floating point has a sign in any case, so it does not matter whether the flag says so.
    if (has(format, kPCMIsFloat) && has(other, kPCMIsFloat))
        ignored |= kPCMIsSigned;
    // A packed sample of at most 8 bits fits in one byte and has no byte order.
    if (format.bitsPerChannel <= 8 && has(format, kPCMIsPacked))
        ignored |= kPCMIsBigEndian;
    // With a single channel, interleaved and separate channels are laid out alike.
    if (format.channelsPerFrame < 2 && other.channelsPerFrame < 2)
        ignored |= kPCMIsNonInterleaved;
    return format.formatFlags & ~ignored;
}

bool flagsMatch(const AudioStreamBasicDescription& a, const AudioStreamBasicDescription& b)
{
    // Zero flags are unknown flags and fit any others.
    if (a.formatID == 0 || b.formatID == 0 || a.formatFlags == 0 || b.formatFlags == 0)
        return true;
    // Looking at one format ID is enough, because Matches() has compared the IDs before it calls
    // this.
    return a.formatID == kLinearPCM ? significantFlags(a, b) == significantFlags(b, a) : a.formatFlags == b.formatFlags;
}

std::string describeLinearPCM(const AudioStreamBasicDescription& format, bool abbreviated)
{
    const std::string type = has(format, kPCMIsFloat) ? (abbreviated ? "Float" : "Floating Point")
        : has(format, kPCMIsSigned)                   ? (abbreviated ? "SInt" : "Signed Integer")
                                                      : (abbreviated ? "UInt" : "Unsigned Integer");
    const std::string start =
        (has(format, kPCMIsNonMixable) ? "Unmixable " : "Mixable ") + std::to_string(format.channelsPerFrame);
    const std::string endian = has(format, kPCMIsBigEndian) ? "" : "Little Endian ";
    const std::string alignment = has(format, kPCMIsAlignedHigh) ? "High" : "Low";
    const auto bits = std::to_string(format.bitsPerChannel);
    // Bits that a sample occupies, spare ones included. Interleaved stereo with 8 bytes per frame
    // gives 8 / 2 * 8 = 32. With 24 signed, high-aligned, little-endian bits, the short text is
    // "Mixable 2 Ch Little Endian High SInt24/SInt32". Counting at least one channel avoids a
    // division by zero.
    const auto containerBits = std::to_string(format.bytesPerFrame / std::max(format.channelsPerFrame, 1U) * 8);
    const bool isPacked = has(format, kPCMIsPacked);
    if (abbreviated)
        return start + " Ch " + endian
            + (isPacked ? type + bits : alignment + " " + type + bits + "/" + type + containerBits);
    return start + " Channel " + bits + " Bit " + endian + type
        + (isPacked ? "" : " Aligned " + alignment + " in " + containerBits + " Bits");
}

void printLinearPCM(const AudioStreamBasicDescription& format, FILE* file)
{
    // Without interleaving, bytesPerFrame covers one channel and is not divided.
    const uint32_t sampleBytes =
        format.bytesPerFrame / (has(format, kPCMIsNonInterleaved) ? 1 : std::max(format.channelsPerFrame, 1U));
    // Packing and alignment are printed only if the container is not exactly filled: 24 bits in 4
    // bytes have spare bits, as 32 != 24. An unknown size of 0 counts as having none.
    const bool hasSpareBits = sampleBytes > 0 && sampleBytes * 8 != format.bitsPerChannel;
    const std::string packing =
        (has(format, kPCMIsPacked) ? "packed in " : "unpacked in ") + std::to_string(sampleBytes) + " bytes";
    const char* order = has(format, kPCMIsBigEndian) ? " big-endian" : " little-endian";
    const char* sign = has(format, kPCMIsSigned) ? " signed" : " unsigned";
    const char* alignment = has(format, kPCMIsAlignedHigh) ? " high-aligned" : " low-aligned";
    // Byte order is left out for samples of at most one byte, and the sign for floating point.
    std::fprintf(file, "%ld-bit%s%s %s%s%s%s%s\n", long(format.bitsPerChannel), sampleBytes > 1 ? order : "",
        has(format, kPCMIsFloat) ? "" : sign, has(format, kPCMIsFloat) ? "float" : "integer", hasSpareBits ? ", " : "",
        hasSpareBits ? packing.c_str() : "", hasSpareBits ? alignment : "",
        has(format, kPCMIsNonInterleaved) ? ", deinterleaved" : "");
}

void printLossless(const AudioStreamBasicDescription& format, FILE* file)
{
    constexpr int kSourceBits[] = {16, 20, 24, 32};
    // The flags are a number from 1 to 4 here, not bits: 3 means a 24-bit source. The lower bound
    // keeps 0 from indexing before the table.
    if (format.formatFlags >= 1 && format.formatFlags <= std::size(kSourceBits))
        std::fprintf(file, "from %d-bit source, ", kSourceBits[format.formatFlags - 1]);
    else
        std::fprintf(file, "from UNKNOWN source bit depth, ");
    std::fprintf(file, "%ld frames/packet\n", long(format.framesPerPacket));
}

}  // namespace

bool Matches(const AudioStreamBasicDescription& a, const AudioStreamBasicDescription& b)
{
    // Not an equivalence: 44100 and 48000 both match a rate of 0, but not each other. So this
    // cannot serve as a key comparison or for sorting.
    const auto match = [](auto x, auto y) { return x == 0 || y == 0 || x == y; };
    return match(a.sampleRate, b.sampleRate) && match(a.formatID, b.formatID) && flagsMatch(a, b)
        && match(a.bytesPerPacket, b.bytesPerPacket) && match(a.framesPerPacket, b.framesPerPacket)
        && match(a.bytesPerFrame, b.bytesPerFrame) && match(a.channelsPerFrame, b.channelsPerFrame)
        && match(a.bitsPerChannel, b.bitsPerChannel);
}

std::string Describe(const AudioStreamBasicDescription& format, bool abbreviated)
{
    switch (format.formatID) {
    case kLinearPCM: return describeLinearPCM(format, abbreviated);
    case bytes::fourCC("cac3"): return "AC-3 for SPDIF";
    case kFormatAC3: return "AC-3";
    // Unnamed formats appear as their code, even if its bytes are not printable.
    default: return CAFourCharacters(format.formatID);
    }
}

void Print(const AudioStreamBasicDescription& format, FILE* file, const char* indent, const char* label)
{
    std::fprintf(file, "%s%s ", indent, label);
    // Pads the code to four places, which keeps the columns aligned when a zero byte ends the text
    // early.
    std::fprintf(file, "%2ld ch, %6.0f Hz, '%-4.4s' (0x%08lX) ", long(format.channelsPerFrame), format.sampleRate,
        CAFourCharacters(format.formatID).c_str(), static_cast<unsigned long>(format.formatFlags));
    if (format.formatID == kLinearPCM)
        printLinearPCM(format, file);
    else if (format.formatID == kFormatLossless)
        printLossless(format, file);
    else
        std::fprintf(file, "%ld bits/channel, %ld bytes/packet, %ld frames/packet, %ld bytes/frame\n",
            long(format.bitsPerChannel), long(format.bytesPerPacket), long(format.framesPerPacket),
            long(format.bytesPerFrame));
}

}  // namespace CAStreamFormat

std::string CAFourCharacters(uint32_t code)
{
    std::string text(sizeof code, '\0');
    // The most significant byte comes first, whatever the machine's byte order: 0x61632D33 gives
    // "ac-3". The text has four bytes even if some are zero.
    bytes::storeBig(text.data(), code);
    return text;
}
