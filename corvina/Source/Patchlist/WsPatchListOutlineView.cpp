/*
 * Shows a tree of sets and patches, sizes its rows to fill the height, and turns keys, mouse,
 * touch and drags into selecting, name editing and drops. What a key or a drop does to the list is
 * mostly left to the controller, which must be set before keys reach the quick search or a drag is
 * accepted. A press ends in press(), at once for a mouse and delayed for a finger, and the nodes
 * noted there are what startDrag() carries. During a drag, each move derives a target from the
 * pointer, has the controller validate it and draws a guide for it. Leaving and dropping both end
 * in draggingEnded(), which undoes the drag's temporary state.
 */
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"

#include <QApplication>
#include <QDrag>
#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/WsPatchListCell.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/application/Picture.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Commands.h"
#include "platform/ui/FileDrag.h"
#include "platform/ui/ObjectModel.h"

namespace {

// Goes down only into expanded rows, since children of a collapsed one take no space. Two top
// rows, one of them open with three children, give 2 + 3 = 5.
int countShownRows(const QTreeView& outline, const QModelIndex& parent)
{
    const int children = outline.model()->rowCount(parent);
    int count = children;
    for (int row = 0; row < children; ++row) {
        const auto index = outline.model()->index(row, 0, parent);
        if (outline.isExpanded(index))
            count += countShownRows(outline, index);
    }
    return count;
}

bool isForQuickSearch(const QKeyEvent& event)
{
    // Arrows have no text, and Return or Backspace give control characters, so neither counts as
    // typing. Shift is allowed, as capitals need it.
    const auto text = event.text();
    return !text.isEmpty() && text.front().isPrint()
        && !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))
        && !UserSettings::standard().boolForKey("DisableQuickSearch");
}

}  // namespace

WsPatchListOutlineView::WsPatchListOutlineView(QWidget* parent) : QTreeView(parent)
{
    setAccessibleName(tr("Patch List"));
    setItemDelegate(new WsPatchListCell(*this));
    setHeaderHidden(true);
    setFrameShape(QFrame::NoFrame);
    setIndentation(14);
    setSelectionMode(ExtendedSelection);
    setEditTriggers(DoubleClicked | EditKeyPressed);
    setDragEnabled(true);
    setAcceptDrops(true);
    setDropIndicatorShown(false);
    setExpandsOnDoubleClick(false);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    // Opening or closing a row changes how many rows share the height, so the row height has to be
    // worked out again.
    connect(this, &QTreeView::expanded, this, [this] { scheduleDelayedItemsLayout(); });
    connect(this, &QTreeView::collapsed, this, [this] { scheduleDelayedItemsLayout(); });
}

WsPatchListOutlineView::~WsPatchListOutlineView() = default;

WsPatchListController* WsPatchListOutlineView::controller() const { return m_controller; }
void WsPatchListOutlineView::setController(WsPatchListController* controller) { m_controller = controller; }

// The editor for a name is a child widget of the view, so the list keeps its focused colour while
// a name is typed.
bool WsPatchListOutlineView::hasKeyboard() const
{
    const auto* focus = QApplication::focusWidget();
    return focus && (focus == this || isAncestorOf(focus));
}

// Steps upwards until no row is left, so the top row gives 0. An invalid index gives 0 as well.
int WsPatchListOutlineView::shownRowOf(QModelIndex index) const
{
    int row = 0;
    while ((index = indexAbove(index)).isValid())
        ++row;
    return row;
}

// Counts rows as they appear on screen, across levels. A number past the end gives the last row, a
// negative one the first, and an empty model an invalid index.
QModelIndex WsPatchListOutlineView::indexOfShownRow(int row) const
{
    auto index = model()->index(0, 0);
    for (auto next = indexBelow(index); row > 0 && next.isValid(); next = indexBelow(next), --row)
        index = next;
    return index;
}

void WsPatchListOutlineView::selectAll()
{
    QItemSelection rows;
    // Starts below the first row, so that one is left out and ClearAndSelect deselects it if it
    // was selected. If it is the only row, the selection stays as it is. Rows in closed sets are
    // not reached.
    for (auto row = indexBelow(model()->index(0, 0)); row.isValid(); row = indexBelow(row))
        rows.select(row, row);
    if (!rows.isEmpty())
        selectionModel()->select(rows, QItemSelectionModel::ClearAndSelect);
}

// With Shift, Qt would select from the row that was clicked last, although a pedal has chosen another one since.
void WsPatchListOutlineView::setSelection(const QRect& rect, QItemSelectionModel::SelectionFlags command)
{
    // SelectCurrent is what Qt passes for a Shift selection. The start is not moved here, so
    // several Shift clicks in a row all extend from the same row.
    if (m_selectionStart.isValid() && command.testFlags(QItemSelectionModel::SelectCurrent))
        return QTreeView::setSelection({visualRect(m_selectionStart).center(), rect.bottomRight()}, command);
    QTreeView::setSelection(rect, command);
    m_selectionStart = indexAt(rect.topLeft());
}

void WsPatchListOutlineView::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected)
{
    QTreeView::selectionChanged(selected, deselected);
    // Covers changes that did not come through setSelection(), such as a program change. The start
    // then becomes the first selected index, or invalid if nothing is selected, and the next
    // selection sets it anew.
    if (!selectionModel()->isSelected(m_selectionStart))
        m_selectionStart = selectionModel()->selectedIndexes().value(0);
}

// ---- Heights ----

void WsPatchListOutlineView::doItemsLayout()
{
    // While something is dragged over them, rows stay where they are.
    if (const int rows = model() && !m_isUnderDrag ? countShownRows(*this, {}) : 0) {
        // At a height of 600 with 15 rows, this is 600 / 15 - 2 = 38, and the font size becomes 10
        // + 16 / 6 = 12. The limits of 22 and 46 give sizes 10 and 14. Zero rows never get here,
        // which also avoids a division by zero.
        m_cellHeight = std::clamp(height() / rows - 2, 22, 46);
        // High rows can be read from further away.
        setFont(theme::font(10 + (m_cellHeight - 22) / 6));
    }
    QTreeView::doItemsLayout();
}

void WsPatchListOutlineView::resizeEvent(QResizeEvent* event)
{
    QTreeView::resizeEvent(event);
    // The row height depends on the height of the view. The delayed call merges the many resize
    // events of a dragged window edge into fewer layouts.
    scheduleDelayedItemsLayout();
}

// ---- Drawing ----

void WsPatchListOutlineView::paintEvent(QPaintEvent* event)
{
    // The rows come first, so that the guide lies on top of them. A guide of zero height appears
    // as a line, any other as a frame.
    QTreeView::paintEvent(event);
    if (!m_dropGuide)
        return;
    QPainter painter(viewport());
    painter.setPen(QPen(theme::color("paneFocusColor"), 2));
    painter.drawRect(*m_dropGuide);
}

void WsPatchListOutlineView::drawRow(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    auto row = option;
    const auto& highlight = theme::color(hasKeyboard() ? "solidSelectionColor" : "secondarySelectedControlColor");
    // The palette colours the cell, while the fill below also covers the indentation to its left.
    // Both use the same colour, so a selected row looks like one bar.
    row.palette.setColor(QPalette::Highlight, highlight);
    if (selectionModel()->isSelected(index))
        painter->fillRect(option.rect, highlight);
    QTreeView::drawRow(painter, row, index);
}

void WsPatchListOutlineView::drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const
{
    const auto node = objectIn<WsAbstractNode>(index.data(rowObjectRole));
    // An arrow is drawn only for a set that is not disabled.
    if (node && node->isSet() && !node->disabled())
        QTreeView::drawBranches(painter, rect, index);
}

// ---- Keys and mouse ----

void WsPatchListOutlineView::focusInEvent(QFocusEvent* event)
{
    QTreeView::focusInEvent(event);
    emit becameFirstResponder();
}

void WsPatchListOutlineView::keyPressEvent(QKeyEvent* event)
{
    // The controller is asked first, so a key that belongs to a running quick search neither moves
    // the selection nor deletes rows.
    const auto key = event->key();
    if (m_controller && m_controller->takesForQuickSearch(key))
        return;
    const bool isArrow = key == Qt::Key_Up || key == Qt::Key_Down;
    if (m_controller && isArrow && event->modifiers().testFlag(Qt::ShiftModifier))
        m_controller->endQuickSearch();  // the next Delete is meant for the rows
    // A program change while a name is typed selects another row than the current one. A pedal steps on from there.
    if (const auto rows = selectionModel()->selectedRows();
        isArrow && event->modifiers() == Qt::NoModifier && rows.size() == 1)
        selectionModel()->setCurrentIndex(rows.first(), QItemSelectionModel::NoUpdate);
    // The order matters: Delete and Return are settled before the quick search sees the key. For a
    // printable key, the controller's answer decides whether the event stays accepted; if not, Qt
    // offers it to the parent widget.
    if (key == Qt::Key_Delete || key == Qt::Key_Backspace)
        Commands::send("delete_", this);
    else if ((key == Qt::Key_Return || key == Qt::Key_Enter) && state() != EditingState)
        edit(currentIndex());
    else if (m_controller && isForQuickSearch(*event))
        event->setAccepted(m_controller->outlineViewKeyDown(*event));  // Space alone plays and stops, at once
    else
        QTreeView::keyPressEvent(event);
}

void WsPatchListOutlineView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;  // a right click, to look for a menu, must not play another patch
    if (event->source() == Qt::MouseEventNotSynthesized)
        return press(*event);
    // A touch could become a tap, a swipe or a long press, so nothing is selected yet. The event
    // is cloned because Qt's own one ends with this handler, and the scroll value is kept as the
    // base for a swipe.
    m_finger = Finger {std::unique_ptr<QMouseEvent>(event->clone()), verticalScrollBar()->value()};
    m_delayed.cancel("longPress");
    // After half a second of rest the finger acts like a mouse button. Emptying m_finger first
    // lets later moves reach QTreeView, which can then start a drag.
    m_delayed.perform("longPress", 0.5, [this] { press(*std::exchange(m_finger, std::nullopt)->press); });
}

void WsPatchListOutlineView::mouseMoveEvent(QMouseEvent* event)
{
    if (!m_finger)
        return QTreeView::mouseMoveEvent(event);
    const auto way = event->position() - m_finger->press->position();
    // Small movements still count as a tap. Once scrolling has begun, coming back near the
    // starting point does not end it.
    if (!m_finger->isScrolling && way.manhattanLength() < QApplication::startDragDistance())
        return;
    m_finger->isScrolling = true;
    m_delayed.cancel("longPress");
    // Measured from the press, not from the last move, so rounding does not add up. Pressed at
    // scroll value 100 and moved up by 30, the list goes to 130.
    verticalScrollBar()->setValue(m_finger->scrollValue - int(way.y()));
}

void WsPatchListOutlineView::mouseReleaseEvent(QMouseEvent* event)
{
    m_delayed.cancel("longPress");
    // Taken out before any return, so a swipe that follows a double tap leaves no row waiting to
    // be edited.
    const auto rowToEdit = std::exchange(m_rowToEdit, {});
    if (const auto finger = std::exchange(m_finger, std::nullopt)) {
        if (finger->isScrolling)
            return;
        // A short tap: the press that was held back is delivered now, so QTreeView sees a press
        // and its release in the right order.
        press(*finger->press);
    }
    QTreeView::mouseReleaseEvent(event);
    if (rowToEdit.isValid())
        edit(rowToEdit, DoubleClicked, event);
}

void WsPatchListOutlineView::press(QMouseEvent& event)
{
    if (m_controller)
        m_controller->endQuickSearch();
    QTreeView::mousePressEvent(&event);
    // Read after QTreeView has updated the selection. Keeping the nodes here means that a program
    // change between press and drag does not alter what is dragged, and the weak pointers do not
    // keep removed nodes alive.
    const auto selected = m_controller ? m_controller->selectedNodes() : WsNodes();
    m_pressedNodes = QList<std::weak_ptr<WsAbstractNode>>(selected.begin(), selected.end());
}

void WsPatchListOutlineView::mouseDoubleClickEvent(QMouseEvent* event)
{
    const auto point = event->position().toPoint();
    const auto row = indexAt(point);
    if (row.isValid() && row != currentIndex())
        return;  // the first click has opened or closed a set, which moves the rows
    const int fromLeft = point.x() - visualRect(row).left();
    // Counted from the cell's left edge, after the indentation. With a cell height of 38, the icon
    // zone is 0 to 48; negative values lie on the branch arrow.
    const bool isOnIcon = fromLeft >= 0 && fromLeft < m_cellHeight + 11;
    const bool isLeft = event->button() == Qt::LeftButton;
    if (isLeft && !row.isValid()) {
        Commands::send("addPatch", this);
    } else if (isLeft && fromLeft >= 0) {
        // The second press can also begin a drag or a swipe, when a patch is clicked and dragged at once. Taken for a
        // double click, it would deselect all other rows.
        if (!isOnIcon && row == currentIndex() && event->modifiers() == Qt::NoModifier)
            m_rowToEdit = row;
        // The source is passed on, so the second tap of a finger again waits to become a tap,
        // swipe or long press, while a mouse press acts at once.
        QMouseEvent second(QEvent::MouseButtonPress, event->position(), event->scenePosition(), event->globalPosition(),
            event->button(), event->buttons(), event->modifiers(), event->source(), event->pointingDevice());
        mousePressEvent(&second);
    } else if (!isOnIcon) {  // double-clicking the icon does not edit the name
        QTreeView::mouseDoubleClickEvent(event);
    }
}

// ---- Drag and drop ----

QPixmap WsPatchListOutlineView::dragImage(qsizetype count, double pixelRatio)
{
    QPixmap image(QSize(72, 53) * pixelRatio);
    // With a ratio of 2 the pixmap has 144 by 106 pixels, but from here on all drawing uses the 72
    // by 53 coordinates.
    image.setDevicePixelRatio(pixelRatio);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.setOpacity(0.9);
    Picture::named("Patch").draw(painter, QRectF(5, 0, 48, 48));
    painter.setOpacity(1);
    painter.setFont(theme::font(9, true));
    const auto text = QString::number(count);
    // Measured after the font is set, so the badge widens with the number of digits.
    const QRectF badge(3, 34, painter.fontMetrics().horizontalAdvance(text) + 12, 16);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor::fromRgbF(0, 0, 0, 0.33f));
    painter.drawRoundedRect(badge.translated(0, 1), 8, 8);
    painter.setBrush(QColor::fromRgbF(0.843f, 0.102f, 0.118f));
    painter.drawRoundedRect(badge, 8, 8);
    painter.setPen(QColor::fromRgbF(0, 0, 0, 0.67f));
    painter.drawText(badge.translated(0, 1), Qt::AlignCenter, text);
    painter.setPen(Qt::white);
    painter.drawText(badge, Qt::AlignCenter, text);
    return image;
}

// Other programs only get copies: whatever action they report, nothing is removed from the concert. Links are not
// offered, as they would lead to a temporary file.
void WsPatchListOutlineView::startDrag(Qt::DropActions)
{
    // The second press of a double click has turned into a drag, so its release must not open the
    // name editor.
    m_rowToEdit = QModelIndex();
    WsNodes pressed;
    for (const auto& node : std::as_const(m_pressedNodes))
        pressed.append(node.lock());
    // A null entry is a node that was removed since the press. The whole drag is then dropped
    // instead of carrying only a part.
    auto dragged = m_controller && !pressed.contains(nullptr) ? m_controller->writeItems(pressed) : nullptr;
    if (!dragged)
        return;
    auto* drag = new QDrag(this);
    drag->setPixmap(dragImage(dragged->draggedCount(), devicePixelRatio()));
    drag->setHotSpot({43, 43});
    // QDrag takes ownership of the data, so the count for the image has to be read before this.
    drag->setMimeData(dragged.release());
    dragFiles(*drag, Qt::CopyAction | Qt::MoveAction);
}

PatchListDropTarget WsPatchListOutlineView::proposedTarget(const QDropEvent& event) const
{
    const auto point = event.position().toPoint();
    const auto row = indexAt(point);
    const auto node = objectIn<WsAbstractNode>(row.data(rowObjectRole));
    if (!node)
        return {};
    const auto frame = visualRect(row);
    const double height = double(point.y() - frame.top()) / frame.height();
    // Nodes cannot be dropped onto a patch: its upper half means before it, its lower half after it.
    const double edge = node->isPatch() && event.mimeData()->hasFormat(pasteboardType::nodes) ? 0.5 : 0.25;
    // With a row 40 high, 9 from the top is 0.225 and means before, 31 is 0.775 and means after,
    // and the middle means onto. With an edge of 0.5 no middle remains.
    const bool isBefore = height < edge;
    const bool isAfter = height >= 1 - edge;
    // The place right below an open set is in front of its first child, not behind the set.
    if (isAfter && isExpanded(row) && model()->rowCount(row) > 0)
        return {node, 0};
    const auto parent = node->parent();
    if (!parent || !(isBefore || isAfter))
        return {node};
    // Below the last patch of a set, a position left of the patch is outside of the set.
    if (isAfter && parent->isSet() && node == parent->children().last() && point.x() < frame.left())
        return {parent->parent(), row.parent().row() + 1};
    // The index is a place to insert at: for row 2, the upper part gives 2 and the lower part 3.
    return {parent, row.row() + isAfter};
}

QRect WsPatchListOutlineView::dropGuideFor(const PatchListDropTarget& target) const
{
    const auto folder = static_cast<ObjectModel*>(model())->indexOf(variantOf(target.node));
    const auto frame = visualRect(folder);
    if (target.index == PatchListDropTarget::onto)
        return {1, frame.top() + 1, viewport()->width() - 2, frame.height() - 2};
    // The line goes under the row that is shown just above the place. For index 2 that is row 1
    // or, if row 1 is open with four children, the last of these. Index 0 uses the folder's own
    // row, whose children must not be skipped.
    auto above = target.index > 0 ? model()->index(int(target.index) - 1, 0, folder) : folder;
    if (const int rows = model()->rowCount(above); above != folder && rows > 0 && isExpanded(above))
        above = model()->index(rows - 1, 0, above);
    return {frame.left() + indentation(), visualRect(above).bottom() + 1, viewport()->width(), 0};
}

void WsPatchListOutlineView::dragEnterEvent(QDragEnterEvent* event)
{
    const auto* dragged = event->mimeData();
    // Without a controller the drag is refused here. Qt sends moves and drops only after an
    // accepted enter, and their handlers use the controller without checking it.
    event->setAccepted(m_controller && (dragged->hasFormat(pasteboardType::nodes) || dragged->hasUrls()));
    m_isUnderDrag = event->isAccepted();
}

void WsPatchListOutlineView::dragMoveEvent(QDragMoveEvent* event)
{
    showDropGuideFor(*event);
    // A set does not open if the drop would go before or after it.
    const bool opens =
        proposedTarget(*event).index == PatchListDropTarget::onto && !PatchListDragData::holdsSet(*event->mimeData());
    springOpenSoon(opens ? indexAt(event->position().toPoint()) : QModelIndex());
    // The pending step holds an old pointer position, so it is replaced by one for this event, or
    // by none if the pointer has left the edge.
    m_delayed.cancel("scroll");
    scrollSoon(*event);
}

void WsPatchListOutlineView::showDropGuideFor(QDragMoveEvent& event)
{
    using enum WsPatchListController::DropOperation;
    auto target = proposedTarget(event);
    const auto operation = m_controller->validateDrop(*event.mimeData(), event.modifiers(), target);
    // A refused drop shows no guide, and the event is refused too.
    m_dropGuide = operation == None ? std::nullopt : std::optional(dropGuideFor(target));
    viewport()->update();
    event.setDropAction(operation == Move ? Qt::MoveAction : Qt::CopyAction);
    event.setAccepted(operation != None);
}

// Continues scrolling while the mouse rests near an edge, as no events arrive then.
void WsPatchListOutlineView::scrollSoon(const QDragMoveEvent& event)
{
    const double y = event.position().y();
    const bool isAtTop = y < autoScrollMargin();
    if (!isAtTop && y <= viewport()->height() - autoScrollMargin())
        return;
    // The step runs after Qt's event is gone, so it needs its own copy.
    const std::shared_ptr<QDragMoveEvent> again(event.clone());
    m_delayed.perform("scroll", 0.05, [this, isAtTop, again] {
        verticalScrollBar()->triggerAction(
            isAtTop ? QAbstractSlider::SliderSingleStepSub : QAbstractSlider::SliderSingleStepAdd);
        // Other rows have moved under the resting pointer, so the target and its guide must be
        // found again.
        showDropGuideFor(*again);
        scrollSoon(*again);
    });
}

void WsPatchListOutlineView::springOpenSoon(const QModelIndex& row)
{
    // Moves within one row must not restart the wait, or a slightly moving pointer would never
    // open a set.
    if (row == m_rowToSpringOpen)
        return;
    m_rowToSpringOpen = row;
    m_delayed.cancel("springOpen");
    if (!row.isValid() || isExpanded(row) || !model()->hasChildren(row))
        return;
    m_delayed.perform("springOpen", 0.8, [this] {
        // Noted so that draggingEnded() can close just the rows that the drag has opened.
        m_autoExpandedRows.append(m_rowToSpringOpen);
        expand(m_rowToSpringOpen);
    });
}

void WsPatchListOutlineView::dragLeaveEvent(QDragLeaveEvent*) { draggingEnded(); }

void WsPatchListOutlineView::dropEvent(QDropEvent* event)
{
    // Found before draggingEnded(), which may close rows and so put another row under the pointer.
    const auto target = proposedTarget(*event);
    draggingEnded();
    // Report a copy, because a file manager deletes its files after a move.
    event->setDropAction(Qt::CopyAction);
    event->setAccepted(m_controller->acceptDrop(*event->mimeData(), event->modifiers(), target));
}

void WsPatchListOutlineView::draggingEnded()
{
    m_delayed.cancel("scroll");
    // An invalid row cancels a pending opening and forgets the row, so the next drag over it waits
    // afresh.
    springOpenSoon({});
    m_dropGuide.reset();
    viewport()->update();
    // Reset before the layout is requested, as row heights stay fixed while this is set.
    m_isUnderDrag = false;
    scheduleDelayedItemsLayout();
    // Emptied even if the rows stay open, so a later drag does not close rows opened by this one.
    const auto opened = std::exchange(m_autoExpandedRows, {});
    if (UserSettings::standard().boolForKey("CollapseAutoExpandedItems")) {
        for (const auto& row : opened)
            collapse(row);
    }
}
