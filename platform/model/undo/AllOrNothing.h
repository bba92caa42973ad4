// Transactions for user actions that consist of several changes. Main thread only.
#pragma once

#include <functional>

#include "platform/model/undo/UndoManager.h"

// Runs `work`. If it returns false, undoes everything that it has registered, without leaving an undo or redo step.
inline bool allOrNothing(UndoManager& undo, const std::function<bool()>& work)
{
    undo.beginUndoGrouping();
    const bool hasSucceeded = work();
    undo.endUndoGrouping();
    if (!hasSucceeded)
        undo.undoNestedGroup();
    return hasSucceeded;
}
