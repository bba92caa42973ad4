// A pane with a row of tabs, and below it the view of the one that is selected. Tabs that do not fit are in a menu at
// the end of the row. The user selects, closes and drags tabs, which the delegate is told. Main thread only.
//
//     pane->setDelegate(this);
//     pane->setTabsSelectedIndex({attributes, tuning}, 0);
//
// The pane is never empty: without tabs it shows a blank one. The view of a tab that goes gives the keyboard to the
// pane's focus proxy.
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

    // It outlives the pane, or takes itself away. Null for none.
    void setDelegate(WsTabDelegate* delegate) { m_delegate = delegate; }

    // ---- Tabs ------------------------------------------------------------------------------------------------------

    // Replaces all tabs, unless they are the same, and leaves out the hidden ones.
    void setTabsSelectedIndex(const QList<Tab>& tabs, int selectedIndex = 0);
    void addTab(const Tab& tab) { insertTabAtIndex(tab, numberOfTabs()); }
    void insertTabAtIndex(const Tab& tab, int index);
    // A neighbour is selected in the place of a selected one.
    void removeTab(const Tab& tab);
    void removeTabAtIndex(int index) { removeTab(tabAtIndex(index)); }
    void removeAllTabs();

    int numberOfTabs() const { return int(m_tabs.size()); }
    // Null when there is none.
    Tab tabAtIndex(int index) const { return m_tabs.value(index); }
    const Tab& selectedTab() const { return m_selectedTab; }
    // -1 without one.
    int selectedTabIndex() const { return int(m_tabs.indexOf(m_selectedTab)); }
    // Past the end is the last tab. The delegate is told when `performsAction` is set. Disabled tabs are only selected
    // when all are.
    void selectTabAtIndexPerformAction(int index, bool performsAction);
    void selectTabPerformAction(const Tab& tab, bool performsAction);

    // What the user does with the mouse.
    void performCloseTabAtIndex(int index);
    void createTab();
    bool isDragging() const;

    // ---- Looks -----------------------------------------------------------------------------------------------------

    void setStyle(Style style);
    Style style() const { return m_style; }
    // Leaves all room to the view.
    void setTabsHidden(bool tabsHidden);
    bool tabsHidden() const { return m_tabsHidden; }
    // Buttons at the end of the row: one to add a tab, and one with a menu, which stays the caller's.
    void setUserCanAddTabs(bool canAdd);
    void setGearMenu(QMenu* menu);

    QRect tabBarUsableFrame() const;
    QRect contentFrameForTab(const WsTabbedViewObject& tab) const;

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
    std::shared_ptr<QWidget> m_documentView;  // of the selected tab
    SegmentedControl* m_buttonsControl;
    std::shared_ptr<WsPTVOverflowButton> m_overflowButton;
    std::shared_ptr<DraggedTab> m_draggedTab;
    QPointer<QMenu> m_gearMenu;
    double m_dragOrigin = 0;
    Style m_style = Style::Raised;
    bool m_tabsHidden = false;
    bool m_userCanAddTabs = false;
};
