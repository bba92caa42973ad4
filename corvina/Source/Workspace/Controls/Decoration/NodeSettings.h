// The settings that plates, pictures and texts have on a node. These controls have no mappings, so none of their keys
// depends on a mapping. Thread-safe, but not real-time safe.
#pragma once

#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

namespace settingKeys {
inline constexpr char imageKey[] = "image";
inline constexpr char stretchKey[] = "stretchToFit";
inline constexpr char showImageKey[] = "showImageInsteadOfPanel";
inline constexpr char textKey[] = "text";
inline constexpr char backgroundColorKey[] = "calibratedBackgroundColor";
}  // namespace settingKeys

class NodeSettings {
public:
    // If the dictionary is null, nothing is stored and every value is invalid.
    NodeSettings(std::shared_ptr<WsMaskedDictionary> dictionary) : m_dictionary(std::move(dictionary)) {}
    explicit operator bool() const { return m_dictionary != nullptr; }

    // The value stored on the node, and the effective value: own or inherited.
    QVariant own(const Key& key) const { return m_dictionary ? m_dictionary->objectForKey(key) : QVariant(); }
    QVariant effective(const Key& key) const
    {
        return m_dictionary ? m_dictionary->effectiveObjectForKey(key) : QVariant();
    }
    // True if the node's own value is in force.
    bool overrides(const Key& key) const { return m_dictionary && m_dictionary->containsForKey(key); }
    void setOverrides(bool overrides, const Key& key) const
    {
        if (!m_dictionary)
            return;
        m_dictionary->setContainsBasedOnExistenceOfMappingForKey(false, key);
        m_dictionary->setContainsForKey(overrides, key);
    }

    // An invalid value removes the entry. The second function also puts the value in force.
    void store(const QVariant& value, const Key& key) const
    {
        if (!m_dictionary)
            return;
        m_dictionary->setContainsBasedOnExistenceOfMappingForKey(false, key);
        m_dictionary->setObjectForKey(value, key);
    }
    void override(const QVariant& value, const Key& key) const
    {
        store(value, key);
        setOverrides(value.isValid(), key);
    }

    // A setting that belongs to the picture or text, and is inherited together with it.
    QVariant effectiveCompanion(const Key& key) const
    {
        return effective(companionsKey).value<Dictionary>().value(key);
    }
    void setCompanion(const QVariant& value, const Key& key) const
    {
        override(value.isValid() ? QVariant::fromValue(Dictionary {{key, value}}) : QVariant(), companionsKey);
    }

private:
    static constexpr char companionsKey[] = "settingsDict";

    std::shared_ptr<WsMaskedDictionary> m_dictionary;
};
