/*
 * Checks that a loop file's sound comes out right when it is converted to another sample format,
 * channel count or rate. The tests write small files, take format, length and offset from the
 * parser, set them as a conversion on the file data and then call readSamples. The result is
 * compared with bytes worked out by hand, with the output of sox, or with a reading of the same
 * file in one go. Later tests switch to disk data, which arrives piece by piece, and let the disk
 * fail on the way.
 */
#include <gtest/gtest.h>

#include "kxloopmanagement/loop/Files/CDiskFileData.h"
#include "kxloopmanagement/tests/Files/LoopFiles.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/testing/Command.h"

using namespace loop;

namespace {

constexpr uint32_t kInteger = kPCMIsSigned | kPCMIsBigEndian;

// The parse has to come first, as format, length and offset are its results. The length becomes
// whole frames: 4 bytes of mono 24-bit sound are 4 / 3 = 1 frame.
SampleConversion conversionOf(IFileParser& parser, double rate, uint32_t channels, uint32_t bits, uint32_t flags)
{
    parser.parse(0);
    const auto& format = parser.getFormat();
    return {format, parser.dataLength() / format.bytesPerFrame, parser.dataOffset(),
        audioformat::linearPCM(rate, channels, bits, flags)};
}

// A refused conversion comes back as its message, so one field of a test case can hold either the
// expected bytes or the expected error.
std::string samplesOf(const OpenLoop& loop, uint32_t channels, uint32_t bits, uint32_t flags)
{
    try {
        loop.file->fileData()->setSampleConversion(conversionOf(loop.parser, kRate, channels, bits, flags));
    } catch (const ztcore::CException& problem) {
        return problem.what();
    }
    const auto samples = loop.file->fileData()->readSamples(0);
    return {samples.begin(), samples.end()};
}

// All of a file's samples, read piece after piece.
std::vector<uint8_t> readAll(IFileData& file, size_t bytesPerSample, size_t numSamples)
{
    std::vector<uint8_t> all;
    // Positions count single samples, not bytes or frames, hence the division. The wanted number
    // has to end the loop, because a read behind the end can still return zeros.
    while (all.size() < numSamples * bytesPerSample) {
        const auto piece = file.readSamples(int64_t(all.size() / bytesPerSample));
        if (piece.empty())
            break;
        all.insert(all.end(), piece.begin(), piece.end());
    }
    return all;
}

// A file on a disk that can be pulled out.
struct RemovableFile : CDiskFileData {
    using CDiskFileData::CDiskFileData;
    size_t readAt(int64_t position, std::span<uint8_t> to) override
    {
        // Looks at where a read starts: one that starts before goneFrom goes through, even if it
        // reaches beyond it.
        if (position >= goneFrom)
            ztcore::CParamException("failed reading file").raise();
        return CDiskFileData::readAt(position, to);
    }
    int64_t goneFrom = INT64_MAX;
};

// Gives the same bytes in each run, so a failure can be repeated. The top byte is taken because
// the low bits of such a generator repeat after a few steps. The first state is 1664525 +
// 1013904223 = 1015568748, with 60 as its top byte.
std::string noise(size_t size)
{
    std::string sound(size, '\0');
    uint32_t state = 1;
    for (auto& byte : sound)
        byte = char((state = state * 1664525 + 1013904223) >> 24);
    return sound;
}

}  // namespace

TEST(LoopSamples, AreConverted)
{
    const auto wave = [](uint16_t tag, uint16_t channels, uint16_t bits, const std::string& sound) {
        return waveFile(waveFormat(tag, channels, bits, kRate) + waveChunk("data", sound));
    };
    const auto aiff = [](uint16_t bits, const std::string& sound) {
        return aiffFile(aiffCommon(1, bits, kRate) + aiffChunk("SSND", zeros(8) + sound));
    };
    const auto compressedAiff = [](const std::string& type, const std::string& sound) {
        return aiffFile(aiffCommon(1, 16, kRate, type + zeros(2)) + aiffChunk("SSND", zeros(8) + sound), "AIFC");
    };
    // In the first case the unsigned bytes 0x00 and 0x80 have their silence at 128, so they become
    // -32768 and 0, and both channels get the same value. Signed 0x40 gives 64 / 128 = 0.5. Floats
    // are scaled by 32768, so -0.5 gives -16384. Strings with zero bytes inside are given their
    // length, or they would end at the first zero.
    const struct {
        const char* name;
        std::string contents;
        uint32_t channels, bits, flags;
        std::string expected;
    } cases[] = {
        {"unsigned bytes.wav", wave(1, 1, 8, little(uint16_t(0x8000))), 2, 16, kInteger, big(0x80008000, 0)},
        {"signed bytes.aif", aiff(8, "\x80\x40"), 1, 32, kPCMIsFloat, little(-1.0F, 0.5F)},
        {"16 bits.wav", wave(1, 1, 16, little(int16_t(258))), 1, 16, kInteger, big(int16_t(258))},
        {"24 bits.wav", wave(1, 1, 24, std::string("\0\0\x80", 3) + '\0'), 1, 16, kInteger, big(int16_t(-32768))},
        {"24 bits.aif", aiff(24, std::string("\x80\0\0\0", 4)), 1, 32, kPCMIsFloat, little(-1.0F)},
        {"big-endian.aifc", compressedAiff("NONE", big(int16_t(258))), 1, 16, kInteger, big(int16_t(258))},
        {"little-endian.aifc", compressedAiff("sowt", little(int16_t(258))), 1, 16, kInteger, big(int16_t(258))},
        {"encoded.aifc", compressedAiff("ima4", zeros(2)), 1, 16, kInteger,
            "this is not a supported conversion (2 to 2)"},
        {"32 bits.wav", wave(1, 1, 32, little(0x12345678)), 1, 16, kInteger, big(int16_t(0x1234))},
        {"floats.wav", wave(3, 1, 32, little(-0.5F)), 1, 16, kInteger, big(int16_t(-16384))},
        {"doubles.wav", wave(3, 1, 64, little(-0.5)), 1, 16, kInteger, big(int16_t(-16384))},
        {"floats.caf",
            "caff" + big(0x10000) + cafChunk("desc", big(double(kRate), "lpcm", 3, 4, 1, 1, 32))
                + cafChunk("data", big(0) + little(0.25F)),
            1, 16, kInteger, big(int16_t(8192))},
        {"to mono.wav", wave(1, 2, 24, zeros(6)), 1, 24, kInteger,
            "Unsupported channel conversion. Source 2 channels, dest 1 channels."},
        {"to 24 bits.wav", wave(1, 1, 8, zeros(2)), 1, 24, kInteger, "this is not a supported conversion (1 to 3)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(samplesOf(OpenLoop(c.name, c.contents), c.channels, c.bits, c.flags), c.expected) << c.name;
}

TEST(LoopSamples, AreThoseOfSox)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "loop.aif").string();
    outputOf("sox -n -r 44100 -c 2 -b 24 " + path + " synth 0.5 sine 440 sine 1000 gain -3");
    for (const int rate : {44100, 22050, 48000}) {
        const auto expected = outputOf("sox -D " + path + " -t f32 -r " + std::to_string(rate) + " -");
        const auto file = IFile::createFile(path);
        file->fileData()->setSampleConversion(conversionOf(*file->parser(), rate, 2, 32, kPCMIsFloat));
        const auto samples = file->fileData()->readSamples(0);
        ASSERT_EQ(samples.size(), expected.size()) << rate;
        const auto* ours = reinterpret_cast<const float*>(samples.data());
        const auto* theirs = reinterpret_cast<const float*>(expected.data());
        float difference = 0;  // away from the ends, which the filters round off in their own ways
        // Leaves out 1000 stereo frames at either end. Adding to i avoids a subtraction from the
        // unsigned size, which would wrap for a short sound.
        for (size_t i = 2000; i + 2000 < samples.size() / sizeof(float); ++i)
            difference = std::max(difference, std::abs(ours[i] - theirs[i]));
        EXPECT_LT(difference, 0.002) << rate;
    }
}

TEST(LoopSamples, OfLongFilesAreTheSamePieceByPiece)
{
    const OpenLoop loop("loop.wav", waveFile(waveFormat(1, 2, 16, kRate) + waveChunk("data", noise(400'000))));
    for (const int rate : {kRate, 1500, 700}) {
        const auto conversion = conversionOf(loop.parser, rate, 2, 16, kInteger);
        const auto whole = IFile::createFile(loop.path);
        whole->fileData()->setSampleConversion(conversion);
        const auto expected = whole->fileData()->readSamples(0);

        loop.file->useDiskData();
        // Fetched again for each rate, after the switch to disk data. The first expectation below
        // fails if samples loaded for the previous rate still count as loaded.
        auto& disk = *loop.file->fileData();
        disk.setSampleConversion(conversion);
        // With two bytes per sample, a quarter of the bytes is half of the samples: 400000 bytes
        // give sample 100000. Starting here and going back to 0 later shows that the order of
        // reading does not matter.
        const auto middle = int64_t(expected.size() / 4);
        EXPECT_FALSE(disk.areSamplesLoaded(middle, middle));
        EXPECT_TRUE(disk.readSamples(middle, middle, false).empty());
        const auto piece = disk.readSamples(middle, middle);
        EXPECT_TRUE(std::ranges::equal(piece, expected.subspan(size_t(middle) * 2, piece.size())))
            << "the middle at " << rate;
        EXPECT_TRUE(disk.areSamplesLoaded(middle, middle));
        EXPECT_TRUE(std::ranges::equal(readAll(disk, 2, expected.size() / 2), expected)) << rate;
        EXPECT_TRUE(disk.areSamplesLoaded(0, IFileData::kLastSample));
        EXPECT_EQ(disk.readSamples(int64_t(expected.size() / 2))[0], 0) << "behind the end";
    }
}

TEST(LoopSamples, OfFilesLongerThanAllBuffersAreRead)
{
    constexpr size_t kFrames = 1100 * 32768 / sizeof(float);
    const auto sound = noise(kFrames);
    const OpenLoop loop("long.wav", waveFile(waveFormat(1, 1, 8, kRate) + waveChunk("data", sound)));
    loop.file->useDiskData();
    auto& disk = *loop.file->fileData();
    disk.setSampleConversion(conversionOf(loop.parser, kRate, 1, 32, kPCMIsFloat));
    const auto samples = readAll(disk, sizeof(float), kFrames);
    ASSERT_EQ(samples.size(), kFrames * sizeof(float));
    // 8192 floats fill 32768 bytes, so that index begins the next such stretch. The first noise
    // byte is 60, which makes sample 0 (60 - 128) / 128 = -0.53125.
    for (const size_t i : {size_t(0), size_t(8192), kFrames / 2, kFrames - 1})
        EXPECT_EQ(bytes::loadLittle<float>(samples.data() + i * sizeof(float)), float(uint8_t(sound[i]) - 128) / 128)
            << i;
}

TEST(LoopSamples, AreNotTakenForLoadedWhenTheDiskFails)
{
    const OpenLoop loop("loop.wav", waveFile(waveFormat(1, 2, 16, kRate) + waveChunk("data", noise(100'000))));
    for (const int rate : {kRate, 700}) {
        const auto conversion = conversionOf(loop.parser, rate, 2, 16, kInteger);
        loop.file->fileData()->setSampleConversion(conversion);
        const auto expected = loop.file->fileData()->readSamples(0);
        RemovableFile disk(loop.path, ByteOrder::Little);
        disk.setSampleConversion(conversion);
        // Asking for a single sample has to fail too, because loading it reads on to this position
        // or beyond.
        disk.goneFrom = 10'000;
        EXPECT_THROW(readAll(disk, 2, 1), ztcore::CException);
        EXPECT_FALSE(disk.areSamplesLoaded(0, 0));
        disk.goneFrom = INT64_MAX;
        // The same object has to recover: anything kept from the failed load would show up here as
        // wrong samples.
        EXPECT_TRUE(std::ranges::equal(readAll(disk, 2, expected.size() / 2), expected)) << rate;
    }
}
