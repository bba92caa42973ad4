// The window that lists the installed plug-ins of other makers. The user hides there what menus need not show, and has
// those tried anew that failed. Main thread.
#pragma once

class QWidget;

// Opens it above the main window, or brings it to the front.
void PnAudioUnitManager(const QWidget* mainWindow = nullptr);
