// Singers with microphones, an equaliser, and one reverb for all patches.
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"

#include "corvina/tests/Engine/Player.h"
#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

struct Singing : testing::Test {
    Singing()
    {
        bundles.addInstalled("mda.lv2");
        // The environment has to be set before start(), as a running process does not see later
        // changes to it.
        program.setEnvironment("LV2_PATH", QString::fromStdString(bundles.path("")));
        program.start();
        EXPECT_TRUE(eventually([] { return exists(lv2::PlugInScanner::cacheFile()); }));
        program.chooseTemplate();
        // Both tones sound for 0.1 s and then nothing for 0.15 s: warmth() compares 500 with 3000
        // Hz, and areFilled() needs the gap.
        voice.play("synth 0.1 sine 500 synth sine mix 3000 vol 0.3 pad 0 0.15");
    }

    void addMicrophone(const char* patch)
    {
        program.click({"Patch List", patch});
        program.choose({"Channel strip actions", "New Audio Channel Strip"});
        program.click("Continue");  // although the microphone is open
        EXPECT_TRUE(program.sounds());
    }
    void sendToReverb()
    {
        program.click(Control {"mixer", "Send 1"}.number(-1));
        program.choose({"Bus", "Bus 1 (Aux 1)"});
        program.drag(Control {"mixer", "Send 1 Amount"}.number(-1), {0, -100});
    }
    // The pauses of the voice.
    bool areFilled(bool filled = true) const
    {
        // The softest part of a second falls into a pause, which is silent unless a reverb rings
        // on in it. Asked repeatedly, as a tail takes time to build up or to die away.
        return eventually([&] { return (program.sound.record(1).softest() > silence) == filled; });
    }
    // How much louder its low tone is than its high one.
    double warmth() const
    {
        // These 0.2 s are dropped, so that the levels are not taken from sound that was on its way
        // before the last change.
        program.sound.record(0.2);
        const auto heard = program.sound.record(0.6);
        return heard.levelOf(500) / heard.levelOf(3000);
    }

    // The order matters: the bundles are there before the program and go after it, and the voice
    // needs the name of the program's server.
    const TestBundles bundles;
    RunningProgram program;
    Player voice {program.server.name()};
};

TEST_F(Singing, twoPatchesShareTheReverbOfTheConcert)
{
    program.click({"Patch List", "Untitled Concert"});
    program.choose({"Channel strip actions", "New Aux Channel Strip"});
    program.click("Create");  // for all patches
    program.click({"mixer", "Input"});
    program.choose({"Bus", "Bus 1"});
    program.click({"mixer", "Aux 1", "Insert 1"});
    program.choose({"Reverb: MDA Ambience"});
    EXPECT_TRUE(program.showsValue({"mixer", "Aux 1", "Insert 1"}, "MDA Ambience"));

    for (const char* patch : {"Electric Piano", "Warm Pad"}) {
        addMicrophone(patch);
        EXPECT_TRUE(areFilled(false)) << patch;
        sendToReverb();
        EXPECT_TRUE(areFilled()) << patch;
    }
    program.click({"Patch List", "Untitled Concert"});
    // One mute in the concert must empty the pauses of both patches, which shows that they share
    // this reverb.
    program.click({"mixer", "Aux 1", "Mute"});
    for (const char* patch : {"Electric Piano", "Warm Pad"}) {
        program.click({"Patch List", patch});
        EXPECT_TRUE(areFilled(false)) << patch;
    }
}

TEST_F(Singing, anEqualiserTakesTheBoomOutOfTheVoice)
{
    addMicrophone("Electric Piano");
    EXPECT_NEAR(warmth(), 1, 0.05);
    program.click(Control {"mixer", "Insert 1"}.number(-1));
    program.choose({"Equaliser", "Channel EQ"});
    // A cut of 24 dB leaves about 0.063 of the amplitude, so a ratio that was 1 falls below 0.1.
    program.fillIn("Low Peak Gain value", "-24");
    EXPECT_TRUE(program.showsValue("Low Peak Gain value", "-24.0 dB"));
    EXPECT_LT(warmth(), 0.1);
}

}  // namespace
