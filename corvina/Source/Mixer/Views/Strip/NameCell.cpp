/*
 * Paints a channel's name and number on a coloured band. show() stores the content and setLines()
 * the places; draw() combines both, and a double click uses the place of the name.
 */
#include "corvina/Source/Mixer/Views/Strip/NameCell.h"

#include <QPainter>
#include <utility>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "frameworks/Tessel/theme.h"

void NameCell::show(const Content& content)
{
    // Equal content must not cause a repaint.
    if (content == m_content)
        return;
    m_content = content;
    toolTip = content.name;
    setNeedsDisplay();
}

void NameCell::setLines(const QRectF& nameLine, const QRectF& numberLine)
{
    m_nameLine = nameLine;
    m_numberLine = numberLine;
}

void NameCell::draw(QPainter& painter)
{
    constexpr double radius = 3;
    const auto fill = WsColorSource::modifiedColorForColor(m_content.color, 0.5F);
    painter.setPen(Qt::NoPen);
    painter.setBrush(fill);
    // If the band continues in the next strip, its round end is outside of the cell.
    const bool hasLeftEnd = m_content.part == WsGroupingPart::None || m_content.part == WsGroupingPart::First;
    const bool hasRightEnd = m_content.part == WsGroupingPart::None || m_content.part == WsGroupingPart::Last;
    // For the first strip of a group, the left edge is 5 inside the frame and the right edge 6
    // outside, so both rounded corners on the right are beyond the cell.
    painter.drawRoundedRect(
        frame().adjusted(hasLeftEnd ? 5 : -2 * radius, 0, hasRightEnd ? -5 : 2 * radius, 0), radius, radius);

    const double luminance = 0.3 * fill.redF() + 0.59 * fill.greenF() + 0.11 * fill.blueF();
    // The text colour depends on the brightness of the fill: mid-grey gives 0.5 and passes true,
    // pure green gives 0.59 and passes false.
    painter.setPen(WsMixerResourceProvider::sharedInstance().colorWithID(MixerColor::Name, luminance < 0.53));
    painter.setFont(theme::font(9, true));
    const auto drawLine = [&](const QRectF& line, const QString& text) {
        if (!line.isEmpty())
            painter.drawText(line.translated(frame().topLeft()), Qt::AlignCenter,
                painter.fontMetrics().elidedText(text, Qt::ElideRight, int(line.width())));
    };
    drawLine(m_nameLine, m_content.name);
    drawLine(m_numberLine, m_content.number);
}

bool NameCell::startTracking(QPointF /*point*/, Click click)
{
    if (click != Click::Double || m_nameLine.isEmpty())
        return false;
    // The parameter hides the method of the same name, hence this->.
    this->click(click);
    return true;
}
