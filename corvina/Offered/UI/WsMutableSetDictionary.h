// A dictionary with a set of objects under each key. T is a text, a Key or an ObjectRef, or another type with == and
// qHash. Not thread-safe.
#pragma once

#include <QHash>
#include <QSet>
#include <QVariant>
#include <optional>

#include "corvina/Source/Foundation/WsArrayAdditions.h"
#include "platform/base/Log.h"
#include "platform/model/values/Key.h"

template <typename T>
class WsMutableSetDictionary {
public:
    using Set = QSet<T>;

    // The number of objects under all keys.
    qsizetype count() const { return m_count; }
    qsizetype countForKey(const Key& key) const { return m_dictionary.value(key).size(); }
    bool containsObjectForKey(const T& object, const Key& key) const
    {
        return m_dictionary.value(key).contains(object);
    }
    // Valid until the next change. Null if the key does not exist.
    const Set* objectsForKey(const Key& key) const
    {
        const auto found = m_dictionary.find(key);
        return found == m_dictionary.end() ? nullptr : &*found;
    }
    // The stored object that is equal to this one.
    std::optional<T> memberForKey(const T& object, const Key& key) const
    {
        const auto set = m_dictionary.value(key);
        const auto found = set.find(object);
        return found == set.end() ? std::nullopt : std::optional<T>(*found);
    }

    QList<Key> allKeys() const { return m_dictionary.keys(); }
    // Grouped by key, in the order of allKeys().
    QList<T> allValues() const
    {
        QList<T> values;
        for (const auto& set : m_dictionary)
            values.append(set.values());
        return values;
    }
    const QHash<Key, Set>& dictionary() const { return m_dictionary; }
    QString description() const { return descriptionOfCollections(m_dictionary); }
    bool isEqualToSetDictionary(const WsMutableSetDictionary& other) const
    {
        return m_dictionary == other.m_dictionary;
    }

    void addObjectForKey(const T& object, const Key& key)
    {
        auto& set = m_dictionary[key];
        const auto before = set.size();
        set.insert(object);
        m_count += set.size() - before;
    }

    // The key also exists with an empty set. Removing its last object removes it.
    void setObjectsForKey(const Set& objects, const Key& key)
    {
        auto& set = m_dictionary[key];
        m_count += objects.size() - set.size();
        set = objects;
    }
    void setValueForKey(const QVariant& value, const Key& key)
    {
        if (satisfied(value.metaType() == QMetaType::fromType<Set>(), "[value isKindOfClass:[NSSet class]]"))
            setObjectsForKey(value.value<Set>(), key);
    }

    void removeObjectForKey(const T& object, const Key& key)
    {
        if (!satisfied(containsObjectForKey(object, key), "[set containsObject:object]"))
            return;
        auto& set = m_dictionary[key];
        set.remove(object);
        --m_count;
        if (set.isEmpty())
            m_dictionary.remove(key);
    }
    void removeObjectsForKey(const Key& key) { m_count -= m_dictionary.take(key).size(); }
    void removeAllObjects() { *this = {}; }

private:
    QHash<Key, Set> m_dictionary;
    qsizetype m_count = 0;
};
