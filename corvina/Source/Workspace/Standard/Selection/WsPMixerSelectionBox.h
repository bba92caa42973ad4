// The selection boxes of mixer controls, which have a handle for the edge of their label and place the control's badge.
#pragma once

#include "corvina/Source/Workspace/Standard/Selection/WsPGLSelectionBox.h"

struct WsRTMixerItem;

class WsPMixerSelectionBox : public WsPGLSelectionBox {
public:
    using WsPGLSelectionBox::WsPGLSelectionBox;

    // Puts the badge of a control without a mapping into the lower right corner of its body.
    void calculateWithRenderItem(WsRTMixerItem& item) const;
};

// On the panel the label lies below a line across the control.
class WsPMixerSelection2DGrid : public WsPMixerSelectionBox {
public:
    using WsPMixerSelectionBox::WsPMixerSelectionBox;

protected:
    Handles handles() const override;
    void calculateLines() override;
};

// On a shelf the label is a flap that hangs from the control's nearer edge.
class WsPMixerSelection3DShelf : public WsPMixerSelectionBox {
public:
    using WsPMixerSelectionBox::WsPMixerSelectionBox;

    // Also true where a label flap would hang, between the control's first corner and the far end of the flap.
    bool isPointInEvent(const WsMouseEvent& event) const override;
    // It has side handles of its own, which leave no gaps in the outline.
    bool showNonproportionalScalers() const override { return false; }

protected:
    Handles handles() const override;
    void calculateLines() override;
    bool isPointOnHandle(const QPointF& point, const Handle& handle) const override;

private:
    Handles ownHandles() const;
    // The vector from the flap's hinge to its free edge.
    glPoint3f flap() const;
};
