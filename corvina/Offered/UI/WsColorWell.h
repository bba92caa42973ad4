// A colour well that calls `clickAction` when the mouse is pressed on it, before it opens the panel. Main thread only.
#pragma once

#include <functional>

#include "platform/ui/ColorWell.h"

class WsColorWell : public ColorWell {
    Q_OBJECT
public:
    using ColorWell::ColorWell;

    std::function<void()> clickAction;

protected:
    void mousePressEvent(QMouseEvent* event) override
    {
        if (clickAction)
            clickAction();
        ColorWell::mousePressEvent(event);
    }
};
