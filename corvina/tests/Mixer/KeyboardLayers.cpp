/*
 * These tests edit the keyboard layer of an instrument channel and read back its note range,
 * graphs, name and colour. The fixture puts the channel into a document, so that edits reach the
 * undo manager, and counts the notifications of layer and channel. Most tests change the layer
 * through its setters and then compare it with the channel, a copy or the state after an undo. One
 * test reads from a second thread while the first one edits.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// An instrument channel of an open document, and what its layer announces.
class KeyboardLayers : public testing::Test {
protected:
    // The body runs after the member initialisers, so the layer is fetched and both observers are
    // registered before the channel learns of its document.
    KeyboardLayers() { channel->setDocument(&document); }

    // Undo closes the action that the last edits belong to.
    void undo() { document.undoManager()->undo(); }

    // The order of the members matters. They are destroyed from last to first, so the document
    // outlives the channel that was given its address.
    WsDocument document;
    std::shared_ptr<WsAbstractChannel> channel
        = make<WsAbstractChannel>(std::make_shared<WsChannelID>(WsChannelType::Instrument));
    std::shared_ptr<WsKeyboardLayer> layer = channel->keyboardLayer();

    // Declared before the observations, whose lambdas write to both counters through this.
    int shownChanges = 0;
    int layerChanges = 0;
    Observation shown = NotificationCenter::defaultCenter().addObserver(
        WsKeyboardLayer::visualParameterChangedNotification, layer, [this] { ++shownChanges; });
    Observation changed = NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::keyboardLayerChangedNotification, channel, [this] { ++layerChanges; });
};

TEST_F(KeyboardLayers, theLowNoteIsNeverAboveTheHighNote)
{
    struct Case {
        const char* edit;
        std::function<void(WsKeyboardLayer&)> run;
        int low;
        int high;
    };
    // The cases build on each other, as they edit the same layer in turn. After the split at 59, a
    // low note of 72 would lie above it, so the high note becomes 72 as well; then 48 pulls both
    // down. A range is a start and a length: { 60, 12 } ends at 60 + 12 - 1 = 71. For { 120, 50 }
    // the end would be 169 and is cut to 127.
    const Case cases[] = {
        { "a split", [](auto& l) { l.setHighNote(59); }, 0, 59 },
        { "the same again", [](auto& l) { l.setHighNote(59); }, 0, 59 },
        { "the low note takes the high one along", [](auto& l) { l.setLowNote(72); }, 72, 72 },
        { "the high note takes the low one along", [](auto& l) { l.setHighNote(48); }, 48, 48 },
        { "a whole range above", [](auto& l) { l.setNoteRange({ 60, 12 }); }, 60, 71 },
        { "a whole range below", [](auto& l) { l.setNoteRange({ 12, 24 }); }, 12, 35 },
        { "beyond the keys", [](auto& l) { l.setNoteRange({ 120, 50 }); }, 120, 127 },
    };
    // Checks the order at the moment of the announcement, not just after the edit. Going from
    // 48..48 to 60..71 by setting the low note first would show an observer 60 above 48.
    const auto always = layer->observe("lowNote", [&](const auto&) { EXPECT_LE(layer->lowNote(), layer->highNote()); });
    for (const auto& [edit, run, low, high] : cases) {
        run(*layer);
        EXPECT_EQ(layer->lowNote(), low) << edit;
        EXPECT_EQ(layer->highNote(), high) << edit;
        EXPECT_EQ(layer->smartNoteRange(), (WsMIDIRange { low, high - low + 1 })) << edit;
    }
    // Seven edits give six notifications: repeating the same split is silent, and an edit that
    // moves both notes counts once.
    EXPECT_EQ(shownChanges, 6);
    EXPECT_EQ(layerChanges, 6);
}

TEST_F(KeyboardLayers, editsCanBeUndone)
{
    layer->setNoteRange({ 60, 12 });
    layer->setLowNoteSmart(5);
    layer->setVelocityResponseGraph({ { 0, 0.5 }, { 1, 1 } });
    layer->setKeyboardIndex(-2);
    layer->setMultitimbralSettings({ { 1, 10 }, { 2, 3 } });
    // No action was closed in between, so one undo takes back the five edits together.
    undo();
    EXPECT_EQ(layer->smartNoteRange(), (WsMIDIRange { 0, 128 }));
    EXPECT_EQ(layer->lowNoteSmart(), 0);
    EXPECT_TRUE(layer->velocityResponseGraph().isEmpty());
    EXPECT_EQ(layer->keyboardIndex(), 0);
    EXPECT_TRUE(layer->multitimbralSettings().isEmpty());
    // The settings are empty by now, yet the changed ones must still have two entries, or nobody
    // could tell which keyboards lost theirs.
    EXPECT_EQ(layer->changedMultitimbralSettings().size(), 2) << "both keyboards need to know";
    document.undoManager()->redo();
    EXPECT_EQ(layer->lowNote(), 60);
    EXPECT_EQ(layer->highNote(), 71);
}

TEST_F(KeyboardLayers, withoutChannelUndoTheDocumentIsStillDirty)
{
    // The setting belongs to the shared user settings, so it has to be removed at the end. The
    // checks are EXPECT, not ASSERT, so that a failure does not skip that step.
    UserSettings::standard().setValue(false, "undoForChannels");
    layer->setLowNote(60);
    EXPECT_FALSE(document.undoManager()->canUndo());
    EXPECT_TRUE(document.isDirty());
    UserSettings::standard().remove("undoForChannels");
}

TEST_F(KeyboardLayers, followTheirChannel)
{
    QStringList names;
    // Observed through the channel, by a key path into its layer. Old and new name are appended in
    // pairs, so a second announcement of the same change would make the list longer than two.
    const auto observation = channel->observe("keyboardLayer.name", [&](const auto& change) {
        names << change.oldValue.toString() << change.newValue.toString();
    });
    EXPECT_EQ(layer->color(), channel->color());
    channel->setName("Piano");
    channel->setColor(Qt::red);
    EXPECT_EQ(names, (QStringList { "Inst 1", "Piano" }));
    EXPECT_EQ(layer->color(), QColor(Qt::red));
    undo();
    EXPECT_EQ(layer->name(), "Inst 1");
    EXPECT_EQ(layer->color(), channel->color());

    EXPECT_EQ(layer->channelEngine(), channel->channelEngine());
    EXPECT_EQ(layer->channelID(), channel->channelID()) << "the same object, not only an equal one";
    EXPECT_EQ(make<WsAbstractChannel>(std::make_shared<WsChannelID>(WsChannelType::Aux))->keyboardLayer(), nullptr);
}

TEST_F(KeyboardLayers, aCopyPlaysTheSameChannelButIsNobodysEdit)
{
    layer->setNoteRange({ 60, 12 });
    const auto copy = std::make_shared<WsKeyboardLayer>(*layer);
    EXPECT_NE(copy->description(), layer->description());
    EXPECT_EQ(copy->channelEngine(), layer->channelEngine());
    // The edit before the copy was made has been counted already.
    shownChanges = layerChanges = 0;
    // The smart range starts two notes below 60, but lowNote() of the copy still has to be 60.
    copy->setSmartNoteRange({ 58, 16 });
    EXPECT_EQ(copy->lowNote(), 60);
    EXPECT_EQ(layer->smartNoteRange(), (WsMIDIRange { 60, 12 }));
    EXPECT_EQ(shownChanges + layerChanges, 0);
}

TEST_F(KeyboardLayers, otherThreadsNeverSeeHalfAnEdit)
{
    // Set before the thread starts, so that it can meet only the two ranges that it accepts.
    layer->setNoteRange({ 0, 12 });
    std::atomic<bool> isDone = false;
    std::thread workspace([&] {
        while (!isDone) {
            const auto notes = layer->smartNoteRange();
            // Moving the high note first would show { 0, 72 } for a moment, which is neither of
            // the two.
            EXPECT_TRUE(notes == (WsMIDIRange { 0, 12 }) || notes == (WsMIDIRange { 60, 12 }));
            EXPECT_NE(layer->name(), "");
            EXPECT_NE(layer->velocityResponseGraph().size(), 1);
        }
    });
    for (int i = 0; i < 1000; ++i) {
        // Even rounds go to 60, so the very first one already changes the range.
        layer->setNoteRange({ i % 2 ? 0 : 60, 12 });
        layer->setName(QString("Piano %1").arg(i));
        layer->setVelocityResponseGraph(i % 2 ? TransformGraph() : defaultTransformGraph());
    }
    // Must come before join(), as the thread loops until it sees this.
    isDone = true;
    workspace.join();
}

TEST_F(KeyboardLayers, tablesHaveTheLengthsThatThePlayerExpects)
{
    EXPECT_TRUE(layer->velocityResponseGraphValues().empty());
    layer->setVelocityResponseGraph(defaultTransformGraph());
    layer->setKeyScalingGraph(defaultTransformGraph());
    // The lengths differ by one, so neither table can be sized by the other.
    EXPECT_EQ(layer->velocityResponseGraphValues().size(), 127U);
    EXPECT_EQ(layer->keyScalingGraphValues().size(), 128U);
}

}  // namespace
