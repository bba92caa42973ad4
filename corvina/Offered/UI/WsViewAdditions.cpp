/*
 * Decides whether a command is enabled and turns the delete keys into a command. Both functions
 * leave the decision to a CommandValidator where there is one.
 */
#include "corvina/Offered/UI/WsViewAdditions.h"

#include <QAction>
#include <QKeyEvent>
#include <QWidget>

#include "platform/ui/Commands.h"

bool validateUserInterfaceItem(const QString& command, QAction& item, QObject* target, bool hasSelection)
{
    if (!target || (Commands::needsSelection(command) && !hasSelection))
        return false;
    if (auto* validator = dynamic_cast<CommandValidator*>(target))
        return validator->validate(command, item);
    // Without a validator, having the method is enough: "copy" is enabled if the target's
    // meta-object lists "copy(QObject*)".
    return target->metaObject()->indexOfMethod((command + "(QObject*)").toLatin1()) >= 0;
}

void performDefaultKeyDown(QWidget& view, QKeyEvent& event)
{
    const bool isDeleteKey = event.key() == Qt::Key_Backspace || event.key() == Qt::Key_Delete;
    event.setAccepted(isDeleteKey);
    auto* validator = dynamic_cast<CommandValidator*>(&view);
    // The temporary item only serves the call to validate(); its changes are dropped.
    if (QAction item; isDeleteKey && validator && validator->validate("delete_", item))
        Commands::send("delete_", &view);
}
