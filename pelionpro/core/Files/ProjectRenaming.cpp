// Renames a project, and follows one that the user has moved.
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/MovedFiles.h"

namespace fs = std::filesystem;

using namespace pelion;

namespace {

bool isFileName(const std::string& name)
{
    constexpr size_t longest = 240;
    const bool isBlank = name.find_first_not_of(" \t\n") == std::string::npos;
    const bool isHidden = name.starts_with('.');  // the Open panel would not show it
    return !isBlank && !isHidden && name.size() <= longest && name.find('/') == std::string::npos
        && name.find('\0') == std::string::npos;
}

// Updates paths in all open projects. Only considers this move, as a different file may have been at the old path
// before.
void takeOverMove(const fs::path& from, const fs::path& to)
{
    if (from == to)
        return;
    rememberMovedFile(from, to);
    const auto follow = [&](std::string& path) {
        if (path == from)
            path = to;
        else if (isWithin(path, from))
            path = to / fs::path(path).lexically_relative(from);
    };
    for (PnProject* project : PnRuntime::shared().projects) {
        follow(project->path);
        for (auto& [original, copy] : project->copies)
            follow(copy.path);
    }
}

int32_t giveName(const HeldFolder& folder, const fs::path& name, const fs::path& newName)
{
    return name == newName ? int32_t(kFileOk) : moveItem(folder.path() / name, folder.path() / newName);
}

}  // namespace

void PnDocumentDidMove(PNDOCUMENT document, const std::string& path)
{
    if (!document)
        return;
    const auto folder = fs::path(document->path).parent_path(), newFolder = fs::path(path).parent_path();
    takeOverMove(document->path, path);
    std::error_code error;
    if (!fs::exists(folder, error))
        return takeOverMove(folder, newFolder);
    if (folder == newFolder)
        return;
    // A new folder can have the old name. What is missing there has moved.
    rememberMovedFile(folder, newFolder);
    for (auto& [original, copy] : document->copies)
        copy.path = presentPath(copy.path);
}

int32_t PnDocumentRenameProject(PNDOCUMENT document, const std::string& name, int32_t mode)
{
    if (!document || document->path.empty() || mode < kPnRenameBoth || mode > kPnRenameFolder)
        return 0;
    if (!isFileName(name))
        return kFileBadName;
    const fs::path concert = document->path;
    const auto folder = concert.parent_path();
    const bool renamesFolder = mode != kPnRenameConcert;
    if (renamesFolder && (!PnDocumentGetFlag(document, kPnIsProject) || isHomeOrAboveIt(folder)))
        return kFileAccessDenied;

    // Somebody else may have put a link in the folder's place, which leads to another concert of that name.
    const HeldFolder held(folder), around(folder.parent_path());
    if (!held.isOpen() || !around.isOpen())
        return errno == EPERM ? int32_t(kFileAccessDenied) : fileStatusFromErrno(errno);
    const auto newFolder = renamesFolder ? folder.parent_path() / name : folder;
    const auto newName = mode == kPnRenameFolder ? concert.filename() : fs::path(name + concert.extension().string());
    if (const int32_t status = giveName(held, concert.filename(), newName); status != kFileOk)
        return status;
    if (const int32_t status = giveName(around, folder.filename(), newFolder.filename()); status != kFileOk) {
        giveName(held, newName, concert.filename());
        return status;
    }
    takeOverMove(concert, folder / newName);
    takeOverMove(folder, newFolder);
    return 1;
}
