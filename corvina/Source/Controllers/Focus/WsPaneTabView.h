// A pane with a row of tabs; below is the view of the selected one. Tabs that do not fit are in a menu at the end of
// the row. The user can select, close and drag tabs; the delegate is notified. Main thread only.
//
//     pane->setDelegate(this);
//     pane->setTabsSelectedIndex({attributes, tuning}, 0);
//
// Without tabs, the pane shows a blank one. When a tab with the keyboard focus is removed, the pane's focus proxy gets
// the focus.
#pragma once

#include <QList>
#include <QPointer>

#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"
#include "platform/ui/CellView.h"

class QMenu;
class SegmentedControl;
class WsPTVOverflowButton;
class WsTabDelegate;

class WsPaneTabView : public CellView {
    Q_OBJECT
public:
    using Tab = std::shared_ptr<WsTabbedViewObject>;
    enum class Style { Raised = 0, Flat = 1, Plain = 2 };

    explicit WsPaneTabView(QWidget* parent = nullptr);
    ~WsPaneTabView() override;

    // The delegate must outlive the pane, or call this with null first.
    void setDelegate(WsTabDelegate* delegate) { m_delegate = delegate; }

    // ---- Tabs ------------------------------------------------------------------------------------------------------

    // Replaces all tabs, unless the list is the same. Hidden tabs are skipped.
    void setTabsSelectedIndex(const QList<Tab>& tabs, int selectedIndex = 0);
    void addTab(const Tab& tab) { insertTabAtIndex(tab, numberOfTabs()); }
    void insertTabAtIndex(const Tab& tab, int index);
    // If the tab is selected, one next to it gets selected.
    void removeTab(const Tab& tab);
    void removeAllTabs();

    int numberOfTabs() const { return int(m_tabs.size()); }
    // Null if there is none.
    Tab tabAtIndex(int index) const { return m_tabs.value(index); }
    const Tab& selectedTab() const { return m_selectedTab; }
    // -1 if there is none.
    int selectedTabIndex() const { return int(m_tabs.indexOf(m_selectedTab)); }
    // An index past the end selects the last tab. The delegate is notified only with `performsAction`. A disabled tab
    // can be selected only if all tabs are disabled.
    void selectTabAtIndexPerformAction(int index, bool performsAction);
    void selectTabPerformAction(const Tab& tab, bool performsAction);

    // The same effect as the user's mouse actions.
    void performCloseTabAtIndex(int index);
    void createTab();
    bool isDragging() const;
    // Leaves a tab that is being dragged where it is. The mouse does not move it any more.
    void interruptDragging();

    // ---- Appearance ------------------------------------------------------------------------------------------------

    void setStyle(Style style);
    Style style() const { return m_style; }
    // Hides the row of tabs, so that the view fills the pane.
    void setTabsHidden(bool tabsHidden);
    bool tabsHidden() const { return m_tabsHidden; }

    QRect tabBarUsableFrame() const;
    QRect contentFrameForTab(const WsTabbedViewObject& tab) const;

    // ---- Offered: Corvina does not call these ----

    // Buttons at the end of the row: one to add a tab, and one for a menu, which the caller keeps.
    void setUserCanAddTabs(bool canAdd);
    void setGearMenu(QMenu* menu);
    void removeTabAtIndex(int index) { removeTab(tabAtIndex(index)); }

signals:
    void didEndDragging();

protected:
    void layoutCells() override;
    void drawBackground(QPainter& painter) override;

private:
    friend class WsTabbedViewObject;
    friend class WsPaneTabViewTabView;
    class DraggedTab;

    Tab tabOf(const WsTabbedViewObject& tab) const;
    void redisplay();
    void dropTab(const Tab& tab);
    void showView(const Tab& tab);
    void giveKeyboardBack();
    void takeViewOff();
    void updateButtons();
    void closeTab(const Tab& tab);
    double restingPlaceOfTabAtIndex(int index) const;
    int targetOfDrag(int from, double x, double width) const;
    void dragTabToOrigin(WsTabbedViewObject& tab, double x);
    void endDragging();

    WsTabDelegate* m_delegate = nullptr;
    QList<Tab> m_tabs;
    Tab m_selectedTab;
    Tab m_blankTab;
    std::shared_ptr<QWidget> m_documentView;  // that of the selected tab
    SegmentedControl* m_buttonsControl;
    std::shared_ptr<WsPTVOverflowButton> m_overflowButton;
    std::shared_ptr<DraggedTab> m_draggedTab;
    QPointer<QMenu> m_gearMenu;
    double m_dragOrigin = 0;
    Style m_style = Style::Raised;
    bool m_tabsHidden = false;
    bool m_userCanAddTabs = false;
};
