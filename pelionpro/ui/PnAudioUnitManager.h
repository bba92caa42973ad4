// The window that lists the installed LV2 plug-ins. The user can hide plug-ins from menus and rescan those that failed.
// Main thread only.
#pragma once

class QWidget;

// Opens the window above the main window, or brings it to the front.
void PnAudioUnitManager(const QWidget* mainWindow = nullptr);
