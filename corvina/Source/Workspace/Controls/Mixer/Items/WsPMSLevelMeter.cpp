/*
 * Draws a level meter, upright or lying, as one or two columns of lights. New levels and peaks are
 * stored as they arrive, but they cause a recalculation only if another light would show. A tick
 * then lays out the lights if asked to regenerate, turns each column into a set of lit lights and
 * a set of the others, and queues the render item. Levels are converted with the segment count in
 * the render item, so the layout must set that count first.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSLevelMeter.h"

#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMSLevelMeterController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderLevelMeter.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"

namespace {

// Lets a product that should be a whole number count as one.
constexpr float roundingSlack = 0.001F;

// The sizes are those of the upright meter; the lying one swaps them, so 12 by 34 units become 34
// by 12.
WsPMixerItemType meterType(bool isVertical, const WsRenderClass& typeClass)
{
    const auto turned = [isVertical](const QSizeF& upright) { return isVertical ? upright : upright.transposed(); };
    return {
        .pluginName = isVertical ? "Vertical Level Meter" : "Horizontal Level Meter",
        .objectType = {{WsPluginObjectNameKey, "Level Meter"}, {WsPluginObjectOrientationVerticalKey, isVertical}},
        .typeClass = typeClass,
        .unitSize = turned({12, 34}),
        .controlSize = turned({measures::meter::width, 0.024}),
        .canHaveColor = false,
        .isLevelMeterType = true,
    };
}

// From green at 0 to yellow at 1, and on.
glColor meterColorAt(float position)
{
    return {std::lerp(0.533333361F, 0.905882359F, position), std::lerp(0.811764717F, 0.850980401F, position),
        std::lerp(0.31764707F, 0.164705887F, position), 1};
}

}  // namespace

std::unique_ptr<WsRenderNode> WsPMSLevelMeter::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderLevelMeter>(workspace, meshInWorkspace(workspace, "Vertical Level Meter"));
}

std::shared_ptr<WsPluginController> WsPMSLevelMeter::newController(WsPMixerPlugin& control) const
{
    return make<WsPMSLevelMeterController>(control);
}

const WsPMixerItemType& WsPMSLevelMeter::type() const
{
    static const auto type = meterType(true, WsRenderClass::of<WsPMSLevelMeter>());
    return type;
}

// Scales the level to the segment count and truncates: with 10 segments, 0.55 gives 5, and a
// product of 6.9999 still gives 7. A full level gives 10, one past the last light, so users of the
// result as an index must lower or cap it.
int WsPMSLevelMeter::highestLight(float level) const
{
    return int(clampedValue(level) * float(m_renderItem.segmentCount()) + roundingSlack);
}

void WsPMSLevelMeter::setNumValues(unsigned count)
{
    const bool isStereo = count > 1;
    if (std::exchange(m_renderItem.isStereo, isStereo) == isStereo)
        return;
    // Ticks hand over the right column even when there is one channel, so an old level or peak
    // would stay lit.
    if (!isStereo)
        m_columns[1] = {};
    m_renderItem.forceRerenderSelection = true;
    setNeedsCalculate();
}

void WsPMSLevelMeter::setValueAtIndex(float level, int channel)
{
    // A negative channel becomes a huge index in the cast and fails the bounds check. The new
    // level is stored even if the same light stays the highest.
    if (size_t(channel) < m_columns.size()
        && highestLight(std::exchange(m_columns[size_t(channel)].level, level)) != highestLight(level))
        setNeedsCalculate();
}

void WsPMSLevelMeter::setPeakValueAtIndex(float peak, int channel)
{
    if (size_t(channel) < m_columns.size()
        && peakLight(std::exchange(m_columns[size_t(channel)].peak, peak)) != peakLight(peak))
        setNeedsCalculate();
}

bool WsPMSLevelMeter::setInternalValue(float value)
{
    // Must be read before the base class takes the new value, or there would be no old light to
    // compare with.
    const int shown = highestLight(this->value());
    return WsPMixerItem::setInternalValue(value) && highestLight(value) != shown;
}

// Light 0, which stands for silence, keeps its zero matrix and never shows.
void WsPMSLevelMeter::layOutLights(const WsMatrix& displayMatrix)
{
    constexpr int fewestLights = 8;
    constexpr float step = measures::meter::segmentStep;
    const auto matrix = isVertical() ? displayMatrix : displayMatrix * WsMatrix::rotationZ(-90 * measures::degrees);
    const float length = lengthInMesh(isVertical());
    // The slack keeps a length of 10.0004 steps at 10 segments instead of 11, while 10.5 steps
    // still give 11.
    const int count = std::max(fewestLights, int(std::ceil(length / step - roundingSlack)));
    m_renderItem.setSegmentCount(count);
    for (size_t light = 1; light < size_t(count); ++light) {
        m_renderItem.segmentMatrices[light] =
            matrix * WsMatrix::translation(0, (float(light) - 0.5F) * step - length / 2);
        // With 10 segments, light 7 is at position 1, and lights 8 and 9 lie beyond it, where
        // std::lerp extrapolates. The minimum of 8 segments keeps the divisor at 5 or more.
        m_renderItem.segmentColors[light] = meterColorAt(float(light) / float(count - 3));
    }
}

WsLightSet WsPMSLevelMeter::litLights(const Column& column) const
{
    // At full level with 10 segments, highestLight() + 1 is 11, so the end of the range is capped
    // at 10.
    auto lit = WsLightSet::range(0, std::min(highestLight(column.level) + 1, m_renderItem.segmentCount()));
    lit.add(peakLight(column.peak));
    return lit;
}

void WsPMSLevelMeter::calculateItemWithIntervalTransformMatrixRegenerate(
    double, const WsMatrix& displayMatrix, bool regenerate)
{
    if (regenerate)
        layOutLights(displayMatrix);
    // A single column follows the item's value; with two, the levels from setValueAtIndex() stay
    // in place.
    if (!m_renderItem.isStereo)
        m_columns[0].level = value();
    const int count = m_renderItem.segmentCount();
    const auto left = litLights(m_columns[0]), right = litLights(m_columns[1]);
    m_renderItem.setLightSets(left, left.others(count));
    m_renderItem.setRightLightSets(right, right.others(count));
    queueRenderItem();
}

std::unique_ptr<WsRenderNode> WsPMSHLevelMeter::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderLevelMeter>(workspace, meshInWorkspace(workspace, "Horizontal Level Meter"));
}

const WsPMixerItemType& WsPMSHLevelMeter::type() const
{
    static const auto type = meterType(false, WsRenderClass::of<WsPMSHLevelMeter>());
    return type;
}

float WsPMSHLevelMeter::dragDistance(const WsMouseEvent& event) const { return event.deltaX(); }
