/*
 * Checks how much memory a sound is expected to take once it is decoded to floats. ffmpeg makes
 * sounds in many formats, whose sizes are compared with the known length; others are altered byte
 * by byte to contradict themselves. An estimate may be too high but not too low, so a missing
 * length has to give a huge size and not a small one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "kxfiles/Source/SoundInMemory.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/base/Bytes.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

class SoundsInMemory : public testing::Test {
protected:
    static void SetUpTestSuite() { XStreamInitialize(0); }

    // Two seconds of two channels: 705,600 bytes as floats.
    std::string make(const std::string& name, const std::string& options = {})
    {
        // The options come after -ac 2, so that an -ac 1 among them prevails.
        const auto command = "cd " + folder.path().string()
            + " && ffmpeg -v error -y -f lavfi -i sine=r=44100:d=2 -ac 2 " + options + " ";
        outputOf(command + name + " 2>&1");
        std::ifstream file(folder.path() / name);
        return {std::istreambuf_iterator(file), {}};
    }
    int64_t sizeOf(const std::string& name) { return sizeOfSoundInMemory(folder.path() / name); }
    int64_t sizeOfContent(const std::string& content)
    {
        folder.write("content", content);
        return sizeOf("content");
    }

    const TemporaryFolder folder;
    static constexpr int64_t whole = 705'600;
    static constexpr int64_t gigabyte = 1 << 30;
};

TEST_F(SoundsInMemory, haveTheirSizeInAnyFormat)
{
    constexpr struct {
        const char *name, *options;
    } sounds[] = {{"a.wav", ""}, {"b.wav", "-c:a pcm_u8"}, {"c.wav", "-c:a pcm_f32le"}, {"d.wav", "-c:a adpcm_ms"},
        {"e.wav", "-c:a adpcm_ima_wav"}, {"a.aiff", ""}, {"a.mp3", "-b:a 320k"}, {"b.mp3", "-q:a 9"}, {"a.aac", ""},
        {"a.m4a", ""}, {"a.flac", ""}, {"a.oga", "-c:a flac"}, {"a.ogg", "-c:a libvorbis"}, {"a.caf", "-c:a alac"}};
    // One run of ffmpeg writes all the sounds. Its options apply to the output that follows them,
    // so each name is followed by the -ac 2 for the next, and other.wav takes the last one.
    std::string options;
    for (const auto& sound : sounds)
        options += std::string(sound.options) + " " + sound.name + " -ac 2 ";
    make("other.wav", options);
    for (const auto& sound : sounds)
        EXPECT_NEAR(double(sizeOf(sound.name)), whole, whole / 20.0) << sound.name;
    make("a.opus");
    // Opus is decoded at 48,000 frames a second, which makes 768,000 bytes of the 705,600.
    EXPECT_NEAR(double(sizeOf("a.opus")), whole / 44.1 * 48, whole / 20.0);
    make("gsm.wav", "-ac 1 -ar 8000 -c:a gsm_ms");
    // One channel of 8,000 frames a second for two seconds, at 4 bytes each, makes 64,000.
    EXPECT_NEAR(double(sizeOf("gsm.wav")), 64'000, 6'400);
}

// Plug-ins take memory for what a file says, or for what it holds.
TEST_F(SoundsInMemory, areNotTakenForShorterThanAPlugInMayTakeThem)
{
    const auto mp3 = make("a.mp3");
    // A tag that is not found gives npos, the largest value, so the minimum is the tag that is
    // there; if both are missing, the assertion stops the test.
    const auto header = std::min(mp3.find("Info"), mp3.find("Xing"));
    ASSERT_LT(header, mp3.size());
    // The count stands behind the four letters of the tag and four bytes of flags. Its length is
    // passed along, as the count may contain zero bytes.
    const auto withCount = [&](const char(&count)[5]) { return std::string(mp3).replace(header + 8, 4, count, 4); };
    EXPECT_GT(sizeOfContent(withCount("\x7F\xFF\xFF\xFF")), 1000 * gigabyte);
    // A count that is too low must not win over what the file really holds.
    EXPECT_GE(sizeOfContent(withCount("\0\0\0\1")), whole);

    auto flac = make("a.flac");
    // Bytes 22 to 25 are the low 32 bits of FLAC's number of samples, for which zero means
    // unknown.
    flac.replace(22, 4, 4, '\0');
    EXPECT_GT(sizeOfContent(flac), 1000 * gigabyte) << "without a length";
    const std::string tag("ID3\4\0\0\0\0\0\5title", 15);
    EXPECT_GT(sizeOfContent(tag + flac), 1000 * gigabyte);
    std::string tags;
    for (int i = 0; i < 1000; ++i)
        tags += tag;
    EXPECT_GT(sizeOfContent(tags + flac), 1000 * gigabyte);

    const auto ogg = make("a.ogg", "-c:a libvorbis");
    EXPECT_EQ(sizeOfContent(ogg + std::string(300'000, ' ')), sizeOf("a.ogg")) << "its last page is further ahead";
    // The 18 bytes end with "othe", the serial number of another stream. Its position of 0 must
    // not be taken for the length of the sound.
    const auto ofOtherStream = std::string("OggS\0\4\0\0\0\0\0\0\0\0other", 18);
    EXPECT_EQ(sizeOfContent(ogg + ofOtherStream + std::string(100, ' ')), sizeOf("a.ogg"));
    // The content decides, not the name.
    folder.write("b.mp3", flac);
    EXPECT_GT(sizeOf("b.mp3"), 1000 * gigabyte);
}

// It takes no room on the disk, but reading it would take minutes.
TEST_F(SoundsInMemory, areMeasuredWithoutReadingAHole)
{
    make("a.ogg", "-c:a libvorbis");
    std::filesystem::resize_file(folder.path() / "a.ogg", uintmax_t(1) << 40);
    // No last page is near the end, so the sound has to count as endless rather than as a short
    // one.
    EXPECT_GE(sizeOf("a.ogg"), kEndlessSound);
}

TEST_F(SoundsInMemory, whatIsNoSoundIsAnEstimate)
{
    EXPECT_EQ(sizeOfContent("RIFF    sfbk" + std::string(88, ' ')), 100) << "a SoundFont stays as it is";
    // Unknown contents count as if each byte became a float: 6 bytes make 24.
    EXPECT_EQ(sizeOfContent("a text"), 24);
    EXPECT_EQ(sizeOfContent(""), 0);
    EXPECT_EQ(sizeOf("nothing"), 0);
    EXPECT_EQ(sizeOfSoundInMemory(folder.path()), 0);
}

}  // namespace
