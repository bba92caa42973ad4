// What the inspector pane shows while a pane of the main window has the keyboard focus. The controller behind such a
// pane is an owner: it returns the tabs for what is selected in its pane, and is told what the user does with them.
//
//     class WsPatchListController : public QObject, public WsInspectorOwner, public WsTabDelegate {
//         QString headerTitle() const override { return tr("Patch Inspector"); }
//         Tabs inspectors() override { return {m_attributesTab, m_tuningTab}; }
//         ...
//     };
//
// The pane is filled anew when the owner gets the focus, when it posts WsDocument::selectionChangedNotification with
// itself as the sender, and when another node is played or the window changes its mode. Main thread only.
#pragma once

#include <QList>
#include <memory>

class QMenu;
class WsTabDelegate;
class WsTabbedViewObject;

class WsInspectorOwner {
public:
    using Tabs = QList<std::shared_ptr<WsTabbedViewObject>>;

    // Without a selected object the pane says so, and the owner is asked for its title only.
    virtual qsizetype numberOfSelectedObjects() const = 0;
    virtual QString headerTitle() const = 0;
    virtual Tabs inspectors() = 0;
    virtual int selectedTabIndex() const { return 0; }
    virtual WsTabDelegate* tabViewDelegate() { return nullptr; }
    // For the header: a button that adds a tab, and a menu, which stays the owner's.
    virtual bool canAddTabs() const { return false; }
    virtual QMenu* inspectorMenu() { return nullptr; }
    // The inspector has a transform graph, so the graph's panel may stay open.
    virtual bool hasGraph() const { return false; }

    // The pane is about to ask for all of this. What changes the selection here does not start it again.
    virtual void inspectorWillReload() {}
    // Another pane has the focus now.
    virtual void inspectorWillLoseFocus() {}

protected:
    ~WsInspectorOwner() = default;
};
