// The colour that each node can give a screen control. The control keeps it in its settings, which may be null.
#pragma once

#include <QColor>
#include <memory>

class WsMaskedDictionary;

namespace nodeColor {

inline constexpr char key[] = "objectColor";

QColor defaultColor();
// The node's own, whether that shows or not; else the one that it inherits; else the default.
QColor ownColor(const std::shared_ptr<WsMaskedDictionary>& settings);
// The one that shows.
QColor shownColor(const std::shared_ptr<WsMaskedDictionary>& settings);

}  // namespace nodeColor
