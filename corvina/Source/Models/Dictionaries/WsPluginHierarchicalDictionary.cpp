#include "corvina/Source/Models/Dictionaries/WsPluginHierarchicalDictionary.h"

#include <mutex>

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "platform/model/archives/Coder.h"

WsPluginHierarchicalDictionary::WsPluginHierarchicalDictionary(
    const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup, const Key& identity)
    : WsHierarchicalDictionary(owner, std::move(lookup))
{
    m_identity = identity;
}

void WsPluginHierarchicalDictionary::setOwnerLookupSelectorAndIdentity(
    const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup, const Key& identity)
{
    setOwnerAndLookupSelector(owner, std::move(lookup));
    const std::unique_lock lock(m_rwlock);
    m_identity = identity;
}

bool WsPluginHierarchicalDictionary::containsBasedOnMappingForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _containsBasedOnMappingForKey(key);
}

void WsPluginHierarchicalDictionary::setContainsBasedOnExistenceOfMappingForKey(bool basedOnMapping, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    _setContainsBasedOnMappingForKey(basedOnMapping, key);
}

void WsPluginHierarchicalDictionary::setObjectForKey(const QVariant& value, const Key& key)
{
    WsHierarchicalDictionary::setObjectForKey(value, key);
    countWithInheritedMappings(key);
}

void WsPluginHierarchicalDictionary::setContainsForKey(bool contains, const Key& key)
{
    WsHierarchicalDictionary::setContainsForKey(contains, key);
    countWithInheritedMappings(key);
}

void WsPluginHierarchicalDictionary::countWithInheritedMappings(const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    if (_overrideForKey(key) && _containsBasedOnMappingForKey(key) && !_hasMappingsOfItsOwn())
        m_overrideDict.insert(key, true);
}

bool WsPluginHierarchicalDictionary::saysNothing() const
{
    const std::shared_lock lock(m_rwlock);
    return _saysNothing() && m_containsBasedOnMappingExistence.isEmpty();
}

// A key without a flag reads as true, so only false is stored. This saves memory, as a patch has settings for each
// screen control that was shown with it.
void WsPluginHierarchicalDictionary::_setContainsBasedOnMappingForKey(bool basedOnMapping, const Key& key)
{
    if (basedOnMapping)
        m_containsBasedOnMappingExistence.remove(key);
    else
        m_containsBasedOnMappingExistence.insert(key, false);
}

void WsPluginHierarchicalDictionary::addMaskedDictionary(const WsPluginHierarchicalDictionary& other)
{
    if (&other == this)
        return;
    const auto entries = other._dictionaryEntries();
    const auto countingWithInherited = [&] {
        const std::shared_lock lock(other.m_rwlock);
        return other.m_overrideDict;
    }();
    const std::unique_lock lock(m_rwlock);
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        const auto& key = entry.key();
        const bool contains = other.containsForKey(key);
        if (_containsConsideringMappingForKey(key) || (_containsForKey(key) && _hasMappingsOfLayout())
            || (!contains && _objectForKey(key).isValid()))
            continue;
        m_containsDictionary.insert(key, contains);
        m_storeDict.insert(key, entry.value());
        m_overrideDict.insert(key, countingWithInherited.value(key).toBool());
        _setContainsBasedOnMappingForKey(other.containsBasedOnMappingForKey(key), key);
    }
}

void WsPluginHierarchicalDictionary::swapContents(WsPluginHierarchicalDictionary& other)
{
    if (&other == this)
        return;
    const std::scoped_lock lock(m_rwlock, other.m_rwlock);
    m_storeDict.swap(other.m_storeDict);
    m_overrideDict.swap(other.m_overrideDict);
    m_containsDictionary.swap(other.m_containsDictionary);
    m_containsBasedOnMappingExistence.swap(other.m_containsBasedOnMappingExistence);
}

std::shared_ptr<WsMaskedDictionary> WsPluginHierarchicalDictionary::copy() const
{
    const auto copy = std::make_shared<WsPluginHierarchicalDictionary>();
    copy->copyFrom(*this);
    const std::shared_lock lock(m_rwlock);
    copy->m_owner = m_owner;
    copy->m_lookupSelector = m_lookupSelector;
    copy->m_identity = m_identity;
    copy->m_overrideDict = m_overrideDict;
    copy->m_containsBasedOnMappingExistence = m_containsBasedOnMappingExistence;
    return copy;
}

void WsPluginHierarchicalDictionary::encodeWithCoder(Coder& coder) const
{
    WsHierarchicalDictionary::encodeWithCoder(coder);
    std::shared_lock lock(m_rwlock);
    const auto identity = m_identity;
    const auto basedOnMapping = m_containsBasedOnMappingExistence;
    lock.unlock();
    coder.encodeObjectForKey(identity.toVariant(), "identity");
    coder.encodeObjectForKey(QVariant::fromValue(basedOnMapping), "containsBasedOnMappingExistence");
}

std::shared_ptr<Object> WsPluginHierarchicalDictionary::initWithCoder(Coder& coder)
{
    WsHierarchicalDictionary::initWithCoder(coder);
    m_identity = Key::fromVariant(coder.decodeObjectForKey("identity"));
    const auto basedOnMapping = coder.decodeObjectForKey("containsBasedOnMappingExistence").value<Dictionary>();
    for (const auto& [key, isBased] : basedOnMapping.asKeyValueRange())
        if (!isBased.toBool())
            m_containsBasedOnMappingExistence.insert(key, false);
    return self(this);
}

bool WsPluginHierarchicalDictionary::_containsConsideringMappingForKey(const Key& key) const
{
    if (!_containsForKey(key))
        return false;
    const bool countsWithInherited = m_overrideDict.value(key).toBool() && _overrideForKey(key);
    return !_containsBasedOnMappingForKey(key) || countsWithInherited || _hasMappingsOfItsOwn();
}

// True also without an owner.
bool WsPluginHierarchicalDictionary::_hasMappingsOfItsOwn() const
{
    const auto owner = m_owner.lock();
    return !owner || owner->parameterMappingMap()->ownerForEffectiveObjectForKey(m_identity) == owner;
}

bool WsPluginHierarchicalDictionary::_hasMappingsOfLayout() const
{
    const auto owner = m_owner.lock();
    const auto layout = owner ? owner->defaultsNode() : nullptr;
    return layout && owner->parameterMappingMap()->ownerForEffectiveObjectForKey(m_identity) == layout;
}

QVariant WsPluginHierarchicalDictionary::_activeObjectForKey(const Key& key) const
{
    return _containsConsideringMappingForKey(key) ? _objectForKey(key) : QVariant();
}

bool WsPluginHierarchicalDictionary::_overrideForKey(const Key&) const
{
    const auto owner = m_owner.lock();
    return owner && owner->parameterMappingMap()->overrideForKey(m_identity);
}

QVariant WsPluginHierarchicalDictionary::_effectiveObjectForKeyReturnedOwner(
    const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
{
    const auto own = _activeObjectForKey(key);
    // The nodes above have their settings for the mappings that this node replaces.
    if (!own.isValid() && _overrideForKey(key) && _hasMappingsOfItsOwn())
        return {};
    return _effectiveObject(own, key, owner);
}

QVariant WsPluginHierarchicalDictionary::_nearestObjectForKey(const Key& key) const
{
    if (_containsForKey(key) && _containsBasedOnMappingForKey(key) && _objectForKey(key).isValid())
        return _objectForKey(key);
    const auto parent = std::dynamic_pointer_cast<WsPluginHierarchicalDictionary>(_parentDictionary());
    if (!parent)
        return {};
    const std::shared_lock lock(parent->m_rwlock);
    return parent->_nearestObjectForKey(key);
}

// If a node overrides the control's mappings but does not contain the key itself, the layout's value applies,
// regardless of the nodes above.
QVariant WsPluginHierarchicalDictionary::_effectiveObjectForKey(const Key& key) const
{
    if (const auto nearest = _nearestObjectForKey(key); nearest.isValid() && _hasMappingsOfLayout())
        return nearest;
    if (_overrideForKey(key) && !_containsConsideringMappingForKey(key))
        if (const auto defaults = _defaultsDictionary()) {
            std::shared_ptr<WsNodeEngine> owner;
            return defaults->effectiveObjectForKeyReturnedOwner(key, owner);
        }
    return WsHierarchicalDictionary::_effectiveObjectForKey(key);
}
