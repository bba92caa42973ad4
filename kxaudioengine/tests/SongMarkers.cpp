// The sound files that plug-ins play, and their markers.
#include <gtest/gtest.h>

#include <array>
#include <fstream>

#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/testing/AudioChunks.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using Marked = std::vector<std::pair<std::string, int64_t>>;

// Makes a mono file with 16 bits, 2000 bytes of sound and these markers, numbered from 1.
std::string aiffSong(const Marked& markers)
{
    std::string list = big(uint16_t(markers.size()));
    // A name and its length byte must fill an even number of bytes: "Refr\x8Bo" takes 1 + 6, so a
    // zero follows, while "Start" takes 1 + 5 and needs none.
    for (uint16_t id = 1; const auto& [name, frame] : markers)
        list += big(id++, uint32_t(frame), uint8_t(name.size()), name) + zeros((name.size() + 1) % 2);
    // The loop refers to its ends by the numbers of markers. Hence the first two markers of each
    // AIFF file here are ends of a loop, whatever they are called.
    const auto loopOfMarkers1And2 = big(uint8_t(60), zeros(7), uint16_t(1), uint16_t(1), uint16_t(2), zeros(6));
    return aiffFile(
        aiffCommon(1, 16, 44100) + aiffChunk("INST", loopOfMarkers1And2) + aiffChunk("MARK", list) + aiffSound(2000));
}

// The WAVE counterpart: positions and names lie in separate chunks and are joined by the marker's
// number.
std::string waveSong(const Marked& markers)
{
    std::string cues = little(uint32_t(markers.size()));
    std::string labels = "adtl";
    for (uint32_t id = 1; const auto& [name, frame] : markers) {
        cues += little(id, uint32_t(frame), "data", zeros(8), uint32_t(frame));
        // A marker without a name gets no label at all, yet has to be found, with an empty name.
        if (!name.empty())
            labels += waveChunk("labl", little(id, name, uint8_t(0)));
        // Counted up only here, because the cue and its label both use the number.
        ++id;
    }
    return waveFile(waveFormat(1, 1, 16, 44100) + waveChunk("data", zeros(2000)) + waveChunk("cue ", cues)
        + waveChunk("LIST", labels));
}

// The second marker has no name, the third is the start of a loop.
std::string cafSong(const std::string& codec, uint32_t bytes)
{
    // Sizes have eight bytes in this format.
    const auto chunk = [](const std::string& type, const std::string& data) {
        return type + big(int64_t(data.size())) + data;
    };
    // Name and marker share the id. The frame is a double, and the 12 zero bytes are fields that
    // these tests don't need.
    const auto marker = [](const std::string& type, double frame, uint32_t id) {
        return big(type, frame, id, zeros(12));
    };
    // Only id 1 has a string, so the marker at 100 is "Verse" and that at 300, with id 9, has no
    // name. The start of the loop also has id 1, so it must be left out for its type and not for
    // lack of a name. The sound is 1000 frames after four leading bytes.
    return "caff" + big(0x10000) + chunk("desc", big(44100.0, codec, 0, bytes, 1, 1, 8 * bytes))
        + chunk("mark", big(0, 3) + marker(zeros(4), 100, 1) + marker(zeros(4), 300, 9) + marker("slbg", 400, 1))
        + chunk("strg", big(1, 1, int64_t(0), "Verse", uint8_t(0))) + chunk("data", zeros(4 + 1000 * bytes));
}

TEST(SongMarkers, areThoseOfTheMusician)
{
    // Texts that a program writes about tempo and metre, all at frame 0. None of them may appear
    // as a marker.
    const Marked timeline {{"Timestamp: 172800000", 0}, {"Tempo: 96.0000", 0}, {"Time Signature: 4/4", 0}};
    // The two "accents" files hold the same word in different encodings: 0x8B is ã in Mac Roman,
    // 0xE3 in Latin-1. "Überleitung" is in UTF-8 already and must stay as it is, though it stands
    // in one file with a Latin-1 name. "loop.aif" also has "Start" and "End ", with a space after
    // it, which are left out beside the ends of the loop.
    const struct {
        const char* name;
        std::string contents;
        Marked markers;
    } cases[] = {
        {"timeline.aif", aiffSong(timeline), {}},
        {"loop.aif", aiffSong({{"beg loop", 10}, {"end loop", 900}, {"Start", 0}, {"End ", 950}}), {}},
        {"accents.aif", aiffSong({{"in", 1}, {"out", 2}, {"Refr\x8Bo", 30}}), {{"Refrão", 30}}},
        {"timeline.wav", waveSong(timeline), {}},
        {"accents.wav", waveSong({{"Refr\xE3o", 30}, {"", 40}, {"Überleitung", 50}}),
            {{"Refrão", 30}, {"", 40}, {"Überleitung", 50}}},
        {"song.caf", cafSong("lpcm", 2), {{"Verse", 100}, {"", 300}}},
        {"compressed.caf", cafSong("ulaw", 1), {{"Verse", 100}, {"", 300}}},
    };
    const TemporaryFolder folder;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto file = openSoundFile(folder.write(c.name, c.contents), 44100);
        ASSERT_TRUE(file);
        Marked markers;
        // Copied into pairs, which can be compared and printed as a whole.
        for (const auto& [name, frame] : file->markers)
            markers.emplace_back(name, frame);
        EXPECT_EQ(markers, c.markers);
    }
}

// To open a long compressed song can take half a second, for which the window stands still.
TEST(SongFiles, areOpenedOnceByTheirPath)
{
    XStreamInitialize(0);
    const TemporaryFolder folder;
    const auto tellsByItsName = (folder.path() / "song.m4a").string();  // what kind of file it is
    outputOf("ffmpeg -v error -f lavfi -i sine -t 1 '" + tellsByItsName + "'");
    for (const auto& path : {folder.write("song.caf", cafSong("lpcm", 2)),
             folder.write("compressed.caf", cafSong("ulaw", 1)), tellsByItsName}) {
        SCOPED_TRACE(path);
        const auto file = openSoundFile(path, 44100);
        // From here on the path leads nowhere, so both the reading and openAgain() have to manage
        // with what was opened before.
        std::filesystem::remove(path);
        ASSERT_TRUE(file);
        // 1000 frames are the whole length of the two CAF songs.
        std::vector<float> left(1000), right(1000);
        EXPECT_TRUE(file->read(0, left, right));
        // The second file has its own way of reading but must agree with the first on the length.
        const auto again = file->openAgain();
        ASSERT_TRUE(again);
        EXPECT_EQ(again->numFrames, file->numFrames);
        EXPECT_TRUE(again->read(0, left, right));
    }
}

// Such a file could hold up the opening of a concert for minutes.
TEST(SongFiles, areNotReadAMillionTimesIfTheyHaveOneFrameAtAnAbsurdRate)
{
    // The kernel counts the process's read calls under "syscr:". The file consists of pairs of a
    // name and a number, and the loop stops once it has read the right pair.
    const auto numReads = [] {
        std::ifstream counts("/proc/self/io");
        std::string name;
        int64_t count = 0;
        while (counts >> name >> count && name != "syscr:") {}
        return count;
    };
    const TemporaryFolder folder;
    // One 16-bit frame: 8192 / 32768 is the 0.25 expected below.
    const auto frame = waveChunk("data", little(int16_t(8192)));
    // At 1,535,999 Hz against 48,000, one frame played spans nearly 32 frames of the file, which
    // has only one.
    const auto file = openSoundFile(folder.write("a.wav", waveFile(waveFormat(1, 1, 16, 1'535'999) + frame)), 48000);
    ASSERT_TRUE(file);
    std::array<float, 1> left, right;
    // Opening isn't counted, only the first read. The few calls that numReads() itself makes
    // vanish beside the limit of 10,000.
    const auto before = numReads();
    EXPECT_TRUE(file->read(0, left, right));
    EXPECT_NEAR(left[0], 0.25, 0.001);
    EXPECT_LT(numReads() - before, 10'000);
}

TEST(SongFiles, areSilentOnceTheyAreWrittenAnewInPlace)
{
    const TemporaryFolder folder;
    const auto song = folder.path() / "song.wav";
    // Writes into the existing file, so an open handle sees the new contents. The tone's peak is
    // -30 dB, which is 0.0316.
    const auto exportAnew = [&](const std::string& settings) {
        outputOf("sox -n -r 48000 " + settings + " '" + song.string() + "' synth 1 sine 440 gain -30");
    };
    const std::string format = "-c 2 -b 24 ";
    // The last value tells whether the song is still heard. Writing in place silences it, even if
    // only the header gets shorter. A touch changes the file's times but not its sound, and mv
    // puts a different file under the name while the open one lives on.
    const std::tuple<const char*, std::function<void()>, bool> cases[] = {
        {"with 16 bits", [&] { exportAnew("-c 2 -b 16"); }, false},
        {"with a shorter header", [&] { exportAnew(format + "-t wavpcm"); }, false},
        {"only touched", [&] { outputOf("touch '" + song.string() + "'; chmod 600 '" + song.string() + "'"); }, true},
        {"replaced", [&] { outputOf("cd '" + folder.path().string() + "'; echo > new; mv new song.wav"); }, true},
    };
    for (const auto& [name, change, isHeard] : cases) {
        SCOPED_TRACE(name);
        exportAnew(format);
        const auto file = openSoundFile(song, 48000);
        ASSERT_TRUE(file);
        std::vector<float> left(10'000), right(10'000);
        // Both reads use the same buffers. After a failed read a peak of 0 therefore means that
        // the old tone in them was overwritten with silence.
        const auto peakAt = [&](int64_t start, bool isRead) {
            EXPECT_EQ(file->read(start, left, right), isRead);
            return std::ranges::max(left);
        };
        EXPECT_NEAR(peakAt(0, true), 0.0316, 0.001);
        change();
        // Reads at 20,000, beyond the 10,000 frames that the first read has already fetched.
        EXPECT_NEAR(peakAt(20'000, isHeard), isHeard ? 0.0316 : 0, 0.001);
    }
}

}  // namespace
