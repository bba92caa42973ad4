// The settings that a screen control has on a node, such as its label and colours.
//
// All keys share one override flag: the node overrides them if it overrides the control's mappings. A value can depend
// on the mappings, too. Then it counts
// - on the node from which the control has its mappings;
// - on the nearest node that has a value, if the mappings are those of the layout, such as "Same as Input";
// - on a node that overrides the control, but inherits its mappings, if the value was set while this was so.
#pragma once

#include "corvina/Source/Models/Dictionaries/WsHierarchicalDictionary.h"

class WsPluginHierarchicalDictionary : public WsHierarchicalDictionary {
public:
    WsPluginHierarchicalDictionary() = default;
    // `identity` is that of the screen control.
    WsPluginHierarchicalDictionary(
        const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup, const Key& identity);
    void setOwnerLookupSelectorAndIdentity(
        const std::shared_ptr<WsNodeEngine>& owner, LookupSelector lookup, const Key& identity);

    // True for a key that was never set.
    bool containsBasedOnMappingForKey(const Key& key) const;
    void setContainsBasedOnExistenceOfMappingForKey(bool basedOnMapping, const Key& key) override;
    void setObjectForKey(const QVariant& value, const Key& key) override;
    void setContainsForKey(bool contains, const Key& key) override;
    bool saysNothing() const override;

    // Copies the other dictionary's values for all keys whose contains flag is not set in this one.
    void addMaskedDictionary(const WsPluginHierarchicalDictionary& other);
    // Exchanges the values and flags of both, which keep their owners.
    void swapContents(WsPluginHierarchicalDictionary& other);

    // The copy has the same owner.
    std::shared_ptr<WsMaskedDictionary> copy() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // Call with m_rwlock held.
    QVariant _activeObjectForKey(const Key& key) const override;
    bool _overrideForKey(const Key& key) const override;
    QVariant _effectiveObjectForKeyReturnedOwner(
        const Key& key, std::shared_ptr<WsNodeEngine>& owner) const override;
    QVariant _effectiveObjectForKey(const Key& key) const override;

private:
    bool _containsBasedOnMappingForKey(const Key& key) const
    {
        return m_containsBasedOnMappingExistence.value(key, true).toBool();
    }
    void _setContainsBasedOnMappingForKey(bool basedOnMapping, const Key& key);
    bool _containsConsideringMappingForKey(const Key& key) const;
    bool _hasMappingsOfItsOwn() const;
    // Older concerts have values that were never seen, and must stay so: m_overrideDict has the keys set since.
    void countWithInheritedMappings(const Key& key);
    // The own value, or that of the nearest node above, of a key that depends on the mappings.
    QVariant _nearestObjectForKey(const Key& key) const;
    // True if no node, but the layout has mappings for the control.
    bool _hasMappingsOfLayout() const;

    Dictionary m_containsBasedOnMappingExistence;
};
