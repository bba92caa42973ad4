// A message that comes by itself, such as that of an overload. The user reads it before anything else happens. But while a
// concert is performed the main window keeps the keyboard, whose keys choose the next patch. Main thread only.
//
//     showStageMessage(Alert(Alert::Warning, tr("System Overload."), ...), [this](auto) { m_isShowing = false; });
#pragma once

#include <functional>

#include "platform/ui/Alert.h"

// Calls `end` with the user's answer when the message has gone; it may return before.
void showStageMessage(Alert alert, const std::function<void(Alert::Answer)>& end);
