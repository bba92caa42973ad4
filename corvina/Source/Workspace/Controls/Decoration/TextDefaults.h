// The user's last choices of font and style, which are kept in the preferences and become the defaults of new texts.
// Thread-safe, but not real-time safe.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

namespace textDefaults {

// Defaults, if the user has chosen nothing or the choice cannot be read: the stage's font at 16 points, white,
// left-aligned.
TextAttributes attributes();
QColor backgroundColor();

void rememberFontAndColor(const TextAttributes& attributes);
void rememberAlignment(TextAlignment alignment);
void rememberBackgroundColor(const QColor& color);

}  // namespace textDefaults
