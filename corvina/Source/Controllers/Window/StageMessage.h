// A message that comes by itself, such as that of an overload. The user reads it before anything else happens. But while a
// concert is performed the main window keeps the keyboard, whose keys choose the next patch. Main thread only.
//
//     showStageMessage(Alert(Alert::Warning, tr("System Overload."), ...), [this] { m_isShowing = false; });
#pragma once

#include <functional>

class Alert;

// Calls `end` when the message has gone; it may return before.
void showStageMessage(Alert alert, const std::function<void()>& end);
