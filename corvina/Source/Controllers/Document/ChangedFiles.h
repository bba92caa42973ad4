// Notices that files of a project were changed by other programs, such as a song of which there is a new mix. The
// project plays them, but takes them along only when it is saved, so it then counts as changed. Main thread only.
#pragma once

#include <chrono>

class WsDocument;

// Compares the files in the background, and waits for the result for `patience` at most: disks can hang.
void lookForChangedFiles(WsDocument& document, std::chrono::milliseconds patience = {});
