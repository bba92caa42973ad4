// Settings that a node inherits. The node's own value is in force if the node overrides, or if no node above it has a
// value. The layout's values are in force if no node up to the concert has one.
#pragma once

#include <functional>

#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

class WsHierarchicalDictionary : public WsMaskedDictionary {
public:
    // Returns the dictionary of this kind that the given node has.
    using LookupSelector = std::function<std::shared_ptr<WsMaskedDictionary>(WsNodeEngine& node, const Key& identity)>;

    // Without an owner a dictionary returns only its own values.
    WsHierarchicalDictionary() = default;
    WsHierarchicalDictionary(const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup);

    // The owner is the node whose settings these are. It is not kept alive, and archives hold nothing of it.
    void setOwnerAndLookupSelector(const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup);

    std::shared_ptr<WsNodeEngine> ownerForEffectiveObjectForKey(const Key& key) const override;
    std::shared_ptr<WsMaskedDictionary> copy() const override;

protected:
    // Call with m_rwlock held, like the functions of the base class with this prefix.
    QVariant _effectiveObjectForKeyReturnedOwner(
        const Key& key, std::shared_ptr<WsNodeEngine>& owner) const override;
    QVariant _effectiveObjectForKey(const Key& key) const override;

    // The effective value at this node, given its own value `own`: that, or an inherited one.
    QVariant _effectiveObject(const QVariant& own, const Key& key, std::shared_ptr<WsNodeEngine>& owner) const;
    // The dictionary of this kind at the node above, and the layout's. Null if there is none, or it is this dictionary.
    std::shared_ptr<WsMaskedDictionary> _parentDictionary() const;
    std::shared_ptr<WsMaskedDictionary> _defaultsDictionary() const;

    std::weak_ptr<WsNodeEngine> m_owner;
    Key m_identity;
    LookupSelector m_lookupSelector;
};
