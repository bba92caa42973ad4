// The tuner's note name. Its lines stand side by side at the bottom of the area, the second ("C\n♯") smaller.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"

class WsTextSingleNoteRender : public WsTextAutoSizing {
public:
    using WsTextAutoSizing::WsTextAutoSizing;

    double textHeight() const override;

protected:
    Lines modifyStringArray(Lines lines) override;
    VerticalAlignment verticalAlignment() const override { return VerticalAlignment::Bottom; }
    void drawTextAtPointWithY(QPainter& painter, double top) const override;
};
