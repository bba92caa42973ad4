/*
 * Sends samples through CAudioFileIO and MDOverview and checks the outcome by measuring the file
 * with measureSound, by reading it back, or by turning the bytes of the overview into text. A
 * writer goes through CreateAndOpen, Write and usually Close. An MDOverview collects frames
 * through Add, or from a writer that it was handed to, and Finalize completes it. Full disks are
 * imitated with a limit on file size.
 */
#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/MDOverview.h"
#include "platform/base/Bytes.h"
#include "platform/testing/Command.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fcntl.h>

#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <numbers>

namespace {

constexpr uint32_t kAIFF = bytes::fourCC("AIFF"), kWAVE = bytes::fourCC("WAVE");

class AudioFiles : public testing::Test {
protected:
    CFileRef at(const std::string& name) const { return CFileRef((folder.path() / name).c_str()); }

    // A different sine in each channel, at half level.
    static std::vector<float> sines(int32_t frames, int32_t channels, int32_t sampleRate)
    {
        std::vector<float> samples;
        // Samples are interleaved frame by frame. Channel c has 441 * (c + 1) Hz, so the left one
        // has 441 and the right one 882, which tells them apart when a file is measured.
        for (int32_t i = 0; i < frames; ++i)
            for (int32_t c = 0; c < channels; ++c)
                samples.push_back(float(0.5 * std::sin(2 * std::numbers::pi * 441 * (c + 1) * i / sampleRate)));
        return samples;
    }

    TemporaryFolder folder;
};

TEST_F(AudioFiles, writtenSamplesSoundTheSameEverywhere)
{
    constexpr int32_t kFrames = 44100;
    const auto samples = sines(kFrames, 2, 44100);
    for (const auto fileType : { kAIFF, kWAVE }) {
        for (const int32_t bits : { 8, 16, 24, 32 }) {
            SCOPED_TRACE(std::to_string(fileType) + ", " + std::to_string(bits) + " bits");
            const auto file = at("sound" + std::to_string(bits) + (fileType == kAIFF ? ".aif" : ".wav"));
            CAudioFileIO writer;
            ASSERT_EQ(writer.CreateAndOpen(file, kFrames, kBusStereo, bits, 44100, fileType), kFileOk);
            EXPECT_EQ(writer.Write(samples.data(), 0, kFrames), kFileOk);
            EXPECT_EQ(writer.Close(), kFileOk);

            const auto right = measureSound(file.GetPath(), 2);
            EXPECT_EQ(right.frames, kFrames);
            EXPECT_NEAR(right.frequency, 882, 5);
            EXPECT_NEAR(right.peak, 0.5, 0.01);

            CAudioFileIO reader(file, 0);
            std::vector<float> read(samples.size());
            ASSERT_EQ(reader.Read(read.data(), 0, kFrames), kFileOk);
            float difference = 0;
            for (size_t i = 0; i < read.size(); ++i)
                difference = std::max(difference, std::abs(read[i] - samples[i]));
            // Rounding to the nearest step is off by at most half a step, about 0.0039 for 8 bits
            // and 0.000015 for 16; the extra 0.0001 leaves room for float arithmetic. 32-bit
            // samples must come back unchanged.
            EXPECT_LE(difference, bits == 32 ? 0 : 0.5001F / float(1 << (bits - 1)));
        }
    }
}

// 32 bits are whole numbers as often as floats.
TEST_F(AudioFiles, samplesOfOtherProgramsAreReadInTheirForm)
{
    const auto first = sines(100, 1, 44100);
    for (const char* form : { "-b 32 -e signed a.wav", "-b 32 -e signed b.aif", "-b 32 -e float c.wav", "-b 24 d.wav",
                              "-b 8 -e unsigned e.wav", "-b 16 f.aif" }) {
        const std::string name = std::strrchr(form, ' ') + 1;
        // -D turns off dither, and vol 0.5 gives the level that sines uses. The 100 frames
        // compared are one whole period of 441 Hz.
        outputOf("cd " + folder.path().string() + " && sox -D -n -r 44100 -c 1 " + form + " synth 0.1 sine 441 vol 0.5");
        CAudioFileIO file(at(name), 0);
        std::vector<float> read(100);
        ASSERT_EQ(file.Read(read.data(), 0, 100), kFileOk) << form;
        for (size_t i = 0; i < read.size(); ++i)
            ASSERT_NEAR(read[i], first[i], 0.01) << form << " at " << i;
    }
}

TEST_F(AudioFiles, newFilesGrowAndOthersDoNot)
{
    const auto samples = sines(1000, 1, 48000);
    CAudioFileIO file;
    // Created for 10 frames, the file grows to 1000 by two writes that join at frame 600.
    ASSERT_EQ(file.CreateAndOpen(at("new.wav"), 10, kBusMono, 16, 48000, kWAVE), kFileOk);
    EXPECT_EQ(file.Write(samples.data(), 0, 600), kFileOk);
    EXPECT_EQ(file.Write(samples.data() + 600, 600, 400), kFileOk);
    EXPECT_EQ(file.info().numFrames, 1000);
    EXPECT_EQ(file.Close(), kFileOk);
    EXPECT_EQ(measureSound(at("new.wav").GetPath()).frames, 1000);

    ASSERT_EQ(file.Open(at("new.wav"), CFileIO::kReadWrite), kFileOk);
    EXPECT_EQ(file.Write(samples.data(), 999, 1), kFileOk);
    // After Open the length is fixed: frame 999 is the last, and a second frame from there would
    // pass the end.
    EXPECT_EQ(file.Write(samples.data(), 999, 2), kFileWritePermission);
    std::vector<float> read(10, 1.0F);
    // Frames 995 to 999 exist, but a read that passes the end fails as a whole: the buffer is
    // silenced from its first sample on.
    EXPECT_EQ(file.Read(read.data(), 995, 10), kFileEnd);
    EXPECT_EQ(read, std::vector<float>(10, 0.0F)) << "silence";
    EXPECT_EQ(file.Read(read.data(), -1, 1), kFileBeforeStart);
    EXPECT_EQ(CAudioFileIO().Read(read.data(), 0, 10), kNoAudioFile);
}

TEST_F(AudioFiles, aRenderedFileNeedsNoClose)
{
    {
        // The end of the scope destroys the writer without a Close, and the file has to be
        // complete all the same.
        CAudioFileIO file;
        ASSERT_EQ(file.CreateAndOpen(at("region.aif"), 100, kBusStereo, 24, 44100, kAIFF), kFileOk);
        EXPECT_EQ(file.Write(sines(100, 2, 44100).data(), 0, 100), kFileOk);
    }
    EXPECT_EQ(measureSound(at("region.aif").GetPath()).frames, 100);
}

TEST_F(AudioFiles, nothingIsLeftOfAFileThatCannotBeMade)
{
    CAudioFileIO file;
    EXPECT_EQ(file.CreateAndOpen(at("x"), 1, TAudioBusFormat(9), 16, 44100, kWAVE), kFileBadParameter);
    EXPECT_EQ(file.CreateAndOpen(at("x"), 1, kBusMono, 16, 44100, bytes::fourCC("MPG3")), kFileBadParameter);
    {
        // 10000 frames of 16 bits need 20000 bytes besides the header, twice the limit, so
        // creation fails halfway and has to take its partial file away.
        const FileSizeLimit fullDisk(10000);
        EXPECT_EQ(file.CreateAndOpen(at("x"), 10000, kBusMono, 16, 44100, kWAVE), kFileTooLarge);
    }
    EXPECT_FALSE(at("x").Exists());
    const auto there = CFileRef(folder.write("there", "kept").c_str());
    EXPECT_EQ(file.CreateAndOpen(there, 1, kBusMono, 16, 44100, kWAVE), kFileExists);
    EXPECT_TRUE(there.Exists());
}

// Somebody who shares the folder can fill the disk, and give the name of the new file to another one of the user.
TEST_F(AudioFiles, areDeletedAfterAFailureUnlessAnotherFileHasTheirName)
{
    // Static, because the signal handler is a lambda without captures and can still reach such
    // variables.
    static std::string file, diary;
    file = std::string(at("take.wav"));
    diary = folder.write("diary.txt", "Dear diary");
    std::filesystem::permissions(folder.path(), std::filesystem::perms(0777));
    CAudioFileIO io;
    {
        const FileSizeLimit limit(10000);
        // SIGXFSZ arrives when a write passes the limit, after the new file was made and before it
        // would be deleted. The handler exchanges the two names at that moment, so deleting by
        // name alone would take the diary.
        std::signal(
            SIGXFSZ, [](int) { ::renameat2(AT_FDCWD, diary.c_str(), AT_FDCWD, file.c_str(), RENAME_EXCHANGE); });
        EXPECT_EQ(io.CreateAndOpen(at("take.wav"), 10000, kBusMono, 16, 44100, kWAVE), kFileTooLarge);
    }
    // "Dear diary" has 10 bytes, so the diary is still there under its new name.
    EXPECT_EQ(std::filesystem::file_size(file), 10U);
}

// Behind the OVERVIEW header come pairs of signed bytes, the lowest value before the highest. Each
// pair is one point; a buffer with nothing behind the header gives an empty text.
std::string points(const std::vector<char>& overview)
{
    std::string text;
    for (size_t i = sizeof(OVERVIEW); i + 1 < overview.size(); i += 2)
        text += std::to_string(int(int8_t(overview[i]))) + ".." + std::to_string(int(int8_t(overview[i + 1]))) + " ";
    return text;
}

uint32_t frameCount(const std::vector<char>& overview)
{
    OVERVIEW head;
    std::memcpy(&head, overview.data(), sizeof(head));
    return head.frameCount;
}

TEST(Overviews, haveAPointForEvery256Frames)
{
    // Points cover frames 0-255, 256-511, 512-767 and 768-999, so the samples at 300 and 999 fall
    // into the second and fourth. The first Add stops at 290, inside the second point, which has
    // to go on with the next Add. The -128 is shown as -127, and 0 belongs to every range.
    std::vector<int8_t> samples(1000, 10);
    samples[300] = -128;
    samples[999] = 90;
    std::vector<char> overview(overviewSize(1000));
    MDOverview builder(&overview);
    builder.Add(samples.data(), 0, 290, 1, 1, false);
    builder.Add(samples.data() + 290, 290, 710, 1, 1, false);
    EXPECT_EQ(frameCount(overview), 768U) << "whole points";
    EXPECT_EQ(builder.Finalize(), &overview);
    EXPECT_EQ(points(overview), "0..10 -127..10 0..10 0..90 ");
    EXPECT_EQ(frameCount(overview), 1000U);
    EXPECT_EQ(builder.Finalize(), nullptr);
}

TEST(Overviews, showStereoUpwardsAndDownwards)
{
    // Frames of 16 bits: 100 and 50, -128 and -1.
    const std::vector<uint8_t> big { 100, 0, 50, 0, 0x80, 0, 0xFF, 0 }, little { 0, 100, 0, 50, 0, 0x80, 0, 0xFF };
    std::vector<char> overview;
    MDOverview bigBuilder(&overview);
    bigBuilder.Add(big.data(), 0, 1, 2, 2, false);
    bigBuilder.Finalize();
    EXPECT_EQ(points(overview), "0..0 ") << "there was no room while it was built";
    // The left channel points up and the right one down. The first frame gives 100 and -50; in the
    // second the left -128 turns into 128 and is held at 127, while the right -1 is smaller than
    // the 50 already there.
    for (int frames : { 1, 2 }) {
        for (const auto& [samples, isLittle] : { std::pair(big, false), std::pair(little, true) }) {
            MDOverview builder(&overview);
            builder.Add(samples.data(), 0, frames, 2, 2, isLittle);
            builder.Finalize();
            EXPECT_EQ(points(overview), frames == 1 ? "-50..100 " : "-50..127 ");
        }
    }
    MDOverview builder(&overview);
    // Here 0x80 is the middle of an unsigned byte and so silence; taken as signed it would be
    // -128.
    const std::vector<uint8_t> silence(20, 0x80);
    builder.Add(silence.data(), 0, 20, 1, 1, true);
    builder.Finalize();
    EXPECT_EQ(points(overview), "0..0 ") << "single bytes of WAVE files";
}

TEST(Overviews, beginAPointAnewAfterAJump)
{
    std::vector<char> overview(overviewSize(600));
    MDOverview builder(&overview);
    const std::vector<float> loud(400, 0.5F), quiet(400, -0.25F);
    // Frames 100 to 299 are skipped, so the second point comes from frames 300 to 511 alone.
    // Values kept from the first point would turn its -32..0 into -32..64.
    builder.Add(loud.data(), 0, 100, 1);
    builder.Add(quiet.data(), 300, 212, 1);
    builder.Add(loud.data(), 512, 10, 1);
    builder.Finalize();
    EXPECT_EQ(points(overview), "0..64 -32..0 0..64 ");
}

TEST_F(AudioFiles, anOverviewIsBuiltWhileWriting)
{
    std::vector<char> overview(overviewSize(512));
    MDOverview builder(&overview);
    CAudioFileIO file;
    ASSERT_EQ(file.CreateAndOpen(at("o.wav"), 512, kBusMono, 8, 44100, kWAVE), kFileOk);
    // Has to be set before Write, which passes its samples on; Finalize stays with the caller.
    // 0.25 becomes 32, and the -0.5 at frame 400 becomes -64 in the second point.
    file.setOverview(&builder);
    std::vector<float> samples(512, 0.25F);
    samples[400] = -0.5F;
    EXPECT_EQ(file.Write(samples.data(), 0, 512), kFileOk);
    builder.Finalize();
    EXPECT_EQ(points(overview), "0..32 -64..32 ");
}

}  // namespace
