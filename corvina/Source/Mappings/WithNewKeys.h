// Returns the table with keys renamed, for screen controls with new ids. Keys may be swapped; a renamed entry replaces
// one that has its new key.
#pragma once

#include "platform/model/values/Key.h"

template <typename T>
QHash<Key, T> withNewKeys(const QHash<Key, T>& table, const QHash<Key, Key>& newKeys)
{
    auto result = table;
    result.removeIf([&](const auto& entry) { return newKeys.contains(entry.key()); });
    for (const auto& [key, newKey] : newKeys.asKeyValueRange())
        if (const auto entry = table.find(key); entry != table.end())
            result.insert(newKey, *entry);
    return result;
}
