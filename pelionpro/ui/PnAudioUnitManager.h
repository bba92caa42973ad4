// The window that lists the installed plug-ins of other makers. The user hides there what menus need not show, and has
// those tried anew that failed. Main thread.
#pragma once

// Opens it, or brings it to the front.
void PnAudioUnitManager();
