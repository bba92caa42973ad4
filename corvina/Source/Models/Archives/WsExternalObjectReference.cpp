/*
 * Stores a reference as two keyed values; reading and writing must use the same keys, or saved
 * references lose their identity or class.
 */
#include "corvina/Source/Models/Archives/WsExternalObjectReference.h"

#include "platform/model/archives/Coder.h"

void WsExternalObjectReference::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_identity, "identity");
    coder.encodeObjectForKey(m_className, "className");
}

std::shared_ptr<Object> WsExternalObjectReference::initWithCoder(Coder& coder)
{
    m_identity = coder.decodeObjectForKey("identity");
    m_className = coder.decodeObjectForKey("className").toString();
    return self(this);
}
