/*
 * Finds the effective value of a setting by asking from a node upward. A lookup holds its own lock
 * while it asks the dictionary of the node above, which does the same in turn, and the layout's
 * dictionary comes last. The owner and the lookup selector are needed together: one leads to the
 * other nodes, the other picks the dictionary there.
 */
#include "corvina/Source/Models/Dictionaries/WsHierarchicalDictionary.h"

#include <mutex>

#include "corvina/Source/Engine/WsFolderEngine.h"

WsHierarchicalDictionary::WsHierarchicalDictionary(const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup)
    : m_owner(owner), m_lookupSelector(std::move(lookup))
{
}

void WsHierarchicalDictionary::setOwnerAndLookupSelector(
    const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup)
{
    // Both change under one lock, so that no lookup combines the new owner with the old selector.
    const std::unique_lock lock(m_rwlock);
    m_owner = owner;
    m_lookupSelector = std::move(lookup);
}

std::shared_ptr<WsNodeEngine> WsHierarchicalDictionary::ownerForEffectiveObjectForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    std::shared_ptr<WsNodeEngine> owner;
    // Asks in the same order as _effectiveObjectForKey(), so that the owner belongs to the value
    // which that returns.
    if (!_effectiveObjectForKeyReturnedOwner(key, owner).isValid())
        if (const auto defaults = _defaultsDictionary())
            defaults->effectiveObjectForKeyReturnedOwner(key, owner);
    return owner;
}

std::shared_ptr<WsMaskedDictionary> WsHierarchicalDictionary::copy() const
{
    // The copy gets neither owner nor selector, and inherits nothing until both are set.
    const auto copy = std::make_shared<WsHierarchicalDictionary>();
    copy->copyFrom(*this);
    return copy;
}

QVariant WsHierarchicalDictionary::_effectiveObjectForKeyReturnedOwner(
    const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
{
    return _effectiveObject(_objectForKey(key), key, owner);
}

QVariant WsHierarchicalDictionary::_effectiveObject(
    const QVariant& own, const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
{
    // With 5 here and 8 above, the result is 8 without the override flag and 5 with it. If nothing
    // is found above, 5 holds either way. The flag alone, without an own value, does not stop
    // inheritance.
    if (!own.isValid() || !_overrideForKey(key))
        if (const auto parent = _parentDictionary())
            if (const auto inherited = parent->effectiveObjectForKeyReturnedOwner(key, owner); inherited.isValid())
                return inherited;
    if (own.isValid())
        owner = m_owner.lock();
    return own;
}

QVariant WsHierarchicalDictionary::_effectiveObjectForKey(const Key& key) const
{
    std::shared_ptr<WsNodeEngine> owner;
    const auto value = _effectiveObjectForKeyReturnedOwner(key, owner);
    if (value.isValid())
        return value;
    const auto defaults = _defaultsDictionary();
    // This call leaves out the layout's own defaults, so the search ends there.
    return defaults ? defaults->effectiveObjectForKeyReturnedOwner(key, owner) : QVariant();
}

std::shared_ptr<WsMaskedDictionary> WsHierarchicalDictionary::_parentDictionary() const
{
    const auto owner = m_owner.lock();
    const auto parent = owner ? owner->parent() : nullptr;
    return parent ? m_lookupSelector(*parent, m_identity) : nullptr;
}

std::shared_ptr<WsMaskedDictionary> WsHierarchicalDictionary::_defaultsDictionary() const
{
    const auto owner = m_owner.lock();
    const auto node = owner ? owner->defaultsNode() : nullptr;
    const auto defaults = node ? m_lookupSelector(*node, m_identity) : nullptr;
    // The layout's dictionary can find itself here. Asking itself would lock m_rwlock twice in one
    // thread, which std::shared_mutex does not allow.
    return defaults.get() == this ? nullptr : defaults;
}
