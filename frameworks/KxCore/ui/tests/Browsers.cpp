/*
 * Tests DfBrowserControl, whose columns each list the rows behind the choice made in the column
 * before, and the check boxes of JxFavoriteTableCell. The fixture puts a browser with generated
 * rows on the screen and counts its clicked signals. The tests then operate it by mouse, by key or
 * by direct calls, and compare the chosen titles, the number of open columns and the number of
 * clicks.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QStandardItemModel>
#include <QTableView>
#include <utility>

#include "frameworks/KxCore/ui/DfBrowserControl.h"
#include "frameworks/KxCore/ui/JxFavoriteTableCell.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Screen.h"
#include "platform/ui/ObjectModel.h"

namespace {

// Each row of column n is named after the one chosen in column n - 1, and ends with its own digit.
struct Browsers : testing::Test {
    Browsers()
    {
        browser.setMinimumColumnCount(3);
        // Must be set before loadColumnZero() asks for rows. A column after the first needs a
        // choice in the one before it, since front() is taken unchecked. After rows 1 and 2 are
        // chosen, the third column holds 120 to 123. The last row of each column and the whole
        // third column are leaves, which open nothing.
        browser.createRows = [this](int column) {
            DfBrowserControl::Rows rows;
            const auto chosen = column > 0 ? browser.selectedRows(column - 1).front()->title : QString();
            for (int i = 0; i < 4; ++i) {
                rows.push_back(std::make_shared<JxBrowserCell>(chosen + QString::number(i)));
                rows.back()->isLeaf = column == 2 || i == 3;
            }
            return rows;
        };
        QObject::connect(&browser, &DfBrowserControl::clicked, [this] { ++clicks; });
        browser.resize(600, 120);
        browser.loadColumnZero();
        showOnScreen(browser);
    }

    void click(int row, int column, Qt::KeyboardModifiers modifiers = {})
    {
        auto* view = browser.matrixInColumn(column);
        Mouse {*view->viewport()}.click(view->visualRect(view->model()->index(row, 0)).center(), modifiers);
        // Lets the browser handle what was posted by the click before the test looks at it.
        QTest::qWait(0);
    }
    QStringList titles(int column) const
    {
        QStringList titles;
        for (const auto& row : browser.selectedRows(column))
            titles.append(row->title);
        return titles;
    }

    DfBrowserControl browser;
    int clicks = 0;
};

TEST_F(Browsers, OpenAColumnForWhatIsChosen)
{
    // Three columns are laid out, but only those filled with rows are counted.
    EXPECT_EQ(browser.columnCount(), 1);
    click(1, 0);
    click(2, 1);
    browser.setSelectionMode(2, QAbstractItemView::ExtendedSelection);
    click(0, 2);
    // Adds to the choice instead of replacing it, and counts as a click like the three before.
    click(2, 2, Qt::ControlModifier);
    EXPECT_EQ(titles(2), QStringList({"120", "122"}));
    EXPECT_EQ(browser.selectedColumn(), 2);
    EXPECT_EQ(clicks, 4);
    EXPECT_TRUE(isUpToDate(browser));

    click(3, 0);  // a leaf
    EXPECT_EQ(browser.columnCount(), 1);
    // The column's view remains after a leaf is chosen, but it has lost its rows.
    EXPECT_EQ(browser.matrixInColumn(1)->model()->rowCount(), 0);
    browser.loadColumnZero();
    EXPECT_EQ(browser.selectedColumn(), -1);
}

TEST_F(Browsers, ScrollToTheColumnThatWasOpenedLast)
{
    // Maps the column's frame into the browser's viewport, so a column that is cut off at either
    // side fails.
    const auto isWhollySeen = [&](int column) {
        const auto* view = browser.matrixInColumn(column);
        const QRect frame(view->mapTo(browser.viewport(), QPoint()), view->size());
        return browser.viewport()->rect().contains(frame);
    };
    browser.resize(250, 120);
    settle();
    EXPECT_TRUE(isWhollySeen(0)) << "though there are empty columns behind it";
    browser.selectRow(1, 0);
    browser.selectRow(2, 1);
    settle();
    EXPECT_TRUE(isWhollySeen(2));
    // Making the browser narrower must not push the last opened column out of sight.
    browser.resize(200, 120);
    settle();
    EXPECT_TRUE(isWhollySeen(2));
    browser.selectRow(3, 0);  // a leaf
    browser.loadColumnZero();
    settle();
    EXPECT_TRUE(isWhollySeen(0));
}

TEST_F(Browsers, AreUsedByKey)
{
    const auto press = [&](Qt::Key key) {
        QTest::keyClick(browser.windowHandle(), key);
        QTest::qWait(0);
    };
    // The keys go to the window, which passes them to the focused view.
    browser.matrixInColumn(0)->setFocus();
    browser.selectRow(0, 0);
    // A choice made by the program is not reported as a click, whereas each of the following keys
    // that changes the choice is.
    EXPECT_EQ(clicks, 0);
    press(Qt::Key_Down);
    press(Qt::Key_Right);
    EXPECT_EQ(titles(1), QStringList("10"));
    press(Qt::Key_Left);
    EXPECT_EQ(browser.selectedColumn(), 0) << "back at the row that opened the column";
    EXPECT_EQ(clicks, 3);
    // Moves from row 1 to row 2, so the second column is filled anew but the choice stays in the
    // first.
    press(Qt::Key_Down);
    EXPECT_EQ(browser.columnCount(), 2);
    EXPECT_EQ(browser.selectedColumn(), 0);
    EXPECT_EQ(clicks, 4);
}

TEST_F(Browsers, LeaveSpaceToTheWindowUnlessItIsPartOfAName)
{
    int spaces = 0;
    const auto press = [&](Qt::Key key) {
        // A new key event starts out accepted, so a space found unaccepted afterwards was refused
        // by the view and is left to the window.
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, QChar(key));
        QCoreApplication::sendEvent(browser.matrixInColumn(0), &event);
        spaces += key == Qt::Key_Space && !event.isAccepted();
    };
    click(1, 0);
    press(Qt::Key_Space);
    EXPECT_EQ(spaces, 1);
    const int interval = QApplication::keyboardInputInterval();
    // Typed characters are joined to a name only within this interval. A minute keeps a slow
    // machine from ending the name between the 1 and the space. The setting belongs to the whole
    // application, so it is put back afterwards.
    QApplication::setKeyboardInputInterval(60'000);
    press(Qt::Key_1);
    press(Qt::Key_Space);
    EXPECT_EQ(spaces, 1);
    QApplication::setKeyboardInputInterval(interval);
}

TEST_F(Browsers, ChooseARowAgainThatHasRowsChosenBehindIt)
{
    click(1, 0);
    click(2, 1);
    // The row is already chosen, yet the click counts and drops the choice in the second column,
    // which closes the third.
    click(1, 0);
    EXPECT_EQ(browser.selectedColumn(), 0);
    EXPECT_EQ(browser.columnCount(), 2);
    EXPECT_EQ(titles(0), QStringList("1"));
    EXPECT_EQ(clicks, 3);
}

TEST_F(Browsers, ChooseOnlyEnabledRowsWithTheLeftButton)
{
    // Leaves the leaf 3 chosen after two clicks, with empty columns behind it. Each attempt below
    // must change neither the choice nor the count.
    click(1, 0);
    click(3, 0);
    ASSERT_EQ(clicks, 2);
    const auto tryAt = [&](int column, Qt::MouseButton button, QPoint place) {
        auto* viewport = browser.matrixInColumn(column)->viewport();
        QTest::mouseClick(browser.windowHandle(), button, {}, viewport->mapTo(browser.window(), place));
        QTest::qWait(0);
        EXPECT_EQ(titles(0), QStringList("3"));
        EXPECT_EQ(clicks, 2) << "column " << column << ", button " << button;
    };
    auto* view = browser.matrixInColumn(0);
    const auto second = view->visualRect(view->model()->index(2, 0)).center();
    // Near the lower edge, below the last row.
    tryAt(0, Qt::LeftButton, {10, view->viewport()->height() - 2});
    tryAt(2, Qt::LeftButton, {10, 10});
    tryAt(0, Qt::RightButton, second);
    tryAt(0, Qt::MiddleButton, second);
    // Comes last, because the attempts with the other buttons need this row enabled to show that
    // the button alone makes the difference.
    objectIn<JxBrowserCell>(view->model()->index(2, 0).data(rowObjectRole))->isEnabled = false;
    tryAt(0, Qt::LeftButton, second);
}

TEST_F(Browsers, ChooseTheRowThatWasPressedWhereverTheMouseGoes)
{
    auto* view = browser.matrixInColumn(0);
    const auto centre = [&](int row) { return view->visualRect(view->model()->index(row, 0)).center(); };
    // The mouse is released over another row, outside the column to the right, and on the blank
    // part below the rows. In each case row 1, where it was pressed, is chosen.
    for (const auto& end : {centre(3), centre(0) + QPoint(view->width() + 20, 0), QPoint(10, view->height() - 2)}) {
        Mouse mouse {*view->viewport()};
        mouse.press(centre(1));
        mouse.move(centre(2));
        mouse.move(end);
        mouse.release(end);
        QTest::qWait(0);
        EXPECT_EQ(titles(0), QStringList("1"));
        // Resets the count for the next round, as loading the first column resets the choice.
        EXPECT_EQ(std::exchange(clicks, 0), 1);
        browser.loadColumnZero();
    }
}

TEST_F(Browsers, CompleteOnlyTheCellsThatAreNeeded)
{
    int completed = 0;
    // The rows start without a title and get it in willDisplayCell, so a title of "500" proves
    // that this cell was completed.
    browser.createRows = [](int) {
        DfBrowserControl::Rows rows;
        for (int i = 0; i < 1000; ++i)
            rows.push_back(std::make_shared<JxBrowserCell>(QString()));
        return rows;
    };
    browser.willDisplayCell = [&](JxBrowserCell& cell, int row, int) {
        ++completed;
        cell.title = QString::number(row);
        cell.isLeaf = true;
    };
    browser.loadColumnZero();
    browser.selectRow(500, 0);
    settle();
    EXPECT_EQ(titles(0), QStringList("500"));
    EXPECT_EQ(browser.selectedRow(0), 500);
    // Far above the number of rows that fit into the view, but far below the 1000 that exist.
    EXPECT_LT(completed, 100);
}

TEST_F(Browsers, MoveTheEdgeOfAColumn)
{
    auto* view = browser.matrixInColumn(1);
    const int width = view->width();
    // The sender is the view whose edge is moved, and a negative distance makes it narrower.
    NotificationCenter::defaultCenter().post(JxBrowserColumnScrollViewSplitterNotification, view, {.deltaX = -30});
    QTest::qWait(0);
    EXPECT_EQ(view->width(), width - 30);
}

TEST(FavoriteBoxes, AreSwitchedWithoutSelectingTheirRow)
{
    QStandardItemModel model(3, 2);
    QTableView table;
    table.setModel(&model);
    // The view does not take ownership of a delegate, so the table is also made its parent.
    table.setItemDelegateForColumn(1, new JxFavoriteTableCell(kImage_None, &table));
    table.selectRow(0);
    showOnScreen(table);
    Mouse mouse {*table.viewport()};
    const auto box = table.visualRect(model.index(2, 1)).center();
    const auto isOn = [&] { return model.index(2, 1).data(Qt::CheckStateRole).toInt() == Qt::Checked; };
    mouse.click(box);
    EXPECT_TRUE(isOn());
    // Pressed on one box and released on the box of the row above: this must not switch it.
    mouse.press(box);
    mouse.release(table.visualRect(model.index(1, 1)).center());
    EXPECT_TRUE(isOn());
    mouse.click(box);
    EXPECT_FALSE(isOn());
    // Still the row selected at the start, despite the clicks in row 2. A click beside the box, in
    // the first column, does move there.
    EXPECT_EQ(table.currentIndex().row(), 0);
    mouse.click(table.visualRect(model.index(2, 0)).center());
    EXPECT_EQ(table.currentIndex().row(), 2);
}

}  // namespace
