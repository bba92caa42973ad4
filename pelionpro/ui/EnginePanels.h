// The panels in which a plug-in lets the user choose a file, and the pointer that tells of work which holds up the main
// thread. Main thread.
#pragma once

void installEnginePanels();
void removeEnginePanels();
