/*
 * Lays out two panes and a divider, and moves the divider at once, by animation or by mouse. Every
 * change of the lengths goes through layOut(), which keeps their sum equal to room(). Programmed
 * moves first complete a running one with finishMove(), then set m_restore if a pane is to come
 * back, and call moveTo(). Animated or not, a move ends in animationFinished(). While
 * m_collapsedIndex is set, the picture takes the place of that pane in the layout.
 */
#include "corvina/Offered/UI/WsAnimatingSplitView.h"

#include <QLabel>
#include <QMouseEvent>
#include <algorithm>
#include <cmath>

#include "corvina/Source/UI/Transitions/WsSnapshot.h"

WsAnimatingSplitView::WsAnimatingSplitView(Qt::Orientation orientation, QWidget* parent)
    : QWidget(parent), m_orientation(orientation), m_divider(new QWidget(this)), m_imageView(new QLabel(this))
{
    m_divider->setCursor(orientation == Qt::Horizontal ? Qt::SplitHCursor : Qt::SplitVCursor);
    m_imageView->hide();
    m_animation.setStartValue(0.0);
    m_animation.setEndValue(1.0);
    m_animation.setDuration(250);
    m_animation.setEasingCurve(QEasingCurve::InOutSine);
    connect(&m_animation, &QVariantAnimation::valueChanged, this, [this](const QVariant& progress) {
        // The target is converted anew for each frame, so that a negative position follows a
        // resize during the move. From 100 to 300, a progress of 0.5 gives 200.
        layOut(qRound(std::lerp(m_firstLengthBeforeMove, firstLengthAt(m_targetPosition), progress.toDouble())));
    });
    connect(&m_animation, &QAbstractAnimation::finished, this, &WsAnimatingSplitView::animationFinished);
}

void WsAnimatingSplitView::setPanes(QWidget* first, QWidget* second)
{
    m_panes = {first, second};
    for (auto* pane : {first, second}) {
        pane->setParent(this);
        // Needed because setParent() hides the widget.
        pane->show();
    }
    // The panes became children after the divider and would otherwise be stacked above it.
    m_divider->raise();
    layOut(room() / 2);
}

void WsAnimatingSplitView::setLocked(bool locked)
{
    m_locked = locked;
    // This also changes room() by the divider's thickness, but the lengths stay as they are until
    // layOut() runs.
    m_divider->setVisible(!locked);
}

// ---- Layout --------------------------------------------------------------------------------------------------------

int WsAnimatingSplitView::splitterPosition() const
{
    return m_panes[0] && m_panes[0] == viewToCollapse() ? m_firstLength : -m_secondLength;
}

int WsAnimatingSplitView::firstLengthAt(int position) const
{
    // A negative position counts from the far end: with a room of 500, -200 gives a first length
    // of 300.
    return std::clamp(position < 0 ? room() + position : position, 0, room());
}

QRect WsAnimatingSplitView::frameOfPane(size_t index, int firstLength) const
{
    // With a first length of 200, a divider of 3 and a room of 500, the second pane starts at 203
    // and is 300 long.
    const int start = index == 0 ? 0 : firstLength + dividerThickness();
    const int length = index == 0 ? firstLength : room() - firstLength;
    return m_orientation == Qt::Horizontal ? QRect(start, 0, length, height()) : QRect(0, start, width(), length);
}

void WsAnimatingSplitView::layOut(int firstLength)
{
    m_firstLength = std::clamp(firstLength, 0, room());
    m_secondLength = room() - m_firstLength;
    for (size_t index = 0; index < m_panes.size(); ++index) {
        // An empty m_collapsedIndex equals no index, so both real panes are laid out. A pane that
        // has been deleted is null and is skipped.
        if (QWidget* shown = index == m_collapsedIndex ? m_imageView : m_panes[index].data())
            shown->setGeometry(frameOfPane(index, m_firstLength));
    }
    m_divider->setGeometry(m_orientation == Qt::Horizontal ? QRect(m_firstLength, 0, dividerThickness(), height())
                                                           : QRect(0, m_firstLength, width(), dividerThickness()));
}

void WsAnimatingSplitView::resizeEvent(QResizeEvent*)
{
    // The room at the last layout, as the view already has its new size here. It is 0 before the
    // first layout with any space.
    const int formerRoom = m_firstLength + m_secondLength;
    if (m_collapsedIndex && !isAnimating())
        layOut(m_collapsedIndex == 0U ? 0 : room());
    else if (formerRoom == 0)
        layOut(room() / 2);
    else if (m_orientation == Qt::Vertical)
        layOut(qRound(double(m_firstLength) * room() / formerRoom));
    else
        layOut(m_panes[0] == viewToCollapse() ? m_firstLength : room() - m_secondLength);
}

// ---- Moves ---------------------------------------------------------------------------------------------------------

void WsAnimatingSplitView::setSplitterPosition(int position, bool animate)
{
    if (!m_panes[0] || !m_panes[1])
        return;
    // Must come before m_collapsedIndex is read, as the end of the running move may clear it.
    finishMove();
    if (m_collapsedIndex) {
        // Room for a collapsed pane brings the real one back.
        const int firstLength = firstLengthAt(position);
        // With a room of 500 and the second pane collapsed, position -200 leaves it 200, so it is
        // restored. Position 500 leaves it 0, and the picture stays.
        m_restore = (m_collapsedIndex == 0U ? firstLength : room() - firstLength) > 0;
    }
    moveTo(position, animate);
}

bool WsAnimatingSplitView::isSubviewCollapsed(const QWidget* pane) const
{
    return pane && ((pane == m_panes[0] && m_firstLength <= 0) || (pane == m_panes[1] && m_secondLength <= 0));
}

void WsAnimatingSplitView::collapseViewAtIndex(bool collapse, size_t index, Move move)
{
    if (!m_panes[0] || !m_panes[1] || index >= m_panes.size())
        return;
    finishMove();
    if (isSubviewCollapsed(m_panes[index]) == collapse)
        return;
    // Only one picture exists, so the other pane must be back before this one collapses. If it
    // isn't collapsed, the inner call returns early. Passing m_locked keeps the lock unchanged
    // until the line below.
    if (collapse)
        collapseViewAtIndex(false, 1 - index, {.animate = false, .lock = m_locked});
    // Comes before the target is worked out, because room() depends on the lock.
    setLocked(move.lock);
    m_restore = !collapse;

    if (collapse) {
        // Saved before the move changes the lengths, for the later expansion.
        m_uncollapsedPosition = splitterPosition();
        showPictureOfPane(index);
        return moveTo(index == 0 ? 0 : room(), move.animate);
    }
    const int position = m_uncollapsedPosition.value_or(room() / 2);
    // A pane that setSplitterPosition() has shrunk to 0 has no picture and simply grows again.
    if (m_collapsedIndex == index) {
        // Gives the hidden pane its final size first, so that the new picture is taken at that
        // size.
        m_panes[index]->setGeometry(frameOfPane(index, firstLengthAt(position)));
        showPictureOfPane(index);
    }
    moveTo(position, move.animate);
}

void WsAnimatingSplitView::showPictureOfPane(size_t index)
{
    m_collapsedIndex = index;
    // Taken while the pane still has its full size, before the move shrinks its place.
    m_imageView->setPixmap(snapshotOf(*m_panes[index]));
    // The picture slides out with the divider.
    m_imageView->setAlignment(index == 0 ? Qt::AlignRight | Qt::AlignBottom : Qt::AlignLeft | Qt::AlignTop);
    m_imageView->setGeometry(frameOfPane(index, m_firstLength));
    m_imageView->show();
    m_panes[index]->hide();
}

void WsAnimatingSplitView::moveTo(int position, bool animate)
{
    m_firstLengthBeforeMove = m_firstLength;
    m_targetPosition = position;
    animate ? m_animation.start() : animationFinished();
}

void WsAnimatingSplitView::finishMove()
{
    if (!isAnimating())
        return;
    // Stopping an animation before its end doesn't emit finished(), so the next line does that
    // work.
    m_animation.stop();
    animationFinished();
}

void WsAnimatingSplitView::animationFinished()
{
    // Clears m_collapsedIndex before layOut(), which then places the real pane instead of the
    // picture. Resetting m_restore keeps it from affecting the next move.
    const auto restored =
        std::exchange(m_restore, false) ? std::exchange(m_collapsedIndex, std::nullopt) : std::nullopt;
    layOut(firstLengthAt(m_targetPosition));
    if (!restored)
        return;
    m_imageView->hide();
    m_imageView->clear();
    if (m_panes[*restored])
        m_panes[*restored]->show();
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

// Clicks that a pane has not used come by here, too.
bool WsAnimatingSplitView::isOnDivider(QPoint point) const
{
    return !m_locked && m_divider->geometry().contains(point);
}

void WsAnimatingSplitView::mousePressEvent(QMouseEvent* event)
{
    m_grip.reset();
    if (event->button() != Qt::LeftButton || !isOnDivider(event->pos()))
        return event->ignore();
    // The distance from the divider's start to the mouse, so that it doesn't jump when the drag
    // begins. Pressed at 201 with a first length of 200, the grip is 1, and moving to 251 gives
    // 250.
    if (!isAnimating() && m_firstLength > 0 && m_secondLength > 0)
        m_grip = along(event->pos()) - m_firstLength;
}

void WsAnimatingSplitView::mouseDoubleClickEvent(QMouseEvent* event)
{
    const auto* pane = viewToCollapse();
    if (event->button() != Qt::LeftButton || !isOnDivider(event->pos()) || !pane)
        return event->ignore();
    // The first click of the pair has set a grip, and moving the mouse would disturb the
    // animation.
    m_grip.reset();
    // Brings the lengths to their final values, from which the next line decides between
    // collapsing and expanding.
    finishMove();
    collapseViewAtIndex(!isSubviewCollapsed(pane), pane == m_panes[0] ? 0 : 1, {});
}

// A drag never collapses a pane, as the divider could not be dragged back.
void WsAnimatingSplitView::mouseMoveEvent(QMouseEvent* event)
{
    // With a room below 2 the limits cross, which std::clamp() doesn't allow. Here the lower one
    // wins, and layOut() limits the result again.
    if (m_grip && event->buttons() & Qt::LeftButton)
        layOut(std::max(std::min(along(event->pos()) - *m_grip, room() - 1), 1));
}

void WsAnimatingSplitView::mouseReleaseEvent(QMouseEvent*) { m_grip.reset(); }
