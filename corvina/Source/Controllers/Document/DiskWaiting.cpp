/*
 * Runs whatever touches a doubtful disk as a DiskWork, and lets the user give up waiting for it.
 * waitForDiskOf() and findFiles() first wait for diskTimeout without a word and show an alert only
 * if the work has not ended by then. The other waits show it at once. They differ in what they say
 * about cancelling, and all end in waitFor().
 */
#include "corvina/Source/Controllers/Document/DiskWaiting.h"

#include <QCoreApplication>
#include <filesystem>

#include "platform/base/WorkFolder.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace fs = std::filesystem;

DiskWork waitingForDiskOf(const QString& path, DiskUse use)
{
    // Takes its own copy of the path, as the work can outlast the caller when the user cancels.
    return DiskWork([use, path = fs::path(path.toStdString())] {
        std::error_code error;
        // The weak form also accepts an item that does not exist yet, such as a concert that is
        // saved for the first time.
        const auto place = fs::weakly_canonical(path, error);
        if (error)
            return;
        // For writing, the folder around the item is tried; for reading, the item itself is opened
        // as a folder. An error is dropped, as it is an answer too.
        if (use == DiskUse::Writes)
            const WorkFolder probe(place.parent_path());
        else
            fs::directory_iterator(place, error);
    });
}

namespace {

QString tr(const char* text) { return QCoreApplication::translate("DiskWaiting", text); }

bool waitFor(const DiskWork& work, const QString& path, const QString& explanation, QWidget* window)
{
    Alert alert(Alert::Informational, tr("Waiting for the disk of \"%1\".").arg(fileNameInText(path)), explanation);
    alert.setButtons(tr("Cancel"));
    // Declared after the alert and so destroyed before it: the callback, which refers to the
    // alert, is tied to this object.
    QObject context;
    work.then(&context, [&] { alert.close(); });
    alert.runModalAbove(window);
    // Asks the work, not the alert, so work that ends just as the user cancels still counts as
    // ended.
    return work.hasEnded();
}

}  // namespace

QString stateOfDisk(const QString& path)
{
    return doesDiskAnswer(path) ? tr("The disk is still busy.") : tr("The disk does not answer.");
}

bool waitForDiskOf(const QString& path, QWidget* window, DiskUse use)
{
    const auto work = waitingForDiskOf(path, use);
    return work.hasEnded(diskTimeout) || waitForAnswer(work, path, window);
}

bool waitForAnswer(const DiskWork& work, const QString& path, QWidget* window)
{
    return waitFor(work, path, stateOfDisk(path) + ' ' + tr("Nothing has been changed there yet."), window);
}

bool waitForRemoval(const DiskWork& work, const QString& path, QWidget* window)
{
    return waitFor(
        work, path, stateOfDisk(path) + ' ' + tr("If you cancel, the files that are left stay there."), window);
}

bool waitForEndOf(const DiskWork& work, const QString& path, QWidget* window)
{
    const auto state = doesDiskAnswer(path) ? tr("It is still writing.") : tr("It has stopped answering.");
    const auto advice = tr("If you do not want to wait, save elsewhere. A copy may still appear there later.");
    return waitFor(work, path, state + ' ' + advice, window);
}

QStringList findFiles(std::function<QStringList()> find, const QString& path, QWidget* window)
{
    // Shared with the work, which may still fill the list after the user has cancelled and this
    // function has returned. The list is read only if the work has ended.
    const auto files = std::make_shared<QStringList>();
    const DiskWork work([files, find = std::move(find)] { *files = find(); });
    return work.hasEnded(diskTimeout) || waitForAnswer(work, path, window) ? *files : QStringList();
}
