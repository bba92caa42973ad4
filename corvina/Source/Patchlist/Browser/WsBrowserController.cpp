/*
 * Decides which rows the library browser shows and keeps them up to date. resetBrowserStatus ties
 * it to a main window and gives each of four modes a main controller with a root of its own; the
 * four share one browser widget. The focused editor and the selected plug-in determine the mode,
 * and update carries a change through in a fixed order: node, plug-in, menu, rows, then the hidden
 * reason and the delegate. Notifications about the selection, the mixer, mappings, patches and
 * preferences lead to update or to a narrower reload that tries to keep the user's place.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"

#include <QAction>
#include <QApplication>
#include <QInputDialog>
#include <QMenu>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserPatchList.h"
#include "corvina/Source/Patchlist/Browser/WsCSTParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsPSTParentItem.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/ancestorOfType.h"

namespace {

// The preferences that decide about the rows.
constexpr std::initializer_list<const char*> observedSettings {"MiddleC", "channelStrip_ShowFactory",
    "channelStrip_ShowUser", "channelStrip_ShowVelvos", "channelStrip_displayResetOption", "parameters_ShowHidden",
    "parameters_ShowReadOnly", "parameters_ShowNonAutomation"};

}  // namespace

// Each menu starts with the two find commands and a separator, the empty item. Items with the
// command menuAction carry the key of a preference, which menuAction switches and validate reads
// for the tick.
WsBrowserController::WsBrowserController() : m_browser(new WsBrowser)
{
    const std::vector<MenuItem> finding {{tr("Find…"), "find"}, {tr("Find Next"), "findNext"}, {}};
    const auto menu = [&](const QString& title, const std::vector<MenuItem>& items) {
        auto all = finding;
        all.insert(all.end(), items.begin(), items.end());
        return std::unique_ptr<QMenu>(Commands::menu(title, all, nullptr));
    };
    const std::vector<MenuItem> settings {
        {tr("Show Factory Settings"), "menuAction", {}, "channelStrip_ShowFactory"},
        {tr("Show User Settings"), "menuAction", {}, "channelStrip_ShowUser"},
    };
    // A copy, because the patch menu below uses the same settings without the additions.
    auto stripItems = settings;
    stripItems.insert(stripItems.begin(), {{tr("Use as Default Setting"), "setDefaultCST"}, {}});
    stripItems.push_back({tr("Show Content Packs"), "menuAction", {}, "channelStrip_ShowVelvos"});
    stripItems.push_back({tr("Show Reset Channel Strip"), "menuAction", {}, "channelStrip_displayResetOption"});
    m_browserChannelStripMenu = menu(tr("Library"), stripItems);
    m_browserPatchMenu = menu(tr("Library"), settings);
    m_browserParameterMappingMenu = menu(tr("Parameters"),
        {
            {tr("Show Hidden Parameters"), "menuAction", {}, "parameters_ShowHidden"},
            {tr("Show Read-only Parameters"), "menuAction", {}, "parameters_ShowReadOnly"},
            {tr("Show Parameters Without Automation"), "menuAction", {}, "parameters_ShowNonAutomation"},
        });
}

// The delegate is dropped first, so that it hears nothing of the changes made here. The main
// controllers were made with a reference to the browser and have to be gone before it is deleted.
WsBrowserController::~WsBrowserController()
{
    m_delegate = nullptr;
    resetBrowserStatus(nullptr);
    delete m_browser;
}

// Null without a main window, so a document implies a window, and callers need to test only this.
WsDocument* WsBrowserController::document() const
{
    return m_mainWindowController ? WsDocument::of(m_mainWindowController->document()) : nullptr;
}

// Also false if the browser itself is not hidden but a widget around it is.
bool WsBrowserController::browserIsVisible() const { return m_browser && m_browser->isVisible(); }

// ---- The window ----------------------------------------------------------------------------------------------------

void WsBrowserController::resetBrowserStatus(WsMainWindowController* mainWindowController)
{
    m_currentObject = nullptr;
    // The observers go before the main controllers, because their handlers use those.
    m_observations.clear();
    m_nodeObservations.clear();
    m_currentNode.reset();
    m_mainWindowController = mainWindowController;
    for (auto* controller : {&m_mappingBrowserController, &m_channelStripBrowserController,
             &m_pluginSettingsBrowserController, &m_patchListBrowserController})
        controller->reset();
    // document() is null without a window, so the window can be used after that test. If a part is
    // missing, the browser stays without roots until the next call.
    if (!m_browser || !document() || !mainWindowController->mixerViewController()
        || !mainWindowController->standardWorkspaceController())
        return;
    const auto make = [&](const std::shared_ptr<WsBrowserItem>& root) {
        return std::make_unique<WsBrowserMainController>(*m_browser, document(), root);
    };
    m_mappingBrowserController = make(std::make_shared<WsMappingParentItem>());
    m_channelStripBrowserController = make(std::make_shared<WsCSTParentItem>());
    m_pluginSettingsBrowserController = make(std::make_shared<WsPSTParentItem>());
    m_patchListBrowserController = make(std::make_shared<WsBrowserPatchList>());
    // The roots must exist by now, as the handlers reach them through the main controllers. No
    // rows are loaded yet; that comes with the next update.
    observe();
    updateNode();
}

void WsBrowserController::observe()
{
    auto& center = NotificationCenter::defaultCenter();
    // Keeps the observer in m_observations, which resetBrowserStatus clears to end it.
    const auto hear = [&](auto name, const NotificationSender& sender, auto handler) {
        m_observations.push_back(center.addObserver(name, sender, handler));
    };
    auto* document = this->document();
    hear(WsDocument::selectionChangedNotification, document,
        [this](const WsDocument::SelectionChange& change) { selectionChanged(change.sender); });
    // A row that was just clicked was meant for the old patch.
    hear(
        WsCorvinaEngine::currentNodeChangingNotification, document->corvinaEngine(), [this] { clearDelayedActions(); });
    // A Qt connection does not end with m_observations. It is unique so that setting the same
    // window again adds no second one, and focusChanged copes with a window that is gone.
    connect(&m_mainWindowController->focusController(), &WsFocusController::focusUpdated, this,
        &WsBrowserController::focusChanged, Qt::UniqueConnection);
    // The visible panes have changed, and the purpose of a pane may be different now.
    hear(WsMainWindowController::windowModeChangedNotification, m_mainWindowController.data(),
        [this] { follow(m_currentObject); });
    hear(WsMixerViewController::plugInSelectionChangedNotification, m_mainWindowController->mixerViewController(),
        [this] { update(); });
    // A parameter that was learned in the workspace gets its row selected without a full update.
    hear(WsStandardWorkspace::parameterLearnedNotification, nullptr,
        [this](const WsStandardWorkspace::ParameterLearned& learned) {
            if (m_mappingBrowserController)
                m_mappingBrowserController->selectObject(variantOf(learned.parameterMapping));
        });
    hear(WsDocument::channelStateChangedNotification, document, [this] { channelStripDirty(); });
    hear(WsAbstractChannel::didUpdateMIDIOutputNotification, nullptr, [this] { channelStripDirty(); });
    hear(MIDIConfChangedNotification, nullptr, [this] { channelStripDirty(); });  // ports can have other names
    // A strip that already counts as changed does not report further changes.
    hear(WsAbstractChannel::insertChangedNotification, nullptr, [this] {
        // A copy of the names, since the next call rebuilds the list. For example, EQ and Delay
        // becoming EQ and Reverb counts as a change of the strip. With equal names and the same
        // selected plug-in, a different setting path still calls for a reload of the settings.
        const auto before = m_plugInNames;
        updateLooperChannelsListWithNode(m_currentNode.lock());
        const auto plugIn = m_currentPlugin.lock();
        if (m_plugInNames != before || selectedPlugIn() != plugIn)
            channelStripDirty();
        else if (plugIn && plugIn->channel() && plugIn->fullSettingPath() != m_shownSetting)  // by undo
            plugInSettingChanged(plugIn->channel()->instID(), plugIn->slot());
    });
    // Both notifications carry an instID and a slot, by which plugInSettingChanged picks out the
    // plug-in that is shown.
    const auto setting = [this](const PnPlugInChange& change) { plugInSettingChanged(change.instID, change.slot); };
    hear(plugInSettingLoadedNotification, nullptr, setting);
    hear(OVTInstrumentChangedNotification, nullptr, setting);
    hear(WsAbstractChannel::signalFlowChangedNotification, nullptr,
        [this](const WsAbstractChannel::ConnectionChange& change) { effectiveMappingChanged(change.isNewMapping); });
    hear(WsCorvinaEngine::parametersReconfiguredNotification, document->corvinaEngine(), [this] { update(); });
    // A changed preference can add or remove rows while the user is browsing, so the open folder
    // is kept in the modes with a main controller. The patch list has its own way of reloading
    // what is open and does not go through update.
    for (const auto* key : observedSettings)
        m_observations.push_back(UserSettings::standard().observe(key, [this](const auto&) {
            if (mode() == Mode::Patch)
                m_patchListBrowserController->reloadWhatIsOpen();
            else if (auto* controller = controllerFor(mode()))
                controller->keepFolderOpenDuring([this] { update(); });
            else
                update();
        }));
    // From then on document() is null, and update does nothing until a window with a document is
    // set.
    connect(document, &WsDocument::closed, this, [this] { resetBrowserStatus(nullptr); });
}

// ---- Following the panes -------------------------------------------------------------------------------------------

void WsBrowserController::clearDelayedActions()
{
    // Not just the current mode is cleared, because the click may have been made in one that has
    // just ended.
    for (const auto mode : {Mode::Mapping, Mode::ChannelStrip, Mode::PlugInSettings, Mode::Patch})
        if (auto* controller = controllerFor(mode))
            controller->clearActionDelay();
}

// A click that is still waiting must not act on the new selection, so the delays are cleared
// before anything else. A full reload is requested only when the editor changes, and showRows uses
// that request for the patch list.
void WsBrowserController::follow(QObject* editor)
{
    clearDelayedActions();
    m_needsFullReload = editor != m_currentObject;
    m_currentObject = editor;
    update();
}

void WsBrowserController::selectionChanged(QObject* sender)
{
    // Cast to QObject for the comparison, because the same object can have different addresses
    // under its different base classes. Selections made in an editor without the focus are
    // ignored.
    const auto* current = m_mainWindowController->focusController().currentController();
    if (m_mainWindowController->windowMode() == WsWindowMode::Edit && sender && dynamic_cast<const QObject*>(current) == sender)
        follow(sender);
}

void WsBrowserController::focusChanged()
{
    if (!m_mainWindowController)
        return;
    auto* current = dynamic_cast<QObject*>(m_mainWindowController->focusController().currentController());
    // Focus that returns to the same editor changes nothing, so the rows and the open folder stay
    // as they are.
    if (current != m_currentObject)
        follow(current);
}

// The setting or the connections of a channel strip have changed.
void WsBrowserController::channelStripDirty()
{
    updateLooperChannelsListWithNode(m_currentNode.lock());
    // The former plug-in is kept to tell whether another one is shown now. setCurrentPlugIn has to
    // come before mode(), which reads m_currentPlugin: if the plug-in was removed, the mode
    // changes from PlugInSettings to ChannelStrip.
    const auto formerPlugIn = m_currentPlugin.lock();
    setCurrentPlugIn(selectedPlugIn());
    const auto mode = this->mode();
    if (mode == Mode::PlugInSettings) {
        const auto plugIn = m_currentPlugin.lock();
        m_pluginSettingsBrowserController->reloadMaintainSelectionNeedsFullReload(
            variantOf(plugIn), true, plugIn != formerPlugIn);
    } else if (auto* controller = mode == Mode::Patch ? nullptr : controllerFor(mode)) {
        // The patch list is left alone here; the other modes reload with the open folder kept.
        controller->keepFolderOpenDuring([&] { controller->reload(browserObject(m_currentObject)); });
    }
    tellDelegate();
}

// Remembers the path of the setting as well, so that a later insert notification can tell whether
// the plug-in has another setting than the one shown.
void WsBrowserController::setCurrentPlugIn(const std::shared_ptr<DfPlugIn>& plugIn)
{
    m_currentPlugin = plugIn;
    m_shownSetting = plugIn ? plugIn->fullSettingPath() : QString();
}

void WsBrowserController::plugInSettingChanged(qint32 instID, int slot)
{
    // Without a shown plug-in that belongs to a channel of this document, there are no rows to
    // correct.
    const auto plugIn = m_currentPlugin.lock();
    const auto channel = plugIn ? plugIn->channel() : nullptr;
    if (mode() != Mode::PlugInSettings || !channel || plugIn->document() != document())
        return;
    // Refreshed before the slot is compared, as a change in another slot can concern this list
    // too.
    updateLooperChannelsListWithNode(m_currentNode.lock());
    if (channel->instID() != instID || plugIn->slot() != slot || channel->shouldInhibitExternalUpdates())
        return;
    // Takes the new path as the shown one, so that the next insert notification does not reload
    // for the same change again.
    setCurrentPlugIn(plugIn);
    m_pluginSettingsBrowserController->reloadMaintainSelectionNeedsFullReload(variantOf(plugIn), true, true);
    tellDelegate();
}

void WsBrowserController::effectiveMappingChanged(bool isNewMapping)
{
    // Changes that bring no new mapping leave the rows as they are, as do changes in the other
    // modes.
    if (isNewMapping && mode() == Mode::Mapping)
        update();
}

// ---- What is played ------------------------------------------------------------------------------------------------

void WsBrowserController::updateNode()
{
    // Called at each update, so it returns early for the same node and keeps its observers. For
    // another node, the old observers are dropped before new ones are added. Without a node, the
    // looper list is still rebuilt, which empties it.
    const auto node = document() ? document()->currentNode() : nullptr;
    if (node == m_currentNode.lock())
        return;
    m_currentNode = node;
    m_nodeObservations.clear();
    updateLooperChannelsListWithNode(node);
    if (!node)
        return;
    auto& center = NotificationCenter::defaultCenter();
    m_nodeObservations.push_back(center.addObserver(WsAbstractNode::effectiveMappingChangedNotification, node,
        [this](const WsAbstractNode::EffectiveMappingChange& change) { effectiveMappingChanged(change.isNewMapping); }));
    // Titles and indexes in the looper list depend on the order of the channels, so adding,
    // removing and moving them all rebuild it before the rows are updated.
    const auto channelListChanged = [this](const auto&) {
        updateLooperChannelsListWithNode(m_currentNode.lock());
        update();
    };
    m_nodeObservations.push_back(
        center.addObserver(WsAbstractNode::channelsAddedNotification, node, channelListChanged));
    m_nodeObservations.push_back(
        center.addObserver(WsAbstractNode::channelsRemovedNotification, node, channelListChanged));
    m_nodeObservations.push_back(
        center.addObserver(WsAbstractNode::channelMovedNotification, node, channelListChanged));
    // A new name refreshes the list alone, without reloading the rows.
    m_nodeObservations.push_back(node->observe(
        "name", [this](const auto&) { updateLooperChannelsListWithNode(m_currentNode.lock()); }));
}

// Rebuilds two lists from the node's channels: the loopers, and the names of the plug-ins in all
// used slots, by which a change of the inserts is recognised. A null node leaves both empty.
void WsBrowserController::updateLooperChannelsListWithNode(const std::shared_ptr<WsAbstractNode>& node)
{
    m_looperChannelsList.clear();
    m_plugInNames.clear();
    if (!node)
        return;
    for (qsizetype i = 0; i < node->channels().size(); ++i) {
        const auto& channel = *node->channels()[i];
        // The title counts from 1 and the index from 0: a third channel called Drums becomes
        // "Drums (3)" with the index 2. The number tells channels of the same name apart.
        LooperChannel looper {.title = QStringLiteral("%1 (%2)").arg(channel.name(), QString::number(i + 1)), .index = i};
        for (int slot = 0; slot < channel.numUsedPlugInSlots(); ++slot) {
            const auto plugIn = channel.currentPlugInForSlot(slot);
            // A slot without a plug-in adds an empty name, so that moving a plug-in into another
            // slot changes the list as well.
            m_plugInNames.append(plugIn ? plugIn->menuName() : QString());
            if (plugIn && (plugIn->plugInID() == kPnLoopback || plugIn->isSong()))
                looper.slots_.append({plugIn->menuName(), slot});
        }
        // Channels without a looper are left out, so a place in this list is not a channel's
        // index; the entry holds that itself.
        if (!looper.slots_.isEmpty())
            m_looperChannelsList.append(looper);
    }
}

// ---- Showing -------------------------------------------------------------------------------------------------------

std::shared_ptr<WsAbstractChannel> WsBrowserController::selectedChannel() const
{
    // Null unless the mixer is the current editor and exactly one channel is selected.
    const auto* mixer = qobject_cast<const WsMixerViewController*>(m_currentObject);
    const auto selected = mixer ? mixer->selectedChannels() : WsChannels();
    return selected.size() == 1 ? selected.first() : nullptr;
}

std::shared_ptr<DfPlugIn> WsBrowserController::selectedPlugIn() const
{
    const auto* mixer = qobject_cast<const WsMixerViewController*>(m_currentObject);
    return mixer ? mixer->selectedPlugIn() : nullptr;
}

// Worked out at each call rather than stored, so m_currentObject and m_currentPlugin have to be up
// to date. An expired plug-in counts as none, which leads from the settings of a plug-in to those
// of its channel strip.
WsBrowserController::Mode WsBrowserController::mode() const
{
    if (qobject_cast<WsStandardWorkspaceController*>(m_currentObject))
        return Mode::Mapping;
    if (qobject_cast<WsMixerViewController*>(m_currentObject)) {
        const auto channel = selectedChannel();
        if (!channel || channel->isMaster())
            return Mode::None;
        return m_currentPlugin.expired() ? Mode::ChannelStrip : Mode::PlugInSettings;
    }
    if (qobject_cast<WsPatchListController*>(m_currentObject))
        return document() && document()->patchlistHasMultipleSelection() ? Mode::None : Mode::Patch;
    return Mode::None;
}

// Null for None, and in each mode while no roots have been made.
WsBrowserMainController* WsBrowserController::controllerFor(Mode mode) const
{
    switch (mode) {
    case Mode::Mapping: return m_mappingBrowserController.get();
    case Mode::ChannelStrip: return m_channelStripBrowserController.get();
    case Mode::PlugInSettings: return m_pluginSettingsBrowserController.get();
    case Mode::Patch: return m_patchListBrowserController.get();
    default: return nullptr;
    }
}

// Brings the browser in line with the current editor and its selection. The plug-in is set before
// the menu and the rows, because both ask mode(), which reads it. Nothing happens outside Edit
// mode or while updates are ignored, as during the storing of a mapping.
void WsBrowserController::update()
{
    if (m_ignoresUpdate || !m_browser || !document() || m_mainWindowController->windowMode() != WsWindowMode::Edit)
        return;
    updateNode();
    setCurrentPlugIn(selectedPlugIn());
    updateMenu();
    const auto hiddenReason = showRows();
    if (!hiddenReason.isEmpty()) {
        // Qt would give the keys to the first pane, and the inspector would show another selection.
        if (auto* inspector = ancestorOfType<WsPaneTabView>(m_browser->parentWidget());
            inspector && m_browser->isAncestorOf(m_browser->window()->focusWidget()))
            inspector->setFocus();
        // Without a delegate, the reload leaves empty columns. It also makes showRows reload the
        // patch list fully when that returns, as its main controller then differs from the
        // delegate.
        m_browser->setDelegate(nullptr);
        m_browser->loadColumnZero();
    }
    // The pair encloses setHiddenReason because that can change what browserIsVisible() returns.
    willChange("browserIsVisible");
    m_browser->setHiddenReason(hiddenReason);
    didChange("browserIsVisible");
    tellDelegate();
}

// Returns the reason if there are no rows.
QString WsBrowserController::showRows()
{
    // Either reloads the main controller of the mode and returns an empty text, or returns a
    // reason and reloads nothing. The main controller gets the plug-in itself in PlugInSettings
    // and the current editor in the other modes.
    const auto mode = this->mode();
    auto* controller = controllerFor(mode);
    const auto object = mode == Mode::PlugInSettings ? variantOf(m_currentPlugin.lock()) : browserObject(m_currentObject);
    if (qobject_cast<WsPatchListController*>(m_currentObject) && mode == Mode::None)
        return tr("Multiple patches are currently selected.");
    if (qobject_cast<WsMixerViewController*>(m_currentObject) && mode == Mode::None) {
        // A single channel can only be the master here, because any other would have given a mode
        // with rows.
        const auto count = static_cast<WsMixerViewController*>(m_currentObject.data())->selectedChannels().size();
        return count == 0 ? tr("There are no channel strips currently selected.")
            : count == 1  ? tr("The master channel strip has no loadable settings.")
                          : tr("Multiple channel strips are currently selected.");
    }
    // There is no main controller if no suitable editor has the focus. With one, the object can
    // still be unsuitable, such as a workspace whose selected control takes no mappings.
    if (!controller || !controller->isValidForObject(object))
        return tr("No editable parameters");
    if (mode == Mode::Patch) {
        // The request for a full reload is used up here, so later updates of the same editor try
        // to keep what is open. Another delegate also requires one, since the columns then hold
        // the rows of another mode.
        const bool needsFullReload = std::exchange(m_needsFullReload, false);
        controller->reloadMaintainSelectionNeedsFullReload(
            object, true, needsFullReload || m_browser->delegate() != controller);
    } else {
        controller->reload(object);
    }
    return {};
}

void WsBrowserController::updateMenu()
{
    switch (mode()) {
    case Mode::Mapping: {
        // The static cast holds because mode() has just tested the type.
        const auto* workspace = static_cast<const WsStandardWorkspaceController*>(m_currentObject.data());
        const auto* inspector = dynamic_cast<const WsPMappingController*>(workspace->pluginController());
        // The preferences about parameters are offered only for controls that support several
        // mappings.
        m_currentMenu = inspector && inspector->supportsMultimappings() ? m_browserParameterMappingMenu.get() : nullptr;
        break;
    }
    case Mode::ChannelStrip:
    case Mode::PlugInSettings: m_currentMenu = m_browserChannelStripMenu.get(); break;
    case Mode::Patch: m_currentMenu = m_browserPatchMenu.get(); break;
    default: m_currentMenu = nullptr;
    }
}

void WsBrowserController::tellDelegate()
{
    if (m_delegate)
        m_delegate->browserControllerDidUpdate(*this);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

void WsBrowserController::find(QObject*)
{
    // open() returns at once, so the sheet deletes itself on closing and the search runs in the
    // handler. The main controller is looked up only then, as the mode may have changed in the
    // meantime.
    auto* sheet = new QInputDialog(m_mainWindowController->window());
    sheet->setAttribute(Qt::WA_DeleteOnClose);
    sheet->setWindowTitle(tr("Find"));
    sheet->setLabelText(tr("Find in the library:"));
    sheet->setTextValue(m_findText);
    sheet->setOkButtonText(tr("Find"));
    connect(sheet, &QInputDialog::textValueSelected, this, [this](const QString& text) {
        // Kept even if it is empty, which disables Find Next in validate. An empty text neither
        // searches nor beeps.
        m_findText = text;
        auto* controller = controllerFor(mode());
        if (controller && !text.isEmpty() && !controller->findInBrowser(text))
            QApplication::beep();
    });
    sheet->open();
}

void WsBrowserController::findNext(QObject*)
{
    if (auto* controller = controllerFor(mode()); controller && !controller->findNext())
        QApplication::beep();
}

// setDefaultCST relies on this test to use selectedChannel() without another one for null.
bool WsBrowserController::canSetDefaultCST() const
{
    const auto channel = selectedChannel();
    return channel && channel->hasChannelStripSetting() && !channel->isOutput();
}

void WsBrowserController::setDefaultCST(QObject*)
{
    if (!satisfied(canSetDefaultCST(), "self.canSetDefaultCST"))
        return;
    // If the chosen row is a folder or its file is gone, the default stays as it is. Otherwise the
    // path becomes the default for channels of the selected one's type.
    const auto path = m_channelStripBrowserController->selectedRow().reference.toString();
    if (isThere(path.toStdString()) && !isDirectory(path))
        WsPreferences::setDefaultChannelStripPathForChannelType(path, selectedChannel()->type());
}

void WsBrowserController::menuAction(QObject* sender)
{
    // Writing the preference is enough to change the rows, because observe() listens for the keys
    // of these items. Senders other than a menu item are ignored.
    if (const auto* item = qobject_cast<QAction*>(sender)) {
        const auto setting = item->data().toString();
        UserSettings::standard().setValue(!UserSettings::standard().boolForKey(setting), setting);
    }
}

bool WsBrowserController::validate(const QString& command, QAction& item)
{
    if (command == "menuAction") {
        item.setCheckable(true);
        // The tick is read from the preference each time, so it also follows a change made
        // elsewhere.
        item.setChecked(UserSettings::standard().boolForKey(item.data().toString()));
        return true;
    }
    // The command works on the chosen row, so it needs one with a reference as well as a suitable
    // channel.
    if (command == "setDefaultCST")
        return canSetDefaultCST() && m_channelStripBrowserController->selectedRow().reference.isValid();
    if (command == "findNext")
        return controllerFor(mode()) && !m_findText.isEmpty();
    // The remaining commands, such as find, need a mode with rows.
    return controllerFor(mode()) != nullptr;
}
