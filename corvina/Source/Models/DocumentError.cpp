#include "corvina/Source/Models/DocumentError.h"

#include <QCoreApplication>
#include <cerrno>

#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/values/InOneLine.h"

QString textForFileStatus(int status)
{
    const auto tr = [](const char* text) { return QCoreApplication::translate("DocumentError", text); };
    switch (status) {
    case kFileDiskFull:
    case kFileQuotaExceeded: return tr("There is not enough room on the disk.");
    case kFileBadName: return tr("A name must not be empty or too long, begin with \".\" or contain \"/\".");
    case kFileExists: return tr("There is already something of that name.");
    case kFileNotFound: return tr("It is not where it was.");
    case kFileBusy:
        return tr("Somebody is saving there just now. Try again when that has ended. "
                  "If another computer has crashed while saving, that takes a day.");
    case kFilePermission:
    case kFileWritePermission:
    case kFileAccessDenied: return tr("You do not have permission to change that folder.");
    default: return tr("The disk reports the error %1.").arg(status);
    }
}

namespace {

// Whether it is the place that cannot be written to, like a stick with a lock, or somebody else's file in a folder such
// as /tmp, where only he may replace it.
bool isOfPlace(std::error_code problem)
{
    return problem == std::errc::read_only_file_system || problem == std::errc::permission_denied
        || problem == std::errc::operation_not_permitted || problem == std::errc::no_space_on_device
        || problem.value() == EDQUOT;
}

}  // namespace

QString textForFailedWrite(std::error_code problem, const QString& failed)
{
    const auto tr = [](const char* text) { return QCoreApplication::translate("DocumentError", text); };
    if (problem == std::errc::operation_canceled)
        return tr("Something else has been saved there meanwhile.");
    if (problem == std::errc::file_exists)
        return tr("There is another folder of that name. Choose another name.");
    // USB sticks refuse some names in this way.
    if (problem == std::errc::invalid_argument && failed.isEmpty())
        return tr("The disk does not accept this name. Choose one without signs such as \":\" or \"?\".");
    const auto reason = problem == std::errc::illegal_byte_sequence
        ? tr("The disk does not accept this name. Rename the file, or save the concert elsewhere.")
        : problem == std::errc::permission_denied && !failed.isEmpty()
        ? tr("Its owner has closed it. Ask them to open it or to move it away, or save the concert under another name.")
        : QString::fromStdString(problem.message());
    if (!failed.isEmpty())
        return tr("\"%1\" could not be copied: %2").arg(inOneLine(failed), reason);
    return isOfPlace(problem) ? reason + ". " + tr("Save it elsewhere.") : reason;
}

std::optional<QString> writePackage(const QString& path, const std::function<std::shared_ptr<FileWrapper>()>& make)
{
    try {
        FileWrapper::Untaken untaken;
        const auto package = make();
        package->setThrowAway(toTrash(path.toStdString()));
        if (const auto problem = package->write(path, &untaken))
            return textForFailedWrite(problem, untaken.failed);
    } catch (const ArchiveError& problem) {
        return problem.text();
    }
    return std::nullopt;
}
