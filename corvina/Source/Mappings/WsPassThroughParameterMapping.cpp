/*
 * Keeps an auto-associate mapping independent of the MIDI port: both setters set the port to "all"
 * before they call the base class.
 */
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"

namespace {

std::optional<WsController> atAnyPort(std::optional<WsController> controller)
{
    if (controller)
        controller->setPort(WsMIDIPortReference::all());
    return controller;
}

}  // namespace

void WsAutoAssociateParameterMapping::setInputController(const std::optional<WsController>& controller)
{
    WsPassThroughParameterMapping::setInputController(atAnyPort(controller));
}

void WsAutoAssociateParameterMapping::setController(const std::optional<WsController>& controller)
{
    WsPassThroughParameterMapping::setController(atAnyPort(controller));
}

bool WsAutoAssociateParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsAutoAssociateParameterMapping*>(&other);
    if (!mapping)
        return false;
    // Only controllerID() decides, so other differences between the controllers don't matter. Two
    // mappings without a controller are equal; one with and one without are not.
    const auto mine = controller(), its = mapping->controller();
    return mine && its ? mine->controllerID() == its->controllerID() : !mine && !its;
}
