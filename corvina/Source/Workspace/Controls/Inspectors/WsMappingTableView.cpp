/*
 * Sets up the table and its selection by mouse, and lets a column's values be dragged or typed. A
 * press on an editable cell makes editorEvent() note the cell, the view and the other end's value,
 * and put an event filter on the viewport. From then on eventFilter() passes each move with the
 * left button down to drag(), which writes to the model and lets bringBackOtherEnd() adjust the
 * other column. Typed values go through the editor functions instead. Both ways ask mappingAt()
 * for the row's parameter, so a row without one can be neither dragged nor typed into.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingTableView.h"

#include <QHeaderView>
#include <QMouseEvent>
#include <algorithm>

#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MappingValueField.h"
#include "corvina/Source/Workspace/Controls/Inspectors/ValueIncrements.h"
#include "frameworks/Tessel/theme.h"

namespace {

// Room at the left of the horizontal scroll bar, for the table's own button.
constexpr int cornerWidth = 15;

}  // namespace

WsMappingTableView::WsMappingTableView(QWidget* parent) : QTableView(parent)
{
    constexpr int rowHeight = 19;
    setSelectionBehavior(SelectRows);
    verticalHeader()->hide();
    // The hidden header still determines the height of the rows. Its minimum is lowered first, so
    // that it does not stand in the way of the default height.
    verticalHeader()->setMinimumSectionSize(rowHeight);
    verticalHeader()->setDefaultSectionSize(rowHeight);
    horizontalHeader()->setFont(theme::font(9, true));
    auto* corner = new QFrame;
    corner->setFrameShape(QFrame::Box);
    corner->setFixedWidth(cornerWidth);
    QPalette border;
    border.setColor(QPalette::WindowText, theme::color("browserCornerBorderColor"));
    corner->setPalette(border);
    addScrollBarWidget(corner, Qt::AlignLeft);
}

void WsMappingTableView::setLearnModeEnabled(bool isEnabled)
{
    // The empty palette sets no colour of its own, so when learn mode ends, the table has the
    // inherited highlight again.
    QPalette colors;
    if (isEnabled)
        colors.setColor(QPalette::Highlight, theme::color("mappingTableLearnHighlightColor"));
    setPalette(colors);
}

void WsMappingTableView::mousePressEvent(QMouseEvent* event)
{
    const auto index = indexAt(event->pos());
    if (index.isValid() && !(index.flags() & Qt::ItemIsEnabled))
        selectionModel()->setCurrentIndex(
            index.siblingAtColumn(0), QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    else
        QTableView::mousePressEvent(event);
}

WsMappingTableRangeColumn::WsMappingTableRangeColumn(MappingOfRow mappingOfRow, int otherColumn, QObject* parent)
    : QStyledItemDelegate(parent), m_mappingOfRow(std::move(mappingOfRow)), m_otherColumn(otherColumn)
{
}

std::shared_ptr<WsParameterMapping> WsMappingTableRangeColumn::mappingAt(const QModelIndex& index) const
{
    const auto mapping = m_mappingOfRow(index.row());
    // A mapping of kind None counts as no mapping, so callers have one case to check.
    return mapping && mapping->kind() != WsMapping::Kind::None ? mapping : nullptr;
}

QWidget* WsMappingTableRangeColumn::createEditor(
    QWidget* parent, const QStyleOptionViewItem&, const QModelIndex& index) const
{
    const auto mapping = mappingAt(index);
    // Without an editor the view does not start editing. The casts in setEditorData() and
    // setModelData() rely on this being the one type of editor.
    return mapping && mapping->canConvertStringValue() ? new MappingValueField(parent) : nullptr;
}

void WsMappingTableRangeColumn::setEditorData(QWidget* editor, const QModelIndex& index) const
{
    static_cast<MappingValueField*>(editor)->showValueOfMapping(mappingAt(index), index.data(Qt::EditRole).toInt());
}

void WsMappingTableRangeColumn::setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const
{
    auto& field = *static_cast<MappingValueField*>(editor);
    // Must come before value() is read, so that text still being typed counts.
    field.interpretText();
    model->setData(index, int(field.value()));
}

void WsMappingTableRangeColumn::initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const
{
    // The base class fills in the text first. It stays as it is in rows without a mapping.
    QStyledItemDelegate::initStyleOption(option, index);
    if (const auto mapping = mappingAt(index))
        option->text = mapping->stringForLongValue(index.data().toInt());
}

bool WsMappingTableRangeColumn::editorEvent(
    QEvent* event, QAbstractItemModel* model, const QStyleOptionViewItem& option, const QModelIndex& index)
{
    auto* view = const_cast<QAbstractItemView*>(qobject_cast<const QAbstractItemView*>(option.widget));
    if (event->type() == QEvent::MouseButtonPress && view && (index.flags() & Qt::ItemIsEditable)) {
        m_pressedIndex = index;
        m_pressedView = view;
        m_otherEndBefore = index.siblingAtColumn(m_otherColumn).data(Qt::EditRole).toInt();
        m_yOfLastStep = static_cast<QMouseEvent*>(event)->pos().y();
        view->viewport()->installEventFilter(this);
    }
    return QStyledItemDelegate::editorEvent(event, model, option, index);
}

// The view reports only mouse moves within the row, and would select other rows.
bool WsMappingTableRangeColumn::eventFilter(QObject* receiver, QEvent* event)
{
    if (!m_pressedView || receiver != m_pressedView->viewport())
        return QStyledItemDelegate::eventFilter(receiver, event);
    const bool isMove = event->type() == QEvent::MouseMove;
    if (isMove && (static_cast<const QMouseEvent*>(event)->buttons() & Qt::LeftButton)) {
        drag(static_cast<const QMouseEvent&>(*event));
        // Consumed, so that the table does not extend the selection during the drag.
        return true;
    }
    // A move without the left button also ends the drag, in case the release went elsewhere.
    if (isMove || event->type() == QEvent::MouseButtonRelease) {
        receiver->removeEventFilter(this);
        m_pressedView = nullptr;
    }
    return false;
}

void WsMappingTableRangeColumn::drag(const QMouseEvent& event)
{
    const auto mapping = m_pressedIndex.isValid() ? mappingAt(m_pressedIndex) : nullptr;
    // Moving up counts as positive. The division drops a remainder: if a step took 4 pixels, 10
    // pixels would give 2 steps.
    const int steps = (m_yOfLastStep - event.pos().y()) / Scrubber::pixelsPerStep;
    if (!mapping || steps == 0)
        return;
    // Advances by whole steps, so the remaining pixels count towards the next move and a slow drag
    // still gets somewhere.
    m_yOfLastStep -= steps * Scrubber::pixelsPerStep;
    const auto increments = ValueIncrements::of(*mapping);
    const double increment = event.modifiers() & Qt::ShiftModifier ? increments.coarse
        : event.modifiers() & Qt::ControlModifier                  ? increments.fine
                                                                   : increments.normal;
    // The value is stored as an int. With an increment of 0.25, 10 would become 10.25 and be cut
    // back to 10, so a step is at least 1.
    const double value = m_pressedIndex.data(Qt::EditRole).toDouble() + steps * std::max(increment, 1.0);
    m_pressedView->model()->setData(
        m_pressedIndex, int(std::clamp<double>(value, mapping->minLongValue(), mapping->maxLongValue())), Qt::EditRole);
    bringBackOtherEnd();
}

void WsMappingTableRangeColumn::bringBackOtherEnd() const
{
    // Acts after the other end has been moved along. Suppose it was 40 and was pushed to 60: when
    // the dragged end returns to 50, the other becomes max(50, 40) = 50, and at 30 it is back at
    // 40, where it stays. An end that was pushed down mirrors this with std::min.
    const auto otherEnd = m_pressedIndex.sibling(m_pressedIndex.row(), m_otherColumn);
    const int dragged = m_pressedIndex.data(Qt::EditRole).toInt(), now = otherEnd.data(Qt::EditRole).toInt();
    const int end = now > m_otherEndBefore ? std::max(dragged, m_otherEndBefore) : std::min(dragged, m_otherEndBefore);
    if (now != m_otherEndBefore && now != end)
        m_pressedView->model()->setData(otherEnd, end, Qt::EditRole);
}
