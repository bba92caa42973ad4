// What editable models need from their document. Main thread only.
#pragma once

class UndoManager;

class UndoContext {
public:
    virtual UndoManager* undoManager() = 0;
    // Marks the document as changed without an undo step, so that closing asks whether to save.
    virtual void markAsChanged() = 0;

protected:
    ~UndoContext() = default;
};
