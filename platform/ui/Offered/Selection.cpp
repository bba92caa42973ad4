/*
 * Presents several observables as one: the constructor keeps and subscribes to those it can
 * observe, and reads, writes and change notices then go through hasKey(), so that only shared keys
 * count.
 */
#include "platform/ui/Offered/Selection.h"

#include <algorithm>
#include <ranges>

Selection::Selection(const QVariantList& objects)
{
    for (const auto& object : objects) {
        if (auto* observable = observableIn(object)) {
            m_objects.append(object);
            m_observations.push_back(observable->observeKeys([this](const QString& key) {
                if (hasKey(key))
                    didChange(key);
            }));
        }
    }
}

bool Selection::hasKey(const QString& key) const
{
    // all_of() is true for an empty list, so without the first test an empty selection would claim
    // every key.
    return !m_objects.isEmpty()
        && std::ranges::all_of(m_objects, [&](const QVariant& object) { return observableIn(object)->hasKey(key); });
}

QVariant Selection::valueForKey(const QString& key) const
{
    if (!hasKey(key))
        return {};
    const auto first = observableIn(m_objects.first())->valueForKey(key);
    // 3 and 3 give 3; 3 and 5 give Multiple {3}.
    const bool isCommon = std::ranges::all_of(m_objects | std::views::drop(1),
        [&](const QVariant& object) { return observableIn(object)->valueForKey(key) == first; });
    return isCommon ? first : QVariant::fromValue(Multiple {first});
}

bool Selection::setValueForKey(const QVariant& value, const QString& key)
{
    bool isTaken = hasKey(key);
    // `&=` does not stop early: after one object refuses, the later ones are still written, and
    // the result is false.
    for (const auto& object : isTaken ? m_objects : QVariantList())
        isTaken &= observableIn(object)->setValueForKey(value, key);
    return isTaken;
}
