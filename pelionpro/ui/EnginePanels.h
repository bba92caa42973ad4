// Installs file dialogs for plug-ins, and the wait cursor for work that blocks the main thread. Main thread only.
#pragma once

void installEnginePanels();
void removeEnginePanels();
