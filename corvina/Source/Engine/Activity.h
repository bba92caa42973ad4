// Whether somebody plays or works the program. While nobody does, the main thread looks for news less often.
#pragma once

namespace activity {

// A MIDI message has come in, or the user has touched the mouse, the keyboard or the screen. Any thread.
void note();
// In the last few seconds.
bool isRecent();

}  // namespace activity
