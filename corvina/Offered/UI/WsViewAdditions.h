// The commands of the Edit menu for views that have a selection. Main thread only.
#pragma once

#include <QString>

class QAction;
class QKeyEvent;
class QObject;
class QWidget;

// Implements validate() for a view whose commands are handled by `target`: commands that need a selection are disabled
// without one; for all others the target decides.
bool validateUserInterfaceItem(const QString& command, QAction& item, QObject* target, bool hasSelection);

// For keyPressEvent(): Backspace and Delete send the command "delete_" if the view is a CommandValidator and enables
// it. They are always accepted; other keys are passed to the view's parent.
void performDefaultKeyDown(QWidget& view, QKeyEvent& event);
