/*
 * Keeps a mixer control's value, label size and mouse gestures, and requests a tick when something
 * visible changes. Reported values enter through setStringAndValueIsValueChanging(), which clamps
 * and stores them. Mouse movement takes the opposite path: draggedWithEvent() accumulates it in
 * m_dragValue and hands that to the control, leaving the stored value alone. initWithMixerPlugin()
 * has to come before the mouse, value reports and label geometry, since control() dereferences the
 * pointer set there. An item that has no control can still act as a factory for controls of its
 * class.
 */
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderLabel.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

QHash<QString, QString> readPaletteLabels()
{
    QString error;
    const auto palette = readPropertyListFile(resourceFolder() / "Palette.plist", &error);
    // A failure is only logged. An invalid variant converts to an empty list below, so the lookup
    // stays empty and localized() falls back to the type names.
    if (!palette.isValid())
        logMessage("Palette error %s", qPrintable(error));
    QHash<QString, QString> labels;
    for (const auto& entry : palette.toList())
        if (const auto fields = entry.toMap(); fields.contains("Label"))
            labels.insert(fields["Name"].toString(), fields["Label"].toString());
    return labels;
}

}  // namespace

// ---- Types ----

QStringList WsPMixerItem::pluginTypes()
{
    return {"Button", "Round Knob", "Directional Knob", "Horizontal Fader", "Vertical Fader", "Horizontal Level Meter",
        "Vertical Level Meter", "Parameter Text", "Organ Drawbar", "Progress Indicator", "VU Meter"};
}

const QHash<QString, QString>& WsPMixerItem::localizedPluginNameLookup()
{
    // The file is read once, on the first call, and the returned reference stays valid because the
    // table is static.
    static const auto labels = readPaletteLabels();
    return labels;
}

QStringList WsPMixerItem::localized(const QStringList& typeNames)
{
    QStringList names;
    // Goes from type name to palette label, then uses the label as the source text for the
    // translation. A type without a label is translated by its own name. The order is kept, so an
    // index into the result matches the same index in typeNames.
    for (const auto& name : typeNames)
        names.append(
            QCoreApplication::translate("Palette", qUtf8Printable(localizedPluginNameLookup().value(name, name))));
    return names;
}

QColor WsPMixerItem::defaultLabelColor() { return WsColorSource::defaultColorForType(WsColorSource::labelColors); }

std::shared_ptr<WsPMixerItem> WsPMixerItem::itemOfClass(const ClassInfo* itemClass)
{
    // Walks up the chain of base classes until it meets WsPMixerItem or runs out. Only a hit makes
    // the static cast below valid. A null itemClass ends with a null base, so its create member is
    // not touched, and a class that has no create function also gives null.
    const auto* base = itemClass;
    while (base && base != ClassRegistry::infoOf<WsPMixerItem>())
        base = base->base;
    return base && itemClass->create ? std::static_pointer_cast<WsPMixerItem>(itemClass->create()) : nullptr;
}

std::shared_ptr<WsPMixerPlugin> WsPMixerItem::pluginWithRectInShelfStandardWorkspace(
    const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace) const
{
    // The control gets a new item of the same class, not this one, which may be a temporary as in
    // the template overload.
    const auto control = construct<WsPMixerPlugin>(itemOfClass(ClassRegistry::infoOf(*this)));
    const auto model = control->WsPluginFactory::pluginModelInRectSitsOnShelfShelfShelfManager(
        rect, type().sitsOnShelf, shelf, *workspace.shelfManager());
    control->WsPluginFactory::initWithModelInStandardWorkspace(model, workspace);
    // Converts blocks to stage units: a label 5 blocks high with blocks of 20 units gives 100.
    const float label = float(type().textUnitSize.height()) * workspace.viewState()->buildingBlockSize();
    control->mixerModel().setLabelLocation(label);
    control->setLabelLocation(label);
    return control;
}

std::unique_ptr<WsRenderNode> WsPMixerItem::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderLabel>(workspace);
}

std::shared_ptr<WsGLMesh> WsPMixerItem::meshInWorkspace(const WsRenderHost& workspace, const QString& pluginName)
{
    return WsGLMesh::meshForPath(workspace.meshPathInCurrentThemeForKey(pluginName));
}

std::shared_ptr<WsPluginController> WsPMixerItem::newController(WsPMixerPlugin& control) const
{
    return make<WsPMixerController>(control);
}

// ---- Life cycle ----

void WsPMixerItem::initWithMixerPlugin(WsPMixerPlugin& control)
{
    // Must come first, because labelLocation() below reaches the block size through control().
    m_mixerPlugin = &control;
    m_labelHeight = float(type().textUnitSize.height());
    m_statusTextRender = std::make_shared<WsTextMixerLabel>(TextureTarget::Rectangle, QSizeF(128, 64));
    renderItem().setTextLabel(m_statusTextRender);
    // The archived height was read before the control was known, so it is applied only here, where
    // it can be converted to stage units for the model. It replaces the type's default; an
    // archived 0 becomes 1 block.
    if (m_archivedLabelHeight) {
        m_labelHeight = float(std::max(*m_archivedLabelHeight, 1));
        control.mixerModel().setLabelLocation(labelLocation());
    }
    control.standardWorkspace()->addRenderNodeOfClassParentClass(WsRenderClass::of<WsPMixerItem>(), {});
}

void WsPMixerItem::setDefaultsForMixerItem()
{
    setLabelColor(defaultLabelColor());
    setObjectColor(WsColorSource::objectColorFrom());
}

void WsPMixerItem::teardown()
{
    // The flag is set only if there is a control, and a second call finds it set and does nothing,
    // so the render item is deleted once.
    if (m_mixerPlugin && !std::exchange(m_isTornDown, true))
        control().standardWorkspace()->deleteRenderDrawItem(renderItem());
}

void WsPMixerItem::encodeWithCoder(Coder& coder) const
{
    coder.encodeFloatForKey(m_value, "value");
    coder.encodeBoolForKey(m_fromCenter, "fromCenter");
    coder.encodeObjectForKey(displayString(), "displayString");
    coder.encodeObjectForKey(self(m_mixerPlugin), "mixerPlugin");
}

// Ignores the control that the archive names: the item belongs to the control that reads it.
std::shared_ptr<Object> WsPMixerItem::initWithCoder(Coder& coder)
{
    m_displayString = coder.decodeObjectForKey("displayString").toString();
    m_fromCenter = coder.decodeBoolForKey("fromCenter");
    // Clamps what the archive holds, so 1.5 becomes 1, and does so without requesting a tick.
    setInternalValue(coder.decodeFloatForKey("value"));
    if (coder.containsValueForKey("labelHeight"))
        m_archivedLabelHeight = coder.decodeIntForKey("labelHeight");
    return self(this);
}

// ---- Value ----

bool WsPMixerItem::setInternalValue(float value)
{
    const float clamped = clampedValue(value);
    // Storing and fetching the old value is one atomic step, so the comparison is with the value
    // actually replaced. clampedValue() turns NaN into 0, so NaN, which would differ from itself
    // each time, is not stored here.
    return m_value.exchange(clamped) != clamped;
}

bool WsPMixerItem::setValue(float value)
{
    const bool changed = setInternalValue(value);
    if (changed)
        setNeedsCalculate();
    return changed;
}

void WsPMixerItem::setStringAndValueIsValueChanging(const QString& string, float value, bool isValueChanging)
{
    const bool isInLayout = control().viewState()->isInLayoutState();
    const bool valueChanged = setValue(m_isMappedToParameter || isInLayout ? value : 0);
    // Both the value and the text are stored before the early return below, so neither change
    // hides the other.
    const bool stringChanged = m_displayString.exchange(string) != string;
    // End the wheel gesture if the mapping was read again, or the value is back where the last step began.
    const bool isReloaded = !isValueChanging && !m_fastUpdate;
    // Has to precede the early return, because a reload can arrive with nothing changed. Example:
    // a step began at 0.5 and the value went to 0.6; when 0.5 is reported again, the gesture ends
    // and the next wheel step starts from the shown value.
    if (m_lastWheelStep && (isReloaded || (valueChanged && m_value == m_lastWheelStep->shownValue)))
        m_lastWheelStep.reset();
    if (!valueChanged && !stringChanged)
        return;
    if (isValueChanging && !isInLayout && !m_fastUpdate) {
        m_changingShowingValue = true;
        m_changingTimeStart = valueDisplayTime;
        m_activeBrightness = 1;
    }
    // setValue() has already requested a tick for a new value; this covers a change of the text
    // alone.
    setNeedsCalculate();
}

void WsPMixerItem::setMappingText(QString& text, const QString& newText, bool isShown)
{
    // The exchange stands on the left so that a hidden text is stored too and is current when it
    // is shown later.
    if (std::exchange(text, newText) != newText && isShown)
        setNeedsCalculate();
}

void WsPMixerItem::setParameterName(const QString& name)
{
    setMappingText(m_paramString, name, m_showParameterName || m_combineParameterAndValue);
}

void WsPMixerItem::setPelionPluginName(const QString& name)
{
    setMappingText(m_pelionPluginName, name, m_showPluginName);
}

void WsPMixerItem::setChannelStripName(const QString& name)
{
    setMappingText(m_channelStripString, name, m_showChannelStripName);
}

void WsPMixerItem::setIsMappedToParameter(bool isMapped)
{
    if (std::exchange(m_isMappedToParameter, isMapped) != isMapped)
        setNeedsCalculate();
}

void WsPMixerItem::setFromCenter(bool fromCenter) { setSetting(m_fromCenter, fromCenter); }

// ---- Settings ----

// Single lines cannot be justified.
void WsPMixerItem::setTextAlignment(WsLabelAlignment alignment)
{
    // The cast relies on both enumerations numbering the alignments up to Center alike.
    m_statusTextRender->setAlignment(
        alignment <= WsLabelAlignment::Center ? TextAlignment(int(alignment)) : TextAlignment::Left);
    setNeedsCalculate();
}

void WsPMixerItem::setObjectColor(const QColor& color)
{
    setSetting(m_objectColor, WsColorSource::objectColorFrom(color));
}

void WsPMixerItem::setLabelColor(const QColor& color)
{
    setSetting(m_labelColor, color.isValid() ? color : defaultLabelColor());
}

// ---- The label's geometry ----

bool WsPMixerItem::isLabelShowing() const
{
    return (m_showObjectName || m_showParameterValue || m_showParameterName || m_showPluginName) && !m_heightHidesLabel;
}

float WsPMixerItem::labelLocation() const
{
    return std::max(m_labelHeight.load(), 1.0F) * control().viewState()->buildingBlockSize();
}

float WsPMixerItem::labelBottomLocation() const
{
    // One block longer than the label: a height of 5 with blocks of 20 units gives -120.
    return -control().viewState()->buildingBlockSize() * (m_labelHeight + 1);
}

float WsPMixerItem::limitedLabelHeight(float height) const
{
    // The lower bound is applied last and wins. In a control 6 blocks high a label of 5 is cut to
    // 4; in one 2 blocks high the limit would be 0, and the result is 1.
    return std::max(1.0F, std::min(height, float(control().unitSize().height()) - 2));
}

void WsPMixerItem::setLabelHeight(float height)
{
    if (m_labelHeight.exchange(height) != height)
        control().setNeedsUpdateMatrix();
}

void WsPMixerItem::setLabelLocation(float location)
{
    setLabelHeight(limitedLabelHeight(location / control().viewState()->buildingBlockSize()));
}

void WsPMixerItem::restoreLabelLocation(float location)
{
    setLabelHeight(std::max(location / control().viewState()->buildingBlockSize(), 1.0F));
}

void WsPMixerItem::resizePluginAndTextWithHeightDiff(float difference)
{
    // The difference counts from beginScaling(), not from the previous call, so limiting does not
    // add up during a drag. On a shelf the direction is reversed and four blocks of movement
    // change the label by one: from 5, a difference of 8 gives 3.
    if (type().sitsOnShelf) {
        m_labelHeight = limitedLabelHeight(m_startLabelHeight - difference / 4);
        return;
    }
    // Stops where the control would hide its label, in whole blocks, which have no rounding error.
    const auto highest = float(std::floor(control().unitSize().height() - type().minSize.height() - 1));
    // With a control 6 blocks high and a minimum of 2, highest is 3, so a start of 2 and a
    // difference of 4 gives 3 instead of 6. If highest falls below 1, the label still keeps one
    // block.
    m_labelHeight = limitedLabelHeight(std::min(m_startLabelHeight + difference, highest));
}

// ---- The mouse ----

void WsPMixerItem::pressDownAtPointWithEvent(const QPointF&, const WsMouseEvent&)
{
    m_mouseDown = true;
    // The drag starts from the shown value. Dropping the wheel step makes the next wheel gesture
    // start afresh as well.
    m_dragValue = m_value;
    m_lastWheelStep.reset();
    setNeedsCalculate();
}

void WsPMixerItem::draggedWithEvent(const WsMouseEvent& event)
{
    // While the button is held, wheel steps add to the running drag instead.
    if (event.type() == WsEventType::ScrollWheel && !m_mouseDown)
        continueWheelGesture();
    const auto keys = event.trueModifierFlags();
    // A divisor for the movement: 1 normally, 3 with Shift, 10 with Shift and Ctrl. Ctrl alone has
    // no effect here.
    const float fineness = !(keys & Qt::ShiftModifier) ? 1 : keys & Qt::ControlModifier ? 10 : 3;
    draggedWithEventSensitivity(event, WsStandardWorkspace::mouseParameterSensitivity() * fineness);
}

// The wheel sends no press. Its steps are accumulated, because one step may be too small to change the parameter, and
// the engine may not have reported the last change yet. After a pause they start from the current value if it has
// changed.
void WsPMixerItem::continueWheelGesture()
{
    constexpr std::chrono::milliseconds pause(500);
    const WheelStep step {Clock::now(), m_value};
    const auto last = std::exchange(m_lastWheelStep, step);
    // Example: at a shown 0.5, two steps of 0.01 take m_dragValue to 0.52 even if 0.5 is still
    // shown. After 600 ms, the next step restarts from the shown value if that has moved since the
    // last step; if it is still 0.5, accumulation goes on.
    if (!last || (step.time - last->time > pause && step.shownValue != last->shownValue))
        m_dragValue = step.shownValue;
}

float WsPMixerItem::dragDistance(const WsMouseEvent& event) const
{
    // Only drags are negated, so that a positive result raises the value for both kinds of event.
    return event.type() == WsEventType::ScrollWheel ? event.deltaY() : -event.deltaY();
}

void WsPMixerItem::draggedWithEventSensitivity(const WsMouseEvent& event, float sensitivity)
{
    const float distance = dragDistance(event);
    if (distance == 0)
        return;  // sending the same value would round it
    // Clamping the sum at every event keeps overshoot from piling up. At 0.9 with a sensitivity of
    // 200, a distance of 50 stops at 1, and moving back by 20 gives 0.9 at once.
    m_dragValue = clampedValue(m_dragValue + distance / sensitivity);
    control().setParameterMappingValueTo(m_dragValue);
}

void WsPMixerItem::pressUpWithEvent(const WsMouseEvent&)
{
    m_mouseDown = false;
    // Sets the remaining highlight time to the fade alone, 3 seconds instead of the 4 that a
    // changed value gets.
    if (!renderItem().drawDimmed)
        m_changingTimeStart = fadeTime;
    setNeedsCalculate();
}
