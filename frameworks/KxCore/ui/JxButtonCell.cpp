#include "frameworks/KxCore/ui/JxButtonCell.h"

#include <QApplication>
#include <QPainter>
#include <cmath>
#include <utility>

#include "platform/ui/CellView.h"

void JxButtonCell::setTitle(const QString& title)
{
    m_title = title;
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
    const auto* own = view()->window();
    auto* active = QApplication::activeWindow();
    while (s_ignoresOwnWindows && active && active != own)
        active = active->parentWidget() ? active->parentWidget()->window() : nullptr;
    return active == own;
}

JxState JxButtonCell::displayState() const
{
    const bool looksOn = style == JxButtonStyle::Toggle ? m_isOn : isPressed();
    if (!isEnabled() || (showsDisabledWhenInactive && view() && !isWindowActive()))
        return style == JxButtonStyle::Toggle && m_isOn ? JxState::OnDisabled : JxState::OffDisabled;
    if (isPressed())
        return looksOn ? JxState::OnPressed : JxState::OffPressed;
    return looksOn ? JxState::On : JxState::Off;
}

Picture JxButtonCell::image(int id, JxState state) const
{
    return id == kImage_None ? Picture() : JxResourceProvider::defaultResourceProvider().imageForIDAndState(id, state);
}

void JxButtonCell::draw(QPainter& painter)
{
    const auto state = displayState();
    const bool isFaint = state == JxState::OffDisabled || state == JxState::OnDisabled;
    const auto drawAt = [&](const Picture& picture, QPointF point) {
        painter.setOpacity(isFaint ? disabledOpacity : 1);
        picture.draw(painter, QRectF(point, picture.size()));
    };
    // The upper left corner of a picture that has its middle on the button's.
    const auto centered = [&](const Picture& picture) {
        return frame().topLeft()
            + QPointF(std::floor((frame().width() - picture.size().width()) / 2),
                std::floor((frame().height() - picture.size().height()) / 2));
    };
    drawAt(image(imageID, state), frame().topLeft());
    const auto content = image(contentImageID, state);
    drawAt(content, centered(content) + contentOffset);
    if (showsTitle) {
        const auto area = frame().marginsRemoved(titleInset);
        painter.setFont(titleFont.value_or(view()->font()));
        painter.setPen(isFaint ? QColor(132, 132, 132) : view()->palette().color(QPalette::ButtonText));
        painter.drawText(area, Qt::AlignCenter,
            painter.fontMetrics().elidedText(m_title, Qt::ElideMiddle, int(area.width())));
    }
    auto right = image(rightImageID, state);
    if (!right)
        right = image(rightImageID, JxState::Off);
    drawAt(right, {frame().right() - right.size().width() - 2, centered(right).y()});
}

void setUpJxButtonCell(JxButtonCell& cell, JxButtonStyle style, int imageID, bool showsDisabledWhenInactive)
{
    cell.style = style;
    cell.imageID = imageID;
    cell.showsDisabledWhenInactive = showsDisabledWhenInactive;
    cell.setNeedsDisplay();
}
