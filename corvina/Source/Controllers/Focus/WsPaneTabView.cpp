/*
 * Keeps an ordered row of tabs, lays out and paints the row, and puts the view of the selected tab
 * below it. Changes of the list or the selection go through redisplay(), after which layoutCells()
 * computes positions, overflow and the drag overlay from m_tabs. A tab's view is a child of the
 * pane only while it is shown: showView() takes it in, takeViewOff() releases it. Focus leaves a
 * view before the view is removed, and that can run code which replaces the tabs, so methods copy
 * the shared pointer of a tab before they change anything.
 */
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"

#include <QMenu>
#include <QPainter>
#include <algorithm>

#include "corvina/Source/Controllers/Focus/WsPaneTabViewTabView.h"
#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "frameworks/Tessel/SegmentedControl.h"
#include "frameworks/Tessel/theme.h"
#include "platform/base/Log.h"

namespace {

constexpr int rowHeight = WsTabbedViewObject::tabHeight + 2;
constexpr int side = 2;
// layoutCells() keeps this width free at the end of the row even when no tab overflows.
constexpr int overflowWidth = 20;
constexpr int buttonWidth = 20;
constexpr double radius = 5;

}  // namespace

// The button for the menu of tabs that do not fit.
class WsPTVOverflowButton : public Cell {
public:
    explicit WsPTVOverflowButton(WsPaneTabView& pane) : m_pane(pane)
    {
        accessibleName = WsPaneTabView::tr("More Tabs");
    }

    bool isClickable() const override { return true; }
    void click(Click) override
    {
        QMenu menu(&m_pane);
        for (int index = 0; index < m_pane.numberOfTabs(); ++index) {
            const auto tab = m_pane.tabAtIndex(index);
            // The action holds its own shared pointer, so the tab stays alive while the menu is
            // open.
            if (tab->isOverflow())
                addMenuItem(menu, tab->title(), 0, [tab](QAction*) { tab->select(); })->setEnabled(!tab->disabled());
        }
        menu.exec(m_pane.mapToGlobal(frame().bottomLeft().toPoint()));
    }

protected:
    void draw(QPainter& painter) override
    {
        const auto picture = Picture::named(isPressed() ? "ClipIndicatorPressed" : "ClipIndicator");
        QRectF place(QPointF(), picture.size());
        place.moveCenter(frame().center() + QPointF(0, 2));
        picture.draw(painter, place);
    }
    // The menu opens while the button is held.
    bool startTracking(QPointF, Click kind) override
    {
        click(kind);
        return false;
    }

private:
    WsPaneTabView& m_pane;
};

// Draws the dragged tab above all others.
class WsPaneTabView::DraggedTab : public Cell {
public:
    WsPaneTabViewTabView* tab = nullptr;

protected:
    void draw(QPainter& painter) override
    {
        if (!tab)
            return;
        painter.setOpacity(0.75);
        tab->drawTab(painter);
    }
};

WsPaneTabView::WsPaneTabView(QWidget* parent)
    : CellView(parent),
      m_buttonsControl(new SegmentedControl(this)),
      m_overflowButton(add(std::make_shared<WsPTVOverflowButton>(*this))),
      m_draggedTab(addOverlay(std::make_shared<DraggedTab>()))
{
    setAccessibleDescription(tr("Tab View"));
    m_buttonsControl->setFocusPolicy(Qt::NoFocus);
    m_buttonsControl->hide();
    // The empty list gives the new pane its blank tab. This needs m_buttonsControl, which
    // showView() raises.
    setTabsSelectedIndex({});
}

WsPaneTabView::~WsPaneTabView()
{
    // Taking the tabs out changes the focus, so the delegate is dropped first and hears nothing of
    // the teardown. Removing the tabs also unparents the shown view. As a child it would be
    // deleted by QWidget's destructor, although shared pointers own it.
    m_delegate = nullptr;
    removeAllTabs();
}

// Finds the shared pointer for a plain reference by address. Null if the tab is not in this row.
WsPaneTabView::Tab WsPaneTabView::tabOf(const WsTabbedViewObject& tab) const
{
    const auto found = std::ranges::find(m_tabs, &tab, &Tab::get);
    return found == m_tabs.end() ? nullptr : *found;
}

void WsPaneTabView::redisplay()
{
    setNeedsLayout();
    update();
}

// ---- Tabs ----

void WsPaneTabView::setTabsSelectedIndex(const QList<Tab>& tabs, int selectedIndex)
{
    QList<Tab> shown;
    // The selected index counts the tabs that remain here, not those passed in. With {A, hidden B,
    // C}, index 1 selects C.
    std::ranges::copy_if(tabs, std::back_inserter(shown), [](const Tab& tab) { return !tab->hidden(); });
    if (shown.isEmpty()) {
        // Made once and reused, so that a second call with an empty list compares equal below and
        // changes nothing.
        if (!m_blankTab)
            m_blankTab = WsTabbedViewObject::tabWithViewTitle(tabContent(std::make_unique<QWidget>()), " ");
        shown = {m_blankTab};
    }
    if (shown != m_tabs) {
        removeAllTabs();
        for (const auto& tab : shown) {
            m_tabs.append(tab);
            add(tab->m_tabView);
            add(tab->m_tabView->deleteButton());
        }
        redisplay();
    }
    // Also runs when the list is unchanged, as the index may differ. After a replacement no tab is
    // selected, so the delegate is notified even if the same tab is selected again.
    selectTabAtIndexPerformAction(selectedIndex, true);
}

void WsPaneTabView::insertTabAtIndex(const Tab& tab, int index)
{
    if (!satisfied(tab != nullptr, "Attempting to add nil tab"))
        return;
    m_tabs.insert(std::clamp(index, 0, numberOfTabs()), tab);
    add(tab->m_tabView);
    add(tab->m_tabView->deleteButton());
    // Only a tab that enters an empty row is selected. Otherwise the selection stays as it is.
    if (numberOfTabs() == 1)
        selectTabPerformAction(tab, true);
    redisplay();
}

// Removes the tab from the row. The caller has to select another one.
void WsPaneTabView::dropTab(const Tab& tab)
{
    remove(tab->m_tabView->deleteButton());
    remove(tab->m_tabView);
    // The tab object can outlive its place in this row, so it must not go on claiming to be
    // selected.
    tab->m_isSelected = false;
    m_tabs.removeOne(tab);
    redisplay();
}

void WsPaneTabView::removeTab(const Tab& tab)
{
    const Tab removed = tab;  // `tab` may refer to the element of the list
    const int index = int(m_tabs.indexOf(removed));
    if (index < 0)
        return;
    // The next tab takes over, or the previous one if the last is removed: of three tabs, removing
    // 0 selects 1, and removing 2 also selects 1. The delegate is notified while the removed tab
    // is still in the row, so in the first case it gets index 1, which becomes 0 after dropTab().
    if (removed == m_selectedTab && numberOfTabs() > 1)
        selectTabAtIndexPerformAction(index + 1 < numberOfTabs() ? index + 1 : index - 1, true);
    // Still selected, for example because it was the only tab. The pane then shows no view.
    if (removed == m_selectedTab) {
        m_selectedTab = nullptr;
        takeViewOff();
    }
    dropTab(removed);
}

void WsPaneTabView::removeAllTabs()
{
    m_selectedTab = nullptr;
    takeViewOff();
    // dropTab() takes a reference and erases the element, so it gets a copy rather than the
    // element itself.
    while (!m_tabs.isEmpty())
        dropTab(Tab(m_tabs.first()));
}

void WsPaneTabView::performCloseTabAtIndex(int index)
{
    if (const auto tab = tabAtIndex(index))
        closeTab(tab);
}

void WsPaneTabView::closeTab(const Tab& tab)
{
    // Keeps the tab alive for the delegate, which is told only after the tab has left the row.
    const Tab closed = tab;
    if (closed->disabled())
        return;
    removeTab(closed);
    if (m_delegate)
        m_delegate->tabWasClosed(*closed);
}

void WsPaneTabView::createTab()
{
    const auto tab = m_delegate ? m_delegate->newTab() : nullptr;
    if (!tab)
        return;
    addTab(tab);
    // insertTabAtIndex() selects a tab only in an empty row. If it already did, this call returns
    // early and the delegate is not notified twice.
    selectTabPerformAction(tab, true);
}

// ---- Selection ----

void WsPaneTabView::selectTabAtIndexPerformAction(int index, bool performsAction)
{
    // Negative indexes select the last tab too: with three tabs, both -1 and 7 select index 2.
    if (!m_tabs.isEmpty())
        selectTabPerformAction(
            m_tabs[index >= 0 && index < numberOfTabs() ? index : numberOfTabs() - 1], performsAction);
}

void WsPaneTabView::selectTabPerformAction(const Tab& wanted, bool performsAction)
{
    // `wanted` may refer to an element of m_tabs, which can be replaced during the focus change
    // below.
    Tab tab = wanted;
    if (!m_tabs.contains(tab))
        return;
    if (tab->disabled()) {
        // An enabled selected tab is kept. Otherwise the first enabled tab stands in, and if there
        // is none, the disabled tab itself is selected. With A enabled and B disabled, asking for
        // B while nothing is selected shows A.
        if (m_selectedTab && m_selectedTab != tab && !m_selectedTab->disabled())
            return;
        const auto enabled = std::ranges::find_if_not(m_tabs, &WsTabbedViewObject::disabled);
        if (enabled != m_tabs.end()) {
            tab = *enabled;
            performsAction = false;  // only stands in for the wanted one
        }
    }
    // Do this before changing anything, as the pane that gets the focus may cause all tabs to be replaced.
    if (tab->view() != m_documentView)
        giveKeyboardBack();
    // Checked after the focus change, which may have selected this tab already or taken it out of
    // the row.
    if (tab == m_selectedTab || !m_tabs.contains(tab))
        return;
    if (m_selectedTab)
        m_selectedTab->m_isSelected = false;
    m_selectedTab = tab;
    tab->m_isSelected = true;
    showView(tab);
    redisplay();
    // Comes last, so that a delegate that queries the pane finds the new tab selected and its view
    // in place.
    if (performsAction && m_delegate)
        m_delegate->tabWasSelectedAtIndex(*tab, selectedTabIndex());
}

void WsPaneTabView::showView(const Tab& tab)
{
    const auto view = tab->view();
    // Two tabs may share one view. It then stays in place and keeps the focus.
    if (view != m_documentView)
        takeViewOff();
    m_documentView = view;
    if (!view)
        return;
    // setParent() hides a widget, so it is called only when needed, and show() must follow it.
    if (view->parentWidget() != this)
        view->setParent(this);
    view->setGeometry(contentFrameForTab(*tab));
    view->show();
    // A newly added child lies above its siblings. With the row hidden, the view reaches up to
    // where the buttons are and would cover them.
    m_buttonsControl->raise();
}

void WsPaneTabView::giveKeyboardBack()
{
    // Hiding a widget that has the focus makes Qt pass it on to some other widget, so the pane
    // claims it first. A view that has since moved to another parent is left alone.
    if (m_documentView && m_documentView->parentWidget() == this
        && m_documentView->isAncestorOf(window()->focusWidget()))
        setFocus();
}

void WsPaneTabView::takeViewOff()
{
    // Must precede the exchange, because it looks at m_documentView.
    giveKeyboardBack();
    const auto view = std::exchange(m_documentView, nullptr);
    if (!view || view->parentWidget() != this)
        return;
    view->hide();
    // Without a parent, the view belongs to its shared pointers alone.
    view->setParent(nullptr);
}

// ---- Appearance ----

void WsPaneTabView::setStyle(Style style)
{
    m_style = style;
    update();
}

void WsPaneTabView::setTabsHidden(bool tabsHidden)
{
    if (std::exchange(m_tabsHidden, tabsHidden) != tabsHidden)
        redisplay();
}

void WsPaneTabView::setUserCanAddTabs(bool canAdd)
{
    m_userCanAddTabs = canAdd;
    updateButtons();
}

void WsPaneTabView::setGearMenu(QMenu* menu)
{
    m_gearMenu = menu;
    updateButtons();
}

void WsPaneTabView::updateButtons()
{
    // Segment 0 is the add button or, if users cannot add tabs, the gear menu. As its role can
    // change, the segments are set up anew.
    m_buttonsControl->setSegmentCount(0);
    m_buttonsControl->setSegmentCount(int(m_userCanAddTabs) + int(bool(m_gearMenu)));
    if (m_userCanAddTabs) {
        auto& add = m_buttonsControl->segment(0);
        add.setImage(Picture::named("plus"));
        add.toolTip = tr("Add a tab");
        add.action = [this](Click) { createTab(); };
    }
    if (m_gearMenu) {
        auto& actions = m_buttonsControl->segment(int(m_userCanAddTabs));
        actions.setImage(Picture::named("action"));
        actions.toolTip = tr("Actions");
        actions.setMenu(m_gearMenu);
    }
    m_buttonsControl->setUniformWidth(buttonWidth);
    m_buttonsControl->setVisible(m_buttonsControl->segmentCount() > 0);
    redisplay();
}

// The part of the row that tabs may use. In a pane 300 wide with two buttons it starts at 2 and is
// 300 - 4 - 43 = 253 wide; without buttons it is 296 wide.
QRect WsPaneTabView::tabBarUsableFrame() const
{
    const int buttons = buttonWidth * m_buttonsControl->segmentCount();
    return {side, 0, width() - 2 * side - (buttons ? buttons + 3 : 0), rowHeight};
}

QRect WsPaneTabView::contentFrameForTab(const WsTabbedViewObject& tab) const
{
    const int padding = tab.padding();
    // While the row is visible, the view starts directly below it and the padding applies to the
    // other three sides only.
    return rect().adjusted(padding, m_tabsHidden ? padding : rowHeight, -padding, -padding);
}

// Where the tab lies when it is not dragged: the widths of all tabs before it that are not hidden,
// overflowing ones included. The index must be from 0 to numberOfTabs().
double WsPaneTabView::restingPlaceOfTabAtIndex(int index) const
{
    double x = side;
    for (const auto& tab : m_tabs.first(index)) {
        if (!tab->hidden())
            x += tab->width();
    }
    return x;
}

void WsPaneTabView::layoutCells()
{
    const auto bar = tabBarUsableFrame();
    const int buttons = buttonWidth * m_buttonsControl->segmentCount();
    m_buttonsControl->setGeometry(width() - buttons - 3, 1, buttons, WsTabbedViewObject::tabHeight);
    bool overflows = false;
    m_draggedTab->setFrame({});
    for (int index = 0; index < numberOfTabs(); ++index) {
        const auto& tab = m_tabs[index];
        const double x = restingPlaceOfTabAtIndex(index);
        const bool hasRoom = !m_tabsHidden && !tab->hidden();
        // Once a tab does not fit, all later ones overflow too, even narrower ones, so the menu
        // continues the order of the row. In a pane 300 wide without buttons the limit is 298 - 20
        // = 278: of three tabs 100 wide, the second ends at 202 and fits, the third ends at 302
        // and goes to the menu. QRect::right() is one less than the actual edge, hence the + 1.
        overflows |= hasRoom && x + tab->width() > bar.right() + 1 - overflowWidth;
        tab->m_isOverflow = hasRoom && overflows;
        auto& cell = *tab->m_tabView;
        // Only the dragged tab follows the mouse. The others stay at their resting places, which
        // leaves a gap where it would land.
        cell.setFrame({tab->isDragging() ? m_dragOrigin : x, 0, double(tab->width()), rowHeight});
        cell.setHidden(!hasRoom || overflows);
        // tabAtIndex() gives null past the last tab, which would equal a null selection without
        // the first check.
        cell.setIsBeforeSelected(m_selectedTab && tabAtIndex(index + 1) == m_selectedTab);
        const QSizeF box = Picture::named("TabClose").size();
        auto& close = *cell.deleteButton();
        close.setFrame({cell.frame().topLeft() + QPointF(5, (rowHeight - box.height()) / 2), box});
        close.setHidden(cell.isHidden() || !tab->closable());
        if (tab->isDragging()) {
            m_draggedTab->tab = &cell;
            m_draggedTab->setFrame(cell.frame());
        }
    }
    // The frame is still empty if the loop met no dragged tab. The overlay then lets go of the
    // cell and draws nothing.
    if (m_draggedTab->frame().isEmpty())
        m_draggedTab->tab = nullptr;
    m_overflowButton->setHidden(!overflows);
    m_overflowButton->setFrame(
        QRectF(bar.right() + 1 - overflowWidth, 0, overflowWidth, WsTabbedViewObject::tabHeight));
    if (m_documentView && m_selectedTab && m_documentView->parentWidget() == this)
        m_documentView->setGeometry(contentFrameForTab(*m_selectedTab));
}

void WsPaneTabView::drawBackground(QPainter& painter)
{
    if (m_style == Style::Plain)
        return;
    const auto content = QRectF(rect()).adjusted(0, m_tabsHidden ? 0 : rowHeight, 0, 0);
    if (!m_tabsHidden) {
        painter.fillRect(QRectF(0, 0, width(), rowHeight), theme::color("tabStripColor"));
        painter.fillRect(QRectF(0, 0, width(), 1), theme::color("tabLineColor"));
    }
    if (m_style == Style::Raised) {
        const auto& highlight = theme::color("tabHighlightColor");
        drawGradientWithStartColor(
            painter, roundedRectPath(content, radius), highlight, theme::color("tabLineColor"), 90);
        // Covers all but a rim one pixel wide, so the gradient remains as an outline.
        painter.fillPath(roundedRectPath(content.adjusted(1, 1, -1, -1), radius), palette().window());
    } else {
        painter.fillRect(content, palette().window());
    }
    if (!m_tabsHidden)
        painter.fillRect(QRectF(0, content.top() - 1, width(), 1), theme::color("tabSelectedColor"));
}

// ---- Dragging ----

bool WsPaneTabView::isDragging() const { return std::ranges::any_of(m_tabs, &WsTabbedViewObject::isDragging); }

void WsPaneTabView::interruptDragging()
{
    QEvent leave(QEvent::Leave);  // interrupts any press
    // The event would interrupt an ordinary press as well, so it is sent only during a drag.
    if (isDragging())
        QCoreApplication::sendEvent(this, &leave);
}

// The index at which the dragged tab would be inserted, not counting the tab itself; `from` for its own place.
int WsPaneTabView::targetOfDrag(int from, double x, double width) const
{
    // The leading edge decides: the left one when moving left, otherwise the right one. Take three
    // tabs 100 wide at 2, 102 and 202, and drag the first. At x = 40 its right edge is at 140,
    // before the middle of the second tab at 152, so it keeps its place. At x = 60 the edge is at
    // 160, which gives target 2, less one for the tab itself: index 1.
    const double probe = x < restingPlaceOfTabAtIndex(from) ? x : x + width;
    for (int index = 0; index < numberOfTabs(); ++index) {
        const auto& tab = m_tabs[index];
        const double left = restingPlaceOfTabAtIndex(index);
        if (index == from || tab->hidden() || tab->isOverflow() || probe < left || probe >= left + tab->width())
            continue;
        const int target = probe < left + tab->width() / 2.0 ? index : index + 1;
        // A tab that is not draggable keeps its place, so nothing is inserted in front of it.
        if (target < numberOfTabs() && !m_tabs[target]->draggable())
            return from;
        return target > from ? target - 1 : target;
    }
    return from;
}

void WsPaneTabView::dragTabToOrigin(WsTabbedViewObject& tab, double x)
{
    const Tab dragged = tabOf(tab);
    const int from = int(m_tabs.indexOf(dragged));
    const auto firstDraggable = std::ranges::find_if(m_tabs, &WsTabbedViewObject::draggable);
    // The number of tabs at the start of the row that cannot be dragged.
    const int fixed = int(firstDraggable - m_tabs.begin());
    int last = numberOfTabs() - 1;
    while (last > 0 && m_tabs[last]->isOverflow())
        --last;
    // Limits the tab to the places between the first draggable tab and the last one that does not
    // overflow. With three tabs 100 wide, the first of them fixed, x stays between 102 and 202.
    x = std::max(std::min(x, restingPlaceOfTabAtIndex(last)), fixed ? restingPlaceOfTabAtIndex(fixed) : 0);
    const int to = targetOfDrag(from, x, tab.width());
    // Only the drawn position is kept inside the bar. The inner maximum is for a tab wider than
    // the bar, as std::clamp needs an upper bound that is not below the lower one.
    m_dragOrigin = std::clamp<double>(x, 0, std::max(0, tabBarUsableFrame().right() + 1 - tab.width()));
    redisplay();
    if (to == from)
        return;
    m_tabs.move(from, to);
    // Sent at each change of place while the drag goes on, so one drag can cause several calls.
    // didEndDragging() marks the end.
    if (m_delegate)
        m_delegate->tabWasDraggedFromIndexToIndex(tab, from, to);
}

void WsPaneTabView::endDragging()
{
    // Once the tab no longer reports that it is dragged, the new layout moves it from m_dragOrigin
    // to its resting place.
    redisplay();
    emit didEndDragging();
}
