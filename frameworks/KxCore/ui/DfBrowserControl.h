// A browser of columns: what is chosen in one decides about the rows of the next. Main thread only.
//
//     m_browser->createRows = [this](int column) { return column == 0 ? categories() : keywordsIn(chosenCategory()); };
//     m_browser->loadColumnZero();
//     connect(m_browser, &DfBrowserControl::clicked, this, &LoopBrowser::search);
#pragma once

#include <QListView>
#include <QScrollArea>
#include <functional>
#include <memory>
#include <vector>

#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Object.h"
#include "platform/ui/Picture.h"

// Posted by a column's view, as the sender, when its edge was dragged.
struct JxSplitterDrag {
    int deltaX = 0;  // how much wider the column becomes
};
inline constexpr NotificationName<JxSplitterDrag> JxBrowserColumnScrollViewSplitterNotification {
    "JxBrowserColumnScrollViewSplitterNotification"};

// A row. One that is no leaf opens the next column.
struct JxBrowserCell : Object {
    explicit JxBrowserCell(const QString& text, const Picture& icon = {}) : title(text), iconImage(icon) {}

    QString title;
    Picture iconImage;
    QString toolTip;
    QVariant representedObject;
    bool isLeaf = false;
    bool isEnabled = true;
};

class DfBrowserControl : public QScrollArea {
    Q_OBJECT
public:
    using Rows = std::vector<std::shared_ptr<JxBrowserCell>>;

    explicit DfBrowserControl(QWidget* parent = nullptr);
    ~DfBrowserControl() override;

    // The rows of a column, asked whenever it is loaded. What is selected in the columns before it can be asked for.
    std::function<Rows(int column)> createRows;
    // Completes a row's cell just before anything of it is first needed. In a long column most rows never are.
    std::function<void(JxBrowserCell& cell, int row, int column)> willDisplayCell;
    // What stands above a column. Without this, columns have no titles.
    std::function<QString(int column)> titleForColumn;
    // At least so many columns are shown; those without rows are empty. 1 by default.
    void setMinimumColumnCount(int count);
    // Column -1 stands for all that have no width of their own.
    void setColumnWidth(int column, int width);
    int columnWidth(int column) const;
    void setRowHeight(int height) { m_rowHeight = height; }
    void setSelectionMode(int column, QAbstractItemView::SelectionMode mode);

    // Clears the selection and fills the first column anew.
    void loadColumnZero() { reloadColumn(0); }
    // Fills a column that is shown anew, and closes those after it.
    void reloadColumn(int column);

    // The number of columns that are loaded.
    int columnCount() const { return m_loadedColumns; }
    // The last column in which something is selected, or -1.
    int selectedColumn() const;
    Rows selectedRows(int column) const;
    // The row's number, or -1 when none or several are selected.
    int selectedRow(int column) const;
    // Does nothing for a row that is not there.
    void selectRow(int row, int column);
    // Gives the keyboard to the column in which something is selected last.
    void takeFocus();
    // The view of a column that is shown.
    QListView* matrixInColumn(int column) const;

signals:
    // The user has chosen rows, perhaps the same ones again: by key, or with the left mouse button. The columns after
    // theirs are loaded already.
    void clicked();

protected:
    // What a column consists of. A subclass can give it another look.
    virtual QWidget* createTitleView(const QString& title);
    virtual QListView* createColumnView();
    virtual int titleHeight() const { return 17; }
    // For createColumnView(): a small grip below the column's scroll bar, by which the user drags the column's edge.
    static QWidget* addColumnGrip(QListView* column);

    bool eventFilter(QObject* receiver, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    // Scrolls to the last column that is loaded.
    void showLastColumn();

private:
    struct Column;
    struct ColumnSettings {
        int width = 0;  // 0: the common one
        QAbstractItemView::SelectionMode selectionMode = QAbstractItemView::SingleSelection;
    };
    ColumnSettings& settings(int column);
    Column& shownColumn(int column);
    void closeColumnsFrom(int column);
    void selectionChanged(int column);
    void openSelectedRow(int column);
    bool clickedWithMouse(const QMouseEvent& event, int column);
    void focusColumn(int column);
    void tellClick();

    std::vector<std::unique_ptr<Column>> m_columns;  // those that are shown
    std::vector<ColumnSettings> m_settings;
    int m_loadedColumns = 0;
    int m_minimumColumnCount = 1;
    int m_columnWidth = 180;
    int m_rowHeight = 18;
    bool m_isLoading = false;  // the selection changes, but chooses nothing
    bool m_isSelectedByProgram = false;
    bool m_isSelectedByMouse = false;  // and the button is still down
    Observation m_splitterObservation;
};
