/*
 * Compares what GetAudioFileInfo and UpdateAudioFileHeader report about a file with what ffprobe,
 * soxi and sndfile-info say about it. Both views are turned into the same text, so one string
 * comparison covers offset, format and length. The inputs are files made by ffmpeg and sox,
 * contents assembled chunk by chunk, and built headers followed by zeros. The tests share no
 * state, but they need those programs to be installed.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/tests/AudioChunks.h"
#include "platform/testing/Command.h"
#include "platform/testing/Sound.h"

using bytes::fourCC;

namespace {

// Place of the samples, rate, channels, bits and frames, as another program sees them.
std::string judged(const std::string& file)
{
    // The interval ends after one packet, whose position is where the samples begin. ffprobe
    // prints that packet before the stream, so the position has the first line to itself.
    return outputOf("ffprobe -v error -read_intervals %+#1 -of csv=p=0 -show_entries "
                    "stream=sample_rate,channels,bits_per_sample,duration_ts:packet=pos " + file);
}

// Has to print in the order and with the line breaks of judged, because the two texts are compared
// as they stand.
std::string described(const std::string& file)
{
    AudioFileInfo info;
    if (GetAudioFileInfo(CFileRef(file.c_str()), &info) != 0)
        return "no description";
    return std::to_string(info.dataOffset) + "\n" + std::to_string(info.sampleRate) + ","
        + std::to_string(info.numChannels) + "," + std::to_string(info.bitDepth) + "," + std::to_string(info.numFrames)
        + "\n";
}

TEST(AudioFileDescriptions, agreeWithOtherPrograms)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "").string();
    // The quote stays open here; each ffmpeg case closes it after its sample rate, as in s=44100'.
    const std::string ffmpeg = "ffmpeg -v error -f lavfi -i 'aevalsrc=0.1|0.2:d=0.0123:s=";
    const struct {
        const char* name;
        std::string command;
    } cases[] = {
        {"8.wav", ffmpeg + "44100' -ac 1 -c:a pcm_u8 "},
        {"24.wav", ffmpeg + "96000' -c:a pcm_s24le "},
        {"float.wav", ffmpeg + "48000' -ac 8 -c:a pcm_f32le "},
        {"8.aiff", ffmpeg + "22050' -ac 1 -c:a pcm_s8 "},
        {"24.aiff", ffmpeg + "192000' -ac 6 -c:a pcm_s24be "},
        {"float.aiff", ffmpeg + "48000' -c:a pcm_f32be "},
        {"little.aiff", ffmpeg + "44100' -c:a pcm_s16le "},
        {"sox.wav", "sox -n -r 11025 -c 6 -b 16 "},
        {"sox.aiff", "sox -n -r 88200 -c 2 -b 24 "},
        {"sox.aifc", "sox -n -r 44100 -c 1 -b 32 -e floating-point "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto file = path + c.name;
        outputOf(c.command + file + (c.command.starts_with("sox") ? " synth 0.01 sine 440" : ""));
        ASSERT_TRUE(std::filesystem::exists(file));
        EXPECT_EQ(described(file), judged(file));
    }

    // The time reference is more than 32 bits can hold (4294967295), so a timestamp cut to its
    // lower half would show.
    outputOf("sndfile-metadata-set --bext-description x --bext-time-ref 5000000000 " + path + "24.wav " + path + "b.wav");
    AudioFileInfo info;
    GetAudioFileInfo(CFileRef((path + "b.wav").c_str()), &info);
    EXPECT_EQ(info.timestamp, 5000000000);
    EXPECT_EQ(described(path + "b.wav"), judged(path + "b.wav"));
}

TEST(AudioFileDescriptions, otherFiles)
{
    // Without a known header the whole file counts as 16-bit mono at 44100 Hz, two bytes a frame
    // and rounded down: 1001 bytes are 500 frames, and 12 + 88 = 100 bytes are 50. A broken AIFF
    // file keeps these defaults next to its error status.
    const struct {
        const char* name;
        std::string contents;
        int32_t status;
        uint32_t fileType;
        int32_t numFrames;
    } cases[] = {
        {"empty", "", 0, fourCC("Sd2f"), 0},
        {"text", std::string(1001, 'x'), 0, fourCC("Sd2f"), 500},
        {"sliced loop", "CAT " + zeros(4) + "REX2" + zeros(88), 0, fourCC("REX2"), 50},
        {"AIFF of another type", "FORM" + big(uint32_t(92)) + "8SVX" + zeros(88), 0, fourCC("Sd2f"), 50},
        {"AIFF without sound", aiffFile(aiffCommon(1, 16, 44100)), -50, fourCC("AIFF"), 19},
        {"AIFF without a format", aiffFile(aiffSound(20)), -50, fourCC("AIFF"), 24},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto [status, info] = describe(c.contents);
        EXPECT_EQ(status, c.status);
        EXPECT_EQ(info.readError, status == 0 ? 0 : -1);
        EXPECT_EQ(info.fileType, c.fileType);
        EXPECT_EQ(info.numFrames, c.numFrames);
        EXPECT_EQ(info.sampleRate, 44100);
        EXPECT_EQ(info.bitDepth, 16);
        EXPECT_EQ(info.numChannels, 1);
        EXPECT_EQ(info.busFormat, kBusMono);
        EXPECT_EQ(info.isRex, c.fileType == fourCC("REX2"));
        EXPECT_EQ(info.isRaw, c.fileType == fourCC("Sd2f"));
    }

    AudioFileInfo info;
    EXPECT_EQ(GetAudioFileInfo(CFileRef("/no/such/file"), &info), kFileNotFound);
    EXPECT_EQ(info.sampleRate, 44100);
    EXPECT_EQ(info.busFormat, kBusMono);
}

// Appends samples to a file whose header does not know of them yet.
TEST(AudioFileDescriptions, followAppendedSamples)
{
    const struct {
        uint32_t fileType;
        int32_t bits;
        TAudioBusFormat busFormat;
    } cases[] = {{fourCC("AIFF"), 16, kBusStereo}, {fourCC("AIFF"), 32, kBusMono}, {fourCC("WAVE"), 24, kBusMono},
                 {fourCC("WAVE"), 16, kBus5_1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bits);
        const int channels = channelCount(c.busFormat);
        std::string contents(kMaxAudioFileHeaderSize, '\0');
        contents.resize(size_t(
            BuildAudioFileHeader(contents.data(), c.fileType, 100, 44100, channels, c.bits, c.busFormat)));
        // The bytes of 50 frames: for 16-bit stereo 50 * 2 * 16 / 8 = 200. Three times as many
        // follow a header that was built for 100 frames, so the last third is unknown to it.
        const auto addedBytes = size_t(50 * channels * c.bits / 8);
        contents += zeros(3 * addedBytes);

        const TemporaryFolder folder;
        const auto file = folder.write(c.fileType == fourCC("AIFF") ? "sound.aiff" : "sound.wav", contents);
        AudioFileInfo info;
        UpdateAudioFileHeader(CFileRef(file.c_str()), int64_t(addedBytes), 0, 48000, &info);
        EXPECT_EQ(info.numFrames, 150);
        EXPECT_EQ(info.sampleRate, 48000);
        EXPECT_EQ(described(file), judged(file));
        EXPECT_EQ(outputOf("soxi -V1 -s " + file), "150\n");
        // sndfile-info prints 'should be' where a size in the header disagrees with the file, so a
        // count of 0 means that the sizes fit.
        EXPECT_EQ(outputOf("sndfile-info " + file + " | grep -c 'should be'"), "0\n");

        // A rate of 0 keeps the old one. The same bytes are now taken as one channel, so the
        // frames multiply: 150 stereo frames become 300.
        UpdateAudioFileHeader(CFileRef(file.c_str()), 0, 1, 0, &info);
        EXPECT_EQ(info.numChannels, 1);
        EXPECT_EQ(info.sampleRate, 48000);
        EXPECT_EQ(info.numFrames, 150 * channels);
        EXPECT_EQ(described(file), judged(file));
    }
}

}  // namespace
