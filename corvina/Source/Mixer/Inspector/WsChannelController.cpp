/*
 * Presents the selected channels as keys that forms can bind to, and writes edits back to the
 * models. Changes in the first channel and its keyboard layer arrive through observations and are
 * announced again under prefixed keys, together with the controller's own keys derived from them.
 * setChannels() is the point of change: it ends key learning, pop-up editing and the multitimbral
 * panel while the old channels are still set, then observes the new first channel and announces
 * its keys. The graph panel is shared, so being its delegate decides whether this controller may
 * fill it. The multitimbral rows live in a cache that can hold more rows than the layer stores.
 */
#include "corvina/Source/Mixer/Inspector/WsChannelController.h"

#include <QMetaProperty>
#include <algorithm>
#include <bitset>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mixer/Graph/WsGraphOpenButton.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Inspector/MultitimbralPanel.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/UI/Views/EscapeKey.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/literalTitle.h"

namespace {

// The dot does the routing: valueForKey() and setValueForKey() treat a key without one as a
// property of the controller itself, so a prefix must contain it.
const QString channelPrefix = QStringLiteral("channel.");
const QString layerPrefix = QStringLiteral("keyboardLayer.");

// Ports for external instruments, listed after "None".
QList<WsMIDIPortReference> outputPorts()
{
    // "None" has to stay in row 0, because outputPortRow() falls back to that row.
    QList<WsMIDIPortReference> ports {WsMIDIPortReference::none()};
    WsMIDIPortReference port;
    // Slots count from 1, and the first slot without a port ends the list.
    for (int32_t slot = 1; WsMIDIGetPortAtIndex(slot, &port); ++slot)
        if (!WsMIDIPortIsSource(port))
            ports.append(port);
    return ports;
}

}  // namespace

// These observations last as long as the controller. Those that depend on the selection are kept
// apart in m_channelObservations, so that setChannels() can replace them alone.
WsChannelController::WsChannelController(WsDocument* document) : m_document(document)
{
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(document->observe("keyboardIdentities", [this](const auto&) {
        announce({"keyboardTitles", "keyboardRow"});
    }));
    m_observations.push_back(center.addObserver(MIDIConfChangedNotification, [this] {
        announce({"keyboardTitles", "keyboardRow", "outputPortTitles", "outputPortRow"});
    }));
    // The title names the ranges around the document's current node, so it can change while the
    // selected channels stay the same.
    m_observations.push_back(
        center.addObserver(WsCorvinaEngine::currentNodeChangedNotification, document->corvinaEngine(), [this] {
            announce({"canOverrideParentsKeyZone", "overrideParentsKeyZoneTitle"});
        }));
    m_observations.push_back(center.addObserver(
        WsDocument::transportStateDidChangeNotification, document, [this] { announce({"isSongPlaying"}); }));
}

// The panel holds a reference to this controller and must go first. If the main window has already
// deleted it, the QPointer is null and the delete does nothing.
WsChannelController::~WsChannelController() { delete m_multitimbralPanel; }

// ---- The channels --------------------------------------------------------------------------------------------------

void WsChannelController::setChannels(const WsChannels& channels)
{
    // An equal list must not get further, or it would end key learning, close the multitimbral
    // panel and switch the graph mode back.
    if (channels == m_channels)
        return;
    // Learning writes to the layer of whichever channel is first at that moment. If it went on,
    // the next key played would change the range of the new channel.
    setLearnedKey(LearnedKey::None);
    // Comes before m_channels changes, because setGraph() writes to the channel that is first when
    // it is called.
    if (hasGraphPanel())
        WsGraphPanelController::sharedInstance().endPopUpEditing();
    // The panel belongs to the old instrument. Deleting it makes the QPointer null, so
    // openMultitimbralPanel() builds a new one.
    delete m_multitimbralPanel;
    // The old callbacks would announce changes of a deselected channel as if they came from the
    // new one.
    m_channelObservations.clear();
    m_channels = channels;
    m_multitimbralSettings.clear();
    if (channels.isEmpty()) {
        // Another controller may have become the delegate since, and its graph must stay.
        if (hasGraphPanel())
            WsGraphPanelController::graph().setDelegate(nullptr);
        updateTooltips();
        return;
    }
    observeChannel();
    // Mode and delegate are set before updateDisplay(), since reloadGraphData() chooses the graph
    // by the mode and returns early for a controller that is not the delegate.
    m_graphMode = TransformGraphMode;
    WsGraphPanelController::graph().setDelegate(this);
    updateDisplay();
}

// Needs at least one channel. The first one is observed, not the whole selection, as the keys show
// its values.
void WsChannelController::observeChannel()
{
    const auto channel = this->channel();
    m_channelObservations.push_back(channel->observeKeys([this](const QString& key) { channelKeyDidChange(key); }));
    if (const auto layer = keyboardLayer())
        m_channelObservations.push_back(layer->observeKeys([this](const QString& key) { layerKeyDidChange(key); }));
    // The note quotes the titles of the channel's owner and of the concert, so renaming either one
    // makes it outdated.
    const auto updateNote = [this](const auto&) { announce({"songOnStageNote"}); };
    if (const auto owner = channel->parent())
        m_channelObservations.push_back(owner->observe("name", updateNote));
    m_channelObservations.push_back(m_document->concert()->observe("name", updateNote));
    // The new instrument may work without MIDI.
    m_channelObservations.push_back(NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::insertChangedNotification, channel, [this](const auto&) { updateTooltips(); }));
}

// Passes a change on under the names that forms know. A change of "color" is announced as
// "channel.color" and then as "color", because the controller has a property of its own that reads
// the same value.
void WsChannelController::channelKeyDidChange(const QString& key)
{
    didChange(channelPrefix + key);
    if (key == "color" || key == "iconID")
        didChange(key);
    if (key == "MIDIOutputPort")
        announce({"outputPortRow"});
    if (key == "isChannelStripDirty")
        updateDisplay();  // loading a setting sends no other notification
    if (key != "controllerTransformIn" && key != "controllerTransformOut" && key != "transformGraphControlPoints")
        return;
    // With another graph in the panel there is nothing to reload, but the small image is announced
    // in either case.
    if (m_graphMode == TransformGraphMode)
        reloadGraphData();
    announce({"transformGraphImage"});
}

void WsChannelController::layerKeyDidChange(const QString& key)
{
    didChange(layerPrefix + key);
    // The list itself can change with the selection, since a keyboard missing from the layout is
    // listed while the layer refers to it.
    if (key == "keyboardIndex" || key == "multitimbralEnabled")
        announce({"keyboardTitles", "keyboardRow", "canOverrideParentsKeyZone", "overrideParentsKeyZoneTitle"});
    // The panel pointer is null until the panel is first opened, and again after the main window
    // has deleted it.
    if (key == "multitimbralEnabled" && m_multitimbralPanel && !keyboardLayer()->multitimbralEnabled())
        m_multitimbralPanel->close();
    if (key == "multitimbralSettings") {
        // Comes first, so that outdated rows are gone before forms read keys that depend on them.
        updateMultitimbralSettings();
        announce({"canOverrideParentsKeyZone", "overrideParentsKeyZoneTitle"});
    }
    if (key == "velocityResponseGraph") {
        if (m_graphMode == VelocityGraph)
            reloadGraphData();
        announce({"velocityGraphImage"});
    }
    // The graph for key scaling spans the key range.
    if (key == "keyScalingGraph" || key == "lowNote" || key == "highNote") {
        if (m_graphMode == KeyScalingGraph)
            reloadGraphData();
        announce({"keyScalingGraphImage"});
    }
}

// Announces in the given order. The callers put titles before the row, so a list learns its new
// entries before its new selection.
void WsChannelController::announce(std::initializer_list<const char*> keys)
{
    for (const char* key : keys)
        didChange(key);
}

void WsChannelController::updateTooltips()
{
    announce({"hasMIDIInput", "hearsMIDI", "hasKeyRange", "hasSong", "isSongPlaying", "keyboardTooltip",
        "pitchBendTooltip", "sustainTooltip", "modulationTooltip", "expressionTooltip", "aftertouchTooltip"});
}

void WsChannelController::updateDisplay()
{
    // The cached rows must be right before the keys are announced, because forms may read values
    // in response.
    updateMultitimbralSettings();
    // The meta-object also lists the properties inherited from QObject. Its "objectName" is not
    // part of the model and is left out.
    for (int i = 0; i < staticMetaObject.propertyCount(); ++i)
        if (const char* key = staticMetaObject.property(i).name(); key != QLatin1StringView("objectName"))
            didChange(key);
    // The same two meta-objects define the valid keys in hasKey(). Layer keys are announced even
    // if the channel has no layer; valueForKey() then gives an invalid QVariant, which clears the
    // old value.
    for (const auto& [prefix, keys] : {std::pair(&channelPrefix, &WsAbstractChannel::staticMetaObject),
             std::pair(&layerPrefix, &WsKeyboardLayer::staticMetaObject)}) {
        for (int i = 0; i < keys->propertyCount(); ++i)
            didChange(*prefix + keys->property(i).name());
    }
    reloadGraphData();
}

// ---- The song ------------------------------------------------------------------------------------------------------

bool WsChannelController::isSongPlaying() const
{
    // hasSong() also makes sure that there is a channel, so it has to be tested before instID() is
    // read.
    return hasSong() && PnStripGetParam(m_document->pelionDocument(), channel()->instID(), 0, LoopPlugIn::Play) > 0;
}

void WsChannelController::setSongPlaying(bool plays)
{
    if (hasSong())
        PnStripSetParam(m_document->pelionDocument(), channel()->instID(), 0, LoopPlugIn::Play, plays);
    // Announced even if there was no song to start, so that a bound button returns to the real
    // state.
    didChange("isSongPlaying");
}

void WsChannelController::returnSongToStart()
{
    if (hasSong())
        PnStripSetParam(m_document->pelionDocument(), channel()->instID(), 0, LoopPlugIn::ReturnToStart, 1);
}

QString WsChannelController::songOnStageNote() const
{
    const auto concert = m_document->concert();
    const auto owner = channel() ? channel()->parent() : nullptr;
    // Advises moving the song only where that helps: it belongs to a patch or set, is not an
    // alias, and there is more than one patch. Without a channel the general text below is
    // returned.
    if (owner && !owner->isConcert() && !channel()->isAlias() && concert->patchCount() > 1) {
        // Both names are filled in by a single call of arg(), so a patch whose name contains "%2"
        // is shown as it is.
        return tr(
            "Only “%1” has this song. For a button on stage that works in all patches, first move the song: press "
            "Ctrl+X, click “%2”, the top row of the Patch List, and press Ctrl+V.")
            .arg(titleOf(*owner->engineNode()), concert->name());
    }
    return tr("For a button on stage, click Layout, and drag a Button there. Then click Edit, that button, and in the "
              "list below the stage this song, Playback and Play. Space stops the song in any patch.");
}

// ---- Keys of the channel and of its layer --------------------------------------------------------------------------

Observable* WsChannelController::objectOfKey(const QString& key, QString* innerKey) const
{
    // "channel.name" gives the first channel and the inner key "name". The result is null without
    // a channel or layer, and also for an unknown prefix. The pointer does not own its object, so
    // callers use it at once and must not keep it.
    if (key.startsWith(channelPrefix)) {
        *innerKey = key.mid(channelPrefix.size());
        return channel().get();
    }
    *innerKey = key.mid(layerPrefix.size());
    return key.startsWith(layerPrefix) ? keyboardLayer().get() : nullptr;
}

// Works without a channel, so that rows are disabled instead of hidden.
bool WsChannelController::hasKey(const QString& key) const
{
    // Asks the static meta-objects instead of an object, which is why no channel is needed.
    const auto isOneOf = [&](const QMetaObject& keys, const QString& prefix) {
        return key.startsWith(prefix) && keys.indexOfProperty(key.mid(prefix.size()).toUtf8()) >= 0;
    };
    return isOneOf(WsAbstractChannel::staticMetaObject, channelPrefix)
        || isOneOf(WsKeyboardLayer::staticMetaObject, layerPrefix) || Observable::hasKey(key);
}

QVariant WsChannelController::valueForKey(const QString& key) const
{
    if (!key.contains('.'))
        return Observable::valueForKey(key);
    QString innerKey;
    const auto* object = objectOfKey(key, &innerKey);
    return object ? object->valueForKey(innerKey) : QVariant();
}

bool WsChannelController::setValueForKey(const QVariant& value, const QString& key)
{
    if (!key.contains('.'))
        return Observable::setValueForKey(value, key);
    QString innerKey;
    auto* object = objectOfKey(key, &innerKey);
    // Writes to the first channel alone, unlike setColor() and setIconID(), and returns false if
    // there is no object for the key.
    return object && object->setValueForKey(value, innerKey);
}

// ---- Colour and icon -----------------------------------------------------------------------------------------------

QColor WsChannelController::color() const { return channel() ? channel()->color() : QColor(); }

void WsChannelController::setColor(const QColor& color)
{
    // No announcement is needed here: the first channel reports its new colour, and
    // channelKeyDidChange() passes it on.
    for (const auto& channel : m_channels)
        channel->setColor(color);
}

void WsChannelController::setDefaultColor()
{
    for (const auto& channel : m_channels) {
        const auto node = m_document->currentNode();
        // The node is asked anew for each channel, after the previous one has its colour, so
        // several channels need not all get the same one.
        channel->setColor(channel->hasMIDIInput() && node ? node->leastUsedLayerColor()
                                                          : WsConcreteChannel::defaultColorForType(channel->type()));
    }
}

int WsChannelController::iconID() const { return channel() ? channel()->iconID() : 0; }

void WsChannelController::setIconID(int iconID)
{
    for (const auto& channel : m_channels)
        channel->setIconID(iconID);
}

// ---- The keyboard --------------------------------------------------------------------------------------------------

QList<WsChannelController::Keyboard> WsChannelController::multitimbralKeyboards() const
{
    QList<Keyboard> keyboards {{Keyboard::none, tr("None")}};
    const auto manager = m_document ? m_document->workspaceManager() : nullptr;
    const auto names = manager ? manager->keyboardObjectNamesMin(1) : QStringList();
    // The index is taken before the entry is added. With just "None" in the list, the first name
    // gets 1 - 1 = 0, so these keyboards have the row index + 1.
    for (const auto& name : names)
        keyboards.append({int(keyboards.size()) - 1, name});

    // The layout may lack a keyboard that the channel refers to.
    const auto layer = keyboardLayer();
    if (!layer)
        return keyboards;
    // Collects the indexes that the layer uses, which may include duplicates, negative values and
    // keyboards already listed.
    QList<int> named {layer->keyboardIndex()};
    for (const auto& setting : layer->multitimbralSettings())
        named.append(setting.keyboardIndex);
    // Sorting lets the comparison with the last entry drop duplicates and known keyboards. With
    // keyboards 0 and 1 in the layout, the indexes 4, 1, 4, -1 become -1, 1, 4, 4, and just one
    // entry is added, "Keyboard 5 (missing)".
    std::ranges::sort(named);
    for (const int index : named)
        if (index > keyboards.last().index && index >= 0)
            keyboards.append({index, tr("Keyboard %1 (missing)").arg(index + 1)});
    return keyboards;
}

QList<WsChannelController::Keyboard> WsChannelController::keyboards() const
{
    // Must stay the last entry, because the row calculations in keyboardTitles() and
    // setKeyboardRow() count on it.
    return multitimbralKeyboards() << Keyboard {Keyboard::multitimbral, tr("Multitimbral...")};
}

int WsChannelController::keyboardIndex() const
{
    const auto layer = keyboardLayer();
    if (!layer)
        return Keyboard::none;
    // Multitimbral mode takes precedence over the keyboard that the layer names.
    return layer->multitimbralEnabled() ? Keyboard::multitimbral : layer->keyboardIndex();
}

void WsChannelController::setKeyboardIndex(int index)
{
    const auto layer = keyboardLayer();
    if (!layer)
        return;
    // Switching the mode off also closes an open panel, by way of layerKeyDidChange().
    layer->setMultitimbralEnabled(index == Keyboard::multitimbral);
    layer->setKeyboardIndex(index);
    // Leaving the mode drops the rows. The next request reads them from the layer again, so gaps
    // between the user's rows are closed.
    if (index != Keyboard::multitimbral)
        m_multitimbralSettings.clear();
}

QStringList WsChannelController::keyboardTitles() const
{
    QStringList titles;
    for (const auto& keyboard : keyboards())
        titles.append(literalTitle(keyboard.description));
    // The separator goes before the last entry and shifts it by one. From here on, titles and
    // keyboards() differ in length.
    titles.insert(titles.size() - 1, "-");
    return titles;
}

int WsChannelController::keyboardRow() const
{
    const int index = keyboardIndex();
    const auto all = keyboards();
    // With "None", two keyboards and "Multitimbral...", keyboards() has 4 entries, and the
    // separator takes row 3. "Multitimbral..." is therefore in row 4, the size of the list.
    if (index == Keyboard::multitimbral)
        return int(all.size());  // after the separator
    // A search, because missing keyboards leave gaps in the indexes: with keyboards 0, 1 and 4,
    // index 4 is in row 3.
    return int(std::ranges::find(all, index, &Keyboard::index) - all.begin());
}

void WsChannelController::setKeyboardRow(int row)
{
    const auto all = keyboards();
    // Counts the separator's row as "Multitimbral..." too: with 4 entries, that is row 3 as well
    // as row 4.
    const bool isMultitimbral = row >= all.size() - 1;
    // A negative row, as from an empty selection, gives a default Keyboard and so selects "None".
    setKeyboardIndex(isMultitimbral ? Keyboard::multitimbral : all.value(row).index);
    if (isMultitimbral)
        openMultitimbralPanel();
}

const QList<WsMultitimbralSetting>& WsChannelController::multitimbralSettings() const
{
    // A filled cache has its full number of rows, so empty means not requested yet or dropped. The
    // reference returned is to this cache, and its content changes when the rows are dropped.
    if (!m_multitimbralSettings.isEmpty())
        return m_multitimbralSettings;
    if (const auto layer = keyboardLayer())
        m_multitimbralSettings = layer->multitimbralSettings().mid(0, multitimbralRowCount);
    // Fills up with rows that have no keyboard, each with its own row number as channel. After 3
    // stored settings, the next row gets channel 4, and the last one 16.
    while (m_multitimbralSettings.size() < multitimbralRowCount)
        m_multitimbralSettings.append({Keyboard::none, int(m_multitimbralSettings.size()) + 1});
    return m_multitimbralSettings;
}

void WsChannelController::setMultitimbralSettingAtRow(const WsMultitimbralSetting& setting, int row)
{
    const auto layer = keyboardLayer();
    // The call of multitimbralSettings() also fills the cache, which the assignment below needs.
    if (!layer || row < 0 || row >= multitimbralSettings().size())
        return;
    // The cache is changed before the layer. When the layer then reports the change,
    // updateMultitimbralSettings() finds both equal and leaves the rows in their places.
    m_multitimbralSettings[row] = setting;
    layer->setMultitimbralSettings(storedRows());
}

QList<WsMultitimbralSetting> WsChannelController::storedRows() const
{
    // Reads the cache as it is, without filling it, so the result is empty if no rows have been
    // requested.
    auto stored = m_multitimbralSettings;
    stored.removeIf([](const auto& row) { return row.keyboardIndex < 0; });
    return stored;
}

// Keeps the user's order of rows, unless the stored settings have changed.
void WsChannelController::updateMultitimbralSettings()
{
    const auto layer = keyboardLayer();
    // If the user has filled the first and the fifth row, the layer stores two settings. They
    // equal the stored rows, so the fifth row does not move up to the second.
    if (layer && storedRows() == layer->multitimbralSettings())
        return;
    m_multitimbralSettings.clear();
    announce({"keyboardTitles", "keyboardRow"});
    emit multitimbralSettingsChanged();
}

QString WsChannelController::multitimbralPanelTitle() const
{
    const auto name = channel() ? channel()->name() : QString();
    // Without a name, trimming removes the space that would otherwise begin the title.
    return QStringLiteral("%1 %2").arg(name, tr("Multitimbral Settings")).trimmed();
}

QString WsChannelController::channelHeader() const
{
    const auto plugIn = channel() ? channel()->currentPlugInForSlot(0) : nullptr;
    const bool isInstrument = plugIn && plugIn->isInstrument();  // an instrument outside has its first effect there
    return QStringLiteral("%1 %2").arg(isInstrument ? plugIn->shortName() : QString(), tr("MIDI Channel")).trimmed();
}

void WsChannelController::openMultitimbralPanel()
{
    // Null at first, after a change of channels, and after the main window has deleted the panel.
    if (!m_multitimbralPanel) {
        const auto* windowController = m_document->mainWindowController();
        m_multitimbralPanel = new MultitimbralPanel(*this, windowController ? windowController->window() : nullptr);
    }
    m_multitimbralPanel->open();
}

// ---- The key range -------------------------------------------------------------------------------------------------

bool WsChannelController::isOfKeyboard(const MIDIActivity& activity, const WsKeyboardLayer& layer) const
{
    const auto keyboards = keyboardInputs(m_document ? m_document->hardwareSetup().get() : nullptr);
    const auto sends = [&](int index) {
        // Leaves out "None", which is negative, and keyboards beyond those of the layout. Channels
        // count from 1 here: a note-on with the status byte 0x92 has the channel index 2 and is
        // compared as channel 3.
        return index >= 0 && size_t(index) < keyboards.size()
            && keyboards[size_t(index)].includes({activity.port, midi::channelIndexOf(activity.mb0) + 1});
    };
    return std::ranges::any_of(layer.keyboards(), sends);
}

void WsChannelController::setLearnedKey(LearnedKey key)
{
    if (key == m_learnedKey)
        return;
    m_learnedKey = key;
    // Ends the previous learning first, so a change from Low to High starts with fresh state in
    // the new callback.
    m_activityObservation = {};
    m_escapeKey.reset();
    if (key != LearnedKey::None) {
        m_escapeKey = std::make_unique<EscapeKey>([this] { setLearnedKey(LearnedKey::None); });
        // Ends with the first key that is released, so that the user can try the range at once. While several keys are
        // pressed, the last one counts. A key beyond the other end of the range moves that end along, but only until
        // the next key.
        m_activityObservation = NotificationCenter::defaultCenter().addObserver(
            WsCorvinaEngine::MIDIActivityNotification,
            [this, otherEnd = -1, movedEnd = -1, pressed = std::bitset<128>()](const MIDIActivity& activity) mutable {
                // Read for each message rather than captured, so the callback does not keep a
                // layer alive.
                const auto layer = keyboardLayer();
                const auto kind = midi::kindOf(activity.mb0);
                if ((kind != midi::NoteOn && kind != midi::NoteOff) || !layer || !isOfKeyboard(activity, *layer))
                    return;
                const int key = activity.mb1 & 127;
                // In MIDI, a note-on with velocity 0 means that the key is released.
                if (kind == midi::NoteOff || activity.mb2 == 0) {
                    // A key that was already down when learning began does not end it. The call
                    // drops the observation that this callback belongs to, so the captured state
                    // must not be used afterwards.
                    if (pressed[size_t(key)])
                        setLearnedKey(LearnedKey::None);
                    return;
                }
                pressed.set(size_t(key));
                const bool isHigh = m_learnedKey == LearnedKey::High;
                const int end = isHigh ? layer->lowNote() : layer->highNote();
                // An end that differs from the one set here last is the real one and is
                // remembered. An equal one may have been moved by the previous key, so the
                // remembered value stays.
                if (end != movedEnd)
                    otherEnd = end;
                // Learning the high end of 48 to 72: key 40 lies below 48, so the low end moves
                // along and the range is 40 to 40. If key 60 follows while 40 is held, min(48, 60)
                // brings the low end back, and the range is 48 to 60.
                movedEnd = isHigh ? std::min(otherEnd, key) : std::max(otherEnd, key);
                // The range is given as first note and number of notes, hence the + 1: from 48 to
                // 60 there are 13 notes.
                layer->setNoteRange({std::min(key, movedEnd), std::abs(key - movedEnd) + 1});
            });
    }
    // Also sent when Escape or a released key ends learning, so that a button can switch itself
    // off.
    emit learnedKeyChanged();
}

bool WsChannelController::canOverrideParentsKeyZone() const
{
    const auto node = channel() ? channel()->parent() : nullptr;
    const auto parent = node && node->engineNode() ? node->engineNode()->parent() : nullptr;
    const auto layer = keyboardLayer();
    // One shared keyboard is enough. Without a parent or a layer there is nothing to override, and
    // the result is false.
    return parent && layer && std::ranges::any_of(layer->keyboards(), [&](int keyboard) {
        return !parent->allKeyboardLayersForIndex(keyboard).isEmpty();
    });
}

QString WsChannelController::overrideParentsKeyZoneTitle() const
{
    const auto node = m_document ? m_document->currentNode() : nullptr;
    const auto parent = node ? node->parent() : nullptr;
    // Outside a patch, or for a patch directly in the concert, there is no set whose ranges could
    // be named.
    if (!node || !node->isPatch() || !parent || parent->isConcert())
        return tr("Override Concert Ranges");
    const auto layer = keyboardLayer();
    const auto keyboards = layer ? layer->keyboards() : QList<int>();
    const auto plays = [&](const std::shared_ptr<WsNodeEngine>& folder) {
        return folder && std::ranges::any_of(keyboards, [&](int keyboard) {
            return folder->containsKeyboardLayersForIndex(keyboard);
        });
    };
    const bool hasConcert = plays(parent->engineNode()->parent());
    const bool hasSet = plays(parent->engineNode());
    // Covers both cases in which neither can be singled out: the two have layers for these
    // keyboards, or neither has. With layers in the set alone, the title names the set.
    if (hasConcert == hasSet)
        return tr("Override Concert and Set Ranges");
    return hasSet ? tr("Override Set Ranges") : tr("Override Concert Ranges");
}

// ---- Help texts ----------------------------------------------------------------------------------------------------

QString WsChannelController::keyboardTooltip() const
{
    // Tested first, because a channel can have a MIDI input while its instrument ignores it, and
    // this text tells the user what to change.
    if (channel() && channel()->ignoresMIDIInput())
        return tr("This instrument ignores MIDI input, select a different instrument to choose a Keyboard.");
    return hasMIDIInput() ? tr("Select the keyboard to use as input to this channel strip.")
                          : tr("MIDI Input is not available for this type of channel strip.");
}

QString WsChannelController::filterTooltip(const QString& text) const
{
    return hearsMIDI() ? text : tr("The dimmed parameters are not available for this type of channel strip.");
}

QString WsChannelController::pitchBendTooltip() const
{
    return filterTooltip(tr("Filter out incoming pitch bend messages."));
}

QString WsChannelController::sustainTooltip() const
{
    return filterTooltip(tr("Filter out incoming sustain pedal messages."));
}

QString WsChannelController::modulationTooltip() const
{
    return filterTooltip(tr("Filter out incoming modulation messages."));
}

QString WsChannelController::expressionTooltip() const
{
    return filterTooltip(tr("Filter out incoming expression messages."));
}

QString WsChannelController::aftertouchTooltip() const
{
    return filterTooltip(tr("Filter out incoming aftertouch messages."));
}

// ---- The transform graphs ------------------------------------------------------------------------------------------

bool WsChannelController::hasGraphPanel() const { return WsGraphPanelController::graph().delegate() == this; }

TransformGraph WsChannelController::defaultGraphForMode(GraphMode mode)
{
    // Key scaling adds an offset from -127 to 127, so the neutral graph is a flat line at half
    // height: -127 + 0.5 * 254 = 0.
    return mode == KeyScalingGraph ? TransformGraph {{0, 0.5}, {1, 0.5}} : defaultTransformGraph();
}

TransformGraph WsChannelController::graphOfMode(GraphMode mode) const
{
    // An empty graph stands for a missing channel or layer. imageOfGraph() draws the default in
    // its place.
    const auto layer = keyboardLayer();
    switch (mode) {
    case VelocityGraph: return layer ? layer->velocityResponseGraph() : TransformGraph();
    case KeyScalingGraph: return layer ? layer->keyScalingGraph() : TransformGraph();
    default: return channel() ? channel()->transformGraphControlPoints() : TransformGraph();
    }
}

void WsChannelController::openGraphPanel(GraphMode mode)
{
    // The condition holds for the velocity and key scaling graphs too, as reloadGraphData() would
    // not fill the panel otherwise.
    if (!channel() || !channel()->hasControllerTransform())
        return;
    m_graphMode = mode;
    WsGraphPanelController::graph().setDelegate(this);
    reloadGraphData();
    WsGraphPanelController::sharedInstance().openGraphPanel();
}

void WsChannelController::reloadGraphData()
{
    const auto channel = this->channel();
    const auto layer = keyboardLayer();
    // Another controller may be using the shared panel. The velocity and key scaling graphs also
    // need a layer, whose notes are read below.
    if (!channel || !channel->hasControllerTransform() || !hasGraphPanel()
        || (m_graphMode != TransformGraphMode && !layer))
        return;
    auto& panel = WsGraphPanelController::sharedInstance();
    auto& graph = WsGraphPanelController::graph();
    const auto points = graphOfMode(m_graphMode);
    switch (m_graphMode) {
    case VelocityGraph:
        graph.setGraphXminXmaxYminYmax(points, 0, 127, 0, 127);
        graph.setXAxisLabel(tr("Input Velocity"));
        graph.setYAxisLabel(tr("Output Velocity"));
        panel.setTitle(tr("Velocity Input"));
        break;
    case KeyScalingGraph:
        // The horizontal axis covers just the layer's key range, which is why layerKeyDidChange()
        // reloads the graph when either end moves.
        graph.setGraphXminXmaxYminYmax(points, layer->lowNote(), layer->highNote(), -127, 127);
        graph.setXFormatter(std::make_shared<SegmentedNoteFormatter>());
        graph.setXAxisLabel(tr("Key"));
        graph.setYAxisLabel(tr("Scaled Velocity Offset"));
        panel.setTitle(tr("Note Input"));
        break;
    case TransformGraphMode:
        graph.setGraphXminXmaxYminYmax(points, 0, 127, 0, 127);
        // Titles are in the order of the controller numbers, so the number serves as the index;
        // one outside the list gives an empty label.
        graph.setXAxisLabel(controllerTitles().value(channel->controllerTransformIn()));
        graph.setYAxisLabel(controllerTitles().value(channel->controllerTransformOut()));
        graph.setBackgroundGraphs(backgroundGraphs());
        panel.setTitle(tr("Transform"));
        break;
    }
}

// The graphs of the node's other channels.
QList<TransformGraph> WsChannelController::backgroundGraphs() const
{
    QList<TransformGraph> graphs;
    const auto node = m_document->currentNode();
    // Without a current node the loop runs over an empty list, and no graphs are drawn behind the
    // edited one.
    for (const auto& other : node ? node->channels() : WsChannels())
        if (other != channel() && other->hasControllerTransform() && !other->transformGraphControlPoints().isEmpty())
            graphs.append(other->transformGraphControlPoints());
    return graphs;
}

void WsChannelController::setGraph(const TransformGraph& graph, const QString& presetPath)
{
    const auto layer = keyboardLayer();
    // The preset path is not used for the transform graph. The last branch means key scaling:
    // without a channel there is no layer either, so transform mode cannot reach it.
    if (m_graphMode == TransformGraphMode && channel()) {
        channel()->setTransformGraphControlPoints(graph);
    } else if (m_graphMode == VelocityGraph && layer) {
        layer->setVelocityResponseGraph(graph);
        layer->setVelocityResponseGraphPresetPath(presetPath);
    } else if (layer) {
        layer->setKeyScalingGraph(graph);
        layer->setKeyScalingGraphPresetPath(presetPath);
    }
}

void WsChannelController::editableGraphDidChange(const TransformGraph& graph)
{
    // A graph edited by hand no longer matches a preset, so the stored path is emptied, and the
    // panel's choice of preset as well.
    setGraph(graph, {});
    reloadGraphData();
    WsGraphPanelController::sharedInstance().setCurrentGraphPreset({});
}

void WsChannelController::presetSelectedWithGraph(const QString& path, const TransformGraph& graph)
{
    // Keeps the path along with the graph. The panel is reloaded when the channel or layer reports
    // its change.
    setGraph(graph, path);
}

Picture WsChannelController::imageOfGraph(GraphMode mode) const
{
    const auto plain = defaultGraphForMode(mode);
    const auto graph = graphOfMode(mode);
    // An empty graph counts as unchanged, like one that equals the default; both show the plain
    // image.
    const bool isChanged = !graph.isEmpty() && graph != plain;
    return WsEditableGraph::getImageForPointsWithSizeDark(
        isChanged ? graph : plain, WsGraphOpenButton::imageSize, isChanged);
}

void WsChannelController::setTransformGraphFeedback(int value)
{
    // The value belongs to the transformed controller and would be misleading on the velocity or
    // key scaling graph.
    if (m_graphMode == TransformGraphMode && hasGraphPanel())
        WsGraphPanelController::graph().setStatusInput(value);
}

bool WsChannelController::canResetControllerTransform() const
{
    const auto channel = this->channel();
    const auto graph = channel ? channel->transformGraphControlPoints() : TransformGraph();
    // An empty graph has the same effect here as the default one, so it alone gives nothing to
    // reset.
    return channel
        && (channel->controllerTransformIn() != midi::Expression || channel->controllerTransformOut() != midi::Expression
            || (!graph.isEmpty() && graph != defaultTransformGraph()));
}

void WsChannelController::resetControllerTransform()
{
    const auto channel = this->channel();
    if (!channel)
        return;
    channel->setControllerTransformIn(midi::Expression);
    channel->setControllerTransformOut(midi::Expression);
    // Stores the default graph instead of an empty one. canResetControllerTransform() accepts both
    // as reset and returns false afterwards.
    channel->setTransformGraphControlPoints(defaultTransformGraph());
}

QStringList WsChannelController::controllerTitles()
{
    // Built on the first call and then reused, since the names are needed each time the transform
    // graph is loaded.
    static const auto titles = [] {
        QStringList titles;
        for (int controller = 0; controller <= midi::highestValue; ++controller)
            titles.append(
                WsController(WsMIDIPortReference::all(), 0, controller, WsController::Absolute).controllerName());
        return titles;
    }();
    return titles;
}

// ---- MIDI outputs --------------------------------------------------------------------------------------------------

QStringList WsChannelController::outputPortTitles() const
{
    QStringList titles;
    for (const auto& port : outputPorts()) {
        // "None" is not a real port and is excluded before the test. A port that is offline stays
        // in the list, marked with a hyphen, so that it can remain selected.
        const bool isOffline = port != WsMIDIPortReference::none() && WsMIDIPortIsOffline(port);
        titles.append((isOffline ? "-" : "") + WsMIDIPortLocalizedName(port));
    }
    return titles;
}

int WsChannelController::outputPortRow() const
{
    // A port that is no longer listed gives -1, which is raised to 0 and shown as "None". The
    // channel's own setting is not changed by this.
    return channel() ? int(std::max<qsizetype>(0, outputPorts().indexOf(channel()->MIDIOutputPort()))) : 0;
}

void WsChannelController::setOutputPortRow(int row)
{
    // The list is built anew, so the row refers to the ports present now; a row outside it selects
    // "None".
    if (channel())
        channel()->setMIDIOutputPort(outputPorts().value(row, WsMIDIPortReference::none()));
}
