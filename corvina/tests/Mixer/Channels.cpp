/*
 * Checks the channel model by its values, notifications and undo steps, without listening to any
 * sound. The fixture supplies an open document with a patch, a mixer and an undo history. A test
 * typically changes a channel, then compares what the channel says with what the mixer finds by ID
 * and, in places, with the strip that the engine's project holds under the same instID. Many tests
 * empty the history first, so that a single undo covers exactly the step in question; those that
 * need several steps within one event switch off the grouping by event.
 */
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

class Channels : public testing::Test, protected OpenConcert {
protected:
    // Hides the inherited add, so tests put channels into the patch by default. A test that needs
    // another home has to call OpenConcert::add by its full name.
    std::shared_ptr<WsAbstractChannel> add(WsChannelType type) { return OpenConcert::add(type, patch); }
    std::shared_ptr<WsAbstractChannel> channel(WsChannelType type, int index = 0) const
    {
        return mixer()->channelForChannelID(WsChannelID(type, index));
    }

    NotificationCenter& center = NotificationCenter::defaultCenter();
};

TEST_F(Channels, aNewChannelLeadsToTheFirstOutputs)
{
    const auto piano = add(WsChannelType::Instrument);
    EXPECT_EQ(piano->name(), "Inst 1");
    EXPECT_EQ(piano->longVolume(), kPnVolumeUnity);
    EXPECT_EQ(piano->getOutputIndex()->index, 0);
    EXPECT_EQ(piano->signalFlowChannels(), WsChannels {channel(WsChannelType::Output)});
    EXPECT_EQ(channel(WsChannelType::Output)->signalFlowChannels(), WsChannels {mixer()->masterChannel()});
    EXPECT_EQ(document.concert()->countOfChannels(), 2) << "the outputs and the master";

    EXPECT_EQ(mixer()->channelForInstID(piano->instID()), piano);
    EXPECT_EQ(mixer()->channelForUUID(piano->UUID()), piano);
    EXPECT_EQ(document.getChannelObjectType(piano->instID()), StripObjectType::Instrument);
    // Indexes count from 0 although the name counts from 1, so "Inst 1" is found at index 0. An
    // index without a strip gives -1.
    EXPECT_EQ(document.getGInstIDForObjectTypeAtIndex(StripObjectType::Instrument, 0), piano->instID());
    EXPECT_EQ(document.getGInstIDForObjectTypeAtIndex(StripObjectType::Instrument, 1), -1);
}

TEST_F(Channels, settersAnnounceEveryFormOfTheValueAndCanBeUndone)
{
    struct Case {
        const char* key;
        QVariant value;
        QStringList announced;
        QVariant old;
    };
    // Volume and pan exist as an integer and as a float, mute and solo under two keys. Whoever
    // observes one form must hear of a change made through the other.
    const Case cases[] = {
        {"longVolume", 0x40000000, {"longVolume", "floatVolume"}, kPnVolumeUnity},
        {"intPan", -64, {"intPan", "floatPan"}, 0},
        {"expression", 3, {"expression"}, 127},
        {"muted", true, {"muted", "isMuted"}, false},
        {"soloed", true, {"soloed", "isSoloed"}, false},
        {"numChannels", 1, {"numChannels"}, 2},
        {"iconID", 7, {"iconID"}, 51},
    };
    const auto aux = add(WsChannelType::Aux);
    for (const int pan : {1, 0})  // the first edit also announces that the strip is no longer as it was
        aux->setIntPan(pan);
    for (const auto& [key, value, forms, old] : cases) {
        undo.removeAllActions();
        QStringList announced;
        const auto observation = aux->observeKeys([&](const QString& changed) { announced << changed; });
        EXPECT_EQ(aux->valueForKey(key), old) << key;
        EXPECT_TRUE(aux->setValueForKey(value, key));
        // Setting the same value again still succeeds but must announce nothing, otherwise the
        // keys would appear twice in the list. The lists are sorted because the order of the
        // announcements isn't part of the rule.
        EXPECT_TRUE(aux->setValueForKey(value, key));
        announced.sort();
        auto expected = forms;
        expected.sort();
        EXPECT_EQ(announced, expected);
        EXPECT_EQ(aux->valueForKey(key), value);
        undo.undo();
        EXPECT_EQ(aux->valueForKey(key), old) << key;
        undo.redo();
        EXPECT_EQ(aux->valueForKey(key), value) << key;
    }
}

TEST_F(Channels, eventsChangeValuesToo)
{
    const auto piano = add(WsChannelType::Instrument);
    int announced = 0;
    const auto observation = piano->observe("floatVolume", [&](const auto&) { ++announced; });
    const auto muted = piano->observe("isMuted", [&](const auto&) { ++announced; });
    // Status 0xB0 with controller 7 is the MIDI volume, here with a 32-bit value; status 0x50 sets
    // the parameter whose index is in data1. What the events did is looked at after compile, when
    // each of the two observers must have been called once.
    PnSendCorvinaEvent(document.pelionDocument(), piano->instID(), {.status = 0xB0, .data1 = 7, .value = 0x20000000});
    PnSendCorvinaEvent(document.pelionDocument(), piano->instID(), {.status = 0x50, .data1 = kPnMute, .value = 1});
    document.compile();
    EXPECT_EQ(announced, 2);
    EXPECT_EQ(piano->longVolume(), 0x20000000);
    EXPECT_TRUE(piano->isMuted());
}

// As when undo first shows the patch in which the strip was muted.
TEST_F(Channels, switchesThatWereJustChangedByPlayingCanBeSetBack)
{
    const auto piano = add(WsChannelType::Instrument);
    const auto project = document.pelionDocument();
    // The events switch mute and solo on in the project, and no compile follows to tell the
    // channel. A setter that compared the new value with the channel's own idea of it might find
    // them equal and do nothing, so the project is checked as well.
    for (const int32_t index : {kPnMute, kPnSolo})
        PnSendCorvinaEvent(project, piano->instID(), {.status = 0x50, .data1 = uint8_t(index), .value = 1});
    piano->setMuted(false);
    piano->setSoloed(false);
    document.compile();
    EXPECT_FALSE(piano->isMuted() || PnStripGetParam(project, piano->instID(), -1, kPnMute));
    EXPECT_FALSE(piano->isSoloed() || PnStripGetParam(project, piano->instID(), -1, kPnSolo));
}

TEST_F(Channels, inputsAndOutputsComeToLifeWhenTheyAreChosen)
{
    const auto voice = add(WsChannelType::Audio);
    EXPECT_FALSE(voice->getInputIndex()) << "no microphone is heard before it is asked for";
    QStringList inputs;
    const auto observation =
        center.addObserver(WsAbstractChannel::inputChangedNotification, voice, [&](const auto& change) {
            for (const auto& channel : change.newChannels)
                inputs << channel->name();
        });
    // An index counts pairs while the channel is stereo and single inputs once it is mono. Index 1
    // is therefore announced as "Input 3-4", but after the change to one channel it means the
    // second input, which belongs to the first input strip.
    voice->setInputIndexIsBus(1, false);
    voice->setNumChannels(1);
    EXPECT_EQ(voice->inputChannels(), WsChannels {channel(WsChannelType::Input, 0)}) << "the device's second input";
    voice->setInputIndexIsBus(3, true);
    voice->setOutputIndexIsBus(1, false);
    voice->setOutputIndexIsBus(5, true);
    // Bus names count from 1, so index 3 is "Bus 4". The list holds just the two chosen inputs:
    // the change to mono added none.
    EXPECT_EQ(inputs, (QStringList {"Input 3-4", "Bus 4"}));
    EXPECT_EQ(voice->signalFlowChannels(),
        (WsChannels {channel(WsChannelType::Bus, 3), channel(WsChannelType::Bus, 5)}));
    EXPECT_EQ(channel(WsChannelType::Bus, 5)->signalFlowUseCount(), 1);

    EXPECT_TRUE(document.concert()->hasUnusedChannels()) << "nothing leads to Output 3-4 any more";
    // One undo takes back everything since the start, the adding of the channel included. The redo
    // must end at the last input and output chosen, not at those passed through on the way.
    undo.undo();
    EXPECT_EQ(mixer()->channelForUUID(voice->UUID()), nullptr);
    undo.redo();
    EXPECT_EQ(voice->getInputIndex()->index, 3);
    EXPECT_EQ(voice->getOutputIndex()->index, 5);
}

TEST_F(Channels, aDeletedChannelComesBackWithItsSettings)
{
    const auto aux = add(WsChannelType::Aux);
    aux->setName("Reverb");
    aux->setLongVolume(0x33000000);
    aux->setInputIndexIsBus(2, true);
    aux->setMuted(true);
    // Kept because the channel loses it: a deleted channel reports -1, while the project is asked
    // under the old number whether the strip is gone or back.
    const auto instID = aux->instID();
    undo.removeAllActions();

    patch->deleteChannelInteractively(aux, true);
    EXPECT_FALSE(PnStripExists(document.pelionDocument(), instID));
    EXPECT_EQ(mixer()->channelForUUID(aux->UUID()), nullptr);
    EXPECT_EQ(mixer()->createChannelWithType(WsChannelType::Aux)->index(), 1) << "the number may be needed again";
    // The second round checks that a redone deletion can be undone just as well as the first one.
    for (int round = 0; round < 2; ++round) {
        undo.undo();
        EXPECT_EQ(mixer()->channelForUUID(aux->UUID()), aux);
        EXPECT_EQ(aux->parent(), patch);
        EXPECT_EQ(aux->longVolume(), 0x33000000);
        EXPECT_EQ(aux->getInputIndex()->index, 2);
        EXPECT_TRUE(PnStripGetParam(document.pelionDocument(), instID, -1, kPnMute));
        EXPECT_EQ(PnStripGetName(document.pelionDocument(), instID), "Reverb");
        undo.redo();
        EXPECT_EQ(aux->instID(), -1);
    }
}

TEST_F(Channels, aRefusedChannelCostsTheUserNothing)
{
    // Aux and external instrument channels use up the same supply as audio channels, so adding
    // them in turn leaves no room for audio. Instruments are counted separately and still have
    // room.
    for (int i = 0; mixer()->countOfAvailableChannelsOfType(WsChannelType::Audio) > 0; ++i)
        mixer()->createChannelWithType(i % 2 ? WsChannelType::Aux : WsChannelType::ExternalInstrument);
    EXPECT_GT(mixer()->countOfAvailableChannelsOfType(WsChannelType::Instrument), 0);
    undo.removeAllActions();
    // Without this the renaming and the refused channel would fall into one step, and the undo
    // below would take back both.
    undo.setGroupsByEvent(false);
    patch->setName("Grand");

    QString error;
    EXPECT_EQ(mixer()->createChannelWithType(WsChannelType::Audio, &error), nullptr);
    EXPECT_EQ(error, "Maximum number of channels reached.");
    // The refused creation still has to leave a step of its own in the history. If it left none,
    // this undo would take back the name "Grand".
    undo.undo();
    EXPECT_EQ(patch->name(), "Grand") << "the caller undoes the refusal, not what was before";
}

TEST_F(Channels, numbersRunOutOnlyWhenThereAreAsManyChannels)
{
    // A deleted channel's number is kept from new ones while others are free, as undo may need it.
    // After as many rounds as the limit, each number could be held that way, so the second half
    // succeeds only if those numbers are given out again.
    for (int i = 0; i < 2 * PnStripLimit(kPnInstStrip); ++i) {
        const auto channel = mixer()->createChannelWithType(WsChannelType::Instrument);
        ASSERT_TRUE(channel);
        mixer()->deleteChannel(channel);
    }
}

TEST_F(Channels, thatWereCutComeBackThoughPastedOnesNeededTheirNumbers)
{
    WsChannels cut;
    // Two thirds are cut and as many pasted, which can't be done with the free numbers alone. With
    // a limit of 90, for example, 60 are cut and 30 are free, so at least 30 of the 60 new
    // channels need a number from the cut ones.
    for (int i = 0; i < PnStripLimit(kPnInstStrip) * 2 / 3; ++i)
        cut.append(mixer()->createChannelWithType(WsChannelType::Instrument));
    const int available = mixer()->countOfAvailableChannelsOfType(WsChannelType::Instrument);
    undo.removeAllActions();
    undo.setGroupsByEvent(false);
    // Grouping by event is off, so each batch is bracketed by hand. The undo in the loop then
    // removes one batch of pasted channels, and the one after the loop reaches the cut.
    undo.beginUndoGrouping();
    mixer()->deleteChannels(cut);
    undo.endUndoGrouping();
    for (int round = 0; round < 3; ++round) {
        undo.beginUndoGrouping();
        for (qsizetype i = 0; i < cut.size(); ++i)
            ASSERT_TRUE(mixer()->createChannelWithType(WsChannelType::Instrument)) << round;
        undo.endUndoGrouping();
        // Returns the numbers that were borrowed. If a round kept any, later rounds or the final
        // undo would run short.
        undo.undo();
    }
    undo.undo();
    EXPECT_EQ(mixer()->countOfAvailableChannelsOfType(WsChannelType::Instrument), available);
    for (const auto& channel : cut)
        ASSERT_EQ(mixer()->channelForUUID(channel->UUID()), channel);
}

TEST_F(Channels, anAliasIsTheSameStripInAnotherPlace)
{
    const auto piano = add(WsChannelType::Instrument);
    const auto other = addPatch("Organ");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    // An alias made from an alias counts on from the original's: the first has index 1, this one
    // 2. It is added nowhere, so the piano still has a single alias.
    EXPECT_EQ(WsChannelAlias::aliasOfChannel(alias)->channelID()->aliasIndex(), 2);
    EXPECT_EQ(piano->countOfAliases(), 1);
    EXPECT_EQ(mixer()->channelForChannelID(*alias->channelID()), alias);

    QVariantList names;
    const auto observation =
        alias->observe("name", [&](const auto& change) { names << change.oldValue << change.newValue; });
    int posted = 0;
    const auto hearing = center.addObserver(
        WsAbstractChannel::keyboardLayerChangedNotification, alias, [&](const auto&) { ++posted; });
    // The name is set on the original and observed on the alias, the volume the other way round.
    // The keyboard layer is changed through the alias and announced for it.
    piano->setName("Grand");
    alias->setLongVolume(0);
    alias->keyboardLayer()->setLowNote(40);
    EXPECT_EQ(names, (QVariantList {"Inst 1", "Grand"}));
    EXPECT_EQ(piano->longVolume(), 0);
    EXPECT_GT(posted, 0);

    undo.removeAllActions();
    patch->deleteChannelInteractively(piano, true);
    EXPECT_EQ(other->countOfChannels(), 0) << "there is nothing that it could stand for";
    undo.undo();
    EXPECT_EQ(other->channels(), WsChannels {alias});
    EXPECT_EQ(alias->originalChannel(), piano);
    EXPECT_EQ(alias->instID(), piano->instID());
}

TEST_F(Channels, aStripRestsWithoutItsAliasUnlessTheCurrentPatchAlsoHasItElsewhere)
{
    const std::shared_ptr<WsAbstractNode> homes[] = {addPatch("Organ"), document.concert()};
    // The alias is in the current patch, the channel itself elsewhere. With its home in another
    // patch, deleting the alias leaves nothing to play it, so it rests. With its home in the
    // concert it stays active. Undo and redo have to switch it in the same way.
    for (const auto& home : homes) {
        SCOPED_TRACE(home->isConcert() ? "in the concert" : "in another patch");
        const auto voice = OpenConcert::add(WsChannelType::Audio, home);
        const auto alias = WsChannelAlias::aliasOfChannel(voice);
        patch->addChannelInteractively(alias, false);
        undo.removeAllActions();
        patch->deleteChannelInteractively(alias, true);
        EXPECT_EQ(voice->isActive(), home->isConcert());
        undo.undo();
        EXPECT_TRUE(voice->isActive());
        undo.redo();
        EXPECT_EQ(voice->isActive(), home->isConcert());
    }
}

TEST_F(Channels, aPanicLeavesTheMasterAsItWas)
{
    const auto project = document.pelionDocument();
    int panics = 0;
    const auto hearing = center.addObserver(WsDocument::panicNotification, &document, [&](const auto&) { ++panics; });
    // Tried in both states, because a panic that simply unmuted the master at its end would pass
    // when it wasn't muted before.
    for (const bool isMuted : {false, true}) {
        mixer()->masterChannel()->setMuted(isMuted);
        document.panicWithExternalInstrumentsAllNotesOff(true, false);
        EXPECT_EQ(PnStripGetParam(project, mixer()->masterChannel()->instID(), -1, kPnMute), isMuted);
    }
    EXPECT_EQ(panics, 2);
    WsDocument().panicWithExternalInstrumentsAllNotesOff(false, false);  // logs that it has no project
}

TEST_F(Channels, theFlagsOfAProjectAreThoseOfTheEngineFramework)
{
    QStringList announced;
    const auto observation = document.observeKeys([&](const QString& key) { announced << key; });
    document.setProject(true);
    EXPECT_EQ(announced.size(), 5);
    // Sets flag 3, while setProject has set flag 0. The loop goes through the whole range, so a
    // setter that touched a neighbouring flag would be noticed.
    document.setShouldCopyHalvernFiles(true);
    for (int flag = kPnIsProject; flag <= kPnCopiesLoops; ++flag)
        EXPECT_EQ(PnDocumentGetFlag(document.pelionDocument(), PnDocumentFlag(flag)), flag == 0 || flag == 3) << flag;
    EXPECT_TRUE(document.isProject() && document.shouldCopyHalvernFiles());
    EXPECT_FALSE(document.shouldCopyDrumwellFiles());
}

TEST_F(Channels, busesOfOldConcertsBecomeAuxes)
{
    // Adding a bus to the concert provokes this refusal, so it is declared as expected before the
    // old state is built.
    const ExpectedRefusal refusal("canAddChannelsOfType");
    const auto concert = document.concert();
    const auto bus = mixer()->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Bus, 4, true);
    bus->setName("Hall");
    bus->setLongVolume(0x12000000);
    concert->addChannelInteractively(bus, false);
    // Taking the document from the mixer and giving it back makes it go through the channels
    // again, and this is where the bus in the concert is replaced by an aux that listens to it.
    mixer()->setDocument(nullptr);
    mixer()->setDocument(&document);

    const auto aux = concert->channels().first();
    EXPECT_TRUE(aux->isAux());
    EXPECT_EQ(aux->name(), "Hall");
    EXPECT_EQ(aux->longVolume(), 0x12000000);
    EXPECT_EQ(aux->inputChannels(), WsChannels {bus});
    EXPECT_EQ(aux->getOutputIndex()->index, 0);
    // The volume has moved to the aux. Were it left on the bus too, the signal would be turned
    // down twice.
    EXPECT_EQ(bus->longVolume(), kPnVolumeUnity) << "it would fade the aux";
    const auto piano = add(WsChannelType::Instrument);
    piano->setOutputIndexIsBus(4, true);
    EXPECT_EQ(piano->signalFlowChannels(), (WsChannels {bus, aux}));
    // Even with a plain name on the bus itself, the menu name comes from the aux that hears it. A
    // bus without such an aux is numbered from 1, so index 5 reads "Bus 6".
    bus->setName("Bus");
    EXPECT_EQ(piano->nameForOutputBusAtIndex(4), "Hall");
    EXPECT_EQ(piano->nameForOutputBusAtIndex(5), "Bus 6");
}

}  // namespace
