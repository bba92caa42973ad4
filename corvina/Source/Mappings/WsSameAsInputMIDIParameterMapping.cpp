/*
 * Forwards controller and index calls to another mapping, which is a pass-through mapping until
 * setProxiedMapping() replaces it. m_valueLock guards only the pointer: proxiedMapping() returns a
 * shared copy, so the target stays alive during a forwarded call even if it is replaced meanwhile.
 * Archives hold just the identity, not the target.
 */
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"

#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "platform/model/archives/Coder.h"

std::shared_ptr<WsSameAsInputMIDIParameterMapping> WsSameAsInputMIDIParameterMapping::midiMappingWithIdentity(
    const Key& identity)
{
    return make<WsSameAsInputMIDIParameterMapping>(identity);
}

WsSameAsInputMIDIParameterMapping::WsSameAsInputMIDIParameterMapping(const Key& identity)
    : m_proxiedMapping(make<WsPassThroughParameterMapping>(WsController())), m_identity(identity)
{
}

std::shared_ptr<WsParameterMapping> WsSameAsInputMIDIParameterMapping::proxiedMapping() const
{
    const std::lock_guard lock(m_valueLock);
    return m_proxiedMapping;
}

void WsSameAsInputMIDIParameterMapping::setProxiedMapping(const std::shared_ptr<WsParameterMapping>& mapping)
{
    const std::lock_guard lock(m_valueLock);
    // Null keeps the former target, because the forwarding methods use the pointer without a
    // check.
    if (mapping)
        m_proxiedMapping = mapping;
}

std::optional<WsController> WsSameAsInputMIDIParameterMapping::inputController() const
{
    return proxiedMapping()->inputController();
}

void WsSameAsInputMIDIParameterMapping::setInputController(const std::optional<WsController>& controller)
{
    // Changes the target itself, so other holders of that mapping are affected too.
    proxiedMapping()->setInputController(controller);
}

std::optional<WsController> WsSameAsInputMIDIParameterMapping::generateController() const
{
    return proxiedMapping()->generateController();
}

int32_t WsSameAsInputMIDIParameterMapping::index() const { return proxiedMapping()->index(); }

void WsSameAsInputMIDIParameterMapping::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_identity.toVariant(), "Identity");
}

std::shared_ptr<Object> WsSameAsInputMIDIParameterMapping::initWithCoder(Coder& coder)
{
    m_identity = Key::fromVariant(coder.decodeObjectForKey("Identity"));
    return self(this);
}
