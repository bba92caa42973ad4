/*
 * Checks readMidiFile() and MidiFileWriter against each other and against outside tools. Text is
 * turned into a file by csvmidi or abc2midi, and the reader must find its messages with times in
 * microseconds. What the writer makes must be read back with the same bytes and understood by
 * midicsv. The other tests give the reader bytes made by hand, and files that are cut, damaged or
 * too large.
 */
#include "platform/midi/MidiFile.h"

#include <gmock/gmock.h>

#include <fstream>
#include <iterator>
#include <random>

#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

Bytes contentOf(const std::filesystem::path& path)
{
    // A file that cannot be opened gives no bytes, which readMidiFile() refuses. So made() returns
    // nothing if the tool has written no file.
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The file that one of the tools makes of a text.
std::optional<MidiFile> made(const std::string& tool, std::string_view text)
{
    const TemporaryFolder folder;
    // The stream is a temporary and closes at the end of the statement, so the whole text is on
    // disk before the tool starts.
    std::ofstream(folder.path() / "in") << text;
    const auto path = folder.path().string();
    outputOf("cd " + path + " && " + tool);
    return readMidiFile(contentOf(folder.path() / "out.mid"));
}

constexpr const char* songInTwoTracks = R"(0, 0, Header, 1, 2, 480
1, 0, Start_track
1, 0, Tempo, 500000
1, 960, Tempo, 250000
1, 960, End_track
2, 0, Start_track
2, 0, Note_on_c, 0, 60, 100
2, 480, Note_off_c, 0, 60, 64
2, 960, Program_c, 1, 5
2, 1200, System_exclusive, 3, 65, 66, 247
2, 1440, Pitch_bend_c, 2, 8192
2, 1440, End_track
0, 0, End_of_file
)";

}  // namespace

TEST(MidiFiles, keepTheTimesOfTheirTempi)
{
    const auto file = made("csvmidi in out.mid", songInTwoTracks);
    ASSERT_TRUE(file);
    // The tempi are in the first track but hold for the second. At 480 ticks a beat, tick 960 is
    // at 2 * 500'000 us. From there a beat takes 250'000 us, so tick 1200 is at 1'000'000 + 240 /
    // 480 * 250'000 = 1'125'000. The bend of 8192 is 64 * 128, sent low byte first.
    EXPECT_EQ(file->messages,
        (std::vector<MidiFileMessage> {{0, 1, {0x90, 60, 100}}, {500'000, 1, {0x80, 60, 64}},
            {1'000'000, 1, {0xC1, 5}}, {1'125'000, 1, {0xF0, 65, 66, 0xF7}}, {1'250'000, 1, {0xE2, 0, 64}}}));

    const auto tune = made("abc2midi in -o out.mid", "X:1\nL:1/4\nQ:1/4=60\nK:C\nCDE\n");
    ASSERT_TRUE(tune);
    std::vector<uint64_t> seconds;
    // At one beat a second the notes start at 0, 1 and 2 s. A note-on with velocity 0 ends a note,
    // so it is left out.
    for (const auto& message : tune->messages) {
        if (message.bytes[0] == 0x90 && message.bytes[2] > 0)
            seconds.push_back(message.time / 1'000'000);
    }
    EXPECT_EQ(seconds, (std::vector<uint64_t> {0, 1, 2}));
}

TEST(MidiFiles, countPicturesOfFilms)
{
    // 25 pictures a second of 40 ticks, so one for each millisecond; then a running status.
    const Bytes data {'M', 'T', 'h', 'd', 0, 0, 0, 6, 0, 0, 0, 1, 0xE7, 40, 'M', 'T', 'r', 'k', 0, 0, 0, 13, 0, 0x90, 60,
        1, 0x87, 0x68, 60, 0, 0, 0xFF, 0x2F, 0, 0};
    // The second delta time, 0x87 0x68, is 7 * 128 + 104 = 1000 ticks, which is one second. No
    // status byte follows it, so 0x90 still holds.
    const auto file = readMidiFile(std::span(data));
    ASSERT_TRUE(file);
    EXPECT_EQ(file->messages, (std::vector<MidiFileMessage> {{0, 0, {0x90, 60, 1}}, {1'000'000, 0, {0x90, 60, 0}}}));
}

TEST(MidiFiles, areReadAsTheyWereWritten)
{
    const std::vector<std::string> devices {"Keys", ""};
    MidiFileWriter writer(devices);
    const std::vector<MidiFileMessage> messages {{0, 0, {0x90, 60, 100}}, {10'000, 1, {0xF0, 1, 2, 0xF7}},
        {10'000, 1, {0xFA}}, {3'600'000'000, 0, {0x80, 60, 0}}};
    for (const auto& message : messages)
        writer.add(message.track, message.time, message.bytes);
    const auto data = writer.data();
    const auto file = readMidiFile(data);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->devices, devices);
    ASSERT_EQ(file->messages.size(), messages.size());
    for (size_t i = 0; i < messages.size(); ++i) {
        EXPECT_EQ(file->messages[i].bytes, messages[i].bytes);
        // A file counts time in whole ticks, so times come back rounded. The last message, after
        // an hour, shows that the rounding does not add up.
        EXPECT_NEAR(double(file->messages[i].time), double(messages[i].time), 300);
    }
    const TemporaryFolder folder;
    const auto path = (folder.path() / "song.mid").string();
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(data.data()), std::ssize(data));
    EXPECT_THAT(outputOf("midicsv " + path), HasSubstr("1, 0, Note_on_c, 0, 60, 100"));
}

TEST(MidiFiles, thatAreDamagedAreRefused)
{
    MidiFileWriter writer(std::vector<std::string> {"Keys"});
    for (uint8_t note = 0; note < 100; ++note)
        writer.add(0, note * 1000, Bytes {0x90, note, 100});
    const auto whole = writer.data();
    ASSERT_TRUE(readMidiFile(whole));
    // Every shorter beginning must be refused, from no bytes at all to all but the last one.
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_FALSE(readMidiFile(std::span(whole).first(length))) << length;
    std::mt19937 random(1);
    for (int i = 0; i < 20'000; ++i) {
        // Flips may cancel out or hit a harmless byte, so the result is not checked. The fixed
        // seed repeats the same damage in each run.
        auto damaged = whole;
        for (int flips = 0; flips < 8; ++flips)
            damaged[random() % damaged.size()] ^= uint8_t(1 << random() % 8);
        readMidiFile(damaged);  // under the sanitizers
    }
    // The header announces 65535 tracks, the track 4 GB, and the exclusive message 0x0FFFFFFF
    // bytes, but the data end right there.
    const Bytes hugeLengths {'M', 'T', 'h', 'd', 0, 0, 0, 6, 0, 1, 0xFF, 0xFF, 0, 96, 'M', 'T', 'r', 'k', 0xFF, 0xFF,
        0xFF, 0xFF, 0, 0xF0, 0xFF, 0xFF, 0xFF, 0x7F};
    EXPECT_FALSE(readMidiFile(hugeLengths));
}

// A few kilobytes of an archive can hold millions of messages.
TEST(MidiFiles, thatHoldMillionsOfMessagesAreRefused)
{
    for (const auto& [count, isRead] : {std::pair(4'000'000, true), {4'300'000, false}}) {
        MidiFileWriter writer(std::vector<std::string> {"Keys"});
        for (int i = 0; i < count; ++i)
            writer.add(0, i, Bytes {0x90, 60, 100});
        // The writer takes both counts; it is the reader that has a limit, somewhere between them.
        EXPECT_EQ(readMidiFile(writer.data()).has_value(), isRead) << count;
    }
}
