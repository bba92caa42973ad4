// Tells whether the program is in use. At rest, the main thread polls and the stage ticks less often.
#pragma once

#include "platform/base/NotificationName.h"

namespace activity {

// Call when a MIDI message arrives or the user touches the mouse, the keyboard or the screen. Any thread.
void note();
// True if note() was called in the last few seconds.
bool isRecent();

struct Rest {
    bool begins = false;  // or ends
};
// Posted on the main thread, without a sender, when the program is not in use any more, nothing sounds and nothing
// moves by itself, and when that ends.
inline constexpr NotificationName<Rest> restNotification {"Program Rest Notification"};

}  // namespace activity
