/*
 * Shows a hierarchy as lists side by side, where each list holds the children of the row selected
 * in the one before. A changed selection, a click or the left arrow leads to openSelectedRow,
 * which closes the later columns and loads the next one through createRows. The first
 * m_loadedColumns columns have been loaded; empty ones may follow to fill m_minimumColumnCount.
 * m_isLoading and m_isSelectedByProgram tell changes made by the code from those of the user,
 * since only the latter are reported through clicked.
 */
#include "frameworks/KxCore/ui/DfBrowserControl.h"

#include <QAbstractListModel>
#include <QApplication>
#include <QElapsedTimer>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QScopedValueRollback>
#include <QStyledItemDelegate>
#include <algorithm>
#include <utility>

#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/ObjectModel.h"

namespace {

// Draws an arrow in rows that open a column, and a fainter selection in columns without the keyboard focus.
class RowDelegate : public QStyledItemDelegate {
public:
    RowDelegate(QListView* view, const int& rowHeight) : QStyledItemDelegate(view), m_view(view), m_rowHeight(rowHeight)
    {
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        constexpr int arrowWidth = 14;
        auto row = option;
        if (!m_view->hasFocus())
            row.state &= ~QStyle::State_Active;
        const auto cell = objectIn<JxBrowserCell>(index.data(rowObjectRole));
        if (!cell || cell->isLeaf)
            return QStyledItemDelegate::paint(painter, row, index);
        // The text ends before the arrow, but the selection includes it.
        m_view->style()->drawPrimitive(QStyle::PE_PanelItemViewItem, &row, painter, m_view);
        row.rect.setRight(row.rect.right() - arrowWidth);
        QStyledItemDelegate::paint(painter, row, index);
        QStyleOption arrow = row;
        // Placed by the original rectangle, as that of row has already lost the width of the
        // arrow.
        arrow.rect = QRect(option.rect.right() - arrowWidth, option.rect.top(), arrowWidth, option.rect.height());
        m_view->style()->drawPrimitive(QStyle::PE_IndicatorArrowRight, &arrow, painter, m_view);
    }

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        return {QStyledItemDelegate::sizeHint(option, index).width(), m_rowHeight};
    }

private:
    QListView* const m_view;
    // Refers to the browser's own value, so a change counts at the next sizeHint. The browser has
    // to outlive the delegate.
    const int& m_rowHeight;
};

class ColumnView : public QListView {
protected:
    // Qt would tell screen readers that the list has the keys, also while it only follows a selection elsewhere.
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override
    {
        // The version of QAbstractItemView still repaints and scrolls to the current row.
        hasFocus() ? QListView::currentChanged(current, previous)
                   : QAbstractItemView::currentChanged(current, previous);
    }

    void keyboardSearch(const QString& text) override
    {
        m_lastTyped.start();
        QListView::keyboardSearch(text);
    }
    // Space is part of a name that is being typed. Otherwise it would do nothing here, but it may in the window.
    void keyPressEvent(QKeyEvent* event) override
    {
        // This is the interval after which Qt starts a new search. Within it, "New" and Space look
        // for "New "; later, Space goes on to the parent. The timer is invalid until something has
        // been typed.
        const bool isTyping = m_lastTyped.isValid() && !m_lastTyped.hasExpired(QApplication::keyboardInputInterval());
        if (event->key() == Qt::Key_Space && !isTyping)
            return event->ignore();
        QListView::keyPressEvent(event);
    }

private:
    QElapsedTimer m_lastTyped;
};

// Does not resize anything itself. It posts the distance of a drag with the list as sender, and
// the browser that owns the list changes the width.
class ColumnGrip : public QWidget {
public:
    explicit ColumnGrip(QListView* column) : m_column(column)
    {
        setFixedHeight(18);
        setCursor(Qt::SplitHCursor);
        setAccessibleName(DfBrowserControl::tr("Column width"));
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        for (const int x : {width() / 2 - 2, width() / 2 + 1})
            painter.fillRect(x, 5, 1, height() - 10, palette().color(QPalette::Mid).lighter(180));
    }
    // Global, because the grip moves along with the edge of the column and local positions would
    // shift under the mouse.
    void mousePressEvent(QMouseEvent* event) override { m_lastX = event->globalPosition().x(); }
    void mouseMoveEvent(QMouseEvent* event) override
    {
        // Only whole pixels are posted, and the fraction is kept for the next event: from 100 to
        // 102.6 it posts 2 and goes on from 102.
        const int moved = int(event->globalPosition().x() - m_lastX);
        m_lastX += moved;
        if (moved)
            NotificationCenter::defaultCenter().post(
                JxBrowserColumnScrollViewSplitterNotification, m_column, {.deltaX = moved});
    }

private:
    QListView* const m_column;
    double m_lastX = 0;
};

}  // namespace

// A column and its rows, which are always replaced together.
struct DfBrowserControl::Column {
    // Completes cells lazily: willDisplayCell is called for a row when its data or flags are first
    // asked for, so rows that nobody looks at cost nothing.
    class Model : public QAbstractListModel {
    public:
        Model(const DfBrowserControl& browser, int column) : m_browser(browser), m_column(column) {}

        void setRows(Rows rows)
        {
            beginResetModel();
            m_rows = std::move(rows);
            // New rows all count as incomplete, also when the same cells are passed again.
            m_isComplete.assign(m_rows.size(), false);
            endResetModel();
        }

        // The index must be valid and of this model. The reference holds until the next setRows.
        const std::shared_ptr<JxBrowserCell>& cell(const QModelIndex& index) const
        {
            const auto row = size_t(index.row());
            if (!m_isComplete[row]) {
                // Set before the call, so that a handler that asks the model about this row does
                // not start over.
                m_isComplete[row] = true;
                if (m_browser.willDisplayCell)
                    m_browser.willDisplayCell(*m_rows[row], index.row(), m_column);
            }
            return m_rows[row];
        }

        int rowCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : int(m_rows.size()); }

        QVariant data(const QModelIndex& index, int role) const override
        {
            switch (role) {
            case Qt::DisplayRole: return cell(index)->title;
            case Qt::DecorationRole: return cell(index)->iconImage ? QVariant(cell(index)->iconImage.icon()) : QVariant();
            case Qt::ToolTipRole: return cell(index)->toolTip;
            case rowObjectRole: return variantOf(cell(index));
            default: return {};
            }
        }

        Qt::ItemFlags flags(const QModelIndex& index) const override
        {
            return index.isValid() && cell(index)->isEnabled ? Qt::ItemIsEnabled | Qt::ItemIsSelectable : Qt::NoItemFlags;
        }

    private:
        const DfBrowserControl& m_browser;
        const int m_column;
        Rows m_rows;
        mutable std::vector<bool> m_isComplete;
    };

    Column(const DfBrowserControl& browser, int column) : model(browser, column) {}

    // Declared before widget and so destroyed after it, as the view inside uses the model to the
    // end.
    Model model;
    std::unique_ptr<QWidget> widget = std::make_unique<QWidget>();
    QListView* view = nullptr;
};

DfBrowserControl::DfBrowserControl(QWidget* parent) : QScrollArea(parent)
{
    setFocusPolicy(Qt::NoFocus);  // its columns take the keys
    auto* columns = new QWidget;
    auto* layout = new QHBoxLayout(columns);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(1);
    // The stretch stays last. Columns are inserted before it and so keep to the left.
    layout->addStretch();
    setWidget(columns);
    setWidgetResizable(true);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Grips of all browsers post this notification, so the sender is compared with the lists of
    // this one. Lists of others match none and change nothing.
    m_splitterObservation = NotificationCenter::defaultCenter().addObserver(
        JxBrowserColumnScrollViewSplitterNotification, [this](const auto& drag, const NotificationSender& sender) {
            for (int column = 0; column < int(m_columns.size()); ++column) {
                if (sender.as<QWidget>() == matrixInColumn(column))
                    setColumnWidth(column, columnWidth(column) + drag.deltaX);
            }
        });
}

// Defined here because destroying the columns needs the complete Column type.
DfBrowserControl::~DfBrowserControl() = default;

// Makes room for the column if needed, also before it is shown. The column must not be negative,
// and the reference holds until the next call that adds entries.
DfBrowserControl::ColumnSettings& DfBrowserControl::settings(int column)
{
    if (size_t(column) >= m_settings.size())
        m_settings.resize(size_t(column) + 1);
    return m_settings[size_t(column)];
}

void DfBrowserControl::setMinimumColumnCount(int count)
{
    m_minimumColumnCount = count;
}

// A negative column sets the width for those that have none of their own. Widths stop at 40: a
// column of 60 dragged by -30 ends there, not at 30.
void DfBrowserControl::setColumnWidth(int column, int width)
{
    (column < 0 ? m_columnWidth : settings(column).width) = std::max(width, 40);
    for (size_t i = 0; i < m_columns.size(); ++i)
        m_columns[i]->widget->setFixedWidth(columnWidth(int(i)));
}

int DfBrowserControl::columnWidth(int column) const
{
    // An entry may exist just for its selection mode, so its width counts only if it is above 0.
    const bool hasOwn = column >= 0 && size_t(column) < m_settings.size() && m_settings[size_t(column)].width > 0;
    return hasOwn ? m_settings[size_t(column)].width : m_columnWidth;
}

void DfBrowserControl::setSelectionMode(int column, QAbstractItemView::SelectionMode mode)
{
    // Remembered as well as applied, since a column may be closed and created again.
    settings(column).selectionMode = mode;
    if (size_t(column) < m_columns.size())
        matrixInColumn(column)->setSelectionMode(mode);
}

QWidget* DfBrowserControl::createTitleView(const QString& title)
{
    auto* label = new QLabel(title);
    label->setAlignment(Qt::AlignCenter);
    label->setAutoFillBackground(true);
    label->setBackgroundRole(QPalette::Button);
    return label;
}

QListView* DfBrowserControl::createColumnView()
{
    auto* view = new ColumnView;
    view->setFrameShape(QFrame::NoFrame);
    view->setUniformItemSizes(true);
    return view;
}

QWidget* DfBrowserControl::addColumnGrip(QListView* column)
{
    auto* grip = new ColumnGrip(column);
    column->addScrollBarWidget(grip, Qt::AlignBottom);
    return grip;
}

// Creates all missing columns up to this number, without rows, so that the numbers have no gaps.
// The returned reference survives further growth, as the vector holds pointers, but not the
// closing of the column.
DfBrowserControl::Column& DfBrowserControl::shownColumn(int number)
{
    while (size_t(number) >= m_columns.size()) {
        const int next = int(m_columns.size());
        auto& column = *m_columns.emplace_back(std::make_unique<Column>(*this, next));
        auto* layout = new QVBoxLayout(column.widget.get());
        layout->setContentsMargins(0, 0, 0, 0);
        layout->setSpacing(0);
        if (titleForColumn) {
            auto* title = createTitleView(titleForColumn(next));
            title->setFixedHeight(titleHeight());
            layout->addWidget(title);
        }
        column.view = createColumnView();
        column.view->setAccessibleName(
            titleForColumn ? titleForColumn(next) : tr("%1, Column %2").arg(accessibleName()).arg(next + 1));
        column.view->setModel(&column.model);
        column.view->setItemDelegate(new RowDelegate(column.view, m_rowHeight));
        column.view->setSelectionMode(settings(next).selectionMode);
        // Keys arrive at the view but mouse events at its viewport, so both are watched.
        column.view->installEventFilter(this);
        column.view->viewport()->installEventFilter(this);
        layout->addWidget(column.view, 1);
        // Only after setModel, which gives the view a new selection model.
        connect(column.view->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this, next] { selectionChanged(next); });

        column.widget->setFixedWidth(columnWidth(next));
        static_cast<QHBoxLayout*>(widget()->layout())->insertWidget(next, column.widget.get());
        column.widget->show();  // the layout would only do so later, and would not reserve space until then
    }
    return *m_columns[size_t(number)];
}

// Removes the columns from this one on, but keeps as many empty ones as the minimum asks for. With
// five columns and a minimum of three, closing from 1 destroys columns 3 and 4 and empties 1 and
// 2.
void DfBrowserControl::closeColumnsFrom(int column)
{
    const QScopedValueRollback guard(m_isLoading, true);
    // Lowered before any list is touched, so that code that runs meanwhile does not count the
    // closing columns as loaded.
    if (column < m_loadedColumns)
        m_loadedColumns = column;
    const size_t remaining = std::min(m_columns.size(), size_t(std::max(column, m_minimumColumnCount)));
    // Keep the focus in the browser: Qt would give it to any other widget.
    if (std::any_of(m_columns.begin() + ptrdiff_t(remaining), m_columns.end(),
            [](const auto& closing) { return closing->view->hasFocus(); }))
        m_columns[remaining - 1]->view->setFocus();
    m_columns.resize(remaining);
    for (size_t i = size_t(column); i < m_columns.size(); ++i)
        m_columns[i]->model.setRows({});
}

// Loads a column that is already loaded or the one right after; anything further would leave a
// gap. All later columns are closed, since their rows depended on the old ones.
void DfBrowserControl::reloadColumn(int number)
{
    if (number > m_loadedColumns)
        return;
    closeColumnsFrom(number);
    // The guard in closeColumnsFrom has ended by now, and new rows must not pass for a selection
    // by the user.
    const QScopedValueRollback guard(m_isLoading, true);
    // Fills up to the minimum too: loading column 0 with a minimum of three creates 0, 1 and 2.
    shownColumn(std::max(number, m_minimumColumnCount - 1));
    auto& column = shownColumn(number);
    column.model.setRows(createRows ? createRows(number) : Rows());
    m_loadedColumns = number + 1;
    showLastColumn();
}

void DfBrowserControl::showLastColumn()
{
    if (m_loadedColumns == 0)
        return;
    widget()->layout()->activate();
    QEvent hasOtherWidth(QEvent::LayoutRequest);  // the event that is already queued would be processed too late
    QCoreApplication::sendEvent(this, &hasOtherWidth);
    // Scrolls to the last loaded column, not the last one shown, which may be an empty filler.
    ensureWidgetVisible(m_columns[size_t(m_loadedColumns) - 1]->widget.get(), 0, 0);
}

// A narrower browser would otherwise hide the column opened last.
void DfBrowserControl::resizeEvent(QResizeEvent* event)
{
    QScrollArea::resizeEvent(event);
    showLastColumn();
}

void DfBrowserControl::showEvent(QShowEvent* event)
{
    QScrollArea::showEvent(event);
    showLastColumn();
}

// The next column follows any change, also one made by the program, but only the user's count as
// clicks. With a mouse button down the report waits for the release, and m_isSelectedByMouse tells
// clickedWithMouse that this press changed something.
void DfBrowserControl::selectionChanged(int column)
{
    if (m_isLoading)
        return;
    openSelectedRow(column);
    if (m_isSelectedByProgram)
        return;
    m_isSelectedByMouse = QGuiApplication::mouseButtons() != Qt::NoButton;
    if (!m_isSelectedByMouse)
        tellClick();  // for keys; mouse clicks are reported on release
}

// With no row, several rows or a leaf selected, the later columns just stay closed.
void DfBrowserControl::openSelectedRow(int column)
{
    closeColumnsFrom(column + 1);
    const auto rows = selectedRows(column);
    if (rows.size() == 1 && !rows.front()->isLeaf)
        reloadColumn(column + 1);
}

void DfBrowserControl::tellClick()
{
    // Queued, as the receiver may close this column.
    QMetaObject::invokeMethod(this, &DfBrowserControl::clicked, Qt::QueuedConnection);
}

// The last loaded column with a selection, or -1 if there is none.
int DfBrowserControl::selectedColumn() const
{
    int column = m_loadedColumns - 1;
    while (column >= 0 && selectedRows(column).empty())
        --column;
    return column;
}

DfBrowserControl::Rows DfBrowserControl::selectedRows(int column) const
{
    auto indexes = matrixInColumn(column)->selectionModel()->selectedIndexes();
    // Qt returns them in the order of selection, while callers get them from top to bottom.
    std::sort(indexes.begin(), indexes.end());
    Rows rows;
    for (const auto& index : indexes)
        rows.push_back(objectIn<JxBrowserCell>(index.data(rowObjectRole)));
    return rows;
}

// Gives -1 for several selected rows as well as for none.
int DfBrowserControl::selectedRow(int column) const
{
    const auto indexes = matrixInColumn(column)->selectionModel()->selectedIndexes();
    return indexes.size() == 1 ? indexes.first().row() : -1;
}

// Opens the next column as a click would, by way of selectionChanged, but reports no click. Rows
// and columns past the end are ignored.
void DfBrowserControl::selectRow(int row, int column)
{
    if (column >= m_loadedColumns || !matrixInColumn(column)->model()->hasIndex(row, 0))
        return;
    const QScopedValueRollback guard(m_isSelectedByProgram, true);
    auto* view = matrixInColumn(column);
    view->setCurrentIndex(view->model()->index(row, 0));
}

void DfBrowserControl::selectObjects(const QVariantList& objects, int column)
{
    if (column >= m_loadedColumns)
        return;
    auto* view = matrixInColumn(column);
    QItemSelection rows;
    for (int row = 0; row < view->model()->rowCount(); ++row) {
        const auto index = view->model()->index(row, 0);
        // Asking for the cell completes it, so this calls willDisplayCell for all rows not yet
        // looked at.
        if (objects.contains(objectIn<JxBrowserCell>(index.data(rowObjectRole))->representedObject))
            rows.select(index, index);
    }
    // Without a match the old selection stays.
    if (rows.isEmpty())
        return;
    const QScopedValueRollback guard(m_isSelectedByProgram, true);
    // Moves just the current row. The selection then changes in one step, so the next column is
    // not opened for a passing state.
    view->selectionModel()->setCurrentIndex(rows.indexes().first(), QItemSelectionModel::NoUpdate);
    view->selectionModel()->select(rows, QItemSelectionModel::ClearAndSelect);
}

void DfBrowserControl::takeFocus()
{
    // Without a selection the first column takes the keys.
    if (!m_columns.empty())
        matrixInColumn(std::max(selectedColumn(), 0))->setFocus();
}

QListView* DfBrowserControl::matrixInColumn(int column) const
{
    // at() throws std::out_of_range for a column that is not shown. An empty filler column is
    // accepted.
    return m_columns.at(size_t(column))->view;
}

void DfBrowserControl::focusColumn(int column)
{
    if (column < 0 || column >= m_loadedColumns)
        return;
    auto* view = matrixInColumn(column);
    view->setFocus();
    // Entering a column without a selection picks its first row, which selectionChanged then
    // treats like any choice by key.
    if (selectedRows(column).empty())
        view->setCurrentIndex(view->model()->index(0, 0));
}

// Returns true if the column must not receive the event. Only the left button selects rows. A click beside the rows
// only counts if it has just changed the selection.
bool DfBrowserControl::clickedWithMouse(const QMouseEvent& event, int column)
{
    const auto* view = matrixInColumn(column);
    // A drag keeps the row that was pressed. Otherwise it would select each row that it passes on its way out.
    if (event.type() == QEvent::MouseMove)
        return event.buttons() && view->selectionMode() == QAbstractItemView::SingleSelection;
    if (event.button() != Qt::LeftButton)
        return true;
    const bool isOnRow = view->indexAt(event.position().toPoint()).flags().testFlag(Qt::ItemIsEnabled);
    if (event.type() != QEvent::MouseButtonRelease) {
        // The filter runs before the list sees the press. If the list then changes its selection,
        // selectionChanged sets this again, and the release finds it.
        m_isSelectedByMouse = false;
        // With multiple selection the press goes through, so that a click beside the rows can
        // clear them.
        return !isOnRow && view->selectionMode() == QAbstractItemView::SingleSelection;  // keeps the selection
    }
    // Reads and clears the flag at once, so that one press counts for one release at most.
    if (!std::exchange(m_isSelectedByMouse, false) && !isOnRow)
        return false;
    // A click on a row selects it and closes the columns after it, even if it was already selected.
    if (selectedColumn() > column)
        openSelectedRow(column);
    tellClick();
    return false;
}

bool DfBrowserControl::eventFilter(QObject* receiver, QEvent* event)
{
    // Ignore other events, as their view may be about to be destroyed.
    const bool isKey = event->type() == QEvent::KeyPress;
    const bool isMouse = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick
        || event->type() == QEvent::MouseButtonRelease || event->type() == QEvent::MouseMove;
    if (!isKey && !isMouse)
        return QScrollArea::eventFilter(receiver, event);
    const auto column = std::ranges::find_if(m_columns, [&](const auto& shown) {
        return receiver == (isKey ? shown->view : shown->view->viewport());
    });
    if (column == m_columns.end())
        return QScrollArea::eventFilter(receiver, event);
    // The number is used from here on, as closing columns would invalidate the iterator.
    const int number = int(column - m_columns.begin());
    if (isMouse)
        return clickedWithMouse(*static_cast<QMouseEvent*>(event), number);
    switch (static_cast<QKeyEvent*>(event)->key()) {
    case Qt::Key_Left:
        // Going left from column 2 focuses column 1. If column 2 or a later one had a selection,
        // column 1's row is opened again, which reloads column 2 without a selection, and this is
        // reported as a click. In column 0 nothing happens.
        focusColumn(number - 1);
        if (number > 0 && selectedColumn() >= number) {
            openSelectedRow(number - 1);
            tellClick();
        }
        return true;
    case Qt::Key_Right: focusColumn(number + 1); return true;
    case Qt::Key_Return:
    case Qt::Key_Enter: tellClick(); return true;
    // Other keys, such as up, down and letters, go on to the list.
    default: return false;
    }
}
