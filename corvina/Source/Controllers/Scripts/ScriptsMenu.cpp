/*
 * Fills a menu with the scripts from two folders and runs the chosen one. fill() rebuilds the
 * whole menu from scripts() whenever it is about to show. Choosing an entry reads the file at that
 * moment and runs it without a question about consent, and errors go to korvanScript::showError().
 */
#include "corvina/Source/Controllers/Scripts/ScriptsMenu.h"

#include <QDesktopServices>
#include <QDir>
#include <QProcess>
#include <QUrl>
#include <algorithm>

#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "platform/base/FilesBelow.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/values/NameCollator.h"
#include "platform/ui/Alert.h"

namespace {

// The folder for scripts next to the folder for support files.
QString scriptsFolderBeside(const QString& supportFolder)
{
    // For the support folder "/a/Corvina" and the name "Corvina", this gives "/a/Scripts/Corvina".
    return QFileInfo(supportFolder).path() + "/Scripts/" + WsPreferences::appDisplayName();
}

}  // namespace

ScriptsMenu::ScriptsMenu(QWidget* parent) : QMenu(tr("Scripts"), parent)
{
    connect(this, &QMenu::aboutToShow, this, &ScriptsMenu::fill);
    fill();
}

QString ScriptsMenu::localFolder() { return scriptsFolderBeside(WsPreferences::localApplicationSupportFolder()); }
QString ScriptsMenu::userFolder() { return scriptsFolderBeside(WsPreferences::userApplicationSupportFolder()); }

QStringList ScriptsMenu::scripts()
{
    QStringList paths;
    for (const auto& folder : {localFolder(), userFolder()}) {
        constexpr size_t most = 1000;  // they are all in one menu
        for (const auto& file : filesBelow(QFile::encodeName(folder).toStdString(), {.mostFiles = most})) {
            const auto path = QFile::decodeName(file.c_str());
            // Looks only at the part below the folder, which may itself lie in a hidden one such
            // as "~/.local".
            if (!path.sliced(folder.size()).contains("/."))  // hidden
                paths.append(path);
        }
    }
    // Stable, so of two scripts with the same name, the one for all users comes first.
    std::ranges::stable_sort(
        paths, nameCollator(), [](const QString& path) { return QFileInfo(path).completeBaseName(); });
    return paths;
}

void ScriptsMenu::fill()
{
    // Creating a folder on a disk that hangs would block the menu.
    if (doesDiskAnswer(userFolder()))
        QDir().mkpath(userFolder());
    clear();
    addAction(tr("Open Script Editor"), this, &ScriptsMenu::openKorvanScriptEditor);
    addAction(tr("Open Scripts Folder"), this, &ScriptsMenu::openKorvanScriptFolder);
    addSeparator();
    for (const auto& path : scripts())
        addMenuItem(*this, QFileInfo(path).completeBaseName(), 0, [this, path](QAction*) { launchKorvanScript(path); });
}

void ScriptsMenu::launchKorvanScript(const QString& path)
{
    if (const auto result = korvanScript::run(korvanScript::readScript(path)); !result.error.isEmpty())
        korvanScript::showError(result.error);
}

// Scripts are plain text, so this opens a text editor.
void ScriptsMenu::openKorvanScriptEditor()
{
    QProcess question;
    // Prints the name of a desktop entry, which gtk-launch takes. Without xdg-mime the output is
    // empty, and the warning appears.
    question.start("xdg-mime", {"query", "default", "text/plain"});
    question.waitForFinished(3000);
    const auto editor = QString::fromUtf8(question.readAllStandardOutput()).trimmed();
    if (!editor.isEmpty() && QProcess::startDetached("gtk-launch", {editor}))
        return;
    Alert(Alert::Warning, tr("No text editor was found."),
        tr("Choose one for text files in the settings of your desktop."))
        .runModal();
}

void ScriptsMenu::openKorvanScriptFolder()
{
    // The folder may have been deleted since the menu was filled.
    QDir().mkpath(userFolder());
    if (!QDesktopServices::openUrl(QUrl::fromLocalFile(userFolder())))
        Alert(Alert::Warning, tr("No file manager was found."), tr("The scripts are in the folder %1.").arg(userFolder()))
            .runModal();
}
