// Knows which pane of a main window has the keyboard focus, and has the inspector pane show what is selected there. It
// is the pane where the user clicked or typed last, and stays it while menus, dialogs, other windows and the inspector
// itself are used. Main thread only.
//
//     focus.setCurrentBox(patchListBox);
//     focus.reloadData();
#pragma once

#include <QList>
#include <QObject>
#include <QPointer>
#include <memory>
#include <vector>

#include "corvina/Source/Controllers/Focus/WsFocussingBox.h"
#include "platform/model/observing/Observation.h"

class InspectorPane;
class InterruptedTyping;
class WsInspectorOwner;
class WsMainWindowController;
class WsPaneTabView;
class WsTabbedViewObject;

class WsFocusController : public QObject {
    Q_OBJECT
public:
    explicit WsFocusController(WsMainWindowController& windowController);
    ~WsFocusController() override;

    // Makes the inspector pane, for the caller to place, once the window has its document.
    InspectorPane* newInspectorPane();
    // The pane's tabs; null before.
    WsPaneTabView* inspectorView() const;

    // Watches the pane in this box from now on.
    void addBox(WsFocussingBox* box) { m_boxes.append(box); }

    // Null before any pane has had the focus.
    WsFocussingBox* currentBox() const { return m_currentBox; }
    // Moves the keyboard there, too.
    void setCurrentBox(WsFocussingBox* box);
    // Whoever has the inspectors of the current pane, or null.
    WsInspectorOwner* currentController() const { return m_currentBox ? m_currentBox->controller() : nullptr; }
    // The same as setCurrentBox() with the owner's box. Owners of other windows are ignored.
    void setCurrentController(const WsInspectorOwner* owner);

    // Asks the current owner for its inspectors anew, unless the window shows none just now. While a tab is dragged it
    // waits.
    void reloadData();
    // While this is true, the pane selects tabs by itself.
    bool isReloading() const { return m_isReloading; }
    // Selects the owner's selectedTabIndex() again.
    void resetTabSelection();
    // The document is closing: nothing is reloaded any more.
    void setIsClosing(bool isClosing) { m_isClosing = isClosing; }
    bool isClosing() const { return m_isClosing; }

signals:
    // Another pane has the focus.
    void focusUpdated();

private:
    void focusDidChange(QWidget* now);
    void observe();
    void selectionDidChange(const QObject* sender);
    void setInspectors(WsInspectorOwner* owner);

    WsMainWindowController& m_windowController;
    QList<QPointer<WsFocussingBox>> m_boxes;
    QPointer<WsFocussingBox> m_currentBox;
    QPointer<InspectorPane> m_inspectorPane;
    std::shared_ptr<WsTabbedViewObject> m_emptySelectionTab;
    std::vector<Observation> m_observations;
    std::unique_ptr<InterruptedTyping> m_interruptedTyping;
    bool m_isClosing = false;
    bool m_isReloading = false;
    bool m_waitsForDrag = false;
    bool m_waitsForNode = false;  // the panes still show the former one
};
