/*
 * Compares the undo manager's state with that of the last save, and counts changes made outside
 * undo. Both paths end in updateEdited(), which signals only when the answer flips. Windows are
 * made on showing if there are none, and close() gives them up.
 */
#include "platform/ui/Document.h"

#include <QFileInfo>

#include "platform/ui/WindowController.h"

Document::Document(QObject* parent) : QObject(parent)
{
    connect(&m_undoManager, &UndoManager::stateChanged, this, &Document::updateEdited);
}

Document::~Document() = default;

void Document::setFilePath(const QString& path)
{
    m_filePath = path;
    emit displayNameChanged();
}

QString Document::displayName() const
{
    return m_filePath.isEmpty() ? tr("Untitled") : QFileInfo(m_filePath).fileName();
}

bool Document::isDocumentEdited() const
{
    return m_otherChanges != 0 || m_undoManager.state() != m_savedState;
}

void Document::updateChangeCount(ChangeKind kind)
{
    switch (kind) {
    case ChangeKind::Done:
        ++m_otherChanges;
        break;
    case ChangeKind::Undone:
        // The count may fall below zero: Undone right after Cleared gives -1, which still means
        // edited.
        --m_otherChanges;
        break;
    case ChangeKind::Cleared:
        m_otherChanges = 0;
        m_savedState = m_undoManager.state();
        break;
    }
    updateEdited();
}

void Document::updateEdited()
{
    const bool isEdited = isDocumentEdited();
    if (std::exchange(m_wasEdited, isEdited) != isEdited)
        emit editedChanged();
}

void Document::addWindowController(std::unique_ptr<WindowController> controller)
{
    controller->setDocument(this);
    m_windowControllers.push_back(std::move(controller));
}

void Document::showWindows()
{
    if (m_windowControllers.empty())
        makeWindowControllers();
    for (const auto& controller : m_windowControllers)
        controller->showWindow();
}

void Document::close()
{
    if (std::exchange(m_isClosed, true))
        return;
    // The list is emptied first, so code that runs during closing finds no controllers; release()
    // leaves their deletion to closeAndDelete().
    for (auto& controller : std::exchange(m_windowControllers, {}))
        controller.release()->closeAndDelete();
    m_undoManager.removeAllActions();
    emit closed();
}
