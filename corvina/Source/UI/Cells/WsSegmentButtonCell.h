// A segment of a switch with titles: its picture is stretched to the segment's width, between a cap at either end.
// Main thread only.
#pragma once

#include <array>

#include "corvina/Source/UI/Cells/WsSwitchButtonCell.h"

class WsSegmentButtonCell : public WsSwitchButtonCell {
public:
    // 0 uses the width of the frame.
    void setWidth(double width) { m_width = width; }

    QSizeF cellSize() const override;

    // ---- Offered: Corvina does not call these ----

    // An end without a cap has the image set None.
    void setCapImageIDs(WsImageSet left, WsImageSet right);

protected:
    Picture imageForDisplayState(JxState state) override;

private:
    void createImages(QSize size);

    WsImageSet m_leftCapImageID = WsImageSet::None;
    WsImageSet m_rightCapImageID = WsImageSet::None;
    double m_width = 0;

    std::array<Picture, 6> m_images;  // by display state
    QSize m_sizeOfImages;
    WsImageSet m_bodyOfImages = WsImageSet::None;
};
