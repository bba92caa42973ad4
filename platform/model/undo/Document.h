// Base class of documents: file path, unsaved changes and undo manager. Main thread only.
#pragma once

#include <QObject>
#include <QString>
#include <QTimer>

#include "platform/model/undo/UndoContext.h"
#include "platform/model/undo/UndoManager.h"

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

    // Whether there are unsaved changes. Undoing back to the saved state clears this. updateChangeCount() reports
    // changes that cannot be undone, or that the current state has been saved.
    bool isDocumentEdited() const;
    enum class ChangeKind { Done, Undone, Cleared };
    void updateChangeCount(ChangeKind kind);

    // For a save that ends later: changes after savePoint() stay unsaved.
    struct SavePoint {
        qint64 undoState = 0;
        int otherChanges = 0;
    };
    SavePoint savePoint();
    void wasSaved(const SavePoint& point);

    // Autosaves a copy of a changed document for recovery after a crash, `seconds` after a change. 0 (default): only
    // when autosaveDocument() is called.
    void setAutosavingDelay(double seconds);
    // True if there are changes that are neither saved nor autosaved.
    bool hasUnautosavedChanges() const { return m_hasNewChanges && isDocumentEdited(); }
    void autosaveDocument();

    // Called before the user closes the document; may ask whether to save. Returns false to keep it open.
    virtual bool canClose() { return true; }
    // Closes the windows without asking. Do not use the document afterwards; its owner deletes it after closed().
    virtual void close();

signals:
    void displayNameChanged();
    void editedChanged();
    void closed();

protected:
    // Starts writing the autosaved copy. Implementations call didAutosave() on the main thread when it is finished.
    virtual void writeAutosavedCopy() { didAutosave(true); }
    void didAutosave(bool wasWritten);
    // Return false to postpone autosaving by another delay.
    virtual bool isGoodTimeToAutosave() const { return true; }
    // Called by close(). Documents with windows close them here.
    virtual void closeWindows() {}

private:
    void noteChange();
    void updateEdited();
    void startAutosaveTimer();
    void autosaveTimerFired();

    QString m_filePath;
    UndoManager m_undoManager;
    qint64 m_savedState = 0;
    int m_otherChanges = 0;
    bool m_wasEdited = false;
    bool m_hasNewChanges = false;  // changed since the last autosave
    QTimer m_autosaveTimer;
    bool m_isClosed = false;
};
