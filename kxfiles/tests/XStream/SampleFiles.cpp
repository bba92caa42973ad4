// NeXT/Sun and Sound Designer II files.
#include <gmock/gmock.h>

#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/tests/XStream/Streams.h"

using namespace streamtest;
using testing::HasSubstr;
using SampleStreams = StreamTest;

namespace {

// Flags replace the default instead of adding to it, so a float format is not marked as signed
// integer too.
Format bigEndian(uint32_t bits, uint32_t flags = kPCMIsSigned)
{
    return linearPCM(44100, 2, bits, flags | kPCMIsBigEndian);
}

std::string resource(const std::string& path, int16_t id)
{
    const ResourceFork fork(path);
    const auto* data = fork.find(fourCC("STR "), id);
    // The bytes are copied while the fork still exists. A missing resource gives a text that
    // cannot be taken for an empty one.
    return data ? std::string(data->begin(), data->end()) : "(none)";
}

}  // namespace

TEST_F(SampleStreams, filesOfOtherProgramsDecodeToTheirSamples)
{
    encodeWithFFmpeg({"-c:a pcm_mulaw ulaw.au", "-c:a pcm_s8 s8.au", "-c:a pcm_s16be s16.au", "-c:a pcm_s24be s24.au",
        "-c:a pcm_s32be s32.au", "-c:a pcm_f32be f32.au", "-c:a pcm_f64be f64.au", "-c:a pcm_s24le a.wav"});
    // The copy has no extension, so its type must be found from its content.
    run("cp s16.au unnamed; sndfile-convert a.wav a.sd2");
    expectSamplesOfFFmpeg({"ulaw.au", "s8.au", "s16.au", "s24.au", "s32.au", "f32.au", "f64.au", "unnamed"});
    EXPECT_EQ(Stream(path("a.sd2"), floats(44100, 2)).readAll(2), Stream(path("a.wav"), floats(44100, 2)).readAll(2));

    // Four bytes of text more, a rate that looks negative, and more samples than there are.
    const auto odd = big(".snd", 32, 1000, 3, int32_t(int16_t(44100)), 1, "Text", 0, int16_t(258));
    // The header is 28 bytes plus 4 of text. It promises 1000 bytes of sound, but 2 follow, the
    // sample 258. The rate 44100 was squeezed through 16 signed bits to -21436 and must still be
    // read as 44100.
    Stream stream(folder.write("odd.au", odd), shorts(44100, 1));
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat).sampleRate, 44100);
    EXPECT_EQ(stream.readAll<int16_t>(1), std::vector<int16_t> {258});
    for (const uint32_t encoding : {0U, 8U})
        EXPECT_EQ(Stream(folder.write("odd.au", big(".snd", 28, 0, encoding, 44100, 1, 0))).status,
            kXStreamUnsupportedFormat);
}

TEST_F(SampleStreams, writtenSunFilesAreReadByOtherPrograms)
{
    const auto samples = chirps(500, 2);
    for (const auto& format : {bigEndian(16), bigEndian(24), bigEndian(32), bigEndian(32, kPCMIsFloat)}) {
        run("rm -f new.au");
        write("new.au", "NeXT", format, samples);
        const auto decoded = samplesIn<float>(decodeWithFFmpeg({{"new.au", "-f f32le"}})[0]);
        EXPECT_LT(largestDifference(decoded, samples), 1e-4);
        EXPECT_THAT(run("sndfile-info new.au"), HasSubstr("Frames      : 500"));
    }
    Stream small(path("small.au"), "NeXT", bigEndian(16));
    // Eight 16-bit values are 4 stereo frames of 16 bytes, which is the size that the header must
    // give after closing.
    EXPECT_EQ(small.write(std::vector<int16_t>(8), 2), 0);
    EXPECT_EQ(small.close(), 0);
    EXPECT_EQ(contentsOf(path("small.au")), big(".snd", 28, 16, 3, 44100, 2, 0) + zeros(16));
    // The Sun format is written in big-endian order only, so little-endian samples are refused
    // when the file is created.
    EXPECT_EQ(Stream(path("little.au"), "NeXT", shorts(44100, 2)).status, kXStreamUnsupportedFormat);
}

TEST_F(SampleStreams, soundDesignerFilesHaveTheirFormatInResources)
{
    const auto samples = chirps(500, 2);
    write("new.sd2", "Sd2f", bigEndian(24), samples);
    // The resources hold rate, bytes per sample and channels as texts behind a length byte. The
    // line feed is the length 10 of "44100.0000". An octal escape ends after three digits, so
    // "\0013" is the length 1 and the digit 3.
    EXPECT_EQ(resource(path("new.sd2"), 1001) + resource(path("new.sd2"), 1000) + resource(path("new.sd2"), 1002),
        "\n44100.0000\0013\0012");
    EXPECT_THAT(run("sndfile-info new.sd2"), HasSubstr("Frames      : 500"));
    Stream stream(path("new.sd2"), floats(44100, 2));
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), bigEndian(24));
    EXPECT_LT(largestDifference(stream.readAll(2), samples), 1e-5);

    ResourceFork fork(path("new.sd2"));
    // The sound itself stays untouched; without the number of channels the file must be refused
    // rather than guessed at.
    fork.remove(fourCC("STR "), "channels");
    ASSERT_EQ(fork.save(), 0);
    EXPECT_EQ(Stream(path("new.sd2")).status, kXStreamInvalidFile);
}
