/*
 * The layout's node names itself as the node of defaults and answers every identity with a new
 * masked dictionary.
 */
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"

#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

std::shared_ptr<WsNodeEngine> WsLayoutProxyEngine::defaultsNode() const
{
    return std::const_pointer_cast<WsLayoutProxyEngine>(self(this));
}

std::shared_ptr<WsMaskedDictionary> WsLayoutProxyEngine::newDictForIdentity(const Key&)
{
    return std::make_shared<WsMaskedDictionary>();
}
