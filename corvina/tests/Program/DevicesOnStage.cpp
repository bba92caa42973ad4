// Sound cards come and go while a song, a loop, a click and a chord play and the show is recorded. CORVINA_ROUNDS=20
// makes an evening of it.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RecordedShows.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "platform/jack/tests/SoundCard.h"

namespace {

using namespace stage;

struct DevicesOnStage : testing::Test {
    // The song's pitch rises by 2 Hz in each second, so it tells the place.
    static constexpr double songStart = 1000, songRise = 2;
    static constexpr double loopPitch = 1760, chordPitch = 220;

    DevicesOnStage()
    {
        program.setPreferences({{"OutputAudioDriverName", "Headset"}, {"InputAudioDriverName", "Microphone"}});
        outputOf("sox -n -r 16000 -b 16 '" + program.pathOf("Rising.wav").toStdString()
            + "' synth 1200 sine 1000:3400 gain -20");
        program.openConcert();
        EXPECT_TRUE(plays("Headset:playback_1"));
        program.click({"Patch List", "Untitled Concert"});
        program.choose({"Channel strip actions", "Import Audio Files…"});
        program.click("Rising.wav");
        program.click("Import");
        program.doubleClick({"mixer", "Rising", "Instrument"});
        program.click(Control {"Software Instrument [Rising]: Playback", "Play"}.number(-1));
        program.press("ctrl+w");
        recordLoop();
        program.click({"Patch List", "Warm Pad"});
        program.click("Metronome");
        program.keyboard.play({0x90, 57, 100});
        program.press("ctrl+r");
        program.sound.record(2);
    }

    void recordLoop()
    {
        program.click({"Patch List", "Electric Piano"});
        program.click({"mixer", "Insert 1"});
        program.choose({"Loopback"});
        const auto record = Control {"Software Instrument [Electric Piano]: Loopback", "Record"}.number(-1);
        program.click(record);
        program.keyboard.play({0x90, 93, 100});
        program.sound.record(1.5);
        program.click(record);
        program.keyboard.play({0x80, 93, 0});
        program.press("ctrl+w");
    }

    bool plays(const std::string& output) const
    {
        return eventually([&] { return program.server.areConnected("Corvina:out 1", output); });
    }
    // Where the song is, in seconds. All else has to sound, too.
    double place(double expected)
    {
        const auto heard = program.sound.record(2);  // so long is the loop at most
        EXPECT_GT(heard.levelOf(chordPitch), 0.01);
        double loop = 0;
        for (double time = 0; time <= 1.5; time += 0.25)
            loop = std::max(loop, heard.levelOf(loopPitch, time));
        EXPECT_GT(loop, 0.003);
        const double pitch = songStart + songRise * expected;
        return (pitch * std::exp2(heard.centsAbove(pitch) / 1200) - songStart) / songRise;
    }

    RunningProgram program;
    SoundCard headset {program.server.name(), "Headset", 2, 0};
    SoundCard microphone {program.server.name(), "Microphone", 0, 1};
};

TEST_F(DevicesOnStage, comeAndGoUnheard)
{
    const auto start = program.sound.now();
    const double before = place(10);
    for (int round = 0; round < std::max(2, qEnvironmentVariableIntValue("CORVINA_ROUNDS")); ++round) {
        SCOPED_TRACE(round);
        microphone.unplug();
        headset.unplug();
        EXPECT_TRUE(plays("system:playback_1"));
        microphone.plug();
        headset.plug();
        EXPECT_TRUE(plays("Headset:playback_1"));
    }
    const auto heard = program.sound.since(start);
    EXPECT_GT(heard.softest(), 0.02);
    const double expected = before + program.sound.since(start).seconds();
    // On a busy machine, the server goes on without the program for some periods.
    EXPECT_NEAR(place(expected), expected, 0.3);

    program.server.run("jack_bufsize 512");
    program.sound.record(0.5);
    const auto withOtherBuffer = program.sound.now();
    const double later = place(before + heard.seconds() + 3);
    const auto heardWithOtherBuffer = program.sound.since(withOtherBuffer);

    program.press("ctrl+r");
    const auto files = recordedShows(program.home().path());
    ASSERT_EQ(files.size(), 1U);
    const auto recorded = samplesOf(files.front());
    EXPECT_LE(difference(heard.samples(), recorded), lastBit);
    EXPECT_LE(difference(heardWithOtherBuffer.samples(), recorded), lastBit);
    EXPECT_GT(later, before + heard.seconds());
}

}  // namespace
