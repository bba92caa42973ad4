/*
 * Reads the colour and label of a screen control from its node's dictionary, using the identity
 * given at construction. Nothing is cached: each call asks the node engine for the dictionary
 * again, so a link holds only its five constructor values.
 */
#include "corvina/Source/Mappings/WsParameterMappingLink.h"

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

WsParameterMappingLink::WsParameterMappingLink(const std::shared_ptr<WsNodeEngine>& node,
    const std::shared_ptr<WsMapping>& mapping, const Key& identity, uint32_t group, uint32_t subIndex)
    : m_mapping(mapping), m_pluginIdentity(identity), m_nodeEngine(node), m_group(group), m_subIndex(subIndex)
{
}

QColor WsParameterMappingLink::objectColor() const
{
    return WsColorSource::objectColorFrom(
        m_nodeEngine->dictForIdentity(m_pluginIdentity)->effectiveObjectForKey("objectColor"));
}

QString WsParameterMappingLink::customLabel() const
{
    return m_nodeEngine->dictForIdentity(m_pluginIdentity)->effectiveObjectForKey("customLabel").toString();
}
