/*
 * Stores the controller that moves a mapping, guards it with m_valueLock and archives it. Readers
 * get copies, so a change takes effect only through setInputController().
 */
#include "corvina/Source/Mappings/WsMapping.h"

#include "platform/model/archives/Coder.h"

WsMapping::WsMapping(const WsMapping& other)
    : Object(other), Observable(other), m_inputController(other.inputController())
{
}

std::optional<WsController> WsMapping::inputController() const
{
    const std::lock_guard lock(m_valueLock);
    return m_inputController;
}

void WsMapping::setInputController(const std::optional<WsController>& controller)
{
    const std::lock_guard lock(m_valueLock);
    m_inputController = controller;
}

float WsMapping::inputFloatValue() const
{
    const auto controller = inputController();
    return controller ? controller->objectValue() : 0;
}

void WsMapping::encodeWithCoder(Coder& coder) const
{
    const auto controller = inputController();
    coder.encodeObjectForKey(controller ? QVariant::fromValue(*controller) : QVariant(), "inputControlEvent");
}

std::shared_ptr<Object> WsMapping::initWithCoder(Coder& coder)
{
    // Without the key, the controller comes from the virtual generateController(). Derived classes
    // must therefore have decoded everything that it reads before they call this method.
    if (coder.containsValueForKey("inputControlEvent"))
        setInputController(controllerIn(coder.decodeObjectForKey("inputControlEvent")));
    else
        resetInputController();
    return self(this);
}
