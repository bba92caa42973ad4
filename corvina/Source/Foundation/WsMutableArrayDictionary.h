// A dictionary with a list of objects under each key. Copies are independent, and share the objects where T is a shared
// pointer. Not thread-safe.
#pragma once

#include <QHash>
#include <QList>

#include "corvina/Source/Foundation/WsArrayAdditions.h"
#include "platform/base/Log.h"
#include "platform/model/values/Key.h"

template <typename T>
class WsMutableArrayDictionary {
public:
    using Array = QList<T>;

    // The total number of objects under all keys. An object that is there twice counts twice.
    qsizetype count() const { return m_count; }
    qsizetype countForKey(const Key& key) const { return m_dictionary.value(key).size(); }
    // Valid until the next change. Null if the key does not exist.
    const Array* objectsForKey(const Key& key) const
    {
        const auto found = m_dictionary.find(key);
        return found == m_dictionary.end() ? nullptr : &*found;
    }

    QList<Key> allKeys() const { return m_dictionary.keys(); }
    // Key after key, in the order of allKeys().
    Array allValues() const
    {
        Array values;
        for (const auto& objects : m_dictionary)
            values.append(objects);
        return values;
    }
    const QHash<Key, Array>& dictionary() const { return m_dictionary; }
    QString description() const { return descriptionOfCollections(m_dictionary); }

    void insertObjectAtIndexForKey(const T& object, qsizetype index, const Key& key)
    {
        if (!satisfied(index >= 0 && index <= countForKey(key), "index <= count"))
            return;
        m_dictionary[key].insert(index, object);
        ++m_count;
    }
    void addObjectForKey(const T& object, const Key& key) { insertObjectAtIndexForKey(object, countForKey(key), key); }
    // Inserts into a sorted list, see insertionIndexForObjectSortedUsingSelector().
    template <typename Comparison>
    void insertObjectSortedUsingSelectorForKey(const T& object, Comparison compare, const Key& key)
    {
        const auto index = insertionIndexForObjectSortedUsingSelector(m_dictionary.value(key), object, compare);
        insertObjectAtIndexForKey(object, index, key);
    }
    // An empty list keeps its key. Only removing an object or the key itself removes the key.
    void setObjectsForKey(const Array& objects, const Key& key)
    {
        auto& array = m_dictionary[key];
        m_count += objects.size() - array.size();
        array = objects;
    }

    // Removes the first object that is equal.
    void removeObjectForKey(const T& object, const Key& key)
    {
        const auto objects = m_dictionary.value(key);
        const auto isEqual = [&](const T& other) { return areEqualObjects(other, object); };
        const auto found = std::ranges::find_if(objects, isEqual);
        if (satisfied(found != objects.end(), "objects && index != NSNotFound"))
            removeObjectAtIndexForKey(found - objects.begin(), key);
    }
    void removeObjectAtIndexForKey(qsizetype index, const Key& key)
    {
        const auto found = m_dictionary.find(key);
        if (!satisfied(found != m_dictionary.end(), "objects")
            || !satisfied(index >= 0 && index < found->size(), "index < count"))
            return;
        found->removeAt(index);
        --m_count;
        if (found->isEmpty())
            m_dictionary.erase(found);
    }
    void removeObjectsForKey(const Key& key) { m_count -= m_dictionary.take(key).size(); }

    // ---- Offered: Corvina does not call these ----

    // Returns T() if the key does not exist.
    T objectAtIndexForKey(qsizetype index, const Key& key) const
    {
        const auto* objects = objectsForKey(key);
        if (!objects || !satisfied(index >= 0 && index < objects->size(), "index < count"))
            return T();
        return (*objects)[index];
    }
    bool isEqualToArrayDictionary(const WsMutableArrayDictionary& other) const
    {
        return m_dictionary.size() == other.m_dictionary.size()
            && std::ranges::all_of(m_dictionary.asKeyValueRange(), [&](const auto& entry) {
                   const auto* objects = other.objectsForKey(entry.first);
                   return objects && std::ranges::equal(entry.second, *objects, areEqualObjects<T>);
               });
    }
    void addObjectsFromArrayDictionary(const WsMutableArrayDictionary& other)
    {
        const auto added = other;  // a copy, because `other` may be this dictionary
        for (const auto& [key, objects] : added.m_dictionary.asKeyValueRange())
            m_dictionary[key].append(objects);
        m_count += added.m_count;
    }
    void removeAllObjects() { *this = {}; }

private:
    QHash<Key, Array> m_dictionary;
    qsizetype m_count = 0;
};
