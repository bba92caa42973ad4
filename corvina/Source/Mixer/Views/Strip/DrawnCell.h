// A part of a channel strip that only shows something. Main thread only.
#pragma once

#include <functional>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"

class DrawnCell : public MixerCell {
public:
    // Called with the cell, for its frame and whether the strip is selected.
    explicit DrawnCell(std::function<void(QPainter&, const DrawnCell&)> paint) : m_paint(std::move(paint)) {}

protected:
    void draw(QPainter& painter) override { m_paint(painter, *this); }

private:
    const std::function<void(QPainter&, const DrawnCell&)> m_paint;
};
