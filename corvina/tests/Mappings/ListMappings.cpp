/*
 * Tests the lists that show a concert's patches and a player's markers, and that turn a selection
 * back into a patch change or a jump. The concert list reads the document behind the engine;
 * marker lists draw on a plug-in in a channel's slot, through data sources that the tests supply.
 * A marker list shows entries after it has been awakened in its channel and lets the source rest
 * again when it sleeps. Update and change notifications are recorded as letters, so their number
 * and order can be checked.
 */
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Mappings/Lists/WsMarkerLookup.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/base/MainThread.h"

namespace {

// Puts children in brackets after the label, recursively. A set without patches gives "Empty()",
// which sets it apart from a leaf.
QString outlineOf(const WsListEntries& entries)
{
    QStringList labels;
    for (const auto& entry : entries)
        labels << entry.label + (entry.isLeaf ? "" : "(" + outlineOf(entry.children) + ")");
    return labels.join(' ');
}

// Counts what a list announces: U for an update, C for a change.
struct Announcements {
    // The callbacks hold this, so the object must stay where it was built. heard is declared
    // before the observations and so outlives them.
    explicit Announcements(const std::shared_ptr<WsListMapping>& list)
        : updates(NotificationCenter::defaultCenter().addObserver(
            WsListMapping::updatedNotification, list, [this] { heard += 'U'; })),
          changes(NotificationCenter::defaultCenter().addObserver(
              WsListMapping::changedNotification, list, [this] { heard += 'C'; }))
    {
    }
    std::string take() { return std::exchange(heard, {}); }

    std::string heard;
    Observation updates, changes;
};

class ConcertList : public testing::Test, protected OpenConcert {
protected:
    std::shared_ptr<WsSet> addSet(const QString& name, const QStringList& patches)
    {
        const auto set = make<WsSet>(&document);
        set->setName(name);
        document.concert()->addSet(set);
        for (const auto& patchName : patches)
            set->addPatch(WsPatch::patchWithNameAndDocument(patchName, &document));
        return set;
    }
    std::shared_ptr<WsConcertListMapping> newList()
    {
        return WsConcertListMapping::mappingWithEngine(document.corvinaEngine());
    }
    QString playing() const { return document.corvinaEngine()->currentNode()->name(); }
};

TEST_F(ConcertList, listsWhatIsEnabledAndSelectsTheFirstEnabledPatchOfASet)
{
    // Piano comes with the open concert. A disabled patch disappears from its set and a disabled
    // set goes with its patches, while an enabled set without patches stays.
    addSet("First", {"Skipped", "Organ"})->childAtIndex(0)->engineNode()->setDisabled(true);
    addSet("Off", {"Hidden"})->engineNode()->setDisabled(true);
    addSet("Empty", {});
    const auto list = newList();
    const auto entries = list->allNodes();
    ASSERT_EQ(outlineOf(entries), "Piano First(Organ) Empty()");
    EXPECT_TRUE(list->currentNode() == entries[0].uniqueValue);

    // Choosing a set plays its first listed patch, here Organ, since Skipped is disabled. A set
    // without patches becomes the current node itself.
    list->setCurrentNode(entries[1].uniqueValue);
    EXPECT_TRUE(list->currentNode() == entries[1].children[0].uniqueValue);
    list->setCurrentNode(entries[2].uniqueValue);
    EXPECT_EQ(playing(), "Empty");

    const auto stranger = WsPatch::patchWithNameAndDocument("Stranger", &document);
    // A patch outside the concert, an empty handle and a number name no node of this list, so
    // choosing them leaves the engine where it is.
    for (const WsListValue& value : {WsListValue(WsNodeHandle {stranger->engineNode()}), {WsNodeHandle()}, {1.0}})
        list->setCurrentNode(value);
    EXPECT_EQ(playing(), "Empty");
}

TEST_F(ConcertList, aPatchWithoutANameIsListedLikeInThePatchList)
{
    const auto patch = addSet("Set", {""})->childAtIndex(0);
    EXPECT_EQ(outlineOf(newList()->allNodes()), "Piano Set(Untitled Patch)");
    // A channel name takes the place of "Untitled Patch" as long as the patch has no name of its
    // own.
    patch->engineNode()->setChannelName("Drum Kit");
    EXPECT_EQ(outlineOf(newList()->allNodes()), "Piano Set(Drum Kit)");
}

TEST_F(ConcertList, aBlockHoldsEventsBackAndEndsWithOneOfEach)
{
    const auto list = newList();
    Announcements announced(list);
    list->activateListEvent(ListEvent::nodeChanged);
    list->activateListEvent(ListEvent::updated);
    EXPECT_EQ(announced.take(), "CU");
    addPatch("Organ");
    for (const auto event : {ListEvent::blockReconfigurationStart, ListEvent::updated, ListEvent::nodeChanged})
        list->activateListEvent(event);
    EXPECT_EQ(announced.take(), "");
    // Outside a block the events were announced at once. Here the end of the block makes up for
    // the silence with one update and then one change, and the list has the patch that was added
    // meanwhile.
    list->activateListEvent(ListEvent::blockReconfigurationEnd);
    EXPECT_EQ(announced.take(), "UC");
    EXPECT_EQ(outlineOf(list->allNodes()), "Piano Organ");

    patch->setName("Grand");  // while the list was not in force
    list->activateListEvent(ListEvent::nodeChanged);
    EXPECT_EQ(outlineOf(list->allNodes()), "Grand Organ");
}

struct TestMarkers : KxDSPFileMarkersDataSource {
    // A marker has its position in beats and then in time: Chorus starts at beat 16 or at time 8,
    // so the value in an entry shows which unit the list has picked.
    std::vector<KxDSPMarker> markerInformation() const override { return {{"Verse", 0, 0}, {"Chorus", 16, 8}}; }
    bool isUsingBeats() const override { return inBeats; }
    double currentMarkerPosition() const override { return position; }
    // Records the wish without moving position, like a plug-in that has yet to jump; -1 in chosen
    // means that no jump was asked for.
    void setPlaybackPosition(double wanted) override { chosen = wanted; }

    bool inBeats = false;
    double position = 0, chosen = -1;
};

struct TestWaveform : KxDSPWaveformDataSource {
    float length() const override { return 20; }
    bool isUsingBeats() const override { return false; }
    int measureNumberForBeat(float) const override { return 0; }
    bool isEmpty() const override { return false; }
    bool isRecording() const override { return false; }
    bool isPlaying() const override { return false; }
    float currentPlaybackPosition() const override { return 0; }
    void overviewDataForIntervalStartingAt(float, float, std::span<KxDSPWaveViewData>) const override {}
};

// Has a plug-in with both sources in slot 1.
struct ChannelWithPlayer : WsAbstractChannel {
    struct Player : DfPlugIn {
        using DfPlugIn::DfPlugIn;
        // Makes a new source at each call, so a test can tell a reload by the pointer.
        std::shared_ptr<KxDSPDataSource> createDataSourceOfType(KxDSPDataSourceType type) const override
        {
            if (type == KxDSPDataSourceType::Waveform)
                return std::make_shared<TestWaveform>();
            return std::make_shared<TestMarkers>();
        }
    };
    using WsAbstractChannel::WsAbstractChannel;
    std::shared_ptr<DfPlugIn> currentPlugInForSlot(int slot) const override
    {
        return slot == 1 ? std::make_shared<Player>(0) : nullptr;
    }
};

class MarkerMappings : public testing::Test, protected OpenConcert {
protected:
    std::shared_ptr<WsAbstractChannel> newChannel(int index)
    {
        const auto made = make<ChannelWithPlayer>(std::make_shared<WsChannelID>(WsChannelType::Audio, index));
        made->setDocument(&document);
        return made;
    }
    // Asks the list afresh, because a reload replaces the source. The cast relies on this list
    // asking the plug-in for markers and not for a waveform.
    std::shared_ptr<TestMarkers> markers() const { return std::static_pointer_cast<TestMarkers>(list->dataSource()); }

    std::shared_ptr<WsAbstractChannel> channel = newChannel(0);
    std::shared_ptr<WsLoopRegionListMapping> list = WsLoopRegionListMapping::mappingWithChannelSlot(channel, 1);
    Announcements announced {list};
};

TEST_F(MarkerMappings, aListFollowsThePlaybackAndMakesItJump)
{
    EXPECT_EQ(outlineOf(list->allNodes()), "");
    list->awakeInChannel(channel);
    EXPECT_EQ(announced.take(), "U");
    ASSERT_EQ(outlineOf(list->allNodes()), "Verse Chorus");
    EXPECT_TRUE(list->allNodes()[1].uniqueValue == WsListValue(8.0));
    markers()->inBeats = true;
    EXPECT_TRUE(list->allNodes()[1].uniqueValue == WsListValue(16.0));

    // Calculating twice announces one change, as the position stays at the same marker.
    list->listNodeCalculate();
    list->listNodeCalculate();
    EXPECT_EQ(announced.take(), "C");
    EXPECT_TRUE(list->currentNode() == WsListValue(0.0));

    // The source still reports position 0 at the next calculation. The chosen marker has to hold
    // all the same, or the selection would fall back to Verse until the player catches up.
    list->setCurrentNode(16.0);
    list->listNodeCalculate();  // the plug-in has not jumped yet
    EXPECT_EQ(markers()->chosen, 16);
    EXPECT_TRUE(list->currentNode() == WsListValue(16.0));

    // NaN differs from itself, so a plain comparison with the last position would announce a
    // change at each calculation; one is expected for the two.
    markers()->position = std::numeric_limits<double>::quiet_NaN();  // before the first marker
    announced.take();
    list->listNodeCalculate();
    list->listNodeCalculate();
    EXPECT_EQ(announced.take(), "C");
    EXPECT_TRUE(list->currentNode() == WsListValue());

    const auto source = markers();
    EXPECT_TRUE(source->shouldProvideData());
    list->sleepInChannel();
    EXPECT_FALSE(source->shouldProvideData());
    EXPECT_FALSE(list->channel());
}

TEST_F(MarkerMappings, aReloadWaitsForTheMainThreadAndNewMarkersAreAnnouncedOnce)
{
    list->awakeInChannel(channel);
    ManualMainThread mainThread;
    // Holding the old source keeps its address taken, so a new source cannot turn up at the same
    // place and pass for the old one. The exchange itself waits until run().
    const auto first = markers();
    list->activateListEvent(ListEvent::reloadDataSource);
    EXPECT_EQ(markers(), first);
    announced.take();
    mainThread.run();
    EXPECT_NE(markers(), first);
    EXPECT_EQ(announced.take(), "U");

    auto& center = document.corvinaEngine()->workspaceCenter();
    ASSERT_EQ(markers()->notificationCenter(), &center);
    center.bindToCurrentThread();
    center.post(KxDSPFileMarkersDataSource::markersChangedNotification);
    center.unbind();
    EXPECT_EQ(announced.take(), "U");
}

TEST_F(MarkerMappings, anEditableListTakesTheIdentityOfItsNewChannelAndThePlugInOfItsNewSlot)
{
    // The copy has a source without being awakened. Slot 2 has no plug-in, so the source goes, and
    // it returns with slot 1. Equality with a mapping made for the other channel shows that the
    // copy has taken on that channel's identity.
    const auto editable = list->mutableCopy();
    EXPECT_TRUE(editable->dataSource());
    const auto other = newChannel(1);
    editable->setChannel(other);
    editable->setSlot(2);
    EXPECT_FALSE(editable->dataSource());
    editable->setSlot(1);
    EXPECT_TRUE(editable->dataSource());
    EXPECT_TRUE(editable->copy()->isEqual(*WsLoopRegionListMapping::mappingWithChannelSlot(other, 1)));
}

TEST_F(MarkerMappings, looperDataHasRegionsWhileItIsAwake)
{
    const auto looper = WsLooperDataMapping::mappingWithChannelSlot(channel, 1);
    EXPECT_FALSE(looper->markerLookup());
    looper->awakeInChannel(channel);
    const auto waveform = looper->dataSource();
    const auto regions = [&](double from, double to) {
        QStringList texts;
        for (const auto& region : looper->markerLookup()->markersFromTimeToTime(from, to))
            texts << QString("%1 %2+%3").arg(region.name).arg(region.position).arg(region.length);
        return texts.join(", ");
    };
    // Verse lasts until Chorus starts, and Chorus until the waveform ends at 20. A start before 0
    // wraps round to the end of the loop: -1 becomes 19, which lies in Chorus, so Chorus comes
    // first.
    EXPECT_EQ(regions(1, 2), "Verse 0+8");
    EXPECT_EQ(regions(-1, 2), "Chorus 8+12, Verse 0+8");
    // Sleeping takes the regions away and tells the source to stop providing data, which can be
    // checked because waveform still holds it.
    looper->sleepInChannel();
    EXPECT_FALSE(waveform->shouldProvideData());
    EXPECT_FALSE(looper->markerLookup());
}

}  // namespace
