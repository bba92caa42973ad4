/*
 * Chooses the box direction anew in each layout pass, by comparing the frame's width with what the
 * forms need side by side.
 */
#include "platform/ui/FormColumns.h"

#include <algorithm>

void FormColumns::setGeometry(const QRect& frame)
{
    const auto wanted = frame.width() < widthSideBySide() ? TopToBottom : LeftToRight;
    if (direction() != wanted)
        setDirection(wanted);
    QHBoxLayout::setGeometry(frame);
}

int FormColumns::widthSideBySide() const
{
    const auto margins = contentsMargins();
    int width = margins.left() + margins.right(), forms = 0;
    for (int i = 0; i < count(); ++i) {
        if (const auto* item = itemAt(i); item->widget() && !item->isEmpty()) {
            width += item->minimumSize().width();
            ++forms;
        }
    }
    // Three forms 200 wide with spacing 10 and no margins need 620. Without forms, max() keeps the
    // number of gaps at 0 instead of -1.
    return width + std::max(forms - 1, 0) * std::max(spacing(), 0);
}
