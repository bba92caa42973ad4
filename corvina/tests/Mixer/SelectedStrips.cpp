// What is done to one of several selected strips is done to all of them.
#include <QAccessible>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/tests/Controllers/Notifications.h"
#include "corvina/tests/Mixer/ShownMixer.h"
#include "platform/testing/AlertAnswer.h"

namespace {

// Drives a shown mixer with three sampler strips through mouse, keys, menus and accessibility, and
// compares the channels behind the strips afterwards. The tests share the pane, the patch and the
// undo history of the base fixture. They usually select strips, act on one of them, call settle()
// so that the views catch up, and then read the models or what a screen reader would be told.
class SelectedStrips : public ShownMixer {
protected:
    static int placeOf(const Channel& channel) { return PnEvent_AutomationToVolume233(channel->longVolume()); }
    static void setPlace(const Channel& channel, int place)
    {
        channel->setLongVolume(PnEvent_Volume233ToAutomation(place));
    }

    // Members are initialized from left to right, so the samplers are added in this order; the
    // tests count on it when they take strip 0, 1 and 2 for them.
    const Channel first = addSampler(patch), second = addSampler(patch), third = addSampler(patch);
};

TEST_F(SelectedStrips, keepTheirDistancesInADragAndComeBackFromTheirEnds)
{
    first->setLongVolume(80 << 24);
    second->setLongVolume(64 << 24);
    third->setLongVolume(120 << 24);
    settle();
    // Clears the history, so that the undo below can only take back what this test does from here
    // on.
    undo.removeAllActions();
    selectStrips({first, second, third});
    Mouse mouse {strip()};
    const auto start = middleOf("Volume");
    mouse.press(start);
    mouse.move(start - QPoint(0, 30));
    // The distance the clicked strip really moved, from which the others are judged. The third
    // starts at 120 << 24, close to the top, and is stopped at the maximum instead of overflowing.
    const auto moved = first->longVolume() - (80 << 24);
    EXPECT_EQ(second->longVolume(), (64 << 24) + moved);
    EXPECT_EQ(third->longVolume(), kPnVolumeMax);
    // Back at the start, the third strip has to be at 120 << 24 again. That holds only if a drag
    // computes from the values at its beginning and not from the one that was cut off.
    mouse.move(start);
    mouse.release(start);
    settle();
    EXPECT_EQ(std::tuple(first->longVolume(), second->longVolume(), third->longVolume()),
        std::tuple(80 << 24, 64 << 24, 120 << 24));

    type("Volume", "0");
    EXPECT_EQ(third->longVolume(), kPnVolumeUnity) << "what is typed holds for all";
    // One undo has to take back the typed value on three strips, so they must share one undo
    // action.
    undo.undo();
    EXPECT_EQ(std::tuple(first->longVolume(), second->longVolume(), third->longVolume()),
        std::tuple(80 << 24, 64 << 24, 120 << 24));

    // With the clicked strip already at unity, typing "0" changes nothing there. The entry must
    // still reach the second strip, so an unchanged value may not end the edit early.
    first->setLongVolume(kPnVolumeUnity);
    settle();
    type("Volume", "0");
    EXPECT_EQ(second->longVolume(), kPnVolumeUnity) << "the clicked strip had this value already";
    second->setLongVolume(64 << 24);
    click("Volume", Qt::ShiftModifier);
    EXPECT_EQ(second->longVolume(), kPnVolumeUnity);
}

TEST_F(SelectedStrips, haveTheFocusForScreenReaders)
{
    // Asks each strip for its accessible state, because the keyboard focus itself is set on the
    // view, which passes it on to the selected strip for screen readers.
    const auto focused = [&] {
        QList<size_t> indexes;
        for (size_t index = 0; index < 3; ++index) {
            if (QAccessible::queryAccessibleInterface(&strip(index))->state().focused)
                indexes.append(index);
        }
        return indexes;
    };
    selectStrips({first});
    pane.view()->setFocus();
    EXPECT_EQ(focused(), QList<size_t> {0});
    QTest::keyClick(pane.view(), Qt::Key_Right);
    EXPECT_EQ(focused(), QList<size_t> {1});
    pane.view()->clearFocus();
    EXPECT_EQ(focused(), QList<size_t>());
}

TEST_F(SelectedStrips, areCountedForScreenReaders)
{
    // Without an active accessibility bridge there may be nothing to record, so the test is
    // skipped and not failed.
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    pane.view()->setFocus();
    // Made after the focus is set, so that only the selection that follows is recorded. The three
    // strips must give one text, not one each.
    const Notifications notifications;
    pane.view()->selectAll();
    EXPECT_EQ(notifications.texts, QStringList("3 channel strips selected"));
}

TEST_F(SelectedStrips, theMixerTellsScreenReadersHowToAddOneWhenAllAreDeletedAndUndoSelectsOne)
{
    auto& mixer = *pane.view();
    mixer.setFocus();
    const auto* shown = QAccessible::queryAccessibleInterface(&mixer);
    // The description is empty as long as there are strips. It is read through the same interface
    // again after the deletion, when it has to hold the hint.
    EXPECT_EQ(shown->text(QAccessible::Description), "");
    patch->deleteChannelsInteractively({first, second, third}, true);
    settle();
    EXPECT_TRUE(shown->text(QAccessible::Description).startsWith("Choose a sound"));
    undo.undo();
    EXPECT_FALSE(pane.selectedChannels().isEmpty()) << "Tab leads to the controls of the selected strip";
}

TEST_F(SelectedStrips, haveTheSameControlsForScreenReadersOutOfView)
{
    // Twelve more strips push the last one out of the visible part.
    for (int i = 0; i < 12; ++i)
        add(WsChannelType::Aux, patch);
    settle();
    auto* last = pane.view()->channelStripViews().back();
    // If the last strip were visible it might have been drawn already, and the comparison below
    // would prove nothing.
    ASSERT_TRUE(last->visibleRegion().isEmpty());
    const auto controls = [&] {
        const auto* strip = QAccessible::queryAccessibleInterface(last);
        QStringList names;
        for (int index = 0; index < strip->childCount(); ++index)
            names.append(strip->child(index)->text(QAccessible::Name));
        return names;
    };
    // Taken before the strip is drawn for the first time. If controls came into being only while
    // painting, this list would be shorter than the one after grab().
    const auto unseen = controls();
    last->grab();  // draws it
    EXPECT_EQ(unseen, controls());
}

TEST_F(SelectedStrips, haveControlsThatKeysReachAndChange)
{
    auto& mixerView = *pane.view();
    const auto press = [&](Qt::Key key) { QTest::keyClick(&mixerView, key); };
    const auto reached = [&](size_t index = 0) {
        // There is no focus child while the strip itself has the focus; an empty name stands for
        // that.
        const auto* control = QAccessible::queryAccessibleInterface(&strip(index))->focusChild();
        return control ? control->text(QAccessible::Name) : QString();
    };
    const auto tabTo = [&](const QString& name) {
        // The limit of 40 steps makes a control that cannot be reached fail the test instead of
        // looping forever.
        for (int step = 0; step < 40 && reached() != name; ++step)
            press(Qt::Key_Tab);
        return reached() == name;
    };
    selectStrips({first});
    choose("Send 1", {"Bus", "Bus 3"});
    selectStrips({first});
    mixerView.setFocus();
    ASSERT_TRUE(tabTo("Send 1 Amount"));
    press(Qt::Key_Return);
    // Return on the focused control opens a text field inside the strip. It is looked up only now,
    // since it has to exist first.
    auto* field = strip().findChild<QLineEdit*>();
    ASSERT_TRUE(field);
    field->setText("-6");
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_EQ(shown("Send 1 Amount"), "-6.0");
    EXPECT_EQ(reached(), "Send 1 Amount") << "the keys come back";
    press(Qt::Key_Up);
    EXPECT_GT(shown("Send 1 Amount").toDouble(), -6);

    ASSERT_TRUE(tabTo("Volume"));
    const int place = placeOf(second);
    // Right goes to the next strip but stays on the same kind of control, so Volume is still
    // focused there, and Down then lowers the second channel by exactly one place.
    press(Qt::Key_Right);
    EXPECT_EQ(reached(1), "Volume");
    press(Qt::Key_Down);
    EXPECT_EQ(placeOf(second), place - 1);
    // Escape gives the focus back from the control to its strip: no control is focused any longer,
    // but the strip is.
    press(Qt::Key_Escape);
    EXPECT_EQ(reached(1), QString());
    EXPECT_TRUE(QAccessible::queryAccessibleInterface(&strip(1))->state().focused);
}

TEST_F(SelectedStrips, areAlsoChosenByARightClickWhileThereAreNone)
{
    for (const char* part : {"Instrument", "Volume"}) {
        selectStrips({});
        // The click goes to the window and Qt finds the widget below it, so the point is converted
        // from the strip to the pane.
        QTest::mouseClick(pane.windowHandle(), Qt::RightButton, {}, strip(1).mapTo(&pane, middleOf(part, 1)));
        // A menu left open would take the click of the next round.
        if (auto* menu = openMenu())
            menu->close();
        settle();
        EXPECT_EQ(pane.selectedChannels(), WsChannels {second}) << part;
    }
}

TEST_F(SelectedStrips, haveNoLevelForASendThatIsRefused)
{
    // A send to a bus without a listener now needs a new aux.
    first->setShouldCreateSignalFlowAuxes(true);
    // Creates auxes until no more can be had, so that the send below has to be refused.
    while (mixer()->createChannelWithType(WsChannelType::Aux))
        ;
    settle();
    selectStrips({first});
    {
        const AlertAnswer answer("OK");
        choose("Send 1", {"Bus", "Bus 3"});
        EXPECT_EQ(answer.messages(), QStringList("The send cannot be changed."));
    }
    // The level has to stay 0 as well; a level without a bus would be left over from a half-done
    // change.
    EXPECT_EQ(first->sendVolumeForSlot(0), 0);

    // With room for an aux again, the same choice succeeds and also raises the level. Both belong
    // to one action, so a single undo brings the level back to 0.
    mixer()->deleteChannels(mixer()->auxChannels());
    settle();
    choose("Send 1", {"Bus", "Bus 3"});
    EXPECT_GT(first->sendVolumeForSlot(0), 0);
    EXPECT_EQ(undo.undoActionName(), "Change Send");
    undo.undo();
    EXPECT_EQ(first->sendVolumeForSlot(0), 0);
}

TEST_F(SelectedStrips, leaveOutWhatDoesNotHaveTheControl)
{
    select(document.concert());
    settle();
    const auto master = mixer()->masterChannel();
    ASSERT_TRUE(document.concert()->channels().contains(master));
    const auto audio = add(WsChannelType::Audio, document.concert());
    settle();
    // The two selected strips differ in what they can do: a typed pan of 30 reaches the audio
    // channel, while the master keeps its own value. Mute exists on both, so it is the control
    // that decides and not the strip.
    selectStrips({audio, master});
    const auto pan = master->intPan();
    drag("Pan", 20);
    type("Pan", "30");
    EXPECT_EQ(audio->intPan(), 30);
    EXPECT_EQ(master->intPan(), pan);
    click("Mute");
    EXPECT_TRUE(master->isMuted());
}

TEST_F(SelectedStrips, loseTheirInputAndChangeTheirFormatTogether)
{
    WsChannels auxes;
    for (int i = 0; i < 2; ++i) {
        auxes.append(add(WsChannelType::Aux, patch));
        auxes.last()->setInputIndexIsBus(4, true);
    }
    settle();
    selectStrips(auxes);
    // The strips are addressed by their row, and the samplers of the fixture come before the auxes
    // in the patch.
    const auto row = size_t(patch->indexOfChannel(auxes[0]));
    const int format = auxes[0]->numChannels();
    choose("Input", {"No Input"}, row);
    click("Channels", {}, row);
    for (const auto& aux : auxes) {
        // The fallback route covers a channel that reports no input at all.
        EXPECT_EQ(aux->getInputIndex().value_or(WsChannelRoute()).index, -1);
        // Swaps the formats: 1 becomes 2 and 2 becomes 1. One start value serves for both auxes,
        // as they were made alike.
        EXPECT_EQ(aux->numChannels(), 3 - format);
    }
}

TEST_F(SelectedStrips, keepTheirInputsOfTheDeviceInAnotherFormat)
{
    const auto guitar = add(WsChannelType::Audio, patch), voice = add(WsChannelType::Audio, patch);
    const auto inputs = [&] {
        return std::tuple(guitar->numChannels(), guitar->getInputIndex()->index, voice->getInputIndex()->index);
    };
    // Mono inputs count from 0, so index 1 is the second input and index 2 the third.
    for (const auto& [channel, input] : {std::pair(guitar, 1), {voice, 2}}) {
        channel->setNumChannels(1);
        channel->setInputIndexIsBus(input, false);
    }
    settle();
    undo.removeAllActions();
    selectStrips({guitar, voice});
    const auto row = size_t(patch->indexOfChannel(guitar));
    click("Channels", {}, row);
    // Stereo inputs count in pairs, so the index is halved: 1 / 2 = 0 and 2 / 2 = 1.
    EXPECT_EQ(inputs(), std::tuple(2, 0, 1)) << "inputs 1-2 and 3-4";
    click("Channels", {}, row);
    // Doubling the pair would give 0 for the guitar. It gets 1 again, so the former mono input is
    // remembered as long as it lies in the chosen pair.
    EXPECT_EQ(inputs(), std::tuple(1, 1, 2)) << "as before, though inputs 1-2 begin with another microphone";
    // Two clicks made two actions, so two undos lead back to the state before the first.
    undo.undo();
    undo.undo();
    EXPECT_EQ(inputs(), std::tuple(1, 1, 2));

    click("Channels", {}, row);
    // Chooses another pair while in stereo. The remembered input 1 does not lie in pair 3, so
    // going back to mono takes the first of that pair, 3 * 2 = 6, while the voice still returns to
    // 2.
    guitar->setInputIndexIsBus(3, false);
    click("Channels", {}, row);
    EXPECT_EQ(inputs(), std::tuple(1, 6, 2)) << "inputs 7-8 were chosen meanwhile";
}

TEST_F(SelectedStrips, areLeftAloneByAnUnselectedOneAndByAnExclusiveSolo)
{
    selectStrips({second, third});
    // Strip 0 is not selected, so only its own channel is muted. The Solo click that follows shows
    // that the other two are still selected.
    click("Mute");
    EXPECT_TRUE(first->isMuted() && !second->isMuted());
    click("Solo", {}, 1);
    EXPECT_TRUE(second->isSoloed() && third->isSoloed());
    // Takes the solo off both again, so that the exclusive one starts from none.
    click("Solo", {}, 1);
    click("Solo", Qt::AltModifier, 1);
    EXPECT_TRUE(second->isSoloed() && !third->isSoloed());
    click("Mute", Qt::AltModifier, 1);
    click("Mute", Qt::ControlModifier, 1);
    EXPECT_FALSE(second->isMuted()) << "these clicks mean nothing there";
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(SelectedStrips, anExclusiveSoloIsNotTakenBackByAnAliasInThePatch)
{
    // Needed to show the strip of the concert's channel beside those of the patch.
    setSetting("ShowSignalFlow", true);
    const auto shared = addSampler(document.concert());
    patch->addChannelInteractively(WsChannelAlias::aliasOfChannel(shared), false);
    first->setSoloed(true);
    settle();
    // The alias and its original can bear the same name, so the last strip with it is taken. The
    // alias shares the solo of its original: switching off the solo of the other strips must not
    // reach the original through it.
    click("Solo", Qt::AltModifier, size_t(names().lastIndexOf(shared->name())));
    EXPECT_TRUE(shared->isSoloed());
    EXPECT_FALSE(first->isSoloed());
}

TEST_F(SelectedStrips, comeBackWithAClickOnTheHeaderOfThePane)
{
    const auto clickHeader = [&] {
        // Empties the selection first, so what is returned can only come from the click. With no
        // earlier choice that is the first strip, otherwise the strips selected last.
        selectStrips({});
        pane.header()->setFocus();
        Mouse {*pane.header()}.click({20, 10});
        settle();
        return pane.selectedChannels();
    };
    EXPECT_EQ(clickHeader(), WsChannels {first});
    selectStrips({second, third});
    EXPECT_EQ(clickHeader(), (WsChannels {second, third}));
}

TEST_F(SelectedStrips, stayInViewWhenTabIsPressed)
{
    // So narrow that scrolling to a focused control would move the strip.
    pane.resize(120, 760);
    selectStrips({first});
    const auto place = strip().mapTo(&pane, QPoint());
    QTest::keyClick(pane.view(), Qt::Key_Tab);
    settle();
    EXPECT_EQ(strip().mapTo(&pane, QPoint()), place);
}

TEST_F(SelectedStrips, areAnnouncedWithThoseBefore)
{
    selectStrips({first});
    WsMixerViewController::ChannelSelection change;
    // Registered after the first selection, so that only the change to the second and third is
    // heard. The returned observation has to stay in scope to keep listening.
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsMixerViewController::channelSelectionChangedNotification, &pane, [&](const auto& heard) { change = heard; });
    selectStrips({second, third});
    ASSERT_EQ(change.oldSelectedChannels.size(), 1);
    EXPECT_EQ(change.oldSelectedChannels[0]->channel(), first);
    EXPECT_EQ(change.newSelectedChannels, pane.selectedStripControllers());
}

// A control that learns tells a drag from single changes by the mapping.
TEST_F(SelectedStrips, aDragReportsOneAndTheSameMapping)
{
    std::vector<std::shared_ptr<WsMapping>> touched;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::parameterTouchedNotification, [&](const auto& touch) { touched.push_back(touch.mapping); });
    drag("Volume", 5);
    ASSERT_GT(touched.size(), 1U);
    // Each touch has to carry the very same mapping object as the first, not just an equal one.
    EXPECT_EQ(std::ranges::count(touched, touched.front()), std::ptrdiff_t(touched.size()));
    // Keeps the old mapping alive after the list is cleared. Otherwise a new mapping could get the
    // same address, and the comparison below would fail by chance.
    const auto former = touched.back();
    touched.clear();
    click("Volume", Qt::AltModifier);
    ASSERT_EQ(touched.size(), 1U);
    EXPECT_NE(touched.front(), former);
    touched.clear();
    // The slot needs a bus before its mode can be chosen in the menu.
    first->setSendOutputIndexForSlot(0, 0);
    settle();
    choose("Send 1", {"Pre"});
    EXPECT_EQ(first->sendModeForSlot(0), SendMode::Pre);
    EXPECT_TRUE(touched.empty()) << "a menu of a send moves no value";
}

TEST_F(SelectedStrips, aStripThatGoesWhileItsFaderIsHeldLeavesTheOthersInPeace)
{
    const auto organ = addSampler(addPatch("Organ"));
    selectStrips({first, second});
    // Works on the pane and not on the strip, because the strip goes away while the button is
    // held.
    Mouse mouse {pane};
    const auto start = strip().mapTo(&pane, middleOf("Volume"));
    mouse.press(start);
    mouse.move(start + QPoint(0, 10));
    const auto held = second->longVolume();
    EXPECT_LT(held, kPnVolumeUnity);
    // Shows another patch in the middle of the drag. The moves that follow may change neither the
    // channels that were held nor the organ, whose strip is now in the same place.
    select(organ->parent());
    settle();
    mouse.move(start + QPoint(0, 30));
    mouse.release(start + QPoint(0, 30));
    settle();
    EXPECT_EQ(second->longVolume(), held);
    EXPECT_EQ(organ->longVolume(), kPnVolumeUnity);
    select(patch);
    settle();
    selectStrips({second, third});
    drag("Volume", 5, 1);
    EXPECT_GT(placeOf(third), PnEvent_AutomationToVolume233(kPnVolumeUnity)) << "a new drag begins anew";
}

}  // namespace
