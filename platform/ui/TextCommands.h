// The editing commands of the text field that has the focus: undo, redo, cut, copy, paste, delete_, selectAll.
#pragma once

#include <QString>

class QKeyEvent;
class QWidget;

// Returns whether the widget is a text field that handles the command itself. It passes on undo and redo if it has
// nothing to undo.
bool takesTextCommand(const QWidget* widget, const QString& command);
bool isTextCommandEnabled(const QWidget* widget, const QString& command);
// True for the undo and redo keys if the widget is a text field that has nothing to undo. They are then meant for the
// program, although Qt's text fields would consume them.
bool isUndoKeyForProgram(const QKeyEvent& key, const QWidget* widget);
void performTextCommand(QWidget* widget, const QString& command);
