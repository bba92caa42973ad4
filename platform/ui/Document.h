// The base of documents: where the document is stored, whether it was changed since, how to undo, and its windows.
// Main thread only.
#pragma once

#include <QObject>
#include <QString>
#include <QTimer>
#include <memory>
#include <vector>

#include "platform/model/undo/UndoContext.h"
#include "platform/model/undo/UndoManager.h"

class WindowController;

class Document : public QObject, public UndoContext {
    Q_OBJECT
public:
    explicit Document(QObject* parent = nullptr);
    ~Document() override;

    UndoManager* undoManager() final { return &m_undoManager; }
    void markAsChanged() final { updateChangeCount(ChangeKind::Done); }

    // Empty while the document is untitled.
    QString filePath() const { return m_filePath; }
    void setFilePath(const QString& path);
    virtual QString displayName() const;

    // Whether closing would lose something. Undoing back to where the document was saved makes it unchanged again;
    // changes that cannot be undone are counted here. Cleared: what stands now is saved.
    bool isDocumentEdited() const;
    enum class ChangeKind { Done, Undone, Cleared };
    void updateChangeCount(ChangeKind kind);

    // A copy of what has changed is kept elsewhere in case the program crashes. It is written so many seconds after a
    // change; with 0, as at first, only when autosaveDocument() is called.
    void setAutosavingDelay(double seconds);
    // Something has changed since the document was saved and since the last copy.
    bool hasUnautosavedChanges() const { return m_hasNewChanges && isDocumentEdited(); }
    void autosaveDocument();

    // Adds the document's window controllers when it is first shown.
    virtual void makeWindowControllers() {}
    void addWindowController(std::unique_ptr<WindowController> controller);
    const std::vector<std::unique_ptr<WindowController>>& windowControllers() const { return m_windowControllers; }
    void showWindows();

    // Asked before the user closes the document, who may be asked in turn whether to save it first.
    virtual bool canClose() { return true; }
    // Closes the windows without asking. The document is of no use afterwards; its owner deletes it after closed().
    virtual void close();

signals:
    void displayNameChanged();
    void editedChanged();
    void closed();

protected:
    // Begins to write the copy, and calls didAutosave() on the main thread when that has ended.
    virtual void writeAutosavedCopy() { didAutosave(true); }
    void didAutosave(bool wasWritten);
    // When the time for a copy is bad, it is written after another delay.
    virtual bool isGoodTimeToAutosave() const { return true; }

private:
    void noteChange();
    void updateEdited();
    void startAutosaveTimer();
    void autosaveTimerFired();

    QString m_filePath;
    UndoManager m_undoManager;
    std::vector<std::unique_ptr<WindowController>> m_windowControllers;
    qint64 m_savedState = 0;
    int m_otherChanges = 0;
    bool m_wasEdited = false;
    bool m_hasNewChanges = false;  // the last copy lacks them
    QTimer m_autosaveTimer;
    bool m_isClosed = false;
};
