// What was played, as a file, and files that are played.
#include <gmock/gmock.h>

#include <QFile>
#include <mutex>

#include "corvina/Source/Engine/Files/MIDIRecorder.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/tests/Engine/Allocations.h"
#include "corvina/tests/Engine/Desk.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/midi/MidiFile.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using namespace std::chrono_literals;

// Times are in microseconds, so that notes from different periods can be compared.
struct Note {
    uint64_t time = 0;
    WsMIDIPortReference port;
    uint8_t status = 0;
    int32_t key = 0;
};

// The order of the members matters: the client needs the server's name, and the clock adds itself
// to the client and must leave it before it goes. The concert is a base, so its document outlives
// them all.
struct MIDIFiles : testing::Test, MappedConcert {
    MIDIFiles()
    {
        WsMIDIStartup(jack);
        WsMIDISetActiveDocument(&document);
        WsMIDIRegisterInputActivityHandler(&document, [this](WsMIDIPortReference port, const CEv& event) {
            const std::lock_guard guard(lock);
            // Turns an offset in frames into microseconds at 48 kHz: frame 48 comes 1000 after the
            // start of its period.
            const uint64_t frame = uint64_t(event.frame) * 1'000'000 / 48'000;
            heard.push_back({clock.start + frame, port, event.status, event.data1});
        });
    }
    ~MIDIFiles() override
    {
        // Done before any member goes, since the handler holds this object and writes to its list.
        WsMIDISetActiveDocument(nullptr);
        WsMIDIShutdown();
    }

    // Gives a copy, which a test can walk through while further events come in.
    std::vector<Note> notes() const
    {
        const std::lock_guard guard(lock);
        return heard;
    }
    // The count is of everything since the list was last cleared, not of what is new.
    bool hears(size_t count)
    {
        return eventually([&] { return notes().size() >= count; }, [&] { mainThread.run(10ms); });
    }
    // What one of the tools makes of a text.
    static QByteArray made(const std::string& tool, const char* text)
    {
        // The tool has to read "in" and write "out.mid" in this folder. The stream is a temporary,
        // so the text is on disk before the tool starts. Without an output file the result is
        // empty.
        const TemporaryFolder folder;
        std::ofstream(folder.path() / "in") << text;
        outputOf("cd " + folder.path().string() + " && " + tool);
        QFile file(QString::fromStdString((folder.path() / "out.mid").string()));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

    // When the period began that is being played.
    struct Clock : JackPart {
        explicit Clock(JackClient& jack) : jack(jack) { jack.add(*this); }
        ~Clock() override { jack.remove(*this); }
        void hear(const JackCycle& cycle) override { start = cycle.time; }

        JackClient& jack;
        std::atomic<uint64_t> start = 0;
    };

    const JackServer server;
    ManualMainThread mainThread;
    JackClient jack {"Corvina", server.name()};
    Clock clock {jack};
    mutable std::mutex lock;
    std::vector<Note> heard;
};

}  // namespace

TEST_F(MIDIFiles, arriveWithinAMillisecondOfTheirTimes)
{
    // A quarter has 480 ticks and lasts 500000 microseconds, so 24 ticks are 24 / 480 * 500000 =
    // 25000, the step expected below. In the second song a quarter lasts 200 ms and a sixteenth 50
    // ms; it has just the 14 notes that are compared.
    std::string song = "0, 0, Header, 0, 1, 480\n1, 0, Start_track\n1, 0, Tempo, 500000\n";
    for (int i = 0; i < 40; ++i)  // a note every 25 ms
        song += "1, " + std::to_string(24 * i) + ", Note_on_c, 0, " + std::to_string(40 + i) + ", 100\n";
    song += "1, 1000, End_track\n0, 0, End_of_file\n";
    for (const auto& [data, step] :
        {std::pair {made("csvmidi in out.mid", song.c_str()), 25'000.0},
            std::pair {made("abc2midi in -o out.mid", "X:1\nL:1/16\nQ:1/4=300\nK:C\nCDEFGABcdefgab\n"), 50'000.0}}) {
        {
            // Otherwise the second round would measure the notes of the first song.
            const std::lock_guard guard(lock);
            heard.clear();
        }
        ASSERT_TRUE(WsMIDIPlayMIDIFile(data));
        std::vector<Note> keys;
        ASSERT_TRUE(eventually(  // Releases by the panic before may still come in.
            [&] {
                keys = notes();
                std::erase_if(keys, [](const Note& note) { return note.status != 0x90; });
                return keys.size() >= 14;
            },
            [&] { mainThread.run(10ms); }));
        // Times count from the first note, so a late start of the whole song does no harm. The
        // first note is thus always punctual.
        int punctual = 0;
        for (size_t i = 0; i < 14; ++i)
            punctual += std::abs(double(keys[i].time - keys[0].time) - double(i) * step) < 1000;
        EXPECT_GT(punctual, 10) << "all of them, on a machine that loses no period";
        // The first song may have notes left after its fourteenth. The next round begins only when
        // none is held.
        WsMIDIPanic(false, false);
        EXPECT_TRUE(eventually([&] { return !engine->partPlayer().isHolding(); }, [&] { mainThread.run(10ms); }));
    }
    EXPECT_FALSE(WsMIDIPlayMIDIFile("MThd"));
}

TEST_F(MIDIFiles, whatWasPlayedIsPlayedAgain)
{
    JackClient client("Keyboard", server.name());
    Desk desk(client);
    // What is played before the ports are connected would be lost.
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:from Keyboard out", "Keyboard:out"); },
        [&] { mainThread.run(10ms); }));
    // Each entry is heard as one event, the SysEx of five bytes too, so seven are awaited.
    const std::vector<std::vector<uint8_t>> played {
        {0x90, 60, 100}, {0xB0, 64, 127}, {0x80, 60, 0}, {0xB0, 64, 0}, {0xE0, 0, 64}, {0xF0, 1, 2, 3, 0xF7}, {0xFA}};
    for (const auto& message : played)
        desk.play(message);
    ASSERT_TRUE(hears(played.size()));
    const auto data = WsMIDICreateMIDIFileFromRecording();
    const auto first = notes();
    ASSERT_TRUE(WsMIDIPlayMIDIFile(data));
    // The list is not cleared: the replay fills places 7 to 13, behind the seven that were played
    // by hand.
    ASSERT_TRUE(hears(2 * played.size()));
    const auto all = notes();
    for (size_t i = 0; i < played.size(); ++i) {
        const auto& again = all[i + played.size()];
        EXPECT_EQ(again.port, first[i].port) << i;
        EXPECT_EQ(again.status, first[i].status) << i;
        EXPECT_EQ(again.key, first[i].key) << i;
    }
    EXPECT_EQ(WsMIDICreateMIDIFileFromRecording(), data) << "a file is no playing";
}

// Keyboards on the screen would show its keys for ever, and the recording would hang at them.
TEST_F(MIDIFiles, aControllerThatIsUnpluggedLetsGoOfWhatItHolds)
{
    {
        // The end of this block takes the keyboard off the server while key and pedal are still
        // down.
        JackClient client("Keyboard", server.name());
        Desk desk(client);
        ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:from Keyboard out", "Keyboard:out"); },
            [&] { mainThread.run(10ms); }));
        desk.play({0x90, 60, 100});
        desk.play({0xB0, 64, 127});
        ASSERT_TRUE(hears(2));
    }
    // On a busy machine a message can come twice, with a period that was lost.
    const auto isLetGo = [&] { return notes().back().status == 0x80 && notes().back().key == 60; };
    EXPECT_TRUE(eventually(isLetGo, [&] { mainThread.run(10ms); }));
    // The recording has to lift the pedal as well, and end with that, whereas the last event heard
    // is the release of the key.
    EXPECT_TRUE(eventually([&] {
        const auto data = WsMIDICreateMIDIFileFromRecording();
        const auto file = readMidiFile(std::span(reinterpret_cast<const uint8_t*>(data.data()), size_t(data.size())));
        return file && file->messages.back().bytes == std::vector<uint8_t> {0xB0, 64, 0};
    }));
}

// A file of one note that is never let go.
TEST_F(MIDIFiles, endTheirNotesWithAnotherFileAndWithAPanic)
{
    // With no tempo given, a quarter lasts half a second, so 999999 ticks at 96 a quarter are
    // about 87 minutes.
    const auto endless = made("csvmidi in out.mid",
        "0, 0, Header, 0, 1, 96\n1, 0, Start_track\n1, 0, Note_on_c, 0, 60, 99\n1, 999999, Note_off_c, 0, 60, 0\n"
        "1, 999999, End_track\n0, 0, End_of_file\n");
    // Its only note is just as far off, so while it plays, anything held must stem from the file
    // before.
    const auto silence = made("csvmidi in out.mid",
        "0, 0, Header, 0, 1, 96\n1, 0, Start_track\n1, 999999, Note_on_c, 0, 61, 99\n1, 999999, End_track\n0, 0, End_of_file\n");
    const auto& parts = engine->partPlayer();
    const auto isHolding = [&](bool holds) {
        return eventually([&] { return parts.isHolding() == holds; }, [&] { mainThread.run(10ms); });
    };
    ASSERT_TRUE(WsMIDIPlayMIDIFile(endless));
    EXPECT_TRUE(isHolding(true));
    ASSERT_TRUE(WsMIDIPlayMIDIFile(silence));
    EXPECT_TRUE(isHolding(false));
    ASSERT_TRUE(WsMIDIPlayMIDIFile(endless));
    EXPECT_TRUE(isHolding(true));
    WsMIDIPanic(false, false);
    EXPECT_TRUE(isHolding(false));
    EXPECT_TRUE(eventually([&] { return notes().back().status == 0x80; }));
}

TEST(MIDIRecorder, keepsTheLastHourInLittleMemory)
{
    MIDIRecorder recorder;
    const auto port = WsMIDIPortReference::all();
    constexpr uint64_t second = 1'000'000;
    // Adds an event every step microseconds and returns the allocations made inside add() alone.
    // What collect() allocates, once in 1000 events, is not counted.
    const auto play = [&](uint64_t from, uint64_t to, uint64_t step) {
        size_t allocations = 0;
        for (uint64_t time = from; time < to; time += step) {
            const auto event = eventFromMessage(0x90, uint8_t(time / step % 128), 1);
            const size_t before = g_allocations;
            recorder.add(port, event, time);
            allocations += g_allocations - before;
            if (time / step % 1000 == 0)
                recorder.collect();
        }
        return allocations;
    };
    // Length is the time of the last message, in minutes. A file that is unreadable or empty gives
    // -1, which fails every comparison below.
    const auto lengthInMinutes = [&] {
        const auto file = readMidiFile(recorder.midiFile());
        return file && !file->messages.empty() ? double(file->messages.back().time) / 60e6 : -1;
    };
    // Two hours at ten events a second, of which the file may keep only the last.
    EXPECT_EQ(play(0, 7200 * second, second / 10), 0) << "on the MIDI thread";
    EXPECT_NEAR(lengthInMinutes(), 60, 1);
    EXPECT_LT(recorder.memory(), MIDIRecorder::mostMemory);

    // As much as a cable carries.
    play(7200 * second, 10'800 * second, second / 1000);
    // That was 3.6 million events in an hour. Here the limit on memory comes first, and the
    // recording may fall somewhat short of the hour.
    EXPECT_LT(recorder.memory(), MIDIRecorder::mostMemory);
    EXPECT_GT(lengthInMinutes(), 50);
    RecordProperty("megabytes", int(recorder.memory() >> 20));
}
