// Channels as they are heard, in recordings of the device that needs no hardware.
#include <fstream>
#include <thread>

#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/tests/Engine/EngineOnThisThread.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

using ChannelSound = PlayedConcert;

// The cases share one strip and one held note, so their order matters: each starts from the state
// its predecessor left. Expected values are shares of full, the peak before any change. Halving
// the volume value gives 0.25, or -12 dB, since the gain follows its square: 0.5 * 0.5.
TEST_F(ChannelSound, followsTheFaderWhileANoteIsHeld)
{
    const auto piano = addSampler(patch);
    play(0.1);
    press(piano);
    // With the history empty, the undo in the "0 dB" case can take back nothing but the fader
    // move. Otherwise the adding of the strip might go with it.
    undo.removeAllActions();
    const double full = peakAfter([] {});
    EXPECT_NEAR(measure(0.5, 0.4).frequency, 440, 1);
    EXPECT_GT(full, 0.05);

    struct Case {
        const char* what;
        std::function<void()> change;
        double left;
        double right;
    };
    const Case cases[] = {
        {"-12 dB", [&] { piano->setLongVolume(kPnVolumeUnity / 2); }, 0.25, 0.25},
        {"0 dB", [&] { undo.undo(); }, 1, 1},
        {"muted", [&] { piano->setMuted(true); }, 0, 0},
        {"heard", [&] { piano->setMuted(false); }, 1, 1},
        {"left", [&] { piano->setIntPan(-64); }, 1, 0},
        {"centre", [&] { piano->setIntPan(0); }, 1, 1},
        {"nowhere", [&] { piano->setOutputIndexIsBus(-1, false); }, 0, 0},
        {"outputs", [&] { piano->setOutputIndexIsBus(0, false); }, 1, 1},
        {"master down", [&] { mixer()->masterChannel()->setLongVolume(0); }, 0, 0},
    };
    for (const auto& [what, change, left, right] : cases) {
        EXPECT_NEAR(peakAfter(change) / full, left, 0.02) << what;
        // The right side is read from the recording that peakAfter has just made, so nothing may
        // be played between the two expectations.
        EXPECT_NEAR(measure(0.5, 0.4, 2).peak / full, right, 0.02) << what;
    }
}

TEST_F(ChannelSound, anInstrumentComesBackWhenItsDeletionIsUndone)
{
    const auto piano = addSampler(patch);
    // Keeping this pointer lets the test ask the plug-in itself whether the deletion unloaded it,
    // and then whether undo puts the very same object back into the slot instead of a new one.
    const auto sampler = piano->currentPlugInForSlot(0);
    undo.removeAllActions();
    patch->deleteChannelInteractively(piano, true);
    EXPECT_FALSE(sampler->isLoaded());
    undo.undo();
    EXPECT_EQ(piano->currentPlugInForSlot(0), sampler);
    EXPECT_TRUE(sampler->isLoaded());
    press(piano);
    EXPECT_GT(peakAfter([] {}), 0.05);
}

TEST_F(ChannelSound, aSamplerPlaysAnInstrumentFile)
{
    const auto channel = addSampler(patch);
    const auto sampler = channel->currentPlugInForSlot(0);
    // One second of a square wave with a period of 100 samples: 44100 / 100 = 441 Hz. Key 69 is
    // the MIDI key for 440 Hz, so the sample sounds at nearly its own pitch for the note that
    // these tests hold.
    std::vector<float> square(44100);
    for (size_t i = 0; i < square.size(); ++i)
        square[i] = i % 100 < 50 ? 0.5F : -0.5F;
    CSamplerInst instrument(false);
    addSample(instrument, writeSound(folder.path() / "Square.wav", square)).data.rootKey = 69;
    const CFileRef file((folder.path() / "Square.ovt").c_str());
    ASSERT_EQ(instrument.Save(&file), 0);

    // The undo at the end has to lead from the square back to the sine, so nothing older may be
    // left in the history.
    undo.removeAllActions();
    EXPECT_FALSE(channel->loadSettingFromFileForSlot("/nowhere.ovt", 0));
    ASSERT_TRUE(channel->loadSettingFromFileForSlot(QString::fromStdString(std::string(file)), 0));
    // The load returns before the instrument is read. The setting's name stays empty until then,
    // and time has to be played for the reading to get on.
    while (sampler->settingName().isEmpty())
        play(0.05);
    sampler->OVTInstrumentChanged();
    EXPECT_EQ(channel->name(), "Square");
    press(channel);
    EXPECT_GT(peakAfter([] {}), 0.01);
    EXPECT_GT(measure(0.5, 0.4).frequency, 1000) << "a square has more than its 441 Hz";
    // The strip took its name from Square.ovt while it had none from the user. Once it has one,
    // the same call must leave it alone.
    channel->setName("Lead");
    sampler->OVTInstrumentChanged();
    EXPECT_EQ(channel->name(), "Lead");
    release(channel);

    // The note was released before this and is pressed again afterwards, so what is measured
    // starts in the restored instrument and has nothing of the square in it.
    undo.undo();
    press(channel);
    EXPECT_GT(peakAfter([] {}), 0.01);
    EXPECT_NEAR(measure(0.5, 0.4).frequency, 440, 1) << "the sine from before";
}

TEST_F(ChannelSound, slotsKeepTheirPlugInsAndTheirSettings)
{
    constexpr int voices = 9;
    const auto channel = addSampler(patch);
    const auto sampler = channel->currentPlugInForSlot(0);
    // The raw value is one less than the number shown: 3 reads "4", and " 8 " is parsed to 7 in
    // spite of its spaces. As a fraction it is 3 / 63, so the raw values run from 0 to 63. Text
    // without a number gives nullopt, and an index beyond the parameters a null name.
    PnStripSetParam(document.pelionDocument(), channel->instID(), 0, voices, 3);
    EXPECT_EQ(sampler->paramName(voices), "Voices");
    EXPECT_EQ(sampler->paramPath(voices), "Global");
    EXPECT_EQ(sampler->stringValueOfParam(voices), "4");
    EXPECT_EQ(sampler->longValueOfParamForString(voices, " 8 "), 7);
    EXPECT_EQ(sampler->longValueOfParamForString(voices, "loud"), std::nullopt);
    EXPECT_NEAR(sampler->floatValueOfParam(voices), 3.0 / 63, 1e-6);
    EXPECT_TRUE(sampler->paramName(9999).isNull());

    int inserts = 0;
    // Counts the changes of slot 1 alone. One accepted plug-in and three refused ones must leave
    // the count at 1, so a refusal may not announce anything. The inhibit flag has to be up while
    // observers are told and down again once the setter has returned.
    const auto hearing = NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::insertChangedNotification, channel, [&](const auto& change) {
            if (change.slot != 1)
                return;
            ++inserts;
            EXPECT_TRUE(channel->shouldInhibitExternalUpdates()) << "the user has moved no parameter";
        });
    const auto effects = channel->sortedPlugInsFromSlot(1);
    ASSERT_FALSE(effects.isEmpty());
    EXPECT_TRUE(channel->setCurrentPlugInForSlot(effects.first(), 1));
    EXPECT_FALSE(channel->setCurrentPlugInForSlot(effects.first(), 0)) << "an instrument belongs there";
    EXPECT_FALSE(channel->setCurrentPlugInForSlot(sampler, 1));
    // Slots count from 0, so numberOfSlots() is the first index past the end.
    EXPECT_FALSE(channel->setCurrentPlugInForSlot(effects.first(), channel->numberOfSlots()));
    EXPECT_EQ(inserts, 1);
    EXPECT_EQ(channel->numUsedPlugInSlots(), 2);
    const auto effect = channel->currentPlugInForSlot(1);
    EXPECT_EQ(effect->menuName(), effects.first()->menuName());
    EXPECT_FALSE(channel->shouldInhibitExternalUpdates());

    // Bypass is switched on before the exchange to show two things: the new plug-in doesn't
    // inherit it, and undo brings it back along with the parameter value 3. The slot is asked
    // afresh after the undo instead of relying on the old sampler pointer.
    sampler->setBypass(true);
    undo.removeAllActions();
    EXPECT_TRUE(channel->setCurrentPlugInForSlot(channel->sortedPlugInsFromSlot(0).first(), 0));
    EXPECT_NE(channel->currentPlugInForSlot(0), sampler);
    EXPECT_EQ(channel->currentPlugInForSlot(1), effect);
    EXPECT_FALSE(channel->currentPlugInForSlot(0)->isBypass());
    undo.undo();
    EXPECT_EQ(channel->currentPlugInForSlot(0)->longValueOfParam(voices), 3);
    EXPECT_TRUE(channel->currentPlugInForSlot(0)->isBypass());
    EXPECT_TRUE(channel->setCurrentPlugInForSlot(nullptr, 1));
    EXPECT_EQ(channel->numUsedPlugInSlots(), 1);
}

// ---- Patches ----

TEST_F(ChannelSound, aHeldNoteRingsOnWithoutAGapWhenThePatchChanges)
{
    const auto organPatch = addPatch("Organ");
    // One strip belongs to the patch that is left, the other to the concert, which stays in play
    // across patches. Neither may show a gap.
    const std::shared_ptr<WsAbstractChannel> held[] = {addSampler(patch), addSampler(document.concert())};
    addSampler(organPatch);
    for (const auto& channel : held) {
        select(patch);
        play(0.1);
        press(channel);
        const double steady = peakAfter([] {});
        select(organPatch);
        play(1);
        // Looks at the second after the change in windows of 50 ms. A single peak over the whole
        // second would hide a dropout; here each window must stay within a twentieth of the steady
        // peak.
        for (double from = 0; from < 0.95; from += 0.05)
            EXPECT_NEAR(measure(from, 0.05).peak, steady, steady / 20) << from;
        // A note still held would add to the steady peak of the next round.
        release(channel);
    }
}

TEST_F(ChannelSound, anEffectOfTheFormerPatchRingsOutInItsOwnTempo)
{
    const TestBundles bundles;
    create_directory(bundles.path("metro.lv2"));
    // With an input, it is offered as an effect.
    std::ofstream(bundles.path("metro.lv2/manifest.ttl"))
        << "@prefix lv2: <http://lv2plug.in/ns/lv2core#> .\n"
           "<http://lv2plug.in/plugins/eg-metro> a lv2:Plugin ;\n"
           "lv2:binary <file:///usr/lib/lv2/eg-metro.lv2/metro.so> ;\n"
           "<http://www.w3.org/2000/01/rdf-schema#seeAlso> <file:///usr/lib/lv2/eg-metro.lv2/metro.ttl> ;\n"
           "lv2:port [ a lv2:AudioPort, lv2:InputPort ; lv2:index 2 ; lv2:symbol \"in\" ; lv2:name \"In\" ] .\n";
    PnLv2PlugInsScan();
    // The scan runs on after the call that starts it, so this plays in short steps until it has
    // ended and the plug-in is listed. A negative index means that no plug-in has that name.
    ASSERT_TRUE(eventually([&] {
        play(0.05);
        return !PnLv2PlugInsAreScanning() && plugInNamed("Example Metronome") >= 0;
    }));
    const auto song = addPatch("Next song");
    // The tempos are far apart so that they can be told from the beats: 240 gives one every 0.25
    // s, 60 one a second.
    for (const auto& [node, tempo] : {std::pair(patch, 240), std::pair(song, 60)}) {
        node->engineNode()->setHasTempo(true);
        node->engineNode()->setTempo(float(tempo));
    }
    const auto piano = addSampler(patch);
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInNamed("Example Metronome"), 1));
    EngineOnThisThread engine(document);
    engine.changeTo(patch);
    press(piano);
    PnTransportStart(document.pelionDocument(), true);
    // Looks for a beat in each quarter of a second. At 60 most of these windows would be silent,
    // so the second call passes only if the metronome keeps to 240 after the change. The windows
    // are 0.26 s long to catch a beat that falls on an edge, and the last ends at 1.01 s, hence
    // the 1.1 s played.
    const auto expectBeats = [&] {
        play(1.1);
        for (double from = 0; from < 1; from += 0.25)
            EXPECT_GT(measure(from, 0.26).peak, 0.01) << from;
    };
    expectBeats();
    engine.changeTo(song);
    expectBeats();
}

TEST_F(ChannelSound, theNewPatchAnswersAtOnceAlsoThroughAuxesThatWereAsleep)
{
    // This setting is shared with whatever runs later in the process, so it is removed at the end.
    // The expectations before that don't abort the test, so the removal is reached even when one
    // of them fails.
    UserSettings::standard().setValue(0, "fadeOutInactivePatches");
    const auto organPatch = addPatch("Organ");
    const auto organ = addSampler(organPatch);
    const auto aux = add(WsChannelType::Aux, organPatch);
    // The organ is heard through bus 0 and the aux that listens to it, so both strips must wake
    // for the note to arrive. The three seconds of playing give them time to fall asleep first.
    organ->setOutputIndexIsBus(0, true);
    aux->setInputIndexIsBus(0, true);
    EXPECT_FALSE(organ->isActive() || aux->isActive());
    play(3);

    select(organPatch);
    press(organ);
    play(0.2);
    // Looks at no more than the first 10 ms, as a strip that wakes late would still pass with a
    // longer window.
    EXPECT_GT(measure(0, 0.01).peak, 0.01);
    UserSettings::standard().remove("fadeOutInactivePatches");
}

// As when a program change and a note come from one keyboard.
TEST_F(ChannelSound, noNoteIsLostBeforeTheMainThreadKnowsOfThePatch)
{
    const auto organPatch = addPatch("Organ");
    const auto organ = addSampler(organPatch);
    // Taking the document away and giving it back leaves the organ at rest, which the expectation
    // below confirms. The note is then pressed before its patch is selected, and must still be
    // heard.
    PnDocumentSetActiveDocument(nullptr);
    PnDocumentSetActiveDocument(document.pelionDocument());
    play(0.2);
    EXPECT_FALSE(organ->isActive());
    press(organ);
    select(organPatch);
    EXPECT_GT(peakAfter([] {}), 0.05);
}

TEST_F(ChannelSound, muteAndSoloHoldWhileTheirPatchIsPlayed)
{
    const auto piano = addSampler(patch);
    const auto organPatch = addPatch("Organ");
    const auto organ = addSampler(organPatch);
    piano->setSoloed(true);
    select(organPatch);
    press(organ);
    EXPECT_GT(peakAfter([] {}), 0.05) << "nobody is soloed here";
    EXPECT_TRUE(piano->isSoloed());
    // The organ's note is still held but is silenced by the piano's solo, and the piano has no
    // note of its own. The peak must therefore be exactly 0.
    EXPECT_EQ(peakAfter([&] { select(patch); }), 0) << "the piano alone is heard";

    release(organ);  // it would ring on with the piano's tone, and could cancel that out
    organPatch->setInstantlyKillsPatches(true);
    piano->setSoloed(false);
    press(piano);
    play(0.2);
    EXPECT_GT(measure().peak, 0.05);
    select(organPatch);
    play(0.3);
    // Skips the first 50 ms, in which the former patch may still fade. Its silence must not show
    // as a mute on the piano, and the held note is heard again when the patch returns.
    EXPECT_EQ(measure(0.05).peak, 0) << "this patch silences the one before";
    EXPECT_FALSE(piano->isMuted());
    select(patch);
    play(0.3);
    EXPECT_GT(measure(0.05).peak, 0.05);
}

TEST_F(ChannelSound, whatSoloSilencesStaysSilentWhenItsPatchEnds)
{
    const auto piano = addSampler(patch);
    const auto organ = addSampler(patch);
    const auto next = addPatch("Next");
    // The solo silences the organ although its note is held. Leaving the patch takes the soloed
    // piano out of play, which must not let the organ through. Once the solo is off, returning to
    // the patch makes the same note heard.
    piano->setSoloed(true);
    press(organ);
    EXPECT_EQ(peakAfter([&] { select(next); }), 0);
    piano->setSoloed(false);
    EXPECT_GT(peakAfter([&] { select(patch); }), 0.05);

    // But what rings on from another patch is only silent while the solo lasts.
    const auto lead = addSampler(next);
    lead->setSoloed(true);
    EXPECT_EQ(peakAfter([&] { select(next); }), 0);
    EXPECT_GT(peakAfter([&] { lead->setSoloed(false); }), 0.05);
}

// Otherwise it would lead the next patch's tempo, and be heard again when its own patch comes back.
TEST_F(ChannelSound, aSongEndsOnceAPatchSilencesIt)
{
    const auto song = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(song->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto isPlaying = [&] { return PnSongsArePlaying(document.pelionDocument()); };
    PnStripSetParam(document.pelionDocument(), song->instID(), 0, LoopPlugIn::Play, 1);
    select(addPatch("Next"));
    EXPECT_TRUE(isPlaying());
    const auto last = addPatch("Last");
    last->setInstantlyKillsPatches(true);
    select(last);
    EXPECT_FALSE(isPlaying());

    // As when a foot switch bounces. The song begins with its patch.
    std::thread([&] {
        select(patch);
        PnStripSetParam(document.pelionDocument(), song->instID(), 0, LoopPlugIn::Play, 1);
        select(last);
    }).join();
    EXPECT_TRUE(isPlaying());
    document.corvinaEngine()->mainThreadDeliverInDocument(&document);
    EXPECT_FALSE(isPlaying()) << "the main thread hears of both patches at once";

    select(patch);
    PnStripSetParam(document.pelionDocument(), song->instID(), 0, LoopPlugIn::Play, 1);
    // The option is off during the change and on again before the main thread hears of it.
    // Switching it on for the patch already being played must not end the song.
    last->setInstantlyKillsPatches(false);
    select(last);
    last->setInstantlyKillsPatches(true);
    document.corvinaEngine()->mainThreadDeliverInDocument(&document);
    EXPECT_TRUE(isPlaying()) << "the next patch is prepared during the song";
    for (const bool inLayout : {true, false}) {
        inLayout ? select(document.layoutProxyNode()) : select(document.concert());
        select(last);
        EXPECT_TRUE(isPlaying()) << "and gets its buttons in Layout, or for all patches";
    }
    // Here another patch was played in between, so the return counts as a change and ends the
    // song, even with the concert selected on the way. In the loop above, Layout and the concert
    // alone did not count.
    select(patch);
    select(document.concert());
    select(last);
    EXPECT_FALSE(isPlaying());
}

TEST_F(ChannelSound, aDeletedAliasIsSilentAtOnceUnlessItsChannelRingsOnFromAnotherPatch)
{
    const auto organPatch = addPatch("Organ");
    const auto organ = addSampler(organPatch);
    const auto alias = WsChannelAlias::aliasOfChannel(organ);
    patch->addChannelInteractively(alias, false);
    undo.removeAllActions();
    press(organ);
    play(0.2);
    EXPECT_GT(measure().peak, 0.05);
    patch->deleteChannelInteractively(alias, true);
    play(0.3);
    EXPECT_EQ(measure(0.05).peak, 0);
    undo.undo();
    EXPECT_GT(peakAfter([] {}), 0.05);

    // The strip is now played in its own patch before Next is selected, so it rings on from there
    // and not through the alias. Deleting the alias in the first patch must not cut it off.
    select(organPatch);
    select(addPatch("Next"));
    patch->deleteChannelInteractively(alias, true);
    play(0.3);
    EXPECT_GT(measure(0.05).peak, 0.05);
}

TEST_F(ChannelSound, fiftyPatchesSwitchFast)
{
    std::vector<std::shared_ptr<WsPatch>> patches;
    for (int i = 0; i < 50; ++i) {
        patches.push_back(addPatch(QString::number(i)));
        for (int channel = 0; channel < 4; ++channel)
            addSampler(patches.back());
    }
    const auto time = timeOf([&] {
        for (const auto& next : patches)
            select(next);
    });
    // The limit applies to the average change: the whole run divided by its 50 patches. There are
    // 200 samplers by then, and the four of the last patch must be the only software strips still
    // active, so the others have gone to rest.
    reportTime("A change among 50 patches", time / patches.size(), Milliseconds(20));
    const auto count = std::ranges::count_if(mixer()->channels(), [](const auto& one) {
        return one->isActive() && one->isSoftware();
    });
    EXPECT_EQ(count, 4);
}

}  // namespace
