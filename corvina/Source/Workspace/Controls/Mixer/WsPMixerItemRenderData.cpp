// What every mixer item works out in a tick, before its type completes the render item.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Selection/WsPMixerSelectionBox.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

// Set this before the control's flag, so that a tick that sees the control's flag also sees this one.
void WsPMixerItem::setNeedsCalculate()
{
    m_needsCalculate = true;
    // An item without a control has only its own flag to set.
    if (m_mixerPlugin)
        m_mixerPlugin->setNeedsCalculate();
}

// Runs in stages: geometry only when the matrices are regenerated, the common fields and the fade
// in each tick, and the rest only if something has changed. An idle item therefore stops early.
void WsPMixerItem::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool regenerate)
{
    // Taken and cleared in one step before the values are read. A change that another thread makes
    // during this tick sets the flag again and is picked up by the next tick instead of being
    // lost.
    bool isCalculating = m_needsCalculate.exchange(false);
    if (regenerate)
        calculateGeometry(drawMatrix);
    // Has to come before advanceHighlight(), which reads drawDimmed from the render item.
    fillCommonFields();
    // The |= evaluates its right side even if the flag was set, so the fade moves on in each tick.
    isCalculating |= advanceHighlight(float(interval));
    if (!isCalculating && !regenerate)
        return;

    if (!m_isMappedToParameter) {
        if (const auto box = std::dynamic_pointer_cast<WsPMixerSelectionBox>(control().selectionBox()))
            box->calculateWithRenderItem(renderItem());
    }
    if (isCalculating && renderItem().isLabelShowing)
        calculateDisplayValue();
    calculateItemWithIntervalTransformMatrixRegenerate(interval, m_displayMatrix, regenerate);
}

void WsPMixerItem::queueRenderItem()
{
    control().queueRenderItem(renderItem(), type().typeClass, WsRenderClass::of<WsPMixerItem>());
    // The glow is a separate picture, which would otherwise still show the previous lights.
    if (type().canHaveColor && !type().isDisplayOnly)
        control().setGlowNeedsRender();
}

// ---- Geometry ----

WsMatrix WsPMixerItem::rotateMatrix() { return WsMatrix::rotationX(-90 * measures::degrees); }

WsMatrix WsPMixerItem::labelScale() const
{
    return WsMatrix::scale(std::max(m_textWidthScaling.load(), 0.0F), std::max(m_labelHeight.load(), 0.0F), 1);
}

void WsPMixerItem::calculateGeometry(const WsMatrix& drawMatrix)
{
    m_displayMatrix = drawMatrix;
    if (useMixerItemScaling()) {
        // Must run before scalingFactor() is read. For such items the control also sets the text
        // width scaling here, which labelScale() uses when resetTextMatrix() runs at the end.
        control().setScalingFactor(1);  // the control calculates its own factor instead
        m_displayMatrix = m_displayMatrix * WsMatrix::scale(control().scalingFactor());
    }
    if (type().sitsOnShelf)
        m_displayMatrix = m_displayMatrix * rotateMatrix();
    // Starts from the plain drawMatrix, so the label takes neither the control's scale nor the
    // shelf rotation.
    resetTextMatrix(drawMatrix);
}

// The label fills the control's width, from its lower edge up to labelLocation().
void WsPMixerItem::resetTextMatrix(const WsMatrix& drawMatrix)
{
    const float height = std::max(m_labelHeight.load(), 0.0F);
    const float y = labelLocation() / 2 - float(control().displayPointLocation().y()) - 0.0025F * (height - 1);
    setLabelMatrix(drawMatrix * WsMatrix::translation(0, y / control().viewState()->scaling()) * labelScale());
}

void WsPMixerItem::setLabelMatrix(const WsMatrix& matrix, const QRectF& targetRect)
{
    renderItem().displayMatrix = matrix;
    m_statusTextRender->setTargetRectTextureSize(
        targetRect, control().standardWorkspace()->projectSizeToWindowWithSizeWithMatrix(targetRect.size(), matrix));
}

float WsPMixerItem::lengthInMesh(bool isVertical) const
{
    // No stage shows more; a damaged layout could ask for millions of lights.
    constexpr float longest = 4;
    const auto size = control().unitSize();
    // The extra 1 is the gap above the label: a control 10 blocks high with a text of 2 has 7
    // left. The width loses nothing.
    const float label = isLabelShowing() ? textUnitHeight() + 1 : 0;
    const float blocks = isVertical ? float(size.height()) - label : float(size.width());
    return std::clamp(blocks * measures::block / control().scalingFactor(), 0.0F, longest);
}

// ---- State ----

void WsPMixerItem::fillCommonFields()
{
    const auto view = control().viewState();
    auto& item = renderItem();
    item.isMappedToParameter = m_isMappedToParameter;
    item.drawDimmed = !m_isMappedToParameter && !view->isInLayoutState() && !view->isInEditState();
    item.showObjectName = m_showObjectName;
    item.isSelected = control().isSelectedPlugin();
    item.isLabelShowing = isLabelShowing();
    item.objectColor = glColor::from(m_objectColor);
    item.lightColor = item.objectColor.withAlpha(0.5F);
}

// Returns true if the item's appearance has changed.
bool WsPMixerItem::advanceHighlight(float interval)
{
    const float oldBrightness = m_activeBrightness;
    const bool wasShowingValue = m_changingShowingValue;
    const bool isDimmed = renderItem().drawDimmed;
    if (m_changingTimeStart > 0) {
        m_changingTimeStart -= interval;
        // The time counts down. With fadeTime or more left the angle is pi and the brightness 1,
        // halfway it is 0.5, and at the end 0.
        const float angle = std::clamp(m_changingTimeStart / fadeTime, 0.0F, 1.0F) * std::numbers::pi_v<float>;
        m_activeBrightness = (1 - std::cos(angle)) / 2;
        control().setNeedsCalculate();
    }
    // Ending the fade also ends the value display, so in combined mode a visible label returns to
    // the name in this same tick.
    if (m_changingTimeStart <= 0 || isDimmed) {
        m_activeBrightness = 0;
        m_changingShowingValue = false;
    }
    if (m_mouseDown && !isDimmed)
        m_activeBrightness = 1;
    // Comes last because it overrides both the fade and a pressed mouse.
    if (!m_isMappedToParameter || control().viewState()->isInLayoutState())
        m_activeBrightness = 0;
    return m_activeBrightness != oldBrightness || m_changingShowingValue != wasShowingValue;
}

void WsPMixerItem::calcDisplayLights(int count)
{
    const float value = m_value;
    const float origin = m_fromCenter ? 0.5F : 0;
    const float startPercent = std::min(value, origin), endPercent = std::max(value, origin);
    // Without this, light 0 would be lit at value 0, because its position lies less than half away
    // from the range.
    const bool isEmpty = !m_fromCenter && startPercent == endPercent;

    WsLightSet lit;
    for (int light = 0; light < count && !isEmpty; ++light) {
        const float half = 0.5F / float(count);
        const float position = count > 1 ? float(light) / float(count - 1) : 0;
        // A light is lit if it lies less than half outside the range. With 5 lights and a value of
        // 0.5, half is 0.1, and lights 0, 1 and 2 at 0, 0.25 and 0.5 are lit. From the centre, a
        // value of 0.75 lights 2 and 3.
        if (startPercent - half < position && endPercent + half > position)
            lit.add(light);
    }
    renderItem().setLightSets(lit, lit.others(count));
}

// ---- The label ----

void WsPMixerItem::calculateDisplayValue()
{
    QStringList lines;
    // An empty line keeps its place. A pasted name can have line breaks.
    const auto appendDisplay = [&](const QString& text) {
        lines.append(text.isEmpty() ? QStringLiteral(" ") : nameInOneLine(text));
    };
    const bool combines = m_combineParameterAndValue;
    const bool showsName = combines ? !m_changingShowingValue : m_showParameterName.load();
    const bool showsValue = combines ? m_changingShowingValue : m_showParameterValue.load();
    const auto valueText = displayString();

    if (m_showObjectName)
        appendDisplay(m_nameString);
    if (m_showChannelStripName)
        appendDisplay(m_channelStripString);
    if (m_showPluginName)
        appendDisplay(m_pelionPluginName);
    // A custom label replaces the parameter name even if it is empty, and then shows as a blank
    // line.
    if (showsName)
        appendDisplay(m_customLabel.get().value_or(m_paramString));
    if (showsValue)
        appendDisplay(valueText);

    auto& label = *m_statusTextRender;
    // Held over all the setters, so that a thread taking the same lock cannot see new text with
    // the old line count.
    const std::scoped_lock together(label);
    label.setColor(m_labelColor);
    label.setCombiningParameterAndValue(combines);
    label.setDisplayingValueString(m_showParameterValue);
    label.setHasValueString(showsValue && !valueText.isEmpty());
    label.setTextLines(int(lines.size()));
    label.setString(lines.join('\n'));
}
