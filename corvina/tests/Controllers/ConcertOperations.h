// What a user can do to a concert in its menus, strips and inspectors, and what may be heard of each operation. The
// concert is "Stage Keys" with a strip that two patches share, strips of a set and of the concert, and a looper.
#pragma once

#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/tests/Controllers/RandomConcert.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/model/files/FileWrapper.h"

// Changes a random concert the way a user would, one undo step at a time, and works out which
// nodes may sound different after each step. The operations are a table of entries; perform() goes
// to a random node, picks a strip there that suits the entry, runs it inside act() and collects
// the nodes within its reach, from which isReached() then answers. The place is shared state: an
// entry that carries a strip elsewhere puts its target there, so that the target is counted too.
// newConcert() extends the base concert and ends with an empty undo history.
inline namespace corvina_tests {

// Entries that need the document, mixer or patch list capture this; the others work from the Place
// and the Dice alone.
class ConcertOperations : public RandomConcert {
protected:
    // The nodes that may sound different afterwards.
    // Node: with those in it. Strip: all that play the strip. Sharing: all that play a strip of the node.
    enum class Reach { None, Node, Strip, Sharing, All };

    // The node and the strip for an operation. Both are chosen at random, and the strip suits the operation.
    struct Place {
        // This is current() after go(). An entry gets m_place by reference, so assigning
        // m_place.node changes at.node as well, while at.strip and at.editor stay.
        Node node;
        Channel strip;
        WsChannelStripEditor* editor;  // of the strip
    };
    // perform() uses the name, reach, run and suits. The last two fields state what has to be
    // accepted afterwards: "Delete a strip", for example, may silence a node or make it up to 3 dB
    // louder.
    struct Operation {
        const char* name;
        Reach reach;
        std::function<void(const Place&, Dice&)> run;
        // It filters the strips of the chosen node, not the nodes, so an operation may find no
        // strip where it is to be done.
        bool (WsAbstractChannel::*suits)() const = nullptr;  // null: any strip
        bool maySilence = false;
        double mostGain = 0;  // in dB, by which it can make a node louder
    };
    // 100 dB is a factor of 100,000 in amplitude, so as a limit it lets practically any increase
    // pass.
    static constexpr double anyGain = 100;     // the user chooses the level
    static constexpr double interference = 3;  // two strips that play the same note can be softer than one of them

    // An entry that ends early keeps the defaults of Operation: any strip, no silence, 0 dB of
    // gain. With below(n) giving 0 to n - 1, "Volume" shifts 0 to 127 into the top byte; 127 << 24
    // is 2130706432, which still fits a signed 32-bit integer. "Transposition" gets -12 to 12, and
    // 3 - numChannels() turns 1 into 2 and 2 into 1.
    const std::vector<Operation> operations {
        // Values of strips
        {"Volume", Reach::Strip, [](const Place& at, Dice& dice) { at.editor->setVolume(dice.below(128) << 24); },
            nullptr, true, anyGain},
        {"Pan", Reach::Strip, [](const Place& at, Dice& dice) { at.editor->setPan(dice.below(128)); }, nullptr, false,
            3},
        {"Mute", Reach::Strip, [](const Place& at, Dice&) { at.editor->setMuted(!at.strip->isMuted()); }, nullptr, true,
            anyGain},
        {"Solo", Reach::Strip,
            [](const Place& at, Dice&) { at.editor->setSoloedExclusively(!at.strip->isSoloed(), false); }, nullptr,
            true, anyGain},
        {"Expression", Reach::Strip, [](const Place& at, Dice& dice) { at.editor->setExpression(dice.below(128)); },
            &WsAbstractChannel::hasExpression, true, anyGain},
        {"Name of a strip", Reach::None,
            [](const Place& at, Dice& dice) { at.editor->setName(QString::number(dice.below(100))); }},
        {"Color of a strip", Reach::None,
            [](const Place& at, Dice& dice) { at.strip->setColor(QColor::fromHsv(dice.below(360), 255, 255)); }},
        {"Icon of a strip", Reach::None, [](const Place& at, Dice& dice) { at.strip->setIconID(dice.below(20)); }},

        // Which keys a strip plays
        {"Transposition", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->keyboardLayer()->setTransposition(dice.below(25) - 12); },
            &WsAbstractChannel::isSoftware, false, 6},
        {"Lowest key", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->keyboardLayer()->setLowNote(dice.below(80)); },
            &WsAbstractChannel::isSoftware, true, anyGain},
        {"Highest key", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->keyboardLayer()->setHighNote(40 + dice.below(80)); },
            &WsAbstractChannel::isSoftware, true, anyGain},
        {"Lowest velocity", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->keyboardLayer()->setLowVelocity(dice.below(128)); },
            &WsAbstractChannel::isSoftware, true, anyGain},
        {"Velocity curve", Reach::Strip,
            [](const Place& at, Dice& dice) {
                // The curve starts between 0 and 0.99 and ends at 1: a roll of 37 gives {0, 0.37}.
                // Dividing by 100.0 matters, since an integer division would make each start 0.
                at.strip->keyboardLayer()->setVelocityResponseGraph({{0, dice.below(100) / 100.0}, {1, 1}});
            },
            &WsAbstractChannel::isSoftware, false, anyGain},

        // Routing
        {"Send", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->setSendOutputIndexForSlot(dice.below(4) - 1, dice.below(3)); },
            &WsAbstractChannel::hasSends, true, anyGain},
        {"Send amount", Reach::Strip,
            [](const Place& at, Dice& dice) {
                // Amounts go from 0 to 1 in steps of 0.1. Without the cast, the integer division
                // would leave just 0 and 1.
                at.editor->setSendVolumeForSlot(float(dice.below(11)) / 10, dice.below(2));
            },
            &WsAbstractChannel::hasSends, true, anyGain},
        {"Output", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->setOutputIndexIsBus(dice.below(4) - 1, dice.below(2)); },
            &WsAbstractChannel::hasSends, true, anyGain},

        {"Mono or stereo", Reach::Strip,
            [](const Place& at, Dice&) { at.editor->setNumChannels(3 - at.strip->numChannels()); }, nullptr, false, 6},

        // Plug-ins
        {"Channel EQ", Reach::Strip, [](const Place& at, Dice&) { at.strip->slotForEQCreateIfMissing(true); }},
        {"Remove a plug-in", Reach::Strip,
            [](const Place& at, Dice& dice) { at.strip->setCurrentPlugInForSlot(nullptr, dice.below(2)); }, nullptr,
            true, anyGain},
        {"Bypass a plug-in", Reach::Strip,
            [](const Place& at, Dice& dice) {
                // Rolled once and kept, because the plug-in that is looked up and the slot that is
                // bypassed must be the same.
                const int slot = dice.below(2);
                // With an empty slot, or a plug-in that is not loaded, the operation changes
                // nothing.
                if (const auto plugIn = at.strip->currentPlugInForSlot(slot); plugIn && plugIn->isLoaded())
                    at.strip->setPlugInBypassedForSlot(!plugIn->isBypass(), slot);
            },
            nullptr, true, anyGain},
        {"Move a plug-in", Reach::Strip,
            [](const Place& at, Dice&) {
                // Slot 1 is empty on many a strip, and then nothing moves. newConcert() puts a
                // plug-in there on one strip.
                if (const auto plugIn = at.strip->currentPlugInForSlot(1))
                    at.strip->movePlugInToChannelSlotReplacing(plugIn, at.strip, 2, true);
            }},

        // Strips
        {"New instrument strip", Reach::None,
            [this](const Place& at, Dice&) { commandForStrip("addInstrumentChannelStrip", at); }, nullptr, false, 0},
        {"New audio strip", Reach::None,
            [this](const Place& at, Dice&) { commandForStrip("addAudioChannelStrip", at); }},
        {"New external strip", Reach::None,
            [this](const Place& at, Dice&) { commandForStrip("addExtInstChannelStrip", at); }},
        {"New aux strip", Reach::None, [this](const Place& at, Dice&) { commandForStrip("addAuxChannelStrip", at); }},
        {"Duplicate a strip", Reach::Strip, [this](const Place& at, Dice&) { commandForStrip("duplicate", at); },
            &WsAbstractChannel::isSoftware, false, 6},
        {"Delete a strip", Reach::Strip, [this](const Place& at, Dice&) { commandForStrip("delete_", at); }, nullptr,
            true, interference},
        {"Cut a strip", Reach::Strip, [this](const Place& at, Dice&) { commandForStrip("cut", at); }, nullptr, true,
            interference},
        {"Move a strip", Reach::Node,
            [this](
                const Place& at, Dice& dice) { carry(at.strip, "cut", m_place.node = dice.anyOf(nodes()), "paste"); },
            &WsAbstractChannel::isSoftware, true, anyGain},
        {"Reset a strip", Reach::Strip, [this](const Place& at, Dice&) { commandForStrip("resetChannelStrip", at); },
            nullptr, true, anyGain},

        {"Share a strip", Reach::Node,
            [this](const Place& at, Dice& dice) {
                // The assignment passes the target on and also records it. The source was noted
                // before the run, and the second noteReached() in perform() adds the target with
                // its descendants. "Move a strip" works in the same way.
                carry(at.strip, "copy", m_place.node = dice.anyOf(nodes()), "pasteAsAlias");
            },
            &WsAbstractChannel::canCreateAlias, false, anyGain},
        {"Load a setting", Reach::Strip, [this](const Place& at, Dice& dice) { loadSetting(*at.strip, dice); },
            &WsAbstractChannel::hasChannelStripSetting, true, anyGain},

        // Screen controls
        {"Mapping", Reach::None, [this](const Place&, Dice& dice) { editMappings(dice); }},
        {"Inspector of a screen control", Reach::None,
            [this](const Place&, Dice& dice) {
                editControl(dice, {"keyboardSensitivity"});  // changes how loud all patches are played
            }},

        {"Delete a screen control", Reach::None,
            [this](const Place&, Dice& dice) {
                // perform() returns to Edit mode after each run, so the entry need not do it.
                setMode(WsWindowMode::Layout);
                // Emptied first, so that the control added next is the whole selection when the
                // command comes.
                stage().removeAllKeyPluginElements();
                stage().addKeyPluginElement(dice.anyOf(stage().selectableViewItems()));
                // delete_ is also the command for strips and nodes, so the focus has to be on the
                // view whose selection is meant.
                window().standardWorkspaceController()->insertView()->performanceView()->setFocus();
                command("delete_");
            }},

        // Patches and sets
        {"New patch", Reach::None, [this](const Place& at, Dice&) { commandForNode("addPatch", at); }},
        {"New set", Reach::None, [this](const Place& at, Dice&) { commandForNode("addSet", at); }},
        {"Set from selection", Reach::Node,  // which leaves its old set, with the strips of that
            [this](const Place& at, Dice&) { commandForNode("addSetFromSelection", at); }, nullptr, false,
            interference},
        {"Duplicate a patch or set", Reach::None, [this](const Place& at, Dice&) { commandForNode("duplicate", at); }},
        {"Patch from selection", Reach::None,
            [this](const Place& at, Dice&) { commandForNode("newPatchFromSelection", at); }},
        {"Move a patch or set", Reach::Node,  // what others share with it comes back
            [this](const Place& at, Dice& dice) {
                if (at.node->isConcert())
                    return;  // cannot be cut, so another strip would be pasted
                commandForNode("cut", at);
                // m_place.node stays the node that was cut, not this target, because the moved
                // node is the one whose surrounding strips change.
                choose({dice.anyOf(nodes())});
                command("paste");
            },
            nullptr, true, interference},
        {"Drag a patch or set", Reach::Node,
            [this](const Place& at, Dice& dice) {
                choose({at.node});
                // If writeItems() gives nothing, there is no drop. Otherwise a roll of 0, one in
                // three, drops with Control held, and 1 or 2 without it.
                if (const auto dragged = list().writeItems({at.node}))
                    list().acceptDrop(*dragged, dice.below(3) ? Qt::NoModifier : Qt::ControlModifier,
                        {dice.anyOf(nodes())});
            },
            nullptr, true, interference},
        {"Share a patch or set", Reach::None,
            [this](const Place& at, Dice& dice) {
                if (at.node->isConcert())
                    return;
                // The copied node stays where it is, which is why the reach is None here but Node
                // for a move.
                commandForNode("copy", at);
                choose({dice.anyOf(nodes())});
                command("pasteAsAlias");
            }},
        {"Import a patch or set", Reach::None,
            [this](const Place& at, Dice&) {
                // The number of children is the index just past the last one, so the import is
                // appended to the concert. This Place is that of the patch list, not the one
                // above.
                WsPatchListController::Place end {document->concert(), document->concert()->numberOfChildren()};
                if (!at.node->isConcert())
                    list().addPatchSetWithURL(fileOf(at.node), end, false);
            }},
        {"Replace a patch", Reach::Sharing,  // the library does this
            [this](const Place& at, Dice& dice) {
                // Written before the selection changes. The source may be the very patch that is
                // going to be replaced.
                const auto file = fileOf(dice.anyOf(document->concert()->patches()));
                // loadPatch() is given just the file, so the selection decides what is replaced.
                choose({at.node});
                list().loadPatch(file);
            },
            nullptr, true, anyGain},
        {"Delete a patch or set", Reach::Sharing, [this](const Place& at, Dice&) { commandForNode("delete_", at); },
            nullptr, true, interference},
        {"Skip", Reach::None, [this](const Place& at, Dice&) { commandForNode("disableSelection", at); }},
        {"Name of a patch or set", Reach::None,
            [](const Place& at, Dice& dice) { at.node->setName(QString::number(dice.below(100))); }},
        {"Tempo", Reach::None,
            [this](const Place& at, Dice& dice) { setAttribute(at, "tempo", 60 + dice.below(120)); }},
        {"Time signature", Reach::None,
            [this](const Place& at, Dice& dice) { setAttribute(at, "timeSignatureNumerator", 2 + dice.below(5)); }},
        {"Program change", Reach::None,
            [this](const Place& at, Dice& dice) { setAttribute(at, "programChange", dice.below(128)); }},
        {"Deferred patch change", Reach::None,
            [this](const Place& at, Dice&) { setAttribute(at, "hasDeferredPatchChange", true); }},
        {"Instantly silence", Reach::None,
            [this](const Place& at, Dice&) { setAttribute(at, "hasInstantlyKillsPatches", true); }},
        {"Tuning", Reach::Node,
            [this](const Place& at, Dice& dice) {
                // The inspector is not told a node either; it edits the selected one.
                choose({at.node});
                editValue(list().patchListInspectors().tuning(), dice);
            },
            nullptr, false, interference},
        {"Pan law", Reach::All,
            [this](const Place&, Dice& dice) {
                // The pan law is set on the concert, whatever node was chosen. The strip and
                // editor can be null because setAttribute() reads the node alone.
                setAttribute({document->concert(), nullptr, nullptr}, "panLaw", dice.below(3));
            },
            nullptr, false, 6},
    };

    // Needs at least three patches, and at least two in the set of the last patch, for the indexes
    // used below.
    void newConcert() override
    {
        RandomConcert::newConcert();
        beginStep("New concert");
        const auto patches = document->concert()->patches();
        act([&] {
            // The mixer has to show this patch before one of its strips can be selected.
            choose({patches.first()});
            mixer().setSelectedChannels({patches.first()->channels().first()});
            // With the focus in the mixer, copy takes the strip and not the patch.
            mixer().setFocus();
            command("copy");
            // The second patch in the set of the last patch gets the alias, so one strip is played
            // from two places.
            choose({patches.last()->parent()->patches().at(1)});
            // Set again after choose(), so that the paste goes to the mixer too.
            mixer().setFocus();
            command("pasteAsAlias");
            // One tone belongs to the set of the first patch and the next to the concert, so
            // operations also meet strips that lie above a patch.
            addTone(*patches.first()->parent());
            addTone(*document->concert());
            EXPECT_TRUE(patches.at(2)->channels().first()->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), 1));
        });
        // The preparation cannot be undone, so undoing leads back to this concert at the furthest.
        undo().removeAllActions();
    }

    // Chooses where to do the operation, and does it as one step of undo.
    void perform(const Operation& operation, Dice& dice)
    {
        beginStep(operation.name);
        const auto node = dice.anyOf(nodes());
        // The mixer's strips are read next, so the node must be current by then.
        go(node);
        auto strips = mixer().stripControllers();
        // Without a predicate the condition is false and each strip stays. The list is a copy, so
        // the mixer keeps its strips.
        strips.removeIf([&](const auto& each) { return operation.suits && !(*each->channel().*operation.suits)(); });
        const auto strip = dice.anyOf(strips);
        // Nothing suitable was left to choose from; the step ends without a change.
        if (!strip) {
            return note("no strip for it");
        }
        // Filled before the first noteReached(), which reads the node and strip from here.
        m_place = {current(), strip->channel(), &mixer().editorForChannelStripDataSource(*strip)};
        note(m_place.node->name() + ", " + m_place.strip->name());
        m_reached.clear();
        // Noted before the run, because a node that loses the strip no longer plays it afterwards.
        noteReached(operation.reach);
        act([&] { operation.run(m_place, dice); });
        setMode(WsWindowMode::Edit);
        // Noted again for nodes that play the strip only now. When a strip moves from patch A to
        // patch B, the first call adds A and this one B.
        noteReached(operation.reach);
    }
    // Whether the last operation was meant for the node.
    bool isReached(const Node& node) const { return m_reached.contains(node.get()); }

private:
    // An instrument that plays a soft sine.
    void addTone(WsAbstractNode& node)
    {
        const auto strip = document->mixerModel()->createChannelWithType(WsChannelType::Instrument);
        // Creating the strip does not yet place it; this puts it into the node.
        node.addChannelInteractively(strip, false);
        EXPECT_TRUE(strip->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
        // 40 in the top byte, 671088640, is less than a third of the 127 << 24 that "Volume" can
        // reach.
        strip->setLongVolume(40 << 24);
    }
    // Selects the strip and focuses the mixer before the command, since names such as "duplicate"
    // and "delete_" serve nodes as well.
    void commandForStrip(const char* name, const Place& at)
    {
        mixer().setSelectedChannels({at.strip});
        mixer().setFocus();
        command(name);
    }
    // The counterpart of commandForStrip(): choose() makes the node the selection, and the same
    // command names then act on it.
    void commandForNode(const char* name, const Place& at)
    {
        choose({at.node});
        command(name);
    }

    QString fileOf(const Node& node) const
    {
        // The name is fixed, so each export goes to the same path. Use the file before calling
        // this again.
        const auto path = QString::fromStdString((folder.path() / "Exported.patch").string());
        // A true result of write() means failure. The test is then marked as failed but goes on
        // with the path.
        EXPECT_FALSE(patchFile::packageOf({node}, *document)->write(path));
        return path;
    }

    // In the inspector.
    void setAttribute(const Place& at, const char* key, const QVariant& value)
    {
        // The inspectors show the selection, so the node must be chosen before the value is set.
        choose({at.node});
        list().patchListInspectors().attributes().setValueForKey(value, key);
    }

    // Adds to m_reached and removes nothing, so what perform() noted before the run survives the
    // second call.
    void noteReached(Reach reach)
    {
        for (const auto& node : nodes())
            if (isMeant(*node, reach))
                m_reached.insert(node.get());
    }
    bool isMeant(const WsAbstractNode& node, Reach reach) const
    {
        switch (reach) {
        case Reach::None: return false;
        // Descendants count because a set's strips also sound in its patches.
        case Reach::Node: return &node == m_place.node.get() || node.isDescendantOfNode(*m_place.node);
        case Reach::Strip: return plays(node, *m_place.strip);
        case Reach::Sharing:
            // Goes through the strips of the place's node and of those in it, and asks for each
            // whether the given node plays it. A patch elsewhere that shares one of them is thus
            // reached too.
            return std::ranges::any_of(m_place.node->allNodes(), [&](const auto& each) {
                return std::ranges::any_of(
                    each->channels(), [&](const auto& channel) { return plays(node, *channel); });
            });
        case Reach::All: return true;
        }
        return false;
    }
    // Strips are compared by instID and not by address, so two strip objects with the same instID
    // count as one. Both the signal flow and the effective channels are searched.
    static bool plays(const WsAbstractNode& node, const WsAbstractChannel& strip)
    {
        // A negative instID matches nothing. Without this check, two strips that both have -1
        // would pass for the same one.
        return strip.instID() >= 0
            && std::ranges::any_of(node.signalFlowChannels() + node.effectiveChannels(),
                [&](const auto& each) { return each->instID() == strip.instID(); });
    }

    Place m_place;
    // The pointers serve as keys and are not followed, so an entry may outlast its node.
    QSet<const WsAbstractNode*> m_reached;
};

}  // namespace corvina_tests
