/*
 * Tests what a node derives from its channels, and that it stays right while channels are added,
 * moved, changed, removed and brought back by undo. The tests start from a concert with one set
 * and one patch, change channels mostly through the interactive calls, and then look at engines,
 * keyboard layers, groups, signal flow, auxes or colors. What is effective for a patch includes
 * what its set and concert hold, so some tests change an outer node and look at the patch.
 * Notifications are gathered in one list in the order in which they come. The mixer's isFull flag
 * shows what happens when no channel can be made.
 */
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

class NodeChannels : public ConcertForTests {
protected:
    // Gives a plug-in that serves as an identity and nothing more. The pointer shares ownership of
    // an int and carries its address, so two of them living at once are never equal. It must not
    // be dereferenced, as no plug-in lies there.
    static std::shared_ptr<DfPlugIn> instrument()
    {
        const auto place = std::make_shared<int>();
        return std::shared_ptr<DfPlugIn>(place, reinterpret_cast<DfPlugIn*>(place.get()));
    }
    // What the node posts, in short.
    Observation hear(auto notification, const std::shared_ptr<WsAbstractNode>& node)
    {
        // The callback writes into the fixture through this, so the observation must not outlive
        // it; tests keep it in a local variable. Details of all kinds go into the same list as
        // std::any.
        return NotificationCenter::defaultCenter().addObserver(
            notification, node, [this](const auto& details) { heard.append(details); });
    }
    // The names of the node's own layers, without those of its set or concert; empty if there are
    // none.
    QString layersOf(const WsAbstractNode& node, int keyboard)
    {
        QStringList found;
        for (const auto& layer : node.keyboardLayersForIndex(keyboard))
            found.append(layer->name());
        return found.join(' ');
    }

    // The order matters, as members are initialized in the order of their declaration and the
    // patch is put into the set.
    std::shared_ptr<WsSet> set = addSet("Set");
    std::shared_ptr<WsPatch> patch = addPatch("Patch", *set);
    QList<std::any> heard;
    // The list must not be empty, and its last entry must be a change of channels, or the cast
    // throws.
    auto lastChange() const { return std::any_cast<WsAbstractNode::ChannelsChange>(heard.last()); }
};

}  // namespace

TEST_F(NodeChannels, comeAndGoWithAllThatBelongsToThem)
{
    const auto added = hear(WsAbstractNode::channelsAddedNotification, patch);
    const auto removed = hear(WsAbstractNode::channelsRemovedNotification, patch);
    // Channels become active when their node, or one that holds it, is current. The patch is made
    // current before channels are added, so the strips below must become active by being added.
    document.corvinaEngine()->setCurrentNode(patch->engineNode());
    const auto strip = addStrip(*set);
    const auto elsewhere = addStrip(*addPatch("Other", *concert));
    EXPECT_TRUE(strip->isActive) << "the set's channels play in its patches";
    EXPECT_FALSE(elsewhere->isActive);

    const auto first = addStrip(*patch), second = addStrip(*patch);
    // The second strip was added alone, behind the first, so the last notification names index 1.
    EXPECT_EQ(lastChange().indexes, (WsChannelList::Indexes {1}));
    // Those of the set come before the patch's own.
    EXPECT_EQ(patch->effectiveChannels(), (WsChannels {strip, first, second}));
    EXPECT_EQ(patch->engineNode()->channelEngineForChannelID(second->channelID()), second->channelEngine());
    patch->setMappingAtIndexForPluginIdentity(std::make_shared<ChannelMapping>(*first, 7), 0, control("fader"));
    patch->setLastSelectedChannels({first, second});
    // Ends the setting up here, so that the undo below takes back the deletion and leaves the two
    // channels in place.
    endAction();

    heard.clear();
    patch->deleteChannelInteractively(first, true);
    EXPECT_EQ(undo.undoActionName(), "Delete Channel");
    EXPECT_EQ(mixer->deleted, WsChannels {first});
    // Both kinds of notification land in the list; after clearing it, the last entry is that of
    // the removal.
    EXPECT_EQ(lastChange().channels, WsChannels {first});
    EXPECT_EQ(first->parent(), nullptr);
    EXPECT_FALSE(first->isActive);
    EXPECT_EQ(patch->engineNode()->channelEngineForChannelID(first->channelID()), nullptr);
    EXPECT_EQ(patch->lastSelectedChannels(), WsChannels {second});
    EXPECT_TRUE(patch->parameterMappingsForPluginIdentity(control("fader")).isEmpty());
    // It moves up from 1 to 0, the place that has become free.
    EXPECT_EQ(second->indexInParent(), 0);

    undo.undo();
    EXPECT_EQ(patch->channels(), (WsChannels {first, second}));
    // The mapping was removed together with its channel, so undo has to bring back both and
    // connect them.
    const auto mapping = patch->mappingForPluginIdentityAtIndex(control("fader"), 0);
    ASSERT_TRUE(mapping);
    EXPECT_EQ(std::static_pointer_cast<ChannelMapping>(mapping)->channel(), first) << "it follows its channel again";
    undo.redo();
    EXPECT_EQ(patch->channels(), WsChannels {second});

    patch->deleteAllChannelsInteractively(false);
    EXPECT_EQ(patch->engineNode()->channelName(), "") << "no name stays behind";
}

TEST_F(NodeChannels, severalAreAddedInTheirOrderBeforeOutputs)
{
    const auto output = mixer->strip(WsChannelType::Output);
    concert->addChannelInteractively(output, false);
    const auto a = addStrip(*concert);
    const auto b = mixer->strip(WsChannelType::Audio), c = mixer->strip(WsChannelType::Aux);
    const auto master = mixer->strip(WsChannelType::Master);
    concert->addChannelsInteractively({master, b, c}, false);
    // The list was a, output. Of the three that came in together, b and c go before the output in
    // the order given, and the master goes to the end although it was named first.
    EXPECT_EQ(concert->channels(), (WsChannels {a, b, c, output, master}));
    concert->moveChannelToIndex(c, 0);
    EXPECT_EQ(concert->channels(), (WsChannels {c, a, b, output, master}));
    // Place 4 is the master's. The move is refused as a whole; the channel does not go to the last
    // place that would be allowed, which is 2.
    concert->moveChannelToIndex(c, 4);
    EXPECT_EQ(c->indexInParent(), 0) << "never behind an output";
    // Outputs belong in the concert alone, and even there not when the second argument is true.
    EXPECT_TRUE(concert->canAddChannelsOfTypeInteractively(WsChannelType::Output, false));
    EXPECT_FALSE(concert->canAddChannelsOfTypeInteractively(WsChannelType::Output, true));
    EXPECT_FALSE(patch->canAddChannelsOfTypeInteractively(WsChannelType::Output, false));
}

TEST_F(NodeChannels, thoseOfOneInstrumentAreGrouped)
{
    using enum WsGroupingPart;
    const auto synth = instrument(), other = instrument();
    // Replaces the patch's channels by new strips of these types and sources and returns the part
    // that each plays in its group. The instrument is set before the strips are added, so that it
    // is known when they come in.
    const auto groups = [&](const QList<std::pair<WsChannelType, std::shared_ptr<DfPlugIn>>>& channels) {
        patch->deleteAllChannelsInteractively(false);
        WsChannels strips;
        for (const auto& [type, source] : channels) {
            const auto strip = mixer->strip(type);
            strip->instrument = source;
            strips.append(strip);
        }
        patch->addChannelsInteractively(strips, false);
        QList<WsGroupingPart> parts;
        for (const auto& strip : strips)
            parts.append(strip->groupingPart());
        return parts;
    };
    using enum WsChannelType;
    // A group starts at an instrument and goes on through the auxes that have the same source. Two
    // give First and Last, a third in the middle is Inner, and an instrument with no aux of its
    // own is None.
    EXPECT_EQ(groups({{Instrument, synth}, {Aux, synth}}), (QList {First, Last}));
    EXPECT_EQ(groups({{Instrument, synth}, {Aux, synth}, {Aux, synth}, {Instrument, other}}),
        (QList {First, Inner, Last, None}));
    // Audio channels start no group even if the source is the same, and two channels without any
    // source do not belong together.
    EXPECT_EQ(groups({{Audio, synth}, {Aux, synth}, {Instrument, nullptr}, {Aux, nullptr}}),
        (QList {None, None, None, None}));
}

TEST_F(NodeChannels, layersStandInTheOrderOfTheirChannels)
{
    std::vector<std::shared_ptr<Strip>> strips;
    for (const auto* name : {"a", "b", "c"}) {
        strips.push_back(addStrip(*patch));
        strips.back()->setName(name);
    }
    EXPECT_EQ(layersOf(*patch, 0), "a b c");
    EXPECT_EQ(patch->engineNode()->channelName(), "a");
    // The layer leaves one keyboard for the other while its channel stays where it is.
    strips[1]->keyboardLayer()->setKeyboardIndex(1);
    EXPECT_EQ(layersOf(*patch, 0), "a c");
    EXPECT_EQ(layersOf(*patch, 1), "b");
    // The channels are moved while b's layer is on the other keyboard. When it comes back, it must
    // stand where its channel stands now.
    patch->moveChannelToIndex(strips[2], 0);
    strips[1]->keyboardLayer()->setKeyboardIndex(0);
    EXPECT_EQ(layersOf(*patch, 0), "c a b");
    // This is the first channel since the move, and the node's channel name follows the first one.
    strips[2]->setName("first");
    EXPECT_EQ(patch->engineNode()->channelName(), "first");

    addStrip(*set)->setName("set");
    // The patch's three and the one of its set.
    EXPECT_EQ(patch->effectiveKeyboardLayersForIndex(0).size(), 4);
    // Outside the tree the node lists no layers. They come back in the order of the channels,
    // under their current names, when it is added again.
    patch->removeFromParent();
    EXPECT_EQ(layersOf(*patch, 0), "");
    concert->addPatch(patch);
    EXPECT_EQ(layersOf(*patch, 0), "first a b");
    patch->removeChannelInteractively(strips[0], false);
    EXPECT_EQ(layersOf(*patch, 0), "first b");
}

TEST_F(NodeChannels, signalFlowIsCounted)
{
    const auto output = mixer->strip(WsChannelType::Output), master = mixer->strip(WsChannelType::Master);
    const auto bus = mixer->strip(WsChannelType::Bus), aux = mixer->strip(WsChannelType::Aux);
    // The output leads on to the master, so a channel that flows into the output reaches both.
    output->signalFlow = {master};
    const auto a = mixer->strip(WsChannelType::Instrument), b = mixer->strip(WsChannelType::Instrument);
    // Assigned directly, before the strips belong to the patch. Later changes go through the
    // setter, which the patch hears.
    a->signalFlow = {bus, aux, output};
    b->signalFlow = {output};
    const auto observation = hear(WsAbstractNode::signalFlowChangedNotification, patch);

    patch->addChannelsInteractively({a, b}, false);
    // The bus and the aux that a also flows into are not listed. Adding both strips at once posts
    // one notification.
    EXPECT_EQ(patch->signalFlowChannels(), (WsChannels {output, master}));
    EXPECT_EQ(heard.size(), 1);
    // Two strips reach the output. When a lets go, b still holds it, so nothing is posted; when b
    // lets go too, the output and the master leave and the second notification comes.
    a->setSignalFlow({});
    EXPECT_EQ(patch->signalFlowChannels(), (WsChannels {output, master})) << "b still reaches them";
    EXPECT_EQ(heard.size(), 1);
    b->setSignalFlow({});
    EXPECT_TRUE(patch->signalFlowChannels().isEmpty());
    EXPECT_EQ(heard.size(), 2);
    // The strip keeps its flow when the patch leaves the tree, but the patch no longer lists it.
    b->setSignalFlow({output});
    patch->removeFromParent();
    EXPECT_TRUE(patch->signalFlowChannels().isEmpty());
}

TEST_F(NodeChannels, auxesAreFoundByTheirBus)
{
    const auto bus = mixer->strip(WsChannelType::Bus), otherBus = mixer->strip(WsChannelType::Bus);
    const auto shared = addStrip(*concert, WsChannelType::Aux), own = addStrip(*patch, WsChannelType::Aux);
    const auto observation = hear(WsAbstractNode::effectiveAuxesChangedNotification, patch);
    shared->setInputs({bus});
    own->setInputs({bus});
    EXPECT_EQ(heard.size(), 2) << "what the concert's auxes hear counts for its patches";
    // The nearer node comes first, so the patch's own aux stands before the concert's.
    EXPECT_EQ(patch->effectiveAuxesForBus(*bus), (WsChannels {own, shared}));
    EXPECT_EQ(patch->auxesForBus(*bus), WsChannels {own});
    // Counts pairs of bus and aux, here one bus with two auxes.
    EXPECT_EQ(patch->effectiveAuxesByInputBus().count(), 2);
    // The aux has to leave the entry of its former bus as well as enter the new one.
    own->setInputs({otherBus});
    EXPECT_EQ(patch->effectiveAuxesForBus(*bus), WsChannels {shared});
    EXPECT_EQ(patch->effectiveAuxesForBus(*otherBus), WsChannels {own});
    endAction();
    patch->removeChannelInteractively(own, false);
    EXPECT_TRUE(patch->effectiveAuxesForBus(*otherBus).isEmpty());
    // The aux returns under the input it had when it was removed.
    undo.undo();
    EXPECT_EQ(patch->effectiveAuxesForBus(*otherBus), WsChannels {own});
}

TEST_F(NodeChannels, aBusGetsAnAuxWhenNoneListens)
{
    const auto bus = mixer->strip(WsChannelType::Bus);
    // A full mixer can make no aux, and the caller gets the reason as text.
    mixer->isFull = true;
    QString error;
    EXPECT_FALSE(patch->ensureAuxExistsForBus(bus, &error));
    EXPECT_EQ(error, "Maximum number of channels reached.");
    mixer->isFull = false;
    EXPECT_TRUE(patch->ensureAuxExistsForBus(bus));
    // Without the setting, the new aux goes into the concert, where all patches can hear it.
    ASSERT_EQ(concert->countOfChannels(), 1);
    EXPECT_EQ(concert->channels().first()->getInputIndex()->index, bus->index());
    EXPECT_TRUE(patch->ensureAuxExistsForBus(bus));
    EXPECT_EQ(concert->countOfChannels(), 1) << "one listens now";
    UserSettings::standard().setValue(true, "createLocalAuxes");
    // A new bus is needed here, because the first one already has its aux and would get no other.
    EXPECT_TRUE(patch->ensureAuxExistsForBus(mixer->strip(WsChannelType::Bus)));
    // The settings are shared beyond this test, so the value is removed again.
    UserSettings::standard().remove("createLocalAuxes");
    EXPECT_EQ(patch->countOfChannels(), 1);
}

TEST_F(NodeChannels, aNodeOutsideTheTreeGetsOneAuxOrAnError)
{
    // The patch has no parent but still knows the document, so the concert can be reached through
    // the document alone.
    patch->removeFromParent();
    patch->setDocument(&document);
    for (const bool isLocal : {false, true}) {
        UserSettings::standard().setValue(isLocal, "createLocalAuxes");
        const auto bus = mixer->strip(WsChannelType::Bus);
        // The second call must find what the first one made, also when that lies in the concert,
        // which is no longer above the patch.
        EXPECT_TRUE(patch->ensureAuxExistsForBus(bus) && patch->ensureAuxExistsForBus(bus));
        // In the first pass the aux goes into the concert and the patch stays empty. In the second
        // it goes into the patch, so the concert still has one, and the patch has one too.
        EXPECT_EQ(concert->countOfChannels(), 1);
        EXPECT_EQ(patch->countOfChannels(), isLocal);
    }
    UserSettings::standard().remove("createLocalAuxes");
    patch->setDocument(nullptr);
    QString error;
    EXPECT_FALSE(patch->ensureAuxExistsForBus(mixer->strip(WsChannelType::Bus), &error));
    EXPECT_EQ(error, "“Patch” belongs to no open concert.");
}

TEST_F(NodeChannels, theTwinOfAChannelStaysUntilItsLastAliasHasLeft)
{
    const auto strip = addStrip(*patch);
    const auto other = addPatch("Other", *concert);
    // Two aliases of one strip share its engine and its keyboard layer. The node lists these once,
    // and it may drop them when the second alias goes but not with the first.
    for (int i = 0; i < 2; ++i)
        other->addChannelInteractively(WsChannelAlias::aliasOfChannel(strip), false);
    const auto twins = [&] { return other->engineNode()->effectiveChannelEngines(); };
    EXPECT_EQ(twins(), QList {strip->channelEngine()});
    other->removeChannelsAtIndexesInteractively({0}, false);
    EXPECT_EQ(twins(), QList {strip->channelEngine()});
    EXPECT_EQ(other->keyboardLayersForIndex(0), WsKeyboardLayers {strip->keyboardLayer()}) << "it still has its keys";
    endAction();
    other->removeChannelsAtIndexesInteractively({0}, false);
    EXPECT_TRUE(twins().isEmpty());
    EXPECT_TRUE(other->keyboardLayersForIndex(0).isEmpty());
    undo.undo();
    EXPECT_EQ(twins(), QList {strip->channelEngine()});
}

TEST_F(NodeChannels, anInsertionAtABadIndexChangesNothing)
{
    const auto added = hear(WsAbstractNode::channelsAddedNotification, patch);
    const auto strip = mixer->strip(WsChannelType::Instrument);
    endAction();
    // Taken after the setting up has ended, so that even an empty action left behind would show as
    // a difference.
    const auto state = undo.state();
    const ExpectedRefusal refusal("indexes.lastIndex < count");
    // The patch is empty, so 0 is the one index that fits. The refusal has to come before anything
    // is changed, as the parent, the engine, the layers, the notifications and the undo state all
    // show.
    patch->insertChannelAtIndexInteractively(strip, 3, true);
    EXPECT_EQ(strip->parent(), nullptr);
    EXPECT_EQ(patch->engineNode()->channelEngineForChannelID(strip->channelID()), nullptr);
    EXPECT_EQ(layersOf(*patch, 0), "");
    EXPECT_TRUE(heard.isEmpty());
    EXPECT_EQ(undo.state(), state);
}

TEST_F(NodeChannels, busesOfOldConcertsBecomeAuxesWhereThatIsPossible)
{
    const ExpectedRefusal refusal("canAddChannelsOfType");
    for (const bool isFull : {true, false}) {
        // Without a mixer the concert keeps the bus as it is. Setting the mixer later is what
        // makes it look for buses and replace them by auxes.
        document.setMixerModel(nullptr);
        concert->deleteAllChannelsInteractively(false);
        const auto bus = mixer->strip(WsChannelType::Bus);
        bus->setName("Hall");
        LogCapture log;
        concert->addChannelInteractively(bus, false);
        // Drops what adding the bus has logged, so that the check at the end sees the messages of
        // the replacement alone.
        log.take();
        mixer->isFull = isFull;
        document.setMixerModel(mixer);
        ASSERT_EQ(concert->countOfChannels(), 1);
        EXPECT_EQ(concert->channels().first()->isBus(), isFull) << "a bus without successor stays";
        // The aux takes over the name of the bus, and a bus that stays keeps its own.
        EXPECT_EQ(concert->channels().first()->name(), "Hall");
        EXPECT_EQ(QString::fromStdString(log.take()).contains("Could not create aux for bus: Maximum"), isFull);
    }
}

TEST_F(NodeChannels, aNewLayerGetsTheLeastUsedColor)
{
    const auto colors = WsColorSource::defaultLayerColors();
    ASSERT_GT(colors.size(), 3);
    // With no channels all colors are equally unused, and the first one wins.
    EXPECT_EQ(patch->leastUsedLayerColor(), colors[0]);
    // Each color is used three times, once in the patch, the set and the concert, except for the
    // one at index 2, which the set alone uses. For the patch that makes one use against three.
    for (const auto& color : colors)
        for (WsAbstractNode* node : std::initializer_list<WsAbstractNode*> {patch.get(), set.get(), concert.get()})
            if (color != colors[2] || node == set.get())
                addStrip(*node)->setColor(color);
    EXPECT_EQ(patch->leastUsedLayerColor(), colors[2]);
    EXPECT_EQ(concert->leastUsedLayerColor(), colors[2]);
    addStrip(*addPatch("Other", *concert))->setColor(colors[2]);
    addStrip(*concert)->setColor(colors[0]);
    EXPECT_EQ(patch->leastUsedLayerColor(), colors[2]) << "other patches do not count";
}
