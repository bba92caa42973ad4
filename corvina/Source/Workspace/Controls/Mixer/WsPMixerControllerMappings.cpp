// The range and the button behaviour of the current mapping.
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"

bool WsPMixerController::enableSegmentedControlsForMapping(const WsParameterMapping& mapping)
{
    using enum WsMapping::Kind;
    const auto kind = mapping.kind();
    // If the lowest and highest values are equal, there is nothing to limit or invert. Targets of
    // kind Level, None or Keyboard and read-only ones are excluded whatever their values are.
    return mapping.maxLongValue() != mapping.minLongValue() && kind != Level && kind != None && kind != Keyboard
        && !mapping.readOnly();
}

bool WsPMixerController::canLimitRangeOfMapping(const WsParameterMapping& mapping)
{
    // The cast gives null for a mapping that is not an action, and such a mapping can be limited.
    const auto* action = dynamic_cast<const WsActionParameterMapping*>(&mapping);
    return !action || !action->isNodeNumber();
}

bool WsPMixerController::enableSegmentedControls() const
{
    const auto mapping = currentParameterMapping();
    return mapping && enableSegmentedControlsForMapping(*mapping);
}

bool WsPMixerController::canEditRange() const
{
    // A mapping to a note shows its note number in place of a range, so it has nothing to edit
    // here.
    return parametersActive() && enableSegmentedControls() && !isMappedToNote();
}

bool WsPMixerController::canEditYRange() const
{
    const auto mapping = currentParameterMapping();
    // Stricter than canEditRange, which is enough for the Invert Parameter Range checkbox. The
    // range of a node number can therefore be inverted although its ends are fixed.
    return mapping && canEditRange() && canLimitRangeOfMapping(*mapping);
}

bool WsPMixerController::canOpenGraph() const { return canEditRange() && !rangeIsFlipped(); }

QString WsPMixerController::rangeIsFlippedStatusTooltipForMapping(const WsParameterMapping& mapping)
{
    return mapping.rangeIsFlipped()
        ? tr("Before editing the graph, deselect the Invert Parameter Range checkbox for this mapping.")
        : QString();
}

QString WsPMixerController::rangeIsFlippedStatusTooltip() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? rangeIsFlippedStatusTooltipForMapping(*mapping) : QString();
}

// For the lower end, and for the upper one.
QStringList WsPMixerController::rangeLabels() const
{
    // The order is fixed as lower end, upper end; rangeLowLabel and rangeHighLabel do the
    // swapping. For a momentary button with an inverted range, the lower end is thus titled
    // "Pressed:".
    if (enableMomentaryCheckBox())
        return momentaryType() ? QStringList {tr("Unpressed:"), tr("Pressed:")} : QStringList {tr("Off:"), tr("On:")};
    return control().isButtonType() ? QStringList {tr("Button Off:"), tr("Button On:")}
                                    : QStringList {tr("Range Min:"), tr("Range Max:")};
}

bool WsPMixerController::momentaryType() const
{
    const auto mapping = currentParameterMapping();
    return mapping && mapping->momentaryType();
}

void WsPMixerController::setMomentaryType(bool isMomentary)
{
    // The setting belongs to one mapping and not to the whole control, so it goes to the model
    // with the mapping's index instead of through change().
    control().mixerModel().setMomentaryTypeForMappingIndex(isMomentary, currentMappingIndex());
}

// Depends on the type of the control alone. Whether the target of the current mapping allows the
// setting is answered by canBeMomentary.
bool WsPMixerController::enableMomentaryCheckBox() const { return control().isButtonTypeSupportingMomentary(); }

bool WsPMixerController::canBeMomentary() const
{
    const auto mapping = currentParameterMapping();
    return mapping && mapping->kind() != WsMapping::Kind::Keyboard;
}

int WsPMixerController::velocityOffset() const
{
    return control().mixerModel().velocityOffsetForMappingIndex(currentMappingIndex());
}

void WsPMixerController::setVelocityOffset(int offset)
{
    control().mixerModel().setVelocityOffsetForMappingIndex(offset, currentMappingIndex());
}

bool WsPMixerController::canFollowFirstMapping() const
{
    const auto first = parameterMappingAtIndex(0);
    const auto mapping = currentParameterMapping();
    const auto canFollow = [](const auto& each) {
        return each && each->supportsMappingRelation() && !each->isBinary();
    };
    // Index 0 is the first mapping itself, which has nothing to follow. Otherwise both mappings
    // must exist, support relations and not be binary.
    return currentMappingIndex() > 0 && canFollow(first) && canFollow(mapping);
}

// Called for each step of a dragged value, so only what depends on it is read again.
void WsPMixerController::parameterMappingChanged(bool isNewMapping)
{
    // Another mapping can differ in everything the form shows, so the base class handles that case
    // alone.
    if (isNewMapping)
        return WsPAssignmentController::parameterMappingChanged(true);
    // These are keys of the form, spelled like the properties. A property that comes to depend on
    // the range must be added here, or a drag will not announce its change.
    for (const auto* key : {"minRange", "maxRange", "rangeLow", "rangeHigh", "rangeLowIndex", "rangeHighIndex",
             "rangeIsFlipped", "rangeIsFlippedStatusTooltip", "rangeLowLabel", "rangeHighLabel", "momentaryType",
             "enableMomentaryCheckBox", "canBeMomentary", "mappingGraphImage", "canOpenGraph", "velocityOffset",
             "relationType", "canFollowFirstMapping"})
        didChange(key);
    updateGraph();
}
