// The program's loop browser: the user searches loops in it, and hears them beside the concert. Main thread.
#pragma once

class QWidget;

// Opens it above that window, or brings it to the front. The first call reads the index of loops.
void PnLoopBrowserOpen(QWidget* programWindow);
// To be called when the program ends, before the engine does.
void PnLoopBrowserDelete();
