/*
 * Keeps a button's on state and title and draws it from pictures chosen by state. dfState()
 * combines on, pressed and enabled into the actual state; dfDisplayState() adapts it to the
 * button's style and to an inactive window. draw() determines the displayed state once and uses it
 * for the background, the content picture and the title, painted in this order.
 */
#include "frameworks/KxCore/ui/JxButtonCell.h"

#include <QApplication>
#include <QPainter>
#include <cmath>
#include <utility>

#include "platform/ui/CellView.h"

void JxButtonCell::setTitle(const QString& title)
{
    m_title = title;
    // Replaces any other accessible name, so a different one has to be set after the title.
    accessibleName = title;
    setNeedsDisplay();
}

void JxButtonCell::setOn(bool isOn)
{
    if (std::exchange(m_isOn, isOn) != isOn)
        setNeedsDisplay();
}

void JxButtonCell::click(Click click)
{
    // Switches first, so that whatever the base class sets off already sees the new state.
    if (style == JxButtonStyle::Toggle)
        setOn(!m_isOn);
    Cell::click(click);
}

QString JxButtonCell::accessibleValue() const
{
    if (style != JxButtonStyle::Toggle)
        return {};
    return m_isOn ? QCoreApplication::translate("JxButtonCell", "On") : QCoreApplication::translate("JxButtonCell", "Off");
}

bool JxButtonCell::isWindowActive() const
{
    const auto* own = view() ? view()->window() : nullptr;
    const auto* active = QApplication::activeWindow();
    // Climbs from the active window through its parents: a dialog opened above the button's window
    // leads back to it, which then counts as active. Without an active window, or without a view,
    // the result is false.
    while (s_ignoresOwnWindows && active && active != own)
        active = active->parentWidget() ? active->parentWidget()->window() : nullptr;
    return own && active == own;
}

JxState JxButtonCell::dfState() const
{
    // Disabled takes precedence over pressed, and a disabled view disables its cells.
    if (!isEnabled() || (view() && !view()->isEnabled()))
        return m_isOn ? JxState::OnDisabled : JxState::OffDisabled;
    if (isPressed())
        return m_isOn ? JxState::OnPressed : JxState::OffPressed;
    return m_isOn ? JxState::On : JxState::Off;
}

JxState JxButtonCell::dfDisplayState() const
{
    constexpr auto mouseOver = JxState::OffPressed;
    auto state = dfState();
    // A momentary button ignores m_isOn: it shows the on picture just while pressed, and the
    // off-pressed picture serves for the mouse being over it.
    if (style == JxButtonStyle::Momentary)
        state = isDisabled(state) ? JxState::OffDisabled
            : isPressed()         ? JxState::OnPressed
            : showsMouseOver()    ? mouseOver
                                  : JxState::Off;
    if (!showsDisabledWhenNotMainWindow || isWindowActive())
        return state;
    // Relies on JxState listing the off states before On. A toggle that is on thus still looks on,
    // but disabled.
    return state < JxState::On ? JxState::OffDisabled : JxState::OnDisabled;
}

Picture JxButtonCell::image(int id, JxState state) const
{
    return id == kImage_None ? Picture() : JxResourceProvider::defaultResourceProvider().imageForIDAndState(id, state);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

namespace {

void drawAt(QPainter& painter, const Picture& picture, QPointF point, double opacity)
{
    const auto before = painter.opacity();
    // Multiplies, so that an opacity already set on the painter is kept: 0.8 and 0.5 give 0.4.
    painter.setOpacity(before * opacity);
    picture.draw(painter, QRectF(point, picture.size()));
    painter.setOpacity(before);
}

// Returns the offset of a picture that is centred in the frame.
QPointF centering(const Picture& picture, const QRectF& frame)
{
    // Rounded down to whole units: a picture of 16 in a frame of 21 starts at 2. A picture larger
    // than the frame gets a negative offset and sticks out on both sides.
    const auto room = frame.size() - picture.size();
    return {std::floor(room.width() / 2), std::floor(room.height() / 2)};
}

}  // namespace

QFont JxButtonCell::font() const { return titleFont.value_or(view() ? view()->font() : QFont()); }

// Measures the full title without insets, the right picture or alternateTitle.
QSizeF JxButtonCell::titleSize() const { return QFontMetricsF(font()).size(0, m_title); }

void JxButtonCell::draw(QPainter& painter)
{
    const auto state = dfDisplayState();
    const double alpha = isDisabled(state) ? disabledAlpha : 1;

    const auto picture = imageForDisplayState(state);
    const auto middle = centering(picture, frame());
    const QPointF offset(centersImageHorizontally ? middle.x() : 0, centersImageVertically ? middle.y() : 0);
    drawAt(painter, picture, frame().topLeft() + offset + imageInset, alpha);

    const auto content = image(contentImageID, state);
    drawAt(painter, content, frame().topLeft() + centering(content, frame()) + contentOffset, alpha);
    if (showsTitle)
        drawTitle(painter, state);
}

void JxButtonCell::drawTitle(QPainter& painter, JxState state) const
{
    // A toggle shows the alternate title when pressed while on; a momentary button shows it at
    // each press.
    const auto& text = state == JxState::OnPressed && !alternateTitle.isEmpty() ? alternateTitle : m_title;
    // The right picture is not deducted here, so rightTitleInset has to make room for it. The cell
    // must be in a view, whose palette is used below.
    const auto area = frame().adjusted(leftTitleInset, verticalTitleInset, -rightTitleInset, -verticalTitleInset);
    painter.setFont(font());
    const auto& palette = view()->palette();
    painter.setPen(isDisabled(state) ? palette.color(QPalette::Disabled, QPalette::ButtonText)
                                     : titleForegroundColor.value_or(palette.color(QPalette::ButtonText)));
    painter.drawText(area, int(titleAlignment | Qt::AlignVCenter),
        painter.fontMetrics().elidedText(text, Qt::ElideMiddle, int(area.width())));

    const auto own = image(rightImageID, state);
    // If there is no picture for this state, the one for Off stands in, at half opacity when the
    // button is disabled.
    const auto picture = own ? own : image(rightImageID, JxState::Off);
    const QPointF corner(frame().right() - picture.size().width() - 2,
        frame().top() + std::ceil((frame().height() - picture.size().height()) / 2));
    drawAt(painter, picture, corner, !own && isDisabled(state) ? 0.5 : 1);
}

void setUpJxButtonCell(JxButtonCell& cell, JxButtonStyle style, int imageID, bool showsDisabledWhenNotMainWindow)
{
    // Leaves the title, the on state and all other properties as they are.
    cell.style = style;
    cell.imageID = imageID;
    cell.showsDisabledWhenNotMainWindow = showsDisabledWhenNotMainWindow;
    cell.setNeedsDisplay();
}
