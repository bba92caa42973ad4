// Which strips the mixer shows, in which order, and what of them.
#include <QDragEnterEvent>
#include <QMimeData>
#include <QScrollArea>
#include <QScrollBar>
#include <QUrl>

#include "corvina/Source/Mixer/Commands/NewChannelSheet.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "corvina/tests/Mixer/ShownMixer.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Log.h"
#include "platform/testing/Benchmark.h"

namespace {

// Puts named strips and sets into the document that ShownMixer displays. Many tests compare the
// names of the strips from left to right, so a strip needs a known name wherever its place
// matters.
class MixerContents : public ShownMixer {
protected:
    Channel addNamed(const QString& name, WsChannelType type, const std::shared_ptr<WsAbstractNode>& node)
    {
        const auto channel = add(type, node);
        channel->setName(name);
        return channel;
    }
    std::shared_ptr<WsSet> addSet()
    {
        const auto set = make<WsSet>(&document);
        document.concert()->addSet(set);
        return set;
    }
};

TEST_F(MixerContents, areInViewWhenTheMixerIsShownAgainWithFewerStrips)
{
    // The patch gets one strip and the concert four, so that the second selection needs less width
    // than the first.
    add(WsChannelType::Instrument, patch);
    for (int i = 0; i < 4; ++i)
        add(WsChannelType::Instrument, document.concert());
    pane.resize(200, 760);
    select(document.concert());
    settle();
    auto* bar = pane.findChild<QScrollArea*>()->horizontalScrollBar();
    bar->setValue(bar->maximum());
    // Makes sure that the first strip really is scrolled out on the left, or the last check would
    // prove nothing.
    EXPECT_LT(strip().mapTo(&pane, QPoint()).x(), 0);
    pane.hide();
    // Selected while the pane is hidden, so the scroll position of the wider contents is left over
    // when it is shown again.
    select(patch);
    showOnScreen(pane);
    EXPECT_TRUE(eventually([&] { return strip().mapTo(&pane, QPoint()).x() >= 0; }));
}

TEST_F(MixerContents, withTheSignalFlowComeTheStripsAroundAndThoseThatAreReached)
{
    const auto set = addSet();
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    set->addPatch(song);
    const auto piano = addNamed("piano", WsChannelType::Instrument, song);
    addNamed("set aux", WsChannelType::Aux, set);
    addNamed("concert aux", WsChannelType::Aux, document.concert());
    select(song);
    settle();
    EXPECT_EQ(names(), QStringList("piano"));
    EXPECT_TRUE(isUpToDate(pane));

    setSetting("ShowSignalFlow", true);
    settle();
    // The strips go from the inside out: the patch, its set, the concert. Only the first three are
    // compared, since others may follow, such as the output.
    EXPECT_EQ(names().mid(0, 3), QStringList({"piano", "set aux", "concert aux"}));
    EXPECT_EQ(names().count(piano->name()), 1);
    EXPECT_FALSE(names().contains(mixer()->masterChannel()->name())) << names().join(", ").toStdString();
    setSetting("ShowMasterInSignalFlow", true);
    settle();
    EXPECT_EQ(names().last(), mixer()->masterChannel()->name());
    EXPECT_TRUE(isUpToDate(pane));

    // The address of the view is kept to see whether adding a strip reuses the first one.
    auto* kept = &strip();
    const auto organ = add(WsChannelType::Instrument, song);
    settle();
    EXPECT_EQ(&strip(), kept) << "what stays is not made anew";
    select(document.concert());
    settle();
    // With the concert selected, the master is one of its strips and also the end of the signal
    // flow, so it could be listed twice.
    EXPECT_EQ(names().count(mixer()->masterChannel()->name()), 1) << "it is the concert's own";
    select(song);
    settle();
    // There is no settle() after this or after switching back, so the strips have to go and return
    // within the call itself. The current patch does not change meanwhile, and a mixer that waited
    // for a new patch would stay empty.
    document.setPatchlistHasMultipleSelection(true);
    EXPECT_TRUE(names().isEmpty());
    document.setPatchlistHasMultipleSelection(false);
    EXPECT_FALSE(names().isEmpty()) << "the patch that is left is the same";
}

TEST_F(MixerContents, withTheSignalFlowComeTheGroupsOfOtherPatchesThroughWhichASharedStripIsHeard)
{
    setSetting("ShowSignalFlow", true);
    const auto piano = addSampler(patch);
    // The piano plays into bus 3 and the group listens to it. The other patch has just an alias of
    // the piano, so it can show the group only by following the bus into the first patch.
    piano->setOutputIndexIsBus(3, true);
    const auto group = addNamed("group", WsChannelType::Aux, patch);
    group->setInputIndexIsBus(3, true);
    addNamed("not heard here", WsChannelType::Aux, patch);
    const auto other = addPatch("Other");
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    select(other);
    settle();
    EXPECT_EQ(names().mid(0, 2), QStringList({piano->name(), "group"})) << names().join(", ").toStdString();
    // The two strips above and the output; the aux that does not listen to bus 3 is left out.
    EXPECT_EQ(names().size(), 3) << "and the output";
    group->setMuted(true);
    EXPECT_EQ(shown("Mute", 1), "On");

    const auto own = addNamed("own", WsChannelType::Aux, other);
    // Now the other patch has its own listener on bus 3, which takes the place of the foreign
    // group.
    own->setInputIndexIsBus(3, true);
    // Called directly instead of settle(), so the names are read right after this one delivery.
    document.corvinaEngine()->mainThreadDeliverInDocument(&document);
    EXPECT_FALSE(names().contains("group")) << "it would be twice as loud";
}

TEST_F(MixerContents, withTheSignalFlowAreThoseOfTheNewSetWhenThePlayedPatchIsMoved)
{
    setSetting("ShowSignalFlow", true);
    const auto set = addSet();
    addNamed("set aux", WsChannelType::Aux, set);
    settle();
    EXPECT_FALSE(names().contains("set aux"));
    // The selected patch stays the same and only its parent changes, so the strips around it have
    // to follow the move, and without settle().
    document.concert()->moveChildToFolderAtIndex(patch, *set, 0);
    EXPECT_TRUE(names().contains("set aux"));
    set->moveChildToFolderAtIndex(patch, *document.concert(), 0);
    EXPECT_FALSE(names().contains("set aux"));
}

TEST_F(MixerContents, withTheSignalFlowHaveTheNextStripSelectedWhenTheOnlyOneOfThePatchIsDeleted)
{
    // With these settings there are strips beside those of the patch, so something is left to
    // select after the deletion.
    for (const auto* key : {"ShowSignalFlow", "ShowMasterInSignalFlow", "AlwaysShowMaster"})
        setSetting(key, true);
    // Gives the patch a single strip, selects and deletes it, and returns what is selected then.
    // It leaves the patch empty and can be run again.
    const auto selectedAfterDeletion = [this] {
        const auto piano = add(WsChannelType::Instrument, patch);
        settle();
        selectStrips({piano});
        EXPECT_TRUE(pane.deleteChannels({piano}));
        return pane.selectedChannels();
    };
    EXPECT_EQ(selectedAfterDeletion(), WsChannels {mixer()->masterChannel()}) << "the output is gone, too";
    // The concert's aux now comes after the deleted strip and before the master, so it is the next
    // one.
    const auto aux = add(WsChannelType::Aux, document.concert());
    EXPECT_EQ(selectedAfterDeletion(), WsChannels {aux});
}

TEST_F(MixerContents, keepTheirSelectionWhenAStripThatIsNotShownIsToBeSelected)
{
    // Belongs to the concert while the patch is selected, so it has no strip here.
    const auto shared = add(WsChannelType::Instrument, document.concert());
    const auto piano = add(WsChannelType::Instrument, patch);
    settle();
    pane.setSelectedChannels({piano});
    // Starts after the valid selection, so it holds only what the refused one writes.
    LogCapture log;
    pane.selectChannel(shared);
    EXPECT_EQ(pane.selectedChannel(), piano);
    EXPECT_EQ(log.take(), "Tried to select channel not in currentNode\n");
}

TEST_F(MixerContents, tellScreenReadersTheStripsFromLeftToRightAndWhatIsMuted)
{
    const auto piano = add(WsChannelType::Instrument, patch);
    const auto organ = add(WsChannelType::Instrument, patch);
    settle();
    patch->moveChannelToIndex(organ, 0);
    piano->setMuted(true);
    settle();
    // Qt returns children in the order in which the parent keeps them, not by position. A strip
    // that was merely placed elsewhere after the move would still be found at its old index.
    const auto strips = pane.view()->findChildren<WsChannelStripView*>(Qt::FindDirectChildrenOnly);
    ASSERT_EQ(strips.size(), 2);
    EXPECT_EQ(strips[0]->dataSource()->name(), organ->name());
    EXPECT_EQ(part("Mute", 0)->accessibleValue(), "Off");
    // The piano was muted as the first strip's neighbour to the right: it is at index 1 since the
    // organ moved to 0.
    EXPECT_EQ(part("Mute", 1)->accessibleValue(), "On");
    add(WsChannelType::Audio, patch);
    settle();
    EXPECT_EQ(part("Channels", 2)->accessibleValue(), "Stereo");
}

TEST_F(MixerContents, equalSectionsOfAllStripsStandSideBySide)
{
    select(document.concert());
    for (const auto type : {WsChannelType::Audio, WsChannelType::Instrument, WsChannelType::ExternalInstrument,
             WsChannelType::Aux})
        add(type, document.concert());
    settle();
    const auto count = pane.view()->channelStripViews().size();
    // Four strips were added, so at least two more of the concert's own take part in the
    // comparison.
    ASSERT_GT(count, 5U);
    const auto topOf = [&](const QString& name, size_t index) { return part(name, index)->frame().top(); };
    for (size_t index = 0; index < count; ++index) {
        EXPECT_EQ(strip(index).sizeHint(), strip().sizeHint());
        for (const auto* name : {"Volume", "Mute"})
            EXPECT_EQ(topOf(name, index), topOf(name, 0)) << name << ' ' << index;
    }
    // These parts are compared on two strips only, while volume and mute are compared on each one.
    for (const auto* name : {"Output", "Insert 1", "Expression", "Pan"})
        EXPECT_EQ(topOf(name, 2), topOf(name, 0)) << name;
    for (const quint32 mask : {0x39EU, 0x80U, 0U, 0x100U, 0x18U, 0x7F9FU}) {
        setSetting("channelStripVisibleMask_1", int(mask));
        settle();
        EXPECT_TRUE(isUpToDate(pane)) << mask;
        // Finds the lowest edge among the visible cells; hidden ones are left out because their
        // old frames could reach further down. At least one cell has to be visible for each mask,
        // even 0, since max() needs a value.
        const auto bottom = std::ranges::max(strip().cells() | std::views::filter([](const auto& cell) {
            return !cell->isHidden();
        }) | std::views::transform([](const auto& cell) { return cell->frame().bottom(); }));
        // The lowest part may end 1 to 7 pixels above the height. As bottom() is the last row
        // inside a rectangle, 1 means that it touches the edge.
        EXPECT_NEAR(bottom, strip().height() - 4, 3) << "the strip is as high as its parts: " << mask;
    }
}

TEST_F(MixerContents, theUserChoosesWhatStripsShow)
{
    addSampler(patch);
    settle();
    const int height = strip().sizeHint().height();
    // Held from before the choice, so the same cell is asked afterwards whether it was hidden.
    const auto sends = part("Send 1");
    // Sent to the window and not to the cell, so Qt finds the widget under the pointer as it does
    // for a real click.
    QTest::mouseClick(
        pane.windowHandle(), Qt::RightButton, {}, strip().mapTo(&pane, middleOf("Volume")));
    EXPECT_TRUE(item({"Sends"})->isChecked());
    choose({"Sends"});
    EXPECT_TRUE(sends->isHidden());
    EXPECT_LT(strip().sizeHint().height(), height);
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(MixerContents, aDoubleClickOnAnOutputLeadsThere)
{
    const auto piano = addSampler(patch);
    const auto aux = addNamed("reverb", WsChannelType::Aux, document.concert());
    aux->setInputIndexIsBus(2, true);
    // The first number is the bus, the second the slot. Slots count from 0 and the names of the
    // cells from 1, so slot 0 is "Send 1".
    piano->setSendOutputIndexForSlot(2, 0);
    settle();
    for (const bool showsFlow : {true, false}) {
        setSetting("ShowSignalFlow", showsFlow);
        // Each round starts from the patch, whichever node the double click led to before.
        select(patch);
        settle();
        click("Send 1");
        click("Send 1");
        // The first click alone must not leave a menu open that would catch the second.
        EXPECT_FALSE(QApplication::activePopupWidget());
        EXPECT_EQ(pane.selectedChannels(), WsChannels {aux});
        // With the signal flow the aux stands beside the piano and the patch stays current.
        // Without it the aux can be shown only by going to the concert that owns it.
        EXPECT_EQ(document.currentNode()->isConcert(), !showsFlow);
    }
}

TEST_F(MixerContents, marksInputsAndOutputsThatTheAudioInterfaceLacks)
{
    const auto interface = std::make_shared<TestDevice>("Box", 2, 2);
    AudioDevices::current()->add(interface);
    const auto voice = add(WsChannelType::Audio, patch);
    settle();
    // Outputs count from 0, so their number is the first index that does not exist.
    const int lacking = mixer()->numOutputs();
    ASSERT_GT(lacking, 0);
    // Inputs are counted in units as wide as the strip: two inputs and a stereo strip give 2 / 2 =
    // 1, so index 0 exists and 1 is lacking.
    const int lackingInput = document.numAudioInputs() / voice->numChannels();
    const auto isMissing = [&](const QString& name) { return part(name)->toolTip.endsWith(" (missing)"); };
    // The lacking number is no problem as a bus, as buses do not depend on the interface, and -1
    // asks for no output at all.
    for (const auto& [index, isBus, expected] :
        {std::tuple(lacking, false, true), {0, false, false}, {lacking, true, false}, {-1, false, false}}) {
        voice->setOutputIndexIsBus(index, isBus);
        settle();
        EXPECT_EQ(isMissing("Output"), expected) << index;
        EXPECT_TRUE(isUpToDate(pane));
    }
    voice->setInputIndexIsBus(lackingInput, false);
    settle();
    EXPECT_TRUE(isMissing("Input"));
    EXPECT_TRUE(isUpToDate(pane));
    // Taken out again, so that later tests do not find this device among the current ones.
    AudioDevices::current()->remove(interface->id());
}

TEST_F(MixerContents, aDoubleClickBesideTheStripsOffersNewOnes)
{
    add(WsChannelType::Aux, patch);
    settle();
    Mouse mouse {*pane.view()};
    // On a strip the double click must not open the sheet; only the second one, 30 pixels to the
    // right of the strip, may.
    mouse.doubleClick(strip().geometry().center());
    settle();
    EXPECT_FALSE(pane.findChild<NewChannelSheet*>());
    mouse.doubleClick(strip().geometry().topRight() + QPoint(30, 30));
    settle();
    auto* sheet = pane.findChild<NewChannelSheet*>();
    ASSERT_TRUE(sheet);
    // Closes the sheet without making a strip.
    sheet->reject();
}

TEST_F(MixerContents, bringIntoViewWhatIsSelectedForTheUser)
{
    for (int i = 0; i < 6; ++i)
        add(WsChannelType::Audio, patch);
    pane.resize(200, 760);
    settle();
    // The visible region is cut off by the scroll area, so it is as wide as the strip only when no
    // side is hidden. The index is looked up on each call, since adding a channel can shift it.
    const auto isInView = [&](const Channel& channel) {
        const auto index = size_t(patch->channels().indexOf(channel));
        return eventually([&] { return strip(index).visibleRegion().boundingRect().width() == strip(index).width(); });
    };
    // Last and then first, so the mixer has to scroll in both directions.
    pane.selectChannel(patch->channels().last());
    EXPECT_TRUE(isInView(patch->channels().last()));
    pane.selectChannel(patch->channels().first());
    EXPECT_TRUE(isInView(patch->channels().first()));
    const auto added = mixer()->createChannelWithType(WsChannelType::Audio);
    patch->addChannelInteractively(added, true);
    EXPECT_TRUE(isInView(added));
}

TEST_F(MixerContents, stripsAreMovedByDragging)
{
    const auto first = addNamed("first", WsChannelType::Instrument, patch);
    addNamed("second", WsChannelType::Instrument, patch);
    addNamed("third", WsChannelType::Instrument, patch);
    settle();
    // Forgets that the strips were added, so the undo below can take back only the move.
    undo.removeAllActions();
    // Drags the first strip by whole strips of 68 pixels, in ten moves. Multiplying before
    // dividing makes the last move end exactly where the button is released: for two steps the
    // first goes to 30 + 136 / 10 = 43 and the last to 166.
    const auto drag = [&](int steps, bool isDropped = true) {
        Mouse mouse {*pane.view()};
        mouse.press({30, 4});
        for (int step = 1; step <= 10; ++step)
            mouse.move({30 + steps * 68 * step / 10, 4});
        if (!isDropped)
            pane.hide();
        mouse.release({30 + steps * 68, 4});
        pane.show();
        settle();
    };
    drag(2);
    EXPECT_EQ(names(), QStringList({"second", "third", "first"}));
    EXPECT_EQ(patch->channels().last(), first);
    EXPECT_TRUE(isUpToDate(pane)) << "with their new numbers";
    undo.undo();
    settle();
    EXPECT_EQ(names(), QStringList({"first", "second", "third"}));
    EXPECT_TRUE(isUpToDate(pane));
}

// Drops files by sending Qt's drag events straight to the view, which needs no real drag. drop()
// goes through canDrop() first, as a view gets a drop only after it has accepted the entry.
class DroppedFiles : public MixerContents {
protected:
    DroppedFiles()
    {
        setSetting("dontWarnAgain_addFeedback", true);
        setSetting("dontWarnAgain_addFeedbackBehavior", 1);
    }
    QString pathOf(const QString& name) const { return QString::fromStdString(folder.path()) + '/' + name; }
    // In the mixer's coordinates.
    bool canDrop(const QString& path, QPoint point)
    {
        QMimeData data;
        data.setUrls({QUrl::fromLocalFile(path)});
        // The event only points to the data on the stack. That is enough because sendEvent()
        // returns after the event was handled.
        QDragEnterEvent enter(point, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(pane.view(), &enter);
        EXPECT_TRUE(isUpToDate(pane)) << "with a guide";
        return enter.isAccepted();
    }
    // Returns whether the file was taken.
    bool drop(const QString& path, QPoint point)
    {
        if (!canDrop(path, point))
            return false;
        QMimeData data;
        data.setUrls({QUrl::fromLocalFile(path)});
        QDropEvent event(point, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(pane.view(), &event);
        settle();
        EXPECT_TRUE(isUpToDate(pane));
        // The answer was given during sendEvent(); waiting in between does not change it.
        return event.isAccepted();
    }
};

TEST_F(DroppedFiles, areLoadedByAStripOrBecomeOne)
{
    const auto first = add(WsChannelType::Audio, patch), second = add(WsChannelType::Audio, patch);
    // The plug-in and the volume tell the saved setting from that of a new strip.
    addGainer(first, 0);
    first->setLongVolume(40 << 24);
    const auto path = pathOf("Quiet.cst");
    // Saving returns something that is true on failure, so the test ends here if the file was not
    // written.
    ASSERT_FALSE(first->saveChannelStripToFile(path));
    settle();
    const int width = strip().width();
    // One and a half widths is the middle of the second strip, so that one loads the file and no
    // strip is added.
    EXPECT_TRUE(drop(path, {width * 3 / 2, 100}));
    EXPECT_EQ(second->longVolume(), first->longVolume());
    EXPECT_EQ(shown("Insert 1", 1), shown("Insert 1", 0));
    EXPECT_EQ(shown("Channel Strip Setting", 1), "Quiet");

    // Three pixels past the border count as between the strips: the new one gets index 1 and the
    // second moves to 2.
    EXPECT_TRUE(drop(path, {width + 3, 100})) << "between the two";
    ASSERT_EQ(patch->countOfChannels(), 3);
    EXPECT_EQ(patch->channels()[2], second);
    EXPECT_EQ(patch->channels()[1]->longVolume(), first->longVolume());
    // There are three strips by now, so five widths lies behind the last one.
    EXPECT_TRUE(drop(path, {width * 5, 100})) << "behind all";
    EXPECT_EQ(patch->countOfChannels(), 4);
}

TEST_F(DroppedFiles, goNowhereWhileSeveralPatchesAreSelected)
{
    for (const bool areSeveral : {false, true}) {
        document.setPatchlistHasMultipleSelection(areSeveral);
        // This test creates neither file, so the view has to decide by the path and the selection
        // alone.
        for (const auto* name : {"Lead.cst", "Song.wav"})
            EXPECT_EQ(canDrop(pathOf(name), {100, 100}), !areSeveral) << name;
    }
}

TEST_F(DroppedFiles, thatAreNoSettingsLeaveNothingBehind)
{
    const auto piano = addSampler(patch);
    settle();
    for (const auto* name : {"notes.txt", "broken.cst"}) {
        // The file is closed at the end of each round, which writes its contents out before it is
        // dropped.
        QFile file(pathOf(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("nothing") > 0);
    }
    // Refused without an alert: the answer is set up only afterwards and counts two messages, one
    // for each drop of the broken file.
    EXPECT_FALSE(drop(pathOf("notes.txt"), {300, 100}));
    const AlertAnswer answer("OK");
    EXPECT_FALSE(drop(pathOf("broken.cst"), {300, 100}));
    // At 300 the file lands beside the only strip, at 30 on it. Neither may add a strip or take
    // the plug-in from the one that is there.
    EXPECT_FALSE(drop(pathOf("broken.cst"), {30, 100})) << "the strip does not say that it has taken it";
    EXPECT_TRUE(eventually([&] { return answer.messages().size() == 2; }));
    EXPECT_EQ(patch->channels(), WsChannels {piano});
    EXPECT_TRUE(piano->currentPlugInForSlot(0));
}

// There are no such sources here, so the mixer's model is made to have some.
struct MixerWithReWire : WsMixerModel {
    // Four sources, whatever number of channels is asked for, so the valid indexes are 0 to 3.
    int getNumReWireSourcesForNumChannels(int) const override { return 4; }
    std::optional<ReWireNames> getReWireDeviceNameSourceNameAtSourceIndexNumChannelsAbbreviated(
        int index, int, bool) const override
    {
        // A source without a name in the middle shows whether those behind it keep their own
        // index.
        if (index == 2)
            return std::nullopt;
        return ReWireNames {index < 2 ? "Tracker" : "Rack", QString("Mix %1").arg(index + 1)};
    }
};

TEST_F(MixerContents, sourcesOfOtherProgramsAreListedByDevice)
{
    // Has to be set before the menu is made, which gets its sources from the model.
    document.setMixerModel(std::make_shared<MixerWithReWire>());
    const auto menu = pane.makeInputMenuForChannelType(WsChannelType::Aux, 2, patch.get(), {}, {});
    // Collects each submenu with the tag of its last item. A source has the tag 10000 plus its
    // index, so Tracker with 0 and 1 ends at 10001. Rack has 10003, as the nameless source 2 is
    // left out but still counts. The first submenu is skipped.
    QStringList titles;
    for (const auto* item : menu->items())
        if (item->menu())
            titles << item->text() + ':' + QString::number(item->menu()->actions().last()->data().toInt());
    EXPECT_EQ(titles.mid(1), QStringList({"Tracker:10001", "Rack:10003"}));
    EXPECT_EQ(pane.getReWireSourceIndexFromTag(10003), 3);
    // 10004 would be a fifth source, and the patch has no instrument that 2305 could mean. Both
    // have to give nothing.
    EXPECT_FALSE(pane.getReWireSourceIndexFromTag(10004) || pane.getMultiOutputInstrumentFromTagInNode(2305, *patch));
    EXPECT_EQ(WsMixerViewController::getIOIndexFromTag(1500).index, 500);
}

TEST_F(MixerContents, followAPatchChangeAtOnce)
{
    constexpr int count = 30;
    const auto other = addPatch("Other");
    for (const auto& node : {patch, other})
        for (int i = 0; i < count; ++i)
            add(WsChannelType::Audio, node);
    constexpr int changes = 10;
    // Begins with the other patch and then alternates, so that each selection is a real change.
    // Nothing waits in the loop, and the count after it shows that the strips are there at once.
    const auto time = timeOf([&] {
        for (int change = 0; change < changes; ++change)
            select(change % 2 ? patch : other);
    });
    EXPECT_EQ(names().size(), count);
    // The average of ten changes, half of them in each direction.
    reportTime("Showing another patch with 30 strips", time / changes, Milliseconds(20));
    // One reading is too short to time well, so a hundred are measured and divided.
    const auto levels = timeOf([&] {
        for (int i = 0; i < 100; ++i)
            pane.view()->updateAll(&WsChannelStripView::updateLevels);
    });
    reportTime("Reading the levels of 30 strips", levels / 100, Milliseconds(1));
}

}  // namespace
