// The colour that each node can give a screen control. The control keeps it in its settings, which may be null.
#pragma once

#include <QColor>
#include <QVariant>
#include <functional>
#include <memory>

class WsMaskedDictionary;

namespace nodeColor {

inline constexpr char key[] = "objectColor";
inline constexpr char labelKey[] = "labelColor";  // only of mixer controls

// What the node itself stores, to restore it with undo. Invalid if it has no colour of its own.
QColor storedColor(const std::shared_ptr<WsMaskedDictionary>& settings, const char* colorKey = key);
// The value to store for a colour: none for an invalid one.
QVariant valueToStore(const QColor& color);

// The node's own colour, even if it is not shown; else the inherited colour; else the default.
QColor ownColor(const std::shared_ptr<WsMaskedDictionary>& settings);
// The colour that is shown.
QColor shownColor(const std::shared_ptr<WsMaskedDictionary>& settings);
// True if the node's own colour is the one that is shown.
bool overrides(const std::shared_ptr<WsMaskedDictionary>& settings);

// Stores the colour that the user has chosen, after calling `willChange`, which registers undo. An invalid colour
// removes the node's own. Returns false, and does nothing, if the colour would not change. With `dependsOnMapping` the
// colour counts only while the node also has the mapping that is in force.
bool setOwnColor(const std::shared_ptr<WsMaskedDictionary>& settings, const QColor& color,
    const std::function<void()>& willChange, bool dependsOnMapping = false);
bool setOverrides(const std::shared_ptr<WsMaskedDictionary>& settings, bool isOverriding,
    const std::function<void()>& willChange, bool dependsOnMapping = false);

}  // namespace nodeColor
