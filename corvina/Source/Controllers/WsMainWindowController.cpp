#include "corvina/Source/Controllers/WsMainWindowController.h"

#include <QAction>
#include <QApplication>
#include <QEvent>
#include <QMenuBar>
#include <QTimer>
#include <utility>

#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsLayoutController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/MainMenu.h"
#include "corvina/Source/Controllers/SoundOutputLabel.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsWindow.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/PatchListPane.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Window/WorkspacePane.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "platform/model/NotificationCenter.h"
#include "platform/model/UserSettings.h"
#include "platform/ui/ToolBar.h"

using enum WsWindowMode;

WsMainWindowController::WsMainWindowController()
    : WindowController(std::make_unique<WsWindow>()),
      m_focusController(*this),
      m_browserController(std::make_unique<WsBrowserController>()),
      m_learnController(std::make_unique<WsLearnController>(*this))
{
    m_toolBar = new ToolBar("Main", mainWindow());
    m_toolBar->setMovable(false);
    m_toolBar->setContextMenuPolicy(Qt::PreventContextMenu);
    m_toolBar->addWidget(new SoundOutputLabel);
    mainWindow()->addToolBar(m_toolBar);
    addMainMenu(*mainWindow());
}

WsMainWindowController::~WsMainWindowController()
{
    m_focusController.setIsClosing(true);  // the panes go one after the other, and the focus with them
}

WsDocument* WsMainWindowController::concertDocument() const { return static_cast<WsDocument*>(document()); }
WsWindow* WsMainWindowController::mainWindow() const { return static_cast<WsWindow*>(window()); }

WsPatchListController* WsMainWindowController::outlineController() const
{
    return m_patchListPane ? &m_patchListPane->controller() : nullptr;
}

void WsMainWindowController::setDocument(Document* document)
{
    WindowController::setDocument(document);
    if (document)
        windowDidLoad();
}

void WsMainWindowController::windowDidLoad()
{
    auto* document = concertDocument();
    m_patchListPane = new PatchListPane(document);
    m_mixerViewController = new WsMixerViewController(document);
    m_standardWorkspaceController = std::make_unique<WsStandardWorkspaceController>(*this);
    m_layoutController = std::make_unique<WsLayoutController>(
        this, m_patchListPane, new WorkspacePane(*m_standardWorkspaceController), m_mixerViewController);
    m_paletteController = std::make_unique<WsPaletteController>(*this);
    m_layoutController->setPaletteView(m_paletteController->paletteView(), m_paletteController.get());
    auto* layoutView = m_layoutController->layoutView();
    connect(layoutView, &WsLayoutView::dividerDoubleClicked, this, &WsMainWindowController::dividerWasDoubleClicked);
    mainWindow()->setCentralWidget(layoutView);
    mainWindow()->correctWindowFrame(*document);
    m_nodeObservation = NotificationCenter::defaultCenter().addObserver(WsCorvinaEngine::currentNodeChangedNotification,
        document->corvinaEngine(), [this](const auto&) {
            m_mixerViewController->setTunerEnabled(false);
            Commands::validateToolBars();
        });
    connect(outlineController(), &WsPatchListController::newChannelPanelWanted, this,
        [this] { m_mixerViewController->openNewChannelPanel(); });
    connect(document, &WsDocument::treeWillChange, this, [this] { setWindowMode(Edit); });
    m_browserController->resetBrowserStatus(this);
    // Its commands work in the whole window.
    Commands::setOwner(m_browserController.get(), document);
    Commands::setOwner(this, m_browserController.get());
    new ExchangeCommands(*this, *m_browserController);
    setWindowMode(Edit);
    QTimer::singleShot(0, document, &WsDocument::autoDeviceAssignment);
}

// ---- Modes ---------------------------------------------------------------------------------------------------------

void WsMainWindowController::setWindowMode(WsWindowMode mode)
{
    if (mode == m_windowMode || mode < Layout || mode > FullScreen)
        return;
    if (mode == FullScreen && !m_standardWorkspaceController->canMakeFullScreen())
        return Commands::validateToolBars();
    m_oldWindowMode = std::exchange(m_windowMode, mode);
    if (!m_standardWorkspaceController->preUpdateViewState(m_oldWindowMode == Layout && mode == Edit)) {
        m_windowMode = m_oldWindowMode;
        return Commands::validateToolBars();
    }
    auto* document = concertDocument();
    m_learnController->setLearnModeEnabled(false);
    if (m_oldWindowMode == Layout)
        document->restoreNode();
    m_standardWorkspaceController->resetKeyPluginElement();
    document->corvinaEngine()->setWindowMode(mode);
    if (mode == Layout) {
        m_mixerViewController->setTunerEnabled(false);
        document->switchToLayoutProxyNode();
        document->controllerEventManager()->resetControllers();
    }
    const bool isPlaying = isPerforming(mode);
    const auto node = document->currentNode();
    if (isPlaying && !(node && node->isPatch()))
        document->nextPatch(this);
    document->setLiveMode(isPlaying);
    showPlugins(mode != Layout);
    m_layoutController->setWindowMode(mode);
    if (mode == FullScreen || m_oldWindowMode == FullScreen) {
        const bool isAlone = mode == FullScreen;
        // Its items keep their shortcuts only while the menu bar is there.
        mainWindow()->menuBar()->setMaximumHeight(isAlone ? 0 : QWIDGETSIZE_MAX);
        m_toolBar->setHidden(isAlone);
        isAlone ? m_standardWorkspaceController->makeFullScreen() : m_standardWorkspaceController->makeNormalScreen();
    }
    m_standardWorkspaceController->postUpdateViewState();
    NotificationCenter::defaultCenter().post(windowModeChangedNotification, this);
    Commands::validateToolBars();
}

void WsMainWindowController::leaveFullScreenMode()
{
    if (m_windowMode == FullScreen)
        setWindowMode(m_oldWindowMode);
}

void WsMainWindowController::setWindowViewMode(QObject* sender)
{
    const auto* item = qobject_cast<QAction*>(sender);
    if (item && !QApplication::activeModalWidget())
        setWindowMode(WsWindowMode(item->data().toInt()));
}

void WsMainWindowController::layoutPatchToggle(QObject* sender)
{
    if (const auto* item = qobject_cast<QAction*>(sender))
        setWindowMode(WsWindowMode(item->data().toInt() + 1));
}

void WsMainWindowController::toggleChannelStrips(QObject*)
{
    showChannelStrips(UserSettings::standard().boolForKey("Hide Channel Strips"));
}

void WsMainWindowController::toggleLearnMode(QObject*) { m_learnController->toggleGlobalLearnMode(); }
void WsMainWindowController::toggleInspector(QObject*) { showInspector(isInspectorHidden()); }

void WsMainWindowController::createTab(QObject*) { m_focusController.inspectorView()->createTab(); }
void WsMainWindowController::selectNextTab(QObject*) { selectTabBeside(1); }
void WsMainWindowController::selectPreviousTab(QObject*) { selectTabBeside(-1); }

void WsMainWindowController::removeTab(QObject*)
{
    auto& tabs = *m_focusController.inspectorView();
    if (const auto tab = tabs.selectedTab(); tab && tab->closable())
        tabs.performCloseTabAtIndex(tabs.selectedTabIndex());
}

// After the last one comes the first.
void WsMainWindowController::selectTabBeside(int distance)
{
    auto& tabs = *m_focusController.inspectorView();
    if (const int count = tabs.numberOfTabs())
        tabs.selectTabAtIndexPerformAction((tabs.selectedTabIndex() + distance + count) % count, true);
}

const char* WsMainWindowController::inspectorSetting() const
{
    return m_windowMode == Layout ? "Hide Layout Inspector" : "Hide Edit Inspector";
}

bool WsMainWindowController::isInspectorHidden() const
{
    return UserSettings::standard().boolForKey(inspectorSetting());
}

void WsMainWindowController::showInspector(bool isShown)
{
    UserSettings::standard().setValue(!isShown, inspectorSetting());
    m_layoutController->layoutView()->showRegion(
        m_windowMode == Layout ? WsLayoutRegionLeft : WsLayoutRegionBottomCenter, isShown, false);
    m_layoutController->checkFocus();
    Commands::validateToolBars();
}

void WsMainWindowController::showChannelStrips(bool isShown)
{
    UserSettings::standard().setValue(!isShown, "Hide Channel Strips");
    m_layoutController->layoutView()->showRegion(WsLayoutRegionRight, isShown, false);
    m_layoutController->checkFocus();
    Commands::validateToolBars();
}

void WsMainWindowController::showPlugins(bool shows)
{
    auto* manager = concertDocument()->pluginManager();
    if (!manager)
        return;
    if (!shows) {
        m_pluginsWereHidden = m_pluginsWereHidden.value_or(manager->pluginsAreHidden());
        manager->hideAllPlugins();
    } else if (std::exchange(m_pluginsWereHidden, std::nullopt) == false) {
        manager->showAllPlugins();
    }
}

void WsMainWindowController::togglePlugins(QObject*)
{
    auto& manager = *concertDocument()->pluginManager();
    manager.pluginsAreHidden() ? manager.showAllPlugins() : manager.hideAllPlugins();
}

void WsMainWindowController::dividerWasDoubleClicked(const WsLayoutSubview* region)
{
    if (region == m_layoutController->layoutView()->rightView())
        showChannelStrips(region->isHidden());
    else if (region == m_layoutController->inspectorRegion())
        showInspector(region->isHidden());
}

// ---- Commands ------------------------------------------------------------------------------------------------------

void WsMainWindowController::didCreateNewChannel()
{
    if (const auto node = concertDocument()->currentNode(); !node || !node->isPatch())
        return;
    outlineController()->didCreateNewChannel();
    concertDocument()->corvinaEngine()->reconfigureNodes();
}

void WsMainWindowController::didCancelCreateNewChannel() { outlineController()->didCancelCreateChannel(); }

void WsMainWindowController::undo(QObject*) { document()->undoManager()->undo(); }
void WsMainWindowController::redo(QObject*) { document()->undoManager()->redo(); }
void WsMainWindowController::performClose(QObject*) { window()->close(); }
void WsMainWindowController::addPatch(QObject* sender) { m_patchListPane->controller().addPatch(sender); }
void WsMainWindowController::addSet(QObject* sender) { m_patchListPane->controller().addSet(sender); }
void WsMainWindowController::moveAgain(QObject* sender) { m_patchListPane->controller().moveAgain(sender); }

bool WsMainWindowController::validate(const QString& command, QAction& item)
{
    const auto& undoManager = *document()->undoManager();
    const int tag = item.data().toInt();
    if (command == "undo") {
        item.setText(tr("Undo %1").arg(undoManager.undoActionName()).trimmed());
        return !isPerforming(m_windowMode) && undoManager.canUndo();
    }
    if (command == "redo") {
        item.setText(tr("Redo %1").arg(undoManager.redoActionName()).trimmed());
        return !isPerforming(m_windowMode) && undoManager.canRedo();
    }
    if (command == "setWindowViewMode" || command == "layoutPatchToggle") {
        item.setCheckable(true);
        item.setChecked(tag == (command == "setWindowViewMode" ? int(m_windowMode) : int(m_windowMode) - 1));
    }
    if (command == "moveAgain")
        return m_windowMode == Edit && outlineController()->validate(command, item);
    if (command == "toggleChannelStrips") {
        item.setCheckable(true);
        item.setChecked(!m_layoutController->layoutView()->rightView()->isHidden());
        return m_windowMode == Edit;
    }
    if (command == "toggleInspector") {
        item.setCheckable(true);
        item.setChecked(!isInspectorHidden());
        return !isPerforming(m_windowMode);
    }
    if (command.endsWith("Tab")) {
        const auto* owner = m_focusController.currentController();
        const auto& tabs = *m_focusController.inspectorView();
        const bool isPossible = command == "createTab" ? owner && owner->canAddTabs()
            : command == "removeTab"                   ? tabs.selectedTab() && tabs.selectedTab()->closable()
                                                       : tabs.numberOfTabs() > 1;
        return isPossible && !isPerforming(m_windowMode);
    }
    if (command == "toggleLearnMode") {
        item.setCheckable(true);
        item.setChecked(m_learnController->learnModeEnabled());
        return !isPerforming(m_windowMode);
    }
    if (command == "togglePlugins") {
        const auto* manager = concertDocument()->pluginManager();
        const bool hasWindows = manager && !manager->pluginControllers().isEmpty();
        item.setText(hasWindows && manager->pluginsAreHidden() ? tr("Show Plug-ins") : tr("Hide Plug-ins"));
        return hasWindows && m_windowMode > Layout;
    }
    if (command == "toggleTunerMode") {
        item.setCheckable(true);
        item.setChecked(m_mixerViewController->isTunerEnabled());
        return m_windowMode != Layout && m_mixerViewController->channelForTuning();
    }
    if (command == "switchPatch" || command == "switchSet")
        return m_windowMode != Layout;  // where the layout's own node stays the current one
    return true;
}

// ---- The window ----------------------------------------------------------------------------------------------------

bool WsMainWindowController::eventFilter(QObject* receiver, QEvent* event)
{
    auto* document = concertDocument();
    if (receiver == window() && document) {
        switch (event->type()) {
        case QEvent::Move:
        case QEvent::Resize:
            if (window()->isVisible() && !window()->isFullScreen())
                mainWindow()->storeWindowFrame(*document);
            break;
        case QEvent::WindowActivate:
            if (auto* documents = WsDocumentController::sharedDocumentController())
                documents->setCurrentDocument(document);
            WsGraphPanelController::graph().setDocument(document);
            WsGraphPanelController::sharedInstance().setMainWindowController(this);
            break;
        default:
            break;
        }
    }
    return WindowController::eventFilter(receiver, event);
}
