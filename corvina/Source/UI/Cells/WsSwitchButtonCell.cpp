/*
 * Turns mouse tracking into presses, toggles and actions, and picks the picture that shows the
 * resulting state. The setters pass the change to the base class, then redraw and report real
 * changes through didChangeState. A press starts in startTracking(), follows the pointer in
 * continueTracking() and ends in stopTracking(), which relies on the pressed state the other two
 * left behind.
 */
#include "corvina/Source/UI/Cells/WsSwitchButtonCell.h"

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/KxCore/ui/JxTexturedFrameView.h"
#include "platform/ui/CellView.h"

WsSwitchButtonCell::WsSwitchButtonCell()
{
    showsTitle = false;
    leftTitleInset = rightTitleInset = 6;
    verticalTitleInset = 2;
    showsDisabledWhenNotMainWindow = true;
    m_repeat.callOnTimeout([this] {
        // The timer starts with periodicDelay and changes to the shorter interval at its first
        // tick. With the defaults, the action repeats after 400, 550 and 700 ms.
        m_repeat.setInterval(periodicInterval);
        sendAction();
    });
}

// ---- State ---------------------------------------------------------------------------------------------------------

void WsSwitchButtonCell::setImageID(WsImageSet set)
{
    JxButtonCell::imageID = int(set);
    redraw();
}

void WsSwitchButtonCell::setTitle(const QString& title)
{
    JxButtonCell::setTitle(title);
    redraw();
}

void WsSwitchButtonCell::setOn(bool isOn)
{
    // Has to be read before the base class stores the new value, or no change would ever be
    // reported.
    const bool hasChanged = this->isOn() != isOn;
    JxButtonCell::setOn(isOn);
    stateWasSet(hasChanged);
}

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

// Redraws even if the value is the same, but calls didChangeState only for a change.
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

JxState WsSwitchButtonCell::dfDisplayState() const
{
    // An enabled momentary button that is not pressed takes the OffPressed picture while the mouse
    // is in its group of window buttons, so the group changes its look together.
    const bool isInGroup = style == JxButtonStyle::Momentary && !isPressed() && !isDisabled(dfState())
        && isMouseInWindowButtons();
    return isInGroup ? JxState::OffPressed : JxButtonCell::dfDisplayState();
}

bool WsSwitchButtonCell::isMouseInWindowButtons() const
{
    const auto* frame = view() ? qobject_cast<JxTexturedFrameView*>(view()->parentWidget()) : nullptr;
    return frame && frame->mouseInGroup(view());
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

QSizeF WsSwitchButtonCell::cellSize() const
{
    return imageInSet(imageID(), dfDisplayState()).size().expandedTo({0, 0});
}

Picture WsSwitchButtonCell::imageForDisplayState(JxState state)
{
    return imageInSet(m_isEdited && editedImageID != WsImageSet::None ? editedImageID : imageID(), state);
}

void WsSwitchButtonCell::draw(QPainter& painter)
{
    if (!drawsContent)
        return;
    JxButtonCell::draw(painter);
    if (shouldDrawButtonImage)
        drawAtPoint(painter, buttonImage, buttonImageInset, isDisabled(dfDisplayState()) ? disabledAlpha : 1);
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

void WsSwitchButtonCell::click(Click click)
{
    m_mouseDownClick = click;
    setOn(!isOn());
    sendAction();
}

void WsSwitchButtonCell::sendAction()
{
    // Holding a shared pointer keeps the members valid until Cell::click() has returned.
    const auto self = weak_from_this().lock();  // the action may remove the cell
    if (sendsAction)
        Cell::click(m_mouseDownClick);
}

bool WsSwitchButtonCell::startTracking(QPointF, Click click)
{
    // On macOS, Qt reports the Control key as MetaModifier.
    if (ignoresControlClick && QGuiApplication::keyboardModifiers() & Qt::MetaModifier)
        return false;
    m_mouseDownClick = click;
    setHighlighted(true);
    if (isContinuous && !popUpMode)
        m_repeat.start(periodicDelay);
    if (popUpMode || actsOnMouseDown)
        sendAction();
    // The action has already run, so the cell only flashes and is not left pressed.
    if (popUpMode)
        setHighlighted(false);
    return true;
}

void WsSwitchButtonCell::continueTracking(QPointF point)
{
    // Flips the pressed state when the pointer crosses the edge of the frame, so that
    // stopTracking() can read from it whether the release is inside.
    if (!popUpMode && frame().contains(point) != isPressed())
        setHighlighted(!isPressed());
}

void WsSwitchButtonCell::stopTracking(bool mouseIsUp)
{
    // Must be read before setHighlighted(false) clears it.
    const bool isInside = isPressed();
    m_repeat.stop();
    setHighlighted(false);
    if (popUpMode || !mouseIsUp)
        return;
    // Toggles before the action is sent, so the action finds the new state.
    if (isInside)
        setOn(!isOn());
    // A continuous cell also sends its action when it is released outside, though it toggles only
    // inside.
    if (actsOnMouseUp && (isInside || isContinuous))
        sendAction();
}
