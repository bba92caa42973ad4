// Strips are made, copied, dragged from and deleted by the commands of the mixer.
#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QDropEvent>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QMimeData>
#include <QRadioButton>
#include <QTimer>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Commands/NewChannelChoices.h"
#include "corvina/Source/Mixer/Commands/NewChannelSheet.h"
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"
#include "corvina/Source/Mixer/Views/Strip/PlugInDragData.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/UI/Menus/WsPopUpButton.h"
#include "corvina/tests/Mixer/SavedConcert.h"
#include "corvina/tests/Mixer/ShownMixer.h"
#include "pelionpro/ui/AudioFileProblem.h"
#include "pelionpro/ui/PlugInForm.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Fixture for the commands of the mixer. A test prepares the remembered choices, the selection or
// the clipboard, runs a command of the pane and then compares the channels of the patch, the undo
// history and the alerts. Commands and program changes leave work to the event loop, so most tests
// call settle() before they look. Settings and the clipboard outlive a test, so the constructor
// empties them first.
class ChannelCommands : public ShownMixer {
protected:
    ChannelCommands()
    {
        // The choices for new strips are kept in the standard settings, so those of one test would
        // be the defaults of the next. Two prefixes are cleared because values under the older one
        // are still read and taken over.
        for (const auto& key : UserSettings::standard().keysWithPrefix("WsNewChannelstripController_"))
            UserSettings::standard().remove(key);
        for (const auto& key : UserSettings::standard().keysWithPrefix("newChannel_"))
            UserSettings::standard().remove(key);
        // The test of duplicating expects no channels on the clipboard afterwards, which only
        // tells something if none of an earlier test are left there.
        QGuiApplication::clipboard()->clear();
    }
    // Asks the pane in the way a menu does before it opens. The action is a throwaway: only the
    // returned answer counts, and what validate() may set on the item is dropped.
    bool isEnabled(const char* command)
    {
        QAction item;
        return pane.validate(command, item);
    }
    // The strip is an external instrument, so it needs no plug-in to be made. The settle() at the
    // end closes the undo step, so that a later undo does not take the name or the strip back
    // along with something else.
    Channel addNamed(const QString& name, const std::shared_ptr<WsAbstractNode>& node)
    {
        const auto channel = add(WsChannelType::ExternalInstrument, node);
        channel->setName(name);
        settle();
        return channel;
    }
    // Selecting alone is not enough before a paste or a click, because the pane follows the new
    // node only once the event loop has run.
    void show(const std::shared_ptr<WsAbstractNode>& node)
    {
        select(node);
        settle();
    }
};

// The small print of the alerts that are shown.
class Details : public QObject {
public:
    // A filter on the application sees the events of the objects in its thread, so it finds alerts
    // that the tested code creates itself. It must exist before the alert opens. Qt removes the
    // filter when this object is destroyed.
    Details() { qApp->installEventFilter(this); }
    // Texts of several alerts are joined without a separator, so comparing the whole string fits
    // tests with one alert. The others use contains().
    QString text;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        // The text is read at the Show event, as the box is complete by then and may be gone when
        // the command returns.
        if (const auto* box = qobject_cast<QMessageBox*>(receiver); box && event->type() == QEvent::Show)
            text += box->informativeText();
        // Returning false lets the event go on to the box and to other filters. With true the box
        // would not get its Show event.
        return false;
    }
};

// Presses the default button of all alerts, too.
class DetailsOfAccepted : public Details {
    // For tests without an AlertAnswer, where an alert would otherwise wait for a user. It needs
    // boxes that have a default button, since that button is used without a check for null.
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        // The click waits for the next turn of the event loop, because at the Show event the box
        // has not begun to wait for an answer. With the box as context the click is dropped if the
        // box is destroyed earlier.
        if (auto* box = qobject_cast<QMessageBox*>(receiver); box && event->type() == QEvent::Show)
            QTimer::singleShot(0, box, [box] { box->defaultButton()->click(); });
        return Details::eventFilter(receiver, event);
    }
};

// ---- New strips ----

TEST_F(ChannelCommands, newStripsBeginWithWhatWasChosenLast)
{
    NewChannelChoices choices;
    // The first number is the count of channels, the second the tag of the socket. So {1, 1} is a
    // mono strip on the input with index 1, which is what the loop below looks for.
    choices.externalInstrumentInput = {1, 1};
    // A tag packs the index and the kind of socket into one number. The new strips must unpack it
    // again into bus 3, not device output 3.
    choices.outputTag = WsMixerViewController::tagForIOIndexIsBus(3, true);
    choices.MIDIOutputChannel = 5;
    choices.remember(1);
    // Stands for a user who has ticked that the feedback question is not to come again. The strips
    // are then made without an alert, and protection is switched on for them instead.
    setSetting("dontWarnAgain_addFeedback", true);
    pane.addExtInstChannelStrip();
    pane.addExtInstChannelStrip();
    settle();
    ASSERT_EQ(patch->countOfChannels(), 2);
    // Nothing has used bus 3 before. The command must also create the bus and one aux that listens
    // to it, and the second strip must not add another aux.
    const auto bus = mixer()->channelForChannelID(WsChannelID(WsChannelType::Bus, 3));
    EXPECT_TRUE(bus && document.concert()->auxesForBus(*bus).size() == 1) << "they are heard";
    for (const auto& channel : patch->channels()) {
        EXPECT_EQ(channel->numChannels(), 1);
        EXPECT_EQ(channel->getInputIndex()->index, 1);
        EXPECT_TRUE(channel->getOutputIndex()->isBus);
        EXPECT_EQ(channel->getOutputIndex()->index, 3);
        EXPECT_EQ(channel->MIDIOutputChannel(), 5);
        EXPECT_TRUE(channel->isFeedbackProtectionEnabled()) << "the silent answer";
    }
    EXPECT_NE(patch->channels()[0]->color(), patch->channels()[1]->color());
}

// A larger interface was used the day before, and may be again tomorrow.
TEST_F(ChannelCommands, newStripsAreHeardWhereTheChosenSocketsAreMissing)
{
    NewChannelChoices choices;
    choices.selection = NewChannelChoices::ExternalInstrument;
    // Tag 100 lies beyond the sockets that the mixer has here. Both ways of making a strip, the
    // sheet and the direct command, must fall back to the socket with index 0.
    choices.externalInstrumentInput = {1, 100};
    choices.outputTag = 100;
    choices.remember(1);
    setSetting("dontWarnAgain_addFeedback", true);
    WsNewChannelController controller(pane);
    controller.openNewChannelSheetForWindowAndDocument(&pane, document);
    // The sheet does not block: opening it returns at once, and it is found as a child of the
    // pane. Calling accept() does what its confirming button would do.
    pane.findChild<NewChannelSheet*>()->accept();
    pane.addExtInstChannelStrip();
    settle();
    ASSERT_EQ(patch->countOfChannels(), 2);
    for (const auto& channel : patch->channels()) {
        EXPECT_EQ(channel->getInputIndex()->index, 0);
        EXPECT_EQ(channel->getOutputIndex()->index, 0);
    }
    // The fallback belongs to the strip alone. Had the sheet stored the corrected index 0, the
    // choice would be lost when the larger interface is connected again.
    EXPECT_EQ(NewChannelChoices::remembered().externalInstrumentInput.tag, 100);
    EXPECT_EQ(NewChannelChoices::remembered().outputTag, 100);
}

TEST_F(ChannelCommands, newStripsPlayFromTheChosenKeyboardOrElseTheFirstThatTheLayoutHas)
{
    const auto setup = make<WsHardwareSetup>(&document);
    const Key keyboards[] = {std::make_shared<WsPluginIdentity>(), std::make_shared<WsPluginIdentity>()};
    // Remembers a keyboard index, makes a strip and returns the index that the strip really got.
    // The new strip is the last one, so the same helper can be called repeatedly.
    const auto keyboardOfNewStrip = [&](int chosen) {
        NewChannelChoices choices;
        choices.keyboardIndex = chosen;
        choices.remember(1);
        pane.addInstrumentChannelStrip();
        settle();
        return patch->channels().last()->keyboardLayer()->keyboardIndex();
    };
    document.setHardwareSetup(setup);
    // The layout has no keyboards yet. Index 1 cannot be kept, and 0 is the answer.
    EXPECT_EQ(keyboardOfNewStrip(1), 0) << "all inputs";
    for (const auto& keyboard : keyboards)
        setup->addKeyboardIdentity(keyboard);
    // Each pair is the chosen and the resulting index with two keyboards in the layout. -1 means
    // no keyboard and stays, 0 and 1 exist and stay, and 2 lies behind the last one, so it becomes
    // the first, 0.
    for (const auto& [chosen, found] : {std::pair {-1, -1}, {0, 0}, {1, 1}, {2, 0}})
        EXPECT_EQ(keyboardOfNewStrip(chosen), found) << chosen;
    // Removing a keyboard does not renumber the others. Index 0 is vacant now and the remaining
    // keyboard still has index 1, so a strip that wants 0 gets 1.
    setup->removeKeyboardIdentity(keyboards[0]);
    EXPECT_EQ(keyboardOfNewStrip(0), 1);
}

// As for a drum machine that only gets MIDI clock.
TEST_F(ChannelCommands, newSoundsHaveAKeyboardAfterAnOutsideInstrumentWithout)
{
    NewChannelChoices choices;
    choices.selection = NewChannelChoices::ExternalInstrument;
    choices.remember(1);
    setSetting("dontWarnAgain_addFeedback", true);
    WsNewChannelController controller(pane);
    controller.openNewChannelSheetForWindowAndDocument(&pane, document);
    auto* sheet = pane.findChild<NewChannelSheet*>();
    const auto popUps = sheet->findChildren<WsPopUpButton*>();
    // The pop-up is found by its accessible name, as the sheet has several. Its first item stands
    // for no keyboard, which the index -1 further down confirms.
    const auto keyboard = std::ranges::find(popUps, "MIDI Input", &QWidget::accessibleName);
    ASSERT_NE(keyboard, popUps.end());
    (*keyboard)->menu()->actions().front()->trigger();
    sheet->accept();
    pane.addInstrumentChannelStrip();
    settle();
    ASSERT_EQ(patch->countOfChannels(), 2);
    EXPECT_EQ(patch->channels()[0]->keyboardLayer()->keyboardIndex(), -1);
    // The lack of a keyboard was chosen for an external instrument and must not be carried over to
    // a software instrument, which would then be silent when it is played.
    EXPECT_EQ(patch->channels()[1]->keyboardLayer()->keyboardIndex(), 0);
}

TEST_F(ChannelCommands, theSheetCorrectsTheNumberAndKeepsTheSocketsOfTheOtherFormat)
{
    NewChannelChoices choices;
    choices.selection = NewChannelChoices::Audio;
    choices.audioInput = {2, 0};
    choices.keyboardIndex = 1;
    choices.remember(1);
    NewChannelSheet sheet(pane, document, false, nullptr);
    // The sheet lives on the stack here. If it deleted itself on closing, reject() would free
    // memory that does not belong to the heap, and the destructor would run again.
    sheet.setAttribute(Qt::WA_DeleteOnClose, false);
    sheet.show();
    settle();
    // Returns the first widget with this accessible name, or null. The cast in the last return
    // gives both returns the same type, which the lambda needs to deduce its own.
    const auto field = [&](const char* name) {
        for (auto* widget : sheet.findChildren<QWidget*>())
            if (widget->accessibleName() == name)
                return widget;
        return static_cast<QWidget*>(nullptr);
    };
    auto* count = qobject_cast<QLineEdit*>(field("Number of Channel Strips"));
    ASSERT_TRUE(count);
    count->setFocus();
    // Going back from the number must lead to the radio button that is checked, not to just one of
    // the group, so that the arrow keys continue from the present choice.
    QTest::keyClick(count, Qt::Key_Backtab);
    const auto* chosen = qobject_cast<QRadioButton*>(sheet.focusWidget());
    EXPECT_TRUE(chosen && chosen->isChecked());
    // The upper limit depends on how many audio channels the mixer still has, so it is asked for
    // rather than written as a number.
    const auto most = QString::number(mixer()->countOfAvailableChannelsOfType(WsChannelType::Audio));
    // Pairs of what is typed and what must stand in the field afterwards: too small or no number
    // gives 1, too large gives the limit, and a letter is dropped, so "2x" leaves 2. The valid 3
    // comes last because it is the count that must be remembered after cancelling.
    for (const auto& [typed, corrected] :
        {std::pair<QString, QString>("0", "1"), {"-", "1"}, {"99999", most}, {"2x", "2"}, {"3", "3"}}) {
        count->clear();
        QTest::keyClicks(count, typed);
        EXPECT_EQ(count->text(), corrected) << typed.toStdString();
    }
    sheet.reject();
    EXPECT_EQ(NewChannelChoices::remembered().count, 3) << "cancelling remembers the choices, too";
    EXPECT_EQ(NewChannelChoices::remembered().keyboardIndex, 1) << "another concert may have that keyboard";
    EXPECT_EQ(patch->countOfChannels(), 0);
}

TEST_F(ChannelCommands, aSheetCreatesInThePatchForWhichItWasOpened)
{
    // The second patch is the wrong place into which the strip would go if the sheet asked for the
    // selected node only when it is accepted.
    const auto next = addPatch("Organ");
    NewChannelChoices choices;
    choices.selection = NewChannelChoices::Instrument;
    choices.remember(1);
    WsNewChannelController controller(pane);
    controller.openNewChannelSheetForWindowAndDocument(&pane, document);
    auto* sheet = pane.findChild<NewChannelSheet*>();
    ASSERT_TRUE(sheet);
    // The patch changes while the sheet is open, as by a pedal on stage. The strip must still go
    // to the patch that was selected when the sheet was opened.
    select(next);
    settle();
    sheet->accept();
    settle();
    EXPECT_EQ(patch->countOfChannels(), 1);
    EXPECT_EQ(next->countOfChannels(), 0);
}

TEST_F(ChannelCommands, aSheetKeepsTheInstrumentThatFeedsTheNewAuxWhenThePatchChanges)
{
    const auto next = addPatch("Organ");
    const auto drums = add(WsChannelType::Instrument, patch);
    const auto offered = drums->sortedPlugInsFromSlot(0);
    // Some plug-in with further outputs is needed, whichever is installed. Its output bus 1 is
    // then the input of the aux.
    const auto multi = std::ranges::find_if(offered, [](const auto& plugIn) { return plugIn->configuration() > 0; });
    ASSERT_NE(multi, offered.end());
    ASSERT_TRUE(drums->setCurrentPlugInForSlot(*multi, 0));
    NewChannelChoices choices;
    choices.selection = NewChannelChoices::Aux;
    choices.auxInput.numChannels = drums->multiOutputInstrument()->numChannelsOfOutputBusAtIndex(1);
    // The tag names the instrument by its position, 0, not by its identity. A position may mean
    // something else after a change of patch, so the sheet has to hold on to the instrument
    // itself.
    choices.auxInput.tag = WsMixerViewController::tagForMultiOutputInstrumentAtIndexBusIndex(0, 1);
    choices.remember(1);
    WsNewChannelController controller(pane);
    controller.openNewChannelSheetForWindowAndDocument(&pane, document);
    select(next);
    settle();
    pane.findChild<NewChannelSheet*>()->accept();
    settle();
    // The two channels are the drums and the new aux. The patch that was selected meanwhile gets
    // none.
    ASSERT_EQ(patch->countOfChannels(), 2);
    EXPECT_EQ(patch->channels().last()->getSourceInstrument(), drums->multiOutputInstrument());
}

TEST_F(ChannelCommands, aSheetThatFindsNoRoomForAnotherInstrumentSaysSo)
{
    // Uses up the instrument channels directly in the mixer. They are put into no patch, so the
    // count of the patch is still 0 at the end. Each pass lowers the number that is available,
    // which ends the loop.
    while (mixer()->countOfAvailableChannelsOfType(WsChannelType::Instrument) > 0)
        mixer()->createChannelWithType(WsChannelType::Instrument);
    NewChannelChoices choices;
    choices.selection = NewChannelChoices::Instrument;
    choices.remember(1);
    WsNewChannelController controller(pane);
    controller.openNewChannelSheetForWindowAndDocument(&pane, document);
    settle();
    auto* sheet = pane.findChild<NewChannelSheet*>();
    ASSERT_TRUE(sheet);
    // Both helpers must exist before accept(), because the alert opens inside that call and nobody
    // else would answer it.
    const AlertAnswer answer("OK");
    const Details details;
    sheet->accept();
    settle();
    EXPECT_EQ(answer.messages(), QStringList("Can't create Channel"));
    EXPECT_EQ(details.text, "Maximum number of channels reached.");
    EXPECT_EQ(patch->countOfChannels(), 0);
}

TEST_F(ChannelCommands, anAuxFollowsTheBusOfTheAudioInputUntilItsOwnIsChosen)
{
    const int bus = WsMixerViewController::tagForIOIndexIsBus(4, true);
    NewChannelChoices choices;
    // The tag of the aux input is still unset, so the bus of the audio input is taken for it: both
    // are bus 4.
    choices.audioInput.tag = bus;
    EXPECT_EQ(choices.inputTagOfType(WsChannelType::Aux), bus);
    // -1 is a choice of its own, no input, and differs from a tag that is unset. It must win over
    // the bus of the audio input.
    choices.auxInput.tag = -1;
    EXPECT_EQ(choices.inputTagOfType(WsChannelType::Aux), -1);
    choices.remember(1);
    // Saving must keep that difference as well. If -1 were stored like an unset tag, the bus 4 of
    // the audio input would come back here.
    EXPECT_EQ(NewChannelChoices::remembered().inputTagOfType(WsChannelType::Aux), -1);
    choices.auxInput.tag.reset();
    // Tag 3 is a device input, not a bus. An aux cannot take it over, so the answer is no input
    // rather than 3.
    choices.audioInput.tag = 3;
    EXPECT_EQ(choices.inputTagOfType(WsChannelType::Aux), -1) << "an aux has no inputs of the device";
}

TEST_F(ChannelCommands, theFormatOfOlderSettingsIsTakenOverOnce)
{
    auto& settings = UserSettings::standard();
    // The first call of remembered() reads the old key, stores its value under the new one and
    // removes the old key. The second call returns 2 again although the old key is gone, so the
    // value was really moved.
    settings.setValue(2, "WsNewChannelstripController_lastNumChannels");
    EXPECT_EQ(NewChannelChoices::remembered().audioInput.numChannels, 2);
    EXPECT_FALSE(settings.value("WsNewChannelstripController_lastNumChannels").isValid());
    EXPECT_EQ(NewChannelChoices::remembered().audioInput.numChannels, 2);
}

TEST_F(ChannelCommands, oneAnswerAboutFeedbackHoldsForAllStripsOfACommand)
{
    // The strip to be saved stands in another patch, so that the tested patch begins empty and the
    // indexes 0 and 1 are the imported strips.
    const auto source = add(WsChannelType::Audio, addPatch("Spare"));
    const auto path = QString::fromStdString((folder.path() / "Voice.cst").string());
    // Saving returns an error, so false means that it worked.
    ASSERT_FALSE(source->saveChannelStripToFile(path));
    const AlertAnswer answer("Mute Channels");
    // The same file twice gives two strips in one command. There must be one question, and its
    // answer must mute both.
    EXPECT_TRUE(WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode({path, path}, 0, *patch));
    EXPECT_EQ(answer.messages(), QStringList("Feedback Warning"));
    EXPECT_TRUE(patch->channels()[0]->isMuted() && patch->channels()[1]->isMuted());
    // With the master muted nothing can howl, so a further import asks nothing. The list of
    // messages still has its one entry.
    mixer()->masterChannel()->setMuted(true);
    EXPECT_TRUE(WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode({path}, 0, *patch));
    EXPECT_EQ(answer.messages().size(), 1);
}

TEST_F(ChannelCommands, aDefaultSettingThatCannotBeReadIsNamedOnce)
{
    QFile file(QString::fromStdString(folder.path() / "Cut Short.cst"));
    // Three bytes are too few for a setting, so the file exists and can be opened but not
    // understood.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("cst") == 3);
    file.close();
    setSetting("DefaultCSTPath_Inst", file.fileName());
    const Details details;
    const AlertAnswer answer("OK");
    pane.addInstrumentChannelStrip();
    settle();
    // A broken default must not prevent the work: the strip is created without the setting, and
    // the alert names the file.
    EXPECT_EQ(patch->countOfChannels(), 1);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_TRUE(details.text.contains("Cut Short.cst")) << details.text.toStdString();
}

TEST_F(ChannelCommands, aStripThatIsTakenBackLeavesNoChangesToSave)
{
    document.documentDidBecomeMain();
    // Setting up the fixture may have counted as a change. From here on only the new strip can
    // make the document dirty.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    pane.addInstrumentChannelStrip();
    play(1);  // the sampler reads its instrument
    settle();
    EXPECT_TRUE(document.isDirty());
    // Undo must bring the change count back to where it was cleared. What the sampler has loaded
    // meanwhile must not count as a change of its own, or the document would ask to be saved for
    // nothing.
    undo.undo();
    play(0.2);
    settle();
    EXPECT_FALSE(document.isDirty());
    // Takes back the call at the beginning of the test, so that no main document is left behind.
    document.documentDidResignMain();
}

TEST_F(ChannelCommands, newStripsGoBehindTheSelectedOne)
{
    // They have the indexes 0 and 1. With the first one selected the new strip takes index 1,
    // which moves the second to 2.
    const auto first = addNamed("first", patch), second = addNamed("second", patch);
    selectStrips({first});
    pane.addExtInstChannelStrip();
    settle();
    EXPECT_EQ(patch->indexOfChannel(second), 2);
    // Without a selection new strips go to the end, which is index 3 behind the three that are
    // there now.
    pane.view()->deselectAll();
    EXPECT_EQ(pane.insertionIndex(*patch), 3);
}

TEST_F(ChannelCommands, newStripsGoToTheNodeThatTheQuestionWasAbout)
{
    const auto concert = document.concert();
    selectStrips({addNamed("Piano", patch)});
    pane.copy();
    // Adding to the concert asks first, since the strip will be there in its patches. The two
    // rounds below therefore give two messages.
    const AlertAnswer answer("Create");
    // Pointers to the two commands let the same steps run for both. The names of the patch are
    // compared each time to see that it got nothing by mistake.
    for (const auto command : {&WsMixerViewController::addInstrumentChannelStrip, &WsMixerViewController::paste}) {
        select(concert);
        settle();
        const auto count = concert->countOfNormalChannels();
        // The timer fires in the event loop of the alert, thus after the command has begun and
        // before it is answered. Without this delay the command would simply start on the other
        // node.
        QTimer::singleShot(0, &pane, [&] { select(patch); });  // a program change while the question is open
        (pane.*command)(nullptr);
        settle();
        // The pane shows the patch by now, yet the strip has gone to the concert, about which the
        // question was asked.
        EXPECT_EQ(pane.selectedNode(), patch);
        EXPECT_EQ(concert->countOfNormalChannels(), count + 1);
        EXPECT_EQ(names(), QStringList("Piano"));
    }
    EXPECT_EQ(answer.messages().size(), 2);
}

// ---- The clipboard ----

TEST_F(ChannelCommands, anAliasKeepsTheSoundWithWhichItWasPasted)
{
    const auto piano = addNamed("Piano", patch);
    const Key fader = std::make_shared<WsPluginIdentity>();
    patch->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, BaseplateParameter::Pan), 0, fader);
    // The pan is -20 when the strip is copied and 30 when it is pasted. An alias shares the
    // channel as it is now, so the mapping that comes along must store the present value.
    piano->setIntPan(-20);
    selectStrips({piano});
    pane.copy();
    piano->setIntPan(30);
    const auto other = addPatch("Other");
    show(other);
    pane.pasteAsAlias();
    const auto mappings = other->parameterMappingsForPluginIdentity(fader);
    ASSERT_EQ(mappings.size(), 1);
    // Pan is saved with 64 as its centre, so 30 becomes 94. The value at the time of copying would
    // be 64 - 20 = 44, and the shared piano would jump to it with the patch.
    EXPECT_EQ(mappings.first()->parameterMapping()->savedValue(), 64 + 30);
}

TEST_F(ChannelCommands, pastedStripsAreHeardWithoutTheirGroup)
{
    const auto other = addPatch("Other");
    const auto click = addNamed("Click", patch), orphan = addNamed("Orphan", patch);
    // This aux listens to the same bus, but it belongs to neither the source nor the target. The
    // search for an output must not follow it.
    add(WsChannelType::Aux, addPatch("Unrelated"))->setInputIndexIsBus(3, true);
    const auto group = add(WsChannelType::Aux, patch), next = add(WsChannelType::Aux, patch);
    group->setInputIndexIsBus(3, true);
    next->setInputIndexIsBus(4, true);
    constexpr int forMusicians = 1;
    // The chain is: Click plays into bus 3, the group passes it to bus 4, and the next aux passes
    // it to the device output 1. Orphan plays into bus 5, to which nobody listens.
    ASSERT_TRUE(group->setOutputIndexIsBus(4, true) && next->setOutputIndexIsBus(forMusicians, false));
    ASSERT_TRUE(click->setOutputIndexIsBus(3, true) && orphan->setOutputIndexIsBus(5, true));
    selectStrips({click, orphan});
    pane.copy();
    show(other);
    settle();
    // In the other patch nothing of this chain is active. The pasted Click has to play directly
    // where the chain ends, from bus 3 over bus 4 to output 1, because a default output could lead
    // to the loudspeakers.
    ASSERT_TRUE(pane.pasteChannelsAsAliases(false));
    ASSERT_EQ(other->countOfChannels(), 2) << "without a group that nobody asked for";
    const auto output = *other->channels()[0]->getOutputIndex();
    EXPECT_FALSE(output.isBus);
    EXPECT_EQ(output.index, forMusicians) << "the audience does not hear it";
    EXPECT_FALSE(other->channels()[1]->getOutputIndex()->isBus) << "its group may have been deleted since the copy";
    settle();
    undo.undo();
    EXPECT_EQ(other->countOfChannels(), 0);
    // An aux in the concert is active in its patches too. With one on bus 4 the way through the
    // chain ends at that bus, and the second paste keeps a bus as output.
    add(WsChannelType::Aux, document.concert())->setInputIndexIsBus(4, true);
    settle();
    ASSERT_TRUE(pane.pasteChannelsAsAliases(false));
    EXPECT_TRUE(other->channels()[0]->getOutputIndex()->isBus) << "it still plays into the group of the concert";
}

TEST_F(ChannelCommands, aStripFromAnotherConcertIsHeardWithoutItsGroup)
{
    OpenConcert other;
    const auto foreign = other.add(WsChannelType::ExternalInstrument, other.patch);
    ASSERT_TRUE(foreign->setOutputIndexIsBus(5, true));
    // The data is made by another open concert, as if the user had copied there. The clipboard
    // takes over the object, hence release().
    QGuiApplication::clipboard()->setMimeData(CopiedChannels::dataOf({foreign}, other.document).release());
    const auto before = patch->countOfChannels();
    show(patch);
    ASSERT_TRUE(pane.pasteChannelsAsAliases(false));
    ASSERT_EQ(patch->countOfChannels(), before + 1);
    // Bus 5 is a bus of the other concert. Nothing listens to it here, so the strip would be
    // silent if it kept it.
    for (const auto& channel : patch->channels())
        EXPECT_FALSE(channel->getOutputIndex()->isBus);
    settle();
    // Now a channel of this concert listens to bus 5. The same clipboard must give another result,
    // which shows that the output is decided at the time of pasting, not of copying.
    add(WsChannelType::Audio, patch)->setInputIndexIsBus(5, true);
    ASSERT_TRUE(pane.pasteChannelsAsAliases(false));
    EXPECT_TRUE(std::ranges::any_of(patch->channels(), [](const auto& channel) {
        return channel->getOutputIndex()->isBus;
    })) << "the audio channel hears it";
}

TEST_F(ChannelCommands, aStripThatIsCutAndPastedIsStillSharedByOtherPatches)
{
    const auto piano = addNamed("Piano", patch), bass = addNamed("Bass", patch);
    const auto sharing = addPatch("Sharing"), target = addPatch("Target");
    for (const auto& strip : {piano, bass})
        sharing->addChannelInteractively(WsChannelAlias::aliasOfChannel(strip), false);
    // Cutting channels that other patches share asks about the aliases. One answer covers both
    // strips.
    const AlertAnswer answer("Yes to All");
    selectStrips({piano, bass});
    pane.cut();
    settle();
    // An alias cannot exist without its original, so cutting takes the aliases out of the other
    // patch as well. Pasting must bring them back there.
    EXPECT_EQ(sharing->countOfChannels(), 0);
    show(target);
    pane.paste();
    settle();
    ASSERT_EQ(target->countOfChannels(), 2);
    ASSERT_EQ(sharing->countOfChannels(), 2);
    // The order must be kept, and each alias must lead to the strip that was pasted, not to the
    // one that was cut.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(sharing->channels()[i]->originalChannel(), target->channels()[i]);
    EXPECT_EQ(sharing->channels()[0]->name(), "Piano");

    // The user takes them from the other patch on purpose.
    sharing->deleteChannelsInteractively(sharing->channels(), true);
    selectStrips(target->channels());
    // Here the strips are copied first and deleted afterwards. The aliases had been removed in a
    // separate step before, so this paste must not bring them back.
    pane.copy();
    ASSERT_TRUE(pane.deleteChannels(target->channels()));
    settle();
    pane.paste();
    settle();
    EXPECT_EQ(target->countOfChannels(), 2);
    EXPECT_EQ(sharing->countOfChannels(), 0);
}

TEST_F(ChannelCommands, copiesAndAliasesArePastedWhereTheyMayBe)
{
    const auto piano = addNamed("Piano", patch), bass = addNamed("Bass", patch);
    const auto other = addPatch("Other");
    undo.removeAllActions();
    selectStrips({piano, bass});
    pane.copy();
    EXPECT_TRUE(isEnabled("paste"));
    // An alias is refused in a node that already has the channel, be it the original or an alias.
    // Copies are still allowed there.
    EXPECT_FALSE(isEnabled("pasteAsAlias")) << "beside the channels themselves";
    EXPECT_FALSE(pane.pasteChannelsAsAliases(true));

    show(other);
    ASSERT_TRUE(isEnabled("pasteAsAlias"));
    pane.pasteAsAlias();
    settle();
    EXPECT_EQ(names(), QStringList({"Piano", "Bass"}));
    EXPECT_EQ(undo.undoActionName(), "Paste Channels as Aliases");
    EXPECT_EQ(other->channels()[0]->originalChannel(), piano);
    EXPECT_FALSE(isEnabled("pasteAsAlias")) << "a second alias";
    selectStrips({other->channels()[0]});
    EXPECT_TRUE(isEnabled("showOriginal"));
    EXPECT_FALSE(isEnabled("duplicate"));
    // The name of the step must survive undo and redo, as the menu shows it. The last undo leaves
    // the patch empty for the ordinary paste below.
    undo.undo();
    undo.redo();
    EXPECT_EQ(undo.undoActionName(), "Paste Channels as Aliases");
    undo.undo();
    settle();
    EXPECT_TRUE(names().isEmpty());

    pane.paste();
    settle();
    EXPECT_EQ(names(), QStringList({"Piano", "Bass"}));
    EXPECT_FALSE(other->channels()[0]->isAlias());
    // A copy is a channel of its own with a new UUID. With the old one a search by UUID could not
    // tell the two apart.
    EXPECT_NE(other->channels()[0]->UUID(), piano->UUID());
    undo.undo();

    // An alias needs the living original, while a copy is made from the data on the clipboard. So
    // losing one of the two strips forbids aliases but not copies.
    patch->deleteChannelInteractively(bass, false);
    EXPECT_FALSE(isEnabled("pasteAsAlias")) << "one of them is gone";
    EXPECT_TRUE(isEnabled("paste"));
    OpenConcert anotherConcert;
    const auto copied = CopiedChannels::in(QGuiApplication::clipboard()->mimeData());
    ASSERT_TRUE(copied);
    // Originals belong to their concert, so aliases cannot be pasted into another one. Copies can.
    EXPECT_FALSE(copied->canPaste(*anotherConcert.patch, true));
    EXPECT_TRUE(copied->canPaste(*anotherConcert.patch, false));
}

TEST_F(ChannelCommands, cutAndDuplicateAreStepsOfTheirOwnName)
{
    const auto piano = addNamed("Piano", patch);
    addNamed("Bass", patch);
    // The history must be empty here, since the two undos at the end are to prove that the
    // commands made two steps and no more.
    undo.removeAllActions();
    selectStrips({piano});
    pane.duplicate();
    settle();
    EXPECT_EQ(names(), QStringList({"Piano", "Piano", "Bass"}));
    EXPECT_EQ(undo.undoActionName(), "Duplicate Channels");
    EXPECT_EQ(CopiedChannels::in(QGuiApplication::clipboard()->mimeData()).has_value(), false)
        << "the clipboard belongs to the user";
    pane.cut();
    settle();
    EXPECT_EQ(names(), QStringList({"Piano", "Bass"}));
    EXPECT_EQ(undo.undoActionName(), "Cut Channels");
    undo.undo();
    undo.undo();
    EXPECT_FALSE(undo.canUndo());
    EXPECT_EQ(names(), QStringList({"Piano", "Bass"}));
}

TEST_F(ChannelCommands, aStripThatMovesToTheConcertLeavesTheButtonsThereTheirTask)
{
    // Both settings silence questions: one about adding strips to the concert, the other about
    // deleting mappings along with a strip.
    setSetting("dontWarnAgain_CreateChannelStrip", true);
    setSetting("dontWarnAgain_deleteChannelMappings", true);
    const auto concert = document.concert();
    // Lets a control move the volume of a channel. The list replaces what the control did in this
    // node before.
    const auto map = [](const std::shared_ptr<WsAbstractNode>& node, const char* control, const Channel& channel) {
        node->setParameterMappingsForPluginIdentity(
            {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, kPnVolume)}, control);
    };
    // Writes the mappings of both controls as one text, such as "Tap: Song, Free: Song", so that a
    // failed comparison shows the whole state at once.
    const auto mapped = [](const std::shared_ptr<WsAbstractNode>& node) {
        QStringList found;
        for (const char* control : {"Tap", "Free"})
            for (const auto& mapping : node->parameterMappingsForPluginIdentity(control))
                found.append(control + (": " + mapping->parameterMapping()->targetName()));
        return found.join(", ").toStdString();
    };
    const auto song = addNamed("Song", patch);
    map(concert, "Tap", addNamed("Click", concert));
    // The concert uses the control too. With the override the patch has its own mapping for it,
    // and the two do not mix.
    patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, "Tap");
    map(patch, "Tap", song);
    map(patch, "Free", song);
    show(patch);
    // Cutting has to come before show(), because it takes the selected strip of the node that is
    // shown. The last strip of the patch is Song, its only one.
    const auto move = [&](const std::shared_ptr<WsAbstractNode>& node) {
        selectStrips({patch->channels().last()});
        pane.cut();
        show(node);
        pane.paste();
        settle();
    };
    // First a move within the patch, where both mappings have to survive the cut.
    move(patch);
    EXPECT_EQ(mapped(patch), "Tap: Song, Free: Song");
    // In the concert Tap already serves Click and must stay so. Free has no task there, so its
    // mapping comes along with Song.
    move(concert);
    EXPECT_EQ(mapped(concert), "Tap: Click, Free: Song");
}

TEST_F(ChannelCommands, aCopiedStripBringsTheLabelsOfItsControls)
{
    setSetting("dontWarnAgain_CreateChannelStrip", true);
    const auto concert = document.concert();
    const auto choir = addNamed("Choir", concert), piano = addNamed("Piano", concert);
    // Gives a control its mappings and a custom label. The mappings keep the order of the
    // channels, which matters for the label: it is taken to describe the first one.
    const auto map = [&](const char* control, const WsChannels& channels) {
        QList<std::shared_ptr<WsMapping>> mappings;
        for (const auto& channel : channels)
            mappings.append(WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, kPnVolume));
        concert->setParameterMappingsForPluginIdentity(mappings, control);
        const auto settings = concert->engineNode()->dictForIdentity(control);
        settings->setObjectForKey(QString("Label of ") + control, "customLabel");
        settings->setContainsForKey(true, "customLabel");
    };
    map("Fader", {choir});
    map("Both", {piano, choir});
    const auto label = [&](const char* control) {
        return patch->engineNode()->dictForIdentity(control)->effectiveObjectForKey("customLabel").toString();
    };
    show(concert);
    selectStrips({choir});
    pane.copy();
    show(patch);
    pane.pasteAsAlias();
    settle();
    // Without an override the patch inherits the label, so this says nothing yet about what was
    // copied. The overrides below make the patch's own dictionary answer.
    EXPECT_EQ(label("Fader"), "Label of Fader") << "the concert's";
    for (const char* control : {"Fader", "Both"})
        patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, control);
    EXPECT_EQ(label("Fader"), "Label of Fader") << "the patch's own, as for a level of its own";
    // Both moves the piano first and the choir second. Only the choir was copied, so a label that
    // was written for the piano would be wrong here.
    EXPECT_EQ(label("Both"), "") << "it names the piano first";
    undo.undo();
    const auto settings = patch->engineNode()->dictForIdentity("Fader");
    // Undo must take away the entry itself, not just empty its text, as an entry would hide what
    // is inherited.
    EXPECT_TRUE(settings->saysNothing()) << "or the next strip on this fader would have the label";
    undo.redo();
    EXPECT_EQ(label("Fader"), "Label of Fader");
}

TEST_F(ChannelCommands, importedAudioFilesBecomeStripsOrTellWhatIsWrong)
{
    const TemporaryFolder folder;
    const auto at = [&](const char* name) { return QString::fromStdString(folder.path() / name); };
    // Each file is one case: AAC at 48 kHz, lossless in the same container, A-law, 64-bit float, a
    // text that is called .wav, a file without samples, and two whose ending does not fit their
    // contents. The named pipe would block a reader until somebody writes to it.
    outputOf("cd " + folder.path().string()
        + " && ffmpeg -v error -f lavfi -i sine=d=1 -ac 2 -b:a 128k -ar 48000 song.m4a -c:a alac lossless.m4a "
          "-c:a pcm_alaw phone.wav -c:a pcm_f64le long.wav; echo no > a.wav; sox -n -r 8000 empty.wav trim 0 0; cp "
          "song.m4a song.mp3; mkfifo pipe.wav; ffmpeg -v error -i song.m4a -f mp3 -id3v2_version 0 mail.m4a");
    const EnvironmentVariable home {"HOME", folder.path()};
    const AlertAnswer answer("OK");
    const Details details;
    // One good file out of three is enough for true. The other two are gathered in a single alert,
    // one line for each.
    EXPECT_TRUE(pane.importAudioFilePathsAtIndexInNode({at("song.m4a"), at("lossless.m4a"), at("a.wav")}, 0, patch));
    EXPECT_EQ(answer.messages(), QStringList("Some audio files could not be imported."));
    ASSERT_EQ(names(), QStringList("song"));
    EXPECT_EQ(patch->effectiveKeyboardLayersForIndex(0), WsKeyboardLayers()) << "no key plays it";
    const auto song = patch->channels().first();
    // A strip with a song has no keyboard layer that counts. As soon as another plug-in takes the
    // player's slot, the keys must reach it.
    EXPECT_TRUE(song->setCurrentPlugInForSlot(song->sortedPlugInsFromSlot(0).first(), 0));
    EXPECT_EQ(patch->effectiveKeyboardLayersForIndex(0).size(), 1) << "but an instrument in its place";
    EXPECT_EQ(details.text,
        "lossless.m4a: " + audioFileProblem(at("lossless.m4a")) + "\na.wav: " + audioFileProblem(at("a.wav")));
    // The alert has one line for each file, so a line break in a name would look like a message of
    // its own. It must be shown as a space.
    EXPECT_FALSE(pane.importAudioFilePathsAtIndexInNode({at("Song\nYour disk is full.wav")}, 0, patch));
    EXPECT_TRUE(details.text.contains("Song Your disk is full.wav: ")) << details.text.toStdString();
    EXPECT_TRUE(audioFileProblem(at("lossless.m4a")).contains("compressed"));
    // The same file has no such problem for the ordinary player, which imported it above. What a
    // file must fulfil depends on who plays it.
    EXPECT_TRUE(audioFileProblem(at("song.m4a"), AudioFilePlayer::Sampler).contains("44.1 kHz"));
    for (const auto* name : {"a.wav", "pipe.wav"})
        EXPECT_TRUE(audioFileProblem(at(name)).contains("damaged")) << name;
    EXPECT_TRUE(audioFileProblem(at("song.mp3")).contains("\".m4a\""));
    EXPECT_TRUE(audioFileProblem(at("mail.m4a")).contains("\".mp3\""));
    for (const auto* name : {"phone.wav", "long.wav"})
        EXPECT_TRUE(audioFileProblem(at(name)).contains("Convert it")) << name;
    EXPECT_TRUE(audioFileProblem(at("empty.wav")).contains("no sound"));
    // One is stereo and the other mono, so no channel is left over and there is nothing to tell.
    EXPECT_EQ(unheardChannels({at("song.m4a"), at("long.wav")}), "");
    const std::vector<kxfiles::Volume> disks {
        {.name = "System", .root = "/"}, {.name = "Stick", .root = folder.path() / "Stick"}};
    // The text of this path begins with the root of the disk, but "Stick 2" is a different folder.
    // Comparing plain strings would name the wrong disk.
    EXPECT_EQ(neededDisks({at("song.m4a"), at("Stick 2/song.m4a")}, disks), "");
    // Files on the system disk are not mentioned. Only the one that lies below the root of Stick
    // needs a disk that can be unplugged.
    EXPECT_TRUE(neededDisks({at("song.m4a"), at("Stick/First Dance.mp3")}, disks)
                    .startsWith("Corvina plays \"First Dance.mp3\" from the disk \"Stick\"."));
    EXPECT_EQ(filesInTemporaryFolders({at("song.m4a")}), "");
    for (const auto& place : {QDir::tempPath(), QStringLiteral("/run/user/1000/gvfs/mtp:host=Phone/Music")})
        EXPECT_TRUE(filesInTemporaryFolders({at("song.m4a"), place + "/First Dance.mp3"})
                        .startsWith("Corvina plays \"First Dance.mp3\" from a folder that is emptied later."));
    EXPECT_TRUE(audioFileProblem(at("gone.wav")).contains("read"));
}

TEST_F(ChannelCommands, importedAndDroppedSongsStandInTheOrderOfTheirNumbers)
{
    const TemporaryFolder folder;
    const auto path = folder.path().string();
    // Sorted as plain text these names would be 1, 10, 2. The imported strips must stand as 1, 2,
    // 10.
    outputOf("cd " + path + " && for i in 1 2 10; do sox -n \"$i Song.wav\" synth 0.1 sine 440; done");
    const auto files = "\"" + path + "/1 Song.wav\" \"" + path + "/2 Song.wav\" \"" + path + "/10 Song.wav\"";
    // The dialog is used in two ways: with a folder, whose files are then searched for, and with a
    // list of files in quotation marks.
    for (const auto& chosen : {path, files}) {
        // The dialog blocks in its own event loop, so what the user does has to be scheduled
        // before the command is called.
        QTimer::singleShot(0, [&] {
            auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(chosen));
            // QFileDialog declares accept() as protected. It is public in QDialog and virtual, so
            // the call through the base still runs the one of the file dialog.
            static_cast<QDialog*>(dialog)->accept();
        });
        pane.importAudioFiles(nullptr);
        EXPECT_EQ(names(), QStringList({"1 Song", "2 Song", "10 Song"})) << chosen;
        // Takes the three strips back, so that the second round is compared with an empty patch as
        // well.
        undo.undo();
        settle();
    }
    QMimeData songs;
    songs.setUrls({QUrl::fromLocalFile(QString::fromStdString(path + "/1 Song.wav")),
        QUrl::fromLocalFile(QString::fromStdString(path + "/2 Song.wav"))});
    QDragEnterEvent enter({300, 100}, Qt::CopyAction, &songs, Qt::LeftButton, {});
    QDropEvent drop(enter.position(), Qt::CopyAction, &songs, Qt::LeftButton, {});
    QApplication::sendEvent(pane.view(), &enter);
    QApplication::sendEvent(pane.view(), &drop);
    // The import goes on after the drop event has returned, so the test waits for the names
    // instead of reading them at once.
    EXPECT_TRUE(eventually([&] { return names() == QStringList({"1 Song", "2 Song"}); }));
}

// As one with a million others, or on a network disk whose server hangs.
TEST_F(ChannelCommands, aFolderThatTakesLongToSearchDoesNotFreezeTheWindow)
{
    const TemporaryFolder folder;
    const HangingServer server(folder);
    // Mounting a disk needs rights and tools that not every machine has. The test is then skipped
    // rather than failed.
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    QTimer::singleShot(0, [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(server.path));
        static_cast<QDialog*>(dialog)->accept();
        // The server hangs only after the dialog has accepted the path, because the dialog looks
        // at the disk itself. The search that follows is what must not block.
        server.hangUnnoticed();
    });
    // The notice about waiting offers a way out. If the window were frozen, this answer could not
    // be given and the test would not come back.
    const AlertAnswer answer("Cancel");
    pane.importAudioFiles(nullptr);
    EXPECT_EQ(answer.messages(), QStringList("Waiting for the disk of \"disk\"."));
    // Lets the disk answer again before the server and the temporary folder are destroyed at the
    // end of the scope.
    server.answer();
}

TEST_F(ChannelCommands, aSettingThatIsSavedOnADiskThatHangsDoesNotFreezeTheWindow)
{
    const TemporaryFolder folder;
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    const auto piano = addNamed("Piano", patch);
    QTimer::singleShot(0, [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(server.path) + "/Piano.cst");
        static_cast<QDialog*>(dialog)->accept();
        // As for the folder, the dialog must be done with the disk before it hangs. Here it is the
        // writing of the file that has to wait.
        server.hangUnnoticed();
    });
    const AlertAnswer answer("Cancel");
    channelStripSaveAction(*piano);
    EXPECT_EQ(answer.messages(), QStringList("Waiting for the disk of \"Piano.cst\"."));
    server.answer();
}

TEST_F(ChannelCommands, aSettingIsSavedElsewhereWhileTheDiskOfTheLibraryHangs)
{
    const TemporaryFolder folder;
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    // The data folder leads to the disk that hangs, so whatever looks for the library there gets
    // no answer.
    const EnvironmentVariable dataHome("XDG_DATA_HOME", server.folderWithLink("Pelion"));
    const auto piano = addNamed("Piano", patch);
    const auto path = folder.path() / "Piano.cst";
    // Unlike in the tests before, the disk hangs before the dialog opens. Neither opening it nor
    // saving to a folder elsewhere may depend on the library.
    server.hang();
    QTimer::singleShot(0, [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(path));
        static_cast<QDialog*>(dialog)->accept();
    });
    channelStripSaveAction(*piano);
    // The file must be there when the call returns. No alert is expected on the way, so none is
    // prepared.
    EXPECT_TRUE(std::filesystem::exists(path));
    server.answer();
}

TEST_F(ChannelCommands, theNextSongIsNotLookedForOnADiskThatWasUnplugged)
{
    const TemporaryFolder folder;
    // The contents do not matter, only the folder does: remembering works with the path.
    const QFileInfo song(QString::fromStdString(folder.write("Stick/song.wav", "la")));
    rememberFolderOfSound(song.filePath());
    EXPECT_EQ(lastSoundFolder(), song.path());
    // Removing the folder is like pulling out the stick. The remembered path is then dropped in
    // favour of an empty one, so that a dialog does not start in a folder that is gone.
    song.dir().removeRecursively();
    EXPECT_EQ(lastSoundFolder(), "");
}

TEST_F(ChannelCommands, anAudioFileThatCannotBeImportedLeavesTheSelectionAndTheConcertUnchanged)
{
    const TemporaryFolder folder;
    folder.write("noise.wav", "no sound");
    const auto piano = addNamed("Piano", patch);
    selectStrips({piano});
    // The strip above is a change as well, so the count is cleared before the import that fails.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    const AlertAnswer answer("OK");
    EXPECT_FALSE(
        pane.importAudioFilePathsAtIndexInNode({QString::fromStdString(folder.path() / "noise.wav")}, 0, patch));
    settle();
    // An import selects what it has made. As it has made nothing, the earlier selection must
    // stand.
    EXPECT_EQ(pane.selectedChannels(), WsChannels {piano});
    EXPECT_FALSE(document.isDocumentEdited());
}

TEST_F(ChannelCommands, eachReasonIsToldWhenManyAudioFilesCannotBeImported)
{
    const TemporaryFolder folder;
    QStringList paths;
    // Forty files share one reason, and the missing file has another. A list of all forty would
    // push the other reason out of sight.
    for (int i = 0; i < 40; ++i) {
        const auto name = "noise " + std::to_string(i) + ".wav";
        folder.write(name, "no sound");
        paths.append(QString::fromStdString(folder.path() / name));
    }
    paths.append(QString::fromStdString(folder.path() / "gone.wav"));
    const DetailsOfAccepted details;
    EXPECT_FALSE(pane.importAudioFilePathsAtIndexInNode(paths, 0, patch));
    // The first five, 0 to 4, are named with the reason. The remaining 40 - 5 = 35 are only
    // counted, and the missing file has its own line.
    EXPECT_TRUE(details.text.contains("noise 4.wav: " + audioFileProblem(paths.first())));
    EXPECT_TRUE(details.text.contains("(35): " + audioFileProblem(paths.first())));
    EXPECT_TRUE(details.text.contains("gone.wav: " + audioFileProblem(paths.last())));
}

TEST_F(ChannelCommands, anotherBackingTrackNamesItsStripUnlessTheUserHas)
{
    const TemporaryFolder folder;
    outputOf("cd " + folder.path().string() + " && for i in Waltz Ballad Tango; do sox -n $i.wav synth 1 sine; done");
    const auto at = [&](const char* name) { return QString::fromStdString(folder.path() / name); };
    ASSERT_TRUE(pane.importAudioFilePathsAtIndexInNode({at("Waltz.wav")}, 0, patch));
    EXPECT_EQ(undo.undoActionName(), "Import “Waltz”");
    const auto song = patch->channels().first();
    // Loads another file and returns the name that the strip has then. Without the settle() in
    // front, an undo would take back the loading and the step before it together.
    const auto nameWith = [&](const char* file) {
        settle();  // a step of its own
        EXPECT_TRUE(song->loadAudioFileAtPath(at(file)));
        return song->name();
    };
    EXPECT_EQ(nameWith("Ballad.wav"), "Ballad");
    // The name belongs to the same step as the file, so one undo restores both.
    undo.undo();
    EXPECT_EQ(song->name(), "Waltz");
    // A name that the user gives counts as custom and must survive the next file.
    song->setName("Opener");
    EXPECT_EQ(nameWith("Ballad.wav"), "Opener");
    // Marks the name as one that is not the user's. From then on it follows the file again.
    song->setNameIsCustom("Ballad", false);
    EXPECT_EQ(nameWith("Tango.wav"), "Tango");
}

TEST_F(ChannelCommands, aSurroundFileIsImportedWithANoticeOfWhatDoesNotPlay)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "film.wav");
    // Turns a tone into six channels, more than a stereo strip can play.
    outputOf("ffmpeg -v error -f lavfi -i sine=d=1 -af aformat=channel_layouts=5.1 " + path.toStdString());
    const EnvironmentVariable home {"HOME", folder.path()};
    const AlertAnswer answer("OK");
    const Details details;
    // The file is imported all the same, so the result is true. The alert is a notice and not a
    // refusal.
    EXPECT_TRUE(pane.importAudioFilePathsAtIndexInNode({path}, 0, patch));
    settle();
    EXPECT_EQ(names(), QStringList("film"));
    EXPECT_EQ(answer.messages(), QStringList("Some channels do not play."));
    EXPECT_TRUE(details.text.contains("\"film.wav\"")) << details.text.toStdString();
}

TEST_F(ChannelCommands, damagedChannelsOnTheClipboardLeaveTheConcertAsItWas)
{
    const auto piano = addNamed("Piano", patch);
    selectStrips({piano});
    pane.copy();
    const auto* copied = QGuiApplication::clipboard()->mimeData();
    auto damaged = std::make_unique<QMimeData>();
    // Only the data of the channels is cut short by 200 bytes. The other formats stay whole, so
    // the clipboard still looks like copied strips and the damage is found on reading.
    for (const auto& format : copied->formats())
        damaged->setData(format, format == "Mixer Channels Pboard Type" ? copied->data(format).chopped(200) : copied->data(format));
    // The clipboard replaces and deletes its former data here, to which the pointer above leads.
    // So the formats have to be copied before this line.
    QGuiApplication::clipboard()->setMimeData(damaged.release());
    const AlertAnswer answer("OK");
    EXPECT_FALSE(pane.pasteChannelsAsAliases(false));
    EXPECT_EQ(answer.messages(), QStringList("Can't create Channel"));
    // One strip is the piano itself. Nothing half read may be left beside it.
    EXPECT_EQ(patch->countOfChannels(), 1);
}

TEST_F(ChannelCommands, restWhileSeveralPatchesAreSelected)
{
    addNamed("Piano", patch);
    selectStrips(patch->channels());
    // Shows that the commands are possible with one patch, so that the refusals below can only
    // come from the selection of several.
    EXPECT_TRUE(isEnabled("cut") && isEnabled("addAuxChannelStrip"));
    document.setPatchlistHasMultipleSelection(true);
    document.setCurrentNode(patch);
    settle();
    for (const auto* command : {"cut", "delete_", "addAuxChannelStrip", "openNewChannelPanel", "importAudioFiles"})
        EXPECT_FALSE(isEnabled(command)) << command;
}

// ---- Deleting ----

TEST_F(ChannelCommands, outputsThatNothingLeadsToAreDeletedTogether)
{
    const auto concert = document.concert();
    const auto voice = add(WsChannelType::Audio, patch);
    // Clears away what the fixture itself has left unused, so that the list below holds just the
    // channels that must survive.
    pane.deleteUnusedChannels();
    const auto used = concert->channels();
    EXPECT_FALSE(isEnabled("deleteUnusedChannels"));
    // Each output that is chosen gets its channel in the concert. The voice ends at 0, so the
    // channels of 2 and 4 remain without a source: two more than before.
    for (const int output : {2, 4, 0})
        ASSERT_TRUE(voice->setOutputIndexIsBus(output, false));
    settle();
    const auto all = concert->channels();
    EXPECT_EQ(all.size(), used.size() + 2);
    EXPECT_TRUE(isEnabled("deleteUnusedChannels"));
    undo.removeAllActions();
    pane.deleteUnusedChannels();
    settle();
    EXPECT_EQ(concert->channels(), used);
    undo.undo();
    // One undo brings both back in their old order, and nothing is left to undo. The deletion was
    // therefore a single step.
    EXPECT_EQ(concert->channels(), all);
    EXPECT_FALSE(undo.canUndo());

    // The fixture does not clear this setting, as it has neither of the two prefixes. The guard
    // removes it even when an assertion leaves the test early.
    const auto reset = qScopeGuard([] { UserSettings::standard().remove("metronomeOutputIndex"); });
    UserSettings::standard().setValue(4, "metronomeOutputIndex");
    pane.deleteUnusedChannels();
    // With the metronome on output 4 only the channel of output 2 is unused, so one of the two
    // extra channels stays.
    EXPECT_EQ(concert->countOfChannels(), used.size() + 1) << "the click would lose its level";
}

TEST_F(ChannelCommands, yesToAllAnswersOneKindOfQuestion)
{
    const auto organ = addPatch("Organ");
    // Each of the three has an alias in the other patch, so each would raise the same question
    // about deleting it there, too.
    for (const auto* name : {"a", "b", "c"})
        organ->addChannelInteractively(WsChannelAlias::aliasOfChannel(addNamed(name, patch)), false);
    // A copy of the list, as the patch's own one shrinks while the channels are deleted.
    const auto channels = patch->channels();
    const AlertAnswer answer("Yes to All");
    EXPECT_TRUE(pane.deleteChannels(channels));
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(patch->countOfChannels() + organ->countOfChannels(), 0);
}

TEST_F(ChannelCommands, deleteWhatWasSelectedWhenAPedalChangesThePatchMeanwhile)
{
    const auto piano = addNamed("Piano", patch);
    // Without this alias nothing would be asked, and there would be no open question during which
    // the patch can change.
    addPatch("Organ")->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    const auto strings = addPatch("Strings");
    addNamed("Strings", strings);
    const AlertAnswer answer("Yes");
    // Runs while the alert waits. The command must delete the strips it was given and not look at
    // the selection again after the answer.
    QTimer::singleShot(0, &pane, [&] { show(strings); });
    EXPECT_TRUE(pane.deleteChannels({piano}));
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(patch->countOfChannels(), 0);
    EXPECT_EQ(strings->countOfChannels(), 1);
}

// ---- Plug-ins that are dragged ----

class DraggedPlugIns : public ChannelCommands {
protected:
    // Drags from the second strip's slot to a place in a strip's slot, as a part of its height.
    bool drag(int from, size_t strip, const QString& to, double height, Qt::KeyboardModifiers keys = {})
    {
        // The parameter hides the method of the same name, hence this->. The source is the second
        // strip in each drag, the one with index 1.
        PlugInDragData data(this->strip(1), from);
        const auto frame = part(to, strip)->frame();
        // The height decides what a drop means: 0.5 is the middle of the slot and drops onto it,
        // 0.1 is near its upper edge and drops in front of it.
        const QPointF point = this->strip(strip).mapTo(
            pane.view(), QPointF(frame.center().x(), frame.top() + frame.height() * height));
        QDragEnterEvent enter(point.toPoint(), Qt::CopyAction | Qt::MoveAction, &data, Qt::LeftButton, keys);
        QApplication::sendEvent(pane.view(), &enter);
        QDragMoveEvent move(point.toPoint(), Qt::CopyAction | Qt::MoveAction, &data, Qt::LeftButton, keys);
        QApplication::sendEvent(pane.view(), &move);
        settle();
        // Read while the drag is still over the target, since a drop changes the slot itself. A
        // move shows its source as empty, a copy does not.
        sourceLooksEmpty = shown("Insert " + QString::number(from + 1), 1).isEmpty();
        EXPECT_TRUE(isUpToDate(pane)) << "with a guide";
        // Qt sends no drop after a move that was refused, so the helper stops here as well.
        if (!move.isAccepted())
            return false;
        QDropEvent drop(point, Qt::CopyAction | Qt::MoveAction, &data, Qt::LeftButton, keys);
        QApplication::sendEvent(pane.view(), &drop);
        settle();
        EXPECT_TRUE(isUpToDate(pane));
        return drop.isAccepted();
    }
    // Slots in the used range can be empty, so the occupied ones are counted instead of taking the
    // size of the range.
    static int countOf(const Channel& channel)
    {
        int count = 0;
        for (int slot = 0; slot < channel->numUsedPlugInSlots(); ++slot)
            count += channel->currentPlugInForSlot(slot) != nullptr;
        return count;
    }

    // Members are initialized in the order of their declaration, so the first one is strip 0 and
    // the second is strip 1, from which drag() takes its plug-in.
    const Channel first = add(WsChannelType::Audio, patch), second = add(WsChannelType::Audio, patch);
    bool sourceLooksEmpty = false;
};

TEST_F(DraggedPlugIns, moveOrAreCopiedByTheKeyThatIsHeldAtTheEnd)
{
    const auto gainer = addGainer(second, 0);
    settle();
    // With Control held the plug-in is copied: the source keeps the same object, and the first
    // strip gets another.
    EXPECT_TRUE(drag(0, 0, "Insert 1", 0.5, Qt::ControlModifier));
    EXPECT_FALSE(sourceLooksEmpty);
    EXPECT_EQ(countOf(first), 1);
    EXPECT_EQ(second->currentPlugInForSlot(0), gainer);

    EXPECT_TRUE(drag(0, 0, "Insert 1", 0.1)) << "before the copy";
    EXPECT_TRUE(sourceLooksEmpty);
    EXPECT_EQ(countOf(first), 2);
    // A move hands over the very same plug-in with its settings. It stands in front of the copy,
    // which now has the second slot.
    EXPECT_EQ(first->currentPlugInForSlot(0), gainer);
    EXPECT_EQ(countOf(second), 0);
    undo.undo();
    EXPECT_EQ(second->currentPlugInForSlot(0), gainer);
}

TEST_F(DraggedPlugIns, goNowhereBesideThemselvesAndOntoInstruments)
{
    addGainer(second, 0);
    addGainer(second, 1);
    settle();
    EXPECT_FALSE(drag(0, 1, "Insert 1", 0.5));
    // The upper edge of the second slot is the place directly behind the first. The plug-in is
    // there already, so nothing would change and the drop is refused.
    EXPECT_FALSE(drag(0, 1, "Insert 2", 0.1));
    EXPECT_FALSE(sourceLooksEmpty);
    // The place in front of the third slot lies behind the second plug-in. This is a real move
    // within the strip, so the number stays 2.
    EXPECT_TRUE(drag(0, 1, "Insert 3", 0.1));
    EXPECT_EQ(countOf(second), 2);

    // An instrument only takes the place of another one.
    const auto piano = addSampler(addPatch("Keys")), organ = addSampler(piano->parent());
    // Once this patch is shown, strip 0 is the piano and strip 1 the organ. The drag therefore
    // brings the organ's sampler to the piano's slot.
    show(piano->parent());
    const auto sampler = organ->currentPlugInForSlot(0);
    EXPECT_TRUE(drag(0, 0, "Insert 1", 0.5));
    EXPECT_EQ(piano->currentPlugInForSlot(0), sampler);
}

TEST_F(DraggedPlugIns, replaceNoneThatIsHidden)
{
    const auto gainer = addGainer(first, 0);
    addGainer(second, 0);
    // Shows every part of the strips but the inserts. A drop in the middle would replace a plug-in
    // that the user cannot see, so the dragged one must be added behind it.
    setSetting("channelStripVisibleMask_1", int(ChannelStripVisible::All & ~ChannelStripVisible::Inserts));
    settle();
    EXPECT_TRUE(drag(0, 0, "Insert 1", 0.5));
    EXPECT_EQ(countOf(first), 2);
    EXPECT_EQ(first->currentPlugInForSlot(0), gainer);
}

TEST_F(DraggedPlugIns, goNowhereWhenThePatchChanges)
{
    addGainer(second, 0);
    const auto next = addPatch("Next");
    const PlugInDragData data(strip(1), 0);
    // Two loops are nested as in a real drag, which runs a loop of its own inside that of the
    // program. When Qt carries out a deferred deletion depends on this depth, so a flat test would
    // not show the same thing.
    QEventLoop program;
    QTimer::singleShot(0, &program, [&] {
        QEventLoop drag;
        QTimer::singleShot(0, &drag, [&] {
            show(next);
            // The strip is gone with its patch while the drag goes on. The data must answer null
            // then, not a pointer to a destroyed view.
            EXPECT_FALSE(data.strip());
            drag.quit();
        });
        drag.exec();
        program.quit();
    });
    program.exec();
}

// ---- On stage ----

TEST_F(ChannelCommands, feedbackSilencesTheInputAndAsksOnce)
{
    const auto voice = add(WsChannelType::Audio, patch), guitar = add(WsChannelType::Audio, patch);
    int input = 0;
    for (const auto& channel : {voice, guitar}) {
        channel->setNumChannels(2);
        // The strips get separate inputs, 0 and 1, so the feedback of one must not silence the
        // other.
        channel->setInputIndexIsBus(input++, false);
        channel->setFeedbackProtectionEnabled(true);
    }
    settle();
    // Marks the channel and then posts the notification by hand, as no real howl is there to cause
    // it. The box that opens does not block, so the helper returns while the question is still
    // open.
    const auto feedBack = [&](const Channel& channel) {
        channel->debugSimulateFeedback();
        NotificationCenter::defaultCenter().post(WsDocument::audioDidFeedBackNotification, &document);
    };
    const auto boxes = [&] { return pane.window()->findChildren<QMessageBox*>(); };
    feedBack(voice);
    // The input is silenced before anybody answers, because waiting for the user would let the
    // howl go on.
    ASSERT_TRUE(voice->isBypassingInput());
    EXPECT_FALSE(guitar->isBypassingInput());
    feedBack(guitar);
    ASSERT_EQ(boxes().size(), 1) << "the second one joins the open question";
    EXPECT_TRUE(boxes()[0]->informativeText().contains(guitar->name()));
    // The button is looked up by its text, since the box has several and this is not assumed to be
    // the default.
    for (auto* button : boxes()[0]->buttons())
        if (button->text() == "Turn Off Protection")
            button->click();
    settle();
    for (const auto& channel : {voice, guitar}) {
        EXPECT_FALSE(channel->isBypassingInput() || channel->isFeedbackDetected());
        EXPECT_FALSE(channel->isFeedbackProtectionEnabled() || channel->isMuted());
    }

    voice->setFeedbackProtectionEnabled(true);
    // A muted strip is not heard, so it raises no question. Its marks must be cleared
    // nevertheless, or it would stay without input after it is unmuted.
    voice->setMuted(true);
    feedBack(voice);
    EXPECT_TRUE(boxes().isEmpty()) << "nobody hears it";
    EXPECT_FALSE(voice->isBypassingInput() || voice->isFeedbackDetected());
}

// Strips on one input have the mark of its feedback in common.
TEST_F(ChannelCommands, feedbackSilencesAnOpenStripWhateverElseHearsItsInputs)
{
    enum State { Open, Muted, Faded };
    const WsChannels strips {
        add(WsChannelType::Audio, patch), add(WsChannelType::Audio, patch), add(WsChannelType::Audio, patch)};
    // One input for all three strips: feedback that is simulated on one of them is then marked on
    // the others, too.
    for (const auto& strip : strips)
        strip->setInputIndexIsBus(0, false);
    settle();
    std::array states {Faded, Muted, Open};
    // The loop below visits the orders from the smallest to the largest, so it has to begin with
    // the sorted one. Three states give 3 * 2 * 1 = 6 rounds.
    std::sort(states.begin(), states.end());
    do {
        SCOPED_TRACE(testing::PrintToString(states));
        for (int i = 0; i < strips.size(); ++i) {
            // Sets up each strip anew in every round, as the round before has left other states
            // behind. Faded means volume 0 without a mute.
            strips[i]->setFeedbackProtectionEnabled(true);
            strips[i]->setMuted(states[i] == Muted);
            strips[i]->setLongVolume(states[i] == Faded ? 0 : kPnVolumeUnity);
        }
        // The feedback is reported on the first strip, whatever its state. One of the three is
        // open in each order, so the question has to come even if the first is muted or faded.
        strips[0]->debugSimulateFeedback();
        NotificationCenter::defaultCenter().post(WsDocument::audioDidFeedBackNotification, &document);
        const auto box = pane.window()->findChild<QMessageBox*>();
        ASSERT_TRUE(box);
        for (int i = 0; i < strips.size(); ++i)
            EXPECT_TRUE(strips[i]->isBypassingInput()) << i;
        for (auto* button : box->buttons())
            if (button->text() == "Continue")
                button->click();
        settle();
        // The marks must be gone here. A strip that stayed silenced would also spoil the next
        // round.
        for (const auto& strip : strips)
            EXPECT_FALSE(strip->isBypassingInput() || strip->isFeedbackDetected());
    } while (std::next_permutation(states.begin(), states.end()));
}

// The howl is also heard through Pre sends, which feed monitors and recorders. So "Mute Channels" mutes them, too.
TEST_F(ChannelCommands, aStripThatWasMutedForFeedbackComesBackWithItsSends)
{
    // One bit for each way out of the strip, so that a single number tells where the voice is
    // heard. Output and monitor alone, for example, are 1 + 2 = 3.
    enum { Output = 1, Monitor = 2, Recorder = 4, SwitchedOff = 8 };
    const auto heardFrom = [](const Channel& voice) {
        int heard = voice->isMuted() ? 0 : Output;
        // The shift turns the slot into its bit: slot 0 gives 2, the monitor, slot 1 gives 4, the
        // recorder, and slot 2 gives 8, the one that is switched off.
        for (int slot = 0; slot < 3; ++slot)
            heard |= voice->sendIsMutedForSlot(slot) ? 0 : Monitor << slot;
        return heard;
    };
    const auto voice = add(WsChannelType::Audio, patch);
    voice->setShouldCreateSignalFlowAuxes(true);
    voice->setInputIndexIsBus(0, false);
    voice->setFeedbackProtectionEnabled(true);
    for (int slot = 0; slot < 3; ++slot) {
        EXPECT_TRUE(voice->setSendOutputIndexForSlot(slot, slot) && voice->setSendVolumeForSlot(0.5F, slot));
        // Pre sends do not pass the mute of the strip. An ordinary mute leaves them sounding,
        // which is the difference that this test is about.
        EXPECT_TRUE(voice->setSendModeForSlot(SendMode::Pre, slot));
    }
    // The user has muted this send before any feedback. It must stay silent when the others come
    // back, so it is missing from the sum in "all", which is 7.
    voice->setSendMutedForSlot(true, 2);
    const auto mute = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(voice, BaseplateParameter::Mute);
    patch->setMappingAtIndexForPluginIdentity(mute, 0, "Button");
    settle();
    undo.removeAllActions();
    // Simulates the howl and presses the default button, which mutes the strip and its sends. Each
    // use begins with a strip that is heard and ends with 0.
    const auto muteForFeedback = [&] {
        voice->debugSimulateFeedback();
        NotificationCenter::defaultCenter().post(WsDocument::audioDidFeedBackNotification, &document);
        const auto* box = pane.window()->findChild<QMessageBox*>();
        ASSERT_TRUE(box);
        box->defaultButton()->click();
        settle();
        EXPECT_EQ(heardFrom(voice), 0);
    };
    const auto row = size_t(patch->indexOfChannel(voice));
    constexpr int all = Output | Monitor | Recorder;

    muteForFeedback();
    // Saved while the strip is muted for feedback. The last part of the test opens this state
    // again.
    const auto saved = save(document);
    click("Mute", {}, row);
    EXPECT_EQ(heardFrom(voice), all);
    EXPECT_EQ(undo.undoActionName(), "Change Mute");
    // The first undo takes back the click, so nothing is heard. The second takes back the muting
    // for feedback, so everything is. The redos below go the same way forward.
    for (const int heard : {0, all}) {
        undo.undo();
        EXPECT_EQ(heardFrom(voice), heard);
    }
    for (const int heard : {0, all}) {
        undo.redo();
        EXPECT_EQ(heardFrom(voice), heard);
    }
    // A mute by hand concerns the output alone and leaves 2 + 4 = 6. The sends must not follow it
    // just because they did so after the feedback.
    click("Mute", {}, row);
    EXPECT_EQ(heardFrom(voice), Monitor | Recorder) << "an ordinary mute";
    click("Mute", {}, row);

    muteForFeedback();
    // Changes the parameter in the engine and reports it afterwards, without setMuted(). The sends
    // have to come back by this way as well.
    PnStripSetParam(document.pelionDocument(), voice->instID(), -1, kPnMute, 0);
    voice->parameterDidChange(kPnMute);
    EXPECT_EQ(heardFrom(voice), all) << "unmuted by a button on the stage";
    EXPECT_EQ(patch->mappingForPluginIdentityAtIndex("Button", 0)->parameterMapping()->savedValue(), 0)
        << "it would be silent again when its patch comes back";

    muteForFeedback();
    // Switching the send on and off again makes its mute the user's own. Unmuting the strip must
    // then bring back the output and the recorder, 1 + 4 = 5, but not the monitor.
    for (const bool isMuted : {false, true})
        voice->setSendMutedForSlot(isMuted, 0);
    voice->setMuted(false);
    EXPECT_EQ(heardFrom(voice), Output | Recorder) << "the user has muted the monitor since";

    // The file must also hold which sends were muted for feedback. Otherwise the strip would open
    // with muted sends that unmuting does not bring back.
    WsDocument opened;
    open(saved, opened);
    const auto stored = opened.mixerModel()->channelForUUID(voice->UUID());
    ASSERT_TRUE(stored);
    EXPECT_EQ(heardFrom(stored), 0);
    stored->setMuted(false);
    EXPECT_EQ(heardFrom(stored), all);
}

}  // namespace
