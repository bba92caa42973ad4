// A row of pictures without a ground: the one that is pressed darkens, and disabled ones are faint. Main thread only.
#pragma once

#include "frameworks/Tessel/SegmentedControl.h"

class WsTesselSegmentedControl : public SegmentedControl {
    Q_OBJECT
public:
    using SegmentedControl::SegmentedControl;

protected:
    void drawSegment(QPainter& painter, const Segment& segment) override;
};
