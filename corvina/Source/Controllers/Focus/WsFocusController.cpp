/*
 * Turns application-wide focus changes into one current box, and fills the inspector from that
 * box's owner. A focus change goes through focusDidChange() to setCurrentBox(), which ends in
 * reloadData(). Notifications about selection, node and window mode lead to the same function, and
 * setInspectors() then passes the owner's tabs to the view. A few flags hold this together: one
 * drops nested reloads, one postpones a reload until a drag ends, and one marks the time in which
 * the panes switch to another node. newInspectorPane() has to run before anything can be shown, as
 * it also starts the observation.
 */
#include "corvina/Source/Controllers/Focus/WsFocusController.h"

#include <QApplication>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Focus/InterruptedEditing.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/Commands.h"
#include "platform/ui/ancestorOfType.h"

WsFocusController::WsFocusController(WsMainWindowController& windowController) : m_windowController(windowController)
{
    // Qt emits this for the whole application, so `now` can be null or belong to another window.
    // focusDidChange() sorts these cases out.
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) { focusDidChange(now); });
}

WsFocusController::~WsFocusController()
{
    // The connection to the application lives until the QObject base is destroyed, so the flag has
    // to stop focus changes that arrive during the destruction.
    m_isClosing = true;
    if (m_inspectorPane)
        m_inspectorPane->tabView().setDelegate(nullptr);  // the owners of the tabs are deleted before the window
}

// ---- The focus ----

void WsFocusController::focusDidChange(QWidget* now)
{
    if (m_isClosing)
        return;
    // A box is a QPointer and is null once its widget has been deleted. isAncestorOf() does not
    // look beyond a window, so a dialog whose parent is a pane does not count as part of it.
    const auto found = std::ranges::find_if(m_boxes, [&](const auto& box) { return box && box->isAncestorOf(now); });
    if (!now || found == m_boxes.end())
        return;
    // The inspector's box stops here and so never becomes the current one. It gets the frame only
    // while one of its lists has the keys. Otherwise the frame stays on the pane whose selection
    // it shows, or on none if there is no current box yet.
    const bool isInInspectors = (*found)->pane() == m_inspectorPane;
    if (isInInspectors || *found == m_currentBox)
        return showFocusOf(isInInspectors && m_inspectorPane->listHasKeyboard() ? *found : m_currentBox);
    // In learn mode, the user moves the parameter for a screen control: the mixer gets the keys for the strip that it
    // selects, but the inspector keeps showing the screen control.
    const bool isLearned = m_currentBox && m_windowController.learnController().learnModeEnabled()
        && (*found)->pane() == m_windowController.mixerViewController();
    if (isLearned)
        showFocusOf(*found);
    else
        setCurrentBox(*found);
}

// The keys then go again to the pane whose selection the inspector shows.
void WsFocusController::learningDidEnd()
{
    const auto* focus = QApplication::focusWidget();
    // Nothing happens if the mixer is itself the current pane, or if the keys are outside the
    // mixer, for example in the inspector.
    if (!m_isClosing && m_currentBox && !m_currentBox->isAncestorOf(focus)
        && m_windowController.mixerViewController()->isAncestorOf(focus))
        m_currentBox->takeFocus();
}

void WsFocusController::setCurrentBox(WsFocussingBox* box)
{
    // In an active window this calls focusDidChange() at once, which may run this whole method for
    // the same box. The outer call then stops at the comparison below. In an inactive window Qt
    // reports no focus change, and the outer call does the work.
    if (!box->isAncestorOf(QApplication::focusWidget()))
        box->takeFocus();
    showFocusOf(box);
    if (box == m_currentBox)
        return;
    // Read before m_currentBox changes, because currentController() is derived from it.
    auto* former = currentController();
    m_currentBox = box;
    if (m_inspectorPane) {
        // Keys given to the tab view go on to the current pane. changeTabs() replaces this proxy
        // for a moment and restores it.
        inspectorView()->setFocusProxy(box->pane());
        Commands::setEditedPane(m_inspectorPane, box->pane());
    }
    // The former owner is told after the switch: currentController() already returns the new one
    // here.
    if (former)
        former->inspectorWillLoseFocus();
    emit focusUpdated();
    reloadData();
}

void WsFocusController::showFocusOf(const WsFocussingBox* box)
{
    // Keeps the rule that at most one box shows the focus. With null, no box does.
    for (const auto& other : m_boxes) {
        if (other)
            other->setShowsFocus(other == box);
    }
}

void WsFocusController::setCurrentController(const WsInspectorOwner* owner)
{
    // A box without an owner has a null controller, as the inspector's own box does. Without the
    // test of `owner`, a null argument would match it and make it current.
    const auto found =
        std::ranges::find_if(m_boxes, [&](const auto& box) { return owner && box && box->controller() == owner; });
    if (found != m_boxes.end())
        setCurrentBox(*found);
}

// ---- The inspectors ----

InspectorPane* WsFocusController::newInspectorPane()
{
    m_inspectorPane = new InspectorPane;
    m_emptySelectionTab = WsTabbedViewObject::tabWithViewTitle(
        messageTabContent(tr("Nothing Selected") + '\n' + tr("What you click shows its settings here.")),
        tr("Nothing Selected"));
    connect(inspectorView(), &WsPaneTabView::didEndDragging, this, [this] {
        // However many reloads were requested during the drag, one follows. The flag is cleared
        // first, so that a request made during that reload is not lost.
        if (std::exchange(m_waitsForDrag, false))
            reloadData();
    });
    // Needs the pane, because observe() connects to its tab view. It must run once only, as
    // another call would add a second set of observations.
    observe();
    return m_inspectorPane;
}

WsPaneTabView* WsFocusController::inspectorView() const
{
    return m_inspectorPane ? &m_inspectorPane->tabView() : nullptr;
}

// The widget that had the keys can be deleted while another window is active. Qt would then give them to the first
// pane, and the inspector would change.
bool WsFocusController::eventFilter(QObject* receiver, QEvent* event)
{
    if (event->type() == QEvent::WindowActivate && !m_isClosing && m_currentBox
        && !static_cast<QWidget*>(receiver)->focusWidget())
        m_currentBox->takeFocus();
    // The window still has to handle the event itself.
    return false;
}

void WsFocusController::observe()
{
    m_windowController.window()->installEventFilter(this);
    auto& center = NotificationCenter::defaultCenter();
    auto* document = WsDocument::of(m_windowController.document());
    m_interruptedEditing = std::make_unique<InterruptedEditing>(document->corvinaEngine());
    connect(document->undoManager(), &UndoManager::willUndo, inspectorView(), &WsPaneTabView::interruptDragging);
    m_observations.push_back(center.addObserver(WsDocument::selectionChangedNotification, document,
        [this](const auto& change) { selectionDidChange(change.sender); }));
    m_observations.push_back(
        center.addObserver(WsDocument::learnDisabledNotification, document, [this] { learningDidEnd(); }));
    m_observations.push_back(center.addObserver(
        WsMainWindowController::windowModeChangedNotification, &m_windowController, [this] { reloadData(); }));
    // The panes switch to the new node one by one. Reload after all of them have.
    m_observations.push_back(
        center.addObserver(WsCorvinaEngine::currentNodeChangingNotification, document->corvinaEngine(), [this] {
            inspectorView()->interruptDragging();  // or else it would go on with the mappings of the new node
            // From here on, selectionDidChange() ignores the panes, which report their selections
            // while they switch one by one.
            m_waitsForNode = true;
        }));
    m_observations.push_back(
        center.addObserver(WsCorvinaEngine::currentNodeChangedNotification, document->corvinaEngine(), [this] {
            // The flag is still set during this reload, so that reloadData() takes the path that
            // does not return the keys to a control of the inspector.
            reloadData();
            m_waitsForNode = false;
        }));
    // Not limited to one sender, so nodes of other documents arrive here too and are sorted out
    // below. Passing the workspace controller as the sender means that a new mapping reloads the
    // inspector only while the workspace is the current pane.
    m_observations.push_back(center.addObserver(
        WsAbstractNode::effectiveMappingChangedNotification, [this, document](const auto& change, const auto& sender) {
            const auto* node = sender.template as<WsAbstractNode>();
            if (node && node->document() == document && change.isNewMapping)
                selectionDidChange(m_windowController.standardWorkspaceController());
        }));
}

void WsFocusController::selectionDidChange(const QObject* sender)
{
    // The cast goes sideways, from the QObject base of a controller to its WsInspectorOwner base,
    // and gives null for senders that are no owners.
    const auto* owner = currentController();
    if (!m_waitsForNode && owner && sender && dynamic_cast<const WsInspectorOwner*>(sender) == owner)
        reloadData();
}

void WsFocusController::reloadData()
{
    const auto mode = m_windowController.windowMode();
    const bool showsInspectors = mode == WsWindowMode::Layout || mode == WsWindowMode::Edit;
    // An owner may change its selection in inspectorWillReload(), and moving the keys can do so as
    // well. Such nested calls end here instead of recursing.
    if (!m_inspectorPane || m_isClosing || m_isReloading || !showsInspectors)
        return;
    if (inspectorView()->isDragging()) {
        m_waitsForDrag = true;
        return;
    }
    m_isReloading = true;
    m_windowController.browserController().updateMenu();
    auto* owner = currentController();
    if (owner)
        owner->inspectorWillReload();
    // Counted after inspectorWillReload(), which may have changed the selection, so that the
    // comparison below finds only what moving the keys has changed.
    const auto selected = owner ? owner->numberOfSelectedObjects() : 0;
    // A pedal may have changed the patch: its next press must not go to another control of the inspector.
    if (m_waitsForNode)
        setInspectors(owner);
    else
        changeTabs([&] { setInspectors(owner); });
    // If the tab with the keys has gone, they are now in the owner's pane, which may then select something.
    if (owner && owner == currentController() && owner->numberOfSelectedObjects() != selected)
        setInspectors(owner);
    if (!owner || owner->numberOfSelectedObjects() == 0 || !owner->hasGraph())
        WsGraphPanelController::sharedInstance().closeGraphPanel();
    m_isReloading = false;
}

void WsFocusController::setInspectors(WsInspectorOwner* owner)
{
    const bool hasSelection = owner && owner->numberOfSelectedObjects() > 0;
    const auto tabs = hasSelection ? owner->inspectors() : WsInspectorOwner::Tabs {m_emptySelectionTab};
    m_inspectorPane->setInspectorHeader(owner ? owner->headerTitle() : tr("Inspector"), owner && owner->canAddTabs(),
        owner ? owner->inspectorMenu() : nullptr);
    auto& view = *inspectorView();
    view.setTabsHidden(tabs.size() <= 1);
    // Set before the tabs, so that a report about selecting one of them could not reach the
    // previous owner.
    view.setDelegate(hasSelection ? owner->tabViewDelegate() : nullptr);
    view.setTabsSelectedIndex(tabs, hasSelection ? owner->selectedTabIndex() : 0);
}

void WsFocusController::changeTabs(const std::function<void()>& change)
{
    const auto* window = m_inspectorPane->window();
    // The window's own focus widget is also known while another window is active. The pointer is
    // guarded because the change may delete the control.
    const QPointer<QWidget> control = window->focusWidget();
    if (!m_currentBox || !m_inspectorPane->isAncestorOf(control))
        return change();
    inspectorView()->setFocusProxy(m_inspectorPane);  // a tab that is hidden gives the keys to the proxy
    change();
    inspectorView()->setFocusProxy(m_currentBox->pane());
    // The pane itself has the keys only if the proxy received them, which means that their control
    // was hidden. In other cases they are where they belong.
    if (window->focusWidget() != m_inspectorPane)
        return;
    const auto* owner = currentController();
    // The same control is preferred, since its tab may have been hidden and shown again. Next
    // comes another control of the inspector, and with nothing selected the current pane, as the
    // message tab has nothing to operate.
    if (control && m_inspectorPane->isAncestorOf(control) && control->isVisible() && control->isEnabled())
        control->setFocus();
    else if (owner && owner->numberOfSelectedObjects() > 0)
        ancestorOfType<WsFocussingBox>(m_inspectorPane->parentWidget())->takeFocus();
    else
        m_currentBox->takeFocus();
}

void WsFocusController::resetTabSelection()
{
    if (auto* owner = currentController())
        inspectorView()->selectTabAtIndexPerformAction(owner->selectedTabIndex(), true);
}
