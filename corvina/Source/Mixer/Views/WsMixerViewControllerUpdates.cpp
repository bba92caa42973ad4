// Updates the mixer when channels are changed, from anywhere. If possible, only parts of strips are redrawn.
#include <QHash>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "platform/model/application/UserSettings.h"

using Strip = WsChannelStripView;

// Notifications of channels, whose sender is the channel.
template <typename Details, typename Update>
void WsMixerViewController::observeStrips(NotificationName<Details> name, Update update)
{
    // Registered without a sender, so it hears channels that have no strip here too, and the loop
    // picks out the matching controllers. A controller can be without a view, hence the second
    // check.
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        name, [this, update](const Details& details, const NotificationSender& sender) {
            const auto* channel = sender.as<WsAbstractChannel>();
            for (const auto& controller : m_stripControllers)
                if (controller->channel().get() == channel)
                    if (auto* strip = m_view->channelStripViewForDataSource(*controller))
                        update(*strip, details);
        }));
}

void WsMixerViewController::observeModel()
{
    auto& center = NotificationCenter::defaultCenter();
    // Keeps the registration in m_observations. With nullptr as the sender any sender is heard,
    // and the handler has to sort out what concerns this mixer.
    const auto add = [&](auto name, const NotificationSender& sender, auto hear) {
        m_observations.push_back(center.addObserver(name, sender, hear));
    };
    // The node is switched before the posts, so that whoever rebuilds a menu on hearing them finds
    // the new node. The document is checked because it may be gone by then.
    add(WsCorvinaEngine::currentNodeChangedNotification, m_document->corvinaEngine(), [this] {
        setSelectedNode(m_document ? m_document->currentNode() : nullptr);
        auto& center = NotificationCenter::defaultCenter();
        center.post(extInstInputMenusChangedNotification, this);
        center.post(auxInputMenusChangedNotification, this);
        center.post(outputMenuChangedNotification, this);
    });
    add(WsDocument::patchlistHasMultipleSelectionNotification, m_document.data(), [this] { showNode(m_selectedNode); });
    // Heard from any node, because the strips shown may also come from ancestors of the selected
    // node. nodeChannelsChanged() drops the nodes that do not matter.
    add(WsAbstractNode::channelsAddedNotification, nullptr,
        [this](const auto& change, const auto& node) { nodeChannelsChanged(node, change, true); });
    add(WsAbstractNode::channelsRemovedNotification, nullptr,
        [this](const auto& change, const auto& node) { nodeChannelsChanged(node, change, false); });
    add(WsAbstractNode::channelMovedNotification, nullptr,
        [this](const auto&, const auto& node) { nodeChannelsChanged(node, {}, false); });
    add(WsAbstractNode::signalFlowChangedNotification, nullptr, [this](const auto&, const auto& node) {
        if (UserSettings::standard().boolForKey("ShowSignalFlow"))
            nodeChannelsChanged(node, {}, false);
    });
    // The node may be heard through other patches' auxes now.
    for (const auto& name : {WsCorvinaEngine::nodesUpdatedNotification, WsCorvinaEngine::nodeReconfiguredNotification})
        add(name, m_document->corvinaEngine(), [this] {
            if (UserSettings::standard().boolForKey("ShowSignalFlow"))
                recycleChannelStrips();
        });
    add(WsDocument::channelStateChangedNotification, m_document.data(),
        [this](const auto& change) { channelStateChanged(*change.channelID, change.reason); });
    // Also posted when the audio device changes.
    add(WsMixerModel::outputsChangedNotification, m_document->mixerModel(), [this] { inputsAndOutputsChanged(); });
    // Strips are forgotten here when their channel leaves the mixer model, not when it merely
    // leaves a node.
    add(WsMixerModel::channelRemovedNotification, m_document->mixerModel(),
        [this](const auto& change) { m_knownStrips.erase(change.channel); });
    add(WsMixerModel::plugInsReloadedNotification, m_document->mixerModel(),
        [this] { m_view->updateAll(&Strip::updateInsertStatuses); });
    add(WsDocument::didResignMainNotification, m_document.data(), [this] { clearLevels(); });
    add(WsDocument::audioDidFeedBackNotification, m_document.data(), [this] { audioDidFeedBack(); });
    add(WsCorvinaEngine::parameterHintSpecialNotification, m_document->corvinaEngine(),
        [this](const auto& hint) { hintSpecialHandler(hint.ginst, hint.slot, hint.parameterIndex); });
    add(MIDIConfChangedNotification, nullptr, [this] { MIDIConfigurationChanged(); });
    add(CPnPluginManager::linkButtonPressedNotification, m_document->pluginManager(), [this](const auto& press) {
        if (press.intValue != 0)
            linkButtonPressed(press.pluginController->channelStripIndex(), press.pluginController->insert());
    });

    using Channel = WsAbstractChannel;
    // The handlers from here on redraw just the part of the strip that the notification is about,
    // and where it names a slot, that slot alone.
    observeStrips(Channel::insertChangedNotification,
        [](Strip& strip, const auto& change) { strip.updateInsertForSlot(change.slot); });
    observeStrips(Channel::stripDirtyNotification, [](Strip& strip, const auto&) { strip.updateSettingButton(); });
    observeStrips(Channel::EQChangedNotification, [](Strip& strip, const auto&) { strip.updateEQ(); });
    observeStrips(Channel::EQParamChangedNotification, [](Strip& strip, const auto&) { strip.updateEQ(); });
    observeStrips(Channel::sendOutputChangedNotification,
        [](Strip& strip, const auto& change) { strip.updateSendForSlot(change.slot); });
    observeStrips(Channel::sendPropertyChangedNotification,
        [](Strip& strip, const auto& change) { strip.updateSendForSlot(change.slot); });
    observeStrips(Channel::inputChangedNotification, [](Strip& strip, const auto&) { strip.updateInput(); });
    // A second listener beside the one above, since the tuner depends on inputs whether or not a
    // strip shows them. setChannelForTuning() returns at once if the channel is the same, though
    // its input may be another now, so updateTuner() is called as well. If no channel is left, the
    // tuner has been turned off and that step is skipped.
    add(Channel::inputChangedNotification, nullptr, [this] {
        setChannelForTuning(m_selectedNode ? m_selectedNode->channelForTuning() : nullptr);
        if (isTunerEnabled())
            updateTuner();
    });
    observeStrips(Channel::sourceChangedNotification, [](Strip& strip, const auto&) { strip.updateInput(); });
    observeStrips(Channel::numLevelsChangedNotification, [](Strip& strip, const auto&) { strip.updateNumLevels(); });
    observeStrips(Channel::latencyChangedNotification, [](Strip& strip, const auto&) { strip.updateLatency(); });

    auto& settings = UserSettings::standard();
    // These settings can change which strips are shown, so redrawing parts of them would not be
    // enough.
    for (const auto* key : {"ShowSignalFlow", "ShowMasterInSignalFlow", "AlwaysShowMaster"})
        m_observations.push_back(settings.observe(key, [this](const auto&) { recycleChannelStrips(); }));
    m_observations.push_back(
        settings.observe(ChannelStripVisible::maskKey, [this](const auto&) { updateVisibleMask(); }));
}

// These observations are kept apart from m_observations because they are bound to one node and not
// to the document, so they can be replaced when another node is selected.
void WsMixerViewController::observeNode(WsAbstractNode& node)
{
    m_nodeObservations.push_back(NotificationCenter::defaultCenter().addObserver(
        WsAbstractNode::effectiveAuxesChangedNotification, &node, [this] { inputsAndOutputsChanged(); }));
    m_nodeObservations.push_back(node.observe("effectiveMultiOutputInstruments", [this](const auto&) {
        NotificationCenter::defaultCenter().post(auxInputMenusChangedNotification, this);
        m_view->updateAll(&Strip::updateInput);
        m_view->updateAll(&Strip::updateGroupingPart);
    }));
}

// ---- Channels ----

void WsMixerViewController::observeStrip(const std::shared_ptr<WsChannelStripController>& strip)
{
    // Call this once for a strip: another call would add a second set of observations, and changes
    // would be handled twice. The handlers hold a plain pointer to the strip, so they must not
    // outlive it.
    auto& observations = m_stripObservations[strip];
    auto& channel = *strip->channel();
    observations.push_back(channel.observeKeys(
        [this, strip = strip.get()](const QString& key) { channelKeyChanged(*strip, key); }));
    // The multitimbral setting belongs to the keyboard layer. It is passed on as
    // "MIDIOutputChannel", so that the table in channelKeyChanged() leads it to
    // updateMIDIOutput(). Whether to observe it is decided once, by what the channel is at the
    // time of this call.
    if (channel.isExtInst())
        observations.push_back(channel.observe("keyboardLayer.multitimbralEnabled",
            [this, strip = strip.get()](const auto&) { channelKeyChanged(*strip, "MIDIOutputChannel"); }));
    observations.push_back(
        NotificationCenter::defaultCenter().addObserver(WsChannelStripController::libraryIndicatorMovedNotification,
            strip, [this, strip = strip.get()] { libraryIndicatorMoved(*strip); }));
}

void WsMixerViewController::channelKeyChanged(const WsChannelStripController& controller, const QString& key)
{
    // Built once, at the first call. Keys can share a method: "name" and "color" both lead to
    // updateName(). A key without an entry yields a null method below and is ignored.
    static const QHash<QString, void (Strip::*)()> updates {
        {"numUsedMultiOutputs", &Strip::updateAuxButtons},
        {"MIDIOutputPort", &Strip::updateMIDIOutput},
        {"MIDIOutputChannel", &Strip::updateMIDIOutput},
        {"name", &Strip::updateName},
        {"color", &Strip::updateName},
        {"iconID", &Strip::updateIcon},
        {"expression", &Strip::updateExpression},
        {"longVolume", &Strip::updateVolume},
        {"intPan", &Strip::updatePan},
        {"muted", &Strip::updateMute},
        {"soloed", &Strip::updateSolo},
        {"numChannels", &Strip::updateChannels},
    };
    // The number of shown slots is a matter of the whole view, so no single strip is looked up.
    if (key == "numUsedPlugInSlots" || key == "numUsedSendSlots")
        return m_view->updateNumShownSlots();
    // There is no return here, because the aux buttons of the instrument's own strip have to be
    // updated through the table as well.
    if (key == "numUsedMultiOutputs")  // an aux has joined or left the group of the instrument
        m_view->updateAll(&Strip::updateGroupingPart);
    auto* strip = m_view->channelStripViewForDataSource(controller);
    if (const auto update = updates.value(key); strip && update)
        (strip->*update)();
}

void WsMixerViewController::channelStateChanged(const WsChannelID& channelID, WsChannelStateReason reason)
{
    const auto channel = m_document->mixerModel()->channelForChannelID(channelID);
    // This comes before the search for a view, because the tuner needs the new number of channels
    // even if no strip shows the channel.
    if (reason == WsChannelStateReason::NumChaChanged && channel && channel == m_channelForTuning && isTunerEnabled())
        updateTuner();
    auto* strip = viewForChannel(channel);
    if (!strip)
        return;
    if (reason == WsChannelStateReason::StripChanged) {
        const auto path = channel->channelStripPath();
        // A setting without a path cannot be listed among the recent ones.
        if (!path.isEmpty())
            WsPreferences::addRecentChannelStripSettingForChannelType(path, channel->type());
        strip->updateSetting();
        // Undo has brought back an earlier setting, so the library indicator is reset instead of
        // pointing to the one that was undone.
        if (!path.isEmpty() && m_document->undoManager()->isUndoing())
            stripControllerForChannelCreateIfNotExists(channel, false)->setLibraryIndicator({});
    } else if (reason == WsChannelStateReason::OutputChanged)
        strip->updateOutput();
    else if (reason == WsChannelStateReason::NumChaChanged)
        strip->updateChannels();
}

void WsMixerViewController::updateBadges()
{
    for (const auto& strip : m_stripControllers)
        strip->updateBadges();
    m_view->updateAll(&Strip::updateBadges);
}

// ---- Nodes ----

// Selects what the user has added, or the neighbour of what was removed. Undo and redo keep the selection.
void WsMixerViewController::nodeChannelsChanged(
    const NotificationSender& sender, const WsAbstractNode::ChannelsChange& change, bool wereAdded)
{
    const auto* node = sender.as<WsAbstractNode>();
    // Changes matter in the selected node and in its ancestors. With a patch selected, a change in
    // the folder around it rebuilds the strips, while one in a neighbouring patch is ignored.
    if (!m_document || !m_selectedNode || !node
        || (node != m_selectedNode.get() && !m_selectedNode->isDescendantOfNode(*node)))
        return;
    // Both must be taken before the strips are recycled. Afterwards the former order is lost, and
    // with it the place to look for a neighbour.
    const auto selected = m_view->selectionIndexes();
    const auto formerStrips = m_stripControllers;
    recycleChannelStrips();
    if (formerStrips.isEmpty() && window()->focusWidget() == m_view)
        emit m_view->selectionWanted();  // by undo, too: Tab leads to the controls of the selected strip
    const auto* undo = m_document->undoManager();
    // Up to here the strips are rebuilt for any change that matters. The selection follows
    // interactive changes of the selected node itself, not those of an ancestor.
    if (node != m_selectedNode.get() || !change.isInteractive || undo->isUndoing() || undo->isRedoing())
        return;
    if (wereAdded) {
        setSelectedChannels(change.channels);
    } else if (!selected.isEmpty() && m_view->selectionIndexes().isEmpty() && !m_stripControllers.isEmpty()) {
        // The search starts behind the last selected strip. With strips A, B, C and D, removing
        // the selected B and C makes it start at index 3, where D is still present. If D was
        // selected and removed, it starts at the end, and the last remaining strip is taken.
        // Controllers are compared, so a channel that stays must keep its controller when strips
        // are recycled.
        const auto next = std::find_if(formerStrips.begin() + selected.last() + 1, formerStrips.end(),
            [this](const auto& strip) { return m_stripControllers.contains(strip); });
        selectChannel((next == formerStrips.end() ? m_stripControllers.last() : *next)->channel());
    }
}

// ---- Devices ----

void WsMixerViewController::inputsAndOutputsChanged()
{
    // Reached both when the outputs of the model change and when the effective auxes of the node
    // do. It does not find out which it was, but refreshes the menus and the strips for either.
    auto& center = NotificationCenter::defaultCenter();
    center.post(audioInputMenusChangedNotification, this);
    center.post(extInstInputMenusChangedNotification, this);
    center.post(auxInputMenusChangedNotification, this);
    center.post(outputMenuChangedNotification, this);
    m_view->updateAll(&Strip::updateInput);
    m_view->updateAll(&Strip::updateOutputs);
    m_view->updateAll(&Strip::updateGroupingPart);
}

// The levels of a concert that is not played are not updated, so reset them.
void WsMixerViewController::clearLevels()
{
    // The levels in the channels are reset before the views are updated, which would otherwise
    // draw the old ones again.
    if (const auto node = m_document->currentNode())
        for (const auto& channel : node->effectiveChannels())
            channel->clearLevels();
    m_view->updateAll(&Strip::updateLevels);
}

// The port of an external instrument may have disappeared or returned.
void WsMixerViewController::MIDIConfigurationChanged()
{
    // The notification's details are not used, so the MIDI output is redrawn throughout the view,
    // not just where a port has changed.
    NotificationCenter::defaultCenter().post(MIDIOutputMenusChangedNotification, this);
    m_view->updateAll(&Strip::updateMIDIOutput);
}
