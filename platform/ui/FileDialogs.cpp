#include "platform/ui/FileDialogs.h"

#include <QApplication>
#include <QDir>
#include <QMimeDatabase>
#include <QSettings>
#include <QUrl>
#include <chrono>
#include <filesystem>

#include "platform/base/MountTable.h"
#include "platform/model/files/DiskWork.h"

namespace fs = std::filesystem;

namespace {

// Qt has each new dialog first look into the folder of the last one, of any program, and waits for it. So the home
// folder is left there, and this is where the next dialog begins that has no folder of its own.
QString& lastFolder()
{
    static QString folder;
    return folder;
}

void forgetFolderThatHangs()
{
    QSettings settings(QSettings::UserScope, "QtProject");
    const auto key = QStringLiteral("FileDialog/lastVisited");
    const auto folder = settings.value(key).toUrl().toLocalFile();
    if (!folder.isEmpty() && !doesDiskAnswer(folder))
        settings.setValue(key, QUrl::fromLocalFile(QDir::homePath()).toString());
}

// Qt's own dialogs would only show a USB stick in the folder where the system mounts it.
void listDisks(QFileDialog& dialog)
{
    const auto places = dialog.sidebarUrls();
    QList<QUrl> disks;
    for (const auto& root : rootsOfDisks()) {
        const auto disk = QUrl::fromLocalFile(QString::fromStdString(root));
        if (!places.contains(disk) && serverOn(root).empty())  // a server could hang
            disks.append(disk);
    }
    dialog.setSidebarUrls(places + disks);
    // Qt keeps the list, to which the user may have added folders, for the next dialog of any program.
    QObject::connect(&dialog, &QDialog::finished, &dialog, [&dialog, disks] {
        auto kept = dialog.sidebarUrls();
        kept.removeIf([&](const QUrl& url) { return disks.contains(url); });
        dialog.setSidebarUrls(kept);
    });
}

QMimeType typeByName(const QFileInfo& file)
{
    return QMimeDatabase().mimeTypeForFile(file.fileName(), QMimeDatabase::MatchExtension);
}

}  // namespace

namespace fileDialogs {

QIcon IconsByName::icon(const QFileInfo& file) const
{
    if (file.isDir())
        return QFileIconProvider::icon(Folder);
    const auto type = typeByName(file);
    return QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName(), QFileIconProvider::icon(File)));
}

QString IconsByName::type(const QFileInfo& file) const
{
    return file.isDir() ? QFileIconProvider::type(file) : typeByName(file).comment();
}

void prepare(QFileDialog& dialog)
{
    static auto& icons = *new IconsByName;  // never destroyed: a dialog whose disk hangs outlives the program's end
    if (!dynamic_cast<const IconsByName*>(dialog.iconProvider()))
        dialog.setIconProvider(&icons);
    listDisks(dialog);
}

void Deleter::operator()(QFileDialog* dialog) const
{
    constexpr std::chrono::milliseconds usual(200);
    dialog->hide();
    lastFolder() = dialog->directory().path();
    const auto folders = dialog->history() + QStringList(lastFolder());
    dialog->setDirectory(QDir::homePath());
    // The dialog's thread looks at all items of a folder, one of which can be the disk that does not answer.
    const DiskWork answers([folders] {
        std::error_code ignored;
        for (const auto& folder : folders)
            for (fs::directory_iterator item(folder.toStdString(), ignored); item != end(item); item.increment(ignored))
                (void)item->status(ignored);
    });
    if (answers.hasEnded(usual)) {
        delete dialog;
        return;
    }
    dialog->setParent(nullptr);  // else it would be destroyed with its window
    answers.then(qApp, [dialog] { delete dialog; });
}

QString startOf(const QString& folder)
{
    forgetFolderThatHangs();
    const auto& start = folder.isEmpty() ? lastFolder() : folder;
    return doesDiskAnswer(start) ? start : QDir::homePath();
}

void open(QFileDialog* dialog)
{
    prepare(*dialog);
    QObject::connect(
        dialog, &QDialog::finished, dialog, [dialog] { Deleter()(dialog); }, Qt::QueuedConnection);
    dialog->open();
}

QString askForFile(QWidget* parent, const QString& title, const QString& folder, const QString& filter)
{
    const auto dialog = make<QFileDialog>(parent, title, startOf(folder), filter);
    dialog->setFileMode(QFileDialog::ExistingFile);
    return dialog->exec() == QDialog::Accepted ? dialog->selectedFiles().value(0) : QString();
}

}  // namespace fileDialogs
