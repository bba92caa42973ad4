/*
 * Runs a button's clicks and draws it from a picture with one part per state. A press enters
 * startTracking(), which either calls perform() at once, waits for the click delay, or remembers
 * where a possible drag began. continueTracking() and stopTracking() then settle the open cases,
 * sharing m_isWaiting, m_dragStart and the delayed call. perform() chooses the action for the kind
 * of click.
 */
#include "corvina/Source/Mixer/Views/Strip/WsMixerButtonCell.h"

#include <QApplication>
#include <QPainter>
#include <algorithm>
#include <utility>

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/Tessel/theme.h"

WsMixerButtonCell::WsMixerButtonCell(MixerImage bezel, std::vector<int> states)
    : m_bezel(bezel), m_states(std::move(states))
{
}

QSize WsMixerButtonCell::size() const
{
    const auto size = image(m_bezel).size();
    return {size.width(), size.height() / int(m_states.size())};
}

void WsMixerButtonCell::setState(int state)
{
    const int last = int(m_states.size()) - 1;
    // The states are taken to be 0 to size - 1. With five states, both -1 and 7 give 4.
    state = state < 0 ? last : std::min(state, last);
    if (std::exchange(m_state, state) != state)
        setNeedsDisplay();
}

void WsMixerButtonCell::setTitle(const QString& title, const QString& toolTip, MixerColor color)
{
    // The tool tip is set before the early return, since it can change while the title stays the
    // same.
    this->toolTip = toolTip.isEmpty() ? title : toolTip;
    if (title == m_title && color == m_titleColor)
        return;
    m_title = title;
    m_titleColor = color;
    setNeedsDisplay();
}

void WsMixerButtonCell::setPluginLoaded(bool isLoaded)
{
    if (std::exchange(m_isPluginLoaded, isLoaded) != isLoaded)
        setNeedsDisplay();
}

QString WsMixerButtonCell::accessibleValue() const
{
    return stateNames.isEmpty() ? m_title : stateNames.value(m_state, stateNames.first());
}

// ---- Clicks ----

void WsMixerButtonCell::perform(Click click)
{
    const auto self = shared_from_this();  // the action may delete the button
    if (click == Click::Single || (click == Click::Double && !hasDoubleAction()))
        return Cell::click(Click::Single);
    const auto act = click == Click::Double ? doubleAction : click == Click::Drag ? dragAction : alternateAction;
    if (act)
        act();
}

bool WsMixerButtonCell::startTracking(QPointF point, Click click)
{
    if (!isClickable())
        return false;
    const auto self = shared_from_this();
    // A second press drops the single click that is still waiting, so a double click does not run
    // both actions.
    m_delayed.cancelAll();
    m_isWaiting = click == Click::Single && leftClickDelay > 0;
    setPressed(isMomentary);
    if (click == Click::Drag) {
        m_dragStart = point;
        return true;
    }
    if (!m_isWaiting) {
        perform(click);
        return true;
    }
    m_delayed.perform("click", leftClickDelay, [this] {
        m_isWaiting = false;
        perform(Click::Single);
    });
    return true;
}

void WsMixerButtonCell::continueTracking(QPointF point)
{
    if (!m_dragStart || (point - *m_dragStart).manhattanLength() < QApplication::startDragDistance())
        return;
    // Cleared first, so that further movement does not start the same drag again.
    m_dragStart.reset();
    perform(Click::Drag);
}

void WsMixerButtonCell::stopTracking(bool mouseIsUp)
{
    setPressed(false);
    m_dragStart.reset();
    // On release without a short-click action the delayed call goes on, and the single click still
    // acts when the time is up. If tracking ends in another way, the waiting click is dropped.
    if (!m_isWaiting || (mouseIsUp && !shortClickAction))
        return;
    m_isWaiting = false;
    m_delayed.cancelAll();
    if (mouseIsUp)
        shortClickAction();
}

// ---- Drawing ----

void WsMixerButtonCell::draw(QPainter& painter)
{
    // The position in the list is the part to draw: with {1, 0, 2}, state 0 uses the second part.
    // The state must be in the list, or the source lies below the picture.
    const auto part = std::ranges::find(m_states, isPressed() ? 1 : m_state) - m_states.begin();
    constexpr WsImageSegments caps {6, 6};
    drawThreeSegmentsInRect(
        painter, image(m_bezel), frame(), caps, QRectF(QPointF(0, double(part) * size().height()), size()));
    if (!m_isPluginLoaded) {
        const auto line = frame().adjusted(3, 2, -3, -2);
        painter.setPen(QPen(Qt::black, 1, Qt::SolidLine, Qt::RoundCap));
        painter.drawLine(line.topRight(), line.bottomLeft());
    }
    if (m_title.isEmpty())
        return;
    painter.setFont(theme::font(9, true));
    painter.setPen(color(m_titleColor));
    const auto metrics = painter.fontMetrics();
    const bool fits = metrics.horizontalAdvance(m_title) <= frame().width();
    // A title that is too wide gets a margin of 3 pixels on the left and 1 on the right, so a
    // frame of 50 leaves 46 for the shortened text.
    const auto line = frame().adjusted(fits ? 0 : 3, -1, fits ? 0 : -1, -1);
    painter.drawText(line, Qt::AlignCenter, metrics.elidedText(m_title, Qt::ElideRight, int(line.width())));
}
