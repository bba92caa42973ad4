// A concert is played by a MIDI player, saved, and played again after everything has ended and begun anew: the whole
// program on a JACK server.
#include <gtest/gtest.h>

#include <QTest>
#include <QToolTip>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/SoundOutputLabel.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/model/application/EngineServices.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Runs the program in a temporary home folder on a JACK server of its own, and checks what is
// heard and which values the engine holds after saving, reopening, reverting and undoing. A test
// creates the documents, then a delegate on them, and launches it, either with no file and then a
// template, or with a saved concert. Leaving a scope ends that run, so a second scope begins anew
// with nothing but the files. play() measures sound through external JACK tools, while other tests
// read plug-in parameters directly.
struct ConcertSound : testing::Test {
    // The members are built before this body runs, so HOME and the JACK server's name are already
    // set when the services are installed.
    ConcertSound()
    {
        registerClasses();
        installEngineServices();
    }

    // What a recorder hears while a player repeats an A.
    Sound play(const char* name) const
    {
        const auto file = folder.path() / name;
        // The loop lasts 48000 frames. Note 69, the A of 440 Hz, starts at frame 0 and is held for
        // 47000, which leaves 1000 frames before it repeats.
        const auto player = server.launch("jack_midiseq player 48000 0 69 47000");
        // The program makes this connection itself. Recording earlier could catch silence.
        EXPECT_TRUE(eventually([&] { return server.areConnected("player", "Corvina"); }));
        // Records 4 seconds of the first output in 16 bits. The measured part runs from 2.5 to 3.7
        // seconds and so lies within them. The port's name has a space and needs its quotes.
        auto recorder = server.launch("jack_rec -B 262144 -f " + file.string() + " -d 4 -b 16 'Corvina:out 1'");
        // The recorder ends by itself when its time is up, and the file is complete only then.
        EXPECT_TRUE(eventually([&] { return !recorder.isRunning(); }));
        // A whole note, and of that the fundamental. By then notes follow upon each other, whenever the player began.
        return measureSound(file, 1, "trim 2.5 1.2 sinc 300-600");
    }

    // Declared first because the home and the concert's path are made from it; it is therefore
    // also destroyed after them.
    const TemporaryFolder folder;
    const EnvironmentVariable home {"HOME", folder.path()};  // elsewhere, a message tells that the folder is temporary
    const QString path = QString::fromStdString((folder.path() / "Live.concert").string());
    JackServer server;
    // Must follow the server, whose name it takes. JACK clients that name no server use this one.
    const EnvironmentVariable defaultServer {"JACK_DEFAULT_SERVER", server.name()};
};

TEST_F(ConcertSound, isTheSameWhenTheProgramHasBeenQuit)
{
    Sound before, after;
    {
        WsDocumentController documents;
        WsAppDelegate delegate(documents);
        delegate.launch({});
        chooseTemplate(documents);
        auto* concert = documents.currentDocument();
        // This is the patch whose name the second run expects to find selected.
        concert->selectPatchWithProgramChange(1);
        // Differs from the template, so the second run must get it from the file. A lost pan would
        // change the peak on the one output that is recorded.
        concert->currentNode()->channels().first()->setIntPan(-30);
        before = play("Before.wav");
        ASSERT_TRUE(concert->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs));
        EXPECT_TRUE(concert->isActive());
    }
    {
        WsDocumentController documents;
        WsAppDelegate delegate(documents);
        // Given a path, the launch opens that concert, and no template is chosen.
        delegate.launch({path});
        ASSERT_TRUE(documents.currentDocument());
        EXPECT_EQ(documents.currentDocument()->currentNode()->name(), "Warm Pad");
        after = play("After.wav");
    }
    EXPECT_NEAR(before.frequency, 440, 2);
    // Two silent recordings would have equal peaks, so the first must be audible.
    EXPECT_GT(before.peak, 0.01);
    EXPECT_NEAR(after.frequency, before.frequency, 1);
    // The peaks may differ by 2 percent: for 0.5, by 0.01.
    EXPECT_NEAR(after.peak, before.peak, before.peak / 50);
}

// A song or a loop.
class SoundOfSongs : public ConcertSound, public testing::WithParamInterface<int32_t> {};

TEST_P(SoundOfSongs, beginsWithItsPatchButNotWithTheConcert)
{
    // The playback plug-in is an instrument and goes into slot 0.
    const int slot = GetParam() == kPnLoopback ? 1 : 0;  // an effect
    // Looks at the last strip of the current node, so it tells about the song only while the
    // song's patch is current.
    const auto isOn = [slot](const WsDocument& concert) {
        const auto song = concert.currentNode()->channels().last();
        return PnStripGetParam(concert.pelionDocument(), song->instID(), slot, LoopPlugIn::Play) == 1;
    };
    {
        WsDocumentController documents;
        WsAppDelegate delegate(documents);
        delegate.launch({});
        chooseTemplate(documents);
        auto& concert = *documents.currentDocument();
        const auto patch = concert.currentNode();
        const auto song = concert.mixerModel()->createChannelWithType(WsChannelType::Instrument);
        patch->addChannelInteractively(song, false);
        ASSERT_TRUE(song->setCurrentPlugInIndexForSlot(plugInWithID(GetParam()), slot));
        // The loopback needs no file.
        if (GetParam() == kPnPlayback) {
            const auto file = (folder.path() / "song.wav").string();
            // 300 seconds at -20 dB, a tenth of full scale, so the song does not run out during
            // the test.
            outputOf("sox -n " + file + " synth 300 sine 440 gain -20");
            ASSERT_EQ(PnPlugInLoadFile(concert.pelionDocument(), song->instID(), slot, file), 0);
        }
        const auto button =
            addMixerControl(*concert.workspaceManager()->standardWorkspace(), "Button", {20, 60, 12, 12});
        // The saved value 1 asks for the song to play whenever its patch begins.
        addMapping(*patch, button->identity(),
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(song, slot, LoopPlugIn::Play))
            ->setSavedValue(1);
        // Saved while playing, so that opening the concert has something it must not resume.
        PnStripSetParam(concert.pelionDocument(), song->instID(), slot, LoopPlugIn::Play, 1);
        EXPECT_TRUE(isOn(concert));
        ASSERT_TRUE(concert.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs));
    }
    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    delegate.launch({path});
    auto& concert = *documents.currentDocument();
    // Watched for a while rather than checked once, as a late start would be wrong too.
    EXPECT_TRUE(staysTrue([&] { return !isOn(concert); }));
    const auto patch = concert.currentNode();
    concert.setCurrentNode(concert.concert()->patches().last());
    // The change of patch takes time; returning sooner might not count as a new beginning.
    ASSERT_TRUE(eventually([&] { return concert.currentNode() != patch; }));
    // The file is written while another patch is current, yet the revert below has to end at the
    // song's patch.
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, WsDocument::SaveOperation::Save));
    concert.setCurrentNode(patch);
    // The node is compared first because isOn() would otherwise ask a strip of another patch.
    EXPECT_TRUE(eventually([&] { return concert.currentNode() == patch && isOn(concert); }))
        << "it begins with its patch";
    documents.revertDocument(&concert);
    // Asked for again, since the reference from before the revert may no longer be the open
    // document.
    const auto& reverted = *documents.currentDocument();
    ASSERT_EQ(reverted.currentNode()->name(), patch->name());
    EXPECT_TRUE(staysTrue([&] { return !isOn(reverted); })) << "nor with the saved concert";
}

// The test runs once with a song in slot 0 and once with a loop in slot 1.
INSTANTIATE_TEST_SUITE_P(All, SoundOfSongs, testing::Values(kPnPlayback, kPnLoopback));

TEST_F(ConcertSound, hasItsInstrumentsWhenTheConcertHasOpened)
{
    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    delegate.launch({});
    chooseTemplate(documents);
    // Read at once, without eventually(): the instruments must be there as soon as the concert is
    // open.
    const auto progress = PnRuntime::shared().instruments.progress();
    // With nothing ever read, none would be waiting either, and the next check would prove
    // nothing.
    EXPECT_NE(progress.name, "") << "some were read";
    EXPECT_EQ(progress.numWaiting, 0);
}

TEST_F(ConcertSound, hasTheSavedValuesOfADeletedPatchThatComesBack)
{
    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    delegate.launch({});
    chooseTemplate(documents);
    auto& concert = *documents.currentDocument();
    const auto patch = concert.currentNode();
    const auto knob = addMixerControl(*concert.workspaceManager()->standardWorkspace(), "Round Knob", {20, 60, 12, 12});
    const auto cutoff = addMapping(*patch, knob->identity(),
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(
            patch->channels().first(), 0, kControlCutoff));
    // They differ, so the value at the end tells whether it came from the mapping or from playing.
    constexpr int saved = 300, played = 700;
    cutoff->setSavedValue(saved);
    // Asks for the instID each time, because the strip may have another one after the deletion is
    // undone.
    const auto value = [&] {
        return PnStripGetParam(concert.pelionDocument(), patch->channels().first()->instID(), 0, kControlCutoff);
    };
    // Changes the engine's value; the mapping still holds 300.
    PnStripSetParam(concert.pelionDocument(), patch->channels().first()->instID(), 0, kControlCutoff, played);
    ASSERT_EQ(value(), played);

    // Otherwise the undo below could take back the mapping along with the deletion.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // ends the undo step
    concert.mainWindowController()->outlineController()->delete_(nullptr);
    const auto next = concert.currentNode();
    ASSERT_NE(next, patch);
    // The engine follows the document later. It must have left the patch before the undo, or 700
    // might merely have stayed.
    ASSERT_TRUE(eventually([&] { return concert.corvinaEngine()->currentNode() == next->engineNode(); }));
    concert.undoManager()->undo();
    ASSERT_EQ(concert.currentNode(), patch);
    EXPECT_TRUE(eventually([&] { return value() == saved; })) << value();
}

TEST_F(ConcertSound, isSaidToBeHeardOnlyWhileItIs)
{
    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    delegate.launch({});
    chooseTemplate(documents);
    const SoundOutputLabel label;
    EXPECT_TRUE(label.text().startsWith("Sound goes to")) << label.text().toStdString();
    // Kept to compare with the width after the text has changed twice.
    const int room = label.sizeHint().width();
    documents.currentDocument()->mainWindowController()->setWindowMode(WsWindowMode::FullScreen);
    const auto* window = documents.currentDocument()->mainWindowController()->window();
    EXPECT_TRUE(eventually([&] { return window->isActiveWindow(); })) << "this closes tool tips";
    // Ends the sound while the program runs on; the label must notice by itself.
    server.stop();
    EXPECT_TRUE(eventually([&] { return label.text().startsWith("No sound"); })) << label.text().toStdString();
    // On a busy machine, an urgent message may have ended full screen.
    EXPECT_TRUE(eventually([&] { return QToolTip::text() == label.text() || !window->isFullScreen(); }))
        << "the tool bar is hidden";
    // A keyboard has gone, too.
    documents.currentDocument()->mainWindowController()->setWindowMode(WsWindowMode::Perform);
    server.start();
    // The program has to find the restarted server without any action of the user.
    EXPECT_TRUE(eventually([&] { return label.text().startsWith("Sound goes to"); })) << label.text().toStdString();
    EXPECT_FALSE(QToolTip::text().startsWith("No sound")) << "it still shows when full screen returns";
    EXPECT_EQ(label.sizeHint().width(), room) << "the tool bar's buttons move";
}

}  // namespace
