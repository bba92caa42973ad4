// Notices changes that nobody reports. Main thread only.
// - Files of a project that other programs have changed, such as a song of which there is a new mix. The project plays
//   them, but takes them along only when it is saved.
// - Songs that the user has renamed or moved in the file manager. Only found with `patience`, as their disks are asked.
// - Settings of plug-ins that were changed in their own windows, and that no parameter reflects.
// - Takes that loopers are still recording.
#pragma once

#include <chrono>

class WsDocument;

// Marks the document as changed if there are any. Compares the files in the background, and waits for the result for
// `patience` at most: disks can hang.
void lookForUnreportedChanges(WsDocument& document, std::chrono::milliseconds patience = {});
