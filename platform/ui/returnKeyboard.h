#pragma once

class QGuiApplication;

// Gives the keyboard back to the window that had it before a dialog. Some window managers give it to the main window
// when a dialog above a tool window closes, and the next Delete would remove what is selected there. Call it once.
void returnKeyboardAfterDialogs(QGuiApplication& application);
