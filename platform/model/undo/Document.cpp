/*
 * Tracks whether a document differs from its saved state and schedules autosaved copies. The
 * answer combines the undo manager's state number with a counter of changes that have no undo
 * step. Both kinds of change go through noteChange(), which updates the edited flag and starts the
 * autosave timer. A save takes a savePoint() before it starts and passes it to wasSaved() when it
 * has finished.
 */
#include "platform/model/undo/Document.h"

#include <QFileInfo>
#include <algorithm>
#include <chrono>
#include <cmath>

#include "platform/model/values/InOneLine.h"

Document::Document(QObject* parent) : QObject(parent)
{
    connect(&m_undoManager, &UndoManager::stateChanged, this, &Document::noteChange);
    m_autosaveTimer.setSingleShot(true);
    connect(&m_autosaveTimer, &QTimer::timeout, this, &Document::autosaveTimerFired);
}

Document::~Document() = default;

void Document::setFilePath(const QString& path)
{
    m_filePath = path;
    emit displayNameChanged();
}

QString Document::displayName() const
{
    return m_filePath.isEmpty() ? tr("Untitled") : inOneLine(QFileInfo(m_filePath).fileName());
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
        --m_otherChanges;
        break;
    case ChangeKind::Cleared: return wasSaved(savePoint());
    }
    noteChange();
}

Document::SavePoint Document::savePoint()
{
    m_undoManager.endAction();  // the rest of a drag, during which the document is saved, is another change
    return {m_undoManager.state(), m_otherChanges};
}

void Document::wasSaved(const SavePoint& point)
{
    // Subtracts instead of resetting: with 3 changes at the save point and 5 now, 2 stay unsaved.
    m_otherChanges -= point.otherChanges;
    m_savedState = point.undoState;
    m_hasNewChanges = m_hasNewChanges && isDocumentEdited();
    updateEdited();
}

void Document::noteChange()
{
    m_hasNewChanges = true;
    updateEdited();
    startAutosaveTimer();
}

void Document::updateEdited()
{
    const bool isEdited = isDocumentEdited();
    if (std::exchange(m_wasEdited, isEdited) != isEdited)
        emit editedChanged();
}

// ---- Copies in case of a crash ----

void Document::setAutosavingDelay(double seconds)
{
    m_autosaveTimer.stop();
    // An interval of 0 means off, as startAutosaveTimer() starts the timer only for positive ones.
    m_autosaveTimer.setInterval(std::chrono::milliseconds(std::llround(std::clamp(seconds, 0.0, 86400.0) * 1000)));
    startAutosaveTimer();
}

// Only the first change starts the timer, so that the autosaved copy is never older than the delay, even during
// continuous work.
void Document::startAutosaveTimer()
{
    if (m_autosaveTimer.interval() > 0 && !m_autosaveTimer.isActive() && !m_isClosed && hasUnautosavedChanges())
        m_autosaveTimer.start();
}

void Document::autosaveTimerFired()
{
    if (!hasUnautosavedChanges())
        return;
    if (isGoodTimeToAutosave())
        autosaveDocument();
    else
        startAutosaveTimer();
}

void Document::autosaveDocument()
{
    // Cleared before writing, as writeAutosavedCopy() may call didAutosave() before it returns,
    // and a failure or a change during the write must be able to set it again.
    m_hasNewChanges = false;
    writeAutosavedCopy();
}

void Document::didAutosave(bool wasWritten)
{
    if (wasWritten)
        return;
    m_hasNewChanges = true;
    startAutosaveTimer();
}

void Document::close()
{
    // Set first, so that a second call returns at once, even one from within closeWindows(), and
    // the autosave timer cannot start again.
    if (std::exchange(m_isClosed, true))
        return;
    m_autosaveTimer.stop();
    closeWindows();
    m_undoManager.removeAllActions();
    emit closed();
}
