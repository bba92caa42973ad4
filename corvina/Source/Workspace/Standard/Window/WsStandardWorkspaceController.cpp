/*
 * Most methods here ask for the stage through a chain from window to document to manager to stage,
 * and do nothing or return an empty value where a link is missing. The constructor sets up the
 * order in which commands are handled and the observations that drive the rest: undone mappings,
 * learning, focus, tuner and patches. A change of mode runs as a pair, preUpdateViewState() and
 * then postUpdateViewState(), with the stage's drawing paused in between. Tracking rectangles take
 * another path: the setters store them from any thread, and updatePluginTrackingRects() later
 * joins them and hands them to the view.
 */
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QDebug>
#include <QScreen>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Controllers/WsWindow.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/ShortList.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Selection/Overlaps.h"
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"
#include "corvina/Source/Workspace/Standard/Window/StageAccessibility.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "frameworks/KxCore/ui/JxTexturedWindow.h"
#include "platform/base/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/ClearedScreen.h"
#include "platform/ui/ancestorOfType.h"

namespace {

// The windows that may cover the stage in full screen: dialogs and the on-screen keyboard. Those of other concerts lie
// below the stage anyway. If they came back afterwards, they would be active for a moment, which ends the sound of this
// concert.
bool mayStay(const QWidget& window)
{
    return window.isModal() || qobject_cast<const JxTexturedWindow*>(&window) || qobject_cast<const WsWindow*>(&window);
}

// Such as "Button, Parameter Text".
QString kindsOf(const WsPluginFactory::Controls& controls)
{
    // Each control adds its own entry, so two overlapping buttons put "Button" into the list twice
    // before it goes to shortListOf().
    QStringList kinds;
    for (const auto& control : controls)
        kinds.append(control->objectType().value(WsPluginImageNameKey).toString());
    return shortListOf(kinds);
}

}  // namespace

// LayoutCommands receives this controller while it is still being constructed. The reference to
// the window controller is declared first and therefore already set, but the members declared
// after m_layoutCommands do not exist yet, so the constructor of LayoutCommands must not use them.
WsStandardWorkspaceController::WsStandardWorkspaceController(WsMainWindowController& mainWindowController)
    : m_mainWindowController(mainWindowController), m_layoutCommands(new LayoutCommands(*this))
{
    // These commands are handled after the window and before its controller.
    Commands::setOwner(mainWindowController.window(), m_layoutCommands);
    Commands::setOwner(m_layoutCommands, &mainWindowController);
    // A signal is connected to a signal here: after an undo or redo, the selection may be the same
    // while what can be done with it differs. Queued, it is emitted from the event loop and not in
    // the middle of the undo manager's work.
    connect(undoManager(), &UndoManager::stateChanged, this, &WsStandardWorkspaceController::didChangeSelection,
        Qt::QueuedConnection);
    workspaceManager()->setStandardWorkspaceController(this);
    connect(document(), &WsDocument::layoutWillChange, this, &WsStandardWorkspaceController::setToLayoutMode);
    m_mappingObservation = NotificationCenter::defaultCenter().addObserver(
        WsAbstractNode::effectiveMappingChangedNotification, [this](const auto& change, const auto& sender) {
            // No sender is named in this observation, so nodes of other concerts have to be sorted
            // out here.
            const auto* node = sender.template as<WsAbstractNode>();
            if (node && node->document() == document())
                mappingsDidChange(change.identity);
        });
    // These two do not look at the document. What keeps them to this concert is that
    // mappingsDidChange() returns unless this document's own undo manager is undoing or redoing.
    m_stripObservations[0] = NotificationCenter::defaultCenter().addObserver(
        WsAbstractNode::channelsAddedNotification, [this] { mappingsDidChange(Key()); });
    m_stripObservations[1] = NotificationCenter::defaultCenter().addObserver(
        WsAbstractNode::channelsRemovedNotification, [this] { mappingsDidChange(Key()); });
    m_learnObservations[0] = NotificationCenter::defaultCenter().addObserver(
        WsDocument::learnEnabledNotification, document(), [this] { learnModeStateUpdated(); });
    m_learnObservations[1] = NotificationCenter::defaultCenter().addObserver(
        WsDocument::learnDisabledNotification, document(), [this] { learnModeStateUpdated(); });
    auto& focusController = mainWindowController.focusController();
    // The counterpart of postSelectionChangedNotification(), which takes the focus when controls
    // are selected. Here the selection and learning end as soon as another pane has the focus. The
    // early return matters: without it, a control that has just brought the focus to the stage
    // would be deselected at once.
    connect(&focusController, &WsFocusController::focusUpdated, this, [this, &focusController] {
        if (focusController.currentController() == this || !standardWorkspace())
            return;
        standardWorkspace()->removeAllKeyPluginElements();
        m_mainWindowController.learnController().setLearnModeEnabled(false);
    });
    // The stage is looked up when the notification arrives and not captured, because reading a
    // layout replaces it.
    m_tunerObservation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::tunerChangedNotification, document(), [this](const WsDocument::TunerState& tuner) {
            if (standardWorkspace())
                standardWorkspace()->setShowingHUD(tuner.state);
        });
    // While the patch list or a library has the keys, it tells what the user chooses there. Of several selected
    // patches, it does not tell which one is played. In layout mode, the node is none of the user's.
    m_nodeObservation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::currentNodeChangedNotification, document()->corvinaEngine(), [this] {
            // The list speaks for itself only if all three conditions hold. With the focus in the
            // patch list and one patch selected, nothing is announced; with two selected, or while
            // performing, the current patch is announced although the list has the focus. Layout
            // mode is silent in any case.
            const bool isTold = !isPerforming(windowMode()) && !document()->patchlistHasMultipleSelection()
                && ancestorOfType<const QAbstractItemView>(QApplication::focusWidget());
            const bool isSilent = isTold || windowMode() == WsWindowMode::Layout;
            const auto node = isSilent ? nullptr : document()->corvinaEngine()->currentNode();
            if (node)
                announcePatch(titleOf(*node));
        });
    m_patchesObservation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::patchlistHasMultipleSelectionNotification, document(), [this] {
            // Neither the mode nor the selected controls have changed at this point, so an
            // inspector that is still there would be kept as it is. It has to be dropped first.
            dropInspector();
            showInspectorsAnew();
        });
}

WsStandardWorkspaceController::~WsStandardWorkspaceController()
{
    dropInspector();
    // The manager is null if the document has already closed. Otherwise it may outlive this object
    // and must not keep a pointer to it.
    if (auto* manager = workspaceManager())
        manager->setStandardWorkspaceController(nullptr);
    // If the window has already destroyed the view, the QPointer is null and this does nothing.
    delete m_insertView;  // it refers to the controller
}

// Undoing a change of a mapping shows the control that it belongs to. The selection stays if the mixer is in use, or if
// mappings come and go with their channel strips, as with a deleted patch: those strips add an empty key.
void WsStandardWorkspaceController::mappingsDidChange(const Key& control)
{
    // Ordinary edits of mappings end here as well; only undo and redo go on to change the
    // selection.
    const auto* undo = undoManager();  // null while the window closes
    if (!undo || (!undo->isUndoing() && !undo->isRedoing()))
        return;
    endLearningIfTabsChanged(control);
    // A set, so that several mappings of one control count once. It collects the controls until
    // the delayed call has run, since only then is it known whether the step concerned a single
    // one.
    m_undoneControls.insert(control);
    m_delayed.perform("showUndoneControl", 0, [this] { showUndoneControl(); });
}

void WsStandardWorkspaceController::showUndoneControl()
{
    // Taking the set empties it for the next undo, even if nothing is selected below. Two changed
    // mappings of control A leave {A}, and A is selected; if A's mapping went with its channel
    // strip, the set is {A, empty key}, its size is 2, and the selection stays.
    const auto controls = std::exchange(m_undoneControls, {});
    const bool usesMixer =
        m_mainWindowController.focusController().currentController() == m_mainWindowController.mixerViewController();
    if (controls.size() == 1 && standardWorkspace() && !usesMixer)
        standardWorkspace()->setActivePluginIdentity(*controls.begin());
}

WsDocument* WsStandardWorkspaceController::document() const
{
    return WsDocument::of(m_mainWindowController.document());
}

UndoManager* WsStandardWorkspaceController::undoManager() const
{
    return document() ? document()->undoManager() : nullptr;
}

WsWorkspaceManager* WsStandardWorkspaceController::workspaceManager() const
{
    return document() ? document()->workspaceManager().get() : nullptr;
}

// Nothing is kept between calls, so a new stage is found at once. The caller gets a bare pointer
// that owns nothing and should not be stored.
WsStandardWorkspace* WsStandardWorkspaceController::standardWorkspace() const
{
    return workspaceManager() ? workspaceManager()->standardWorkspace().get() : nullptr;
}

WsInsertView* WsStandardWorkspaceController::newInsertView()
{
    m_insertView = new WsInsertView(*this);
    return m_insertView;
}

WsInsertView* WsStandardWorkspaceController::insertView() const { return m_insertView; }

void WsStandardWorkspaceController::load()
{
    // Without the check for overlaps this cannot return false, so the result needs no test and the
    // second function may follow. The size and the inspector come after it, when the stage has its
    // new mode.
    preUpdateViewState(false);
    postUpdateViewState();
    resetViewState();
    resetKeyPluginElement();
}

// ---- Window modes ----

WsWindowMode WsStandardWorkspaceController::windowMode() const { return m_mainWindowController.windowMode(); }

void WsStandardWorkspaceController::setToLayoutMode() { m_mainWindowController.setWindowMode(WsWindowMode::Layout); }

bool WsStandardWorkspaceController::confirmLeavingLayoutMode()
{
    // The stage is not tested for null, because preUpdateViewState() has done so before it calls
    // this.
    const auto overlapping = overlappingAmong(standardWorkspace()->viewObjects());
    if (overlapping.empty())
        return true;
    Alert alert(Alert::Warning, tr("Overlapping objects"),
        tr("Your layout contains overlapping objects, which are not recommended in Corvina. Click \"Show overlapping "
           "objects\" to see all overlapping objects in Layout mode, so you can adjust them.")
            + "\n\n" + tr("They are: %1.").arg(kindsOf(overlapping)));
    alert.setButtons(tr("OK"), tr("Show overlapping objects"));
    alert.setDontWarnDefaultsKey("dontWarnAgain_WorkspaceObjectsOverlap", Alert::Default);
    if (alert.runModal() == Alert::Default)
        return true;
    // Selecting them shows the user which controls are meant. False then makes the window stay in
    // layout mode, where they can be moved.
    standardWorkspace()->selectOverlappingObjects();
    return false;
}

bool WsStandardWorkspaceController::preUpdateViewState(bool checksForOverlaps)
{
    auto* workspace = standardWorkspace();
    // A missing stage must not hold up the change of mode. postUpdateViewState() returns early in
    // the same case.
    if (!workspace)
        return true;
    // This has to come before the drawing is paused: after false, postUpdateViewState() is not
    // called, and nothing would resume the drawing.
    if (checksForOverlaps && !confirmLeavingLayoutMode())
        return false;
    workspace->pauseDrawing();
    // An atomic copy of the mode, as the setters of tracking rectangles may run on other threads
    // and cannot ask the window.
    m_isInLayoutState = windowMode() == WsWindowMode::Layout;
    workspace->viewState()->setEnteringFullScreen(isFullScreen());
    // During the change to full screen the view state holds Perform, together with the flag for
    // entering. postUpdateViewState() clears the flag and sets FullScreen itself.
    workspace->viewState()->setWindowMode(isFullScreen() ? WsWindowMode::Perform : windowMode());
    workspace->setDrawShelfDropSpots(m_isInLayoutState);
    return true;
}

void WsStandardWorkspaceController::postUpdateViewState()
{
    auto* workspace = standardWorkspace();
    if (!workspace)
        return;
    // Selection, invalidation and view state are all settled before the drawing resumes, so no
    // picture shows a mixture of the old and the new mode. Listeners are told after that.
    workspace->selectProperElementsAfterModeSwitch();
    workspace->invalidateDrawing();
    workspace->viewState()->setEnteringFullScreen(false);
    workspace->viewState()->setWindowMode(windowMode());
    workspace->unpauseDrawing();
    emit didUpdateViewState(windowMode());
    if (m_insertView)
        m_insertView->setMaxedOut(true);
}

bool WsStandardWorkspaceController::checkFullScreen() const
{
    // 24 bits are 8 for each of red, green and blue, which gives about 16.7 million colors: the
    // "Millions" of the message below.
    constexpr int leastDepth = 24;
    if (m_mainWindowController.window()->screen()->depth() >= leastDepth)
        return true;
    Alert(Alert::Warning, tr("Unsupported bit depth"),
        tr("Corvina does not support your current monitor settings. Use System Preferences to change the color setting "
           "for Displays to Millions."))
        .runModal();
    return false;
}

void WsStandardWorkspaceController::makeFullScreen()
{
    auto* window = m_mainWindowController.window();
    // The context of the three connections below. Destroying it ends them all, along with calls
    // that are still queued. They are queued so that full screen is not left from inside the
    // signal, while Qt is still dealing with its screens.
    m_screenWatch = std::make_unique<QObject>();
    const auto leave = [this] { m_mainWindowController.performInWindow(); };
    m_clearedScreen = std::make_unique<ClearedScreen>(*window, mayStay);
    connect(qGuiApp, &QGuiApplication::screenAdded, m_screenWatch.get(), leave, Qt::QueuedConnection);
    connect(qGuiApp, &QGuiApplication::screenRemoved, m_screenWatch.get(), leave, Qt::QueuedConnection);
    connect(window->screen(), &QScreen::geometryChanged, m_screenWatch.get(), leave, Qt::QueuedConnection);
    // Must be read before the window is made normal below, or the maximized state would be lost.
    // It is set again along with full screen.
    const auto state = window->windowState();
    // Qt first ends the maximized state. If the window was dragged here while maximized, it would then return to the
    // screen where it was before, and fill that one.
    const auto screen = window->screen()->availableGeometry();
    // For example, the normal frame has its center at x = 500 on the left screen, while the window
    // is now maximized on one that begins at x = 1920. The center lies outside, so the window gets
    // a normal frame on the present screen first.
    if (window->isMaximized() && !screen.contains(window->normalGeometry().center())) {
        window->setWindowState(Qt::WindowNoState);
        window->setGeometry(WsWindow::largestFrame(screen));
    }
    window->setWindowState(state | Qt::WindowFullScreen);
}

void WsStandardWorkspaceController::makeNormalScreen()
{
    // The watch goes first, so that changes of the screens from here on no longer ask to leave
    // full screen. Both resets do nothing if full screen was not entered.
    m_screenWatch.reset();
    m_clearedScreen.reset();
    auto* window = m_mainWindowController.window();
    // Only the one flag is removed, so a window that was maximized before becomes maximized again.
    window->setWindowState(window->windowState() & ~Qt::WindowFullScreen);
}

// ---- The stage ----

void WsStandardWorkspaceController::forceDraw()
{
    if (auto* workspace = standardWorkspace())
        workspace->drawFromResize(false);
}

void WsStandardWorkspaceController::resetViewState()
{
    if (auto* workspace = standardWorkspace())
        workspace->setViewSize(workspace->viewState()->viewSize());
}

void WsStandardWorkspaceController::finishLayoutDrag()
{
    if (m_insertView)
        m_insertView->performanceView()->finishLayoutDrag();
}

QImage WsStandardWorkspaceController::snapshot() const
{
    return standardWorkspace() ? standardWorkspace()->snapshot() : QImage();
}

QList<WsTypeAndPosition> WsStandardWorkspaceController::objectsTypesAndPositions() const
{
    return workspaceManager() ? workspaceManager()->objectsTypesAndPositions() : QList<WsTypeAndPosition>();
}

bool WsStandardWorkspaceController::isEmpty() const
{
    return !standardWorkspace() || standardWorkspace()->viewObjects().empty();
}

QStringList WsStandardWorkspaceController::keyboardObjectNamesMin(int count) const
{
    return workspaceManager() ? workspaceManager()->keyboardObjectNamesMin(count) : QStringList();
}

// ---- The selection ----

QList<QVariantMap> WsStandardWorkspaceController::selectedObjects() const
{
    return standardWorkspace() ? standardWorkspace()->keyPluginElementsObjectTypes() : QList<QVariantMap>();
}

qsizetype WsStandardWorkspaceController::numberOfSelectedObjects() const
{
    return standardWorkspace() ? qsizetype(standardWorkspace()->selectedKeyPluginElementsCount()) : 0;
}

Key WsStandardWorkspaceController::activePluginIdentity() const
{
    return standardWorkspace() ? standardWorkspace()->activePluginIdentity() : Key();
}

void WsStandardWorkspaceController::postSelectionChangedNotification()
{
    emit didChangeSelection();
    if (document())
        NotificationCenter::defaultCenter().post(
            WsDocument::selectionChangedNotification, document(), {.sender = this});
    // Controls are only selected while the stage has the keyboard. Otherwise Delete would remove what is selected in
    // another pane.
    auto& focusController = m_mainWindowController.focusController();
    // Setting this controller as the current one leads to the focus handler in the constructor,
    // which then returns early and keeps the selection. An empty selection never takes the focus,
    // so clearing it from that handler does not pull the focus back from the other pane.
    if (numberOfSelectedObjects() > 0 && focusController.currentController() != this)
        focusController.setCurrentController(this);
    if (m_insertView)  // notified last, after the inspector's tabs
        tellScreenReadersOfSelection(*m_insertView->performanceView());
}

void WsStandardWorkspaceController::createMetaObjectFromGroup()
{
    // The caller must make sure that there is a stage. An empty archive means that there is
    // nothing to store, and the palette stays as it is.
    const auto copy = standardWorkspace()->encodedArchiveFromSelectedGroup();
    if (copy.isEmpty())
        return;
    auto& palette = *m_mainWindowController.paletteController();
    auto name = tr("Grouped Control");
    // The error converts to false on success; only then does the palette show the new control. The
    // first of the palette's icons serves as its picture.
    if (const auto error = GroupedControl::write(copy, palette.paletteIcons().first(), name))
        Alert(
            Alert::Warning, tr("The group could not be added to the palette."), QString::fromStdString(error.message()))
            .runModal();
    else
        palette.showNewGroupedControl(name);
}

void WsStandardWorkspaceController::selectNextObject()
{
    if (auto* workspace = standardWorkspace())
        workspace->setSelectionToNextObject(true);
}

void WsStandardWorkspaceController::setLearnModeEnabledInPluginIdentity(bool isEnabled, const Key& identity)
{
    if (auto* workspace = standardWorkspace())
        workspace->setLearnModeEnabledInPlugin(isEnabled, workspace->pluginForIdentity(identity));
}

bool WsStandardWorkspaceController::learnModeEnabled() const
{
    return m_mainWindowController.learnController().learnModeEnabled();
}

void WsStandardWorkspaceController::learnModeStateUpdated()
{
    // Enabling and disabling both end up here, so the state is asked of the learn controller and
    // not derived from the notification.
    if (auto* workspace = standardWorkspace())
        workspace->learnModeStateUpdated(learnModeEnabled());
}

void WsStandardWorkspaceController::dumpViewItems() const
{
    // The manager needs no test inside the loop: without one there is no stage, the list is empty,
    // and the body does not run. A control without an assignment is logged with nothing after the
    // colon.
    for (const auto& type : selectedObjects()) {
        const auto assigned = workspaceManager()->hardwareSetup()->uncheckedControllerForPluginIdentity(
            Key::fromVariant(type[WsPluginObjectIdentityKey]));
        logMessage("- %s [Assignment:%s]", qPrintable(QDebug::toString(type)),
            assigned ? qPrintable(assigned->description()) : "");
    }
}

// ---- The mouse ----

void WsStandardWorkspaceController::setPluginTrackingRects(const WsTrackingRects& rects)
{
    // The stage may still send rectangles from another thread when layout mode has just been left;
    // those are dropped. The setters only store, and the view learns of it through
    // updatePluginTrackingRects().
    if (m_isInLayoutState)
        m_pluginTrackingRects = rects;
}

void WsStandardWorkspaceController::setShelfTrackingRects(const WsTrackingRects& rects)
{
    if (m_isInLayoutState)
        m_shelfTrackingRects = rects;
}

void WsStandardWorkspaceController::updatePluginTrackingRects()
{
    if (!m_isInLayoutState || !m_insertView)
        return;
    // A copy, so that the controls' rectangles are not added to the stored ones of the shelf. The
    // view replaces its whole set, which is why both kinds have to be passed together each time.
    auto rects = m_shelfTrackingRects.get();
    rects.insert(m_pluginTrackingRects.get());
    m_insertView->performanceView()->setTrackingRects(rects);
}
