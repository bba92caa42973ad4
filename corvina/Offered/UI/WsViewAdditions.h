// The commands of the Edit menu for views that have a selection. Main thread only.
#pragma once

#include <QString>

class QAction;
class QKeyEvent;
class QObject;
class QWidget;

// For the validate() of a view whose `target` carries out its commands: those that act on the selection need one, and
// the rest is up to the target.
bool validateUserInterfaceItem(const QString& command, QAction& item, QObject* target, bool hasSelection);

// For keyPressEvent(): Backspace and Delete send the command "delete_" if the view is a CommandValidator and enables
// it, and go no further in any case. Other keys are left to the view's parent.
void performDefaultKeyDown(QWidget& view, QKeyEvent& event);
