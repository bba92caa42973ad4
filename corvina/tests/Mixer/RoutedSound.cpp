// What is heard through sends, auxes and the further outputs of an instrument.
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/tests/SquareInstrument.h"

namespace {

using enum WsChannelType;
using Channel = std::shared_ptr<WsAbstractChannel>;

// The F suffix keeps this a float division, about 0.709; 90 / 127 in integers would be 0 and every
// send would be silent.
constexpr float unity = 90.0F / 127;

class RoutedSound : public PlayedConcert {
protected:
    // Measures what is already sounding, with no change made at the start.
    double peak()
    {
        return peakAfter([] {});
    }
    // A sampler that is heard through its first send alone.
    Channel addSender(const std::shared_ptr<WsAbstractNode>& node, int bus)
    {
        const auto channel = addSampler(node);
        // Output -1 takes the direct route away, so whatever is heard later must have come through
        // the send. With bus -1 the send leads nowhere either and the channel is silent.
        channel->setOutputIndexIsBus(-1, false);
        channel->setSendOutputIndexForSlot(bus, 0);
        channel->setSendVolumeForSlot(unity, 0);
        // Lets the mixer make the aux for the bus of the send by itself, so tests need not add
        // one.
        channel->setShouldCreateSignalFlowAuxes(true);
        return channel;
    }
    // The same catalogue index is offered in several forms, so the menu name has to decide as
    // well. Until the form with further outputs is chosen, multiOutputInstrument() is null and no
    // aux can be fed from the channel.
    static void chooseMultiOutputSampler(const Channel& channel)
    {
        for (const auto& offered : channel->sortedPlugInsFromSlot(0)) {
            if (offered->catalogueIndex() == plugIn("SAM1") && offered->menuName().endsWith("(Multi Output)"))
                EXPECT_TRUE(channel->setCurrentPlugInForSlot(offered, 0));
        }
    }
    // A sampler with further outputs.
    Channel addDrums(const std::shared_ptr<WsAbstractNode>& node)
    {
        const auto drums = add(Instrument, node);
        chooseMultiOutputSampler(drums);
        return drums;
    }
    // Has it play a tone through its first further output.
    void loadTone(const Channel& drums)
    {
        // The second argument is the further output that the tone goes to, and must equal the bus
        // of the aux that is meant to hear it.
        const auto instrument = writeSquareInstrument(folder.path(), 1);
        EXPECT_TRUE(drums->loadSettingFromFileForSlot(QString::fromStdString(instrument), 0));
        // Loading may still be going on when the call above returns, and a level measured before
        // it is done would be too low.
        waitForInstruments();
    }
    // The source needs its multi output form before this is called. Bus 0 and buses from
    // numMultiOutputs() upwards are refused, which would fail the expectation here.
    Channel addFedAux(const Channel& source, int bus, const std::shared_ptr<WsPatch>& node)
    {
        const auto aux = add(Aux, node);
        EXPECT_TRUE(aux->setSourceInstrument(source->multiOutputInstrument(), bus));
        return aux;
    }
    void waitForInstruments()
    {
        // Plays before it asks, so at least one stretch of 0.1 passes even if nothing is reported
        // as waiting.
        do {
            play(0.1);
        } while (PnRuntime::shared().instruments.progress().numWaiting > 0);
    }
};

TEST_F(RoutedSound, twoPatchesShareAnAuxThatIsHeardAsSoonAsItIsMade)
{
    const auto piano = addSender(patch, -1);
    EXPECT_EQ(peakAfter([&] { press(piano); }), 0);
    // The key is still held from the step before, so the new aux has to carry a tone that began
    // before it existed.
    const double level = peakAfter([&] { piano->setSendOutputIndexForSlot(2, 0); });
    EXPECT_GT(level, 0.02);
    // Without this the piano would go on sounding on bus 2 and add to the level of the organ
    // below.
    release(piano);

    const auto other = addPatch("Organ");
    const auto organ = addSender(other, -1);
    organ->setSendOutputIndexForSlot(2, 0);
    // Both patches send to bus 2, but only one aux may have been made. It is an ASSERT because
    // first() below needs an element.
    ASSERT_EQ(mixer()->auxChannels().size(), 1);
    select(other);
    EXPECT_NEAR(peakAfter([&] { press(organ); }), level, level / 100);
    EXPECT_EQ(peakAfter([&] { mixer()->auxChannels().first()->setMuted(true); }), 0);
}

TEST_F(RoutedSound, changingASendLeavesNoGapInAHeldTone)
{
    const auto piano = addSender(patch, -1);
    // Gives back the direct output that addSender took away, so a steady tone is heard while the
    // send changes beneath it.
    piano->setOutputIndexIsBus(0, false);
    const double level = peakAfter([&] { press(piano); });
    // Each change starts from the state that the one before it left: assigned to bus 1, turned
    // down, switched to Pre, muted, unmuted, moved to bus 2 and taken away. The order therefore
    // matters.
    const std::function<void()> changes[] = {
        [&] { piano->setSendOutputIndexForSlot(1, 0); },
        [&] { piano->setSendVolumeForSlot(0.3F, 0); },
        [&] { piano->setSendModeForSlot(SendMode::Pre, 0); },
        [&] { piano->setSendMutedForSlot(true, 0); },
        [&] { piano->setSendMutedForSlot(false, 0); },
        [&] { piano->setSendOutputIndexForSlot(2, 0); },
        [&] { piano->setSendOutputIndexForSlot(-1, 0); },
    };
    // The loop must go by reference, as the index in the failure message is the distance of the
    // element from the start of the array.
    for (const auto& change : changes) {
        play(1, change);
        EXPECT_LT(click(), level / 10) << &change - changes;
    }
}

TEST_F(RoutedSound, theAuxOfAPatchThatWasLeftYieldsItsBusToThatOfTheNewOne)
{
    // The tone belongs to the concert and not to a patch, so it goes on while patches are switched
    // and only the listening auxes change.
    const auto tone = addSender(document.concert(), 1);
    const auto second = addPatch("Second"), third = addPatch("Third");
    addAux(patch, 1);
    const auto next = addAux(second, 1);
    addAux(third, 2);
    const double level = peakAfter([&] { press(tone); });
    EXPECT_GT(level, 0.02);
    // The third patch has an aux on bus 2 alone. Nothing in it takes over bus 1, so the aux of the
    // patch that was left stays audible.
    EXPECT_NEAR(peakAfter([&] { select(third); }), level, level / 100) << "it rings out while nobody else listens";
    // Now two auxes have bus 1 as their input. If both listened, the level would be about twice as
    // high.
    EXPECT_NEAR(peakAfter([&] { select(second); }), level, level / 100) << "not doubled";
    // With this aux muted, the level after going back can only come from the aux of the first
    // patch.
    next->setMuted(true);
    EXPECT_NEAR(peakAfter([&] { select(patch); }), level, level / 100) << "it listens again";
    // The aux of the second patch is still muted, so this switch ends in silence. It is played for
    // a while first, so that the fade is over before the peak is expected to be exactly 0.
    play(1, [&] { select(second); });
    EXPECT_LT(click(), level / 10) << "the input fades";
    EXPECT_EQ(peak(), 0);
}

TEST_F(RoutedSound, theAuxOfAPatchThatWasLeftYieldsItsDrumToThatOfTheNewOne)
{
    const auto drums = addDrums(document.concert());
    loadTone(drums);
    addFedAux(drums, 1, patch);
    const double level = peakAfter([&] { press(drums); });
    EXPECT_GT(level, 0.02);
    const auto second = addPatch("Second");
    addFedAux(drums, 1, second);
    // Both auxes name output 1 of the same instrument, so hearing both would show as about twice
    // the level.
    EXPECT_NEAR(peakAfter([&] { select(second); }), level, level / 100) << "not doubled";
    EXPECT_NEAR(peakAfter([&] { select(patch); }), level, level / 100);
}

TEST_F(RoutedSound, aSamplerFeedsThreeAuxesThatAreOneGroup)
{
    const auto drums = addSampler(patch);
    EXPECT_FALSE(drums->multiOutputInstrument());
    // Declared before the observation, whose callback refers to it, so it is destroyed after it.
    // The last entry is the latest count reported.
    QList<int> used;
    const auto observation =
        drums->observe("numUsedMultiOutputs", [&](const auto& change) { used << change.newValue.toInt(); });
    chooseMultiOutputSampler(drums);
    const auto sampler = drums->multiOutputInstrument();
    ASSERT_TRUE(sampler);
    EXPECT_EQ(sampler, drums->currentPlugInForSlot(0));
    EXPECT_EQ(patch->effectiveMultiOutputInstruments(), std::vector {sampler});
    EXPECT_EQ(drums->numMultiOutputs(), 11);

    // Braced elements are evaluated from left to right, so the auxes are made for buses 3, 1 and 2
    // in that order. The mask below is sorted nonetheless.
    const WsChannels auxes {addFedAux(drums, 3, patch), addFedAux(drums, 1, patch), addFedAux(drums, 2, patch)};
    EXPECT_EQ(drums->usedMultiOutputMask(), (QList {1, 2, 3}));
    EXPECT_EQ(used.last(), 3);
    EXPECT_EQ(auxes[1]->sourceName(), "Inst 1 3-4");
    QList<WsGroupingPart> parts;
    for (const auto& channel : patch->channels())
        parts << channel->groupingPart();
    using enum WsGroupingPart;
    // The instrument opens the group and the auxes follow it: four channels give First, two Inner
    // and Last.
    EXPECT_EQ(parts, (QList {First, Inner, Inner, Last}));
    // Of the 11 outputs, 0 is the main one and 1 to 10 can feed an aux, so both calls are refused.
    // The line after shows that a refusal leaves the earlier source in place.
    EXPECT_FALSE(auxes[0]->setSourceInstrument(sampler, 0) || auxes[0]->setSourceInstrument(sampler, 11));
    EXPECT_TRUE(auxes[0]->isSourceValid());
    // An aux with one channel no longer fits its source, but it keeps naming it and still counts
    // as a user of bus 3.
    auxes[0]->setNumChannels(1);
    EXPECT_FALSE(auxes[0]->isSourceValid());

    // A bus and an instrument exclude each other as input: choosing the bus drops the instrument,
    // and choosing the instrument again further down clears the input index.
    auxes[2]->setInputIndexIsBus(0, true);
    EXPECT_TRUE(!auxes[2]->getSourceInstrument() && auxes[2]->sourceName().isEmpty());
    EXPECT_EQ(auxes[2]->groupingPart(), None);
    // What remains is the aux on bus 1 and the one on bus 3, although the latter is not valid.
    EXPECT_EQ(used.last(), 2);
    auxes[2]->setSourceInstrument(sampler, 2);
    EXPECT_FALSE(auxes[2]->getInputIndex());
    EXPECT_TRUE(mixer()->debugAuditSignalFlow());
    patch->deleteChannelInteractively(auxes[0], true);
    EXPECT_EQ(used.last(), 2);
}

TEST_F(RoutedSound, eachAuxHearsOnlyItsOwnBusAndFallsSilentWhileTheInstrumentIsElsewhere)
{
    const auto drums = addDrums(patch);
    const WsChannels auxes {addFedAux(drums, 1, patch), addFedAux(drums, 2, patch), addFedAux(drums, 3, patch)};
    // Opens one aux at a time and strikes the key anew for each, giving one character per aux:
    // "-x-" means that only the second was heard. Afterwards the last aux is the one left unmuted.
    const auto heardThrough = [&] {
        std::string heard;
        for (const auto& aux : auxes) {
            for (const auto& other : auxes)
                other->setMuted(other != aux);
            heard += peakAfter([&] { press(drums); }) > 0.01 ? 'x' : '-';
            release(drums);
        }
        return heard;
    };
    for (const auto& [bus, expected] : {std::pair(1, "x--"), {2, "-x-"}, {3, "--x"}}) {
        // Each round writes its instrument to a folder of its own, with the tone on the output of
        // that round.
        const auto path = writeSquareInstrument(folder.path() / std::to_string(bus), uint8_t(bus));
        drums->loadSettingFromFileForSlot(QString::fromStdString(path), 0);
        waitForInstruments();
        EXPECT_EQ(heardThrough(), expected);
    }

    const auto other = add(Instrument, patch);
    other->setLongVolume(0); // only the auxes are to be heard
    // Closes the action before and after the move, so that the single undo below takes back the
    // move and nothing else.
    endAction();
    ASSERT_TRUE(drums->movePlugInToChannelSlotReplacing(drums->multiOutputInstrument(), other, 0, false));
    endAction();
    EXPECT_FALSE(auxes[2]->isSourceValid());
    // The instrument still plays on output 3 and the aux for it is the one left open, so silence
    // here means that the aux does not follow the instrument to its new channel.
    EXPECT_LT(peakAfter([&] { press(other); }), 0.0001);
    release(other);
    undo.undo();
    EXPECT_EQ(auxes[2]->groupingPart(), WsGroupingPart::Last);
    EXPECT_EQ(heardThrough(), "--x");
}

TEST_F(RoutedSound, theClickIsAsLoudAsTheStripOfItsOutputSays)
{
    // At 240 beats a minute a beat falls every quarter of a second, so even a short measurement
    // contains clicks.
    PnSong_SetTempo(document.pelionDocument(), 240);
    UserSettings::standard().setValue(true, "metronomeEnabled");
    PnTransportStart(document.pelionDocument(), true);
    const double level = peak();
    EXPECT_GT(level, 0.1);
    const auto output = mixer()->getChannelWithTypeIndexCreateIfMissing(Output, 0, false);
    EXPECT_LT(peakAfter([&] { output->setLongVolume(0x30000000); }), level / 2);
    EXPECT_EQ(peakAfter([&] { output->setMuted(true); }), 0);
    // The setting is shared by the whole process and would otherwise make the metronome sound in
    // later tests.
    UserSettings::standard().remove("metronomeEnabled");
}

TEST_F(RoutedSound, aRouteToNowhereIsSilentAndKeptAndARingOfBusesCanBeLeftAgain)
{
    const auto piano = addSampler(patch);
    const auto first = addAux(patch, 0), second = addAux(patch, 1);
    piano->setOutputIndexIsBus(0, true);
    const auto direct = peakAfter([&] { press(piano); });
    EXPECT_GT(direct, 0.01);

    // Outputs count from 0, so their number is the first index that does not exist. The route is
    // accepted and kept, but nothing is heard.
    const int missing = mixer()->numOutputs();
    EXPECT_LT(peakAfter([&] { EXPECT_TRUE(first->setOutputIndexIsBus(missing, false)); }), 0.0001);
    EXPECT_EQ(first->getOutputIndex()->index, missing);

    first->setOutputIndexIsBus(1, true);
    // Closes the ring: the first aux feeds bus 1, the second takes it and feeds bus 0, which the
    // first takes again. No way leads to an output.
    EXPECT_LT(peakAfter([&] { second->setOutputIndexIsBus(0, true); }), 0.0001);
    EXPECT_FALSE(piano->isSignalFlowAudible());
    // The piano now passes bus 0, the first aux, bus 1 and the second aux on its way out, and
    // should be as loud as through one aux.
    EXPECT_NEAR(peakAfter([&] { second->setOutputIndexIsBus(0, false); }), direct, 0.01);
    EXPECT_TRUE(mixer()->debugAuditSignalFlow());
}

TEST_F(RoutedSound, anAuxKeepsItsSourceUntilThatIsBack)
{
    const auto drums = addDrums(patch);
    loadTone(drums);
    // Turns down the strip of the instrument itself, so that only what comes through the aux is
    // measured.
    drums->setLongVolume(0);
    const auto aux = addFedAux(drums, 1, patch);
    const auto heard = [&] {
        // Both a loss and its undo can change which instrument is loaded, so each measurement
        // waits first.
        waitForInstruments();
        const double level = peakAfter([&] { press(drums); });
        release(drums);
        return level;
    };
    const double level = heard();
    EXPECT_GT(level, 0.02);

    // Five ways to part the aux from its source: the plain form of the same plug-in, an empty
    // slot, and the deletion of the instrument, of the aux, or of both. The shared pointers held
    // here keep deleted channels usable for the checks.
    const std::function<void()> losses[] = {
        [&] { drums->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0); },
        [&] { drums->setCurrentPlugInForSlot(nullptr, 0); },
        [&] { patch->deleteChannelInteractively(drums, true); },
        [&] { patch->deleteChannelInteractively(aux, true); },
        [&] { patch->deleteAllChannelsInteractively(true); },
    };
    for (const auto& lose : losses) {
        SCOPED_TRACE(&lose - losses);
        // Starts a new action, so that undo takes back only the loss of this round.
        endAction();
        lose();
        EXPECT_FALSE(aux->isSourceValid());
        EXPECT_EQ(aux->sourceName(), "Inst 1 3-4");
        // An aux that stayed in the patch has left its group; one that was deleted has no parent.
        EXPECT_TRUE(aux->groupingPart() == WsGroupingPart::None || !aux->parent());
        EXPECT_EQ(heard(), 0);
        undo.undo();
        EXPECT_TRUE(aux->isSourceValid());
        EXPECT_EQ(aux->groupingPart(), WsGroupingPart::Last);
        EXPECT_NEAR(heard(), level, level / 100);
    }
}

TEST_F(RoutedSound, aNewInstrumentDoesNotTakeTheNumberThatAnAuxStillNames)
{
    auto drums = addDrums(patch);
    const auto aux = addFedAux(drums, 1, patch);
    // Gives up the test's own pointer to the instrument. Together with emptying the undo history,
    // which could bring the channel back, this leaves only the aux naming the old instrument.
    patch->deleteChannelInteractively(std::exchange(drums, nullptr), true);
    endAction();
    undo.removeAllActions();
    addDrums(patch);
    EXPECT_FALSE(aux->getSourceInstrument());
}

TEST_F(RoutedSound, anAliasOfAnInstrumentKeepsItsFurtherOutputs)
{
    const auto drums = addDrums(patch);
    const Channel auxes[] = {addFedAux(drums, 1, patch), addFedAux(drums, 2, patch)};
    const auto other = addPatch("Other");
    select(other);
    // Activity is brought up to date by this call, so it has to come between a change and the
    // isActive() checks that follow it.
    const auto deliver = [&] { document.corvinaEngine()->mainThreadDeliverInDocument(&document); };
    deliver();
    EXPECT_FALSE(auxes[0]->isActive() || auxes[1]->isActive());
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(drums), false);
    deliver();
    EXPECT_TRUE(auxes[0]->isActive() && auxes[1]->isActive());
    const auto own = add(Aux, other);
    deliver();
    // While the patch has its own aux on output 1, the borrowed one for that output rests; the one
    // on output 2 has no rival and stays active. Without a source the own aux no longer counts.
    for (const bool hasOwn : {true, false}) {
        own->setSourceInstrument(hasOwn ? drums->multiOutputInstrument() : nullptr, 1);
        deliver();
        EXPECT_EQ(auxes[0]->isActive(), !hasOwn) << "both would be twice as loud";
        EXPECT_TRUE(auxes[1]->isActive());
    }
}

TEST_F(RoutedSound, aFurtherOutputIsHeardInAllPatchesThatShareItsInstrument)
{
    const auto drums = addDrums(patch);
    loadTone(drums);
    const auto second = addPatch("Second"), third = addPatch("Third");
    for (const auto& other : {second, third})
        other->addChannelInteractively(WsChannelAlias::aliasOfChannel(drums), false);
    const auto levelIn = [&](const std::shared_ptr<WsPatch>& node) {
        select(node);
        const double level = peakAfter([&] { press(drums); });
        release(drums);
        return level;
    };
    // No aux exists yet, so this is the tone through the strip of the instrument itself. Every
    // round below expects the same level through an aux.
    const double level = levelIn(patch);
    EXPECT_GT(level, 0.02);
    WsChannels auxes;
    // The auxes add up over the rounds: first only the second patch has one, then the third as
    // well, then all. Each time every patch is played, including those without an aux of their
    // own.
    for (const auto& owner : {second, third, patch}) {
        auxes.append(addFedAux(drums, 1, owner));
        for (const auto& node : {patch, second, third}) {
            SCOPED_TRACE(owner->name().toStdString() + ": " + node->name().toStdString());
            EXPECT_NEAR(levelIn(node), level, level / 100);
            WsChannels active = auxes;
            active.removeIf([](const auto& aux) { return !aux->isActive(); });
            ASSERT_EQ(active.size(), 1) << "the others only ring out";
            // A patch that has its own aux must be heard through that one; otherwise it does not
            // matter which aux is active.
            const bool hasOwn = std::ranges::any_of(auxes, [&](const auto& aux) { return aux->parent() == node; });
            EXPECT_TRUE(!hasOwn || active[0]->parent() == node);
        }
    }
}

TEST_F(RoutedSound, theSoloOfAFurtherOutputSilencesNoPatchThatOnlySharesItsInstrument)
{
    const auto drums = addDrums(patch);
    const auto aux = addFedAux(drums, 1, patch);
    const auto second = addPatch("Second");
    second->addChannelInteractively(WsChannelAlias::aliasOfChannel(drums), false);
    const auto heardIn = [&](const std::shared_ptr<WsPatch>& node, const Channel& piano) {
        select(node);
        const bool isHeard = peakAfter([&] { press(piano); }) > 0;
        release(piano);
        return isHeard;
    };
    const auto piano = addSampler(patch), other = addSampler(second);
    aux->setSoloed(true);
    // The second round goes back to the first patch, to show that the solo works there again after
    // the other patch was played.
    for (int round = 0; round < 2; ++round) {
        EXPECT_FALSE(heardIn(patch, piano));
        EXPECT_TRUE(heardIn(second, other));
        EXPECT_TRUE(aux->isActive() && aux->isSoloed());
    }
}

TEST_F(RoutedSound, aCopiedAuxIsFedByTheCopyOfItsInstrument)
{
    const auto drums = addDrums(patch);
    const auto aux = addFedAux(drums, 2, patch);
    // Covers the source before the aux, the aux before its source, and the aux alone.
    for (const auto& copied : {WsChannels {drums, aux}, WsChannels {aux, drums}, WsChannels {aux}}) {
        WsArchiverDelegate writing(&document, WsArchiverDelegate::CopyChannels);
        const auto data = WsKeyedArchiver::archivedData(listOf(copied), PropertyListFormat::Binary, &writing);
        WsUnarchiverDelegate reading(&document, WsUnarchiverDelegate::CopyChannels);
        const auto copies = objectsIn<WsAbstractChannel>(WsKeyedUnarchiver::unarchivedObject(data, &reading));
        // Copies come in the order of the originals, so the index finds the counterpart. A channel
        // that was not copied stands for itself: an aux copied alone must still be fed by the
        // original instrument.
        const auto copyOf = [&](const Channel& one) {
            return copied.contains(one) ? copies.at(size_t(copied.indexOf(one))) : one;
        };
        // Starts at a value that is no valid bus, so the 2 expected below must have been written
        // by the call.
        int bus = -1;
        EXPECT_EQ(copyOf(aux)->getSourceInstrument(&bus), copyOf(drums)->multiOutputInstrument());
        EXPECT_EQ(bus, 2);
    }
}

}  // namespace
