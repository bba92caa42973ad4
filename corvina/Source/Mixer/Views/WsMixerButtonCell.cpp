/*
 * Draws one part of a stacked picture, a title shortened to fit, and a line across it if the
 * plug-in is not loaded. The setters ask for a redraw only if their value changes. A press acts at
 * once, so the later tracking methods have nothing to do.
 */
#include "corvina/Source/Mixer/Views/WsMixerButtonCell.h"

#include <QPainter>
#include <algorithm>
#include <utility>

#include "frameworks/Tessel/theme.h"

WsMixerButtonCell::WsMixerButtonCell(const QString& picture, std::vector<int> states)
    : m_picture(Picture::named(picture)), m_states(std::move(states))
{
}

QSize WsMixerButtonCell::size() const
{
    // The parts share the height evenly, so `states` must not be empty: a picture 100 high with
    // five states gives a cell 20 high.
    return {m_picture.size().width(), m_picture.size().height() / int(m_states.size())};
}

void WsMixerButtonCell::setState(int state)
{
    if (std::exchange(m_state, state) != state)
        setNeedsDisplay();
}

void WsMixerButtonCell::setTitle(const QString& title)
{
    if (std::exchange(m_title, title) != title)
        setNeedsDisplay();
}

void WsMixerButtonCell::setPluginLoaded(bool isLoaded)
{
    if (std::exchange(m_isPluginLoaded, isLoaded) != isLoaded)
        setNeedsDisplay();
}

void WsMixerButtonCell::draw(QPainter& painter)
{
    // The position of the state counts, not its value: with {1, 0, 2}, state 0 is the second part.
    // A state that is not listed would give a part below the picture.
    const auto part = std::ranges::find(m_states, m_state) - m_states.begin();
    m_picture.draw(painter, frame(), QRectF(QPointF(0, double(part) * size().height()), size()));

    const auto textFrame = frame().adjusted(3, 0, -3, -1);
    painter.setFont(theme::font(9, true));
    painter.setPen(theme::color("channelStripTextColor"));
    painter.drawText(
        textFrame, Qt::AlignCenter, painter.fontMetrics().elidedText(m_title, Qt::ElideRight, int(textFrame.width())));
    if (!m_isPluginLoaded) {
        const auto line = frame().adjusted(3, 2, -3, -3);
        painter.drawLine(line.bottomLeft(), line.topRight());
    }
}

bool WsMixerButtonCell::startTracking(QPointF /*point*/, Click click)
{
    if (!isClickable())
        return false;
    this->click(click);
    return true;
}
