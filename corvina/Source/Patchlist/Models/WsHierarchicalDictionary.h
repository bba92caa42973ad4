// Settings that a node inherits: a value set on a node holds where it overrides, or where no node above has one. The
// layout's values hold where the whole way up to the concert has none.
#pragma once

#include <functional>

#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"

class WsHierarchicalDictionary : public WsMaskedDictionary {
public:
    // Answers the dictionary of this kind that the given node has.
    using LookupSelector = std::function<std::shared_ptr<WsMaskedDictionary>(WsNodeEngine& node, const Key& identity)>;

    // Without an owner a dictionary answers from its own values only.
    WsHierarchicalDictionary() = default;
    WsHierarchicalDictionary(const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup);

    // The owner is the node whose settings these are. It is not kept alive, and archives hold nothing of it.
    void setOwnerAndLookupSelector(const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup);

    std::shared_ptr<WsNodeEngine> ownerForEffectiveObjectForKey(const Key& key) const override;
    std::shared_ptr<WsMaskedDictionary> copy() const override;

protected:
    // While m_rwlock is held, like those of the base class.
    QVariant _effectiveObjectForKeyReturnedOwner(
        const Key& key, std::shared_ptr<WsNodeEngine>& owner) const override;
    QVariant _effectiveObjectForKey(const Key& key) const override;

    // What holds at this node when `own` is its own value: that or an inherited one.
    QVariant _effectiveObject(const QVariant& own, const Key& key, std::shared_ptr<WsNodeEngine>& owner) const;
    // The dictionary of this kind at the node above, and the layout's; null without one, or when that is this
    // dictionary.
    std::shared_ptr<WsMaskedDictionary> _parentDictionary() const;
    std::shared_ptr<WsMaskedDictionary> _defaultsDictionary() const;

    std::weak_ptr<WsNodeEngine> m_owner;
    Key m_identity;
    LookupSelector m_lookupSelector;
};
