#include "corvina/Source/UI/Cells/WsSwitchButtonCell.h"

#include <QApplication>
#include <QPainter>
#include <cmath>

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/KxCore/ui/JxTexturedFrameView.h"
#include "platform/ui/CellView.h"

namespace {

bool isDisabled(JxState state) { return state == JxState::OffDisabled || state == JxState::OnDisabled; }

// From the frame's corner to that of a picture on its middle.
QPointF centering(const Picture& image, const QRectF& frame)
{
    const auto room = frame.size() - image.size();
    return {std::floor(room.width() / 2), std::floor(room.height() / 2)};
}

}  // namespace

WsSwitchButtonCell::WsSwitchButtonCell()
{
    m_repeat.callOnTimeout([this] {
        m_repeat.setInterval(periodicInterval);
        sendAction();
    });
}

// ---- State ---------------------------------------------------------------------------------------------------------

void WsSwitchButtonCell::setImageID(WsImageSet set)
{
    m_imageID = set;
    redraw();
}

void WsSwitchButtonCell::setTitle(const QString& title)
{
    m_title = accessibleName = title;
    redraw();
}

void WsSwitchButtonCell::setOn(bool isOn) { stateWasSet(std::exchange(m_isOn, isOn) != isOn); }

void WsSwitchButtonCell::setHighlighted(bool isHighlighted)
{
    const bool hasChanged = isPressed() != isHighlighted;
    setPressed(isHighlighted);
    stateWasSet(hasChanged);
}

void WsSwitchButtonCell::setEnabled(bool isEnabled)
{
    const bool hasChanged = this->isEnabled() != isEnabled;
    Cell::setEnabled(isEnabled);
    stateWasSet(hasChanged);
}

void WsSwitchButtonCell::setEditedFlag(bool isEdited)
{
    if (std::exchange(m_isEdited, isEdited) != isEdited)
        redraw();
}

void WsSwitchButtonCell::setMouseOver(bool isMouseOver)
{
    if (std::exchange(m_isMouseOver, isMouseOver) != isMouseOver)
        redraw();
}

void WsSwitchButtonCell::stateWasSet(bool hasChanged)
{
    redraw();
    if (hasChanged && didChangeState)
        didChangeState();
}

void WsSwitchButtonCell::redraw()
{
    setNeedsDisplay();
    if (willRedraw)
        willRedraw();
}

JxState WsSwitchButtonCell::dfState() const
{
    if (!isEnabled() || (view() && !view()->isEnabled()))
        return m_isOn ? JxState::OnDisabled : JxState::OffDisabled;
    if (isPressed())
        return m_isOn ? JxState::OnPressed : JxState::OffPressed;
    return m_isOn ? JxState::On : JxState::Off;
}

JxState WsSwitchButtonCell::dfDisplayState() const
{
    constexpr auto mouseOver = JxState::OffPressed;
    auto state = dfState();
    if (buttonType == JxButtonStyle::Momentary) {
        if (isDisabled(state))
            return JxState::OffDisabled;
        if (!isPressed() && isMouseInWindowButtons())
            return mouseOver;
        state = isPressed() ? JxState::OnPressed : m_isMouseOver ? mouseOver : JxState::Off;
    }
    if (!showsDisabledWhenNotMainWindow || isWindowActive())
        return state;
    return state < JxState::On ? JxState::OffDisabled : JxState::OnDisabled;
}

bool WsSwitchButtonCell::isWindowActive() const
{
    const auto* own = view() ? view()->window() : nullptr;
    const auto* active = QApplication::activeWindow();
    while (s_inactiveWindowMode == InactiveWindowMode::NotMain && active && active != own)
        active = active->parentWidget() ? active->parentWidget()->window() : nullptr;
    return own && active == own;
}

bool WsSwitchButtonCell::isMouseInWindowButtons() const
{
    const auto* frame = view() ? qobject_cast<JxTexturedFrameView*>(view()->parentWidget()) : nullptr;
    return frame && frame->mouseInGroup(view());
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

QSizeF WsSwitchButtonCell::cellSize() const
{
    return imageInSet(m_imageID, dfDisplayState()).size().expandedTo({0, 0});
}

QSizeF WsSwitchButtonCell::titleSize() const { return QFontMetricsF(font()).size(0, m_title); }

QFont WsSwitchButtonCell::font() const { return titleFont.value_or(view() ? view()->font() : QFont()); }

Picture WsSwitchButtonCell::imageForDisplayState(JxState state)
{
    return imageInSet(m_isEdited && editedImageID != WsImageSet::None ? editedImageID : m_imageID, state);
}

void WsSwitchButtonCell::draw(QPainter& painter)
{
    if (!drawsContent)
        return;
    const auto state = dfDisplayState();
    const double alpha = isDisabled(state) ? disabledAlpha : 1;

    const auto image = imageForDisplayState(state);
    const auto middle = centering(image, frame());
    const QPointF offset(centersImageHorizontally ? middle.x() : 0, centersImageVertically ? middle.y() : 0);
    drawAtPoint(painter, image, frame().topLeft() + offset + imageInset, alpha);

    const auto content = imageInSet(contentImageID, state);
    drawAtPoint(painter, content, frame().topLeft() + centering(content, frame()) + contentOffset, alpha);
    if (showsTitle)
        drawTitle(painter, state, alpha);
    if (shouldDrawButtonImage)
        drawAtPoint(painter, buttonImage, buttonImageInset, alpha);
}

void WsSwitchButtonCell::drawTitle(QPainter& painter, JxState state, double alpha) const
{
    const auto& text = state == JxState::OnPressed && !alternateTitle.isEmpty() ? alternateTitle : m_title;
    const auto area = frame().adjusted(leftTitleInset, verticalTitleInset, -rightTitleInset, -verticalTitleInset);
    painter.setFont(font());
    painter.setPen(isDisabled(state) ? QColor(132, 132, 132, qRound(255 * alpha))
                                     : titleForegroundColor.value_or(view()->palette().color(QPalette::ButtonText)));
    painter.drawText(area, int(titleAlignment | Qt::AlignVCenter),
        painter.fontMetrics().elidedText(text, Qt::ElideMiddle, int(area.width())));

    const auto own = imageInSet(rightImageID, state);
    const auto image = own ? own : imageInSet(rightImageID);
    const QPointF corner(frame().right() - image.size().width() - 2,
        frame().top() + std::ceil((frame().height() - image.size().height()) / 2));
    drawAtPoint(painter, image, corner, !own && isDisabled(state) ? 0.5 : 1);
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

void WsSwitchButtonCell::click(Click click)
{
    m_mouseDownClick = click;
    setOn(!m_isOn);
    sendAction();
}

void WsSwitchButtonCell::sendAction()
{
    const auto self = weak_from_this().lock();  // the action may remove the cell
    if (sendsAction)
        Cell::click(m_mouseDownClick);
}

bool WsSwitchButtonCell::startTracking(QPointF, Click click)
{
    if (ignoresControlClick && QGuiApplication::keyboardModifiers() & Qt::MetaModifier)
        return false;
    m_mouseDownClick = click;
    setHighlighted(true);
    if (isContinuous && !popUpMode)
        m_repeat.start(periodicDelay);
    if (popUpMode || actsOnMouseDown)
        sendAction();
    if (popUpMode)
        setHighlighted(false);
    return true;
}

void WsSwitchButtonCell::continueTracking(QPointF point)
{
    if (!popUpMode && frame().contains(point) != isPressed())
        setHighlighted(!isPressed());
}

void WsSwitchButtonCell::stopTracking(bool mouseIsUp)
{
    const bool isInside = isPressed();
    m_repeat.stop();
    setHighlighted(false);
    if (popUpMode || !mouseIsUp)
        return;
    if (isInside)
        setOn(!m_isOn);
    if (actsOnMouseUp && (isInside || isContinuous))
        sendAction();
}
