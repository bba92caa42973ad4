// Installed plug-ins in strips: found, played, stored, and missed.
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/base/SpareMemory.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"

namespace {

// Puts LV2 bundles into a folder, scans them, sets them into inserts of a strip in a real
// document, and judges the result by recorded sound, stored bytes and alerts. A test adds its
// bundles first and then calls scan(), because an insert is set by the plug-in's index in the
// scanned list. Closing and opening a document writes a new one into stage.document, and the
// strips are reached by the same numbers as before. Live mode, the alert handler and the hidden
// mark belong to no single document, so the tests that change them also set them back.
// TestBundles::probe() shows what the built plug-ins have done or are doing.
struct Lv2PlugIns : testing::Test {
    // So that a note is recorded whole when the main thread is late.
    Lv2PlugIns() { stage.speed = 2; }

    // The scan goes on while the stage plays, so this plays in slices of 0.05 seconds until it has
    // ended. After two minutes it gives up, and the caller fails at its next check instead of
    // hanging.
    void scan()
    {
        PnLv2PlugInsScan();
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
        while (PnLv2PlugInsAreScanning() && std::chrono::steady_clock::now() < end)
            stage.play(0.05);
        // Also played when the loop had nothing to wait for, so a caller goes on after at least
        // one slice.
        stage.play(0.05);
    }
    // What is heard 0.1 to 0.9 seconds after the note begins, which dies away.
    Sound playNote()
    {
        // The key goes down within the recording, perhaps late. "silence 1 0 1%" cuts what comes
        // before the sound first passes 1 %, and only then does trim count its 0.1 seconds. The
        // window ends 0.9 seconds into the note, so in 2.5 seconds the note may come up to 1.6
        // seconds late.
        stage.play(2.5, [&] { stage.press(piano, 69); });
        const Sound sound = measureSound(stage.file(), 1, "silence 1 0 1% trim 0.1 0.8");
        stage.release(piano, 69);
        // Lets the note fade, or its tail would be in what a second call measures.
        stage.play(1.5);
        return sound;
    }

    TestBundles bundles;
    Stage stage;
    // Has to stand after stage, whose folder it names, since members are initialised in the order
    // of their declaration. Programs that follow the XDG convention keep user data there instead
    // of in the home folder.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", stage.folder.path()};
    const int32_t piano = PnStripCreate(stage.document, kPnInstStrip, 0);
};

TEST_F(Lv2PlugIns, playAPianoThroughAReverbAndAgainAfterReopening)
{
    bundles.addInstalled("mda.lv2");
    bundles.addInstalled("MaFreeverb.lv2");
    scan();
    // What is on a send is added to a signal that is heard anyway, so an effect that lets the dry
    // sound through does not count as one for sends.
    EXPECT_TRUE(PnLv2PlugInIsForSends(plugInNamed("MaFreeverb")));
    for (const char* mixesDrySound : {"MDA Ambience", "MDA Delay", "MDA Overdrive"})
        EXPECT_FALSE(PnLv2PlugInIsForSends(plugInNamed(mixesDrySound))) << mixesDrySound;
    const int32_t ePiano = plugInNamed("MDA ePiano");
    // Ends the test if the plug-in was not found, because the index is used below to fetch a
    // record that is dereferenced.
    ASSERT_GE(ePiano, 0);
    EXPECT_EQ(PnPlugInRecordAt(ePiano)->category, "Piano");
    EXPECT_EQ(PnPlugInRecordAt(plugInNamed("MDA Ambience"))->category, "Reverb");
    EXPECT_TRUE(PnPlugInIsOffered(ePiano));
    // Insert 0 takes the instrument and insert 1 an effect, so the same index is refused here and
    // accepted in the next line.
    EXPECT_FALSE(PnInsertSet(stage.document, piano, 1, ePiano)) << "that is a place for effects";
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, ePiano));
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInNamed("MDA Ambience")));
    // Key 69 is the A of 440 Hz. The tolerance admits 290 to 590 Hz, so a note that is an octave
    // off, at 220 or 880, fails.
    EXPECT_NEAR(playNote().frequency, 440, 150) << "it has overtones";

    // Another preset under a held chord.
    stage.press(piano, 60);
    stage.press(piano, 64);
    // The preset changes while the recording runs and both keys are down. The ASSERT leaves only
    // the lambda, so the test goes on to measure even if the change fails.
    stage.play(1, [&] { ASSERT_TRUE(PnPlugInFactorySelect(stage.document, piano, 0, 2)); });
    EXPECT_GT(stage.measure(0.7, 0.3).peak, 0.01);
    stage.release(piano, 60);
    stage.release(piano, 64);
    stage.play(2);

    // Measured with the third preset (index 2) in place, so the reopened document must bring back
    // that choice and not just the plug-in.
    const Sound before = playNote();
    const auto data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    stage.play(0.1);
    const Sound after = playNote();
    EXPECT_NEAR(after.peak, before.peak, 0.3 * before.peak) << "its tremolo goes on";
    // If 44100 frames were played as 48000, 440 Hz would become about 479, which is 39 off and so
    // outside of the 30 allowed.
    EXPECT_NEAR(after.frequency, before.frequency, 30);  // less than a wrong rate would make it

    // Hiding only takes the plug-in out of the offer. A document that already holds it must still
    // load it, which the reopening below checks while the mark is set.
    PnLv2PlugInSetHidden("http://drobilla.net/plugins/mda/EPiano", true);
    EXPECT_FALSE(PnPlugInIsOffered(ePiano));
    PnDocumentClose(stage.document);
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    EXPECT_TRUE(PnInsertGet(stage.document, piano, 0)->isLoaded);
    PnLv2PlugInSetHidden("http://drobilla.net/plugins/mda/EPiano", false);
}

TEST_F(Lv2PlugIns, listTheirPresetsAfterTheUsersFiles)
{
    bundles.add("busy", TestBundles::Sound);
    create_directory(bundles.path("presets.lv2"));
    std::ofstream manifest(bundles.path("presets.lv2") / "manifest.ttl");
    // The three labels cover a character that cannot stand in a file name and two presets of the
    // same name.
    for (const char* name : {"Soft/Dark", "Loud", "Loud"}) {
        // The write position makes each URI differ, as it grows with every entry. Without it, the
        // two presets named "Loud" would be one and the same resource.
        manifest << "<urn:corvina:test:preset" << manifest.tellp()
                 << "> a <http://lv2plug.in/ns/ext/presets#Preset> ;\n"
                 << "<http://lv2plug.in/ns/lv2core#appliesTo> <urn:corvina:test:busy> ;\n"
                 << "<http://www.w3.org/2000/01/rdf-schema#label> \"" << name << "\" .\n";
    }
    // Writes out what is still buffered, or the scan could read an incomplete manifest.
    manifest.close();
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInNamed("Test busy: 1/2")));
    const auto own = PnPlugInUserSettingPath(stage.document, piano, 1, "Own");
    ASSERT_EQ(PnPlugInSaveFile(stage.document, piano, 1, own), 0);

    const auto paths = PnPlugInSettingPaths(stage.document, piano, 1);
    // The user's file comes first although "Loud" sorts before "Own". The presets follow by name
    // and not in the order of the manifest, the second "Loud" gets a number, and the slash becomes
    // a colon.
    EXPECT_EQ(paths, (std::vector<std::string> {own, "Loud.aupreset", "Loud (2).aupreset", "Soft:Dark.aupreset"}));
    // The number has to work in both directions: "Loud (2)" must load, and must then be reported
    // as itself and not as the first "Loud".
    for (const auto& path : paths) {
        EXPECT_EQ(PnPlugInLoadFile(stage.document, piano, 1, path), 0) << path;
        EXPECT_EQ(PnPlugInSettingPath(stage.document, piano, 1), path);
    }
}

TEST_F(Lv2PlugIns, keepNameAndSettingsOfOneThatIsGoneAndLoadItWhenItIsBack)
{
    bundles.addInstalled("mda.lv2");
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, plugInNamed("MDA Piano")));
    PnStripSetParam(stage.document, piano, 0, 1, 1234);
    const auto data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);

    // Only after the document is closed, and followed by a scan, so that the list no longer has
    // the plug-in when the document is opened again.
    remove(bundles.path("mda.lv2"));
    scan();
    std::string alerts;
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        // The texts are joined, so the check below looks at the first one, and a failure prints
        // all of them.
        alerts += shown.text;
        return false;
    });
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    // The handler refers to a local string, so it must be gone before the test returns.
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_TRUE(alerts.starts_with("The plug-in \"MDA Piano\" cannot be loaded.")) << alerts;
    const auto missing = PnInsertGet(stage.document, piano, 0);
    ASSERT_TRUE(missing);
    EXPECT_FALSE(missing->isLoaded);
    EXPECT_EQ(missing->name, "MDA Piano");
    // The insert that could not be loaded gives back exactly what was read, so saving a concert
    // without the plug-in at hand loses nothing.
    EXPECT_EQ(PnDocumentGetData(stage.document), data);

    int numReloads = 0;
    // Registered after the scan that missed the plug-in, so only the scan that finds it again is
    // counted.
    PnApplicationRegisterPlugInsReloadedCallback(stage.document, [&] { ++numReloads; });
    bundles.addInstalled("mda.lv2");
    scan();
    // Nobody has set the insert again: the scan alone loads the plug-in and hands it the kept
    // settings, with 1234 as the mark to know them by.
    EXPECT_TRUE(PnInsertGet(stage.document, piano, 0)->isLoaded);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 0, 1), 1234);
    EXPECT_EQ(numReloads, 1);
}

// This reverb needs at least 64 frames.
TEST_F(Lv2PlugIns, areNamedWhenTheBufferIsTooSmallForThemAndComeBackWithALargerOne)
{
    bundles.addInstalled("convo.lv2");
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInNamed("LV2 Convolution Stereo")));
    std::vector<std::string> alerts;
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        alerts.push_back(shown.text);
        return false;
    });
    // Sets the latency step and then the same drivers again. The insert follows some time later,
    // so the stage plays until its state is the expected one.
    const auto changeBuffer = [&](int32_t latencyStep, bool isLoaded) {
        PnAudioSetLatency(latencyStep, false);
        PnAudioSetActiveDrivers(kPnDriverAsBefore, kPnDriverAsBefore);
        EXPECT_TRUE(eventually(
            [&] { return PnInsertGet(stage.document, piano, 1)->isLoaded == isLoaded; }, [&] { stage.play(0.1); }));
        // One slice more, so that an alert which comes just after the change of state is still
        // collected.
        stage.play(0.1);
    };
    const std::vector<std::string> expected {"The plug-in \"LV2 Convolution Stereo\" cannot be loaded."};
    changeBuffer(-4, false);
    // The exchange empties the list while comparing it, so each step sees its own alerts only.
    // Exactly one is expected.
    EXPECT_EQ(std::exchange(alerts, {}), expected);
    const auto data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    EXPECT_EQ(std::exchange(alerts, {}), expected);
    // One step up gives the plug-in the frames that it needs. It loads by itself, and its return
    // is not announced.
    changeBuffer(-3, true);
    EXPECT_EQ(alerts, std::vector<std::string>());
    PnApplicationSetAlertHandler(nullptr);
}

TEST_F(Lv2PlugIns, waitForThePlugInsOfAConcertOnly)
{
    bundles.addInstalled("mda.lv2");
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, plugInNamed("MDA Piano")));
    const auto data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    remove(bundles.path("mda.lv2"));
    scan();

    // The first in the list would hold up the others for ten seconds.
    bundles.add("hang", TestBundles::Sound);
    // Installed after the scan that missed it, so only the document opened below can ask for it
    // before the new scan gets there.
    bundles.addInstalled("mda.lv2");
    PnApplicationSetLiveMode(true);
    PnLv2PlugInsScan();
    stage.play(0.5);
    EXPECT_TRUE(PnLv2PlugInsAreScanning()) << "on stage nothing is tried";
    // Opening loads what the document names and leaves the rest of the list waiting, as the two
    // checks after it show. Had it waited for the whole list, "hang" would have held it up.
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    EXPECT_TRUE(PnInsertGet(stage.document, piano, 0)->isLoaded);
    EXPECT_TRUE(PnLv2PlugInsAreScanning());
    PnApplicationSetLiveMode(false);
}

TEST_F(Lv2PlugIns, soundTheSameAfterTheEngineBeganAnewWhileAllAreTriedAgain)
{
    bundles.addInstalled("mda.lv2");
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, plugInNamed("MDA Piano")));
    PnStripSetParam(stage.document, piano, 0, 1, 1234);
    const Sound before = playNote();
    // On stage the second scan stays pending, so the restart is sure to fall into it.
    PnApplicationSetLiveMode(true);
    PnLv2PlugInsScanAgain();
    auto& audio = PnRuntime::shared().audio;
    // Passes a copy of the present choice, so the engine begins anew with the same one and reads
    // nothing that the restart itself may change.
    audio.restart(pelion::AudioHost::Choice(audio.choice()));
    stage.play(0.1);
    EXPECT_TRUE(PnLv2PlugInsAreScanning());
    EXPECT_TRUE(PnInsertGet(stage.document, piano, 0)->isLoaded);
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 0, 1), 1234);
    const Sound after = playNote();
    EXPECT_NEAR(after.peak, before.peak, 0.3 * before.peak);
    EXPECT_NEAR(after.frequency, before.frequency, 30);  // less than a wrong rate would make it
    PnApplicationSetLiveMode(false);
}

// As with a larger buffer, on a computer whose memory the concert fills.
TEST_F(Lv2PlugIns, loadAgainIntoTheMemoryThatTheyHadWhenTheEngineBeginsAnew)
{
    bundles.add("busy", TestBundles::Sound);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 1, plugInNamed("Test busy: 1/2")));
    const int numEnded = TestBundles::probe().numEnded;
    // Stays until the end of the test. The plug-in was loaded before it, so only the restart has
    // to do without spare memory.
    const NoSpareMemory none;
    auto& audio = PnRuntime::shared().audio;
    audio.restart(pelion::AudioHost::Choice(audio.choice()));
    // Nothing is played between the restart and this check, so the old instance has to end within
    // the restart, where its memory is needed for the new one.
    EXPECT_GT(TestBundles::probe().numEnded, numEnded) << "not only at the next idle";
    EXPECT_TRUE(PnInsertGet(stage.document, piano, 1)->isLoaded);
}

TEST_F(Lv2PlugIns, thatSoundWithoutAKeyEndOutsideTheirPatchAlsoAfterTheEngineBeganAnew)
{
    bundles.add("drone", TestBundles::Midi);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, plugInNamed("Test drone: 1/2")));
    stage.play(0.5);
    // No key was pressed, so a release could not end this sound either.
    EXPECT_GT(stage.measure(0.2, 0.2).peak, 0.01);
    PnStripSetActive(stage.document, piano, false, 0);
    auto& audio = PnRuntime::shared().audio;
    audio.restart(pelion::AudioHost::Choice(audio.choice()));
    // The strip gets 6.5 seconds to fall silent, and what is heard until then is not judged.
    stage.play(7);
    EXPECT_LT(stage.measure(6.5, 0.4).peak, 0.001);
}

// What an edit does while a patch begins, which waits no longer than this for the strips.
TEST_F(Lv2PlugIns, holdUpNobodyWhileTheyAreMadeOrBusy)
{
    bundles.add("slow", TestBundles::Sound);
    bundles.add("busy", TestBundles::Sound);
    scan();
    // A second thread stands in for the patch that begins. It waits 300 milliseconds so that the
    // edit is under way, then tries for the lock for at most 20. An edit that holds the lock at
    // that time makes this false. The result is read only after the join.
    const auto isFreeDuring = [](const std::function<void()>& edit) {
        std::atomic<bool> isFree = false;
        std::thread player([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            const std::unique_lock lock(PnRuntime::shared().streamLock, std::chrono::milliseconds(20));
            isFree = lock.owns_lock();
        });
        edit();
        player.join();
        return bool(isFree);
    };
    const int32_t slow = plugInNamed("Test slow: 1/2"), busy = plugInNamed("Test busy: 1/2");
    const auto time = timeOf([&] {
        EXPECT_TRUE(isFreeDuring([&] { EXPECT_TRUE(PnInsertSet(stage.document, piano, 1, slow)); })) << "made";
    });
    // Shows that the check above means something: an edit that took less than 300 milliseconds
    // would have been over before the lock was tried.
    EXPECT_GT(time, std::chrono::seconds(1));
    // The strip turns mono, so the effect has to be made again, and insert 2 behind it then gets
    // one channel.
    EXPECT_TRUE(isFreeDuring([&] { PnStripSetNumChannels(stage.document, piano, 1); })) << "made for other channels";
    EXPECT_EQ(PnInsertInputChannels(stage.document, piano, 2), 1);

    auto& probe = TestBundles::probe();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, -1));
    const int32_t strip = stage.addSampler(1);
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, busy));
    stage.play(0.1);
    // While this is set, the work that the next parameter change starts in the plug-in does not
    // end. The removal below thus meets two instances that are both busy.
    probe.holdsWork = true;
    PnStripSetParam(stage.document, strip, 1, 3, 5000);
    stage.play(0.5);
    EXPECT_TRUE(eventually([&] { return probe.numWorking == 2; })) << "a mono effect on both sides";
    EXPECT_TRUE(isFreeDuring([&] { PnInsertSet(stage.document, strip, 1, -1); })) << "removed";
    probe.holdsWork = false;
    EXPECT_TRUE(eventually([&] { return probe.numWorking == 0; }));
    EXPECT_EQ(probe.numOverlaps, 0);
}

TEST_F(Lv2PlugIns, takeSettingsLaterWhileTheyLoadOthers)
{
    bundles.add("busy", TestBundles::Sound);
    scan();
    const int32_t strip = stage.addSampler(1);
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test busy: 1/2")));
    stage.play(0.1);
    // 4000 goes into the stored setting and 5000 is set afterwards, so the value read later tells
    // which of the two is in force.
    PnStripSetParam(stage.document, strip, 1, 3, 4000);
    stage.play(0.1);
    const auto setting = PnInsertGetData(stage.document, strip, 1);
    auto& probe = TestBundles::probe();
    probe.holdsWork = true;
    PnStripSetParam(stage.document, strip, 1, 3, 5000);
    stage.play(0.5);
    ASSERT_TRUE(eventually([&] { return probe.numWorking == 2; })) << "a mono effect on both sides";

    // Noted after the setting was stored above, so that only later calls count.
    const int numRestored = probe.numRestored, numSaved = probe.numSaved;
    // Lets the work end after four seconds. If restoring waited for it, holdsWork would already be
    // false at the check that follows.
    std::thread releasing([&] {
        std::this_thread::sleep_for(std::chrono::seconds(4));
        probe.holdsWork = false;
    });
    ASSERT_TRUE(PnPlugInRestoreSetting(stage.document, strip, 1, setting));
    EXPECT_TRUE(probe.holdsWork) << "nobody has waited for it";
    EXPECT_EQ(PnStripGetParam(stage.document, strip, 1, 3), 4000) << "controls move at once";
    // The setting that still waits to be handed over is what gets saved, so the plug-in is not
    // disturbed in its work.
    EXPECT_EQ(PnInsertGetData(stage.document, strip, 1), setting) << "and a save has all";
    EXPECT_EQ(probe.numSaved, numSaved) << "which the plug-in need not be asked for";
    releasing.join();
    // The setting reaches the plug-in only now, once for each of the two sides.
    EXPECT_TRUE(eventually([&] {
        stage.play(0.1);
        return probe.numRestored == numRestored + 2;
    }));
    EXPECT_EQ(probe.numOverlaps, 0);
}

TEST_F(Lv2PlugIns, keepSettingsThatTheyRefuseUntilTheyAreChanged)
{
    bundles.addInstalled("mda.lv2");
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, plugInNamed("MDA Piano")));
    PnStripSetParam(stage.document, piano, 0, 1, 1234);
    auto setting = pelion::readPlugInSetting(PnInsertGetData(stage.document, piano, 0)).value();
    // Flips the lowest bit of the middle byte, so the data surely differs while its length stays
    // the same. Writing it anew keeps the setting around it readable.
    setting.settings[setting.settings.size() / 2] ^= 1;
    const auto damaged = pelion::writePlugInSetting(setting);

    std::string alert;
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        alert = shown.text;
        return false;
    });
    ASSERT_TRUE(PnInsertSetData(stage.document, piano, 0, damaged));
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_NE(alert.find("MDA Piano"), std::string::npos);
    EXPECT_TRUE(PnInsertGet(stage.document, piano, 0)->isLoaded);
    // The refused bytes are kept as they came, although the plug-in runs with something else.
    EXPECT_EQ(PnInsertGetData(stage.document, piano, 0), damaged);
    // From the first change on, the plug-in's own state is stored again. Setting that back must
    // therefore work and bring 4321.
    PnStripSetParam(stage.document, piano, 0, 1, 4321);
    const auto changed = PnInsertGetData(stage.document, piano, 0);
    ASSERT_TRUE(PnInsertSetData(stage.document, piano, 0, changed));
    EXPECT_EQ(PnStripGetParam(stage.document, piano, 0, 1), 4321);
}

TEST_F(Lv2PlugIns, forgetTheirReverbAtAPanicAndWhileTheirStripSleeps)
{
    bundles.addInstalled("MaGigaverb.lv2");
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, piano, 0, plugIn("SAM1")));
    const int32_t aux = PnStripCreate(stage.document, kPnAuxStrip, 0);
    // The piano goes out to bus 2 and this strip listens there, so the reverb has a strip to
    // itself that can sleep while the piano stays active.
    ASSERT_TRUE(PnStripSetInput(stage.document, aux, {PnStripInput::Bus, 2}));
    ASSERT_TRUE(PnStripSetOutput(stage.document, piano, {PnStripOutput::Bus, 2}));
    ASSERT_TRUE(PnInsertSet(stage.document, aux, 0, plugInNamed("MaGigaverb")));
    // The 0.3 seconds let the instrument fade, and measuring starts half a second into the last
    // recording, so what remains is the reverb. The change may play for as long as it likes, since
    // the recording that is measured comes after it.
    const auto levelAfterNote = [&](const std::function<void()>& change) {
        stage.play(1, [&] { stage.press(piano, 69); });
        stage.release(piano, 69);
        stage.play(0.3);
        change();
        stage.play(1);
        return stage.measure(0.5).peak;
    };
    // Measured first without any change. The limit of 1e-4 below is a hundredth of this level, so
    // the silence there comes from the change.
    EXPECT_GT(levelAfterNote([] {}), 0.01) << "it rings on for seconds";
    const auto& live = stage.document->find(aux)->live;
    EXPECT_LT(levelAfterNote([&] {
        PnForgetEffectSounds(stage.document);
        // Forgetting takes a while and goes on only as the stage plays, so it is waited for before
        // the level is measured.
        EXPECT_TRUE(
            eventually([&] { return !live.plugIns[0].load()->plug->isForgetting(); }, [&] { stage.play(0.1); }));
    }),
        1e-4);
    EXPECT_LT(levelAfterNote([&] {
        PnStripSetActive(stage.document, aux, false, 0);
        // First the strip has to fall asleep. It is then woken, because a tail that had merely
        // been stopped would sound on from where it was.
        EXPECT_TRUE(eventually([&] { return !live.isAwake; }, [&] { stage.play(0.1); }));
        stage.play(3);
        PnStripSetActive(stage.document, aux, true);
    }),
        1e-4);
}

}  // namespace
