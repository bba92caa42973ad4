/*
 * Collects a new name and a choice of what to rename, and passes both to the document when the
 * user confirms. The form edits the properties newName and mode of this object, so nothing changes
 * on disk until rename() runs.
 */
#include "corvina/Source/Controllers/Exchange/WsRenameProjectWindowController.h"

#include <QDialogButtonBox>
#include <QFileInfo>
#include <QPushButton>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "platform/ui/Form.h"

// The name starts as that of the concert's file without its last suffix: for Tour.2.concert, it is
// Tour.2.
WsRenameProjectWindowController::WsRenameProjectWindowController(WsDocument& document)
    : ProjectWindow(document), m_newName(QFileInfo(document.filePath()).completeBaseName())
{
    window()->setWindowTitle(tr("Rename Project"));
    form().text(tr("New Name:"), "newName");
    form().popUp(tr("Rename:"), "mode",
        QList<Form::Choice> {{tr("Concert"), Concert}, {tr("Project Folder and Concert"), FolderAndConcert},
            {tr("Project Folder"), Folder}});
    form().setObject(this);
    connect(buttons().addButton(tr("Rename"), QDialogButtonBox::AcceptRole), &QPushButton::clicked, this,
        [this] { rename(); });
    connect(buttons().addButton(tr("Cancel"), QDialogButtonBox::RejectRole), &QPushButton::clicked, this,
        [this] { cancel(); });
}

void WsRenameProjectWindowController::setNewName(const QString& name)
{
    willChange("newName");
    m_newName = name;
    didChange("newName");
}

void WsRenameProjectWindowController::setMode(int mode)
{
    willChange("mode");
    m_mode = mode;
    didChange("mode");
}

void WsRenameProjectWindowController::rename(QObject*)
{
    // The window's modes are translated explicitly, so their numbers need not match the engine's
    // constants. An unknown mode gives 0.
    const auto engineMode = [&]() -> int {
        switch (m_mode) {
        case Concert: return kPnRenameConcert;
        case FolderAndConcert: return kPnRenameBoth;
        case Folder: return kPnRenameFolder;
        default: return 0;
        }
    }();
    DocumentError error;
    // The window closes only after success. After an error it stays open with the name as entered,
    // so that the user can change it and try again.
    if (concert().renameProjectMode(m_newName, engineMode, &error))
        window()->close();
    else
        presentError(error);
}

void WsRenameProjectWindowController::cancel(QObject*) { window()->close(); }
