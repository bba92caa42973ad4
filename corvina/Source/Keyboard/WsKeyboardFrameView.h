// The frame of the keyboard window. It always looks active, as the window is played while another one has the focus.
#pragma once

#include "frameworks/KxCore/ui/JxTexturedFrameView.h"
#include "resources/KxResources/KxResources.h"

class WsKeyboardFrameView : public JxTexturedFrameView {
    Q_OBJECT
public:
    using JxTexturedFrameView::JxTexturedFrameView;

    QRect titleFrame() const override { return {0, 2, width(), 20}; }
    QRect resizeCornerFrame() const override { return {width() - 17, height() - 17, 17, 16}; }

protected:
    int titleShadowYOffset() const override { return 2; }
    int windowWidgetXOffset() const override { return 5; }
    int windowButtonDistance() const override { return 5; }
    int windowWidgetVerticalPositionOffset() const override { return 3; }
    bool hasActiveAppearance() const override { return true; }

    Picture loadImage(const QString& name) const override
    {
        const auto image = Picture::named(name);
        return image ? image : PelionImageFromName(name);
    }
};
