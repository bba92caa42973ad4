// All that a model needs of its document in order to be edited. Main thread only.
#pragma once

class UndoManager;

class UndoContext {
public:
    virtual UndoManager* undoManager() = 0;
    // Something has changed that undo does not know of: closing asks whether to save.
    virtual void markAsChanged() = 0;

protected:
    ~UndoContext() = default;
};
