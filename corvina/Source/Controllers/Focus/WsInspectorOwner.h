// Provides the content of the inspector pane while a pane of the main window has the keyboard focus. Implemented by the
// controller of such a pane: it returns the tabs for the selection, and is notified when the user operates them.
//
//     class WsPatchListController : public QObject, public WsInspectorOwner, public WsTabDelegate {
//         QString headerTitle() const override { return tr("Patch Inspector"); }
//         Tabs inspectors() override { return {m_attributesTab, m_tuningTab}; }
//         ...
//     };
//
// The inspector pane is reloaded when the owner gets the focus, when it posts WsDocument::selectionChangedNotification
// with itself as the sender, when another node is played, and when the window mode changes. Main thread only.
#pragma once

#include <QList>
#include <memory>

class QMenu;
class WsTabDelegate;
class WsTabbedViewObject;

class WsInspectorOwner {
public:
    using Tabs = QList<std::shared_ptr<WsTabbedViewObject>>;

    // If this is 0, the pane says that nothing is selected, and only asks for the title.
    virtual qsizetype numberOfSelectedObjects() const = 0;
    virtual QString headerTitle() const = 0;
    virtual Tabs inspectors() = 0;
    virtual int selectedTabIndex() const { return 0; }
    virtual WsTabDelegate* tabViewDelegate() { return nullptr; }
    // For the header: whether there is a button that adds a tab, and a menu, which the owner keeps.
    virtual bool canAddTabs() const { return false; }
    virtual QMenu* inspectorMenu() { return nullptr; }
    // True if the inspector has a transform graph, so that the graph panel can stay open.
    virtual bool hasGraph() const { return false; }

    // Called before the pane asks for all of this. Selection changes in here do not start another reload.
    virtual void inspectorWillReload() {}
    // Called when another pane has got the focus.
    virtual void inspectorWillLoseFocus() {}

protected:
    ~WsInspectorOwner() = default;
};
