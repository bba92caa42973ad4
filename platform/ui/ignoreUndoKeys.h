#pragma once

class QWidget;

// For windows in which nothing is a step of undo: the keys for undo and redo only work on typed text there, and take
// back no edit in the main window.
void ignoreUndoKeys(QWidget& window);
// For Commands, which shares the main window's keys with other windows.
bool ignoresUndoKeys(const QWidget& window);
