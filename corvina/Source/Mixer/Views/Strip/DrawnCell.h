// A passive part of a channel strip: it displays something. Main thread only.
#pragma once

#include <functional>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"

class DrawnCell : public MixerCell {
public:
    // `paint` reads the frame and the selected state from the cell.
    explicit DrawnCell(std::function<void(QPainter&, const DrawnCell&)> paint) : m_paint(std::move(paint)) {}

protected:
    void draw(QPainter& painter) override { m_paint(painter, *this); }

private:
    const std::function<void(QPainter&, const DrawnCell&)> m_paint;
};
