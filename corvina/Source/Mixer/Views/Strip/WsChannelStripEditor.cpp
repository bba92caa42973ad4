/*
 * Carries out what the user does on a mixer strip, as changes to one current channel.
 * startEditingWithChannel() sets that channel and the other methods read it from m_currentChannel,
 * so it must be set first. Because the editor moves between strips, menu actions hold the channel
 * that they were made for. Menu items carry routes as integer tags, which the handlers decode and
 * apply to a list of channels. The setters of volume, pan and similar values change the channel,
 * then report the touched parameter to the Corvina controller.
 */
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"

#include <QFileInfo>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"
#include "corvina/Source/Mixer/Views/PlugInMenu.h"
#include "corvina/Source/Mixer/Views/PlugInWindows.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Browser/SettingFolders.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/ui/AudioFileProblem.h"
#include "platform/base/Log.h"
#include "platform/model/undo/UndoManager.h"
#include "platform/ui/Alert.h"

namespace {

// The fader's place for an instrument that was just chosen. Most LV2 instruments use the full scale, on which a loud
// chord clips; the program's own leave room.
qint32 firstVolumeWith(const std::shared_ptr<DfPlugIn>& instrument)
{
    constexpr float dB = -12;
    // Without an instrument the fader's place is unity, as for the program's own instruments.
    // setCurrentPlugInForSlot() relies on this to recognise an untouched fader on an empty strip.
    return instrument && !instrument->isPelionPlugIn() ? PnEvent_AutomationDbToVolume(dB) : kPnVolumeUnity;
}

// A new send is heard at once, at the level that the templates' reverbs have.
constexpr float firstSendLevel = 0.4F;

// Equal to PreTag, which does no harm: the heading is in the Change All submenus of inputs and
// outputs, PreTag in the menu of a send.
constexpr int headingTag = -2;
// Items in the menu of a send that are not buses.
enum SendTag { PreTag = -2, PostTag = -3, PostPanTag = -4 };

// A channel without a route gives a default route, so that the callers can compare and test routes
// without checking for an empty optional.
WsChannelRoute inputOf(const WsAbstractChannel& channel) { return channel.getInputIndex().value_or(WsChannelRoute()); }
WsChannelRoute outputOf(const WsAbstractChannel& channel) { return channel.getOutputIndex().value_or(WsChannelRoute()); }

// The buses that the strip feeds with its output and sends.
QList<qint32> busesFedBy(const WsAbstractChannel& channel)
{
    // A bus can be in the list twice, for instance if the output and a send both go to bus 3.
    // isLoop() copes with that.
    QList<qint32> buses;
    if (const auto output = outputOf(channel); output.isBus)
        buses.append(output.index);
    // A negative index means that the slot has no send.
    for (int slot = 0; slot < channel.numSendSlots(); ++slot)
        if (const auto bus = channel.sendOutputIndexForSlot(slot); bus >= 0)
            buses.append(bus);
    return buses;
}

// A strip that feeds its own input bus feeds back, also if its sound comes there through other auxes. Users can only
// select this on the strip itself. `fed` are buses that the strip would feed.
bool isLoop(const WsMixerModel& mixer, const WsAbstractChannel& channel, const WsChannelRoute& input, QList<qint32> fed)
{
    // A channel that neither is a bus nor hears one cannot get its own sound back.
    if (!input.isBus && !channel.isBus())
        return false;
    // The bus on which the sound would return: the channel's own one if it is a bus, otherwise its
    // input.
    const auto ownBus = channel.isBus() ? channel.index() : input.index;
    const auto channels = mixer.channels();
    // Follows the sound from bus to bus. `fed` is also the list of work and grows during the loop,
    // hence the index instead of iterators. If the strip hears bus 3 and would feed bus 5, and an
    // aux takes bus 5 to bus 3, then {5} becomes {5, 3} and the loop is found. A bus is appended
    // only once, so the search ends even if other auxes already form a circle.
    for (qsizetype i = 0; i < fed.size() && !fed.contains(ownBus); ++i)
        for (const auto& next : channels)
            if (next->isBus() ? next->index() == fed[i] : next->hearsBus(fed[i]))
                for (const auto bus : busesFedBy(*next))
                    if (!fed.contains(bus))
                        fed.append(bus);
    return fed.contains(ownBus);
}

QAction* itemForRoute(const QMenu& menu, const WsChannelRoute& route)
{
    return menuItemWithTag(menu, WsMixerViewController::tagForIOIndexIsBus(route.index, route.isBus));
}

void disableItem(QAction* item)
{
    // The callers pass the result of a search by tag, which is null if the menu has no such item.
    if (item)
        item->setEnabled(false);
}

}  // namespace

WsChannelStripEditor::WsChannelStripEditor(WsDocument* document, WsMixerViewController& mixerController)
    : m_document(document), m_mixerController(mixerController)
{
}

WsChannelStripEditor::~WsChannelStripEditor() = default;

void WsChannelStripEditor::startEditingWithChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // Shared ownership keeps the channel alive while it is being edited, even if it is removed
    // from the mixer meanwhile.
    m_currentChannel = channel;
}

// Does not block: the mouse button may be down, or another program may wait for the end of a drop.
void WsChannelStripEditor::tellError(const QString& message, const QString& error) const
{
    Alert(Alert::Warning, message, error).openFor(m_mixerController.window(), [](auto) {});
}

// ---- Touched parameters ----

void WsChannelStripEditor::startTrackingParameter(qint32 parameter)
{
    // Kept for the whole gesture, so that parameterTouched() can report the same mapping object
    // for each movement instead of creating one every time.
    m_trackingMapping = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(m_currentChannel, parameter);
}

void WsChannelStripEditor::stopTracking() { m_trackingMapping = nullptr; }

void WsChannelStripEditor::parameterTouched(qint32 parameter)
{
    // The stored mapping serves only if both parameter and channel match. The editor can be
    // switched to another strip during a gesture, and a change there must not be reported for the
    // tracked channel.
    const bool isTracked = m_trackingMapping && m_trackingMapping->parameterIndex() == parameter
        && m_trackingMapping->channel() == m_currentChannel;
    if (m_document && m_document->corvinaController())
        m_document->corvinaController()->parameterTouchedAndUpdated(isTracked
                ? m_trackingMapping
                : WsBaseplateParameterMapping::mappingWithChannelParameterIndex(m_currentChannel, parameter));
}

// ---- Settings and plug-ins ----

void WsChannelStripEditor::showChannelStripMenuForViewAtPoint(QWidget* view, const QPoint& point)
{
    // Channels without settings get no menu at all.
    if (!m_currentChannel->hasChannelStripSetting())
        return;
    // popup() below returns at once, so the menu must outlive this method: the unique pointer
    // gives it up, and the view becomes its parent.
    auto* menu = newChannelStripMenu(m_currentChannel, [this](const QString& name) {
        settingFolders::tellNotLoaded(name, {}, m_mixerController.window());
    }).release();
    // setParent() with one argument would reset the window flags and turn the popup into a widget
    // inside the view.
    menu->setParent(view, menu->windowFlags());
    // Otherwise each use would leave a closed menu behind until the view is destroyed.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(view->mapToGlobal(point));
}

bool WsChannelStripEditor::canLoadCSTFromPath(const QString& path) const
{
    // Looks only at the channel and the end of the name, in any case: "Lead.CST" passes. Whether
    // the contents can be loaded shows in loadCSTFromPath().
    return m_currentChannel->hasChannelStripSetting() && path.endsWith(".cst", Qt::CaseInsensitive);
}

bool WsChannelStripEditor::loadCSTFromPath(const QString& path)
{
    const bool isLoaded = m_currentChannel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false);
    // The cause is determined only after a failure, from the file and the type of the channel.
    if (!isLoaded)
        settingFolders::tellNotLoaded(QFileInfo(path).fileName(),
            channelStripFileProblem(path, m_currentChannel->type()), m_mixerController.window());
    return isLoaded;
}

bool WsChannelStripEditor::canLoadAudioFileAtPath(const QString& path) const
{
    return m_currentChannel->canLoadAudioFileAtPath(path);
}

bool WsChannelStripEditor::loadAudioFileAtPath(const QString& path)
{
    const bool isLoaded = m_currentChannel->loadAudioFileAtPath(path);
    // A file can load and still deserve a warning, so both results may show a message; only the
    // failure returns false.
    if (isLoaded)
        warnOfPlayback({path}, m_mixerController.window());
    else
        settingFolders::tellNotLoaded(
            QFileInfo(path).fileName(), audioFileProblem(path), m_mixerController.window());
    return isLoaded;
}

std::unique_ptr<QMenu> WsChannelStripEditor::plugInMenuForSlot(int slot)
{
    // The action holds the channel as well as the slot: by the time the user chooses, the editor
    // may have moved to another strip.
    return newPlugInMenu(m_currentChannel->sortedPlugInsFromSlot(slot), m_currentChannel->currentPlugInForSlot(slot),
        [this, channel = m_currentChannel, slot](const std::shared_ptr<DfPlugIn>& plugIn) {
            // Must come first, because the calls below work on m_currentChannel.
            startEditingWithChannel(channel);
            // After a failure, or after "No Plug-in", there is nothing to show in the library or
            // in a window.
            if (!setCurrentPlugInForSlot(plugIn, slot) || !plugIn)
                return;
            // The library follows the selected channel, so a choice on another strip leaves the
            // indicator alone.
            if (m_mixerController.selectedChannel() == channel)
                setLibraryIndicator({LibraryIndicator::PlugIn, slot});
            openPlugIn(slot);
        });
}

bool WsChannelStripEditor::setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot)
{
    // Choosing the current plug-in again changes nothing, unless it has hung.
    const auto current = m_currentChannel->currentPlugInForSlot(slot);
    // The same choice counts as success without loading anything, which keeps the plug-in's
    // present values. A plug-in that is stuck goes on to the code below and is set again.
    if (plugIn && current && current->isSameChoice(*plugIn)
        && !PnPlugInIsStuck(m_document->pelionDocument(), m_currentChannel->instID(), slot))
        return true;
    // Slots below plugInSlotBase() are those of the instrument. The test must precede the change,
    // while the volume still belongs to `current`. It tells whether the fader is where the former
    // choice put it; a fader that the user has moved is left alone.
    const bool hasFirstVolume =
        slot < m_currentChannel->plugInSlotBase() && m_currentChannel->longVolume() == firstVolumeWith(current);
    const bool isSet = m_currentChannel->setCurrentPlugInForSlot(plugIn, slot);
    // From an empty slot at unity to another maker's instrument, the fader goes to -12 dB. Between
    // two of the program's own instruments both values are unity and nothing is written.
    if (isSet && hasFirstVolume && m_currentChannel->longVolume() != firstVolumeWith(plugIn)) {
        m_currentChannel->setLongVolume(firstVolumeWith(plugIn));
        // Set after the volume, so that this is the last name given to the undo step.
        m_document->undoManager()->setActionName(tr("Change Plug-in"));
    }
    // A null `plugIn` means that the slot was to be emptied, hence the second message.
    if (!isSet)
        tellError(plugIn ? tr("“%1” cannot be used in this slot.").arg(plugIn->menuName())
                         : tr("The plug-in cannot be removed."));
    return isSet;
}

int WsChannelStripEditor::slotForEQCreateIfMissing()
{
    // Passing true inserts an equalizer if there is none, so this call can change the channel.
    // noSlot is still returned after the message, and callers must test for it.
    const int slot = m_currentChannel->slotForEQCreateIfMissing(true);
    if (slot == WsAbstractChannel::noSlot)
        tellError(tr("The channel strip has no free slot for an equalizer."));
    return slot;
}

// The leading :: selects the functions of PlugInWindows.h; without it, the name would refer to
// this method, which takes only a slot.
bool WsChannelStripEditor::togglePlugIn(int slot) { return ::togglePlugIn(*m_currentChannel, slot); }
bool WsChannelStripEditor::openPlugIn(int slot) { return ::openPlugIn(*m_currentChannel, slot); }
bool WsChannelStripEditor::closePlugIn(int slot) { return ::closePlugIn(*m_currentChannel, slot); }

void WsChannelStripEditor::setBypassedForPlugInInSlot(bool bypasses, int slot)
{
    m_currentChannel->setPlugInBypassedForSlot(bypasses, slot);
    // A bypass is identified by its slot and has its own kind of mapping, so this does not go
    // through parameterTouched().
    m_document->corvinaController()->parameterTouchedAndUpdated(
        WsBypassParameterMapping::mappingWithChannelSlot(m_currentChannel, slot));
}

bool WsChannelStripEditor::movePlugInToDataSourceSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
    const WsChannelStripController& destination, int slot, bool replacing)
{
    // The current channel is the source of the plug-in; `destination` only supplies the channel to
    // which it goes.
    return m_currentChannel->movePlugInToChannelSlotReplacing(plugIn, destination.channel(), slot, replacing);
}

bool WsChannelStripEditor::copyPlugInToDataSourceSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
    const WsChannelStripController& destination, int slot, bool replacing)
{
    return m_currentChannel->copyPlugInToChannelSlotReplacing(plugIn, destination.channel(), slot, replacing);
}

void WsChannelStripEditor::setLibraryIndicator(LibraryIndicator indicator)
{
    // Passing false avoids creating a controller: a channel that the mixer has not shown yet has
    // no indicator to move.
    if (const auto strip = m_mixerController.stripControllerForChannelCreateIfNotExists(m_currentChannel, false))
        strip->setLibraryIndicator(indicator);
}

// ---- Menus ----

std::function<void(QAction*)> WsChannelStripEditor::boundAction(void (WsChannelStripEditor::*change)(int tag))
{
    // Wraps a method that takes a tag into a menu action. The channel is captured when the menu is
    // made, and the tag is read from the item when it is chosen.
    return [this, channel = m_currentChannel, change](const QAction* item) {
        // `change` works on m_currentChannel, so the channel of the menu has to be restored first.
        startEditingWithChannel(channel);
        (this->*change)(item->data().toInt());
    };
}

std::unique_ptr<WsRadioMenu> WsChannelStripEditor::sendMenuForSlot(int slot)
{
    auto menu = std::make_unique<WsRadioMenu>(tr("Send Menu"));
    // Like boundAction(), but changeSend() also needs the slot.
    const auto choose = [this, channel = m_currentChannel, slot](const QAction* item) {
        startEditingWithChannel(channel);
        changeSend(slot, item->data().toInt());
    };
    const auto bus = m_currentChannel->sendOutputIndexForSlot(slot);
    const auto mode = m_currentChannel->sendModeForSlot(slot);
    const auto addMode = [&](const QString& title, SendTag tag, SendMode itemMode) {
        auto* item = addMenuItem(*menu, title, tag, choose);
        // A mode means nothing without a bus, so these items are disabled for an empty slot.
        item->setEnabled(bus >= 0);
        // The mode has its own mark because the menu's selected item, set at the end, is the bus.
        setMenuItemMarked(item, mode == itemMode);
    };
    addMode(tr("Post Pan"), PostPanTag, SendMode::PostPan);
    addMode(tr("Post"), PostTag, SendMode::Post);
    addMode(tr("Pre"), PreTag, SendMode::Pre);
    menu->addSeparator();
    // Index -1 stands for no bus; changeSend() gets it back from the tag.
    addMenuItem(*menu, tr("No Send"), WsMixerViewController::tagForIOIndexIsBus(-1, false), choose);
    menu->addSeparator();
    auto* busses = m_mixerController.makeBussesMenu(*menu, choose, true);
    addMenuItem(*menu, busses->title())->setMenu(busses);
    menu->setSelectedItem(itemForRoute(*menu, {bus, true}));
    return menu;
}

void WsChannelStripEditor::changeSend(int slot, int tag)
{
    // Must be tested before the tag is decoded, since these three values are not routes.
    if (tag == PreTag || tag == PostTag || tag == PostPanTag) {
        // This is not a value that a screen control could learn.
        m_currentChannel->setSendModeForSlot(
            tag == PreTag ? SendMode::Pre : tag == PostTag ? SendMode::Post : SendMode::PostPan, slot);
        return;
    }
    const int bus = WsMixerViewController::getIOIndexFromTag(tag).index;
    // Has to be read before the send changes. Only a slot that had no send and a level of 0 counts
    // as silent.
    const bool isSilent =
        m_currentChannel->sendOutputIndexForSlot(slot) < 0 && m_currentChannel->sendVolumeForSlot(slot) == 0;
    QString error;
    if (!m_currentChannel->setSendOutputIndexForSlot(bus, slot, &error))
        return tellError(tr("The send cannot be changed."), error);
    // An empty slot at 0 that gets bus 3 starts at 0.4. A send that the user turned down to 0
    // stays there when it moves from bus 3 to bus 5, and an empty slot with a level of 0.6 keeps
    // that level.
    if (bus >= 0 && isSilent) {
        m_currentChannel->setSendVolumeForSlot(firstSendLevel, slot);
        m_currentChannel->document()->undoManager()->setActionName(tr("Change Send"));
    }
}

void WsChannelStripEditor::addChangeAll(
    WsRadioMenu& menu, std::unique_ptr<WsRadioMenu> all, int tag, const QString& current)
{
    // Null if the present route is not in the menu, for instance if its device is missing. The
    // heading then uses `current` instead of the item's text.
    auto* selected = menuItemWithTag(menu, tag);
    menu.setSelectedItem(selected);
    // From here on `menu` owns the submenu as its parent. The flags are passed again because
    // setParent() would otherwise reset them.
    auto* submenu = all.release();
    submenu->setParent(&menu, submenu->windowFlags());
    submenu->setShowsIndicatorItem(false);
    // value(0) gives null for an empty list, where an access by index would be invalid.
    auto* first = submenu->items().value(0);
    // The heading is only text, so it is disabled. It goes before the first item, and the
    // separator then goes before the same item, which gives heading, separator, choices.
    disableItem(addMenuItem(
        *submenu, tr("Change all \"%1\" to:").arg(selected ? selected->text() : current), headingTag, {}, first));
    submenu->insertSeparator(first);
    disableItem(menuItemWithTag(*submenu, tag));  // these channels already have this choice
    addMenuItem(menu, tr("Change All"))->setMenu(submenu);
}

std::unique_ptr<WsRadioMenu> WsChannelStripEditor::inputMenu()
{
    const auto type = m_currentChannel->type();
    // Callers must expect null for types of channels that have no input.
    if (!hasInputStream(type))
        return nullptr;
    const int numChannels = m_currentChannel->numChannels();
    // The menu of a folder's strip stays open when the patch changes.
    const auto node = m_mixerController.selectedNode();
    // The action keeps the node alive and decodes the tag with it: a tag for an instrument holds a
    // position in a node's list, which could mean another instrument in another node.
    const auto changeSource = [this, channel = m_currentChannel, node](const QAction* item) {
        startEditingWithChannel(channel);
        // this-> is needed because the lambda being defined has the same name as the method.
        this->changeSource(item->data().toInt(), *node);
    };
    auto menu = m_mixerController.makeInputMenuForChannelType(
        type, numChannels, node.get(), boundAction(&WsChannelStripEditor::changeInputIndex), changeSource);
    addChangeAll(*menu,
        m_mixerController.makeInputMenuForChannelType(
            type, numChannels, node.get(), boundAction(&WsChannelStripEditor::changeAllInputIndexes), changeSource),
        inputTag(), deviceRoutes::inputName(*m_currentChannel));
    return menu;
}

// If the channel has an input, that takes precedence over other sources.
int WsChannelStripEditor::inputTag() const
{
    // Negative means no input of the device and no bus; the instrument and ReWire are tried next.
    const auto input = inputOf(*m_currentChannel);
    if (input.index >= 0)
        return WsMixerViewController::tagForIOIndexIsBus(input.index, input.isBus);
    int bus = 0;
    if (const auto instrument = m_currentChannel->getSourceInstrument(&bus)) {
        const auto& instruments = m_document->currentNode()->effectiveMultiOutputInstruments();
        // The tag holds the instrument's position in the node's list, so the third instrument
        // gives index 2. An instrument that is not in the list has no tag, and the search goes on.
        if (const auto found = std::ranges::find(instruments, instrument); found != instruments.end())
            return WsMixerViewController::tagForMultiOutputInstrumentAtIndexBusIndex(
                int(found - instruments.begin()), bus);
    }
    if (const auto source = m_currentChannel->reWireSourceIndex(); source >= 0)
        return WsMixerViewController::tagForReWireSourceAtIndex(source);
    // No source was found that the menu could show.
    return -1;
}

int WsChannelStripEditor::outputTag() const
{
    // Builds the tag in the same way as the menu items, so that menuItemWithTag() can find the
    // present output.
    const auto output = outputOf(*m_currentChannel);
    return WsMixerViewController::tagForIOIndexIsBus(output.index, output.isBus);
}

std::unique_ptr<WsRadioMenu> WsChannelStripEditor::outputMenu()
{
    auto menu = m_mixerController.makeOutputMenu(boundAction(&WsChannelStripEditor::changeOutputIndex));
    if (m_currentChannel->isBus())
        disableItem(itemForRoute(*menu, {m_currentChannel->index(), true}));  // a bus cannot feed itself
    // Both menus list the same outputs; they differ in whether a choice applies to this channel or
    // to those that share its output.
    addChangeAll(*menu, m_mixerController.makeOutputMenu(boundAction(&WsChannelStripEditor::changeAllOutputIndexes)),
        outputTag(), deviceRoutes::outputName(*m_currentChannel));
    return menu;
}

std::unique_ptr<WsRadioMenu> WsChannelStripEditor::MIDIOutputPortMenu()
{
    // Changes the captured channel directly, so the editor need not be switched back to it. Ports
    // are opaque references and travel in the item as an index, which is converted back here.
    auto menu = m_mixerController.makeMIDIOutputPortMenu([channel = m_currentChannel](const QAction* item) {
        channel->setMIDIOutputPort(WsMIDIPortFromIndex(item->data().toInt()));
    });
    menu->setSelectedItem(menuItemWithTag(*menu, WsMIDIPortToIndex(m_currentChannel->MIDIOutputPort())));
    return menu;
}

std::unique_ptr<WsRadioMenu> WsChannelStripEditor::MIDIOutputChannelMenu()
{
    // The menu is made for the port that is set now, so it has to be made anew after the port
    // changes.
    auto menu = WsMIDISourceController::makeMIDIOutputChannelMenuForPort(m_currentChannel->MIDIOutputPort(),
        [channel = m_currentChannel](const QAction* item) { channel->setMIDIOutputChannel(item->data().toInt()); });
    menu->setSelectedItem(menuItemWithTag(*menu, m_currentChannel->MIDIOutputChannel()));
    return menu;
}

// ---- Routing ----

void WsChannelStripEditor::changeInputIndex(int tag) { setInputOfChannelsFromTag({m_currentChannel}, tag); }
// A list with just the current channel is how the setter recognises a choice made on the strip
// itself, where a loop is allowed.
void WsChannelStripEditor::changeOutputIndex(int tag) { setOutputOfChannelsFromTag({m_currentChannel}, tag); }

void WsChannelStripEditor::changeSource(int tag, const WsAbstractNode& node)
{
    setSourceOfChannelsFromTag({m_currentChannel}, tag, node);
}

WsChannelStripEditor::Filter WsChannelStripEditor::whoCanHear(const WsChannelRoute& input)
{
    // "No input" suits every type with an input stream. Otherwise the type must be able to hear a
    // bus or the audio device, depending on the route.
    return input.index < 0 ? ::hasInputStream : input.isBus ? ::hasBusInput : ::hasAudioInput;
}

// The channel clears sources of other kinds itself.
void WsChannelStripEditor::setInputOfChannelsFromTag(const WsChannels& channels, int tag)
{
    const auto input = WsMixerViewController::getIOIndexFromTag(tag);
    // True if the list holds the current channel and nothing else.
    const bool isChosenHere = channels == WsChannels {m_currentChannel};
    // In a change of many channels, those that would feed back are skipped without a message. The
    // check runs for each channel in turn and reads the routes as they are after the changes
    // before it.
    for (const auto& channel : channels)
        if (isChosenHere || !isLoop(*m_document->mixerModel(), *channel, input, busesFedBy(*channel)))
            channel->setInputIndexIsBus(input.index, input.isBus);
}

void WsChannelStripEditor::setSourceOfChannelsFromTag(const WsChannels& channels, int tag, const WsAbstractNode& node)
{
    // A tag is either an output bus of an instrument or a ReWire source. The instrument's bus is
    // preferred; if neither can be decoded, no channel is changed and the user gets the message
    // below.
    const auto bus = WsMixerViewController::getMultiOutputInstrumentFromTagInNode(tag, node);
    const auto reWire = m_mixerController.getReWireSourceIndexFromTag(tag);
    // Stops at the first channel that refuses; channels before it keep their new source.
    const bool isSet = std::ranges::all_of(channels, [&](const auto& channel) {
        return bus ? channel->setSourceInstrument(bus->instrument, bus->busIndex)
                   : reWire && channel->setReWireSourceIndex(*reWire);
    });
    if (!isSet)
        tellError(tr("The input cannot be changed."), tr("The source is not there any more."));
}

void WsChannelStripEditor::setOutputOfChannelsFromTag(const WsChannels& channels, int tag)
{
    const auto output = WsMixerViewController::getIOIndexFromTag(tag);
    const bool isChosenHere = channels == WsChannels {m_currentChannel};
    QString error;
    for (const auto& channel : channels) {
        // Only the new output is passed as fed, because the sends stay as they are. If an aux that
        // hears bus 2 should go to bus 4, and bus 4 leads back to bus 2, it is skipped and the
        // others go on.
        if (!isChosenHere && output.isBus
            && isLoop(*m_document->mixerModel(), *channel, inputOf(*channel), {output.index}))
            continue;
        // Unlike a loop, a refused output ends the whole change with a message. Channels earlier
        // in the list keep their new output.
        if (!channel->setOutputIndexIsBus(output.index, output.isBus, &error))
            return tellError(tr("The output of “%1” cannot be changed.").arg(channel->name()), error);
    }
}

void WsChannelStripEditor::changeAllInputIndexes(int tag)
{
    const auto input = WsMixerViewController::getIOIndexFromTag(tag);
    // An index of the device depends on the number of channels, so it means the same inputs only
    // for strips of equal width. The index of a bus does not.
    const bool isOfDevice = input.index >= 0 && !input.isBus;
    // The list is completed before anything is changed: the current channel is usually in it, and
    // the comparison with its source would fail for the rest once it has a new one.
    WsChannels channels;
    for (const auto& channel : m_document->mixerModel()->channels()) {
        // With a device input chosen on a stereo strip, mono strips are left out even if they
        // share the source.
        const bool fits = whoCanHear(input)(channel->type())
            && (!isOfDevice || channel->numChannels() == m_currentChannel->numChannels());
        if (fits && deviceRoutes::haveSameSource(*channel, *m_currentChannel))
            channels.append(channel);
    }
    setInputOfChannelsFromTag(channels, tag);
}

void WsChannelStripEditor::changeAllOutputIndexes(int tag)
{
    // Taken once as the route to look for. As with the inputs, the channels are collected first
    // and changed afterwards.
    const auto present = outputOf(*m_currentChannel);
    WsChannels channels;
    for (const auto& channel : m_document->mixerModel()->channels())
        if (channel->hasAudioOutput() && outputOf(*channel) == present)
            channels.append(channel);
    setOutputOfChannelsFromTag(channels, tag);
    // Called once after all outputs are set, not for each channel.
    m_document->mixerModelController()->warnOfSilentRecording();
}

void WsChannelStripEditor::setNumChannels(int count) { setNumChannelsOfChannels({m_currentChannel}, count); }

// Keeps the selected inputs of the device. Their index changes between mono and stereo. A strip that was mono before
// gets back its side of the pair.
void WsChannelStripEditor::setNumChannelsOfChannels(const WsChannels& channels, int count)
{
    for (const auto& channel : channels) {
        // Input and former width must be read before the width changes, since the new index is
        // calculated from both.
        const auto input = inputOf(*channel);
        const int former = channel->numChannels();
        channel->setNumChannels(count);
        // Read back instead of using `count`, so that the calculation follows the width that the
        // channel really has.
        const int present = channel->numChannels();
        // Buses and missing inputs need no conversion, nor does a strip whose width stayed the
        // same.
        if (input.index < 0 || input.isBus || present == former)
            continue;
        // The index counts in units of the strip's width. Mono input 5 becomes stereo pair 5 * 1 /
        // 2 = 2, which covers inputs 4 and 5; back in mono, 2 * 2 / 1 = 4 is the left side.
        auto index = input.index * former / present;
        // Remembers the mono input, as the division loses the side. With 5 stored, pair 2 returns
        // to 5 because 5 / 2 == 2. If the user has chosen pair 3 meanwhile, the stored 5 does not
        // match and the strip gets 6, the left side of the new pair.
        if (former == 1)
            m_monoInputs[channel->UUID()] = input.index;
        else if (const auto mono = m_monoInputs.value(channel->UUID(), index); mono / former == input.index)
            index = mono;
        if (index != input.index)
            channel->setInputIndexIsBus(index, false);
    }
}

void WsChannelStripEditor::createMultiOutputAux()
{
    const auto instrument = m_currentChannel->multiOutputInstrument();
    const auto node = m_currentChannel->parent();
    const auto used = m_currentChannel->usedMultiOutputMask();
    // Bus 0 is the one that the instrument's own channel plays, so auxes start at 1. The loop
    // finds the lowest free bus: with 1, 2 and 4 in use it is 3.
    int bus = 1;
    while (used.contains(bus))
        ++bus;
    // Nothing happens without an instrument or a parent, or if every bus has its aux.
    if (!instrument || !node || bus >= m_currentChannel->numMultiOutputs())
        return;
    QString error;
    const auto aux = m_document->mixerModel()->createChannelWithType(WsChannelType::Aux, &error);
    if (!aux)
        return tellError(tr("Can't create Channel"), error);
    // The width follows the chosen output bus, not the instrument's strip: a mono bus gives a mono
    // aux.
    aux->setNumChannels(instrument->numChannelsOfOutputBusAtIndex(bus));
    aux->setSourceInstrument(instrument, bus);
    // The aux joins the instrument's output, so its sound goes where it went before. Without an
    // output on the strip, the aux keeps its own default.
    if (const auto output = m_currentChannel->getOutputIndex())
        aux->setOutputIndexIsBus(output->index, output->isBus);
    aux->setLongVolume(m_currentChannel->longVolume());  // until now the sound was heard there
    aux->setColor(m_currentChannel->color());
    aux->setShouldCreateSignalFlowAuxes(true);

    // Insert after the instrument and the auxes that it already feeds.
    const auto& channels = node->channels();
    qsizetype last = channels.size() - 1;
    // Searches from the end for the current channel or an aux of its instrument. In {piano, synth,
    // aux of synth, bass}, a new aux for the synth stops at position 2 and is inserted at 3.
    while (last >= 0 && channels[last] != m_currentChannel && channels[last]->getSourceInstrument() != instrument)
        --last;
    // If neither is found, the aux goes after the normal channels.
    node->insertChannelAtIndexInteractively(aux, last >= 0 ? last + 1 : node->countOfNormalChannels(), true);
}

void WsChannelStripEditor::deleteMultiOutputAux()
{
    std::shared_ptr<WsAbstractChannel> highest;
    // Starting at 0 excludes bus 0 and sources without a bus, as the loop demands a higher number.
    int highestBus = 0;
    for (const auto& aux : m_document->mixerModel()->auxChannels()) {
        int bus = 0;
        // getSourceInstrument() fills `bus`, so it has to be called before `bus` is compared.
        // Auxes in other nodes are not considered, even if the same instrument feeds them.
        if (aux->parent() != m_currentChannel->parent()
            || aux->getSourceInstrument(&bus) != m_currentChannel->multiOutputInstrument() || bus <= highestBus)
            continue;
        // Ends with the highest bus: of auxes on 1, 3 and 2, the one on 3 is deleted. Auxes can
        // thus be removed one by one from the top.
        highest = aux;
        highestBus = bus;
    }
    if (highest)
        m_mixerController.deleteChannels({highest});
}

// ---- Values ----

void WsChannelStripEditor::startTrackingVolume() { startTrackingParameter(BaseplateParameter::Volume); }

void WsChannelStripEditor::setVolume(qint32 volume)
{
    // The channel is changed first, so that the report finds the new value; the other value
    // setters keep this order.
    m_currentChannel->setLongVolume(volume);
    parameterTouched(BaseplateParameter::Volume);
}

void WsChannelStripEditor::startTrackingPan() { startTrackingParameter(BaseplateParameter::Pan); }

void WsChannelStripEditor::setPan(int pan)
{
    m_currentChannel->setIntPan(pan);
    parameterTouched(BaseplateParameter::Pan);
}

void WsChannelStripEditor::startTrackingExpressionValue() { startTrackingParameter(BaseplateParameter::Expression); }

void WsChannelStripEditor::setExpression(int expression)
{
    m_currentChannel->setExpression(expression);
    parameterTouched(BaseplateParameter::Expression);
}

void WsChannelStripEditor::startTrackingSendVolumeForSlot(int slot)
{
    // Each slot has its own parameter, counted from SendVolume: slot 2 is SendVolume + 2.
    // setSendVolumeForSlot() must use the same sum to match the tracked mapping.
    startTrackingParameter(BaseplateParameter::SendVolume + slot);
}

bool WsChannelStripEditor::setSendVolumeForSlot(float volume, int slot)
{
    const bool isSet = m_currentChannel->setSendVolumeForSlot(volume, slot);
    // A refused value, for instance in a slot without a send, is not reported as touched.
    if (isSet)
        parameterTouched(BaseplateParameter::SendVolume + slot);
    return isSet;
}

bool WsChannelStripEditor::setSendMode(SendMode mode, int slot)
{
    const bool isSet = m_currentChannel->setSendModeForSlot(mode, slot);
    // The mode has no parameter of its own here, so it is reported under the slot's send volume.
    if (isSet)
        parameterTouched(BaseplateParameter::SendVolume + slot);
    return isSet;
}

bool WsChannelStripEditor::setSendMuted(bool muted, int slot)
{
    // Mute has its own range of parameters by slot, separate from the volume.
    const bool isSet = m_currentChannel->setSendMutedForSlot(muted, slot);
    if (isSet)
        parameterTouched(BaseplateParameter::SendMute + slot);
    return isSet;
}

void WsChannelStripEditor::setMuted(bool muted)
{
    m_currentChannel->setMuted(muted);
    parameterTouched(BaseplateParameter::Mute);
}

void WsChannelStripEditor::setSoloedExclusively(bool soloed, bool exclusively)
{
    m_currentChannel->setSoloed(soloed);
    // Works on the current node only, so solos in other nodes stay. The others are cleared
    // whenever `exclusively` is true, even if `soloed` is false.
    if (const auto node = exclusively ? m_document->currentNode() : nullptr)
        for (const auto& other : node->channels())
            if (other->originalChannel() != m_currentChannel->originalChannel())  // an alias shares the solo
                other->setSoloed(false);
    // Reports only the clicked channel; the others were changed as a consequence.
    parameterTouched(BaseplateParameter::Solo);
}

void WsChannelStripEditor::setName(const QString& name) { m_currentChannel->setName(name); }
