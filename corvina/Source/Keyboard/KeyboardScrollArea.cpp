/*
 * Wraps the piano in a scroll area of fixed height with a permanent horizontal scroll bar, and
 * centres middle C when it gets its first size.
 */
#include "corvina/Source/Keyboard/KeyboardScrollArea.h"

#include <QResizeEvent>
#include <QScrollBar>

#include "corvina/Source/Keyboard/WsNewKeyboardView.h"

namespace {

constexpr int middleC = 60;

}  // namespace

KeyboardScrollArea::KeyboardScrollArea(WsNewKeyboardView* keyboard, QWidget* parent)
    : QScrollArea(parent), m_keyboard(keyboard)
{
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::NoFocus);  // the arrow keys are for the patches
    setWidget(keyboard);
    keyboard->setEnabled(true);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    horizontalScrollBar()->setSingleStep(keyboard->currentDataInfo().octaveWidth);
    setFixedHeight(keyboard->height() + horizontalScrollBar()->sizeHint().height());
    setMaximumWidth(keyboard->width());
}

void KeyboardScrollArea::resizeEvent(QResizeEvent* event)
{
    // The base class updates the scroll bar's range, which limits the value set below.
    QScrollArea::resizeEvent(event);
    // Only the first resize lacks a valid old size, so later ones keep the user's position.
    if (!event->oldSize().isValid())
        horizontalScrollBar()->setValue(int(m_keyboard->rectOfKeyWithNum(middleC).center().x()) - width() / 2);
}
