/*
 * The view keeps its cells in two lists, ordinary cells and overlays, and lays them out lazily:
 * changes only set a flag, and painting, hit tests or a posted event then call layoutCells(). A
 * press makes the cell under the mouse the tracked cell, which gets the moves until stopTracking()
 * lets go of it. Actions may remove cells or delete the view in the middle of this, so the code
 * holds shared pointers and clears its state before it calls a cell. Editing in place is done by a
 * child field that ends itself.
 */
#include "platform/ui/CellView.h"

#include <QApplication>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPaintEvent>
#include <QPointer>
#include <QToolTip>
#include <algorithm>
#include <ranges>
#include <utility>

#include "platform/ui/CellAccessibility.h"
#include "platform/ui/TextField.h"

namespace {

// Modifiers win over the double click, and Ctrl wins over Alt and Shift: a double click with Ctrl
// and Shift held is a Drag.
Click clickOf(const QMouseEvent& event)
{
    if (event.modifiers() & Qt::ControlModifier)
        return Click::Drag;
    if (event.modifiers() & (Qt::AltModifier | Qt::ShiftModifier))
        return Click::Alternate;
    return event.type() == QEvent::MouseButtonDblClick ? Click::Double : Click::Single;
}

// The field of editText(). It deletes itself when the text was committed or cancelled.
class InPlaceField : public TextField {
public:
    InPlaceField(QWidget* view, const QString& text, std::function<void(const QString&)> take)
        : TextField(view), m_take(std::move(take)), m_formerFocus(QApplication::focusWidget())
    {
        // Set before textChanged is connected, so that the initial text does not count as an edit.
        setText(text);
        selectAll();
        connect(this, &QLineEdit::textChanged, this, [this] { m_isEdited = true; });
        connect(this, &QLineEdit::editingFinished, this, [this] { finish(true); });
        // Filters the events of the whole application, because a click anywhere else ends editing,
        // also one on a widget that does not take the focus.
        QCoreApplication::instance()->installEventFilter(this);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override
    {
        if (event->key() == Qt::Key_Escape)
            finish(false);
        else
            QLineEdit::keyPressEvent(event);
        event->accept();  // QLineEdit passes Return on to the view, which would open the field again
    }

    // Tab ends editing like Return. It must not lead to another pane, where the next key would act on something else.
    bool focusNextPrevChild(bool next) override
    {
        if (!m_take)  // Qt also calls it when the field is hidden
            return TextField::focusNextPrevChild(next);
        finish(true);
        return true;
    }

    // Editing continues when another window becomes active, for instance one that the program opens.
    void focusOutEvent(QFocusEvent* event) override
    {
        // QLineEdit would emit editingFinished here, which commits the text and closes the field.
        // QWidget's handler does not.
        event->reason() == Qt::ActiveWindowFocusReason ? QWidget::focusOutEvent(event) : TextField::focusOutEvent(event);
    }

    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        // The press is not consumed: the text is committed first, then the clicked widget handles
        // the press.
        if (event->type() == QEvent::MouseButtonPress && receiver->isWidgetType() && receiver != this
            && static_cast<QWidget*>(receiver)->window()->windowType() != Qt::Popup)  // such as the field's own menu
            finish(true);
        return false;
    }

private:
    void finish(bool isTaken)
    {
        // Moving the focus and hiding the field can emit editingFinished again. Emptying m_take
        // first makes such nested calls return at once, so the text is taken at most once.
        const auto take = std::exchange(m_take, nullptr);
        if (!take)
            return;
        // If the user has clicked on another widget that took the focus, it keeps it. Otherwise
        // the focus returns to where it was, or to the view if that widget is gone.
        if (hasFocus() || !QApplication::focusWidget())
            (m_formerFocus ? m_formerFocus.data() : parentWidget())->setFocus();
        hide();
        deleteLater();
        // The field still exists here, as deleteLater() waits for the event loop. Unedited text is
        // not reported, but text that was changed and then restored is.
        if (isTaken && m_isEdited)
            take(text());
    }

    bool m_isEdited = false;
    std::function<void(const QString&)> m_take;
    QPointer<QWidget> m_formerFocus;
};

}  // namespace

CellView::CellView(QWidget* parent) : QWidget(parent)
{
    // The static variable installs the factory once, when the first view is constructed.
    static const bool isAccessible = (showCellsToScreenReaders(), true);
    Q_UNUSED(isAccessible);
    setMouseTracking(true);  // a move without a pressed button reveals a lost release event
}

CellView::~CellView()
{
    // Others may hold shared pointers to the cells. With a null view, their setters no longer call
    // into the deleted widget.
    for (const auto* cells : {&m_cells, &m_overlays})
        for (const auto& cell : *cells)
            cell->m_view = nullptr;
}

void CellView::insert(Cells& cells, const std::shared_ptr<Cell>& cell)
{
    // Must come first, since setNeedsDisplay() does nothing without a view.
    cell->m_view = this;
    cells.push_back(cell);
    cell->setNeedsDisplay();
    setNeedsLayout();
}

void CellView::remove(const std::shared_ptr<Cell>& cell)
{
    if (cell->m_view != this)
        return;
    const auto removed = cell;  // `cell` may refer to the element of the list
    // Done while the cell still has its view, so that it gets its final stopTracking() and can
    // request a repaint.
    if (removed == m_trackedCell)
        stopTracking(false);
    removed->setNeedsDisplay();
    removed->m_view = nullptr;
    std::erase(m_cells, removed);
    std::erase(m_overlays, removed);
    setNeedsLayout();
}

std::shared_ptr<Cell> CellView::cellAt(QPointF point)
{
    layoutIfNeeded();
    // Cells added later are drawn on top, so the search runs backwards: where two overlap, the
    // later one is found. Overlays are not searched.
    for (const auto& cell : m_cells | std::views::reverse) {
        if (!cell->isHidden() && cell->frame().contains(point))
            return cell;
    }
    return nullptr;
}

void CellView::setNeedsLayout()
{
    // Only the change from false to true posts an event, so ten calls in a row cause one layout.
    // The flag starts as true; the first layout comes with the first painting or hit test.
    if (!std::exchange(m_needsLayout, true))
        QCoreApplication::postEvent(this, new QEvent(QEvent::LayoutRequest));
}

void CellView::layoutIfNeeded()
{
    // The second flag stops recursion if layoutCells() itself calls something like cellAt().
    // m_needsLayout stays set until the layout is done, so adding a cell in layoutCells() does not
    // schedule another one.
    if (!m_needsLayout || std::exchange(m_isLayingOut, true))
        return;
    layoutCells();
    m_needsLayout = false;
    m_isLayingOut = false;
}

TextField* CellView::editText(
    const QRectF& rect, const QString& text, std::function<void(const QString&)> take)
{
    auto* field = new InPlaceField(this, text, std::move(take));
    field->setFrame(false);
    field->setGeometry(rect.toAlignedRect());
    field->show();
    field->setFocus();
    return field;
}

QPixmap CellView::dragImage(const std::shared_ptr<Cell>& cell)
{
    layoutIfNeeded();
    const auto frame = cell->frame().toAlignedRect();
    // The size is in device pixels: a frame of 40 x 20 at a ratio of 2 needs 80 x 40. With the
    // ratio set on the image, the painter still works in the view's units.
    QPixmap image(frame.size() * devicePixelRatio());
    image.setDevicePixelRatio(devicePixelRatio());
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setFont(font());
    painter.setOpacity(0.8);
    // Cells draw in view coordinates, so their top left corner is moved to the origin of the
    // image.
    painter.translate(-frame.topLeft());
    cell->draw(painter);
    return image;
}

bool CellView::event(QEvent* event)
{
    switch (event->type()) {
    case QEvent::LayoutRequest:
        layoutIfNeeded();
        break;
    case QEvent::Resize:
        setNeedsLayout();
        break;
    case QEvent::ToolTip: {
        const auto& help = static_cast<const QHelpEvent&>(*event);
        const auto cell = cellAt(help.pos());
        if (!cell || cell->toolTip.isEmpty())
            break;
        QToolTip::showText(help.globalPos(), cell->toolTip, this, cell->frame().toAlignedRect());
        return true;
    }
    case QEvent::Leave:
    case QEvent::Hide:
    case QEvent::EnabledChange:
    case QEvent::DeferredDelete:
        // The release may no longer arrive after these events, so the click ends as interrupted.
        // On DeferredDelete this happens while the derived view still exists, which would be too
        // late in the destructor.
        stopTracking(false);
        break;
    default:
        break;
    }
    return QWidget::event(event);
}

void CellView::paintEvent(QPaintEvent* event)
{
    layoutIfNeeded();
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setLayoutDirection(Qt::LayoutDirectionAuto);  // names can be Hebrew or Arabic
    drawBackground(painter);
    for (const auto* cells : {&m_cells, &m_overlays}) {
        for (const auto& cell : *cells) {
            const auto frame = cell->frame().toAlignedRect();
            if (cell->isHidden() || !event->region().intersects(frame))
                continue;
            painter.save();
            // The clip and whatever else draw() changes on the painter are undone by restore(), so
            // they do not affect the next cell.
            painter.setClipRect(frame);
            cell->draw(painter);
            painter.restore();
        }
    }
}

void CellView::mousePressEvent(QMouseEvent* event)
{
    press(*event);
}

void CellView::mouseDoubleClickEvent(QMouseEvent* event)
{
    press(*event);
}

void CellView::press(QMouseEvent& event)
{
    // Pressing another button during a click leaves that click running.
    if (m_trackedCell && event.button() != Qt::LeftButton)
        return;
    stopTracking(false);  // the last release may have gone to a menu
    const auto cell = event.button() == Qt::LeftButton ? cellAt(event.position()) : nullptr;
    if (!cell || !cell->isEnabled()) {
        event.ignore();
        return;
    }
    // The cell's action may remove the cell or even close the window.
    const QPointer<CellView> self = this;
    // Set before startTracking(), so that a cell that is removed, hidden or disabled by its own
    // action is found there and gets stopTracking(false).
    m_trackedCell = cell;
    const bool isTaken = cell->startTracking(event.position(), clickOf(event));
    // A cell that declines is dropped without stopTracking(). The member is touched only if the
    // view has survived the call.
    if (!isTaken) {
        if (self)
            m_trackedCell = nullptr;
        event.ignore();
    }
}

void CellView::mouseMoveEvent(QMouseEvent* event)
{
    // The copy keeps the cell alive if it is removed while it handles the move.
    const auto cell = m_trackedCell;
    if (!cell)
        event->ignore();
    else if (event->buttons() & Qt::LeftButton)
        cell->continueTracking(event->position());
    else
        stopTracking(false);
}

void CellView::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton && m_trackedCell)
        stopTracking(true);
    else
        event->ignore();
}

void CellView::cellChanged(const Cell& cell)
{
    if (m_trackedCell.get() == &cell && (cell.isHidden() || !cell.isEnabled()))
        stopTracking(false);
}

void CellView::stopTracking(bool mouseIsUp)
{
    // Cleared before the call: if the action removes or hides the cell, the nested stopTracking()
    // finds nothing, and the cell is not told twice. The local pointer keeps the cell alive
    // meanwhile.
    if (const auto cell = std::exchange(m_trackedCell, nullptr))
        cell->stopTracking(mouseIsUp);
}
