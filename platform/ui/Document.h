// The base of documents: where the document is stored, whether it was changed since, how to undo, and its windows.
// Main thread only.
#pragma once

#include <QObject>
#include <QString>
#include <memory>
#include <vector>

#include "platform/model/UndoManager.h"

class WindowController;

class Document : public QObject {
    Q_OBJECT
public:
    explicit Document(QObject* parent = nullptr);
    ~Document() override;

    UndoManager* undoManager() { return &m_undoManager; }

    // Empty while the document is untitled.
    QString filePath() const { return m_filePath; }
    void setFilePath(const QString& path);
    virtual QString displayName() const;

    // Whether closing would lose something. Undoing back to where the document was saved makes it unchanged again;
    // changes that cannot be undone are counted here. Cleared: what stands now is saved.
    bool isDocumentEdited() const;
    enum class ChangeKind { Done, Undone, Cleared };
    void updateChangeCount(ChangeKind kind);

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

private:
    void updateEdited();

    QString m_filePath;
    UndoManager m_undoManager;
    std::vector<std::unique_ptr<WindowController>> m_windowControllers;
    qint64 m_savedState = 0;
    int m_otherChanges = 0;
    bool m_wasEdited = false;
    bool m_isClosed = false;
};
