// The colour that each node can give a screen control. The control keeps it in its settings, which may be null.
#pragma once

#include <QColor>
#include <functional>
#include <memory>

class WsMaskedDictionary;

namespace nodeColor {

inline constexpr char key[] = "objectColor";

QColor defaultColor();
// The node's own, whether that shows or not; else the one that it inherits; else the default.
QColor ownColor(const std::shared_ptr<WsMaskedDictionary>& settings);
// The one that shows.
QColor shownColor(const std::shared_ptr<WsMaskedDictionary>& settings);
// Whether the node's own shows.
bool overrides(const std::shared_ptr<WsMaskedDictionary>& settings);

// Store what the user has chosen, after a call of `willChange` that registers the way back. False, and nothing has
// happened, when it is no change. With `dependsOnMapping` the colour counts only while the node also has the mapping that
// is in force.
bool setOwnColor(const std::shared_ptr<WsMaskedDictionary>& settings, const QColor& color,
    const std::function<void()>& willChange, bool dependsOnMapping = false);
bool setOverrides(const std::shared_ptr<WsMaskedDictionary>& settings, bool isOverriding,
    const std::function<void()>& willChange, bool dependsOnMapping = false);

}  // namespace nodeColor
