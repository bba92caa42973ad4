/*
 * Runs a one-segment control whose learning state is kept in its cell. Clicks and callers both go
 * through setPulsating(), which changes the cell and then tells the listeners.
 */
#include "corvina/Source/UI/Views/WsLearnButton.h"

#include <QPainter>

WsLearnButton::WsLearnButton(QWidget* parent) : SegmentedControl(parent)
{
    connect(this, &SegmentedControl::clicked, this, [this] { setPulsating(!learning()); });
}

// Runs while m_cell is being initialised, before the constructor's body, so it must not use
// m_cell. The segment has to exist before the cell can refer to it.
Segment& WsLearnButton::makeSegment()
{
    setSegmentCount(1);
    return segment(0);
}

void WsLearnButton::setPulsating(bool pulsating)
{
    if (pulsating == learning())
        return;
    m_cell.setPulsating(pulsating);
    emit learnModeChanged(pulsating, this);
}

QSize WsLearnButton::sizeHint() const
{
    return {fontMetrics().horizontalAdvance(WsLearnButtonCell::tr("Learning")) + 24, 24};
}

void WsLearnButton::drawSegment(QPainter& painter, const Segment& segment)
{
    if (!learning())
        return SegmentedControl::drawSegment(painter, segment);
    // The glow goes over the background but under the title.
    drawSegmentBackground(painter, segment);
    m_cell.drawGlow(painter);
    painter.setPen(Qt::black);
    painter.drawText(segment.frame(), Qt::AlignCenter, segment.label());
}
