// Sound cards and sound servers come and go while a song, a loop, the click and a chord play and the show is recorded.
// CORVINA_ROUNDS=20 makes an evening of it.
//
// The recording has the engine's own time: there all has to be in place, however busy the machine is. What the listener
// has heard has to be in it, to the last bit.
#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "corvina/tests/Program/PipeWireServer.h"
#include "corvina/tests/Program/RecordedShows.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "platform/base/Folders.h"
#include "platform/base/Sanitizers.h"
#include "platform/jack/tests/SoundCard.h"

namespace {

using namespace stage;

int numRounds() { return std::max(2, qEnvironmentVariableIntValue("CORVINA_ROUNDS")); }

// The song's pitch rises by 2 Hz in each second, so it tells the place.
constexpr double songStart = 1000, songRise = 2;
constexpr double loopPitch = 1760, chordPitch = 220;

void writeSong(const ProgramDriver& program)
{
    outputOf("sox -n -r 16000 -b 16 '" + (program.home().path() / "Rising.wav").string()
        + "' synth 1200 sine 1000:3400 gain -20");
}

// Starts all that is to play on. The song is the concert's, which has that name. Returns how long the loop is at most,
// in seconds: on a busy machine, its button is pressed late.
double begin(ProgramDriver& program, const QString& concert, Desk& keyboard, const Listener& sound)
{
    program.click({"Patch List", concert});
    program.choose({"Channel strip actions", "Import Audio Files…"});
    program.click("Rising.wav");
    program.click("Import");
    program.doubleClick({"mixer", "Rising", "Instrument"});
    program.click(Control {"Software Instrument [Rising]: Playback", "Play"}.number(-1));
    program.press("ctrl+w");

    program.click({"Patch List", "Electric Piano"});
    program.click({"mixer", "Insert 1"});
    program.choose({"Loopback"});
    const auto record = Control {"Software Instrument [Electric Piano]: Loopback", "Record"}.number(-1);
    const auto start = sound.now();
    program.click(record);
    keyboard.play({0x90, 93, 100});
    sound.record(1.5);
    program.click(record);
    keyboard.play({0x80, 93, 0});
    program.press("ctrl+w");
    const double longestLoop = sound.since(start).seconds();

    program.click({"Patch List", "Warm Pad"});
    program.click("Metronome");
    keyboard.play({0x90, 57, 100});
    program.press("ctrl+r");
    sound.record(2);
    return longestLoop;
}

// Where the song is in the half second that begins at `time`.
double placeIn(const Recording& heard, double time, double expected)
{
    const double pitch = songStart + songRise * expected;
    return (pitch * std::exp2(heard.centsAbove(pitch, time) / 1200) - songStart) / songRise;
}

// Times of the clicks, which are louder than all else.
std::vector<double> clicksIn(const Recording& heard)
{
    constexpr float loud = 0.3F;
    constexpr size_t shortest = rate / 5;
    std::vector<double> clicks;
    const auto& samples = heard.samples();
    for (size_t i = 0; i < samples.size(); ++i) {
        if (std::abs(samples[i]) < loud)
            continue;
        clicks.push_back(double(i) / rate);
        i += shortest;
    }
    return clicks;
}

// The recorded show has to be whole: song, loop and click are always there and in time. `longest` is how long the
// engine may need to start anew, in seconds.
void expectWhole(const Recording& show, double longest, double longestLoop)
{
    constexpr double step = 2;
    double before = placeIn(show, 0, 10);
    for (double time = step; time + step < show.seconds(); time += step) {
        const double place = placeIn(show, time, before + step);
        EXPECT_NEAR(place, before + step, longest) << "the song, after " << time << " s";
        before = place;
    }
    for (double time = step, heard = time; time + step < show.seconds(); time += 0.25) {
        if (show.levelOf(loopPitch, time) > 0.003)
            heard = time;
        EXPECT_LT(time - heard, longestLoop + 0.5) << "the loop, after " << time << " s";
    }
    const auto clicks = clicksIn(show);
    for (size_t i = 1; i < clicks.size(); ++i)
        EXPECT_LT(clicks[i] - clicks[i - 1], 0.6 + longest) << "the click, after " << clicks[i] << " s";
    EXPECT_GT(clicks.size(), size_t(show.seconds()));
}

struct DevicesOnStage : testing::Test {
    DevicesOnStage()
    {
        program.setPreferences({{"OutputAudioDriverName", "Headset"}, {"InputAudioDriverName", "Microphone"}});
        writeSong(program);
        plugIn();
        program.openConcert();
        EXPECT_TRUE(plays("Headset:playback_1"));
        longestLoop = begin(program, "Untitled Concert", program.keyboard, program.sound);
    }

    void plugIn()
    {
        headset.emplace(program.server.name(), "Headset", 2, 0);
        microphone.emplace(program.server.name(), "Microphone", 0, 1);
    }
    bool plays(const std::string& output) const
    {
        return eventually([&] { return program.server.areConnected("Corvina:out 1", output); });
    }

    void replaceServer(uint32_t otherRate)
    {
        headset.reset();
        microphone.reset();
        program.replaceServer(otherRate, 1024);
        plugIn();
        EXPECT_TRUE(plays("Headset:playback_1"));
        EXPECT_TRUE(eventually([&] {
            return program.server.areConnected("Keyboard:out", "Corvina:")
                && program.server.areConnected("Listener:left", "Corvina:");
        }));
        program.keyboard.play({0x90, 57, 100});  // it is a new keyboard
    }

    RunningProgram program;
    std::optional<SoundCard> headset, microphone;
    double longestLoop = 0;
};

TEST_F(DevicesOnStage, comeAndGoUnheard)
{
    std::vector<Recording> heard;
    for (int round = 0; round < numRounds(); ++round) {
        SCOPED_TRACE(round);
        const auto start = program.sound.now();
        microphone->unplug();
        headset->unplug();
        EXPECT_TRUE(plays("system:playback_1"));
        microphone->plug();
        headset->plug();
        EXPECT_TRUE(plays("Headset:playback_1"));
        heard.push_back(program.sound.since(start));
        EXPECT_GT(heard.back().softest(), 0.02);

        program.server.run("jack_bufsize 512");
        program.sound.record(0.5);
        heard.push_back(program.sound.record(2));
        EXPECT_GT(heard.back().levelOf(chordPitch), 0.01);

        constexpr uint32_t otherRate = 44100;
        replaceServer(otherRate);
        program.sound.record(1);
        EXPECT_GT(program.sound.record(1).levelOf(chordPitch * rate / otherRate), 0.01) << "in tune";
        replaceServer(rate);
        program.sound.record(1);
    }
    program.press("ctrl+r");
    const auto files = recordedShows(program.home().path());
    ASSERT_EQ(files.size(), 1U);
    const Recording show(samplesOf(files.front()));
    for (const auto& part : heard)
        EXPECT_LE(difference(part.samples(), show.samples(), true), lastBit);
    expectWhole(show, 1, longestLoop);
}

// The keys that are held end with their keyboard, and nothing else does. The server stands still in between, longer
// than the program waits for it.
TEST_F(DevicesOnStage, aLooseHubAndAServerThatStandsStillTakeOnlyTheKeysAlong)
{
    for (int round = 0; round < 5 * numRounds(); ++round) {
        SCOPED_TRACE(round);
        headset->unplug();
        std::destroy_at(&program.keyboard);
        EXPECT_TRUE(plays("system:playback_1"));
        headset->plug();
        std::construct_at(&program.keyboard, program.keyboardClient);
        EXPECT_TRUE(plays("Headset:playback_1"));
        EXPECT_TRUE(eventually([&] { return program.server.areConnected("Keyboard:out", "Corvina:"); }));
        program.keyboard.play({0x90, 57, 100});
        EXPECT_TRUE(eventually([&] { return program.sound.record(0.6).levelOf(chordPitch) > 0.01; }));
    }
    program.server.freeze();
    std::this_thread::sleep_for(std::chrono::seconds(7));
    program.click({"Patch List", "Electric Piano"});
    program.click({"Patch List", "Warm Pad"});
    program.server.thaw();
    EXPECT_TRUE(eventually([&] { return program.sound.record(0.6).levelOf(chordPitch) > 0.01; })) << "the key is held";
    program.press("ctrl+r");
    const auto files = recordedShows(program.home().path());
    ASSERT_EQ(files.size(), 1U);
    expectWhole(Recording(samplesOf(files.front())), 0.5, longestLoop);
}

// The same on a desktop with PipeWire, whose default output changes, too.
TEST(DevicesOnDesktop, comeAndGoUnheard)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "the test's own clients need what JackLibrary.cpp cannot use with sanitizers";
    PipeWireServer server;
    const auto startServer = [&] {
        server.start();
        server.addOutput("speakers");
        server.addOutput("headphones");
        server.chooseOutput("speakers");
    };
    startServer();
    ProgramDriver program(RunningProgram::path());
    program.home().write("Corvina/Settings.plist",
        writePropertyList(QVariantMap {{"AudioShowOverloadMessage", false}}, PropertyListFormat::Xml).toStdString());
    writeSong(program);
    JackClient keyboardClient("Keyboard"), listenerClient("Listener");
    Desk keyboard(keyboardClient);
    const Listener sound(listenerClient);
    program.start({QString::fromStdString(resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert")});
    const auto isConnected = [&] {
        return server.areConnected("Keyboard:out", "Corvina:") && server.areConnected("Corvina:out 1", "Listener:left");
    };
    ASSERT_TRUE(eventually(isConnected));
    const double longestLoop = begin(program, "Keyboard", keyboard, sound);

    std::vector<Recording> heard;
    const auto listen = [&] {
        sound.record(0.5);
        heard.push_back(sound.record(1));
        return heard.back().levelOf(chordPitch);
    };
    for (int round = 0; round < numRounds(); ++round) {
        SCOPED_TRACE(round);
        server.chooseOutput("headphones");
        EXPECT_GT(listen(), 0.01);
        EXPECT_TRUE(server.reaches("speakers")) << "while something plays";
        server.removeOutput("speakers");
        EXPECT_TRUE(server.reaches("headphones"));
        server.addOutput("speakers");
        EXPECT_GT(listen(), 0.01);
        server.chooseOutput("speakers");
        EXPECT_TRUE(server.reaches("speakers")) << "it has only been away";
        EXPECT_GT(listen(), 0.01);
        server.forceBuffer(512);
        EXPECT_GT(listen(), 0.01);
        server.startManager();
        EXPECT_GT(listen(), 0.01);
        constexpr int otherRate = 44100;
        server.forceRate(otherRate);
        EXPECT_TRUE(eventually([&] { return sound.record(1).levelOf(chordPitch * rate / otherRate) > 0.01; }))
            << "the key is still held";
        server.forceRate(rate);
        EXPECT_TRUE(eventually([&] { return sound.record(1).levelOf(chordPitch) > 0.01; }));

        startServer();
        EXPECT_TRUE(server.reaches("speakers"));
        EXPECT_TRUE(eventually(isConnected));
        keyboard.play({0x90, 57, 100});  // its keys were let go with the server
        EXPECT_GT(listen(), 0.01);
    }
    program.press("ctrl+r");
    const auto files = recordedShows(program.home().path());
    ASSERT_EQ(files.size(), 1U);
    const Recording show(samplesOf(files.front()));
    expectWhole(show, 1, longestLoop);
    // This server goes on without a program that gets no time, so a quarter of a second without a loss is enough.
    for (const auto& part : heard) {
        const auto& samples = part.samples();
        bool isRecorded = false;
        for (size_t first = 0; first + rate / 4 <= samples.size(); first += rate / 4)
            isRecorded = isRecorded
                || difference({samples.begin() + ptrdiff_t(first), samples.begin() + ptrdiff_t(first + rate / 4)},
                       show.samples())
                    <= lastBit;
        EXPECT_TRUE(isRecorded) << &part - heard.data();
    }
}

TEST(DevicesOnDesktop, anInterfaceIsFoundAgainWithAnotherProfileAndAVirtualMicrophoneIsAnInput)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "see above";
    PipeWireServer server;
    server.start();
    server.addOutput("speakers");
    server.addOutput("Interface-Stereo", "USB");
    server.addVirtualMicrophone("Voice");
    server.chooseOutput("speakers");
    ProgramDriver program(RunningProgram::path());
    program.home().write("Corvina/Settings.plist",
        writePropertyList(
            QVariantMap {{"OutputAudioDriverName", "Interface-Stereo"}, {"InputAudioDriverName", "Voice"}},
            PropertyListFormat::Xml)
            .toStdString());
    program.start({QString::fromStdString(resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert")});
    EXPECT_TRUE(server.reaches("Interface-Stereo"));
    EXPECT_TRUE(eventually([&] { return server.areConnected("Voice:capture_FL", "Corvina:in 1"); }));
    server.removeOutput("Interface-Stereo");
    EXPECT_TRUE(server.reaches("speakers"));
    server.addOutput("Interface-Pro", "USB");
    EXPECT_TRUE(server.reaches("Interface-Pro"));
}

}  // namespace
