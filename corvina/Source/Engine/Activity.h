// Tells whether the program is in use. While it is idle, the main thread polls less often.
#pragma once

namespace activity {

// Call when a MIDI message arrives or the user touches the mouse, the keyboard or the screen. Any thread.
void note();
// True if note() was called in the last few seconds.
bool isRecent();

}  // namespace activity
