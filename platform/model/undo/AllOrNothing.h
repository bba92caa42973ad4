// What the user asks for happens as a whole or not at all. Main thread only.
#pragma once

#include <functional>

#include "platform/model/undo/UndoManager.h"

// Runs `work`, and takes back all that it has registered when it returns false, as though nothing had happened.
inline bool allOrNothing(UndoManager& undo, const std::function<bool()>& work)
{
    undo.beginUndoGrouping();
    const bool hasSucceeded = work();
    undo.endUndoGrouping();
    if (!hasSucceeded)
        undo.undoNestedGroup();
    return hasSucceeded;
}
