/*
 * Builds a concert's window from patch list, workspace, mixer and palette, and switches it between
 * layout, edit and performance modes. The panes exist only after setDocument() has been given a
 * document, which runs windowDidLoad(), and most methods depend on that. Each mode change goes
 * through setWindowMode(), which can be refused and otherwise updates workspace, engine, panes and
 * other windows in a fixed order. Notifications from engine, transport and settings refresh the
 * tool bar, and a timer decides repeatedly whether the screen saver is held off.
 */
#include "corvina/Source/Controllers/WsMainWindowController.h"

#include <QAction>
#include <QApplication>
#include <QEvent>
#include <QFileInfo>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QScreen>
#include <QTimer>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsLayoutController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/MainMenu.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesController.h"
#include "corvina/Source/Controllers/SoundOutputLabel.h"
#include "corvina/Source/Controllers/Support/DebugCommands.h"
#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Controllers/Window/WsMeterView.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsWindow.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/PatchListPane.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Transitions/WsTransitionController.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Window/WorkspacePane.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/IdleInhibition.h"
#include "platform/ui/ToolBar.h"
#include "platform/ui/leaveSpaceToWindow.h"

namespace {

// Has screen readers say the item's title, such as "Undo Move Plug-in".
void announceItem(const QObject* sender)
{
    // A command called without a menu item or button as its sender stays silent.
    if (const auto* item = qobject_cast<const QAction*>(sender))
        announce(item->text());
}

}  // namespace

using enum WsWindowMode;

WsMainWindowController::WsMainWindowController()
    : WindowController(std::make_unique<WsWindow>()),
      m_focusController(*this),
      m_browserController(std::make_unique<WsBrowserController>()),
      m_learnController(std::make_unique<WsLearnController>(*this))
{
    // The tool bar asks for its special widgets by class name; null means that this window has
    // none of that name.
    m_toolBar = new ToolBar("Main", mainWindow(), [this](const QString& className) -> QWidget* {
        if (className == "WsMeterView")
            return new WsMeterView(*this);
        return className == "SoundOutputLabel" ? new SoundOutputLabel : nullptr;
    });
    m_toolBar->setMovable(false);
    m_toolBar->setContextMenuPolicy(Qt::PreventContextMenu);
    m_toolBar->setAttribute(Qt::WA_NativeWindow);  // or its second row would open behind the stage
    mainWindow()->addToolBar(m_toolBar);
    addMainMenu(*mainWindow());
    leaveSpaceToWindow(*mainWindow());
    // Escape in a menu would leave the keyboard with the menu bar, where Space opens a menu and stops no song.
    const auto leaveMenuBar = [this] {
        // When the user moves from one menu to the next, a popup is open again by the time this
        // runs, and the focus must stay there.
        if (!QApplication::activePopupWidget())
            returnFocus();
    };
    // Queued, because aboutToHide is emitted while the menu is still open.
    for (const auto* item : mainWindow()->menuBar()->actions())
        connect(item->menu(), &QMenu::aboutToHide, this, leaveMenuBar, Qt::QueuedConnection);
    // So would Alt, but a performer's pedal sends keys, too.
    const auto leaveMenuBarOnStage = [=, this] {
        if (isPerforming(m_windowMode))
            leaveMenuBar();
    };
    connect(qApp, &QApplication::focusChanged, this, leaveMenuBarOnStage, Qt::QueuedConnection);
    // The window is the context of these connections, so they end with it, even though the screens
    // live longer.
    const auto returnIfResized = [window = mainWindow()](const QScreen* screen) {
        connect(screen, &QScreen::geometryChanged, window, [=] { window->returnFromScreen(screen); });
    };
    // Covers the screens present now; those plugged in later come through screenAdded.
    for (const auto* screen : QGuiApplication::screens())
        returnIfResized(screen);
    connect(qGuiApp, &QGuiApplication::screenAdded, mainWindow(), returnIfResized);
    connect(qGuiApp, &QGuiApplication::screenRemoved, mainWindow(), &WsWindow::returnFromScreen);
    m_screenSaverPreventionTimer.setInterval(std::chrono::seconds(25));
    m_screenSaverPreventionTimer.callOnTimeout(this, &WsMainWindowController::deactivateScreenSaver);
    m_screenSaverPreventionTimer.start();
}

WsMainWindowController::~WsMainWindowController()
{
    m_focusController.setIsClosing(true);  // prevents focus changes while the panes are deleted one by one
}

WsDocument* WsMainWindowController::concertDocument() const { return WsDocument::of(document()); }
// The cast holds because the constructor hands a WsWindow to the base class.
WsWindow* WsMainWindowController::mainWindow() const { return static_cast<WsWindow*>(window()); }

WsPatchListController* WsMainWindowController::outlineController() const
{
    // Null until a document has been set.
    return m_patchListPane ? &m_patchListPane->controller() : nullptr;
}

void WsMainWindowController::setDocument(Document* document)
{
    // The base class comes first, since windowDidLoad() reads the document back from it. A null
    // document builds nothing.
    WindowController::setDocument(document);
    if (document)
        windowDidLoad();
}

// Tells two versions of a concert apart, which are open to be joined.
QString WsMainWindowController::title() const
{
    const auto* controller = WsDocumentController::sharedDocumentController();
    const auto name = WindowController::title(), path = document()->filePath();
    // The path comparison also excludes this concert itself, which is in the same list.
    const auto isNamesake = [&](const WsDocument* other) {
        return other->displayName() == name && other->filePath() != path;
    };
    // Without a path there is no folder to show. Without a controller there is no list to compare
    // with.
    if (path.isEmpty() || !controller || !std::ranges::any_of(controller->documents(), isNamesake))
        return name;
    // Adds the containing folder, so two concerts named "Tour" in different folders can be told
    // apart in their titles.
    return name + " - " + nameInOneLine(abbreviatePath(QFileInfo(path).path(), {}));
}

void WsMainWindowController::windowDidLoad()
{
    auto* document = concertDocument();
    m_patchListPane = new PatchListPane(document);
    m_mixerViewController = new WsMixerViewController(document);
    m_standardWorkspaceController = std::make_unique<WsStandardWorkspaceController>(*this);
    // Takes the panes made above, so they have to exist by now. The palette comes afterwards
    // through setPaletteView().
    m_layoutController = std::make_unique<WsLayoutController>(
        this, m_patchListPane, new WorkspacePane(*m_standardWorkspaceController), m_mixerViewController);
    m_paletteController = std::make_unique<WsPaletteController>(*this);
    m_layoutController->setPaletteView(m_paletteController->paletteView(), m_paletteController.get());
    auto* layoutView = m_layoutController->layoutView();
    connect(layoutView, &WsLayoutView::dividerDoubleClicked, this, &WsMainWindowController::dividerWasDoubleClicked);
    mainWindow()->setCentralWidget(layoutView);
    mainWindow()->correctWindowFrame(*document);
    document->pluginManager()->mainWindow = window();
    observeDocument();
    connect(outlineController(), &WsPatchListController::newChannelPanelWanted, this,
        [this] { m_mixerViewController->openNewChannelPanel(); });
    // Nodes are about to be deleted or changed, so the mode has to be left without asking;
    // IsNeeded rules out a refusal by the user.
    connect(document, &WsDocument::treeWillChange, this, [this] { setWindowMode(Edit, ModeChange::IsNeeded); });
    connect(document, &Document::closed, this, &WsPreferencesController::closeWithConcert);
    // The timer's slot reads the concert's mixer and transport, so it must not fire once the
    // concert has closed.
    connect(document, &Document::closed, &m_screenSaverPreventionTimer, &QTimer::stop);
    m_browserController->resetBrowserStatus(this);
    // The browser's commands work in the whole window.
    Commands::setOwner(m_browserController.get(), document);
    // Together with the line above this forms a chain of owners from this controller over the
    // browser to the document.
    Commands::setOwner(this, m_browserController.get());
    auto* exchange = new ExchangeCommands(*this, *m_browserController);
    new DebugCommands(*this, *exchange);
    // An empty layout has to be built first. One that could not be read only looks empty.
    const bool isEmpty = m_standardWorkspaceController->objectsTypesAndPositions().isEmpty()
        && !document->workspaceManager()->hasUnreadLayout();
    setWindowMode(isEmpty && UserSettings::standard().boolForKey("openEmptyConcertsInLayout") ? Layout : Edit);
    // Waits until control is back in the event loop. As the document is the context, the call is
    // dropped if it is deleted before then.
    QTimer::singleShot(0, document, &WsDocument::autoDeviceAssignment);
}

void WsMainWindowController::observeDocument()
{
    auto* document = concertDocument();
    auto& center = NotificationCenter::defaultCenter();
    // Drops earlier observations, so that a repeated call does not make each notification arrive
    // twice.
    m_observations.clear();
    m_observations.push_back(center.addObserver(
        WsCorvinaEngine::currentNodeChangedNotification, document->corvinaEngine(), [this](const auto&) {
            // The tuner does not stay on across a change of the node.
            m_mixerViewController->setTunerEnabled(false);
            Commands::validateToolBars();
        }));
    const auto validateFor = [&](auto name, const NotificationSender& sender) {
        m_observations.push_back(center.addObserver(name, sender, [](const auto&) { Commands::validateToolBars(); }));
    };
    validateFor(WsCorvinaEngine::masterMuteNotification, document->corvinaEngine());
    validateFor(WsAbstractChannel::resetCompareToggledNotification, nullptr);
    // Starting playback or a recording holds off the screen saver at once instead of at the
    // timer's next tick, up to 25 seconds later.
    const auto showActivity = [this](const auto&) {
        Commands::validateToolBars();
        deactivateScreenSaver();
    };
    m_observations.push_back(
        center.addObserver(WsDocument::transportStateDidChangeNotification, document, showActivity));
    m_observations.push_back(document->mixerModelController()->observe("recording", showActivity));
    // Songs switch it, too.
    m_observations.push_back(UserSettings::standard().observe(
        "metronomeEnabled", [](const auto&) { Commands::validateToolBars(); }));
    m_observations.push_back(center.addObserver(audioEngineResetNotification, [this](const auto&) { audioEngineReset(); }));
    // Passes the document's signal on as a notification, for listeners that do not know the
    // document.
    connect(document, &Document::displayNameChanged, this,
        [document] { NotificationCenter::defaultCenter().post(documentNameChangedNotification, document); });
}

// ---- Modes ---------------------------------------------------------------------------------------------------------

void WsMainWindowController::setWindowMode(WsWindowMode mode, ModeChange change)
{
    // The number may come straight from a menu item's data, so values outside the enumeration are
    // dropped here. The test needs Layout to stay the lowest mode and FullScreen the highest.
    if (mode == m_windowMode || mode < Layout || mode > FullScreen)
        return;
    // Happens before the checks below, so learning ends even if the change is then refused.
    m_learnController->setLearnModeEnabled(false);
    // Nothing has been changed at this point, but the clicked button may look pressed, so the tool
    // bar is validated again.
    if (mode == FullScreen && !m_standardWorkspaceController->checkFullScreen())
        return Commands::validateToolBars();
    // The new mode is set before the workspace is asked, because views that update during the
    // question read it.
    m_oldWindowMode = std::exchange(m_windowMode, mode);
    // Only the step from layout to edit may be refused by the user. Going from layout to perform,
    // or being forced out by a change of the tree, does not ask.
    const bool asks = change == ModeChange::CanBeRefused && m_oldWindowMode == Layout && mode == Edit;
    if (!m_standardWorkspaceController->preUpdateViewState(asks)) {
        m_windowMode = m_oldWindowMode;
        // The inspector and the layout's tool bar have adapted to the mode that was refused: update them again.
        m_standardWorkspaceController->postSelectionChangedNotification();
        return Commands::validateToolBars();
    }
    // Shown before anything visible changes and faded out at the very end, so it spans the whole
    // rebuilding.
    auto* transition = showTransition();
    // Has to precede enterWindowMode(), which looks at the current node to decide whether a patch
    // is playing; the layout proxy would mislead it.
    if (m_oldWindowMode == Layout)
        concertDocument()->restoreNode();
    // Full screen is entered before the panes are rearranged, but left only after
    // enterWindowMode() below, when the other mode is already set up.
    if (mode == FullScreen)
        fillScreen(true);
    else
        m_standardWorkspaceController->resetKeyPluginElement();
    m_layoutController->setWindowMode(mode);
    concertDocument()->corvinaEngine()->setWindowMode(mode);
    enterWindowMode();
    if (m_oldWindowMode == FullScreen)
        fillScreen(false);
    m_standardWorkspaceController->postUpdateViewState();
    // Posted last, so that listeners find panes, engine and document in the new mode already.
    NotificationCenter::defaultCenter().post(windowModeChangedNotification, this);
    Commands::validateToolBars();
    deactivateScreenSaver();
    if (transition)
        transition->fadeOut();
}

WsTransitionController* WsMainWindowController::showTransition()
{
    // Null tells setWindowMode() that there is nothing to fade out: either the window is not
    // visible yet or the user has turned transitions off.
    if (!window()->isVisible() || !UserSettings::standard().boolForKey("showTransitions"))
        return nullptr;
    auto& transition = WsTransitionController::sharedInstanceWithWindow(window());
    transition.show();
    return &transition;
}

void WsMainWindowController::enterWindowMode()
{
    auto* document = concertDocument();
    if (m_windowMode == Layout) {
        m_mixerViewController->setTunerEnabled(false);
        // Saves the current node, which restoreNode() brings back when setWindowMode() leaves the
        // layout.
        document->switchToLayoutProxyNode();
        document->controllerEventManager()->resetControllers();
        if (UserSettings::standard().boolForKey("FullPaletteRefreshWhenEnteringLayout"))
            m_paletteController->update();
    }
    const bool isPlaying = isPerforming(m_windowMode);
    const auto node = document->currentNode();
    // A performance needs a patch. If the concert or a set is selected, the next patch after it is
    // played.
    if (isPlaying && !(node && node->isPatch()))
        document->nextPatch(this);
    // In live mode, activating the window does not look for the concert on disk.
    document->setLiveMode(isPlaying);
    // Full screen leaves both kinds of window as they are. If they were hidden in layout mode,
    // they stay hidden and return with the next change to edit or perform.
    if (m_windowMode != FullScreen) {
        showPlugins(m_windowMode != Layout);
        showKeyboardWindow(m_windowMode != Layout);
    }
    // Another window would keep keys that are for the stage now, such as Space and those of a pedal.
    if (isPlaying && QApplication::activeWindow())
        window()->activateWindow();
}

void WsMainWindowController::fillScreen(bool isAlone)
{
    mainWindow()->menuBar()->setHidden(isAlone);
    m_toolBar->setHidden(isAlone);
    // The bars are already hidden when the stage grows, and already visible again when it shrinks.
    isAlone ? m_standardWorkspaceController->makeFullScreen() : m_standardWorkspaceController->makeNormalScreen();
}

bool WsMainWindowController::mayHaveAudience() const
{
    const auto* document = concertDocument();
    // One of the three is enough: a performance mode, a running recording or playing songs.
    return isPerforming(m_windowMode) || document->mixerModelController()->isRecording()
        || PnSongsArePlaying(document->pelionDocument());
}

// Called repeatedly, as the user can change the preference. A negative value leaves the screen saver to the desktop.
void WsMainWindowController::deactivateScreenSaver()
{
    constexpr float soft = 0.003F;  // above the noise of most microphones
    const auto master = concertDocument()->mixerModel()->masterChannel();
    // The louder of the two levels counts: 0.001 and 0.01 give 0.01, which is above the limit and
    // starts the ten minutes afresh. A pause shorter than that between pieces does not let the
    // screen saver in.
    if (master && std::max(master->peakLevelAtIndex(0), master->peakLevelAtIndex(1)) > soft)
        m_playedUntil.setRemainingTime(std::chrono::minutes(10));
    const bool isInUse = mayHaveAudience() || concertDocument()->sequencerIsPlaying() || !m_playedUntil.hasExpired();
    // Releasing the object ends the inhibition; calling reset() again when there is none does no
    // harm.
    if (!isInUse || UserSettings::standard().intForKey("systemActivity") < 0)
        return m_idleInhibition.reset();
    // Created once per period of use and kept, so the timer only reports activity on the existing
    // one.
    if (!m_idleInhibition)
        m_idleInhibition = std::make_unique<IdleInhibition>(tr("A concert is being performed"));
    m_idleInhibition->reportActivity();
}

void WsMainWindowController::leaveFullScreenMode()
{
    if (m_windowMode == FullScreen)
        setWindowMode(m_oldWindowMode);
}

void WsMainWindowController::performInWindow()
{
    if (m_windowMode == FullScreen)
        setWindowMode(Perform);
}

void WsMainWindowController::setWindowViewMode(QObject* sender)
{
    const auto* item = qobject_cast<QAction*>(sender);
    // The item's data is the mode's number. While a modal dialog is open, the mode must not change
    // beneath it.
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
    // Hidden strips are shown and visible ones hidden, as the argument is the state wanted.
    showChannelStrips(m_layoutController->layoutView()->rightView()->isHidden());
}

void WsMainWindowController::toggleLearnMode(QObject*) { m_learnController->toggleGlobalLearnMode(); }
void WsMainWindowController::toggleInspector(QObject*) { showInspector(isInspectorHidden()); }

// ---- Tabs ----

WsPaneTabView* WsMainWindowController::currentTabView() const
{
    // Layout mode has the tabs of the palette, edit mode those of the inspector. Performing has
    // neither, so callers must expect null.
    return m_windowMode == Layout ? m_paletteController->tabView()
        : m_windowMode == Edit    ? m_focusController.inspectorView()
                                  : nullptr;
}

void WsMainWindowController::createTab(QObject*)
{
    // Tabs are changed inside changeTabs() throughout, so the focus controller takes part in each
    // change. A new tab goes to the inspector in any mode.
    m_focusController.changeTabs([this] { m_focusController.inspectorView()->createTab(); });
}

void WsMainWindowController::selectNextTab(QObject*) { selectTabBeside(1); }
void WsMainWindowController::selectPreviousTab(QObject*) { selectTabBeside(-1); }

void WsMainWindowController::removeTab(QObject*)
{
    auto* tabs = currentTabView();
    // Does nothing without tabs, without a selected tab or if that tab cannot be closed.
    if (const auto tab = tabs ? tabs->selectedTab() : nullptr; tab && tab->closable())
        m_focusController.changeTabs([&] { tabs->performCloseTabAtIndex(tabs->selectedTabIndex()); });
}

void WsMainWindowController::selectSpecificTab(QObject* sender)
{
    const auto* item = qobject_cast<const QAction*>(sender);
    auto* tabs = currentTabView();
    // A sender that is no action gives -1, which fails the range test like a number beyond the
    // last tab.
    if (const int index = item ? item->data().toInt() : -1; tabs && index >= 0 && index < tabs->numberOfTabs())
        m_focusController.changeTabs([&] { tabs->selectTabAtIndexPerformAction(index, true); });
}

// Selects the next tab in that direction (1 or -1), wrapping around.
void WsMainWindowController::selectTabBeside(int direction)
{
    auto* tabs = currentTabView();
    const int count = tabs ? tabs->numberOfTabs() : 0;
    // Tries each other tab once, so with fewer than two tabs, or if all others are disabled, the
    // selection stays.
    for (int step = 1; step < count; ++step) {
        // Adding count keeps the left side positive: with 4 tabs, the first selected and direction
        // -1, step 1 gives (0 - 1 + 4) % 4 = 3, the last tab.
        const int index = (tabs->selectedTabIndex() + step * direction + count) % count;
        if (tabs->tabAtIndex(index)->disabled())
            continue;
        m_focusController.changeTabs([&] { tabs->selectTabAtIndexPerformAction(index, true); });
        return announce(tabs->selectedTab()->title());
    }
}

// ---- Panes and other windows ----

const char* WsMainWindowController::inspectorSetting() const
{
    // Each mode remembers its own choice, so hiding the inspector while editing does not hide it
    // in the layout.
    return m_windowMode == Layout ? "Hide Layout Inspector" : "Hide Edit Inspector";
}

bool WsMainWindowController::isInspectorHidden() const { return m_layoutController->inspectorRegion()->isHidden(); }

void WsMainWindowController::showInspector(bool isShown)
{
    // The setting says "Hide", so the value is stored inverted.
    UserSettings::standard().setValue(!isShown, inspectorSetting());
    // If a field of the inspector has the keyboard focus, Qt would move it to any other pane when the field is hidden.
    if (auto* box = m_focusController.currentBox();
        !isShown && box && m_layoutController->inspectorRegion()->isAncestorOf(QApplication::focusWidget()))
        box->takeFocus();
    // The inspector sits on the left in layout mode and at the bottom centre otherwise.
    m_layoutController->layoutView()->showRegion(
        m_windowMode == Layout ? WsLayoutRegionLeft : WsLayoutRegionBottomCenter, isShown, false);
    m_layoutController->checkFocus();
    Commands::validateToolBars();
}

void WsMainWindowController::showChannelStrips(bool isShown)
{
    UserSettings::standard().setValue(!isShown, "Hide Channel Strips");
    m_layoutController->layoutView()->showRegion(WsLayoutRegionRight, isShown, false);
    // Comes after the region has changed, because a hidden pane can no longer hold the focus.
    m_layoutController->checkFocus();
    Commands::validateToolBars();
}

void WsMainWindowController::showPlugins(bool shows)
{
    auto* manager = concertDocument()->pluginManager();
    if (!manager)
        return;
    if (!shows) {
        // Remembers the state before the first hiding. A second call keeps that value instead of
        // storing "hidden", which the first call itself has caused.
        m_pluginsWereHidden = m_pluginsWereHidden.value_or(manager->pluginsAreHidden());
        manager->hideAllPlugins();
    } else if (std::exchange(m_pluginsWereHidden, std::nullopt) == false) {
        manager->showAllPlugins();
    }
}

void WsMainWindowController::showKeyboardWindow(bool shows)
{
    // In a program whose application object is of another class there is no keyboard window to
    // care for.
    auto* application = qobject_cast<WsApplication*>(qApp);
    if (!application)
        return;
    if (!shows) {
        // Works as in showPlugins(): the first hiding records the mode, and later ones leave it
        // alone.
        m_keyboardWindowMode = m_keyboardWindowMode.value_or(application->currentViewMode());
        application->closeKeyboardWindow();
    } else {
        if (window()->isActiveWindow())  // the user may have opened it above another concert meanwhile
            application->moveKeyboardWindowAbove(window());
        // Reopens the keyboard only if a mode was recorded, then clears it, so a later call does
        // not open the window again.
        if (const auto mode = std::exchange(m_keyboardWindowMode, std::nullopt))
            application->openKeyboardWindowForModeAndCenter(*mode, false);
    }
}

void WsMainWindowController::replaceContextWithImage()
{
    // Both controllers' views are missing until a document has been set; then there is nothing to
    // replace.
    auto* view = m_standardWorkspaceController ? m_standardWorkspaceController->insertView() : nullptr;
    auto* stage = m_standardWorkspaceController ? m_standardWorkspaceController->standardWorkspace() : nullptr;
    if (!view || !stage)
        return;
    // The picture takes over only if it could be taken. The stage is paused in either case, and
    // replaceImageWithContext() has to be called to wake it.
    if (view->cacheContextShot())
        view->replaceContextWithShot();
    stage->pauseCalculate();
    stage->pauseDrawing();
}

void WsMainWindowController::replaceImageWithContext()
{
    auto* view = m_standardWorkspaceController ? m_standardWorkspaceController->insertView() : nullptr;
    auto* stage = m_standardWorkspaceController ? m_standardWorkspaceController->standardWorkspace() : nullptr;
    if (!view || !stage)
        return;
    view->replaceShotWithContext();
    // The live view is back in place and drawn once before regular drawing and calculating resume.
    m_standardWorkspaceController->forceDraw();
    stage->unpauseDrawing();
    stage->unpauseCalculate();
}

void WsMainWindowController::togglePlugins(QObject*)
{
    auto& manager = *concertDocument()->pluginManager();
    // With the remembered state gone, a later showPlugins(true) changes nothing and cannot undo
    // this choice.
    m_pluginsWereHidden.reset();  // from now on, the user's choice counts
    manager.pluginsAreHidden() ? manager.showAllPlugins() : manager.hideAllPlugins();
}

void WsMainWindowController::dividerWasDoubleClicked(const WsLayoutSubview* region)
{
    // Double clicks on dividers of other regions are ignored.
    if (region == m_layoutController->layoutView()->rightView())
        showChannelStrips(region->isHidden());
    else if (region == m_layoutController->inspectorRegion())
        showInspector(region->isHidden());
}

// ---- Commands ------------------------------------------------------------------------------------------------------

void WsMainWindowController::didCreateNewChannel()
{
    // The new channel concerns the patch list only while a patch is current; for a set or the
    // concert nothing is done.
    if (const auto node = concertDocument()->currentNode(); !node || !node->isPatch())
        return;
    outlineController()->didCreateNewChannel();
    // The engine rebuilds its nodes after the patch list has dealt with the new channel.
    concertDocument()->corvinaEngine()->reconfigureNodes();
}

void WsMainWindowController::didCancelCreateNewChannel() { outlineController()->didCancelCreateChannel(); }

void WsMainWindowController::undo(QObject* sender)
{
    document()->undoManager()->undo();
    announceItem(sender);
}

void WsMainWindowController::redo(QObject* sender)
{
    document()->undoManager()->redo();
    announceItem(sender);
}

void WsMainWindowController::performClose(QObject*) { window()->close(); }
void WsMainWindowController::addPatch(QObject* sender) { m_patchListPane->controller().addPatch(sender); }
void WsMainWindowController::addSet(QObject* sender) { m_patchListPane->controller().addSet(sender); }
void WsMainWindowController::moveAgain(QObject* sender) { m_patchListPane->controller().moveAgain(sender); }

void WsMainWindowController::allFindPatch(QObject* sender)
{
    // The patch list takes the focus only in edit mode; in other modes the search begins without
    // moving it.
    if (m_windowMode == Edit)
        m_patchListPane->controller().takeFocus();
    if (auto* application = qobject_cast<WsApplication*>(qApp))
        application->performBeginFindPatch(sender);
}

void WsMainWindowController::setDefaultMappingRelationType(QObject* sender)
{
    // Stores the number carried by the chosen menu item as the default.
    if (const auto* item = qobject_cast<const QAction*>(sender))
        UserSettings::standard().setValue(item->data().toInt(), "DefaultMappingRelationType");
}

// If an alert or another window opened while the menu bar had the focus, no widget has it afterwards, or still the menu
// bar, which does nothing with it.
void WsMainWindowController::returnFocus()
{
    if (auto* bar = qobject_cast<QMenuBar*>(QApplication::focusWidget())) {
        // The event can live on the stack because sendEvent() handles it before returning.
        QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, {});
        QApplication::sendEvent(bar, &escape);  // gives the keyboard back to where it was, such as a text field
    }
    auto* box = m_focusController.currentBox();
    // Read again, since the Escape above may have moved the focus. A text field that has it now
    // keeps it, and an inactive window takes nothing.
    const auto* focus = QApplication::focusWidget();
    if (box && window()->isActiveWindow() && (!focus || qobject_cast<const QMenuBar*>(focus)))
        box->takeFocus();
}

// ---- The window ----------------------------------------------------------------------------------------------------

bool WsMainWindowController::eventFilter(QObject* receiver, QEvent* event)
{
    auto* document = concertDocument();
    // Events of other objects, and those arriving without a document, go straight to the base
    // class at the end.
    if (receiver == window() && document) {
        switch (event->type()) {
        case QEvent::Move:
        case QEvent::Resize:
        case QEvent::WindowStateChange:
            // Only the frame of the ordinary, visible window is stored, so a full screen's size
            // does not replace it.
            if (window()->isVisible() && !window()->isFullScreen())
                mainWindow()->storeWindowFrame(*document);
            break;
        case QEvent::WindowActivate:
            if (!document->liveMode())  // the disk may hang
                document->followMove(document->filePath());
            lookForUnreportedChanges(*document);  // the user may come back from the program that mixes the songs
            // Makes this concert the played one; the one before resigns. Nothing happens if it is
            // current already.
            if (auto* documents = WsDocumentController::sharedDocumentController())
                documents->setCurrentDocument(document);
            WsGraphPanelController::graph().setDocument(document);
            WsGraphPanelController::sharedInstance().setMainWindowController(this);
            // In layout mode the keyboard window has been closed, so there is nothing to raise.
            if (auto* application = qobject_cast<WsApplication*>(qApp); application && m_windowMode != Layout)
                application->moveKeyboardWindowAbove(window());
            // Queued, so the focus is checked after Qt has finished activating the window and
            // given it to a widget of its own choice.
            QMetaObject::invokeMethod(this, &WsMainWindowController::returnFocus, Qt::QueuedConnection);
            break;
        case QEvent::Close: {
            if (m_windowMode == FullScreen && event->spontaneous()) {  // such as Alt+F4, which must not end a show
                // Ignoring keeps the window open, and returning true stops further handling, so
                // the base class does not ask about saving.
                event->ignore();
                return true;
            }
            // Plug-in windows would cover the question whether to save. While performing, they stay hidden afterwards.
            showPlugins(false);
            const bool goesOn = WindowController::eventFilter(receiver, event);
            // Only edit mode brings the plug-in windows back, and only if they were visible before
            // the question.
            if (goesOn && m_windowMode == Edit)
                showPlugins(true);
            return goesOn;
        }
        default:
            break;
        }
    }
    return WindowController::eventFilter(receiver, event);
}
