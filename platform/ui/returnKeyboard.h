#pragma once

class QGuiApplication;

// Returns the focus to the window that had it before a dialog. When a dialog above a tool window closes, some window
// managers focus the main window instead, and pressing Delete would remove what is selected there. Or they focus a
// message that takes no keys, and no key would do anything.
//
// A window that comes to the front while a menu of another one is open gets the keys and commands, and the menu closes.
//
// An open modal dialog keeps the focus, also after a click on a window that it blocks. Call it once.
void returnKeyboardAfterDialogs(QGuiApplication& application);
