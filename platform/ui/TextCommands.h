// The editing commands of the text field that has the focus: undo, redo, cut, copy, paste, delete_, selectAll.
#pragma once

#include <QString>

class QWidget;

// Returns whether the widget is a text field that handles the command itself. It passes on undo and redo if it has
// nothing to undo.
bool takesTextCommand(const QWidget* widget, const QString& command);
bool isTextCommandEnabled(const QWidget* widget, const QString& command);
void performTextCommand(QWidget* widget, const QString& command);
