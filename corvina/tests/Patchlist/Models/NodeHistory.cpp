/*
 * Random edits change a concert's tree, values, channels and mappings, and an XML archive is kept
 * for the undo state that an edit leads to. An edit that leaves the state number alone must leave
 * the archive alone too. Then everything is undone down to the first state and redone up again,
 * with the archive compared at each stop. The edits share one seeded generator, so drawing one
 * number more in any of them changes all that follow.
 */
#include <map>
#include <random>

#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "platform/model/archives/KeyedArchiver.h"

namespace {

// The first line in which two archives differ, both ways; empty when there is none.
std::string difference(const QByteArray& archive, const QByteArray& expected)
{
    // Equal archives have to leave here, because the loop below stops only at a difference.
    if (archive == expected)
        return {};
    const auto lines = archive.split('\n'), expectedLines = expected.split('\n');
    qsizetype i = 0;
    while (lines.value(i) == expectedLines.value(i))
        ++i;
    return (lines.sliced(std::max<qsizetype>(i - 9, 0), 9).join('\n') + "\nis " + lines.value(i) + " in place of "
        + expectedLines.value(i)).toStdString();
}

// Edits a concert at random, as a user might.
class NodeHistory : public ConcertForTests {
protected:
    // Gives 0 to count - 1. For a count of 0 it gives 0 and draws no number, so the remainder is
    // never taken by zero.
    int below(qsizetype count) { return count > 0 ? int(m_random() % unsigned(count)) : 0; }
    template <typename List>
    auto anyOf(const List& list)
    {
        // An empty list gives a default value, which is why a channel drawn from a node without
        // channels has to be checked before use.
        return list.value(below(list.size()));
    }

    // The patch list registers changes of the tree in this way.
    void insert(const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsAbstractFolder>& folder, int index)
    {
        folder->insertChildAtIndex(node, index);
        // The step calls remove(), which registers an insert() in turn: run by undo, that becomes
        // the step for redo. The lambda copies the pointers, so a node outside the tree lives on
        // with its step.
        undo.registerUndo([=, this] { remove(node, false); });
    }
    void remove(const std::shared_ptr<WsAbstractNode>& node, bool deleteChannels)
    {
        // Parent and index have to be read before the removal, as they tell undo where the node
        // belongs.
        const auto folder = node->parent();
        const int index = int(folder->indexOfChild(*node));
        folder->removeChildDeleteChannels(node, deleteChannels);
        undo.registerUndo([=, this] { insert(node, folder, index); });
    }
    void move(const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsAbstractFolder>& folder, int index)
    {
        const auto from = node->parent();
        const int oldIndex = int(from->indexOfChild(*node));
        from->moveChildToFolderAtIndex(node, *folder, index);
        undo.registerUndo([=, this] { move(node, from, oldIndex); });
    }

    void editTree()
    {
        const auto nodes = concert->allNodes();
        auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(anyOf(nodes));
        // When a patch was drawn the cast gives null, and the concert takes the place of the
        // folder.
        if (!folder)
            folder = concert;
        const auto node = anyOf(nodes);
        const int index = below(folder->numberOfChildren() + 1);
        // Up to 25 nodes only cases 0 to 3 come up and the tree can only grow. Above that, two
        // draws in six go to removal, which keeps the concert from growing without end.
        switch (below(nodes.size() > 25 ? 6 : 4)) {
        case 0:
        case 1:
            return insert(WsPatch::patchWithNameAndDocument(QString::number(below(99)), &document), folder, index);
        case 2:
            return insert(make<WsSet>(&document), concert, below(concert->numberOfChildren() + 1));
        case 3:
            if (node->isPatch())
                move(node, folder, index);
            return;
        default:
            if (node != concert)
                remove(node, below(2));
        }
    }

    void editValues()
    {
        const auto node = anyOf(concert->allNodes());
        switch (below(12)) {
        case 0: return node->setName(QString::number(below(99)));
        case 1: return node->setDisabled(below(2));
        case 2: return node->setTempo(float(60 + below(100)));
        case 3: return node->setHasTempo(below(2));
        // The second number is a power of two, so {3, 2} is 3/4.
        case 4: return node->setTimeSignature({1 + below(7), 2});
        case 5: return node->setHasTimeSignature(below(2));
        case 6: return node->setImagePath(QStringLiteral("/proc/self/") + (below(2) ? "maps" : "stat"));
        case 7: return concert->setPanLaw(below(4));
        case 8: return concert->setProgramChangeChannel(below(17));
        case 9: return concert->setFollowMIDITempo(below(2));
        case 10: return void(concert->reorderPatchChangeNumbers());
        default:
            if (const auto patch = std::dynamic_pointer_cast<WsPatch>(node))
                below(2) ? patch->setPatchChangeNumber(below(128)) : patch->setDefersPatchChange(below(2));
        }
    }

    void editChannels()
    {
        const auto node = anyOf(concert->allNodes());
        const auto channel = anyOf(node->channels());
        // Without a channel only 0 and 1 can come up, the edits that add strips; those from 2 on
        // use the channel.
        const int edit = below(channel ? 8 : 2);
        switch (edit) {
        case 0: return void(addStrip(*node, below(3) ? WsChannelType::Instrument : WsChannelType::Aux));
        case 1:
            return node->addChannelsInteractively(
                {mixer->strip(WsChannelType::Instrument), mixer->strip(WsChannelType::Audio)}, true);
        case 2: return node->deleteChannelInteractively(channel, true);
        case 3: return node->moveChannelToIndex(channel, below(node->countOfChannels()));
        case 4: return channel->setName(QString::number(below(99)));
        case 5: return channel->setColor(QColor::fromHsv(below(360), 255, 255));
        default:
            if (const auto layer = channel->keyboardLayer())
                edit == 6 ? layer->setKeyboardIndex(below(3) - 1) : layer->setLowNote(below(128));
        }
    }

    void editMappings()
    {
        const auto node = anyOf(concert->allNodes());
        const auto& identity = m_controls[size_t(below(3))];
        // With only three controls, five slots and six controller numbers, the edits keep meeting
        // filled slots, repeated mappings and slots past the end.
        const int slot = below(5);
        const auto channel = anyOf(node->channels());
        auto mapping = midi(below(6));
        if (channel && below(2))
            mapping = std::make_shared<ChannelMapping>(*channel, below(4));
        switch (below(12)) {
        case 0: return node->insertParameterMappingAtVirtualIndexForPluginIdentity(mapping, slot, identity);
        case 1: return node->removeVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 2: return node->newVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 3: return node->deleteVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 4: return node->moveVirtualMappingAtIndexToIndexForPluginIdentity(slot, below(5), identity);
        case 5: return node->convertToVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 6: return node->removeParameterMapping(mapping);
        case 7:
            return below(4) ? node->setParameterMappingsForPluginIdentity({mapping, midi(1)}, identity)
                            : node->removeAllParameterMappingsForPluginIdentity(identity);
        default: return node->setMappingAtIndexForPluginIdentity(mapping, slot, identity);
        }
    }

    // All that a saved concert holds of the nodes.
    QByteArray archive()
    {
        WsArchiverDelegate delegate(&document, WsArchiverDelegate::Concert);
        return KeyedArchiver::archivedData(variantOf(concert), PropertyListFormat::Xml, &delegate);
    }
    // Channels are in the twins of the nodes that hold them, and nowhere else.
    void expectThatTwinsAgree()
    {
        // A failed ASSERT leaves this function only, and the test that called it goes on.
        for (const auto& node : concert->allNodes()) {
            QSet<const WsKeyboardLayer*> layers, ofChannels;
            for (int keyboard = -2; keyboard < 4; ++keyboard)
                for (const auto& layer : node->keyboardLayersForIndex(keyboard))
                    layers.insert(layer.get());
            for (const auto& channel : node->channels()) {
                const auto engine = node->engineNode()->channelEngineForChannelID(channel->channelID());
                ASSERT_EQ(channel->parent(), node);
                ASSERT_EQ(engine, channel->channelEngine());
                if (channel->keyboardLayer())
                    ofChannels.insert(channel->keyboardLayer().get());
            }
            // These are sets of addresses, so the layers must be the very same objects. A channel
            // without a layer adds none.
            ASSERT_EQ(layers, ofChannels);
            ASSERT_EQ(document.nodeFromEngineNode(node->engineNode()), node);
        }
    }

private:
    // A fixed seed and a plain remainder give the same numbers on each run, whereas the
    // distributions of the standard library may differ between its implementations.
    std::mt19937 m_random {20260101};
    const std::shared_ptr<WsPluginIdentity> m_controls[3] {control("fader"), control("knob"), control("button")};
};

}  // namespace

TEST_F(NodeHistory, undoAndRedoLeadThroughEveryStateAgain)
{
    std::map<qint64, QByteArray> archives {{undo.state(), archive()}};
    const auto first = undo.state();
    for (int edit = 0; edit < 300; ++edit) {
        SCOPED_TRACE(edit);
        const auto before = undo.state();
        switch (below(5)) {
        case 0: editTree(); break;
        case 1: editValues(); break;
        case 2: editChannels(); break;
        default: editMappings();
        }
        endAction();
        auto after = archive();
        // The number stays the same when an edit registered nothing, and then the archive kept for
        // it must still hold.
        if (undo.state() == before)
            ASSERT_EQ(difference(after, archives[before]), "") << "what changes the concert can be undone";
        else
            archives[undo.state()] = std::move(after);
        if (below(20) == 0)
            undo.undo();  // the next edit begins another way
    }
    const auto last = undo.state();
    // One entry is the first state, so at least 150 edits must have led to a new one. With fewer,
    // the walk back and forth would prove little.
    ASSERT_GT(archives.size(), 150U);

    while (undo.canUndo()) {
        undo.undo();
        // For a number that was not kept, operator[] gives an empty archive and the comparison
        // fails.
        ASSERT_EQ(difference(archive(), archives[undo.state()]), "") << "undone to " << undo.state();
    }
    EXPECT_EQ(undo.state(), first);
    expectThatTwinsAgree();
    while (undo.canRedo()) {
        undo.redo();
        ASSERT_EQ(difference(archive(), archives[undo.state()]), "") << "done again to " << undo.state();
    }
    EXPECT_EQ(undo.state(), last);
    expectThatTwinsAgree();
}
