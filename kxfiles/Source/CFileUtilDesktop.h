// Desktop functions: trash, comments, file manager, and program resources. They return a FileStatus and may block.
// Thread-safe, but not real-time safe.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/ReplaceFile.h"

// Moves the item to the trash, from which the user can restore it; returns kFileNoFolder on failure. First calls
// `isInUse`: a result other than 0 prevents the move and is returned.
int32_t CFileUtilMoveToTrash(const CFileRef& item, const std::function<int16_t(const CFileRef&)>& isInUse = nullptr);

// The same for an item in a folder to which others can write. `item` is the path that the user knows. Returns the
// reason for a failure.
int32_t CFileUtilMoveToTrash(const HeldFolder& folder, const std::filesystem::path& item);

// The same for the very item that is open. What somebody else has put in its place stays. It is looked at where nobody
// else can exchange it.
bool CFileUtilMoveToTrash(const std::filesystem::path& path, const Descriptor& item);

// Moves what a save replaces at `path` to the trash: for FileWrapper::write().
ThrowAway toTrash(const std::filesystem::path& path);
// Calls replaceFile() for a file whose name the user has chosen: what had that name goes to the trash.
[[nodiscard]] std::error_code replaceChosenFile(
    const std::filesystem::path& path, std::span<const uint8_t> data, NewFile kind = NewFile::LikeOld);
[[nodiscard]] std::error_code replaceChosenFile(
    const std::filesystem::path& path, std::string_view text, NewFile kind = NewFile::LikeOld);

// ---- Offered: Corvina does not call these ----

// The trash folder of a volume; created if necessary. Fails if somebody else has created it.
int32_t CFileUtilGetTrashRef(int16_t volume, CFileRef* trash);

// Deletes a folder recursively (returns 0 or -1), or moves it to the trash.
int32_t CFileUtilEmptyAndDeleteDir(const CFileRef& folder, bool immediately);

// The comment that file managers show. kFileNotFound for a missing item, and where no comment can be stored.
int32_t CFileUtilCopyComment(const CFileRef& item, std::optional<std::string>* comment);
int32_t CFileUtilSetComment(const CFileRef& item, std::string_view comment);

// Shows and selects the item in the file manager, and waits for its reply; returns -1 after five seconds without one.
int32_t CFileUtilShowInFinder(const CFileRef& item);
// Like CFileUtilShowInFinder(), but `item` may be null.
inline int32_t ShowInFinder(const CFileRef* item)
{
    return item ? CFileUtilShowInFinder(*item) : int32_t(kFileBadParameter);
}

// True if the item is in the application data folder for all users.
bool CFileUtilIsInLocalLibraryFolder(const CFileRef& item);

// The contents of the file "name.type" among the program's resources.
std::optional<std::vector<uint8_t>> CFileUtilLoadResData(const std::string& name, const std::string& type);
