/*
 * Gives the plug-in host callbacks for its file dialogs and its busy cursor. Both file callbacks
 * hand the user's choice back in a CFileRef through take(). removeEnginePanels() sets the same
 * four callbacks to null again.
 */
#include "pelionpro/ui/EnginePanels.h"

#include <QGuiApplication>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxfiles/Source/CFileRef.h"
#include "pelionpro/ui/PnApogeeDialog.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/ui/FileDialogs.h"

namespace {

using Host = CMDPelionInterface;

// An empty path leaves `chosen` untouched and counts as no choice.
bool take(const QString& path, CFileRef* chosen) { return !path.isEmpty() && chosen->Set(qUtf8Printable(path)); }

// Repeats the dialog until the plug-in accepts the file. Returns 1 if the user has chosen one.
Long openFile(Long, Long, const char* prompt, Host::FileFilter accepts, void* context, CFileRef* chosen)
{
    QString folder;
    while (chosen) {
        const auto path = fileDialogs::askForFile(nullptr, QString::fromUtf8(prompt), folder);
        if (!take(path, chosen))
            return 0;
        // Without a filter, the first file is taken.
        if (!accepts || accepts(context, chosen, 0) != 0)
            return 1;
        // After a refusal, the dialog opens again in the folder of the refused file.
        folder = QFileInfo(path).path();
    }
    return 0;
}

bool saveFile(Long, const char* prompt, CFileRef* chosen)
{
    const auto dialog = fileDialogs::make<QFileDialog>(nullptr, QString::fromUtf8(prompt), fileDialogs::startOf());
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    return chosen && dialog->exec() == QDialog::Accepted && take(dialog->selectedFiles().value(0), chosen);
}

}  // namespace

void installEnginePanels()
{
    installApogeeKeeper();
    Host::SetDSPFileOpenDialogCB(openFile);
    Host::SetFileSaveDialogCB(saveFile);
    // Only show the cursor if the main thread is busy.
    Host::SetMDbusyInitCB([] {
        // Qt keeps override cursors on a stack, so each one set here needs one restore in the exit
        // callback, under the same condition.
        if (isMainThread())
            QGuiApplication::setOverrideCursor(Qt::BusyCursor);
    });
    Host::SetMDbusyExitCB([] {
        if (isMainThread())
            QGuiApplication::restoreOverrideCursor();
    });
}

void removeEnginePanels()
{
    removeApogeeKeeper();
    Host::SetDSPFileOpenDialogCB(nullptr);
    Host::SetFileSaveDialogCB(nullptr);
    Host::SetMDbusyInitCB(nullptr);
    Host::SetMDbusyExitCB(nullptr);
}
