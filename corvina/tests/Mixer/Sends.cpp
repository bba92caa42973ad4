// Sends and the signal flow that follows from them, without sound.
#include <cmath>
#include <random>

#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/base/Log.h"

namespace {

using enum WsChannelType;
using Channel = std::shared_ptr<WsAbstractChannel>;

// Changes sends, outputs and inputs on the models directly and checks which auxes get created,
// heard, activated and announced. The tests begin with one instrument in the patch that may create
// missing auxes, and a bus reaches whichever auxes listen to it. The mixer keeps counts of how
// often channels are used in the signal flow, and its audit compares them with a fresh search.
// Where activity matters, the engine has to deliver its pending work before a test reads it.
class Sends : public testing::Test, protected OpenConcert {
protected:
    Sends() { piano->setShouldCreateSignalFlowAuxes(true); }
    // The user settings outlive a test, so a value left here would decide where the next one gets
    // its auxes.
    ~Sends() override { UserSettings::standard().remove("createLocalAuxes"); }

    Channel bus(int index) const { return mixer()->channelForChannelID(WsChannelID(Bus, index)); }
    static void send(const Channel& channel, int bus, int slot = 0)
    {
        // The level is set only if the bus was accepted. Without a level above 0 the send would
        // not count as audible.
        EXPECT_TRUE(channel->setSendOutputIndexForSlot(bus, slot) && channel->setSendVolumeForSlot(0.5F, slot));
    }

    NotificationCenter& center = NotificationCenter::defaultCenter();
    Channel piano = add(Instrument, patch);
};

TEST_F(Sends, areAnnouncedAndUndone)
{
    // Otherwise the send to the unused bus would also create an aux.
    piano->setShouldCreateSignalFlowAuxes(false);
    piano->setIntPan(1);  // the first edit also announces that the strip is no longer as it was
    QStringList heard;
    const Observation observations[] = {
        piano->observe("numUsedSendSlots",
            [&](const auto& change) { heard << change.oldValue.toString() + '>' + change.newValue.toString(); }),
        center.addObserver(WsAbstractChannel::sendOutputChangedNotification, piano,
            [&](const auto& change) { heard << QString("output %1").arg(change.slot); }),
        center.addObserver(WsAbstractChannel::sendPropertyChangedNotification, piano,
            [&](const auto& change) { heard << QString("property %1").arg(change.slot); }),
        center.addObserver(WsAbstractChannel::signalFlowChangedNotification, piano,
            [&](const auto& change) { heard << (change.isNewMapping ? "new flow" : "flow"); }),
        center.addObserver(WsDocument::channelStateChangedNotification, &document,
            [&](const auto& change) { heard << (change.reason == WsChannelStateReason::SendChanged ? "state" : "?"); }),
    };
    const auto state = [&] {
        return std::tuple(piano->sendOutputIndexForSlot(2), piano->sendVolumeForSlot(2), piano->sendModeForSlot(2),
            piano->sendIsMutedForSlot(2));
    };
    // The calls and what each must announce, in order. Using slot 2 makes the number of used slots
    // go from 0 to 3, because it counts up to the highest slot in use and not just the filled
    // ones. Only a new bus changes the flow; level, mode and mute do not.
    const struct {
        std::function<bool()> edit;
        const char* action;
        const char* heard;
    } cases[] = {
        {[&] { return piano->setSendOutputIndexForSlot(5, 2); }, "Change Send", "0>3, new flow, output 2, state"},
        {[&] { return piano->setSendVolumeForSlot(90.0F / 127, 2); }, "Change Send Level", "property 2, state"},
        {[&] { return piano->setSendModeForSlot(SendMode::Pre, 2); }, "Change Send Mode", "property 2, state"},
        {[&] { return piano->setSendMutedForSlot(true, 2); }, "Change Send Mute", "property 2, state"},
    };
    for (const auto& [edit, action, announced] : cases) {
        SCOPED_TRACE(action);
        // Closes the action before, so that each edit gets its own undo step and name.
        endAction();
        heard.clear();
        const auto before = state();
        // Runs the edit twice. Both calls report success, but the expected list holds each
        // announcement once, so the second may announce nothing.
        EXPECT_TRUE(edit() && edit()) << "the second time changes nothing";
        const auto after = state();
        EXPECT_NE(after, before);
        EXPECT_EQ(heard.join(", ").toStdString(), announced);
        EXPECT_EQ(undo.undoActionName(), action);
        undo.undo();
        EXPECT_EQ(state(), before);
        // The redo also leaves the edit in place, so the later cases work on a slot that already
        // has its bus.
        undo.redo();
        EXPECT_EQ(state(), after);
    }
    // Levels are given as a fraction of 127, so 90 / 127 arrives as unity. The parameters of the
    // slots follow each other, hence the + 2 for slot 2.
    EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnSendVolume + 2), kPnVolumeUnity);

    heard.clear();
    // Two ranges of eight parameters with their ends and the number just after: 28 to 35 and 72 to
    // 79 stand for slots 0 to 7, so 35 - 28 = 7. 36 and 80 lie outside and must announce no send.
    for (const int moved : {28, 35, 36, 72, 79, 80})
        piano->parameterDidChange(moved);
    heard.removeAll("state");
    EXPECT_EQ(heard.join(", ").toStdString(), "property 0, property 7, property 0, property 7") << "moved by events";
}

TEST_F(Sends, slotsAndRoutesThatDoNotExistAreRefused)
{
    const auto voice = add(Audio, patch);
    endAction();
    const auto state = undo.state();
    const auto channels = mixer()->channels();
    // Slots run from 0 to 7; these are the neighbours on both sides and two far away.
    for (const int slot : {-1, 8, 28, INT_MAX}) {
        EXPECT_FALSE(piano->setSendOutputIndexForSlot(0, slot) || piano->setSendVolumeForSlot(1, slot)
            || piano->setSendModeForSlot(SendMode::Pre, slot) || piano->setSendMutedForSlot(true, slot));
        EXPECT_EQ(piano->sendOutputIndexForSlot(slot), -1);
        EXPECT_FALSE(piano->sendVolumeForSlot(slot) != 0 || piano->sendIsMutedForSlot(slot));
    }
    // -1 is a valid choice that means no bus, so the first refused value below is -2. At the upper
    // end it is 64.
    EXPECT_FALSE(piano->setSendOutputIndexForSlot(64, 0) || piano->setSendOutputIndexForSlot(-2, 0));
    // NAN fails ordinary range comparisons in both directions, so it needs a case of its own.
    EXPECT_FALSE(piano->setSendVolumeForSlot(NAN, 0) || piano->setSendModeForSlot(SendMode(3), 0));
    EXPECT_FALSE(piano->setOutputIndexIsBus(64, true) || piano->setOutputIndexIsBus(INT_MAX, false));
    EXPECT_FALSE(mixer()->masterChannel()->setSendOutputIndexForSlot(0, 0));
    voice->setInputIndexIsBus(64, true);
    voice->setInputIndexIsBus(INT_MAX, false);
    // The input setters are checked by their effect: the refused routes must leave the channel
    // without any input.
    EXPECT_FALSE(voice->getInputIndex());
    // Refused edits may not leave an empty undo step or a newly made channel behind.
    EXPECT_EQ(undo.state(), state);
    EXPECT_EQ(mixer()->channels(), channels);
    EXPECT_EQ(mixer()->nameForBusWithIndex(-1), "No Output");
}

TEST_F(Sends, anUnusedBusGetsItsAuxInTheSameStepOfUndo)
{
    for (const bool isLocal : {false, true}) {
        // The setting decides where the new aux goes: into the concert when off, into the patch
        // when on. The first round tries it with a send to bus 3, the second with the output to
        // bus 4.
        UserSettings::standard().setValue(isLocal, "createLocalAuxes");
        const int index = isLocal ? 4 : 3;
        endAction();
        const auto before = mixer()->auxChannels();
        EXPECT_TRUE(isLocal ? piano->setOutputIndexIsBus(index, true) : piano->setSendOutputIndexForSlot(index, 0));
        const auto auxes = patch->effectiveAuxesForBus(*bus(index));
        ASSERT_EQ(auxes.size(), 1);
        EXPECT_EQ(auxes[0]->parent()->isConcert(), !isLocal);
        EXPECT_TRUE(auxes[0]->isActive());
        EXPECT_TRUE(piano->signalFlowChannels().contains(auxes[0]));
        EXPECT_EQ(undo.undoActionName(), isLocal ? "Change Output" : "Change Send");
        // One undo takes back the route and the aux together; otherwise an aux without a source
        // would remain.
        undo.undo();
        EXPECT_EQ(mixer()->auxChannels(), before);
        EXPECT_EQ(bus(index)->signalFlowUseCount(), 0);
        undo.redo();
        EXPECT_EQ(patch->effectiveAuxesForBus(*bus(index)), auxes);
        // The bus has two users again: the piano that plays into it and the aux that listens.
        EXPECT_EQ(bus(index)->signalFlowUseCount(), 2);
        EXPECT_TRUE(mixer()->debugAuditSignalFlow());
    }
    send(piano, 3, 1);
    EXPECT_EQ(mixer()->auxChannels().size(), 2) << "one listens there already";

    // Uses up the auxes, so that the next unused bus cannot get one.
    while (mixer()->createChannelWithType(Aux)) {}
    QString error;
    EXPECT_FALSE(piano->setSendOutputIndexForSlot(9, 0, &error));
    EXPECT_EQ(error, "Maximum number of channels reached.");
    // The refused change to bus 9 must leave the slot on the bus it had.
    EXPECT_EQ(piano->sendOutputIndexForSlot(0), 3);
}

TEST_F(Sends, anAliasFlowsThroughTheAuxesOfItsOwnNode)
{
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    // Both auxes listen to bus 1 but in different patches, so they show whose node the alias
    // follows.
    const auto hall = addAux(patch, 1), room = addAux(other, 1);
    WsChannels announced;
    QStringList names;
    const Observation observations[] = {
        center.addObserver(WsAbstractChannel::signalFlowChangedNotification, alias,
            [&](const auto& change) { announced = change.newChannels; }),
        center.addObserver(WsAbstractChannel::sendOutputChangedNotification, alias,
            [&] { names << alias->nameForOutputBusAtIndex(1); }),
    };
    send(piano, 1);
    EXPECT_TRUE(announced.contains(room) && !announced.contains(hall));
    // The send itself was heard too; only the renaming below is of interest. Hall is not in the
    // alias's flow, so its new name may not be announced there.
    names.clear();
    hall->setName("Hall");
    room->setName("Room");
    EXPECT_EQ(names, QStringList {"Room"});

    const auto delay = addAux(document.concert(), 2);
    delay->setName("Delay");
    // The node now reaches the same aux in two ways, directly from the concert and through the
    // alias, and the name may still appear only once.
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(delay), false);
    EXPECT_EQ(alias->nameForOutputBusAtIndex(2), "Delay") << "it listens there once, not twice";
}

TEST_F(Sends, areAudibleWhileNothingOnTheWayIsShut)
{
    const auto first = addAux(document.concert(), 1), second = addAux(patch, 2);
    const auto output = mixer()->channelForChannelID(WsChannelID(Output, 0));
    // The send goes over bus 1 to the first aux, from there over bus 2 to the second and then to
    // the output. The second also sends back to bus 1, so the search has to end although the way
    // is a ring.
    send(piano, 1, 3);
    first->setOutputIndexIsBus(2, true);
    send(second, 1);  // a ring
    // Captures the channel by value, since the returned function runs after the parameter has
    // gone.
    const auto shut = [](const Channel& channel) { return [=] { channel->setMuted(true); }; };
    // Each case shuts one place. Volume 0 silences the send as well, because it is taken after the
    // fader; with Pre it survives even a muted channel. When the second aux plays into bus 1, the
    // ring has no way out to the output and the send is not heard, though nothing is muted.
    const struct {
        std::function<void()> edit;
        bool isOutputHeard;
        bool isSendHeard;
    } cases[] = {
        {[&] { piano->setName("Grand"); }, true, true},
        {[&] { piano->setOutputIndexIsBus(-1, false); }, false, true},
        {[&] { piano->setSendMutedForSlot(true, 3); }, true, false},
        {[&] { piano->setSendVolumeForSlot(0, 3); }, true, false},
        {[&] { piano->setLongVolume(0); }, false, false},
        {[&] { piano->setSendModeForSlot(SendMode::Pre, 3), piano->setMuted(true); }, false, true},
        {[&] { second->setOutputIndexIsBus(1, true); }, true, false},
        {shut(first), true, false},
        {shut(bus(2)), true, false},
        {shut(output), false, false},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        // Gives each case its own undo step, which is taken back at the end, so that no case
        // builds on another.
        endAction();
        one.edit();
        EXPECT_EQ(piano->isOutputSignalFlowAudible(), one.isOutputHeard);
        EXPECT_EQ(piano->isSendSignalFlowAudibleForSlot(3), one.isSendHeard);
        EXPECT_EQ(piano->isSignalFlowAudible(), one.isOutputHeard || one.isSendHeard);
        undo.undo();
    }
    EXPECT_TRUE(first->isSignalFlowAudible()) << "through the aux of the patch that is played";
}

TEST_F(Sends, theAuxOfASetPlaysWhenTheCurrentPatchMovesThere)
{
    const auto set = make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto hall = addAux(set, 1);
    // The patch is still outside the set, so the set's aux has no reason to play.
    EXPECT_FALSE(hall->isActive());
    document.concert()->moveChildToFolderAtIndex(patch, *set, 0);
    document.corvinaEngine()->mainThreadDeliverInDocument(&document);
    EXPECT_TRUE(hall->isActive());
}

TEST_F(Sends, theAuditFindsCountsThatHaveDrifted)
{
    // Announces a change that did not happen, with no former channels and the present ones as new.
    // They are counted once more than they are used, which the audit has to notice.
    center.post(WsAbstractChannel::signalFlowChangedNotification, piano, {{}, piano->signalFlowChannels()});
    LogCapture log;
    EXPECT_FALSE(mixer()->debugAuditSignalFlow());
    EXPECT_NE(log.take().find("counted 2, found 1"), std::string::npos);
}

TEST_F(Sends, countsStayRightThroughAnyRowOfEditsAndUndos)
{
    const auto concert = document.concert();
    const auto set = make<WsSet>(&document);
    concert->addSet(set);
    const WsNodes nodes {concert, set, patch, addPatch("Organ"), addPatch("Strings")};
    // A fixed seed, so that the same build repeats the same row and a reported step can be found
    // again.
    std::mt19937 random(11);
    // Gives 0 to count - 1. The count may not be 0, since the remainder would then be undefined;
    // withChannel checks this for nodes without channels.
    const auto below = [&](qsizetype count) { return int(random() % size_t(count)); };
    const auto node = [&] { return nodes[below(nodes.size())]; };
    const auto withChannel = [&](auto edit) {
        // The edit is copied because the returned function outlives this call. The channel is
        // passed on as an owning pointer, so it lives on even while the edit deletes it from its
        // node.
        return [&, edit] {
            if (const auto holder = node(); holder->countOfNormalChannels() > 0)
                edit(Channel(holder->channels()[below(holder->countOfNormalChannels())]));
        };
    };
    // Subtracting 1 from a random bus index adds -1, no bus, to the choices, so routes are also
    // removed.
    const std::function<void()> edits[] = {
        [&] {
            add(std::array {Instrument, Audio, Aux}[size_t(below(3))], node())
                ->setShouldCreateSignalFlowAuxes(below(2));
        },
        [&] { addAux(node(), below(4)); },
        withChannel([&](const Channel& one) { one->setSendOutputIndexForSlot(below(5) - 1, below(3)); }),
        withChannel([&](const Channel& one) { one->setOutputIndexIsBus(below(4) - 1, below(2)); }),
        withChannel([&](const Channel& one) { one->setInputIndexIsBus(below(4) - 1, below(2)); }),
        withChannel([&](const Channel& one) { one->setNumChannels(1 + below(2)); }),
        withChannel(
            [&](const Channel& one) { node()->addChannelInteractively(WsChannelAlias::aliasOfChannel(one), true); }),
        withChannel([&](const Channel& one) { one->parent()->deleteChannelInteractively(one, true); }),
        [&] {
            // Skips the concert and the set at the front, so only patches are moved.
            const auto moved = nodes[2 + below(3)];
            moved->parent()->moveChildToFolderAtIndex(
                moved, below(2) ? static_cast<WsAbstractFolder&>(*set) : *concert, 0);
        },
        [&] { UserSettings::standard().setValue(bool(below(2)), "createLocalAuxes"); },
        [&] { undo.canUndo() ? undo.undo() : void(); },
        [&] { undo.canRedo() ? undo.redo() : void(); },
    };
    endAction();
    // Makes this the point to which the undos at the end lead back.
    undo.removeAllActions();
    for (int step = 0; step < 1500; ++step) {
        const int edit = below(std::size(edits));
        edits[edit]();
        // Ends the action after each edit, so that a later undo takes back one edit and not a row
        // of them.
        endAction();
        ASSERT_TRUE(mixer()->debugAuditSignalFlow()) << "step " << step << ", edit " << edit;
    }
    // Going back is audited at each step too. At the end only the start is left, which had no aux.
    while (undo.canUndo()) {
        undo.undo();
        ASSERT_TRUE(mixer()->debugAuditSignalFlow());
    }
    EXPECT_TRUE(mixer()->auxChannels().isEmpty());

    // The deleted output is still the target of the piano, so its count has to be taken back by
    // the deletion.
    piano->setOutputIndexIsBus(9, false);
    concert->deleteChannelInteractively(mixer()->channelForChannelID(WsChannelID(Output, 9)), true);
    EXPECT_TRUE(mixer()->debugAuditSignalFlow()) << "an output has gone that was in use";
}

TEST_F(Sends, outputsAreAnnouncedWhenTheDeviceHasChanged)
{
    int count = 0;
    const auto observation = center.addObserver(WsMixerModel::outputsChangedNotification, mixer(), [&] { ++count; });
    center.post(audioDriverChangeNotification);
    EXPECT_EQ(count, 1);
}

}  // namespace

TEST_F(Sends, anAliasPlaysIntoTheGroupsOfItsOriginalUnlessItsPatchHasItsOwn)
{
    // The piano plays into the first and that one into the second. The third listens to a bus
    // nobody uses and shows that not simply the whole patch of the original is activated.
    const auto group = addAux(patch, 1), next = addAux(patch, 2), other = addAux(patch, 3);
    piano->setOutputIndexIsBus(1, true);
    group->setOutputIndexIsBus(2, true);
    const auto patchOfAlias = addPatch("Other");
    document.setCurrentNode(patchOfAlias);
    const auto deliver = [&] { document.corvinaEngine()->mainThreadDeliverInDocument(&document); };
    deliver();
    // The alias's patch is played and has no alias yet, so nothing leads to the group.
    EXPECT_FALSE(group->isActive());
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    patchOfAlias->addChannelInteractively(alias, false);
    deliver();
    EXPECT_TRUE(group->isActive() && next->isActive());
    EXPECT_TRUE(alias->isOutputSignalFlowAudible()) << "or else its feedback is not noticed";
    EXPECT_FALSE(other->isActive());
    // An aux in the alias's own patch on the same bus takes the place of the original's group.
    const auto own = addAux(patchOfAlias, 1);
    deliver();
    EXPECT_TRUE(own->isActive());
    EXPECT_FALSE(group->isActive()) << "it would be twice as loud";
    // Muting its own aux must silence the output; there is no falling back to the group of the
    // original.
    own->setMuted(true);
    EXPECT_FALSE(alias->isOutputSignalFlowAudible()) << "the other group does not play";
}

TEST_F(Sends, aBusChosenForAnAliasIsAlsoHeardInThePatchOfItsOriginal)
{
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    // This aux serves only its own patch. The bus chosen for the alias also holds for the piano,
    // whose patch has no listener on it and therefore has to get one.
    addAux(other, 1);
    EXPECT_TRUE(alias->setOutputIndexIsBus(1, true));
    EXPECT_EQ(patch->effectiveAuxesForBus(*bus(1)).size(), 1);
}

TEST_F(Sends, anAliasKeepsTheGroupsOfItsOriginalWhenTheirBusIsChosenAgain)
{
    addAux(patch, 1);
    addAux(patch, 2);
    piano->setOutputIndexIsBus(1, true);
    send(piano, 2);
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    // The buses are the ones already in use. The alias's patch has no aux on them, but the groups
    // of the original count as listeners, so no new aux may appear.
    EXPECT_TRUE(alias->setOutputIndexIsBus(1, true) && alias->setSendOutputIndexForSlot(2, 0));
    EXPECT_EQ(other->channels(), WsChannels {alias}) << "new auxes would have none of their effects";
}

TEST_F(Sends, anAliasPlaysIntoTheGroupsOfItsOriginalAfterAnUndo)
{
    const auto group = addAux(patch, 1), reverb = addAux(patch, 2);
    piano->setOutputIndexIsBus(1, true);
    send(piano, 2);
    const auto other = addPatch("Other");
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    const auto play = [&](const std::shared_ptr<WsPatch>& node) {
        document.setCurrentNode(node);
        document.corvinaEngine()->mainThreadDeliverInDocument(&document);
    };
    play(other);
    // Separates the setup from the two changes below, which then form one action that a single
    // undo takes back.
    endAction();
    piano->setOutputIndexIsBus(0, false);
    piano->setSendOutputIndexForSlot(-1, 0);
    // Goes to the original's patch and back, so that the activity is worked out afresh without the
    // routes.
    play(patch);
    play(other);
    EXPECT_FALSE(group->isActive() || reverb->isActive());
    undo.undo();
    // The undo restores the routes of the piano, and playing the alias's patch has to activate
    // both auxes again.
    play(other);
    EXPECT_TRUE(group->isActive() && reverb->isActive());
}
