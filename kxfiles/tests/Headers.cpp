/*
 * Checks the headers built for AIFF, WAVE and CAF files. The parameterized test writes whole files
 * and has ffprobe, soxi, sndfile-info and ffmpeg read them, so it needs these programs; the other
 * tests look at sizes, single bytes and limits in memory. The header, the sample converter and the
 * byte order must agree on type and width, and the comparison of decoded samples is what shows
 * that they do.
 */
#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "platform/base/Bytes.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

constexpr uint32_t kAIFF = bytes::fourCC("AIFF"), kWAVE = bytes::fourCC("WAVE"), kCAF = bytes::fourCC("caff");

struct Case {
    const char* name;
    uint32_t fileType;
    int32_t bits;
    TAudioBusFormat busFormat;
    int32_t sampleRate;
    // ffprobe's name includes the kind, width and order of the samples: "pcm_s24be" is signed, 24
    // bits, big-endian.
    const char* codec;
    const char* layout;  // as ffprobe names it
};

// GoogleTest finds this function through the namespace of its argument, so it must stay in the
// same one as Case. Without it, a failing case is printed as bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name << ", " << c.bits << " bits, format " << c.busFormat; }

class Headers : public testing::TestWithParam<Case> {};

TEST_P(Headers, areReadByOtherPrograms)
{
    const auto& c = GetParam();
    // An odd number, so that 8-bit mono has an odd number of data bytes.
    constexpr int32_t kFrames = 1001;
    const int channels = channelCount(c.busFormat);

    // A different ramp in each channel, in steps that 8 bits can hold.
    std::vector<float> samples(size_t(kFrames * channels));
    // The values run from -125 to 125 in steps of 1/128, so they are exact in every width used and
    // must come back bit for bit. Sample 0 is -125 / 128, and sample 1 is -118 / 128.
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(int(i * 7 % 251) - 125) / 128;
    const auto dataFormat = c.fileType == kAIFF && c.bits == 32 ? bytes::fourCC("fl32") : 0;
    std::string data(samples.size() * size_t(c.bits / 8), '\0');
    // A width of -4 asks for 32-bit floats; 1, 2 and 3 are whole numbers of that many bytes.
    GetConvertFloatToN(c.bits == 32 ? -4 : c.bits / 8, AudioFileDataNeedsSwap(c.fileType, c.bits, dataFormat))(
        data.data(), samples.data(), int64_t(samples.size()), nullptr);

    std::string header(kMaxAudioFileHeaderSize, '\0');
    // The buffer is cut to the length that the builder returns, so that the samples follow
    // directly.
    header.resize(size_t(
        BuildAudioFileHeader(header.data(), c.fileType, kFrames, c.sampleRate, channels, c.bits, c.busFormat)));
    const TemporaryFolder folder;
    const auto file = folder.write(c.name, header + data);

    const auto rate = std::to_string(c.sampleRate), count = std::to_string(channels);
    EXPECT_EQ(outputOf("ffprobe -v error -of csv=p=0 -show_entries "
                       "stream=codec_name,sample_rate,channels,channel_layout,duration_ts " + file),
              std::string(c.codec) + "," + rate + "," + count + "," + c.layout + ",1001\n");
    EXPECT_EQ(outputOf("soxi -V1 -r " + file + "; soxi -V1 -c " + file + "; soxi -V1 -s " + file),
              rate + "\n" + count + "\n1001\n");
    EXPECT_EQ(outputOf("sndfile-info " + file + " | grep -E '^(Sample Rate|Frames|Channels)' | cut -d: -f2 | tr -d '\\n'"),
              " " + rate + " 1001 " + count);

    const auto decoded = outputOf("ffmpeg -v error -i " + file + " -f f32le -");
    // The sizes must match before the comparison, which reads that many bytes from both buffers.
    ASSERT_EQ(decoded.size(), samples.size() * 4);
    EXPECT_EQ(std::memcmp(decoded.data(), samples.data(), decoded.size()), 0);
}

// WAVE files in mono and stereo have the short header without speakers, which ffprobe calls
// "unknown". Quad and 7.1 have the longer one, and 32-bit AIFF comes out as big-endian floats.
INSTANTIATE_TEST_SUITE_P(
    All, Headers,
    testing::Values(Case { "mono.aif", kAIFF, 8, kBusMono, 22050, "pcm_s8", "mono" },
                    Case { "stereo.aif", kAIFF, 16, kBusStereo, 44100, "pcm_s16be", "stereo" },
                    Case { "7.1.aif", kAIFF, 24, kBus7_1, 192000, "pcm_s24be", "7.1" },
                    Case { "5.1.aifc", kAIFF, 32, kBus5_1, 48000, "pcm_f32be", "5.1(side)" },
                    Case { "mono.wav", kWAVE, 32, kBusMono, 96000, "pcm_f32le", "unknown" },
                    Case { "stereo.wav", kWAVE, 8, kBusStereo, 44100, "pcm_u8", "unknown" },
                    Case { "quad.wav", kWAVE, 16, kBusQuad, 48000, "pcm_s16le", "quad" },
                    Case { "7.1.wav", kWAVE, 24, kBus7_1, 44100, "pcm_s24le", "7.1" },
                    Case { "lcrs.caf", kCAF, 24, kBusLCRS, 48000, "pcm_s24be", "4.0" },
                    Case { "6.1.caf", kCAF, 32, kBus6_1, 88200, "pcm_f32be", "6.1" }));

std::vector<uint8_t> build(uint32_t fileType, int32_t frames, int32_t channels, int32_t bits, TAudioBusFormat busFormat)
{
    // The filling is not zero, so a byte that the builder leaves out cannot pass for one it has
    // set to zero.
    std::vector<uint8_t> header(kMaxAudioFileHeaderSize, 0xEE);
    header.resize(size_t(BuildAudioFileHeader(header.data(), fileType, frames, 44100, channels, bits, busFormat)));
    return header;
}

TEST(HeaderSizes, dependOnTypeWidthAndChannelsOnly)
{
    const auto size = [](uint32_t fileType, int32_t channels, int32_t bits, TAudioBusFormat busFormat) {
        // Without a buffer the builder only tells the size. That must not depend on the number of
        // frames, not even for -1, so that a header can be written again in place when the length
        // is known.
        const auto answer = BuildAudioFileHeader(nullptr, fileType, 0, 44100, channels, bits, busFormat);
        for (const int32_t frames : { 1, INT32_MAX, -1 })
            EXPECT_EQ(build(fileType, frames, channels, bits, busFormat).size(), size_t(answer));
        return answer;
    };
    EXPECT_EQ(size(kAIFF, 1, 16, kBusMono), 512);
    EXPECT_EQ(size(kAIFF, 8, 32, kBus7_1), 512);
    EXPECT_EQ(size(kWAVE, 2, 16, kBusStereo), 44);
    // The format chunk grows by 24 bytes to hold the speakers: 44 + 24 = 68.
    EXPECT_EQ(size(kWAVE, 4, 16, kBusUnknown), 68) << "four channels are quad";
    EXPECT_EQ(size(kWAVE, 3, 16, kBusUnknown), 44) << "three are nothing in particular";
    EXPECT_EQ(size(kCAF, 2, 16, kBusStereo), 4096);
    EXPECT_EQ(size(bytes::fourCC("MPG3"), 2, 16, kBusStereo), 0);
    EXPECT_EQ(BuildAIFCFileHeader(nullptr, 1, 44100, 1, 16, kBusMono), 512);
}

TEST(HeaderSizes, stayTrueForFilesThatAreTooLong)
{
    const auto header = build(kWAVE, INT32_MAX, 8, 32, kBus7_1);
    EXPECT_EQ(bytes::loadLittle<uint32_t>(&header[4]), 0xFFFFFFFF);
    // The data would have (2^31 - 1) * 32 bytes, of which the lower 32 bits are 0xFFFFFFE0. The
    // field must hold the largest value instead. It is the last one in the header of 68 bytes.
    EXPECT_EQ(bytes::loadLittle<uint32_t>(&header[64]), 0xFFFFFFFF) << "not what is left of it in 32 bits";
}

TEST(HeaderFields, nameTheProgramAndUncompressedSamples)
{
    const auto header = build(kAIFF, 1, 2, 16, kBusStereo);
    // The length is given because the text contains null bytes. 0x10 is the 16 characters that
    // follow, without the null at the end.
    EXPECT_EQ(std::string(header.begin() + 28, header.begin() + 47), std::string("\0\x10 Creator: Pelion\0", 19));

    std::string aifc(kMaxAudioFileHeaderSize, '\0');
    BuildAIFCFileHeader(aifc.data(), 10, 44100, 2, 16, kBusStereo);
    // 0x0E counts the 14 characters of the text, and the null after them makes the whole an even
    // 16 bytes.
    EXPECT_EQ(aifc.substr(38, 20), std::string("NONE\x0Enot compressed\0", 20));
    BuildAIFCFileHeader(aifc.data(), 10, 44100, 2, -32, kBusStereo);
    EXPECT_EQ(aifc.substr(38, 4), "fl32") << "32 bits are never whole numbers";
}

TEST(FileTypes, haveALongestLength)
{
    // 24-bit stereo has 6 bytes a frame, which gives 710235477 frames, as a part of a frame does
    // not count. CAF is limited by the 32-bit number of frames instead. A format without a known
    // number of channels, or a width that is no whole number of bytes, gives 0.
    EXPECT_EQ(MaxNumberOfFramesInAudioFile(kWAVE, 24, kBusStereo), 0xFE000000 / 6);
    EXPECT_EQ(MaxNumberOfFramesInAudioFile(kAIFF, 32, kBus5_1), 0x7F000000 / 24);
    EXPECT_EQ(MaxNumberOfFramesInAudioFile(kCAF, 16, kBusMono), INT32_MAX);
    EXPECT_EQ(MaxNumberOfFramesInAudioFile(kWAVE, 24, kBusUnknown), 0);
    EXPECT_EQ(MaxNumberOfFramesInAudioFile(kWAVE, 7, kBusStereo), 0);
}

TEST(FileTypes, holdSamplesInTheirOwnOrder)
{
    using bytes::fourCC;
    EXPECT_FALSE(AudioFileDataNeedsSwap(kAIFF, 16, fourCC("NONE")));
    EXPECT_TRUE(AudioFileDataNeedsSwap(kAIFF, 16, fourCC("sowt")));
    EXPECT_FALSE(AudioFileDataNeedsSwap(kAIFF, 8, fourCC("sowt")));
    EXPECT_TRUE(AudioFileDataNeedsSwap(kWAVE, 16, 0));
    // Single bytes have no order, but the converter learns nothing else about the file, and 8-bit
    // samples are unsigned in WAVE and signed in AIFF. This flag is what tells them apart, so it
    // must stay true here.
    EXPECT_TRUE(AudioFileDataNeedsSwap(fourCC(".WAV"), 8, 0));
    EXPECT_FALSE(AudioFileDataNeedsSwap(kWAVE, 16, fourCC("COMP")));
    EXPECT_FALSE(AudioFileDataNeedsSwap(kCAF, 32, fourCC("fl32")));
    // A type spelled backwards means little-endian samples: "23lf" is "fl32", and "mcpl" is
    // "lpcm".
    EXPECT_TRUE(AudioFileDataNeedsSwap(kCAF, 32, fourCC("23lf")));
    EXPECT_TRUE(AudioFileDataNeedsSwap(kCAF, 24, fourCC("mcpl")));
    EXPECT_FALSE(AudioFileDataNeedsSwap(fourCC("Sd2f"), 16, 0));
}

}  // namespace
