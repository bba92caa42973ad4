// Functions for std::vector and QList that these lack. A comparison is called with an element and the object. It
// returns a negative number, 0 or a positive number if the element sorts before, with or after the object.
#pragma once

#include <QStringList>
#include <algorithm>
#include <concepts>
#include <memory>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "platform/model/values/Key.h"

// Shared objects are compared by value, everything else as usual.
template <typename T>
bool areEqualObjects(const T& a, const T& b)
{
    if constexpr (std::convertible_to<T, ObjectRef>)
        return ObjectRef(a) == ObjectRef(b);
    else
        return a == b;
}

// For the log: the keys of a dictionary of lists or sets, each with its objects.
template <typename Collection>
QString descriptionOfCollections(const QHash<Key, Collection>& dictionary)
{
    QStringList lines;
    for (const auto& [key, objects] : dictionary.asKeyValueRange()) {
        QStringList texts;
        for (const auto& object : objects) {
            if constexpr (std::convertible_to<decltype(object), Key>)
                texts.append(Key(object).description());
            else
                texts.append(QVariant::fromValue(object).toString());
        }
        lines.append(key.description() + ": " + texts.join(", "));
    }
    lines.sort();
    return lines.join('\n');
}

// The index at which to insert the object into a list that is sorted by the comparison: before the first larger
// element, and next to an equal one if there is one.
template <typename List, typename T, typename Comparison>
qsizetype insertionIndexForObjectSortedUsingSelector(const List& list, const T& object, Comparison compare)
{
    qsizetype low = 0;
    qsizetype high = qsizetype(list.size());
    while (low < high) {
        const qsizetype middle = low + (high - low) / 2;
        const int order = compare(list[middle], object);
        if (order == 0)
            return middle;
        if (order > 0)
            high = middle;
        else
            low = middle + 1;
    }
    return low;
}

// ---- Offered: Corvina does not call these ----

// True if the list contains the same object, not only an equal one.
template <typename List, typename T>
bool containsObjectIdenticalTo(const List& list, const std::shared_ptr<T>& object)
{
    return std::ranges::any_of(list, [&](const auto& element) { return element == object; });
}

// The index of the first element for which the comparison returns 0, or -1.
template <typename List, typename T, typename Comparison>
qsizetype indexOfObjectMatchingComparison(const List& list, const T& object, Comparison compare)
{
    const auto found = std::ranges::find_if(list, [&](const auto& element) { return compare(element, object) == 0; });
    return found == list.end() ? -1 : found - list.begin();
}

// Inserts the objects in their order at index, index + 1, and so on.
template <typename List, typename Objects>
void insertObjectsFromArrayAtIndex(List& list, const Objects& objects, qsizetype index)
{
    for (const auto& object : objects)
        list.insert(list.begin() + index++, object);
}

template <typename List, typename T, typename Comparison>
void insertObjectSortedUsingSelector(List& list, const T& object, Comparison compare)
{
    list.insert(list.begin() + insertionIndexForObjectSortedUsingSelector(list, object, compare), object);
}

// The same with the elements' own order: compare() or <.
template <typename List, typename T>
void addSortedObject(List& list, const T& object)
{
    insertObjectSortedUsingSelector(list, object, [](const auto& a, const auto& b) -> int {
        if constexpr (requires { a->compare(*b); })
            return a->compare(*b);
        else
            return a < b ? -1 : b < a ? 1 : 0;
    });
}

// Sorts names as file managers do: Track 1, Track 2, track 10.
template <typename List>
void finderSort(List& names)
{
    std::ranges::sort(names, [](const QString& a, const QString& b) { return finderCompare(a, b) < 0; });
}
