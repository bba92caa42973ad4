// Ends the program when the user logs out or the computer shuts down, and so may not be able to answer questions about
// saving. Main thread only.
#pragma once

#include <vector>

class WsDocument;

// Closes all concerts and quits. Unsaved changes are kept in backup copies, which the next start offers. Only if these
// cannot be written, the user is asked.
void endSession();

// Writes a backup copy of each changed concert, and keeps these copies even when the concerts close. If one cannot be
// written, returns false and changes nothing. Implemented in Document/AutosavedConcerts.cpp.
bool leaveCopiesOfChanges(const std::vector<WsDocument*>& documents);
