#include "frameworks/KxCore/ui/DfBrowserControl.h"

#include <QGuiApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QScopedValueRollback>
#include <QStyledItemDelegate>
#include <algorithm>

#include "platform/model/NotificationCenter.h"
#include "platform/ui/ObjectModel.h"

namespace {

// Draws the arrow of rows that open a column, and the selection of a column without the keyboard in a fainter colour.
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
        // The text ends before the arrow, the selection does not.
        m_view->style()->drawPrimitive(QStyle::PE_PanelItemViewItem, &row, painter, m_view);
        row.rect.setRight(row.rect.right() - arrowWidth);
        QStyledItemDelegate::paint(painter, row, index);
        QStyleOption arrow = row;
        arrow.rect = QRect(option.rect.right() - arrowWidth, option.rect.top(), arrowWidth, option.rect.height());
        m_view->style()->drawPrimitive(QStyle::PE_IndicatorArrowRight, &arrow, painter, m_view);
    }

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        return {QStyledItemDelegate::sizeHint(option, index).width(), m_rowHeight};
    }

private:
    QListView* const m_view;
    const int& m_rowHeight;
};

}  // namespace

struct DfBrowserControl::Column {
    Column()
    {
        model.children = [this](const QVariant&) { return listOf(rows); };
        model.dataFor = [](const QVariant& row, int, int role) -> QVariant {
            const auto cell = objectIn<JxBrowserCell>(row);
            switch (role) {
            case Qt::DisplayRole: return cell->title;
            case Qt::DecorationRole: return cell->iconImage ? QVariant(cell->iconImage.icon()) : QVariant();
            case Qt::ToolTipRole: return cell->toolTip;
            default: return {};
            }
        };
        model.flagsFor = [](const QVariant& row, int) {
            return objectIn<JxBrowserCell>(row)->isEnabled ? Qt::ItemIsEnabled | Qt::ItemIsSelectable : Qt::NoItemFlags;
        };
    }

    ObjectModel model;
    Rows rows;
    std::unique_ptr<QWidget> widget = std::make_unique<QWidget>();
    QListView* view = nullptr;
};

DfBrowserControl::DfBrowserControl(QWidget* parent) : QScrollArea(parent)
{
    auto* columns = new QWidget;
    auto* layout = new QHBoxLayout(columns);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(1);
    layout->addStretch();
    setWidget(columns);
    setWidgetResizable(true);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_splitterObservation = NotificationCenter::defaultCenter().addObserver(
        JxBrowserColumnScrollViewSplitterNotification, [this](const auto& drag, const NotificationSender& sender) {
            for (int column = 0; column < int(m_columns.size()); ++column) {
                if (sender.as<QWidget>() == matrixInColumn(column))
                    setColumnWidth(column, settings(column).width + drag.deltaX);
            }
        });
}

DfBrowserControl::~DfBrowserControl() = default;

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

void DfBrowserControl::setColumnWidth(int column, int width)
{
    settings(column).width = std::max(width, 40);
    if (size_t(column) < m_columns.size())
        m_columns[size_t(column)]->widget->setFixedWidth(settings(column).width);
}

void DfBrowserControl::setSelectionMode(int column, QAbstractItemView::SelectionMode mode)
{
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
    auto* view = new QListView;
    view->setFrameShape(QFrame::NoFrame);
    view->setUniformItemSizes(true);
    return view;
}

DfBrowserControl::Column& DfBrowserControl::shownColumn(int number)
{
    while (size_t(number) >= m_columns.size()) {
        const int next = int(m_columns.size());
        auto& column = *m_columns.emplace_back(std::make_unique<Column>());
        auto* layout = new QVBoxLayout(column.widget.get());
        layout->setContentsMargins(0, 0, 0, 0);
        layout->setSpacing(0);
        if (titleForColumn) {
            auto* title = createTitleView(titleForColumn(next));
            title->setFixedHeight(titleHeight());
            layout->addWidget(title);
        }
        column.view = createColumnView();
        column.view->setModel(&column.model);
        column.view->setItemDelegate(new RowDelegate(column.view, m_rowHeight));
        column.view->setSelectionMode(settings(next).selectionMode);
        column.view->installEventFilter(this);
        column.view->viewport()->installEventFilter(this);
        layout->addWidget(column.view, 1);
        connect(column.view->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this, next] { selectionChanged(next); });

        column.widget->setFixedWidth(settings(next).width);
        static_cast<QHBoxLayout*>(widget()->layout())->insertWidget(next, column.widget.get());
    }
    return *m_columns[size_t(number)];
}

void DfBrowserControl::closeColumnsFrom(int column)
{
    const QScopedValueRollback guard(m_isLoading, true);
    if (column < m_loadedColumns)
        m_loadedColumns = column;
    m_columns.resize(std::min(m_columns.size(), size_t(std::max(column, m_minimumColumnCount))));
    for (size_t i = size_t(column); i < m_columns.size(); ++i) {
        m_columns[i]->rows.clear();
        m_columns[i]->model.reload();
    }
}

void DfBrowserControl::reloadColumn(int number)
{
    if (number > m_loadedColumns)
        return;
    closeColumnsFrom(number);
    const QScopedValueRollback guard(m_isLoading, true);
    shownColumn(std::max(number, m_minimumColumnCount - 1));
    auto& column = shownColumn(number);
    if (createRows)
        column.rows = createRows(number);
    column.model.reload();
    column.view->clearSelection();
    column.view->setCurrentIndex({});
    m_loadedColumns = number + 1;
    widget()->layout()->activate();
    ensureWidgetVisible(column.widget.get(), 0, 0);
}

void DfBrowserControl::selectionChanged(int column)
{
    if (m_isLoading)
        return;
    closeColumnsFrom(column + 1);
    const auto rows = selectedRows(column);
    if (rows.size() == 1 && !rows.front()->isLeaf)
        reloadColumn(column + 1);
    if (!m_isSelectedByProgram && QGuiApplication::mouseButtons() == Qt::NoButton)
        tellClick();  // by a key; the mouse is told when it is let go
}

void DfBrowserControl::tellClick()
{
    // Later, as the answer may be to close the very column that was clicked.
    QMetaObject::invokeMethod(this, &DfBrowserControl::clicked, Qt::QueuedConnection);
}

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
    std::sort(indexes.begin(), indexes.end());
    Rows rows;
    for (const auto& index : indexes)
        rows.push_back(objectIn<JxBrowserCell>(index.data(rowObjectRole)));
    return rows;
}

void DfBrowserControl::selectRow(int row, int column)
{
    const QScopedValueRollback guard(m_isSelectedByProgram, true);
    auto* view = matrixInColumn(column);
    view->setCurrentIndex(view->model()->index(row, 0));
}

QListView* DfBrowserControl::matrixInColumn(int column) const
{
    return m_columns.at(size_t(column))->view;
}

void DfBrowserControl::focusColumn(int column)
{
    if (column < 0 || column >= m_loadedColumns)
        return;
    auto* view = matrixInColumn(column);
    view->setFocus();
    if (selectedRows(column).empty())
        view->setCurrentIndex(view->model()->index(0, 0));
}

bool DfBrowserControl::eventFilter(QObject* receiver, QEvent* event)
{
    // Other events also come from views that are just going.
    const bool isKey = event->type() == QEvent::KeyPress;
    if (!isKey && event->type() != QEvent::MouseButtonRelease)
        return QScrollArea::eventFilter(receiver, event);
    const auto column = std::ranges::find_if(m_columns, [&](const auto& shown) {
        return receiver == (isKey ? shown->view : shown->view->viewport());
    });
    if (column == m_columns.end())
        return QScrollArea::eventFilter(receiver, event);
    if (!isKey) {
        tellClick();
        return false;
    }
    const int number = int(column - m_columns.begin());
    switch (static_cast<QKeyEvent*>(event)->key()) {
    case Qt::Key_Left: focusColumn(number - 1); return true;
    case Qt::Key_Right: focusColumn(number + 1); return true;
    case Qt::Key_Return:
    case Qt::Key_Enter: tellClick(); return true;
    default: return false;
    }
}
