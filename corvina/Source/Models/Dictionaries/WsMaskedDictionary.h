// Settings of a node: values under keys, and two flags a key. Override: the value holds over those of the nodes above.
// Contains: the dictionary counts as holding the key. A key without a flag reads as false.
//
// Thread-safe, but not real-time safe. Returned values are copy-on-write snapshots.
#pragma once

#include <memory>
#include <shared_mutex>

#include "platform/model/values/Key.h"

class WsNodeEngine;

class WsMaskedDictionary : public Object {
public:
    // The dictionary's own value, or an invalid one. Storing an invalid value removes the entry; its flags stay.
    virtual QVariant objectForKey(const Key& key) const;
    virtual void setObjectForKey(const QVariant& value, const Key& key);
    virtual void removeObjectForKey(const Key& key);
    virtual void addEntriesFromDictionary(const Dictionary& entries);

    Dictionary _dictionaryEntries() const;
    QList<Key> allKeys() const { return _dictionaryEntries().keys(); }
    virtual QVariantList objectEnumerator() const { return _dictionaryEntries().values(); }
    qsizetype count() const { return _dictionaryEntries().size(); }

    void setOverrideForKey(bool overrides, const Key& key);
    bool overrideForKey(const Key& key) const;
    virtual void setContainsForKey(bool contains, const Key& key);
    bool containsForKey(const Key& key) const;
    // Has an effect only for the settings of screen controls: see WsPluginHierarchicalDictionary.
    virtual void setContainsBasedOnExistenceOfMappingForKey(bool /*basedOnMapping*/, const Key& /*key*/) {}

    // True if there are no values and no flags.
    virtual bool saysNothing() const;

    // The effective value. Without inheritance that is the own value if the contains flag is set, and has no owner.
    QVariant effectiveObjectForKey(const Key& key) const;
    // The effective value between this node and the concert, without the layout's values, and the node that it comes
    // from. `owner` is unchanged if no node has a value.
    QVariant effectiveObjectForKeyReturnedOwner(const Key& key, std::shared_ptr<WsNodeEngine>& owner) const;
    bool effectiveObjectExistsForKey(const Key& key) const;
    // The node that the effective value comes from, or null.
    virtual std::shared_ptr<WsNodeEngine> ownerForEffectiveObjectForKey(const Key& key) const;

    // A dictionary of the same class with the same values and contains flags. It overrides nothing.
    virtual std::shared_ptr<WsMaskedDictionary> copy() const;
    QString description() const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    // The own value if the contains flag is set, else an invalid one.
    QVariant activeObjectForKey(const Key& key) const;

protected:
    // Call these with m_rwlock held. The lock is not recursive, so they never call public functions of the same object.
    // Lock order: a node's dictionary before those of the nodes above it, and the layout's last.
    QVariant _objectForKey(const Key& key) const { return m_storeDict.value(key); }
    virtual QVariant _activeObjectForKey(const Key& key) const;
    virtual bool _overrideForKey(const Key& key) const { return m_overrideDict.value(key).toBool(); }
    bool _saysNothing() const
    {
        return m_storeDict.isEmpty() && m_overrideDict.isEmpty() && m_containsDictionary.isEmpty();
    }
    bool _containsForKey(const Key& key) const { return m_containsDictionary.value(key).toBool(); }
    virtual QVariant _effectiveObjectForKeyReturnedOwner(const Key& key, std::shared_ptr<WsNodeEngine>& owner) const;
    virtual QVariant _effectiveObjectForKey(const Key& key) const;

    // Copies the contents for copy().
    void copyFrom(const WsMaskedDictionary& source);

    mutable std::shared_mutex m_rwlock;
    Dictionary m_storeDict;
    Dictionary m_overrideDict;  // booleans, as archives store them
    Dictionary m_containsDictionary;
};
