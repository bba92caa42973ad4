// Controllers drive a plug-in in the running program, before and after its concert is saved and opened again.
#include <QDir>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"
#include "platform/base/Notices.h"
#include "platform/model/application/EngineServices.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"

namespace {

// Controller numbers 20 to 23 in a row. map() relies on the order starting at Fader when it places
// its screen controls.
enum Control : uint8_t { Fader = 20, Knob, Button, PresetKnob };

// Runs the program with an audio server and a data folder of its own. The order of the members
// matters: the server and the folder must exist before the environment variables that name them,
// and both variables must be set before the documents and the delegate are made. Destruction goes
// the other way round, so the program is gone before its surroundings are.
struct MappedPlugIns : testing::Test {
    MappedPlugIns()
    {
        registerClasses();
        installEngineServices();
        delegate.launch({});
        // The template supplies the concert, so currentDocument() has something to return only
        // after this.
        chooseTemplate(documents);
        concert = documents.currentDocument();
    }

    // Looked up at each call through the current concert and its current node. After a reopening
    // it therefore gives the new concert's channel, and after a change of patch that patch's first
    // channel.
    std::shared_ptr<WsAbstractChannel> piano() const { return concert->currentNode()->channels().first(); }
    // Looks in slot 1, whatever is there. A test that inserts the plug-in elsewhere must move it
    // before using this.
    std::shared_ptr<DfPlugIn> gainer() const { return piano()->currentPlugInForSlot(1); }
    // Joins a controller to a mapping through the identity of a new screen control. The hardware
    // setup ties the identity to the controller, and the node that is current at the time of the
    // call ties it to the mapping. To map in another patch, change to that patch first.
    void map(Control control, int32_t type, const std::shared_ptr<WsMapping>& mapping) const
    {
        // Any screen control will do: mappings of controls that the layout lacks are dropped when it is read.
        auto& stage = *concert->workspaceManager()->standardWorkspace();
        // Places the controls 10 apart with a width of 5, so they do not overlap: Fader at 0, Knob
        // at 10, Button at 20, PresetKnob at 30.
        const auto lamp = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPActivityPlugin>(
            QRectF(10 * (control - Fader), 60, 5, 5), stage.shelfManager()->backingShelf(), stage);
        stage.addViewItems({lamp});
        const Key identity = lamp->identity();
        concert->hardwareSetup()->setPluginIdentityForController(
            identity, WsController(WsMIDIPortReference::all(), 0, control, type));
        concert->currentNode()->setMappingAtIndexForPluginIdentity(mapping, 0, identity);
    }
    // Sends until the mappings are in force and the value has arrived.
    static bool sendUntil(Control control, uint8_t value, const std::function<bool()>& hasArrived)
    {
        // An event sent before the mappings are in force would be lost, so it is sent again with
        // every look at the result. This suits controls whose repeated value changes nothing
        // further, not a button that switches over with each press.
        return eventually([&] {
            WsMIDIInjectEvent(WsMIDIPortReference::all(), midi::ControlChange, control, value);
            return hasArrived();
        });
    }
    // Moves all four controls to one end and waits for each result. The bypass switches over with
    // each press, so the calls must alternate, beginning with true while the plug-in is not
    // bypassed.
    void playAllControls(bool isUp) const
    {
        // The volume has the 7 bits of the controller at its top: 127 << 24 is 0x7F000000, which
        // still fits a signed 32-bit number.
        const uint8_t value = isUp ? 127 : 0;
        // The fader goes first and is asserted: once it answers, the mappings are in force and the
        // button below can be pressed a single time.
        ASSERT_TRUE(sendUntil(Fader, value, [&] { return piano()->longVolume() == value << 24; }));
        EXPECT_TRUE(sendUntil(Knob, value, [&] { return gainer()->longValueOfParam(1) == (isUp ? 120 : 0); }));
        // One press and one release, sent once. Sending them again while waiting could switch the
        // bypass back.
        WsMIDIInjectEvent(WsMIDIPortReference::all(), midi::ControlChange, Button, 127);
        WsMIDIInjectEvent(WsMIDIPortReference::all(), midi::ControlChange, Button, 0);
        EXPECT_TRUE(eventually([&] { return gainer()->isBypass() == isUp; }));
        // The ends of the controller select the ends of the list of settings: 0 the first, A.pst,
        // and 127 the last, B.pst.
        EXPECT_TRUE(
            sendUntil(PresetKnob, value, [&] { return gainer()->settingName() == (isUp ? "B.pst" : "A.pst"); }));
    }

    JackServer server;
    const EnvironmentVariable defaultServer {"JACK_DEFAULT_SERVER", server.name()};
    TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    WsDocumentController documents;
    WsAppDelegate delegate {documents};
    WsDocument* concert = nullptr;
};

TEST_F(MappedPlugIns, followTheirControllersAlsoAfterAMoveAndAfterReopening)
{
    // Slot 3 is where the mappings are made. gainer() finds the plug-in only after the move to
    // slot 1.
    ASSERT_TRUE(piano()->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 3));
    const auto inserted = piano()->currentPlugInForSlot(3);
    ASSERT_TRUE(QDir().mkpath(inserted->userSettingPath()));
    // The preset knob needs two settings to choose between, and they must be on disk before it is
    // turned.
    for (const char* name : {"/A.pst", "/B.pst"})
        PnPlugInSaveFile(
            concert->pelionDocument(), piano()->instID(), 3, inserted->userSettingPath().toStdString() + name);
    map(Fader, WsController::Absolute, WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano(), 7));
    map(Knob, WsController::Absolute,
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano(), 3, 1));
    map(Button, WsController::ButtonMomentary, WsBypassParameterMapping::mappingWithChannelSlot(piano(), 3));
    map(PresetKnob, WsController::Absolute, WsPlugInPresetNumberMapping::mappingWithChannelSlot(piano(), 3));
    // Shows that the mappings work in slot 3 before the move, so a failure afterwards can be put
    // down to the move.
    ASSERT_TRUE(sendUntil(Knob, 0, [&] { return inserted->longValueOfParam(1) == 0; }));
    // No mapping is made anew after this. Those made for slot 3 have to follow the plug-in to slot
    // 1.
    ASSERT_TRUE(piano()->movePlugInToChannelSlotReplacing(inserted, piano(), 1, false));
    ASSERT_TRUE(sendUntil(PresetKnob, 0, [&] { return gainer()->settingName() == "A.pst"; }));
    playAllControls(true);

    const auto path = QString::fromStdString(folder.path() / "Mapped.concert");
    ASSERT_TRUE(concert->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs));
    concert->close();
    // The old document is closed, so the pointer must be replaced before piano() or gainer() is
    // used again.
    concert = documents.openDocumentWithContentsOfURLDisplay(path, true);
    ASSERT_TRUE(concert);
    // One mapping for each control. The count is checked first because playing controls whose
    // mappings were lost would just run into timeouts.
    ASSERT_EQ(concert->currentNode()->activeParameterMappingsForChannel(*piano()).size(), 4);
    // The bypass was switched on before saving. It has to be on here, or the press in
    // playAllControls(false) would switch it on instead of off.
    EXPECT_TRUE(gainer()->isBypass());
    playAllControls(false);
}

// A project takes its instruments along. A stranger's could have the whole library loaded and copied.
TEST_F(MappedPlugIns, loadNoOtherInstrumentWhenTheirPatchIsChosen)
{
    const auto patch = concert->currentNode();
    const auto sampler = piano()->currentPlugInForSlot(0);
    const auto instrument = sampler->fullSettingPath();
    // The preset mapping works with positions in this list. If the loaded instrument were not in
    // it, the other number chosen below would prove nothing.
    const auto number = sampler->settingPaths().indexOf(instrument);
    ASSERT_GE(number, 0);
    map(PresetKnob, WsController::Absolute, WsPlugInPresetNumberMapping::mappingWithChannelSlot(piano(), 0));
    // Gives the patch a saved number that differs from the loaded instrument: 1 if that is number
    // 0, otherwise 0. Were the number applied on return, another instrument would be loaded.
    for (const auto& ofControl : patch->activeParameterMappingsForChannel(*piano()))
        ofControl.first()->parameterMapping()->setSavedValue(number == 0 ? 1 : 0);
    // Saved values come into play when a patch is chosen, so the test leaves the patch and comes
    // back.
    concert->nextPatch(nullptr);
    ASSERT_TRUE(eventually([&] { return concert->currentNode() != patch; }));
    concert->previousPatch(nullptr);
    ASSERT_TRUE(eventually([&] { return concert->currentNode() == patch; }));
    // Nothing is expected to happen, so one look is not enough: a load might start a little later.
    // The path is watched for a whole second.
    EXPECT_TRUE(staysTrue([&] { return sampler->fullSettingPath() == instrument; }, std::chrono::seconds(1)));
}

TEST_F(MappedPlugIns, takeTheValuesOfANewInstrumentThatIsStillLoadingExceptForTheKeyOfEachSong)
{
    const auto song = concert->currentNode();
    concert->nextPatch(nullptr);
    ASSERT_TRUE(eventually([&] { return concert->currentNode() != song; }));
    const auto other = concert->currentNode();
    concert->previousPatch(nullptr);
    ASSERT_TRUE(eventually([&] { return concert->currentNode() == song; }));
    // Kept in a variable, because piano() would give another channel while the other patch is
    // current.
    const auto guitar = piano();
    const auto alias = WsChannelAlias::aliasOfChannel(guitar);
    // The alias lets both patches play the same sampler, so each can hold its own saved value for
    // one and the same parameter.
    other->addChannelInteractively(alias, false);
    const auto sampler = guitar->currentPlugInForSlot(0);
    const auto valueOf = [&](int32_t parameter) { return sampler->longValueOfParam(parameter); };
    // Sets the parameter on the strip and then maps it in the current patch. The strip is the
    // guitar's in both cases, as the alias has none of its own. The value is compared afterwards
    // because making the mapping must not move it.
    const auto drive = [&](const auto& channel, Control control, int32_t parameter, int32_t value) {
        PnStripSetParam(concert->pelionDocument(), guitar->instID(), 0, parameter, value);
        map(control, WsController::Absolute,
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, 0, parameter));
        EXPECT_EQ(valueOf(parameter), value);
    };
    const auto play = [&](const auto& patch) {
        // The song stands before the other patch, so going back leads to the song and going
        // forward to the other.
        patch == song ? concert->previousPatch(nullptr) : concert->nextPatch(nullptr);
        EXPECT_TRUE(eventually([&] { return concert->currentNode() == patch; }));
    };
    // Transpositions are measured from the default. The song uses 3 above and the other patch 2
    // below, so each differs from the other and from an untouched sampler.
    const int32_t plain = sampler->defaultLongValueOfParam(kControlTranspose);
    drive(guitar, Knob, kControlTranspose, plain + 3);
    drive(guitar, Fader, kControlEnv2Attack, 90);
    play(other);
    drive(alias, Knob, kControlTranspose, plain - 2);
    play(song);
    // The sampler was left at -2 by the other patch. Coming back to +3 shows that each patch
    // restores its own value.
    ASSERT_TRUE(eventually([&] { return valueOf(kControlTranspose) == plain + 3; }));

    const auto organ = sampler->settingPaths().filter("Organ");
    ASSERT_EQ(organ.size(), 1);
    ASSERT_TRUE(guitar->loadSettingFromFileForSlot(organ.first(), 0));
    // The load returns before the instrument is there, so the old attack of 90 can still be read.
    // The 0 that follows comes from the new instrument.
    ASSERT_EQ(valueOf(kControlEnv2Attack), 90) << "it is on its way";
    ASSERT_TRUE(eventually([&] { return valueOf(kControlEnv2Attack) == 0; }));
    // The transposition belongs to the song and must outlast the instrument, unlike the attack.
    EXPECT_EQ(valueOf(kControlTranspose), plain + 3);
    play(other);
    EXPECT_TRUE(eventually([&] { return valueOf(kControlTranspose) == plain - 2; }));
    play(song);
    EXPECT_TRUE(eventually([&] { return valueOf(kControlTranspose) == plain + 3; }));
    // The song was left and chosen again, and the attack stays 0. Had the mapping kept its old
    // saved value, 90 would have come back here.
    EXPECT_EQ(valueOf(kControlEnv2Attack), 0);
}

TEST_F(MappedPlugIns, areLearnedWhenASettingIsChosenButNotWhenTheirWindowCloses)
{
    ASSERT_TRUE(piano()->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 1));
    int touched = 0;
    auto& center = NotificationCenter::defaultCenter();
    const auto observation =
        center.addObserver(WsCorvinaEngine::parameterTouchedNotification, concert->corvinaEngine(), [&] { ++touched; });
    const auto changes = [&](const NotificationName<PnPlugInChange>& change) {
        // Cleared before each notice, so that the change itself has to mark the concert and an
        // earlier mark cannot pass for it.
        concert->setDirty(false);
        notices::post(change, concert->pelionDocument(), {piano()->instID(), 1});
        EXPECT_TRUE(eventually([&] { return concert->isDirty(); }));
    };
    // This change comes first and must count no touch. The second adds one, so a total of exactly
    // 1 at the end clears the first of any part in it.
    changes(plugInChangedInWindowNotification);
    changes(plugInSettingLoadedNotification);
    // The concert may be marked before the touch is counted, hence a wait of its own.
    EXPECT_TRUE(eventually([&] { return touched > 0; }));
    EXPECT_EQ(touched, 1);
}

TEST_F(MappedPlugIns, areSavedAsTheyAreWhenThePedalsComeUp)
{
    ASSERT_TRUE(piano()->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 1));
    const auto valueOf = [](auto channel, int32_t index) {
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, index);
    };
    // The range gives the pedal two positions that differ from the ends of the parameter: 90 while
    // pressed and 30 when released.
    const auto gain = WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano(), 1, 1);
    gain->setRangeLow(30);
    gain->setRangeHigh(90);
    // The order is that of the values in now(), down and up, which hold() compares by index.
    const std::pair<Control, std::shared_ptr<WsParameterMapping>> held[] {{Fader, valueOf(piano(), kPnMute)},
        {Knob, valueOf(piano(), kPnSolo)}, {Button, WsBypassParameterMapping::mappingWithChannelSlot(piano(), 1)},
        {PresetKnob, gain}};
    for (const auto& [pedal, mapping] : held) {
        mapping->setMomentaryType(true);
        map(pedal, WsController::ButtonMomentary, mapping);
    }
    using Values = std::array<int, 4>;
    // The muted, soloed and bypassed states become 0 or 1, so all four can be compared at once
    // with the gain.
    const auto now = [&] {
        return Values {piano()->isMuted(), piano()->isSoloed(), gainer()->isBypass(), gainer()->longValueOfParam(1)};
    };
    const Values down {1, 1, 1, 90}, up {0, 0, 0, 30};
    // Moves the pedals one after another and waits for each. The assertion leaves just this
    // lambda, not the test.
    const auto hold = [&](uint8_t value, const Values& expected) {
        for (size_t i = 0; i < down.size(); ++i)
            ASSERT_TRUE(sendUntil(held[i].first, value, [&] { return now()[i] == expected[i]; })) << i;
    };
    // Down, up and down again shows first that releasing works, then leaves everything pressed for
    // the save.
    hold(127, down);
    hold(0, up);
    hold(127, down);
    const auto path = QString::fromStdString(folder.path() / "Held.concert");
    ASSERT_TRUE(concert->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs));
    // The file gets the released values, but the playing concert must not change because it was
    // saved.
    EXPECT_EQ(now(), down) << "they are still held";
    concert->close();
    concert = documents.openDocumentWithContentsOfURLDisplay(path, true);
    ASSERT_TRUE(concert);
    // No pedal is pressed in the reopened concert, so every value has to be that of a released
    // one: 0, 0, 0 and 30.
    EXPECT_TRUE(eventually([&] { return now() == up; })) << testing::PrintToString(now());
}

TEST_F(MappedPlugIns, leaveNothingHeldWhenAnotherConcertIsPlayed)
{
    const auto mute = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano(), kPnMute);
    mute->setMomentaryType(true);
    map(Button, WsController::ButtonMomentary, mute);
    ASSERT_TRUE(sendUntil(Button, 127, [&] { return piano()->isMuted(); }));
    // The button is still down and its release is never sent. With no active document, the mute
    // has to be taken back without a message.
    WsMIDISetActiveDocument(nullptr);
    EXPECT_TRUE(eventually([&] { return !piano()->isMuted(); }));
}

}  // namespace
