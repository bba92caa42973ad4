// The editing commands of the text field that has the focus: undo, redo, cut, copy, paste, delete_, selectAll.
#pragma once

#include <QString>

class QWidget;

// Whether the widget is a text field that takes the command for itself. It leaves undo and redo to others while there
// is nothing of its own to take back.
bool takesTextCommand(const QWidget* widget, const QString& command);
bool isTextCommandEnabled(const QWidget* widget, const QString& command);
void performTextCommand(QWidget* widget, const QString& command);
