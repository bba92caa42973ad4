// Plug-ins, sends, inputs and outputs, as a musician sets them in the channel strip.
#include <gmock/gmock.h>

#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Models/DocumentError.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/tests/Mixer/ShownMixer.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "platform/audio/AudioDevices.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"

namespace {

using testing::HasSubstr;

// Plays a musician at the channel strip: the tests click, drag, double-click and choose from
// menus, then compare the model with what the strip shows. The tests share the piano strip, the
// document, its undo and the mixer pane, and further strips are added as a test needs them. A
// direct change to the model has to be followed by settle() before the screen is read, and results
// that come with a delay are awaited with eventually(). Choosing a plug-in or double-clicking its
// slot opens a window, which stays until closeAllPlugins().
class StripSlots : public ShownMixer {
protected:
    // The piano is already made here, as members are initialised before the constructor's body.
    // The send tests depend on this flag: choosing a bus has to bring an aux with it.
    StripSlots() { piano->setShouldCreateSignalFlowAuxes(true); }

    // Counts windows of every plug-in in the document. A test must close the earlier ones first,
    // or a window left over would satisfy the next check.
    bool hasWindow() const { return !document.pluginManager()->pluginControllers().isEmpty(); }

    // Added before the strips of the tests, so it has row 0, the row meant when a call names none.
    // A strip added next to the same patch has row 1.
    Channel piano = addSampler(patch);
};

// Takes one slot through its whole life: fill, bypass, open, choose again, empty and undo. Each
// step starts from the state the one before it left.
TEST_F(StripSlots, takeEffectsFromTheirMenu)
{
    click("Insert 1");
    choose(DfPlugIn(plugIn("GAIN")).category() << "Gainer");
    const auto gainer = piano->currentPlugInForSlot(1);
    ASSERT_TRUE(gainer);
    EXPECT_EQ(shown("Insert 1"), gainer->shortName());
    EXPECT_TRUE(hasWindow()) << "a new plug-in is there to be set";
    // With no window left, the check after the double click can only pass if that double click
    // opened one.
    document.pluginManager()->closeAllPlugins();

    click("Insert 1", Qt::AltModifier);
    EXPECT_TRUE(gainer->isBypass());
    EXPECT_TRUE(isUpToDate(pane));
    Mouse {strip()}.doubleClick(middleOf("Insert 1"));
    settle();
    EXPECT_TRUE(hasWindow());
    document.pluginManager()->closeAllPlugins();

    // A value other than the one a new plug-in starts with, so that a replaced plug-in would be
    // noticed below.
    setGain(*gainer, -6);
    settle();
    Mouse mouse {strip()};
    // On a filled slot a short click only marks the plug-in, so the button is held down to get the
    // menu. It is released after the choice, ready for the next press.
    mouse.press(middleOf("Insert 1"));
    choose(gainer->category() << "Gainer");  // the one that is ticked
    mouse.release(middleOf("Insert 1"));
    EXPECT_EQ(piano->currentPlugInForSlot(1), gainer);
    // The parameter counts from -96 dB, so -6 dB is stored as 96 - 6 = 90. Still finding 90 shows
    // that choosing the ticked entry kept the plug-in and its setting.
    EXPECT_EQ(gainer->longValueOfParam(gain), 96 - 6);
    document.pluginManager()->closeAllPlugins();

    mouse.press(middleOf("Insert 1"));
    choose({"No Plug-in"});
    mouse.release(middleOf("Insert 1"));
    EXPECT_FALSE(piano->currentPlugInForSlot(1));
    EXPECT_EQ(shown("Insert 1"), "");
    undo.undo();
    EXPECT_EQ(shown("Insert 1"), gainer->menuName());
    EXPECT_TRUE(isUpToDate(pane));
}

// The first double click selects the bass because nothing is selected yet. The second is on the
// piano and must leave the bass selected.
TEST_F(StripSlots, showTheirStripInTheInspectorIfNoneIsSelected)
{
    const auto bass = addSampler(patch);
    settle();
    Mouse {strip(1)}.doubleClick(middleOf("Instrument"));
    EXPECT_TRUE(eventually([&] { return pane.selectedChannels() == WsChannels {bass}; }));
    Mouse {strip(0)}.doubleClick(middleOf("Instrument"));
    // A fixed wait, as the test is that nothing happens: eventually() would succeed at once,
    // before a late selection could arrive.
    QTest::qWait(400);
    EXPECT_EQ(pane.selectedChannels(), WsChannels {bass});
    document.pluginManager()->closeAllPlugins();
}

TEST_F(StripSlots, nameAPlugInThatIsMissing)
{
    pelion::PlugInData echo;
    echo.name = "Lost Echo";
    // Writes into the document beneath the channel object, which is why the piano has to be
    // configured again before the strip can show the name.
    PnInsertSetData(document.pelionDocument(), piano->instID(), 1, pelion::writePlugInSetting(echo));
    piano->configureFromChannel(*piano);  // finds what the strip holds
    EXPECT_EQ(shown("Insert 1"), "Lost Echo");
}

TEST_F(StripSlots, aShortClickMarksThePlugInForTheLibrary)
{
    addGainer(piano, 1);
    // Slot 2 stays empty between the two, so that the arrow keys have a gap to pass over.
    addGainer(piano, 3);
    addSampler(patch);
    settle();
    click("Insert 1");
    // Read straight after the click, without waiting. The selection may only come once a second
    // click can no longer follow.
    EXPECT_EQ(pane.selectedPlugIn(), nullptr) << "it may be the first of two clicks";
    EXPECT_TRUE(eventually([&] { return pane.selectedPlugIn() == piano->currentPlugInForSlot(1); }));
    EXPECT_EQ(pane.selectedChannel(), piano);
    // Tells the short click apart from its neighbours: a double click would open a window, and a
    // held button would open the menu.
    EXPECT_FALSE(hasWindow() || QApplication::activePopupWidget());
    EXPECT_TRUE(isUpToDate(pane));

    // Returns what is selected after the key. From slot 1, Down leads to 3, then 0, then no
    // plug-in, and Up leads back to 0.
    const auto press = [&](Qt::Key key) {
        QTest::keyClick(pane.view(), key);
        settle();
        return pane.selectedPlugIn();
    };
    EXPECT_EQ(press(Qt::Key_Down), piano->currentPlugInForSlot(3)) << "an empty slot is passed over";
    EXPECT_EQ(press(Qt::Key_Down), piano->currentPlugInForSlot(0)) << "from the last slot to the instrument";
    EXPECT_EQ(press(Qt::Key_Down), nullptr) << "then the setting of the strip";
    EXPECT_EQ(press(Qt::Key_Up), piano->currentPlugInForSlot(0));
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(StripSlots, theLibraryGoesBackToTheStripWhenItsPlugInIsRemoved)
{
    // Has to agree with the name "Insert 5" clicked below, as insert names carry the slot number.
    const int last = 5;
    addGainer(piano, last);
    selectStrips({piano});
    click("Insert 5");
    ASSERT_TRUE(eventually([&] { return pane.selectedPlugIn() == piano->currentPlugInForSlot(last); }));
    int numAnnounced = 0;
    // Observed only after the plug-in is selected, so that this selection is not counted. The
    // counter is captured by reference and is therefore declared first, to outlive the
    // observation.
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsMixerViewController::plugInSelectionChangedNotification, &pane, [&](const auto& change) {
            ++numAnnounced;
            EXPECT_FALSE(change.plugIn);
        });
    // Removed through the model and not by the menu, so the pane has to notice the change by
    // itself.
    ASSERT_TRUE(piano->setCurrentPlugInForSlot(nullptr, last));
    settle();
    // Exactly one: the loss of the selection must be announced, but not repeated while the strip
    // is refreshed.
    EXPECT_EQ(numAnnounced, 1);
    EXPECT_EQ(strip().dataSource()->getLibraryIndicator()->type, LibraryIndicator::Setting);
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(StripSlots, theLibraryGoesOnWithWhatIsChosenForTheSelectedStrip)
{
    const auto organ = addSampler(patch);
    settle();
    selectStrips({piano});
    const auto gainer = DfPlugIn(plugIn("GAIN")).category() << "Gainer";
    // The piano is selected, so the library follows the new plug-in at once. The same choice on
    // row 1, the organ, must not be remembered for when the organ is selected later.
    choose("Insert 2", gainer);
    EXPECT_EQ(pane.selectedPlugIn(), piano->currentPlugInForSlot(2));
    document.pluginManager()->closeAllPlugins();
    choose("Insert 2", gainer, 1);
    selectStrips({organ});
    EXPECT_EQ(pane.selectedPlugIn(), nullptr) << "this one was not selected then";
    document.pluginManager()->closeAllPlugins();
}

TEST_F(StripSlots, aDoubleClickOnTheCurveOpensAnEQ)
{
    Mouse {strip()}.doubleClick(middleOf("Equalizer"));
    settle();
    // With false the call only looks for an EQ and makes none, so a slot is found only if the
    // double click made it.
    const int slot = piano->slotForEQCreateIfMissing(false);
    ASSERT_NE(slot, WsAbstractChannel::noSlot);
    EXPECT_TRUE(hasWindow());
    EXPECT_EQ(shown("Insert 1"), piano->currentPlugInForSlot(slot)->shortName());
    document.pluginManager()->closeAllPlugins();
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(StripSlots, anExternalInstrumentHasItsChannelUntilItIsMultitimbral)
{
    const auto outside = add(WsChannelType::ExternalInstrument, patch);
    settle();
    choose("MIDI Output Channel", {"Channel 7"}, 1);
    // MIDI channels keep the number in the menu, so Channel 7 is 7. Buses count from 0 instead:
    // Bus 3 has index 2.
    EXPECT_EQ(outside->MIDIOutputChannel(), 7);
    EXPECT_FALSE(shown("MIDI Output Channel", 1).isEmpty());
    outside->keyboardLayer()->setMultitimbralEnabled(true);
    settle();
    EXPECT_FALSE(part("MIDI Output Channel", 1)->isEnabled());
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(StripSlots, markTheMissingPortOfAnExternalInstrument)
{
    // Declared before the ports that are built on it, so it is destroyed after them.
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    const auto outside = add(WsChannelType::ExternalInstrument, patch);
    settle();
    EXPECT_EQ(part("MIDI Output Port", 1)->toolTip, "");
    // The comparison for the later tool tip: a strip without a chosen port must not be marked.
    outside->setMIDIOutputPort(WsMIDIFindOrCreatePort(WsMIDIPortReference::Hardware, false, 0, "Synth"));
    settle();
    EXPECT_EQ(part("MIDI Output Port", 1)->toolTip, "Synth (missing)");
    EXPECT_TRUE(isUpToDate(pane));
    // The strip lets go of the port first, then the global pointer is cleared, because the ports
    // are local and end with this test.
    outside->setMIDIOutputPort(WsMIDIPortReference::none());
    WsMIDISetPorts(nullptr);
}

TEST_F(StripSlots, aSongMissesNoKeyboard)
{
    document.setHardwareSetup(make<WsHardwareSetup>(&document));
    piano->keyboardLayer()->setKeyboardIndex(5);
    // Proves that keyboard index 5 is reported as missing with this setup. Without it the last
    // check could pass for having nothing to report.
    ASSERT_NE(missingThings::connectionsOf(document), QStringList());
    // Only the instrument changes and the keyboard index stays 5, so the empty list afterwards is
    // due to Playback alone.
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    EXPECT_EQ(missingThings::connectionsOf(document), QStringList());
}

TEST_F(StripSlots, whatIsMissingIsNamedWithItsPatches)
{
    using Port = WsMIDIPortReference;
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    // Nothing may be missing at the start, so each sentence found later comes from a connection
    // broken below.
    EXPECT_EQ(missingThings::connectionsOf(document), QStringList());
    patch->setName("Intro");
    const auto outside = add(WsChannelType::ExternalInstrument, patch);
    outside->setMIDIOutputPort(WsMIDIFindOrCreatePort(Port::Hardware, false, 0, "Synth"));
    // Indexes start at 0, so the number of outputs is itself the first index that does not exist:
    // with 2 outputs, 0 and 1 are valid and 2 is not.
    piano->setOutputIndexIsBus(mixer()->numOutputs(), false);
    const auto output = mixer()->nameForOutputWithIndexAbbreviate(mixer()->numOutputs(), false);
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("_IO_"), 1));
    const auto effect = piano->currentPlugInForSlot(1);
    constexpr int input = 4;
    // One above the highest value of the parameter, written to the document directly. The effect
    // then words this value itself, so the expected sentence needs no fixed channel numbers.
    PnStripSetParam(document.pelionDocument(), piano->instID(), 1, input, effect->valueLimitOfParam(input) + 1);
    const auto route = "Input " + effect->stringValueOfParamWithValue(input, effect->valueLimitOfParam(input) + 1);

    EXPECT_FALSE(missingThings::connectionsOf(document).join('\n').contains("exist here")) << "no interface is there";
    // Audio connections are only reported once there is an interface to compare them with. This
    // one has too few channels for the routes set above.
    const auto interface = std::make_shared<TestDevice>("Box", 2, 2);
    AudioDevices::current()->add(interface);
    const auto sentences = missingThings::connectionsOf(document).join('\n');
    EXPECT_THAT(sentences.toStdString(), HasSubstr((output + " does not exist here: Intro.").toStdString()));
    EXPECT_THAT(sentences.toStdString(), HasSubstr("The MIDI output \"Synth\" is not connected: Intro."));
    const auto sentence = "The effect I/O needs " + route + ", which does not exist here: Intro.";
    EXPECT_THAT(sentences.toStdString(), HasSubstr(sentence.toStdString()));
    // A bypassed effect needs no input, so its sentence must go although the parameter is
    // unchanged.
    effect->setBypass(true);
    EXPECT_FALSE(missingThings::connectionsOf(document).contains(sentence));
    settle();
    click("Output");
    // The menu must still name the output that does not exist, so that all its channels can be
    // moved elsewhere in one step.
    EXPECT_TRUE(item({"Change All", "Change all \"" + output + "\" to:"}));
    openMenu()->close();
    // The device list is shared by the whole process, so the interface is taken out again before
    // other tests run.
    AudioDevices::current()->remove(interface->id());
    outside->setMIDIOutputPort(Port::none());
    WsMIDISetPorts(nullptr);
}

TEST_F(StripSlots, sendToAnAuxThatComesWithThem)
{
    choose("Send 1", {"Bus", "Bus 3"});
    // The menu counts buses from 1 and the model from 0, so Bus 3 becomes 2. Send slots start at 0
    // too: "Send 1" is slot 0.
    ASSERT_EQ(piano->sendOutputIndexForSlot(0), 2);
    const float level = piano->sendVolumeForSlot(0);
    EXPECT_GT(level, 0) << "a new send is heard";
    const auto auxes = patch->effectiveAuxesForBus(*mixer()->channelForChannelID(WsChannelID(WsChannelType::Bus, 2)));
    ASSERT_EQ(auxes.size(), 1);
    const auto aux = auxes.first();
    EXPECT_EQ(shown("Send 1"), aux->name());

    // Once an aux listens to a bus, the menu adds its name in brackets, so the text has to be
    // built from the name it has now.
    choose("Output", {"Bus", "Bus 3 (" + aux->name() + ")"});
    // Both the send and the output lead to this aux, so one new name has to reach two places on
    // the strip.
    aux->setName("Hall");
    settle();
    EXPECT_EQ(shown("Send 1"), "Hall");
    EXPECT_EQ(shown("Output"), "Hall");

    drag("Send 1 Amount", 30);
    // Measured from the level the send began with, as the drag moves the knob from there.
    EXPECT_GT(piano->sendVolumeForSlot(0), level + 0.25F);
    EXPECT_NE(shown("Send 1"), aux->name()) << "it shows the level for a moment";
    EXPECT_TRUE(eventually([&] { return shown("Send 1") == aux->name(); }));
    click("Send 1", Qt::AltModifier);
    EXPECT_TRUE(piano->sendIsMutedForSlot(0));
    EXPECT_TRUE(isUpToDate(pane));

    click("Send 1");
    EXPECT_TRUE(item({"Post Pan"})->isEnabled());
    choose({"Pre"});
    EXPECT_EQ(piano->sendModeForSlot(0), SendMode::Pre);
    choose("Send 1", {"No Send"});
    // -1 stands for no send. The modes are then disabled in the menu, as the last lines check.
    EXPECT_EQ(piano->sendOutputIndexForSlot(0), -1);
    EXPECT_TRUE(isUpToDate(pane)) << "the knob goes with the send";
    click("Send 1");
    EXPECT_FALSE(item({"Pre"})->isEnabled());
    openMenu()->close();
}

TEST_F(StripSlots, tellWhyASendCannotBeHad)
{
    // Uses up every aux that can still be made, so that a bus without a listener can no longer be
    // given one.
    while (mixer()->countOfAvailableChannelsOfType(WsChannelType::Aux) > 0)
        ASSERT_TRUE(mixer()->createChannelWithType(WsChannelType::Aux));
    // In place before the choices, so that it is there to answer the alerts they raise.
    const AlertAnswer answer("OK");
    choose("Send 1", {"Bus", "Bus 3"});
    choose("Output", {"Bus", "Bus 4"});
    // One alert for the send and one for the output. Both choices must then have left the piano as
    // it was.
    EXPECT_TRUE(eventually([&] { return answer.messages().size() == 2; })) << answer.messages().join('|').toStdString();
    EXPECT_EQ(piano->sendOutputIndexForSlot(0), -1);
    EXPECT_FALSE(piano->getOutputIndex()->isBus);
}

TEST_F(StripSlots, changeAllChannelsWithTheSameOutput)
{
    const auto organ = addSampler(patch);
    const auto other = addSampler(addPatch("Other"));
    // Without an output (-1) the organ differs from the piano, so "Change All" has to pass it by.
    // The channel in the other patch shares the piano's output and has to follow.
    organ->setOutputIndexIsBus(-1, false);
    settle();
    choose("Output", {"Change All", "Bus", "Bus 5"});
    for (const auto& channel : {piano, other})
        EXPECT_TRUE(channel->getOutputIndex()->isBus && channel->getOutputIndex()->index == 4);
    EXPECT_EQ(organ->getOutputIndex()->index, -1);
    // A single undo has to bring back both channels, although they belong to different patches.
    undo.undo();
    EXPECT_FALSE(piano->getOutputIndex()->isBus || other->getOutputIndex()->isBus);
}

TEST_F(StripSlots, tellThatARecordingFallsSilentWhenAllOutputsChange)
{
    WsPreferences::setAudioRecordingsFolder(QString::fromStdString(folder.path()));
    // Set up before the first ASSERT, which leaves the test when it fails. The guard removes both
    // keys even then, so the folder does not remain in the user settings.
    const auto reset = qScopeGuard([] {
        for (const char* key : {"recordingsFolder", "recordingsFolderAsChosen"})
            UserSettings::standard().remove(key);
    });
    addSampler(patch)->setOutputIndexIsBus(1, false);
    settle();
    auto& controller = *document.mixerModelController();
    QStringList problems;
    controller.showProblem = [&](const DocumentError& problem) { problems += problem.message; };
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(nullptr, nullptr));
    choose("Output", {"Change All", "No Output"});
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(nullptr, nullptr));
    // The whole list is compared, so the problem has to be told once and no other may come with
    // it.
    EXPECT_EQ(problems, QStringList {"The recording stays silent, as nothing plays on Output 1-2."});
}

TEST_F(StripSlots, changeAllAuxesWithTheSameInputAndNoOthers)
{
    const auto drums = piano->sortedPlugInsFromSlot(0);
    // Looks for an instrument with several outputs by its configuration, so the test does not
    // depend on a certain name being installed.
    const auto multi = std::ranges::find_if(drums, [](const auto& plugIn) { return plugIn->configuration() > 0; });
    ASSERT_NE(multi, drums.end());
    ASSERT_TRUE(piano->setCurrentPlugInForSlot(*multi, 0));
    const auto instrument = piano->multiOutputInstrument();
    ASSERT_TRUE(instrument);
    const auto elsewhere = addPatch("Other");
    const auto none = add(WsChannelType::Aux, patch), alsoNone = add(WsChannelType::Aux, elsewhere);
    const auto fed = add(WsChannelType::Aux, patch), alsoFed = add(WsChannelType::Aux, elsewhere);
    ASSERT_TRUE(fed->setSourceInstrument(instrument, 1) && alsoFed->setSourceInstrument(instrument, 2));
    settle();
    // Sums up the four auxes in a fixed order: "out 2" for the second output of an instrument,
    // otherwise the index of the input bus, with -1 for none.
    const auto inputs = [&] {
        QStringList inputs;
        for (const auto& aux : {none, alsoNone, fed, alsoFed}) {
            int output = 0;
            aux->getSourceInstrument(&output);
            inputs << (output > 0 ? QString("out %1").arg(output)
                                  : QString::number(aux->getInputIndex().value_or(WsChannelRoute()).index));
        }
        return inputs.join(", ").toStdString();
    };
    ASSERT_EQ(inputs(), "-1, -1, out 1, out 2");
    const auto row = size_t(patch->indexOfChannel(none));
    choose("Input", {"Change All", "Bus", "Bus 9"}, row);
    // Bus 9 is index 8. Both auxes without an input follow, also the one in the other patch, while
    // those fed by the instrument stay.
    EXPECT_EQ(inputs(), "8, 8, out 1, out 2");
    choose("Input", {"Change All", "No Input"}, row);
    EXPECT_EQ(inputs(), "-1, -1, out 1, out 2");
    choose("Input", {"Change All", "Bus", "Bus 7"}, size_t(patch->indexOfChannel(fed)));
    // Only the aux on output 1 changes, to index 6 for Bus 7. Output 2 of the same instrument
    // counts as a different input.
    EXPECT_EQ(inputs(), "-1, -1, 6, out 2");
}

TEST_F(StripSlots, aChangeOfAllOutputsMakesNoAuxHearItself)
{
    choose("Send 1", {"Bus", "Bus 5"});
    const auto aux = mixer()->auxChannels().first();
    // Needed for the test to mean something: as the aux shares the piano's output, "Change All"
    // would take it along if nothing held it back.
    ASSERT_EQ(aux->getOutputIndex()->index, piano->getOutputIndex()->index);
    choose("Output", {"Change All", "Bus", "Bus 5 (" + aux->name() + ")"});
    EXPECT_TRUE(piano->getOutputIndex()->isBus);
    EXPECT_FALSE(aux->getOutputIndex()->isBus);
    const auto group = addAux(patch, 6);
    // Index 4 is Bus 5, which the aux hears. Sending the aux to Bus 7 would close a circle: aux,
    // Bus 7, group, Bus 5 and back to the aux.
    group->setSendOutputIndexForSlot(4, 0);
    // Takes the piano off Bus 5 again, so that the second change starts from a hardware output as
    // the first did.
    piano->setOutputIndexIsBus(0, false);
    choose("Output", {"Change All", "Bus", "Bus 7 (" + group->name() + ")"});
    EXPECT_TRUE(piano->getOutputIndex()->isBus);
    EXPECT_FALSE(aux->getOutputIndex()->isBus) << "the group sends to this aux";
}

TEST_F(StripSlots, tellWhenThereIsNoRoomForAnEQ)
{
    const auto effects = piano->sortedPlugInsFromSlot(1);
    const auto gain = std::ranges::find_if(effects, [](const auto& plugIn) { return plugIn->menuName() == "Gainer"; });
    ASSERT_NE(gain, effects.end());
    // Fills every slot from the first insert to the last, which leaves none for the EQ that the
    // double click asks for.
    for (int slot = piano->plugInSlotBase(); slot < piano->numberOfSlots(); ++slot)
        ASSERT_TRUE(piano->setCurrentPlugInForSlot(*gain, slot));
    settle();
    const AlertAnswer answer("OK");
    Mouse {strip()}.doubleClick(middleOf("Equalizer"));
    EXPECT_TRUE(eventually([&] { return answer.messages().size() == 1; }));
}

TEST_F(StripSlots, anAuxTakesTheOutputsOfAnInstrument)
{
    const auto aux = add(WsChannelType::Aux, patch);
    const auto drums = piano->sortedPlugInsFromSlot(0);
    const auto multi = std::ranges::find_if(drums, [](const auto& plugIn) { return plugIn->configuration() > 0; });
    ASSERT_NE(multi, drums.end());
    ASSERT_TRUE(piano->setCurrentPlugInForSlot(*multi, 0));
    settle();
    ASSERT_GT(piano->numMultiOutputs(), 2);
    // Half the usual volume, so that the new aux can only match it by taking it from the
    // instrument.
    const int volume = piano->longVolume() / 2;
    piano->setLongVolume(volume);
    click("Add multi-output Aux");
    ASSERT_EQ(patch->countOfChannels(), 3);
    // The new aux goes directly behind the instrument, before the aux that was there already.
    const auto first = patch->channels()[1];
    int bus = 0;
    EXPECT_EQ(first->getSourceInstrument(&bus), piano->multiOutputInstrument());
    EXPECT_EQ(first->longVolume(), volume);
    EXPECT_EQ(bus, 1);
    EXPECT_EQ(shown("Input", 1), first->sourceName());
    click("Add multi-output Aux");
    const auto second = patch->channels()[2];
    EXPECT_EQ(second->getSourceInstrument(&bus), piano->multiOutputInstrument());
    EXPECT_EQ(bus, 2) << "behind the first";
    EXPECT_TRUE(isUpToDate(pane));
    click("Remove multi-output Aux");
    // The aux added last is the one removed. The first one and the independent aux keep their
    // places.
    EXPECT_EQ(patch->channels(), (WsChannels {piano, first, aux}));

    // Latency is hidden because its value arrives late and could make the two pictures below
    // differ for no reason of the test.
    pane.view()->setVisibleMask(ChannelStripVisible::All & ~ChannelStripVisible::Latency);  // which is read later
    settle();
    choose("Input", {"No Input"}, 1);
    const auto shownNow = screenOf(pane);
    // Draws everything anew. If the change of input alone had left an old band behind, the picture
    // would differ now.
    pane.view()->reloadData();
    settle();
    EXPECT_EQ(screenOf(pane), shownNow) << "the band around the names of the group has ended";
    // Gives the aux its instrument back, so that the choice of a bus has a source to replace.
    undo.undo();

    choose("Input", {"Bus", "Bus 1"}, 1);
    EXPECT_FALSE(first->getSourceInstrument()) << "there is one source at most";
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(StripSlots, anAuxOfTheConcertGetsTheInstrumentOfThePatchForWhichItsMenuWasOpened)
{
    setSetting("ShowSignalFlow", true);
    const auto next = addPatch("Next");
    const auto aux = add(WsChannelType::Aux, document.concert());
    aux->setNumChannels(2);
    WsChannels drums;
    // Both patches get an instrument with several outputs. If the menu went by the patch selected
    // at the moment of choosing, the aux would end up with the wrong one.
    for (const auto& node : {patch, next}) {
        drums += add(WsChannelType::Instrument, node);
        const auto offered = drums.last()->sortedPlugInsFromSlot(0);
        const auto multi =
            std::ranges::find_if(offered, [](const auto& plugIn) { return plugIn->configuration() > 0; });
        ASSERT_NE(multi, offered.end());
        ASSERT_TRUE(drums.last()->setCurrentPlugInForSlot(*multi, 0));
    }
    settle();
    // The row is found by name, as the aux belongs to the concert and its place is not known from
    // the patch.
    click("Input", {}, size_t(names().indexOf(aux->name())));
    const auto title = drums.first()->labelAbbreviated(true);
    const auto* buses = item({title})->menu();
    ASSERT_TRUE(buses);
    // The patch changes while the menu is still open. The choice after it must still lead to the
    // instrument of the first patch.
    select(next);
    settle();
    choose({title, buses->actions().last()->text()});
    EXPECT_EQ(aux->getSourceInstrument(), drums.first()->multiOutputInstrument());
}

TEST_F(StripSlots, anInstrumentOfTheConcertGetsAndLosesItsAuxesWhereItIs)
{
    setSetting("ShowSignalFlow", true);
    const auto& concert = document.concert();
    const auto drums = add(WsChannelType::Instrument, concert);
    const auto instruments = drums->sortedPlugInsFromSlot(0);
    const auto multi =
        std::ranges::find_if(instruments, [](const auto& plugIn) { return plugIn->configuration() > 0; });
    ASSERT_NE(multi, instruments.end());
    ASSERT_TRUE(drums->setCurrentPlugInForSlot(*multi, 0));
    settle();
    // Kept to show that removing the aux restores the same channels in the same order, not just
    // their number.
    const auto before = concert->channels();
    // Row 1 is the concert's instrument, behind the piano. The count is taken from the concert, so
    // an aux added to the patch would fail the test.
    click("Add multi-output Aux", {}, 1);
    ASSERT_EQ(concert->countOfChannels(), before.size() + 1);
    click("Remove multi-output Aux", {}, 1);
    EXPECT_EQ(concert->channels(), before);
}

}  // namespace
