// The end of the program when nobody may be there to say whether to save: the user logs out, or the computer shuts down.
// Main thread only.
#pragma once

#include <vector>

class WsDocument;

// Closes all concerts and quits. What is not saved stays in copies, which the next start offers. Only when these cannot
// be written, the user is asked after all.
void endSession();

// Writes a copy of each concert that has changes, and keeps these copies from now on, also when the concerts close.
// False when one cannot be written; then all is as before.
bool leaveCopiesOfChanges(const std::vector<WsDocument*>& documents);
