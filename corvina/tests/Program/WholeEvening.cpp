// Five hours on stage with 200 patch changes, a backing track, the tuner, a plug-in that hangs and a sound server that
// dies. They pass ten times as fast and need 6 GB for the recording, so this runs only when it is asked for:
//
//     corvina_source_tests --file=tests/Program/WholeEvening.cpp --gtest_also_run_disabled_tests
//
// CORVINA_SONGS=12 makes a shorter evening. CORVINA_PROGRAM names another program.
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"

#include <QDir>
#include <QRegularExpression>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

constexpr const char* kPatches[] = {"Tine Piano", "Harbour Lights", "Slow Tide", "Warm Strings", "Low Sun", "Drum Kit"};
constexpr int kNumPatches = std::size(kPatches);
constexpr int kSecondsOfSong = 90;

// Has the sound server play ten times as fast. In its freewheel mode alone it would be so fast that a short pause of
// the disk ends the recording.
class FastClock : public JackPart {
public:
    explicit FastClock(SoundSystem& sounds) : m_sounds(sounds)
    {
        m_sounds.listenerClient.add(*this);
        m_sounds.server.run("jack_freewheel y");
    }
    ~FastClock() override
    {
        m_sounds.server.run("jack_freewheel n");
        m_sounds.listenerClient.remove(*this);
    }

private:
    void hear(const JackCycle& cycle) override
    {
        const uint64_t now = microsecondsNow();
        m_end = std::max(now, m_end + cycle.frames * uint64_t(100'000) / cycle.rate);
        sleepMicroseconds(m_end - now);
    }

    SoundSystem& m_sounds;
    uint64_t m_end = 0;  // of the last cycle
};

struct WholeEvening : testing::Test {
    WholeEvening()
    {
        bundles.addInstalled("mda.lv2");
        bundles.addInstalled("MVerb.lv2");
        bundles.add("stuck", TestBundles::Sound);
        program.setEnvironment("LV2_PATH", QString::fromStdString(bundles.path("")));
        const auto concert = program.pathOf("Evening.concert");
        std::filesystem::copy(resourceFolder() / "Corvina Concerts/Keyboards/Stage Keys.concert", concert.toStdString(),
            std::filesystem::copy_options::recursive);
        testing::internal::CaptureStderr();
        program.openConcert(concert);

        program.click({"Patch List", kPatches[0]});
        program.choose({"Channel strip actions", "New Audio Channel Strip"});
        program.click("Continue");  // although the microphone is open
        outputOf("sox -n '" + program.pathOf("Track.wav").toStdString() + "' synth 240 sine 1000 gain -20");
        program.click({"Patch List", "Evening"});
        program.choose({"Channel strip actions", "Import Audio Files…"});
        program.click("Track.wav");
        program.click("Import");
        program.doubleClick({"mixer", "Track", "Instrument"});
        program.find(playTrack);
        program.press("ctrl+3");  // to perform
    }
    ~WholeEvening() override
    {
        program.kill();
        EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Initializing...\nInitializing Audio...\nInitializing MIDI...\nInitializing Graphics...\n");
    }

    double now() const { return double(uint64_t(program.sound.now())) / rate; }

    void choosePatch(int number)
    {
        program.keyboard.play({0xC0, uint8_t(number)});
        EXPECT_TRUE(program.showsValue("Current Patch in Action", kPatches[number]));
    }

    // Chords, with the sustain pedal and the pitch wheel.
    void playSong()
    {
        const auto end = now() + kSecondsOfSong;
        for (int root = 36; now() < end; root = root < 72 ? root + 5 : 36) {
            program.keyboard.play({0xB0, 64, 127});
            for (const int interval : {0, 4, 7, 24})
                program.keyboard.play({0x90, uint8_t(root + interval), 100});
            for (int bend = 64; bend < 128; bend += 8)
                program.keyboard.play({0xE0, 0, uint8_t(bend)});
            program.sound.record(1);
            program.keyboard.play({0xE0, 0, 64});
            for (const int interval : {0, 4, 7, 24})
                program.keyboard.play({0x80, uint8_t(root + interval), 0});
            program.keyboard.play({0xB0, 64, 0});
            program.keyboard.finish();
        }
    }

    void tune()
    {
        choosePatch(0);  // which has the microphone
        program.click("Tuner");
        program.sound.record(20);
        program.click("Tuner");
    }
    void addPlugInThatHangs()
    {
        program.press("ctrl+2");  // to edit
        program.click({"mixer", "Insert 1"});
        program.choose({"Other", "Test stuck: 1/2"});
        program.press("ctrl+3");
    }
    void replaceServer()
    {
        program.replaceServer(rate, 1024);
        EXPECT_TRUE(eventually([&] {
            return program.server.areConnected("Keyboard:out", "Corvina:")
                && program.server.areConnected("Listener:left", "Corvina:");
        }));
    }

    struct Patch {
        double level = 0;
        std::string controls;  // what they say
    };
    std::vector<Patch> patches()
    {
        std::vector<Patch> all;
        for (int number = 0; number < kNumPatches; ++number) {
            choosePatch(number);
            double level = 0;
            for (const uint8_t key : {38, 70})  // for each hand, or drum
                level += program.playNote(key, 0.6).peak();
            EXPECT_TRUE(program.isSilent());
            const auto controls = QString::fromStdString(program.find(theStage()).outline());
            all.push_back({level, QString(controls).remove(QRegularExpression("Level in .*")).toStdString()});
        }
        return all;
    }
    double secondsRecorded() const
    {
        double seconds = 0;
        for (const auto& file : QDir(program.pathOf("Music/Corvina")).entryInfoList(QDir::Files))
            seconds += std::stod(outputOf("soxi -D '" + file.filePath().toStdString() + "'"));
        return seconds;
    }
    double megabytes() const
    {
        return std::stod(
            outputOf("awk '/RssAnon/ {print $2 / 1024}' /proc/" + std::to_string(program.processId()) + "/status"));
    }

    const Control playTrack = Control {"Software Instrument [Track]: Playback", "Play"}.number(-1);
    const TestBundles bundles;
    RunningProgram program;
};

TEST_F(WholeEvening, DISABLED_endsAsItBegan)
{
    const int numSongs = qEnvironmentVariable("CORVINA_SONGS", "200").toInt();
    auto clock = std::make_unique<FastClock>(program);
    const auto before = patches();
    program.press("ctrl+r");
    EXPECT_TRUE(program.showsThat([](const auto& windows) {
        const auto button = windows.find("Record");
        return button && button->isChecked;
    }));
    double start = now(), seconds = 0, memory = 0;
    for (int song = 0; song < numSongs; ++song) {
        SCOPED_TRACE("song " + std::to_string(song + 1));
        if (song % 20 == 3)
            program.click(playTrack);
        if (song % 50 == 6)
            tune();
        choosePatch(song % kNumPatches);
        if (song == numSongs / 4)
            addPlugInThatHangs();
        if (song == numSongs / 2) {
            seconds = now() - start;
            clock.reset();
            replaceServer();
            clock = std::make_unique<FastClock>(program);
            start = now();
        }
        playSong();
        if (song == numSongs / 10)
            memory = megabytes();
        std::printf("Song %d of %d\n", song + 1, numSongs);
    }
    seconds += now() - start;
    program.press("ctrl+r");

    const auto after = patches();
    for (int number = 0; number < kNumPatches; ++number) {
        EXPECT_NEAR(after[number].level, before[number].level, before[number].level / 100) << kPatches[number];
        EXPECT_EQ(after[number].controls, before[number].controls);
    }
    // A file takes two hours. The main thread begins the next one, for which it needs ten times as long here.
    EXPECT_GT(secondsRecorded(), seconds - 10);
    EXPECT_LT(megabytes() - memory, 50);
    clock.reset();  // JACK's server hangs when a client leaves it in freewheel mode
    program.press("ctrl+2");
    program.find("The plug-in \"Test stuck: 1/2\" does not respond. All else plays on without it. To load it anew, "
                 "choose it again.");
    program.click("OK");
    program.press("ctrl+s");
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
