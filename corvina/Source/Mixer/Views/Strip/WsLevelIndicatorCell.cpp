/*
 * Draws up to eight level bars by copying lit parts of a picture over its dark part, or as plain
 * rectangles if there is no picture for that number of bars. setLevelAndPeak() stores the values
 * and asks for a redraw only if they differ from the stored ones, and draw() turns them into pixel
 * heights.
 */
#include "corvina/Source/Mixer/Views/Strip/WsLevelIndicatorCell.h"

#include <QPainter>
#include <algorithm>
#include <cmath>
#include <utility>

#include "corvina/Source/Mixer/Models/WsLevelFormatter.h"

namespace {

// An amplitude of 0.001 is -60 dB; the limit is a little lower, so a value rounded to just below
// 0.001 still counts.
constexpr float lowestLevel = 0.0009999F;

float shownLevel(float level) { return level < lowestLevel ? 0 : level; }

// The segments of the meter are two pixels high.
double evenHeight(double height) { return height - std::remainder(height, 2); }

}  // namespace

const Picture& WsLevelIndicatorCell::picture() const
{
    static const Picture none;
    // The meter pictures follow each other in the enum by number of bars, so two bars use
    // LevelMeter + 1.
    return m_numLevels > 0 ? image(MixerImage(int(MixerImage::LevelMeter) + m_numLevels - 1)) : none;
}

QSize WsLevelIndicatorCell::size() const
{
    const auto all = image(MixerImage::LevelMeter).size();  // all parts have the same size
    return {all.width() / 3, all.height()};
}

void WsLevelIndicatorCell::setNumLevels(int count)
{
    count = std::clamp(count, 0, mostLevels);
    if (std::exchange(m_numLevels, count) == count)
        return;
    m_bars = {};
    setNeedsDisplay();
}

bool WsLevelIndicatorCell::setLevelAndPeak(int index, float level, float peak)
{
    if (index < 0 || index >= m_numLevels)
        return false;
    // Silence is set to 0 before the comparison, so noise below the limit causes no redraw.
    const Bar bar {shownLevel(level), shownLevel(peak)};
    if (std::exchange(m_bars[size_t(index)], bar) == bar)
        return false;
    setNeedsDisplay();
    return true;
}

QString WsLevelIndicatorCell::accessibleValue() const
{
    // This looks at all eight entries; the unused ones are 0, because a new number of bars clears
    // the array.
    const auto loudest = std::ranges::max(m_bars, {}, &Bar::level).level;
    return WsLevelFormatter::sharedFormatter().stringForObjectValue(loudest);
}

void WsLevelIndicatorCell::draw(QPainter& painter)
{
    const auto& meter = picture();
    if (!meter)
        return drawPlain(painter);
    const auto panel = size();
    const double way = panel.height() - 3;
    const double width = std::floor(double(panel.width()) / m_numLevels);
    meter.draw(painter, QRectF(frame().topLeft(), panel), QRectF(QPointF(), panel));
    for (int i = 0; i < m_numLevels; ++i) {
        const auto& bar = m_bars[size_t(i)];
        const auto light = [&](double bottom, double height) {
            // The part is cut to the panel, because a peak above 1 would otherwise reach beyond
            // it. The lit meter lies one panel width to the right of the dark one.
            const auto part = QRectF(width * i, panel.height() - bottom - height, width, height)
                & QRectF(QPointF(), panel);
            meter.draw(painter, part.translated(frame().topLeft()), part.translated(panel.width(), 0));
        };
        const double lit = way * std::min(bar.level, 1.0F);
        // Any level above silence lights at least 4 pixels. Otherwise the height goes to the
        // nearest even number: 28.7 gives 28 and 29.4 gives 30.
        const double top = lit < 4 && bar.level > 0 ? 4 : evenHeight(lit);
        light(0, top + 1);
        // The mark is left out when the bar already covers it.
        if (const double peak = evenHeight(way * bar.peak); peak > top)
            light(peak + 1, 2);
    }
}

void WsLevelIndicatorCell::drawPlain(QPainter& painter) const
{
    for (int i = 0; i < m_numLevels; ++i) {
        const double width = frame().width() / m_numLevels;
        const QRectF bar(frame().x() + i * width, frame().y(), width - 1, frame().height());
        const double lit = bar.height() * std::min(m_bars[size_t(i)].level, 1.0F);
        painter.fillRect(bar, color(MixerColor::EQZeroLine));
        painter.fillRect(bar.adjusted(0, bar.height() - lit, 0, 0), color(MixerColor::EQLine));
    }
}
