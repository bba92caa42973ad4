// Tells whether the program is in use. At rest, the main thread polls and the stage ticks less often.
#pragma once

#include "platform/base/NotificationName.h"

namespace activity {

// Call when a MIDI message arrives or the user touches the mouse, the keyboard or the screen. Any thread.
void note();
// True if note() was called in the last few seconds.
bool isRecent();

// The program rests when it is not in use any more, nothing sounds and nothing moves by itself. Main thread only.
void setAtRest(bool isAtRest);
// Ends a rest as soon as the main thread can. Thread-safe, but not real-time safe.
void endRest();

struct Rest {
    bool begins = false;  // or ends
};
// Posted on the main thread, without a sender.
inline constexpr NotificationName<Rest> restNotification {"Program Rest Notification"};

}  // namespace activity
