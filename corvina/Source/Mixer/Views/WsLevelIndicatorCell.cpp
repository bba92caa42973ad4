/*
 * Keeps a level and a peak for each bar in the form in which they are drawn. setNumLevels() picks
 * the picture, sets the size and empties the bars, so the constructor calls it before anything
 * else. draw() copies the dark meter and then lays pieces of the lit one over it.
 */
#include "corvina/Source/Mixer/Views/WsLevelIndicatorCell.h"

#include <QPainter>
#include <algorithm>
#include <cmath>
#include <utility>

#include "corvina/Source/Mixer/Views/WsLevelFormatter.h"

namespace {

// Just under 0.001, which is -60 dB, so that rounding does not hide exactly that level.
constexpr float lowestLevel = 0.0009999F;

float shownLevel(float level) { return level < lowestLevel ? 0 : std::min(level, 1.0F); }

// The lights of the meter are two pixels high.
double evenHeight(double height) { return height - std::remainder(height, 2); }

}  // namespace

void WsLevelIndicatorCell::setNumLevels(int count)
{
    count = std::clamp(count, 1, int(m_bars.size()));
    if (count == m_numLevels)
        return;
    m_numLevels = count;
    m_bars = {};
    m_picture = Picture::named(count == 1 ? "LevelMeterMonoWideTransp" : "LevelMeterStereoTransp");
    m_size = {m_picture.size().width() / 3, m_picture.size().height()};
    setNeedsDisplay();
}

bool WsLevelIndicatorCell::setLevelAndPeak(int index, float level, float peak)
{
    if (index < 0 || index >= m_numLevels)
        return false;
    const Bar bar {shownLevel(level), shownLevel(peak)};
    if (std::exchange(m_bars[size_t(index)], bar) == bar)
        return false;
    setNeedsDisplay();
    return true;
}

QString WsLevelIndicatorCell::accessibleValue() const
{
    // With a single bar the second one is still zero, so it does not affect the result.
    const auto loudest = std::ranges::max(m_bars, {}, &Bar::level).level;
    return WsLevelFormatter::sharedFormatter().stringForObjectValue(loudest);
}

void WsLevelIndicatorCell::draw(QPainter& painter)
{
    const double height = m_size.height();
    // Leaves room for the peak's mark at full scale. With a height of 103 this is 100: level 0.5
    // lights the lowest 51 rows, and peak 1 the two topmost, 101 and 102 from the bottom.
    const double way = height - 3;
    const double width = m_size.width() / m_numLevels;
    m_picture.draw(painter, QRectF(frame().topLeft(), m_size), QRectF(QPointF(), m_size));
    for (int i = 0; i < m_numLevels; ++i) {
        const auto& bar = m_bars[size_t(i)];
        const auto light = [&](double bottom, double count) {
            const QRectF part(width * i, height - bottom - count, width, count);
            m_picture.draw(painter, part.translated(frame().topLeft()), part.translated(m_size.width(), 0));
        };
        // However low, a level that shows at all lights five rows.
        const double top = bar.level > 0 ? std::max(evenHeight(way * bar.level), 4.0) : 0;
        if (top > 0)
            light(0, top + 1);
        // A peak within the lit part of the bar needs no mark.
        if (const double peak = evenHeight(way * bar.peak); peak > top)
            light(peak + 1, 2);
    }
}
