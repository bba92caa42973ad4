// A column browser: the selection in one column determines the rows of the next. Main thread only.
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
#include "platform/model/application/Picture.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Object.h"

// Posted when a column's edge was dragged. The sender is the column's view.
struct JxSplitterDrag {
    int deltaX = 0;  // change of the column's width
};
inline constexpr NotificationName<JxSplitterDrag> JxBrowserColumnScrollViewSplitterNotification {
    "JxBrowserColumnScrollViewSplitterNotification"};

// A row. Selecting a row that is not a leaf opens the next column.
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

    // Returns the rows of a column; called whenever it is loaded. Can query the selection of the columns before it.
    std::function<Rows(int column)> createRows;
    // Completes a row's cell just before it is first displayed, so that long columns load quickly.
    std::function<void(JxBrowserCell& cell, int row, int column)> willDisplayCell;
    // Returns the title of a column. Optional.
    std::function<QString(int column)> titleForColumn;
    // The minimum number of visible columns; unused ones are empty. Default: 1.
    void setMinimumColumnCount(int count);
    // Column -1: the default width for all others.
    void setColumnWidth(int column, int width);
    int columnWidth(int column) const;
    void setRowHeight(int height) { m_rowHeight = height; }
    void setSelectionMode(int column, QAbstractItemView::SelectionMode mode);

    // Clears the selection and reloads the first column.
    void loadColumnZero() { reloadColumn(0); }
    // Reloads a visible column, and closes those after it.
    void reloadColumn(int column);

    // The number of columns that are loaded.
    int columnCount() const { return m_loadedColumns; }
    // The last column in which something is selected, or -1.
    int selectedColumn() const;
    Rows selectedRows(int column) const;
    // The index of the selected row; -1 if none or several are selected.
    int selectedRow(int column) const;
    // Does nothing if the row does not exist.
    void selectRow(int row, int column);
    // Selects the rows with these represented objects, as far as they exist.
    void selectObjects(const QVariantList& objects, int column);
    // Gives the focus to the last column with a selection.
    void takeFocus();
    // The view of a visible column.
    QListView* matrixInColumn(int column) const;

signals:
    // Emitted when the user selects rows (possibly the same ones again) by key or left click. The next column has
    // already been loaded.
    void clicked();

protected:
    // Create the widgets of a column. Override them to change the appearance.
    virtual QWidget* createTitleView(const QString& title);
    virtual QListView* createColumnView();
    virtual int titleHeight() const { return 17; }
    // For createColumnView(): adds a small grip below the column's scroll bar for resizing the column.
    static QWidget* addColumnGrip(QListView* column);

    bool eventFilter(QObject* receiver, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    // Scrolls to the last loaded column.
    void showLastColumn();

private:
    struct Column;
    struct ColumnSettings {
        int width = 0;  // 0: default width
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

    std::vector<std::unique_ptr<Column>> m_columns;  // visible columns
    std::vector<ColumnSettings> m_settings;
    int m_loadedColumns = 0;
    int m_minimumColumnCount = 1;
    int m_columnWidth = 180;
    int m_rowHeight = 18;
    bool m_isLoading = false;  // true while selection changes are not user actions
    bool m_isSelectedByProgram = false;
    bool m_isSelectedByMouse = false;  // true while the mouse button is still pressed
    Observation m_splitterObservation;
};
