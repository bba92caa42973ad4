#include "corvina/Source/Engine/WsNodeEngine.h"

#include <mutex>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Patchlist/Models/WsPluginHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsReversingHierarchicalDictionary.h"

namespace {

std::shared_ptr<WsMaskedDictionary> lookUpParameterMappingMap(const WsNodeEngine& node, const Key&)
{
    return node.parameterMappingMap();
}

}  // namespace

WsNodeEngine::WsNodeEngine() : m_parameterMappingMap(std::make_shared<WsReversingHierarchicalDictionary>()) {}

void WsNodeEngine::init()
{
    m_parameterMappingMap->setOwnerAndLookupSelector(self(this), lookUpParameterMappingMap);
}

std::shared_ptr<WsCorvinaEngine> WsNodeEngine::corvinaEngine() const
{
    const std::shared_lock lock(m_lock);
    return m_corvinaEngine.lock();
}

void WsNodeEngine::setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine)
{
    const std::unique_lock lock(m_lock);
    m_corvinaEngine = engine;
}

std::shared_ptr<WsFolderEngine> WsNodeEngine::parent() const
{
    const std::shared_lock lock(m_lock);
    return m_parent.lock();
}

void WsNodeEngine::setParent(const std::shared_ptr<WsFolderEngine>& parent)
{
    const std::unique_lock lock(m_lock);
    m_parent = parent;
}

std::shared_ptr<WsNodeEngine> WsNodeEngine::defaultsNode() const
{
    const auto engine = corvinaEngine();
    return engine ? engine->defaultsNode() : nullptr;
}

std::shared_ptr<WsReversingHierarchicalDictionary> WsNodeEngine::parameterMappingMap() const
{
    const std::shared_lock lock(m_lock);
    return m_parameterMappingMap;
}

void WsNodeEngine::setParameterMappingMap(const std::shared_ptr<WsReversingHierarchicalDictionary>& map)
{
    const auto next = map ? map : std::make_shared<WsReversingHierarchicalDictionary>();
    next->setOwnerAndLookupSelector(self(this), lookUpParameterMappingMap);
    const std::unique_lock lock(m_lock);
    m_parameterMappingMap = next;
}

std::shared_ptr<WsMaskedDictionary> WsNodeEngine::dictForIdentity(const Key& identity)
{
    {
        const std::shared_lock lock(m_lock);
        if (const auto settings = objectIn<WsMaskedDictionary>(m_uiPluginDataDict.value(identity)))
            return settings;
    }
    const auto fresh = newDictForIdentity(identity);
    const std::unique_lock lock(m_lock);
    auto& settings = m_uiPluginDataDict[identity];  // another thread may have been faster
    if (!settings.isValid())
        settings = variantOf(fresh);
    return objectIn<WsMaskedDictionary>(settings);
}

std::shared_ptr<WsMaskedDictionary> WsNodeEngine::newDictForIdentity(const Key& identity)
{
    return std::make_shared<WsPluginHierarchicalDictionary>(self(this), &WsNodeEngine::dictForIdentity, identity);
}

void WsNodeEngine::setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity)
{
    if (const auto inheriting = std::dynamic_pointer_cast<WsPluginHierarchicalDictionary>(settings))
        inheriting->setOwnerLookupSelectorAndIdentity(self(this), &WsNodeEngine::dictForIdentity, identity);
    const std::unique_lock lock(m_lock);
    if (settings)
        m_uiPluginDataDict.insert(identity, variantOf(settings));
    else
        m_uiPluginDataDict.remove(identity);
}

Dictionary WsNodeEngine::uiPluginDataDictionary() const
{
    const std::shared_lock lock(m_lock);
    return m_uiPluginDataDict;
}

void WsNodeEngine::setUIPluginDataDictionary(const Dictionary& settings)
{
    {
        const std::unique_lock lock(m_lock);
        m_uiPluginDataDict.clear();
    }
    for (auto entry = settings.begin(); entry != settings.end(); ++entry)
        setDictForIdentity(objectIn<WsMaskedDictionary>(entry.value()), entry.key());
}

KeySet WsNodeEngine::_uiPluginDataDictIdentities() const
{
    const auto settings = uiPluginDataDictionary();
    return KeySet(settings.keyBegin(), settings.keyEnd());
}

void WsNodeEngine::removePluginAttributesForIdentities(const KeySet& identities)
{
    const std::unique_lock lock(m_lock);
    for (const auto& identity : identities)
        m_uiPluginDataDict.remove(identity);
}
