// A tone, measured at each point of its way through faders, sends, buses and outputs.
#include <cmath>

#include "frameworks/KxDSP/Loops/Loopback.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Eventually.h"

using namespace pelion;

namespace {

// One key stays pressed on a sampler strip, and its level on the left is taken before a test
// changes anything. Expectations are then differences from that level in decibels, so they do not
// depend on how loud the sampler itself is. Changes are made on the document; what is measured is
// the sound that comes out at the end.
class Mixing : public testing::Test {
protected:
    // The key is not released here, so a test that needs silence has to do that itself. The 0.2
    // seconds after the attack let the tone become steady before its level is taken as the
    // reference.
    Mixing()
    {
        stage.play(0.1);
        stage.press(tone, 69);
        stage.play(0.2);
        original = decibels(1);
    }
    // Slot -1 means the strip itself. Parameters of a plug-in need the number of its slot instead,
    // so tests that turn a plug-in's controls call PnStripSetParam directly.
    void set(int32_t instance, int32_t index, int32_t value)
    {
        EXPECT_TRUE(PnStripSetParam(stage.document, instance, -1, index, value));
    }
    // What the device gets, after changes have settled.
    double decibels(int channel)
    {
        PnApplicationIdle(stage.document);
        // Of the 150 ms played, 40 ms are measured, starting after 100 ms. A fader that still
        // glides to its new value at the start is therefore left out of the peak.
        stage.play(0.15);
        const double peak = stage.measure(0.1, 0.04, channel).peak;
        // The logarithm of zero would be minus infinity. -200 lies far enough below kSilent for
        // expectSides to cut it off there, whatever the original level is.
        return peak > 0 ? 20 * std::log10(peak) : -200;
    }
    // Both sides, compared with the tone as the sampler plays it.
    void expectSides(double left, double right, const char* what)
    {
        // Each call plays on for another 0.15 seconds, so the two sides come from successive
        // stretches of the tone. That works because the tone is steady. Both are compared with the
        // left side of the original.
        const double heardLeft = decibels(1) - original;
        const double heardRight = decibels(2) - original;
        // Complete silence gives -200 minus the original, which would differ with the instrument.
        // Cut off at -100, it equals kSilent: with an original of -10, -190 becomes -100.
        EXPECT_NEAR(std::max(heardLeft, -100.0), left, 0.15) << what;
        EXPECT_NEAR(std::max(heardRight, -100.0), right, 0.15) << what;
    }
    // An aux that hears a bus.
    int32_t addReturn(int32_t index, int32_t bus)
    {
        const int32_t aux = PnStripCreate(stage.document, kPnAuxStrip, index);
        EXPECT_TRUE(PnStripSetInput(stage.document, aux, { PnStripInput::Bus, bus }));
        return aux;
    }

    // Plays another instrument with the tone's strip, on its outputs 3 and 4.
    void playOnFurtherOutput()
    {
        constexpr int32_t multiOutput = 2;
        const auto path = writeSquareInstrument(stage.folder.path(), 1);
        // The key is released before its instrument is replaced, and pressed again when the new
        // one has loaded. A failing ASSERT below leaves only this helper, and the test that called
        // it goes on.
        stage.release(tone, 69);
        ASSERT_TRUE(PnInsertSet(stage.document, tone, 0, plugIn("SAM1"), multiOutput));
        ASSERT_EQ(PnPlugInLoadFile(stage.document, tone, 0, path), 0);
        // The stage has to play while the instrument loads. The check comes after the first 0.1
        // seconds, so at least that much is played even if nothing is waiting any more.
        do {
            stage.play(0.1);
        } while (PnRuntime::shared().instruments.progress().numWaiting > 0);
        stage.press(tone, 69);
        stage.play(0.1);
    }

    static constexpr double kSilent = -100;
    Stage stage;
    // Members are initialised in the order of their declaration, so the stage has to stand before
    // the strip that is added to it.
    const int32_t tone = stage.addSampler(0);
    // Tests that put another instrument into the strip measure this again, as the level of the
    // sampler's tone means nothing for that one.
    double original = 0;
};

}  // namespace

TEST_F(Mixing, faders)
{
    expectSides(0, 0, "the original level");
    set(tone, kPnVolume, kPnVolumeMax);
    expectSides(5.98, 5.98, "the top");
    set(tone, kPnVolume, 45 << 24);
    // The fader's law is not linear: half way, a quarter of the amplitude is left, as 20 *
    // log10(0.25) is -12.04. Further tests use the same setting and the same number.
    expectSides(-12.04, -12.04, "half way");
    set(tone, kPnVolume, 100);
    expectSides(kSilent, kSilent, "a level so small that the engine would take it for another one");
    set(tone, kPnVolume, kPnVolumeUnity);
    set(tone, kPnMute, 1);
    expectSides(kSilent, kSilent, "muted");
    set(tone, kPnMute, 0);
    expectSides(0, 0, "and back");
}

TEST_F(Mixing, panLaws)
{
    struct Case {
        int32_t law;
        int32_t pan;
        double left;
        double right;
    };
    constexpr double quarter = -12.04;  // a level of one half
    // A balance leaves one side as it is and lowers the other: pan 32 takes 12.04 dB from the
    // right and nothing from the left. Constant power takes 3 dB from both sides in the middle and
    // gives the full level at the ends. With a full centre, all of that is 3 dB higher, so the end
    // on the left is at +3.
    for (const auto& [law, pan, left, right] : { Case { kPnBalance, 64, 0, 0 }, Case { kPnBalance, 0, 0, kSilent },
             Case { kPnBalance, 32, 0, quarter }, Case { kPnBalance, 127, kSilent, 0 },
             Case { kPnConstantPower, 64, -3, -3 }, Case { kPnConstantPower, 0, 0, kSilent },
             Case { kPnConstantPower, 127, kSilent, 0 }, Case { kPnConstantPowerFullCentre, 64, 0, 0 },
             Case { kPnConstantPowerFullCentre, 0, 3, kSilent } }) {
        PnSong_SetPanLaw(stage.document, law);
        set(tone, kPnPan, pan);
        // The temporary string lives until the end of the whole call, so its characters can be
        // passed on as a pointer.
        expectSides(left, right, ("law " + std::to_string(law) + ", pan " + std::to_string(pan)).c_str());
    }
}

TEST_F(Mixing, sends)
{
    const int32_t aux = addReturn(0, 5);
    // Without an output, the strip's direct way is closed. What is heard from here on has come by
    // the send, bus 5 and the aux.
    PnStripSetOutput(stage.document, tone, {});
    expectSides(kSilent, kSilent, "no way out");
    set(tone, kPnSendVolume, kPnVolumeUnity);
    set(tone, kPnVolume, 45 << 24);
    set(tone, kPnPan, 0);
    const auto send = [&](PnSend::Mode mode) { EXPECT_TRUE(PnSendSet(stage.document, tone, 0, { 5, mode })); };
    send(PnSend::PreFader);
    // Fader and pan are already set to a quarter and hard left, yet neither shows, as the send
    // takes the signal ahead of both. The same settings then give -12.04 on both sides behind the
    // fader, and on the left alone behind the pan.
    expectSides(0, 0, "before the fader");
    send(PnSend::PostFader);
    expectSides(-12.04, -12.04, "behind the fader");
    send(PnSend::PostPan);
    expectSides(-12.04, kSilent, "behind the pan");

    send(PnSend::PreFader);
    set(tone, kPnSendVolume, kPnVolumeMax);
    expectSides(5.98, 5.98, "a louder send");
    set(tone, kPnMute, 1);
    // Mute acts where the fader does. A send before the fader still carries the tone of a muted
    // strip, and needs its own mute to be silenced; one behind the fader falls silent with the
    // strip.
    expectSides(5.98, 5.98, "muted behind the send");
    set(tone, kPnSendMute, 1);
    expectSides(kSilent, kSilent, "the send muted");
    set(tone, kPnSendMute, 0);
    send(PnSend::PostFader);
    expectSides(kSilent, kSilent, "muted before the send");
    set(tone, kPnMute, 0);
    set(tone, kPnSendVolume, kPnVolumeUnity);
    set(tone, kPnVolume, kPnVolumeUnity);
    set(aux, kPnExpression, 64);
    // Expression follows the same squared law as the fader: 40 * log10(64 / 127) is -11.9.
    expectSides(-11.9, -11.9, "an effect's expression");
}

TEST_F(Mixing, busesOutputsAndMaster)
{
    addReturn(0, 3);
    EXPECT_TRUE(PnStripSetOutput(stage.document, tone, { PnStripOutput::Bus, 3 }));
    expectSides(0, 0, "through a bus");
    // A bus carries sound even if no strip exists for it. Creating the strip at its default
    // settings must not change the level.
    const int32_t bus = PnStripCreate(stage.document, kPnBusStrip, 3);
    expectSides(0, 0, "through a bus with a strip of its own");
    const int32_t output = PnStripCreate(stage.document, kPnOutputStrip, 0);
    const int32_t master = PnStripCreate(stage.document, kPnMasterStrip, 0);
    // The three stand one behind the other on the tone's way. One at a time is lowered, muted and
    // restored, so each level can be ascribed to a single strip.
    for (const int32_t strip : { bus, output, master }) {
        const auto name = "strip " + std::to_string(strip);
        set(strip, kPnVolume, 45 << 24);
        expectSides(-12.04, -12.04, name.c_str());
        set(strip, kPnMute, 1);
        expectSides(kSilent, kSilent, name.c_str());
        set(strip, kPnMute, 0);
        set(strip, kPnVolume, kPnVolumeUnity);
        expectSides(0, 0, name.c_str());
    }
    set(output, kPnPan, 0);
    expectSides(0, kSilent, "an output's balance");
    // The output's fader is lowered and its pan still hard left when it is deleted. The full level
    // on both sides afterwards shows that its settings go with it.
    PnStripSetParam(stage.document, output, -1, kPnVolume, 45 << 24);
    PnStripDelete(stage.document, output);
    PnStripDelete(stage.document, bus);
    expectSides(0, 0, "without the strips");
}

TEST_F(Mixing, aMonoStripIsInTheMiddle)
{
    const int32_t aux = addReturn(0, 1);
    PnStripSetOutput(stage.document, tone, { PnStripOutput::Bus, 1 });
    // The aux brings its one channel to both sides at full level, without the 3 dB that a
    // constant-power pan would take.
    PnStripSetNumChannels(stage.document, aux, 1);
    expectSides(0, 0, "mono");
    set(aux, kPnPan, 0);
    expectSides(0, kSilent, "to the left");
}

TEST_F(Mixing, soloLeavesOnlyTheStripsOnItsWay)
{
    const int32_t other = stage.addSampler(1);
    const int32_t aux = addReturn(0, 2);
    const int32_t unheard = addReturn(1, 9);
    PnStripSetOutput(stage.document, tone, { PnStripOutput::Bus, 2 });
    // The second sampler feeds the same return as the tone. If soloing the tone let it through as
    // well, the level would rise above 0 dB, which the next expectation would notice.
    PnSendSet(stage.document, other, 0, { 2, PnSend::PreFader });
    set(other, kPnSendVolume, kPnVolumeUnity);
    stage.press(other, 69);
    stage.play(0.1);
    set(tone, kPnSolo, 1);
    expectSides(0, 0, "its return is heard, and nothing else of it");
    set(tone, kPnSolo, 0);
    set(unheard, kPnSolo, 1);
    // Solo also silences everything if no sound reaches the soloed strip: nothing is sent to bus
    // 9.
    expectSides(kSilent, kSilent, "nobody feeds the soloed strip");
    set(unheard, kPnSolo, 0);
    // Soloing a return lets all its sources through, so the other note has to end and fade before
    // the level can be that of the tone alone.
    stage.release(other, 69);
    stage.play(0.5);
    set(aux, kPnSolo, 1);
    expectSides(0, 0, "what feeds the soloed strip is heard");
}

// On the left an instrument, through a bus and its return; on the right a loop, in a strip that hears a microphone.
TEST_F(Mixing, soloAndMuteOfEachKindOfStripSilenceOnlyWhatTheyShould)
{
    constexpr int32_t left = 0, right = 127, bus = 2;
    const int32_t busReturn = addReturn(0, bus);
    PnStripSetOutput(stage.document, tone, {PnStripOutput::Bus, bus});
    set(busReturn, kPnPan, left);
    const int32_t microphone = PnStripCreate(stage.document, kPnAudioStrip, 0);
    set(microphone, kPnPan, right);
    ASSERT_TRUE(PnInsertSet(stage.document, microphone, 0, plugInWithID(kPnLoopback)));
    ASSERT_TRUE(PnStripSetInput(stage.document, microphone, {PnStripInput::Bus, bus}));
    // Turning Record on and off again makes a loop of half a second from the bus. Only then does
    // the strip change to the device's input, so what it plays afterwards is the loop and not the
    // instrument.
    for (const int32_t isOn : {1, 0}) {
        PnStripSetParam(stage.document, microphone, 0, Loopback::Record, isOn);
        stage.play(0.5);
    }
    ASSERT_TRUE(PnStripSetInput(stage.document, microphone, {PnStripInput::DeviceInputs, 0}));

    const auto heard = [&] {
        // This limit applies to the level itself, not to the difference from the original. It
        // needs to tell only sound from silence.
        constexpr double quiet = -60;
        return std::pair(decibels(1) > quiet, decibels(2) > quiet);
    };
    constexpr std::pair all(true, true), none(false, false), instrument(true, false), loop(false, true);
    ASSERT_TRUE(eventually([&] { return heard() == all; }));
    const auto add = [&](int32_t type, int32_t index) { return PnStripCreate(stage.document, type, index); };
    struct Case {
        const char* name;
        int32_t strip;
        std::pair<bool, bool> soloed, muted;
    };
    // The whole list is built before the first case runs, so the strips that it creates exist in
    // all of them. Muting the device's input leaves the loop audible, as that is already recorded;
    // soloing it lets through the strip that hears it.
    for (const auto& [name, strip, soloed, muted] : {
             Case {"the instrument", tone, instrument, loop},
             Case {"the bus", add(kPnBusStrip, bus), instrument, loop},
             Case {"its return", busReturn, instrument, loop},
             Case {"the microphone", microphone, loop, instrument},
             Case {"the device's input", add(kPnInputStrip, 0), loop, all},
             Case {"the output", add(kPnOutputStrip, 0), all, none},
             Case {"an output that nobody uses", add(kPnOutputStrip, 1), none, all},
             Case {"the master", add(kPnMasterStrip, 0), all, none},
         }) {
        set(strip, kPnSolo, 1);
        EXPECT_EQ(heard(), soloed) << name << ", soloed";
        set(strip, kPnSolo, 0);
        set(strip, kPnMute, 1);
        EXPECT_EQ(heard(), muted) << name << ", muted";
        set(strip, kPnMute, 0);
        // Every case has to leave both sides sounding, as the next one starts from there.
        EXPECT_EQ(heard(), all) << name;
    }
}

// Some rooms have only one loudspeaker, or a cable with one side dead.
TEST_F(Mixing, aGainerOffersToMakeAnOutputMono)
{
    const int32_t output = PnStripCreate(stage.document, kPnOutputStrip, 0);
    ASSERT_TRUE(PnInsertSet(stage.document, output, 0, plugIn("GAIN")));
    // The values of this control are choices, which have a text each. The test holds on to the
    // place of two of them in the list.
    constexpr int32_t options = 4;
    EXPECT_EQ(PnPlugInParamText(stage.document, output, 0, options, 1), "SwapLR");
    EXPECT_EQ(PnPlugInParamText(stage.document, output, 0, options, 2), "Mono");
}

TEST_F(Mixing, effectsWorkInEveryKindOfStrip)
{
    addReturn(0, 3);
    PnStripSetOutput(stage.document, tone, { PnStripOutput::Bus, 3 });
    constexpr int32_t gain = 1;
    constexpr int32_t minus12 = 84;
    // The strips follow each other on the tone's way to the device, so the gain of one is heard
    // whichever it is. The aux is the one that addReturn has made, addressed by its type and
    // index.
    for (const int32_t strip : { tone, PnInstance(kPnAuxStrip, 0), PnStripCreate(stage.document, kPnBusStrip, 3),
             PnStripCreate(stage.document, kPnOutputStrip, 0) }) {
        const auto name = "strip " + std::to_string(strip);
        ASSERT_TRUE(PnInsertSet(stage.document, strip, 3, plugIn("GAIN"))) << name;
        // Checks that 84 is what the plug-in shows as -12, before the same number is expected as a
        // level.
        ASSERT_EQ(PnPlugInParamText(stage.document, strip, 3, gain, minus12), "-12");
        EXPECT_TRUE(PnStripSetParam(stage.document, strip, 3, gain, minus12));
        expectSides(-12, -12, name.c_str());
        for (const int bypassed : {1, 0}) {
            // The change is made while the stage plays, so that click() can see a jump in the
            // sound. Bypass is a parameter of the strip, with one number for each slot, hence the
            // 3 that is added.
            stage.play(0.2, [&] { set(strip, kPnBypass + 3, bypassed); });
            EXPECT_LT(stage.click(), 0.002) << name;
            expectSides(bypassed ? 0 : -12, bypassed ? 0 : -12, name.c_str());
        }
        stage.play(0.2, [&] { EXPECT_TRUE(PnInsertSet(stage.document, strip, 3, -1)); });
        EXPECT_LT(stage.click(), 0.002) << name;
        expectSides(0, 0, name.c_str());
    }
}

TEST_F(Mixing, whatAReturnHearsChangesWithoutAClick)
{
    PnStripSetOutput(stage.document, tone, {PnStripOutput::Bus, 1});
    PnSendSet(stage.document, tone, 0, {2, PnSend::PreFader});
    set(tone, kPnSendVolume, kPnVolumeUnity / 2);
    set(tone, kPnPan, 0);
    // The two buses carry different signals. Bus 1 has the output behind the pan, so only the
    // left; bus 2 has the send before it, at half the fader's way, so -12.04 on both sides.
    expectSides(kSilent, kSilent, "nobody hears the buses");
    // The first case fills this in, and the later ones use it by reference. They also build on
    // each other's state, so their order matters.
    int32_t aux = -1;
    const auto hear = [&](int32_t bus) { PnStripSetInput(stage.document, aux, {PnStripInput::Bus, bus}); };
    struct Case {
        const char* name;
        std::function<void()> change;
        double left, right;
    };
    // A mono return takes the mean of both sides: a full left and a silent right give one half,
    // which is -6.02 dB, on either side. The level must stay there when the return gets a send to
    // the bus that it hears, and when it loses it.
    for (const auto& [name, change, left, right] : {
             Case {"a new return", [&] { aux = addReturn(0, 1); }, 0, kSilent},
             Case {"another bus", [&] { hear(2); }, -12.04, -12.04},
             Case {"the first again", [&] { hear(1); }, 0, kSilent},
             Case {"mono", [&] { PnStripSetNumChannels(stage.document, aux, 1); }, -6.02, -6.02},
             Case {"also itself", [&] { PnSendSet(stage.document, aux, 0, {1}); }, -6.02, -6.02},
             Case {"no longer itself", [&] { PnSendSet(stage.document, aux, 0, {}); }, -6.02, -6.02},
         }) {
        stage.play(0.2, change);
        EXPECT_LT(stage.click(), 0.002) << name;
        expectSides(left, right, name);
    }
}

TEST_F(Mixing, returnsOfOtherPatchesFallSilentAndComeBack)
{
    const int32_t aux = addReturn(0, 2);
    PnStripSetOutput(stage.document, tone, { PnStripOutput::Bus, 2 });
    expectSides(0, 0, "active");
    // The last argument is a time in milliseconds for which a strip that is no longer active may
    // sound on. With 0, as in the next call, it has to fade at once.
    PnStripSetActive(stage.document, aux, false, 60'000);
    expectSides(0, 0, "it sounds on for a minute");
    PnStripSetActive(stage.document, aux, false, 0);
    stage.play(0.3);
    EXPECT_LT(stage.click(), 0.01);
    expectSides(kSilent, kSilent, "asleep");
    PnStripSetActive(stage.document, aux, true);
    stage.play(0.3);
    EXPECT_LT(stage.click(), 0.01);
    expectSides(0, 0, "active again");
}

TEST_F(Mixing, aFeedbackLoopHowlsOnlyInItsOwnPatches)
{
    // The signal goes in a circle: bus 2, the first aux, bus 3, the second aux, bus 2 again.
    const int32_t aux = addReturn(0, 2), other = addReturn(1, 3);
    PnStripSetOutput(stage.document, tone, {PnStripOutput::Bus, 2});
    PnSendSet(stage.document, aux, 0, {3, PnSend::PostFader});
    PnSendSet(stage.document, other, 0, {2, PnSend::PostFader});
    const auto activate = [&](bool isActive) {
        for (const int32_t strip : {tone, aux, other})
            PnStripSetActive(stage.document, strip, isActive, 60'000);
    };
    for (const bool howls : {true, false}) {
        SCOPED_TRACE(howls);
        // At the top of the faders, each send nearly doubles the signal, so a round multiplies it
        // by about 4 and it grows. At half way, a round leaves a quarter of a quarter, which is a
        // sixteenth, and the circle dies away by itself.
        for (const int32_t strip : {aux, other})
            set(strip, kPnSendVolume, howls ? kPnVolumeMax : kPnVolumeUnity / 2);
        activate(true);
        stage.press(tone, 69);
        stage.play(12);
        // When it howls, the note is released to show that the circle sustains itself. Otherwise
        // the note stays pressed, as it is what must go on sounding after the change of patch.
        if (howls)
            stage.release(tone, 69);
        stage.play(2);
        EXPECT_GT(decibels(1), -20) << "it goes round by itself, or the note is held";
        activate(false);
        // decibels gives -200 for a peak of zero, so this waits for a level below -100, although
        // the strips were given a minute to sound on.
        if (howls)
            EXPECT_TRUE(eventually([&] { return decibels(1) < kSilent; }));
        else
            EXPECT_GT(decibels(1), -20) << "what is held into the next patch";
    }
}

TEST_F(Mixing, aLoopPlaysOnThroughOtherPatches)
{
    const int32_t aux = addReturn(0, 2);
    PnStripSetOutput(stage.document, tone, {PnStripOutput::Bus, 2});
    ASSERT_TRUE(PnInsertSet(stage.document, aux, 0, plugInWithID(kPnLoopback)));
    for (const int32_t isOn : {1, 0}) {
        PnStripSetParam(stage.document, aux, 0, Loopback::Record, isOn);
        stage.play(0.5);
    }
    // Neither strip gets any time to sound on, and the note is released, too. What is heard four
    // seconds later can come from the loop alone.
    PnStripSetActive(stage.document, tone, false, 0);
    PnStripSetActive(stage.document, aux, false, 0);
    stage.release(tone, 69);
    stage.play(4);
    EXPECT_NEAR(decibels(1), original, 3);
    PnStripSetParam(stage.document, aux, 0, Loopback::Play, 0);
    // A playing loop keeps its strip awake. Once it is stopped, the strip may go to sleep.
    EXPECT_TRUE(eventually([&] { return !stage.document->find(aux)->live.isAwake; }, [&] { stage.play(0.1); }));
}

TEST_F(Mixing, anInstrumentSleepsOnABusyProcessorUnlessItIsHeld)
{
    const auto isAwake = [&](int32_t strip) { return stage.document->find(strip)->live.isAwake.get(); };
    const auto playBusily = [&] {
        constexpr int work = 7;
        // Enters two spells of a millisecond as work in the load meter, so the program takes the
        // processor for busy while the test only sleeps.
        auto& load = gProcessLoad[0];
        for (int i = 0; i < 2; ++i) {
            load.open(work);
            sleepMicroseconds(1000);
            load.close(work);
        }
        stage.pass(0.05);
    };
    const int32_t other = stage.addSampler(1);
    PnApplicationIdle(stage.document);
    for (const int32_t strip : {tone, other})
        PnStripSetActive(stage.document, strip, false, 0);
    // The other sampler has no key pressed and may sleep at once. The first one holds the tone and
    // has to stay awake until that is released.
    EXPECT_TRUE(eventually([&] { return !isAwake(other); }, playBusily));
    EXPECT_TRUE(isAwake(tone)) << "it still follows pedals and wheels";
    stage.release(tone, 69);
    EXPECT_TRUE(eventually([&] { return !isAwake(tone); }, playBusily));
}

TEST_F(Mixing, aHeldNoteSoundsOnThroughTheAuxesOfItsPatch)
{
    const int32_t first = addReturn(0, 2), second = addReturn(1, 3);
    PnStripSetOutput(stage.document, tone, {PnStripOutput::Bus, 2});
    // The tone passes through two auxes in turn. Keeping only the first one awake would already
    // silence it, so all strips behind a held note have to go on.
    PnStripSetOutput(stage.document, first, {PnStripOutput::Bus, 3});
    expectSides(0, 0, "its patch plays");
    for (const int32_t strip : {tone, first, second})
        PnStripSetActive(stage.document, strip, false, 0);
    PnApplicationIdle(stage.document);
    stage.play(4);
    expectSides(0, 0, "held into the next patch");
    stage.release(tone, 69);
    for (const int32_t aux : {first, second})
        EXPECT_TRUE(eventually([&] { return !stage.document->find(aux)->live.isAwake; }, [&] { stage.play(0.1); }));
}

TEST_F(Mixing, aHeldNoteSoundsOnThroughTheStripOfAFurtherOutput)
{
    playOnFurtherOutput();
    const int32_t aux = PnStripCreate(stage.document, kPnAuxStrip, 0);
    // The 1 is the instrument's second pair of outputs, where playOnFurtherOutput plays. The
    // strip's input is the instrument directly, with no bus between them.
    ASSERT_TRUE(PnStripSetInput(stage.document, aux, {PnStripInput::Instrument, tone, 1}));
    stage.play(0.3);
    original = decibels(1);
    for (const int32_t strip : {tone, aux})
        PnStripSetActive(stage.document, strip, false, 0);
    PnApplicationIdle(stage.document);
    stage.play(4);
    expectSides(0, 0, "held into the next patch");
    stage.release(tone, 69);
    EXPECT_TRUE(eventually([&] { return !stage.document->find(aux)->live.isAwake; }, [&] { stage.play(0.1); }));
}

TEST_F(Mixing, anInstrumentsFurtherOutputsFeedStripsOfTheirOwn)
{
    playOnFurtherOutput();
    EXPECT_EQ(PnPlugInOutputBusCount(stage.document, tone, 0), 11);
    EXPECT_EQ(PnPlugInOutputBusName(stage.document, tone, 0, 1, false), "Output 3-4");
    original = decibels(1);
    // As long as no strip takes the further output, it is mixed into the instrument's own strip.
    // The aux below takes it out of there, so the instrument's fader then has no effect on it.
    EXPECT_GT(original, -30) << "with the rest, as nobody else hears it";

    const int32_t aux = PnStripCreate(stage.document, kPnAuxStrip, 0);
    ASSERT_TRUE(PnStripSetInput(stage.document, aux, { PnStripInput::Instrument, tone, 1 }));
    expectSides(0, 0, "through the strip");
    set(tone, kPnVolume, 0);
    expectSides(0, 0, "not with the rest any more");
    const auto inputLevel = [&] { return PnStripGetLevels(stage.document, aux, PnMeterPoint::Input).level[0]; };
    set(aux, kPnVolume, 0);
    // The aux is turned down completely at this moment, yet its input still shows the level of the
    // instrument.
    EXPECT_NEAR(20 * std::log10(inputLevel()), original, 1) << "the input's meter stands before the fader";
    set(aux, kPnVolume, kPnVolumeUnity);
    set(aux, kPnPan, 0);
    expectSides(0, kSilent, "a strip like any other");

    ASSERT_TRUE(PnInsertSet(stage.document, tone, 0, -1));
    expectSides(kSilent, kSilent, "without the instrument");
}

TEST_F(Mixing, aLooperOnAReturnStartsAfterAnySilence)
{
    for (const auto& input : {PnStripInput {PnStripInput::Bus, 0}, PnStripInput {PnStripInput::Instrument, tone, 1}}) {
        const bool hearsBus = input.kind == PnStripInput::Bus;
        if (hearsBus)
            PnStripSetOutput(stage.document, tone, {PnStripOutput::Bus, 0});
        else
            playOnFurtherOutput();
        const int32_t aux = PnStripCreate(stage.document, kPnAuxStrip, 0);
        ASSERT_TRUE(PnStripSetInput(stage.document, aux, input));
        ASSERT_TRUE(PnInsertSet(stage.document, aux, 0, plugInWithID(kPnLoopback)));
        const auto press = [&](int32_t control, int32_t value) {
            EXPECT_TRUE(PnStripSetParam(stage.document, aux, 0, control, value));
        };
        // Without these two, the looper starts and ends at the moment of the press, so the half
        // second that follows is recorded.
        press(LoopPlugIn::Sync, 0);
        press(LoopPlugIn::CountIn, 0);
        const auto sounds = [&] {
            stage.play(0.5);
            return stage.measure(0.2).peak > 0.01;
        };
        // The input may need a while to arrive, and a recording of silence would prove nothing.
        ASSERT_TRUE(eventually(sounds)) << "nothing reaches the looper";
        press(Loopback::Record, 1);
        stage.play(0.5);
        press(Loopback::Record, 0);
        stage.release(tone, 69);
        stage.play(0.5);
        press(LoopPlugIn::Play, 0);
        stage.play(6);
        // After more than five seconds without a note or a loop, the output is exactly zero.
        // Pressing Play has to be enough to bring the strip's sound back from there.
        EXPECT_EQ(stage.measure(5).peak, 0);
        press(LoopPlugIn::Play, 1);
        EXPECT_TRUE(sounds()) << (hearsBus ? "of a bus" : "of an instrument");
        // The second round creates the aux with the same index again.
        PnStripDelete(stage.document, aux);
    }
}

TEST_F(Mixing, aLoopOfBusesComesBackABlockLater)
{
    const int32_t there = addReturn(0, 1);
    const int32_t back = addReturn(1, 2);
    PnStripSetOutput(stage.document, tone, { PnStripOutput::Bus, 1 });
    PnStripSetOutput(stage.document, there, { PnStripOutput::Bus, 2 });
    // A quarter returns to bus 1, delayed by 230 degrees. The rounds add up to 1 / |1 - 0.25 *
    // e^(-i * 230°)|, which is 1 / 1.176 or -1.41 dB. Without the delay, it would be 1 / 0.75 or
    // +2.5 dB.
    PnSendSet(stage.document, back, 0, { 1, PnSend::PostFader });
    set(back, kPnSendVolume, 45 << 24);
    // 64 frames are 230 degrees of the tone.
    expectSides(-1.41, -1.41, "a quarter comes back, again and again");
}
