// What patches take along when they are copied, and when they go to another concert in a file.
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Patchlist/ImportQuestions.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Builds one patch with two strips, maps two controls to them, sends the patch or a strip through
// an archive or an exported package, and looks at what arrives. mappingsOf turns the mappings of a
// node into one line of text, so a whole result is compared with allMappings at once. paste stays
// within the concert, while exported and import together carry nodes into another one.
class TravellingPatches : public testing::Test, protected OpenConcert {
protected:
    using Channel = std::shared_ptr<WsAbstractChannel>;
    using Delegate = WsUnarchiverDelegate;

    // The strips exist already when this body runs, as the base class with its patch and then the
    // members are set up before it.
    TravellingPatches()
    {
        grand->setName("Grand");
        // The import in the last test has to bring this same value back.
        grand->setLongVolume(0x41000000);
        voice->setName("Voice");
        // Voice stands on both sides of Grand, so a mapping that lands on the wrong channel or in
        // the wrong place changes the text. In allMappings the volume shows as 7 and the pan as
        // 10.
        map("Knob", {valueOf(voice, kPnVolume), valueOf(grand, kPnVolume), valueOf(voice, kPnPan)});
        map("Switch", {WsBypassParameterMapping::mappingWithChannelSlot(grand, 2)});
    }

    static std::shared_ptr<WsMapping> valueOf(const Channel& channel, int parameter)
    {
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, parameter);
    }
    void map(const QString& control, const WsMappings& mappings) const
    {
        patch->setParameterMappingsForPluginIdentity(mappings, control);
    }
    // "Knob: Voice 7, Grand 7": what each control drives, which has to follow the channel.
    static std::string mappingsOf(const WsAbstractNode& node)
    {
        QStringList controls;
        for (const char* control : {"Knob", "Switch"}) {
            QStringList targets;
            for (const auto& mapping : node.parameterMappingsForPluginIdentity(control)) {
                // The cast to a reference throws if a mapping is of another kind, so the test
                // fails instead of passing over it.
                const auto& parameter = dynamic_cast<const WsAbstractChannelParameterMapping&>(*mapping);
                // The name alone would prove little, since a copy still mapped to the channel of
                // the original would show the same one. The channel must therefore be one of this
                // very node, or the target reads "nothing".
                const bool isRight = node.channels().contains(parameter.channel()) && parameter.isAwakeInChannel();
                targets +=
                    isRight ? QString("%1 %2").arg(parameter.channel()->name()).arg(parameter.index()) : "nothing";
            }
            controls += QString("%1: %2").arg(control, targets.join(", "));
        }
        return controls.join("; ").toStdString();
    }
    static constexpr auto allMappings = "Knob: Voice 7, Grand 7, Voice 10; Switch: Grand 58";

    // The nodes are written as for copying in both cases. The type is given to the reading
    // delegate alone, which makes the difference between a copy and an alias.
    std::shared_ptr<WsAbstractNode> paste(Delegate::Type type)
    {
        // Declared before the archiver that gets its address, so it is destroyed after it. The
        // same holds for the reading delegate below.
        WsArchiverDelegate writing(&document, Delegate::CopyNodes);
        WsKeyedArchiver archiver;
        archiver.setDelegate(&writing);
        WsAbstractNode::encodeNodesWithCoder({patch}, archiver);
        Delegate reading(&document, type);
        WsKeyedUnarchiver unarchiver(archiver.finishEncoding());
        unarchiver.setDelegate(&reading);
        const auto node = WsAbstractNode::decodeNodesWithCoder(unarchiver).value(0);
        document.concert()->addPatch(node);
        return node;
    }
    QString exported(const WsNodes& nodes)
    {
        // The name is fixed, so a second export in the same test would go to the same path.
        const auto path = QString::fromStdString((folder.path() / "Exported.patch").string());
        // A true result of write counts as a failure. The path is returned even then, as the
        // expectation does not end the test.
        EXPECT_FALSE(patchFile::packageOf(nodes, document)->write(path));
        return path;
    }
    static WsNodes import(const QString& path, OpenConcert& concert)
    {
        // Has to outlive a single read: the first one may leave a question here, and the next one
        // finds the answer in the same object.
        ImportQuestions questions;
        WsNodes nodes;
        // Reads again as long as nothing came and ask returns true. When it returns false, as
        // after "Cancel", the empty list goes to the caller and the concert gets no patch.
        do {
            nodes = patchFile::read(path, concert.document, questions,
                [](Coder& coder) { return WsAbstractNode::decodeNodesWithCoder(coder); });
        } while (nodes.isEmpty() && questions.ask());
        for (const auto& node : std::as_const(nodes))
            concert.document.concert()->addPatch(node);
        return nodes;
    }

    TemporaryFolder folder;
    // Grand is added before Voice, which makes it channels()[0]. The tests count on that place in
    // the copies, too.
    Channel grand = add(WsChannelType::Instrument, patch);
    Channel voice = add(WsChannelType::Audio, patch);
};

TEST_F(TravellingPatches, keepTheirMappings)
{
    ASSERT_EQ(mappingsOf(*patch), allMappings);
    const auto copy = paste(Delegate::CopyNodes);
    EXPECT_EQ(mappingsOf(*copy), allMappings);
    // A copied channel needs an index of its own, or it could not be told from Grand in the same
    // concert.
    EXPECT_NE(copy->channels()[0]->channelID()->index(), grand->index());

    const auto twin = paste(Delegate::AliasNodes);
    EXPECT_EQ(mappingsOf(*twin), allMappings);
    // The twin has strips of its own as well, but they refer back to the channels of the first
    // patch.
    EXPECT_EQ(twin->channels()[0]->originalChannel(), grand);

    OpenConcert other;
    // The other concert has an instrument strip already. A mapping that ended up there would read
    // "nothing", as that strip is not in the imported patch.
    other.add(WsChannelType::Instrument, other.patch);
    const auto path = exported({patch});
    // The exported patch is a folder with a property list inside. It is turned into XML so that
    // keys and names can be searched as plain text.
    const auto archive = outputOf("cat '" + path.toStdString() + "/Piano/base.plist' | plistutil -i - -f xml");
    for (const char* text : {"parameterMappings", "channelStrip", "Grand"})
        EXPECT_NE(archive.find(text), std::string::npos) << text << " is for others to read, too";
    const auto imported = import(path, other);
    ASSERT_EQ(imported.size(), 1);
    EXPECT_EQ(mappingsOf(*imported[0]), allMappings);
    // Neither pasting nor exporting may have changed the patch they started from.
    EXPECT_EQ(mappingsOf(*patch), allMappings);

    // The patch may go and come back.
    other.document.concert()->removeChild(imported[0]);
    // The list still holds the node while it is out of the concert, so the same object comes back
    // with its mappings.
    other.document.concert()->addPatch(imported[0]);
    EXPECT_EQ(mappingsOf(*imported[0]), allMappings);
}

TEST_F(TravellingPatches, bringCopiedChannelsWithTheirMappingsToOtherPatches)
{
    WsArchiverDelegate writing(&document, Delegate::CopyChannels);
    // Only the strip is archived, not its patch, although the mappings are set on the patch. The
    // data is read twice below.
    const auto data = WsKeyedArchiver::archivedData(listOf(WsChannels {grand}), PropertyListFormat::Binary, &writing);
    for (const auto type : {Delegate::CopyChannels, Delegate::AliasChannels}) {
        Delegate reading(&document, type);
        // Each pass gets a fresh patch with its own organ, so the second type does not find the
        // mappings of the first.
        const auto target = addPatch("Other");
        const auto organ = add(WsChannelType::Instrument, target);
        organ->setName("Organ");
        target->setParameterMappingsForPluginIdentity(
            {WsBypassParameterMapping::mappingWithChannelSlot(organ, 2)}, "Switch");
        target->addChannelInteractively(
            objectsIn<WsAbstractChannel>(WsKeyedUnarchiver::unarchivedObject(data, &reading)).at(0), true);
        // Of the three targets of the knob only Grand comes along, since Voice was not copied. The
        // switch had a mapping here already, so the new one goes behind it.
        EXPECT_EQ(mappingsOf(*target), "Knob: Grand 7; Switch: Organ 58, Grand 58")
            << "the switch goes on showing the organ";
        // One comparison for both passes: an alias must have Grand as its original, a copy must
        // not.
        EXPECT_EQ(target->channels().last()->originalChannel() == grand, type == Delegate::AliasChannels);
    }
}

TEST_F(TravellingPatches, aSwellPedalThatAlsoDrivesACopiedChannelStillSendsExpressionOnce)
{
    map("Pedal", {WsSameAsInputMIDIParameterMapping::midiMappingWithIdentity("Pedal"), valueOf(grand, kPnPan)});
    // Counts the mappings that pass the pedal's own message on. Two of them would send it twice.
    const auto countPassingOn = [](const WsAbstractNode& node) {
        return std::ranges::count_if(node.parameterMappingsForPluginIdentity("Pedal"), &WsMapping::isAutoAssociate);
    };
    EXPECT_EQ(countPassingOn(*paste(Delegate::CopyNodes)), 1);

    WsArchiverDelegate writing(&document, Delegate::CopyChannels);
    const auto data = WsKeyedArchiver::archivedData(listOf(WsChannels {grand}), PropertyListFormat::Binary, &writing);
    const auto target = addPatch("Other");
    for (int copy = 1; copy <= 2; ++copy) {
        Delegate reading(&document, Delegate::CopyChannels);
        target->addChannelInteractively(
            objectsIn<WsAbstractChannel>(WsKeyedUnarchiver::unarchivedObject(data, &reading)).at(0), true);
        EXPECT_EQ(countPassingOn(*target), 1);
        // The first copy brings the passing on and the pan, which makes 2 mappings. The second
        // adds just its pan, which makes 3, of which still one passes on.
        EXPECT_EQ(target->parameterMappingsForPluginIdentity("Pedal").size(), 1 + copy);
    }
}

TEST_F(TravellingPatches, bringTheChannelsOfTheirAliasesAlong)
{
    // The file has both aliases, and the channel itself is left behind.
    WsNodes players;
    for (const char* name : {"First", "Second"}) {
        players.append(addPatch(name));
        // Both patches get an alias of Grand, whose own patch is not among the exported ones.
        players.last()->addChannelInteractively(WsChannelAlias::aliasOfChannel(grand), false);
    }
    const auto path = exported(players);

    OpenConcert other;
    {
        // Lives in this block only, so that its answer is gone before the next one is set up.
        const AlertAnswer answer("Cancel");
        EXPECT_TRUE(import(path, other).isEmpty());
        EXPECT_EQ(answer.messages(), QStringList("Imported Patch or Set Contains Alias"));
    }
    const AlertAnswer answer("Add");
    const auto imported = import(path, other);
    ASSERT_EQ(imported.size(), 2);
    // Gives null for a patch without channels, which the next line catches before the pointer is
    // used.
    const auto channel = imported[0]->channels().value(0);
    ASSERT_TRUE(channel);
    EXPECT_FALSE(channel->isAlias());
    EXPECT_EQ(channel->name(), "Grand");
    // The name and the volume can only come from the file, as this concert never had the channel.
    EXPECT_EQ(channel->longVolume(), 0x41000000);
    // The first alias has become the channel itself, and the second must now refer to that one
    // instead of making another.
    EXPECT_EQ(imported[1]->channels()[0]->originalChannel(), channel);

    // Now the concert has the channel, so there is no question.
    EXPECT_EQ(import(path, other).value(0)->channels().value(0)->originalChannel(), channel);
    // The messages are counted since "Add" was set up: one from the first import, none from the
    // repeated one.
    EXPECT_EQ(answer.messages().size(), 1);
}

}  // namespace
