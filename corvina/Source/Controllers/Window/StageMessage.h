// A message that appears without a user action, such as an overload warning. Normally it is modal. While a concert is
// performed, the main window keeps the keyboard focus, so that keys still select patches, and screen readers read the
// message out at once. Main thread only.
//
//     showStageMessage(Alert(Alert::Warning, tr("System Overload."), ...), [](Alert::Answer answer) { ... });
#pragma once

#include <chrono>
#include <functional>

#include "platform/ui/Alert.h"

// In full screen, a message waits until the user leaves it. One that the performer has to know at once ends it.
enum class InFullScreen { Waits, EndsIt };

// Calls `end`, unless it is null, with the user's answer when the message has closed. May return before that. A message
// that is still open is not repeated: its answer then counts for all callers.
void showStageMessage(
    Alert alert, const std::function<void(Alert::Answer)>& end, InFullScreen inFullScreen = InFullScreen::Waits);

// Tells it without a question: screen readers at once, and others at the window's lower edge, also in full screen.
void showBriefly(const QWidget& window, const QString& text, std::chrono::milliseconds time);
