/*
 * Sorts screen controls into rows and pairs new controls with old ones in two passes, by identity
 * and then by kind, which share one result and a shrinking list of old controls.
 */
#include "corvina/Source/Workspace/Standard/Layout/ControlPairing.h"

#include <algorithm>

#include "corvina/Source/Foundation/WsPluginIdentity.h"

void sortInReadingOrder(QList<WsTypeAndPosition>& controls)
{
    constexpr double rowHeight = 3;  // in blocks
    const auto x = [](const WsTypeAndPosition& control) { return control.position.x(); };
    const auto y = [](const WsTypeAndPosition& control) { return control.position.y(); };
    std::ranges::stable_sort(controls, std::greater(), y);
    for (auto row = controls.begin(); row != controls.end();) {
        // The distance is measured from the top control of the row, so that a staircase of
        // controls does not merge into one row: with y at 10, 8 and 7, the last starts a new row,
        // as 10 - 7 = 3.
        const auto next =
            std::find_if(row, controls.end(), [&](const auto& control) { return y(*row) - y(control) >= rowHeight; });
        std::ranges::stable_sort(row, next, {}, x);
        row = next;
    }
}

QHash<Key, Key> transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(
    QList<WsTypeAndPosition> oldControls, QList<WsTypeAndPosition> newControls)
{
    sortInReadingOrder(newControls);
    QHash<Key, Key> identities;
    const auto pairWithOld = [&](auto isPartner) {
        for (const auto& control : std::as_const(newControls)) {
            if (control.kind().isEmpty() || identities.contains(control.identity()))
                continue;
            const auto old = std::ranges::find_if(oldControls,
                [&](const auto& other) { return other.kind() == control.kind() && isPartner(control, other); });
            if (old == oldControls.end())
                continue;
            identities.insert(control.identity(), old->identity());
            oldControls.erase(old);
        }
    };
    // This pass must come first, or the pass by kind could give a surviving control's identity to
    // another one.
    pairWithOld([](const auto& control, const auto& old) { return control.identity() == old.identity(); });
    pairWithOld([](const auto&, const auto&) { return true; });
    const KeySet taken(identities.begin(), identities.end());
    // If old knob X went to new knob N, an unpaired new button X gets a fresh identity here, so
    // the two do not clash.
    for (const auto& control : newControls)
        if (const auto identity = control.identity(); !identities.contains(identity) && taken.contains(identity))
            identities.insert(identity, std::make_shared<WsPluginIdentity>());
    return identities;
}
