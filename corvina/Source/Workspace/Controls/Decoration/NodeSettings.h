// How plates, pictures and texts keep their settings on a node. They have no mappings, so none of their keys depends on
// one. From any thread but those that play.
#pragma once

#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"

namespace settingKeys {
inline constexpr char imageKey[] = "image";
inline constexpr char stretchKey[] = "stretchToFit";
inline constexpr char showImageKey[] = "showImageInsteadOfPanel";
inline constexpr char textKey[] = "text";
inline constexpr char backgroundColorKey[] = "calibratedBackgroundColor";
}  // namespace settingKeys

class NodeSettings {
public:
    // Without a dictionary nothing is stored, and all reads as none.
    NodeSettings(std::shared_ptr<WsMaskedDictionary> dictionary) : m_dictionary(std::move(dictionary)) {}
    explicit operator bool() const { return m_dictionary != nullptr; }

    // What the node has stored, and what is in force on it.
    QVariant own(const Key& key) const { return m_dictionary ? m_dictionary->objectForKey(key) : QVariant(); }
    QVariant effective(const Key& key) const
    {
        return m_dictionary ? m_dictionary->effectiveObjectForKey(key) : QVariant();
    }
    // Whether the stored value counts.
    bool overrides(const Key& key) const { return m_dictionary && m_dictionary->containsForKey(key); }
    void setOverrides(bool overrides, const Key& key) const
    {
        if (!m_dictionary)
            return;
        m_dictionary->setContainsBasedOnExistenceOfMappingForKey(false, key);
        m_dictionary->setContainsForKey(overrides, key);
    }

    // None removes the value. The second also makes it count.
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
