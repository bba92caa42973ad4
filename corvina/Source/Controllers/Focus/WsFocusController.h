// Tracks which pane of a main window has the keyboard focus, and makes the inspector pane show the selection of that
// pane. The current pane is the one where the user has last clicked or typed; menus, dialogs, other windows and the
// inspector do not change it. Main thread only.
//
//     focus.setCurrentBox(patchListBox);
//     focus.reloadData();
#pragma once

#include <QList>
#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <vector>

#include "corvina/Source/Controllers/Focus/WsFocussingBox.h"
#include "platform/model/observing/Observation.h"

class InspectorPane;
class InterruptedEditing;
class WsInspectorOwner;
class WsMainWindowController;
class WsPaneTabView;
class WsTabbedViewObject;

class WsFocusController : public QObject {
    Q_OBJECT
public:
    explicit WsFocusController(WsMainWindowController& windowController);
    ~WsFocusController() override;

    // Creates the inspector pane, which the caller places in the window. The window must have its document.
    InspectorPane* newInspectorPane();
    // The tabs of the inspector pane; null before it is created.
    WsPaneTabView* inspectorView() const;

    // Starts to observe the pane in this box. Also for the inspector pane, which shows the focus while the user works
    // in one of its lists, but never becomes the current one.
    void addBox(WsFocussingBox* box) { m_boxes.append(box); }

    // Null until a pane has had the focus.
    WsFocussingBox* currentBox() const { return m_currentBox; }
    // Also moves the keyboard focus.
    void setCurrentBox(WsFocussingBox* box);
    // The inspector owner of the current pane, or null.
    WsInspectorOwner* currentController() const { return m_currentBox ? m_currentBox->controller() : nullptr; }
    // Like setCurrentBox() with the owner's box. Owners in other windows are ignored.
    void setCurrentController(const WsInspectorOwner* owner);

    // Asks the current owner for its inspectors again, unless the window currently shows none. Deferred while a tab is
    // dragged.
    void reloadData();
    // True while the pane selects tabs by itself, without the user.
    bool isReloading() const { return m_isReloading; }
    // Changes the tabs of the inspector. If the keys are in the inspector, they stay there: in the same control, or
    // else in the first one that is shown.
    void changeTabs(const std::function<void()>& change);
    // Set when the document is closing: stops all reloading.
    void setIsClosing(bool isClosing) { m_isClosing = isClosing; }
    bool isClosing() const { return m_isClosing; }

    // ---- Offered: Corvina does not call these ----

    // Restores the owner's selectedTabIndex().
    void resetTabSelection();

signals:
    // Emitted when another pane gets the focus.
    void focusUpdated();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void focusDidChange(QWidget* now);
    void learningDidEnd();
    void showFocusOf(const WsFocussingBox* box);
    void observe();
    void selectionDidChange(const QObject* sender);
    void setInspectors(WsInspectorOwner* owner);

    WsMainWindowController& m_windowController;
    QList<QPointer<WsFocussingBox>> m_boxes;
    QPointer<WsFocussingBox> m_currentBox;
    QPointer<InspectorPane> m_inspectorPane;
    std::shared_ptr<WsTabbedViewObject> m_emptySelectionTab;
    std::vector<Observation> m_observations;
    std::unique_ptr<InterruptedEditing> m_interruptedEditing;
    bool m_isClosing = false;
    bool m_isReloading = false;
    bool m_waitsForDrag = false;
    bool m_waitsForNode = false;  // the panes still show the previous node
};
