// The name of a keyboard zone: one line in the middle of a texture that is as wide as the line needs.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"

class WsTextAutoFit : public WsCoreTextRenderer {
public:
    // Only the height of `size` is kept.
    WsTextAutoFit(TextureTarget target, QSizeF size, bool mipmap = false);

    bool setSize(QSizeF size) override;
    // A label on top of its zone is larger, and is rendered at twice the resolution from the next text on.
    void setShowTextOnTop(bool onTop);
    // The part of size() that the line takes.
    QSizeF calculatedTexSize() const;

protected:
    Lines modifyStringArray(Lines lines) override;
    void drawTextAtPointWithY(QPainter& painter, double top) const override;

private:
    double resolution() const { return m_showTextOnTop ? 2 : 1; }

    QSizeF m_originalSize;
    QSizeF m_calculatedTexSize {0, 0};
    bool m_showTextOnTop = false;
};
