#include "platform/base/ReplaceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <optional>

#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Permissions.h"
#include "platform/base/WorkFolder.h"

namespace fs = std::filesystem;

namespace {

// The permissions of the file that is to be replaced, or nullopt if it doesn't exist yet.
std::optional<Permissions> permissionsOfOld(const Descriptor& file, std::error_code& error)
{
    struct stat old {};
    if (!file.isOpen() || ::fstat(file.get(), &old) != 0) {
        if (errno != ENOENT)
            error = lastError();
        return std::nullopt;
    }
    if (S_ISLNK(old.st_mode))  // one that behindLinks() does not follow
        return std::nullopt;
    if (S_ISDIR(old.st_mode))
        error = std::make_error_code(std::errc::is_a_directory);
    else if (!S_ISREG(old.st_mode))
        error = std::make_error_code(std::errc::operation_not_permitted);
    else if (::faccessat(AT_FDCWD, pathOf(file).c_str(), W_OK, AT_EACCESS) != 0)
        error = lastError();
    return Permissions::of(file);
}

// Where nobody else can exchange the file, renaming never leaves its place empty, on any disk, and of several programs
// that save their settings, the last one wins.
std::error_code putInPlace(WorkFolder& work, const HeldPlace& place, const Descriptor& old, const ThrowAway& throwAway)
{
    const bool isThrownAway = throwAway && old.isOpen();
    if (!isThrownAway && place.folder.limitsIfShared().empty())
        return ::rename(work.newPath(place.name).c_str(), place.path().c_str()) == 0 ? std::error_code() : lastError();
    auto error = isThrownAway ? work.remember(place.name, {}) : std::error_code();
    if (!error)
        error = work.putInPlace(place.name, old);
    if (!error && isThrownAway)
        throwAway(work.replaced(), place.name);
    return error;
}

// Flushes the new name to disk. Errors are ignored, as the file is in place already.
void flushNames(const HeldFolder& folder)
{
    const Descriptor descriptor(::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(descriptor.get());
}

// `place` is behindLinks() of the path.
bool isThrownAway(const HeldPlace& place, const fs::path& path)
{
    std::error_code error;
    return !place.folder.limitsIfShared().empty()
        || place.folder.place() / place.name != fs::absolute(path, error).lexically_normal();
}

}  // namespace

bool isThrownAway(const fs::path& path)
{
    std::error_code error;
    return isThrownAway(behindLinks(path, error), path);
}

std::error_code replaceFile(
    const fs::path& path, std::span<const uint8_t> data, NewFile kind, const ThrowAway& throwAway)
{
    return replaceFileByWriting(
        path, [data](int file) { return writeAll(file, data); }, kind, throwAway);
}

std::error_code replaceFileByWriting(const fs::path& path, const std::function<std::error_code(int descriptor)>& write,
    NewFile kind, const ThrowAway& throwAway)
{
    std::error_code error;
    auto place = behindLinks(path, error);
    const bool keepsOld = throwAway && isThrownAway(place, path);
    // A link from a stranger's archive is the user's own, and can lead to any of his files.
    if (std::error_code unknown; fs::is_symlink(path, unknown) && place.name.extension() != path.extension())
        place = {HeldFolder(path.parent_path()), path.filename()};
    const auto old = place.folder.item(place.name);  // only this one is replaced
    const auto access = error ? std::nullopt : permissionsOfOld(old, error);
    if (error)
        return error;

    constexpr mode_t onlyOwner = 0600;  // until the old file's permissions hold
    constexpr mode_t asUsual = 0666;    // less what the user's mask takes away
    const bool isClosed = kind == NewFile::OnlyForThisUser;
    WorkFolder work(place.folder.path());
    if (!work.isOpen())
        return lastError();
    const Descriptor file(::open(work.newPath(place.name).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC,
        access || isClosed ? onlyOwner : asUsual));
    if (!file.isOpen())
        return lastError();
    if ((error = write(file.get())))
        return error;
    if (access && !isClosed)
        access->giveToSuccessor(file);
    else if (const auto around = Permissions::of(place.folder.item(".")); around && !isClosed)
        around->shareItem(file);
    if (::fsync(file.get()) != 0)
        return lastError();
    if ((error = putInPlace(work, place, old, keepsOld ? throwAway : ThrowAway())))
        return error;
    flushNames(place.folder);
    return {};
}

std::error_code replaceFile(const fs::path& path, std::string_view text, NewFile kind, const ThrowAway& throwAway)
{
    return replaceFile(path, std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()), kind, throwAway);
}
