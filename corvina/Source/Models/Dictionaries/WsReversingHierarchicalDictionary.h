// The parameter mappings of a node: for each screen control's identity the list of its mappings, slot by slot, and for
// each mapping the screen controls that use it. Nodes inherit whole lists from those above them.
//
// Objects are found by equality. They may change while the dictionary contains them, except for the members that their
// hash depends on.
#pragma once

#include "corvina/Source/Models/Archives/ExternalCollection.h"
#include "corvina/Source/Models/Dictionaries/WsHierarchicalDictionary.h"

class WsReversingHierarchicalDictionary : public WsHierarchicalDictionary, public ExternalCollection {
public:
    using CountedKeys = QHash<Key, int>;  // how many times an object stands under each key

    using WsHierarchicalDictionary::WsHierarchicalDictionary;

    // The node's own list; empty for a key that has none. objectsIn<T>() returns its members.
    QVariantList objectsForKey(const Key& key) const;
    // An object that equals a member of the list is not added. An index past the end appends.
    void setObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key);
    void insertObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key);
    void addObjectForKey(const ObjectRef& object, const Key& key);
    // Removing the last object also removes the key's list. Then the node inherits again, unless the key's override
    // flag is set.
    void removeObjectAtIndexForKey(size_t index, const Key& key);
    void removeObjectsForKey(const Key& key);
    void removeObjectForKey(const Key& key) override { removeObjectsForKey(key); }
    // Replaces the whole list in one step: other threads never read a part of it.
    void setObjectsForKey(const QVariantList& objects, const Key& key);
    // This function and copy() add one object after the other: other threads may read a partly filled list.
    void addEntriesFromDictionary(const Dictionary& lists) override;
    // The objects of all lists, list by list.
    QVariantList objectEnumerator() const override;
    // While true, setObjectAtIndexForKey() adds objects even if the list already contains them.
    void setOptimizingNode(bool optimizing) { m_optimizingNode = optimizing; }

    // The effective list at the node, including the layout's.
    QVariantList effectiveObjectsForKey(const Key& key) const { return effectiveObjectForKey(key).toList(); }
    // The same without the layout's list, and the node that it comes from.
    QVariantList effectiveObjectsForKeyReturnedOwner(const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
    {
        return effectiveObjectForKeyReturnedOwner(key, owner).toList();
    }

    // The keys whose lists contain the object: in this dictionary; here or at a node above; and those for which it is
    // in force.
    CountedKeys reverseMapObjectForKey(const ObjectRef& object) const;
    KeySet allReverseKeysForObject(const ObjectRef& object) const;
    KeySet effectiveReverseKeysForObject(const ObjectRef& object) const;
    // The keys that have a list here or at a node above. The second function includes the layout's lists.
    KeySet nonDefaultEffectiveMappedKeys() const;
    KeySet effectiveMappedKeys() const;
    QString reverseMapDescription() const;

    // Not supported: these functions log an error and do nothing.
    QVariant objectForKey(const Key& key) const override;
    void setObjectForKey(const QVariant& value, const Key& key) override;

    std::shared_ptr<WsMaskedDictionary> copy() const override;
    // The copy has the same override flags, because it replaces this dictionary in an archive.
    std::shared_ptr<Object> copyConvertingObjects(const ObjectConversion& convert) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    // Call with m_rwlock held.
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

    // Every position in a list, by the hash of the object there. The objects themselves cannot be the keys of this
    // table, because two that are equal now may differ later.
    struct Place {
        ObjectRef object;
        Key key;
    };
    QMultiHash<size_t, Place> m_reverseMap;
    bool m_optimizingNode = false;
};
