// The program's own colours, which have the same names in the theme. From any thread.
#pragma once

#include "frameworks/Tessel/theme.h"

// Each colour is a static method that hands its own name, as a text, to theme::color and passes
// the resulting reference on. The class has no state and keeps no copy, so every call asks the
// theme again. The compiler checks the name of a method but not the text inside it: when a colour
// is added or renamed, the two must be changed together, and the theme needs an entry with exactly
// that name. How long a reference stays usable depends on theme::color, so code that wants to keep
// a colour should store a QColor, not the reference.
class WsThemeColor {
public:
    static const QColor& browserCornerBorderColor() { return theme::color("browserCornerBorderColor"); }
    static const QColor& browserCornerFillColor() { return theme::color("browserCornerFillColor"); }
    static const QColor& graphBackgroundColor() { return theme::color("graphBackgroundColor"); }
    static const QColor& graphBackgroundGraphFillColor() { return theme::color("graphBackgroundGraphFillColor"); }
    static const QColor& graphBackgroundGraphLineColor() { return theme::color("graphBackgroundGraphLineColor"); }
    static const QColor& graphBorderColor() { return theme::color("graphBorderColor"); }
    static const QColor& graphFillColor() { return theme::color("graphFillColor"); }
    static const QColor& graphGridColor() { return theme::color("graphGridColor"); }
    static const QColor& graphKnobBorderColor() { return theme::color("graphKnobBorderColor"); }
    static const QColor& graphKnobColor() { return theme::color("graphKnobColor"); }
    static const QColor& graphKnobSelectedColor() { return theme::color("graphKnobSelectedColor"); }
    // The plain, highlighted and selected line colours differ only in one word of the text.
    // Exchanged texts would still compile and would show only on screen.
    static const QColor& graphLineColor() { return theme::color("graphLineColor"); }
    static const QColor& graphLineHighlightColor() { return theme::color("graphLineHighlightColor"); }
    static const QColor& graphLineSelectedColor() { return theme::color("graphLineSelectedColor"); }
    static const QColor& graphPointLabelColor() { return theme::color("graphPointLabelColor"); }
    static const QColor& graphSelectionAreaBorderColor() { return theme::color("graphSelectionAreaBorderColor"); }
    static const QColor& graphSelectionAreaFillColor() { return theme::color("graphSelectionAreaFillColor"); }
    static const QColor& graphThumbnailBorderColor() { return theme::color("graphThumbnailBorderColor"); }
    static const QColor& graphThumbnailFillColor() { return theme::color("graphThumbnailFillColor"); }
    static const QColor& paletteGridColor() { return theme::color("paletteGridColor"); }
    static const QColor& paneFocusColor() { return theme::color("paneFocusColor"); }
    // This is a separate entry from paneFocusColor, not a shade derived from it, so changing one
    // in the theme leaves the other as it is.
    static const QColor& paneFocusOuterHighlightColor() { return theme::color("paneFocusOuterHighlightColor"); }
    static const QColor& patchlistLabelColor() { return theme::color("patchlistLabelColor"); }
    static const QColor& patchlistSeparatorLineColor() { return theme::color("patchlistSeparatorLineColor"); }
    static const QColor& solidSelectionColor() { return theme::color("solidSelectionColor"); }

    // ---- Offered: Corvina does not call these ----

    static const QColor& mappingTableLearnHighlightColor() { return theme::color("mappingTableLearnHighlightColor"); }
    static const QColor& tooltipColor() { return theme::color("tooltipColor"); }
    static const QColor& workspaceGridColor() { return theme::color("workspaceGridColor"); }
};
