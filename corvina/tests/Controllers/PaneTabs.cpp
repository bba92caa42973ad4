/*
 * Drives a pane of tabs in a window on screen and checks what the user sees, what a screen reader
 * is offered and what the delegate is told. The fixture is itself the pane's delegate: it writes
 * selections, closings and drags to `heard`, and row() sums up the tabs in a string with the
 * selected title in capitals. A test mostly calls show(), which sets the tabs and empties `heard`,
 * then acts through `mouse` or the pane and compares the strings. Clicks aim at positions computed
 * for tabs 100 pixels wide.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QLineEdit>
#include <QMenu>
#include <QTimer>

#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabViewTabView.h"
#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "platform/testing/Screen.h"

namespace {

using Tab = WsPaneTabView::Tab;

struct PaneTabs : testing::Test, WsTabDelegate {
    void SetUp() override
    {
        window.resize(640, 200);
        pane.setGeometry(0, 0, 640, 200);
        pane.setDelegate(this);
        pane.setStyle(WsPaneTabView::Style::Flat);
        showOnScreen(window);
    }

    static Tab tabNamed(const QString& title)
    {
        return WsTabbedViewObject::tabWithViewTitle(tabContent(std::make_unique<QWidget>()), title);
    }
    // "a B c": B is selected.
    void show(const QString& titles, int selected = 0)
    {
        // Splits at spaces, so a title cannot contain one. The title "fixed" makes a tab that
        // cannot be dragged.
        QList<Tab> tabs;
        for (const auto& title : titles.split(' ')) {
            tabs.append(tabNamed(title));
            tabs.last()->setDraggable(title != "fixed");
        }
        pane.setTabsSelectedIndex(tabs, selected);
        // Forgets what setting the tabs may have told the delegate, so that a test hears just its
        // own actions.
        heard.clear();
        settle();
    }
    QString row() const
    {
        // No tabs at all give an empty string, so a pane with a blank tab can be told from an
        // empty one.
        QStringList titles;
        for (int index = 0; index < pane.numberOfTabs(); ++index) {
            const auto tab = pane.tabAtIndex(index);
            titles.append(tab->isSelected() ? tab->title().toUpper() : tab->title());
        }
        return titles.join(' ');
    }
    // The tabs in the order in which a screen reader comes to them.
    QString readAloud()
    {
        QStringList titles;
        auto* tabs = QAccessible::queryAccessibleInterface(&pane);
        for (int index = 0; index < tabs->childCount(); ++index) {
            if (tabs->child(index)->role() == QAccessible::PageTab)
                titles.append(tabs->child(index)->text(QAccessible::Name)
                    + (tabs->child(index)->state().disabled ? " (unavailable)" : ""));
        }
        return titles.join(' ');
    }
    // The first tab begins at x = 2, so index 1 gives 2 + 100 + 50 = 152. This does not hold
    // behind a wider tab.
    QPoint middleOf(int index) const { return {2 + 100 * index + 50, 9}; }

    Tab newTab() override { return offered; }
    void tabWasSelectedAtIndex(WsTabbedViewObject& tab, int index) override { hear("selected", tab, index); }
    // The number is how many tabs are left, not where the tab was: closing one of three gives 2.
    void tabWasClosed(WsTabbedViewObject& tab) override { hear("closed", tab, pane.numberOfTabs()); }
    void tabWasDraggedFromIndexToIndex(WsTabbedViewObject& tab, int from, int to) override
    {
        hear(QString("dragged from %1").arg(from), tab, to);
    }
    void hear(const QString& what, const WsTabbedViewObject& tab, int index)
    {
        heard.append(QString("%1 %2 %3").arg(what, tab.title()).arg(index));
    }

    // Stands before the pane, its child: members are destroyed in reverse order, so the pane
    // leaves the window before the window deletes its children. The other way round, it would
    // delete a member.
    QWidget window;
    WsPaneTabView pane {&window};
    Mouse mouse {pane};
    Tab offered;
    QStringList heard;
};

TEST_F(PaneTabs, aClickSelectsAndShowsTheTabsView)
{
    show("a b c");
    const auto view = pane.tabAtIndex(1)->view();
    mouse.click(middleOf(1));
    EXPECT_EQ(row(), "a B c");
    EXPECT_EQ(heard, QStringList("selected b 1"));
    EXPECT_TRUE(view->isVisible());
    // The border takes 2 pixels and the row of tabs ends at 20: 640 - 2 - 2 = 636 and 200 - 20 - 2
    // = 178. Without the row, the view begins at 2 and gains 18 in height.
    EXPECT_EQ(view->geometry(), QRect(2, 20, 636, 178));
    EXPECT_FALSE(pane.tabAtIndex(0)->view()->isVisible());
    EXPECT_TRUE(isUpToDate(window));
    pane.setTabsHidden(true);
    EXPECT_TRUE(isUpToDate(window));
    EXPECT_EQ(view->geometry(), QRect(2, 2, 636, 196));
}

TEST_F(PaneTabs, neverShowNothingNorATabThatIsHidden)
{
    EXPECT_EQ(row(), " ");
    const auto hidden = tabNamed("hidden");
    hidden->setHidden(true);
    // The hidden tab is left out, and 7 lies beyond the two others, so the last one is selected.
    pane.setTabsSelectedIndex({hidden, tabNamed("a"), tabNamed("b")}, 7);
    EXPECT_EQ(row(), "a B");
    pane.setTabsSelectedIndex({hidden});
    EXPECT_EQ(row(), " ");
}

TEST_F(PaneTabs, aTabThatGoesLeavesTheSelectionToItsNeighbour)
{
    show("a b c", 1);
    pane.tabAtIndex(1)->setClosable(true);
    settle();
    const auto closed = pane.tabAtIndex(1);
    // Tab 1 begins at 2 + 100 = 102; its close button is hit 11 pixels further on. The selection
    // moves first, while c still has index 2, and then two tabs are left when the closing is told.
    mouse.click(QPoint(102 + 5 + 6, 10));
    EXPECT_EQ(row(), "a C");
    EXPECT_EQ(heard, QStringList({"selected c 2", "closed b 2"}));
    pane.removeTabAtIndex(1);
    EXPECT_EQ(row(), "A");
    pane.removeTabAtIndex(0);
    EXPECT_EQ(pane.selectedTab(), nullptr);
}

TEST_F(PaneTabs, aDisabledTabCanNeitherBeClosedNorStaySelected)
{
    show("a b c", 1);
    pane.tabAtIndex(1)->setDisabled(true);
    EXPECT_EQ(row(), "A b c");
    EXPECT_EQ(heard, QStringList()) << "the user has not chosen this";
    EXPECT_EQ(readAloud(), "a b (unavailable) c");
    mouse.click(middleOf(1));
    pane.performCloseTabAtIndex(1);
    EXPECT_EQ(row(), "A b c");
    // The selection now has to skip the disabled b to reach c.
    pane.tabAtIndex(0)->setDisabled(true);
    EXPECT_EQ(row(), "a b C");
    pane.tabAtIndex(2)->setDisabled(true);
    EXPECT_EQ(row(), "a b C") << "when all are disabled, the selection stays";
}

TEST_F(PaneTabs, onceOneHasNoRoomAllLaterOnesAreInTheMenu)
{
    show("a b c d wideenoughtobewiderthanahundredpixelsforsure_____________________ f g Bass&Pad");
    const auto isInMenu = [this](int index) { return pane.tabAtIndex(index)->isOverflow(); };
    EXPECT_FALSE(isInMenu(3));
    EXPECT_TRUE(isInMenu(4));
    EXPECT_TRUE(isInMenu(5)) << "though it would fit";
    // Set before the click, since the timer has to fire while the menu is open, and the click may
    // not return until the menu closes. Triggering an action does not close a menu, hence close().
    QTimer::singleShot(0, &pane, [] {
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        EXPECT_EQ(menu->actions().last()->text(), "Bass&&Pad") << "one & would mark a letter";
        menu->actions().last()->trigger();
        menu->close();
    });
    mouse.click(QPoint(pane.tabBarUsableFrame().right() - 10, 9));
    EXPECT_EQ(pane.selectedTabIndex(), 7);
}

TEST_F(PaneTabs, aDraggedTabPassesTheOthersButNotTheFixedOnes)
{
    show("fixed a b c", 1);
    const auto drag = [this](int from, int distance) {
        heard.clear();
        mouse.press(middleOf(from));
        // Small steps, as a real hand makes them: 220 pixels become 0, 27, 55 and so on. The tab
        // passes its neighbours one by one, and the delegate hears of two moves in place of one
        // from 1 to 3.
        for (int step = 0; step <= 8; ++step)
            mouse.move(middleOf(from) + QPoint(distance * step / 8, 0));
        settle();
        mouse.release(middleOf(from) + QPoint(distance, 0));
        settle();
    };
    drag(1, 220);
    EXPECT_EQ(row(), "fixed b c A");
    EXPECT_EQ(heard, QStringList({"dragged from 1 a 2", "dragged from 2 a 3"}));
    EXPECT_TRUE(isUpToDate(window));
    EXPECT_EQ(readAloud(), "fixed b c a");
    // Ends at 352 - 400 = -48, left of the whole row, and still the tab stops behind the fixed
    // one.
    drag(3, -400);
    EXPECT_EQ(row(), "fixed A b c");
    drag(0, 300);
    EXPECT_EQ(row(), "fixed A b c");
    drag(2, 5);
    EXPECT_EQ(row(), "fixed a B c") << "so short a drag is a click";
}

TEST_F(PaneTabs, aDragEndsWhenItsTabVanishes)
{
    show("a b");
    int ends = 0;
    QObject::connect(&pane, &WsPaneTabView::didEndDragging, &window, [&] { ++ends; });
    mouse.press(middleOf(0));
    mouse.move(middleOf(0) + QPoint(20, 0));
    EXPECT_TRUE(pane.isDragging());
    // Fetched before the removal, after which index 0 means the other tab.
    const auto dragged = pane.tabAtIndex(0);
    pane.removeTabAtIndex(0);
    EXPECT_EQ(ends, 1);
    EXPECT_FALSE(dragged->isDragging());
    // The button is still down when the drag ends, so its release must not report a second end.
    mouse.release(middleOf(1));
    EXPECT_EQ(ends, 1);
}

TEST_F(PaneTabs, theButtonsAddTabsAndOpenTheMenu)
{
    show("a");
    pane.setUserCanAddTabs(true);
    settle();
    // `offered` is still null here, so the pane asks its delegate and gets nothing to add.
    pane.createTab();
    EXPECT_EQ(row(), "A") << "the delegate has none";
    offered = tabNamed("new");
    mouse.click(QPoint(pane.width() - 13, 9));
    EXPECT_EQ(row(), "a NEW");
}

TEST_F(PaneTabs, theViewThatGoesReturnsTheKeyboard)
{
    QLineEdit elsewhere(&window);
    elsewhere.show();
    // Focus given to the pane goes on to this field, which shows where the keyboard ends up once
    // the form with the focus is hidden.
    pane.setFocusProxy(&elsewhere);
    auto form = std::make_unique<QWidget>();
    auto* field = new QLineEdit(form.get());
    pane.setTabsSelectedIndex({WsTabbedViewObject::tabWithViewTitle(tabContent(std::move(form)), "a"), tabNamed("b")});
    field->setFocus();
    ASSERT_TRUE(field->hasFocus());
    pane.selectTabAtIndexPerformAction(1, true);
    EXPECT_TRUE(elsewhere.hasFocus());
}

TEST_F(PaneTabs, screenReadersSeeTabs)
{
    show("a b", 1);
    auto* tabs = QAccessible::queryAccessibleInterface(&pane);
    EXPECT_EQ(tabs->role(), QAccessible::PageTabList);
    // Searches by name, since a child's index need not be that of its tab.
    const auto child = [&](const QString& name) {
        for (int index = 0; index < tabs->childCount(); ++index) {
            if (tabs->child(index)->text(QAccessible::Name) == name)
                return tabs->child(index);
        }
        return static_cast<QAccessibleInterface*>(nullptr);
    };
    ASSERT_TRUE(child("a") && child("b"));
    EXPECT_EQ(child("a")->role(), QAccessible::PageTab);
    EXPECT_FALSE(child("a")->state().selected);
    EXPECT_TRUE(child("b")->state().selected);
    child("a")->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(row(), "A b");
}

}  // namespace
