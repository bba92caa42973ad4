#include "kxfiles/Source/CFileUtil.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "kxfiles/Source/CFileUtilNames.h"
#include "kxfiles/Source/FileAttributes.h"

namespace {

constexpr size_t kCopyBlock = 65536;
constexpr int kProgressStep = 5;
constexpr mode_t kNewFileMode = 0644;
constexpr mode_t kWriteModes = S_IWUSR | S_IWGRP | S_IWOTH;

class Descriptor {
public:
    explicit Descriptor(int descriptor) : m_descriptor(descriptor) {}
    ~Descriptor() { close(); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    int get() const { return m_descriptor; }
    bool isOpen() const { return m_descriptor >= 0; }
    bool close() { return !isOpen() || ::close(std::exchange(m_descriptor, -1)) == 0; }

private:
    int m_descriptor;
};

bool writeAll(int descriptor, const char* data, size_t size)
{
    while (size > 0) {
        const auto written = write(descriptor, data, size);
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return false;
        data += written;
        size -= size_t(written);
    }
    return true;
}

// Copies what is left of one file to another; false, with `errno` set, when a read or write fails.
bool copyContents(int from, int to, int64_t size, const std::function<void(int)>& progress)
{
    std::vector<char> block(kCopyBlock);
    int64_t copied = 0;
    int reported = 0;
    for (;;) {
        const auto count = read(from, block.data(), block.size());
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return count == 0;
        if (!writeAll(to, block.data(), size_t(count)))
            return false;
        copied += count;
        const int percent = size > 0 ? int(copied * 100 / size) : 0;
        if (progress && percent >= reported + kProgressStep) {
            reported = percent;
            progress(percent);
        }
    }
}

// Copies one file to a path where nothing is.
int32_t copyFileData(const std::string& to, const std::string& from, const std::function<void(int)>& progress)
{
    Descriptor source(open(from.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat entry {};
    if (!source.isOpen() || fstat(source.get(), &entry) != 0)
        return fileStatusFromErrno(errno);
    Descriptor copy(open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kNewFileMode));
    if (!copy.isOpen())
        return fileStatusFromErrno(errno);

    // A lock on the source does not hold for its copy.
    const timespec times[] = { entry.st_atim, entry.st_mtim };
    const bool copied = copyContents(source.get(), copy.get(), entry.st_size, progress)
        && fchmod(copy.get(), (entry.st_mode & 07777) | S_IWUSR) == 0 && futimens(copy.get(), times) == 0 && copy.close();
    if (!copied) {
        const int error = errno;
        unlink(to.c_str());
        return fileStatusFromErrno(error);
    }
    copyAttributes(from, to);
    return kFileOk;
}

int32_t copyToNewFile(const CFileRef& copy, const CFileRef& source, const std::function<void(int)>& progress)
{
    if (copy.Exists())
        return kFileExists;
    const std::string to(copy), from(source);
    if (!filesystem::realPath(filesystem::parentPath(to)))
        return kFileNoFolder;
    auto status = copyFileData(to, from, progress);
    if (status == kFileOk && resourceForkSize(from) > 0) {
        unlink(sidecarPath(to).c_str());  // what an earlier file of that name left behind
        status = copyFileData(sidecarPath(to), sidecarPath(from), nullptr);
        if (status != kFileOk)
            unlink(to.c_str());
    }
    CFileRef overview, copyOfOverview;
    if (status == kFileOk && CFileUtilGetOverviewFile(source, &overview) && overview.Exists()
        && CFileUtilGetOverviewFile(copy, &copyOfOverview))
        copyFileData(std::string(copyOfOverview), std::string(overview), nullptr);
    return status;
}

bool isFolderAt(const std::string& path)
{
    struct stat entry {};
    return lstat(path.c_str(), &entry) == 0 && S_ISDIR(entry.st_mode);
}

// The folders directly inside the folder.
std::vector<std::string> foldersIn(const std::string& path)
{
    std::vector<std::string> folders;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), closedir);
    for (const dirent* entry = nullptr; folder && (entry = readdir(folder.get()));) {
        const std::string name = entry->d_name;
        const auto inner = filesystem::join(path, name);
        if (name != "." && name != ".." && isFolderAt(inner))
            folders.push_back(inner);
    }
    return folders;
}

}  // namespace

bool CFileUtilExists(const CFileRef& file)
{
    return file.Exists();
}

bool CFileUtilCompareCFileRef(const CFileRef& a, const CFileRef& b)
{
    return a == b;
}

int64_t CFileUtilFileSize(const CFileRef& file, bool withResourceFork)
{
    struct stat entry {};
    const auto* path = file.GetPath();
    if (!path || stat(path, &entry) != 0)
        return 0;
    return entry.st_size + (withResourceFork ? resourceForkSize(path) : 0);
}

int32_t CFileUtilCreate(const CFileRef& file, uint32_t creator, uint32_t type, uint16_t permissions)
{
    const auto* path = file.GetPath();
    if (!path)
        return kFileBadParameter;
    Descriptor created(open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode_t(permissions)));
    if (!created.isOpen())
        return fileStatusFromErrno(errno);
    if (creator != 0 || type != 0)
        writeFinderInfo(path, { type, creator, 0 });
    return kFileOk;
}

int32_t CFileUtilDelete(const CFileRef& file, const std::function<int16_t(const CFileRef&)>& isInUse,
    const std::function<void(const CFileRef&)>& wasDeleted)
{
    const auto* path = file.GetPath();
    if (!path)
        return kFileBadParameter;
    if (!file.Exists())
        return kFileOk;
    if (const int32_t refusal = isInUse ? isInUse(file) : 0)
        return refusal;
    if ((file.IsFolder() ? rmdir(path) : unlink(path)) != 0)
        return fileStatusFromErrno(errno);
    if (wasDeleted)
        wasDeleted(file);
    return kFileOk;
}

int32_t CFileUtilDeleteDirIfEmpty(const CFileRef& folder, bool withEmptyFolders)
{
    if (!folder.IsFolder())
        return kFileOk;
    const std::string path(folder);
    if (withEmptyFolders) {
        for (const auto& inner : foldersIn(path))
            rmdir(inner.c_str());
    }
    if (rmdir(path.c_str()) == 0)
        return kFileOk;
    return errno == ENOTEMPTY || errno == EEXIST ? int32_t(kFileFolderNotEmpty) : fileStatusFromErrno(errno);
}

int32_t CFileUtilCopyFile(
    CFileRef* destination, const CFileRef& source, const std::function<void(int percent)>& progress)
{
    if (!destination || !source.GetPath())
        return kFileBadParameter;
    CFileRef copy = *destination;
    if (copy.IsFolder())
        copy.AddToPath(source);
    if (!copy.GetPath())
        return kFileBadParameter;
    if (copy != source) {
        const auto status = copyToNewFile(copy, source, progress);
        if (status != kFileOk)
            return status;
    }
    *destination = std::move(copy);
    return kFileOk;
}

int32_t CFileUtilLock(const CFileRef& file)
{
    struct stat entry {};
    const auto* path = file.GetPath();
    if (!path)
        return kFileBadParameter;
    if (stat(path, &entry) != 0 || chmod(path, entry.st_mode & 07777 & ~kWriteModes) != 0)
        return fileStatusFromErrno(errno);
    return kFileOk;
}

bool CFileUtilUnLock(const CFileRef& file)
{
    struct stat entry {};
    const auto* path = file.GetPath();
    const bool isLocked = path && stat(path, &entry) == 0 && !(entry.st_mode & kWriteModes);
    return isLocked && chmod(path, (entry.st_mode & 07777) | S_IWUSR) == 0;
}
