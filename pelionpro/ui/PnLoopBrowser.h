// The loop browser, in which the user searches loops and plays them alongside the concert. Main thread only.
#pragma once

class QWidget;

// Opens the browser above that window, or brings it to the front. The first call loads the index of loops.
void PnLoopBrowserOpen(QWidget* programWindow);
// Call it at exit, before the engine stops.
void PnLoopBrowserDelete();
