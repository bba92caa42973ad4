// What new texts look like: the user's last choices, which are kept in the preferences. From any thread but those that
// play.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

namespace textDefaults {

// Where the user has chosen nothing, or that cannot be read: the stage's font at 16 points, white, on the left.
TextAttributes attributes();
QColor backgroundColor();

void rememberFontAndColor(const TextAttributes& attributes);
void rememberAlignment(TextAlignment alignment);
void rememberBackgroundColor(const QColor& color);

}  // namespace textDefaults
