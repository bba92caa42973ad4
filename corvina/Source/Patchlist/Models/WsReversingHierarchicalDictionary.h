// The parameter mappings of a node: for each screen control's identity the list of its mappings, slot by slot, and for
// each mapping the screen controls that use it. Nodes inherit whole lists from those above them.
//
// Objects are found by equality. They may change while they stand in here, but not in what their hash is made of.
#pragma once

#include "corvina/Source/Patchlist/Models/ExternalCollection.h"
#include "corvina/Source/Patchlist/Models/WsHierarchicalDictionary.h"

class WsReversingHierarchicalDictionary : public WsHierarchicalDictionary, public ExternalCollection {
public:
    using CountedKeys = QHash<Key, int>;  // how many times an object stands under each key

    using WsHierarchicalDictionary::WsHierarchicalDictionary;

    // The node's own list, which is empty for a key that has none. objectsIn<T>() answers its members.
    QVariantList objectsForKey(const Key& key) const;
    // A list takes no object that equals one of its members. An index past the end appends.
    void setObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key);
    void insertObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key);
    void addObjectForKey(const ObjectRef& object, const Key& key);
    // With the last object the key's list goes, and the node inherits again unless the key's override flag is set.
    void removeObjectAtIndexForKey(size_t index, const Key& key);
    void removeObjectsForKey(const Key& key);
    void removeObjectForKey(const Key& key) override { removeObjectsForKey(key); }
    // Replaces the whole list, of which others never read a part.
    void setObjectsForKey(const QVariantList& objects, const Key& key);
    // This one, and copy(), add object by object: others may read a list that is half filled.
    void addEntriesFromDictionary(const Dictionary& lists) override;
    // The objects of all lists, list by list.
    QVariantList objectEnumerator() const override;
    // While true, setObjectAtIndexForKey() takes objects that the list holds already.
    void setOptimizingNode(bool optimizing) { m_optimizingNode = optimizing; }

    // The list in force at the node, the layout's included.
    QVariantList effectiveObjectsForKey(const Key& key) const { return effectiveObjectForKey(key).toList(); }
    // The same without the layout's, and the node that it comes from.
    QVariantList effectiveObjectsForKeyReturnedOwner(const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
    {
        return effectiveObjectForKeyReturnedOwner(key, owner).toList();
    }

    // The keys whose lists hold the object: here; here or at a node above; and those where it is in force.
    CountedKeys reverseMapObjectForKey(const ObjectRef& object) const;
    KeySet allReverseKeysForObject(const ObjectRef& object) const;
    KeySet effectiveReverseKeysForObject(const ObjectRef& object) const;
    // The keys that have a list here or at a node above; the second counts the layout's lists, too.
    KeySet nonDefaultEffectiveMappedKeys() const;
    KeySet effectiveMappedKeys() const;
    QString reverseMapDescription() const;

    // Not supported: these log so and do nothing.
    QVariant objectForKey(const Key& key) const override;
    void setObjectForKey(const QVariant& value, const Key& key) override;

    std::shared_ptr<WsMaskedDictionary> copy() const override;
    // The copy overrides what this one does: it stands for it in an archive.
    std::shared_ptr<Object> copyConvertingObjects(const ObjectConversion& convert) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    // While m_rwlock is held.
    QVariantList _objectsForKey(const Key& key) const { return _objectForKey(key).toList(); }
    void _removeObjectsForKey(const Key& key);
    void _setObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key);
    CountedKeys _reverseMapObjectForKey(const ObjectRef& object) const;
    void _addReverse(const ObjectRef& object, const Key& key) { m_reverseMap.insert(object->hash(), {object, key}); }
    void _removeReverse(const QVariant& object, const Key& key);
    KeySet _allReverseKeysForObject(const ObjectRef& object) const;
    KeySet _nonDefaultEffectiveMappedKeys() const;
    std::shared_ptr<WsReversingHierarchicalDictionary> _parentMap() const;
    std::shared_ptr<WsReversingHierarchicalDictionary> _defaultsMap() const;

    // Every place in a list, by the hash of the object there. The objects themselves are no keys of this table: two
    // that are equal now may differ later.
    struct Place {
        ObjectRef object;
        Key key;
    };
    QMultiHash<size_t, Place> m_reverseMap;
    bool m_optimizingNode = false;
};
