#include "corvina/Source/Keyboard/KeyboardScrollArea.h"

#include <QResizeEvent>
#include <QScrollBar>

#include "corvina/Source/Keyboard/WsNewKeyboardView.h"

namespace {

constexpr int octave = 7;  // white keys
constexpr int middleC = 60;

}  // namespace

KeyboardScrollArea::KeyboardScrollArea(WsNewKeyboardView* keyboard, QWidget* parent)
    : QScrollArea(parent), m_keyboard(keyboard)
{
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::NoFocus);  // the arrow keys are for the patches
    setWidget(keyboard);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    horizontalScrollBar()->setSingleStep(octave * keyboard->whiteKeyWidth());
    setFixedHeight(keyboard->height() + horizontalScrollBar()->sizeHint().height());
    setMaximumWidth(keyboard->width());
}

void KeyboardScrollArea::resizeEvent(QResizeEvent* event)
{
    QScrollArea::resizeEvent(event);
    if (!event->oldSize().isValid())
        horizontalScrollBar()->setValue(int(m_keyboard->rectOfKeyWithNum(middleC).center().x()) - width() / 2);
}
