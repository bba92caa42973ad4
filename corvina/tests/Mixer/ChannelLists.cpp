/*
 * Exercises a mixer's channel list: the order it keeps, the index changes it announces, lookup by
 * identity, and its trip through a keyed archive. Each test starts from a fresh fixture with one
 * list of six channels and an observation that records the indexes of changes. The fixture can
 * also act as the coders' delegate, which turns a channel into its ID on writing and that ID back
 * into the list's own channel on reading. Archives are opened, used and closed one after another
 * on the same coder.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Mixer/Models/WsChannelList.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Log.h"
#include "platform/model/values/Key.h"
#include "platform/testing/Command.h"
#include "platform/testing/ExpectedRefusal.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Two calls with the same type and index give distinct channels with equal IDs, which lets the
// tests tell equality from being the same object.
std::shared_ptr<WsAbstractChannel> channelOf(WsChannelType type, qint32 index = 0)
{
    return make<WsAbstractChannel>(std::make_shared<WsChannelID>(type, index));
}

// A concert's list, filled as a user would, and what it announces.
class ChannelLists : public testing::Test, protected CoderDelegate {
protected:
    ChannelLists()
    {
        registerClasses();
        // Channels go in one at a time because each index depends on what the list already holds:
        // master lands at 0, output2 before it at 0, piano at 0, output1 at 1, strings at 1 and
        // reverb at 2.
        for (const auto& channel : { master, output2, piano, output1, strings, reverb })
            list->insertObjectsInChannelsAtIndexes({ channel }, { list->insertionIndexForChannel(*channel) });
        // Members are initialised before this body runs, so the insertions above were already
        // being recorded. Tests count on their own first change being entry 0.
        announced.clear();
    }

    QStringList names() const { return list->valueForPath("channels.name").toStringList(); }

    // Decodes into a new list, so the fixture's list stays as it is. Gives nullptr if decoding
    // fails; otherwise the shared pointer keeps the channel alive after the temporary list is
    // gone.
    std::shared_ptr<WsAbstractChannel> read(WsSplitKeyedUnarchiver& unarchiver, qsizetype index)
    {
        const auto copy = std::make_shared<WsChannelList>();
        return copy->initWithCoder(unarchiver) ? copy->objectInChannelsAtIndex(index) : nullptr;
    }

    QVariant identityForExternalObject(const QVariant& object) override
    {
        return variantOf(objectIn<WsAbstractChannel>(object)->channelID());
    }
    // The class name can be ignored because the external objects handled here are all channels. An
    // ID that the list doesn't hold gives nullptr.
    QVariant externalObjectForIdentityClassName(const QVariant& identity, const QString&) override
    {
        return variantOf(list->channelForChannelID(*objectIn<WsChannelID>(identity)));
    }

    const std::shared_ptr<WsAbstractChannel> piano = channelOf(WsChannelType::Instrument);
    const std::shared_ptr<WsAbstractChannel> strings = channelOf(WsChannelType::Instrument, 1);
    const std::shared_ptr<WsAbstractChannel> reverb = channelOf(WsChannelType::Aux);
    const std::shared_ptr<WsAbstractChannel> output1 = channelOf(WsChannelType::Output);
    const std::shared_ptr<WsAbstractChannel> output2 = channelOf(WsChannelType::Output, 1);
    const std::shared_ptr<WsAbstractChannel> master = channelOf(WsChannelType::Master);
    const std::shared_ptr<WsChannelList> list = std::make_shared<WsChannelList>();

    QList<QList<qsizetype>> announced;
    // Declared last: the callback writes to announced, which must exist first, and reverse
    // destruction ends the observation before announced and list.
    Observation observation = list->observe("channels", [this](const auto& change) { announced << change.indexes; });
};

TEST_F(ChannelLists, outputsAndMasterStandBehindAllOthers)
{
    EXPECT_EQ(names(), (QStringList { "Inst 1", "Inst 2", "Aux 1", "Output 1-2", "Output 3-4", "Master 1" }));
    EXPECT_EQ(list->countOfNormalChannels(), 3);
    EXPECT_EQ(list->countOfChannelsWithType(WsChannelType::Output), 2);

    struct Move {
        std::shared_ptr<WsAbstractChannel> channel;
        qsizetype index;
        QList<qsizetype> changed;
    };
    // The moves build on one another. Moving piano from 0 to 2 shifts strings and reverb down, so
    // 0, 1 and 2 all change; going back to 1 only swaps it with reverb.
    const Move moves[] = {
        { piano, 2, { 0, 1, 2 } },
        { piano, 3, {} },       // an output stands there
        { piano, 1, { 1, 2 } },
        { piano, 1, {} },
        { master, 2, {} },
        { output2, 3, { 3, 4 } },
        { output2, 6, {} },
    };
    for (const auto& [channel, index, changed] : moves) {
        announced.clear();
        list->moveChannelToIndex(channel, index);
        // value(0) gives an empty list when nothing was announced, so {} in the table stands for a
        // move that is refused or has no effect.
        EXPECT_EQ(announced.value(0), changed) << index;
    }
    EXPECT_EQ(names(), (QStringList { "Inst 2", "Inst 1", "Aux 1", "Output 3-4", "Output 1-2", "Master 1" }));
}

TEST_F(ChannelLists, severalChannelsComeAndGoAtTheirIndexes)
{
    const ExpectedRefusal index("< count"), count("channels.count == indexes.count");
    const auto before = list->channels();
    // Removal indexes refer to the list before the call: piano, reverb and master go together,
    // without the later indexes shifting.
    list->removeObjectsFromChannelsAtIndexes({ 0, 2, 5 });
    EXPECT_EQ(list->channels(), (WsChannels { strings, output1, output2 }));
    // Insertion indexes refer to the finished list. Index 5 is valid although only three channels
    // are left, since piano and reverb bring the count to five before master goes in.
    list->insertObjectsInChannelsAtIndexes({ piano, reverb, master }, { 0, 2, 5 });
    EXPECT_EQ(list->channels(), before);
    EXPECT_EQ(announced, (QList<QList<qsizetype>> { { 0, 2, 5 }, { 0, 2, 5 } }));

    const LogCapture log;
    list->insertObjectsInChannelsAtIndexes({ piano }, { 7 });
    list->insertObjectsInChannelsAtIndexes({ piano, piano }, { 1 });
    list->removeObjectsFromChannelsAtIndexes({ 1, 1 });
    list->removeChannel(channelOf(WsChannelType::Aux));
    EXPECT_EQ(list->objectInChannelsAtIndex(6), nullptr);
    EXPECT_EQ(list->channels(), before) << "wrong indexes change nothing";
}

TEST_F(ChannelLists, channelsAreFoundByTheirIdentity)
{
    EXPECT_EQ(list->channelForChannelID(WsChannelID(WsChannelType::Instrument, 1)), strings);
    // The alias index is part of the identity, so an alias of strings doesn't find strings itself.
    EXPECT_EQ(list->channelForChannelID(*strings->channelID()->copyWithAliasIndex(1)), nullptr);
    EXPECT_EQ(list->indexOfObjectInChannels(channelOf(WsChannelType::Aux)), -1) << "equal, but another channel";

    const auto coming = channelOf(WsChannelType::Audio);
    list->addChannelsInOperation({ coming });
    EXPECT_EQ(list->channelForChannelID(*coming->channelID()), coming);
    list->removeChannelsInOperation({ coming });
    EXPECT_EQ(list->channelForChannelID(*coming->channelID()), nullptr);

    const Dictionary names { { piano->channelID(), "Piano" } };
    // The key is a different ID object from the one stored, so this lookup succeeds only if keys
    // compare by value, not by pointer.
    EXPECT_EQ(names.value(std::make_shared<WsChannelID>(WsChannelType::Instrument)), "Piano");
}

TEST_F(ChannelLists, aListReadsBackFromTheConcertsFolder)
{
    piano->setName("Grand/Piano");
    piano->setColor(QColor(10, 20, 30));
    piano->setShouldFilterSustain(true);
    piano->setControllerTransformOut(74);
    piano->setMIDIOutputPort(WsMIDIPortReference::all());
    piano->setMIDIOutputChannel(5);
    piano->setMIDIOutputProgram(48);
    piano->setTransformGraphControlPoints({ { 0, 1 }, { 1, 0 } });
    auto& layer = *piano->keyboardLayer();
    layer.setNoteRange({ 60, 12 });
    layer.setTransposition(-12);
    layer.setVelocityResponseGraph({ { 0, 0.5 }, { 1, 1, true, 0.25, 0.75 } });
    layer.setMultitimbralSettings({ { 1, 10 } });

    FileWrapper directory;
    WsSplitKeyedArchiver archiver(directory);
    archiver.setDelegate(this);
    // The same list is written twice: whole into "base", and as channel identities supplied by the
    // delegate into "selection".
    for (const bool isExternal : { false, true }) {
        list->setIsExternal(isExternal);
        archiver.openArchiveNamed(isExternal ? "selection" : "base");
        list->encodeWithCoder(archiver);
        archiver.closeArchive();
    }

    WsSplitKeyedUnarchiver unarchiver(directory);
    unarchiver.setDelegate(this);
    unarchiver.openArchiveNamed("base");
    // The local variable hides the method of the same name, hence the explicit this.
    const auto read = this->read(unarchiver, 0);
    unarchiver.closeArchive();
    ASSERT_NE(read, nullptr);
    ASSERT_NE(read, piano);
    EXPECT_TRUE(read->channelID()->isEqual(*piano->channelID()));
    EXPECT_EQ(read->UUID(), piano->UUID());
    for (const auto* key : { "name", "color", "shouldFilterSustain", "controllerTransformOut",
             "transformGraphControlPoints", "MIDIOutputPort", "MIDIOutputChannel", "MIDIOutputProgram",
             "keyboardLayer.name", "keyboardLayer.lowNote", "keyboardLayer.highNote", "keyboardLayer.transposition",
             "keyboardLayer.velocityResponseGraph" })
        EXPECT_EQ(read->valueForPath(key), piano->valueForPath(key)) << key;
    // Equal control points are not enough: the engine of the channel read back must hold graph
    // data too.
    EXPECT_NE(read->channelEngine()->transformGraphData(), nullptr);
    EXPECT_EQ(read->keyboardLayer()->multitimbralSettings(), layer.multitimbralSettings());
    // The layer must be tied to the engine of its own new channel, not to piano's.
    EXPECT_EQ(read->keyboardLayer()->channelEngine(), read->channelEngine());

    unarchiver.openArchiveNamed("selection");
    EXPECT_EQ(this->read(unarchiver, 0), piano) << "an external list leads to the channels that are there";
    unarchiver.closeArchive();

    const TemporaryFolder folder;
    const auto path = (folder.path() / "Concert").string();
    // A false result means the folder was written.
    ASSERT_FALSE(directory.write(QString::fromStdString(path)));
    // Converting the property list to XML makes the name searchable as text, and shows that its
    // slash survives. This needs plistutil on the machine running the test.
    const auto seen = outputOf("plistutil -f xml -i " + path + "/base.plist");
    EXPECT_NE(seen.find("Grand/Piano"), std::string::npos) << seen;
}

TEST_F(ChannelLists, whatIsNoListReadsAsNone)
{
    FileWrapper directory;
    WsSplitKeyedArchiver archiver(directory);
    archiver.openArchiveNamed("empty");
    archiver.closeArchive();
    archiver.openArchiveNamed("old");
    archiver.encodeObjectForKey(listOf(list->channels()), "Mixer_channels");
    archiver.closeArchive();

    WsSplitKeyedUnarchiver unarchiver(directory);
    unarchiver.openArchiveNamed("empty");
    EXPECT_EQ(std::make_shared<WsChannelList>()->initWithCoder(unarchiver), nullptr);
    unarchiver.closeArchive();
    unarchiver.openArchiveNamed("old");
    // A bare array of channels under this single key is still accepted as a list. Index 5 is the
    // last of the six, so the array has to come back in full length.
    EXPECT_NE(read(unarchiver, 5), nullptr);
    unarchiver.closeArchive();
}

}  // namespace
