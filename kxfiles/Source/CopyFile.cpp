#include "kxfiles/Source/CopyFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Descriptor.h"

namespace {

constexpr size_t kBlock = 1 << 17;
constexpr size_t kBlockWithinSystem = 1 << 22;
constexpr int kProgressStep = 5;
constexpr mode_t kNewFileMode = 0644;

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

// Copies the next piece of a file: how many bytes that were, 0 at its end, or -1 with `errno` set. The system copies by
// itself where it can.
class Copying {
public:
    Copying(int from, int to) : m_from(from), m_to(to) {}

    ssize_t next()
    {
        if (m_block.empty()) {
            const auto count = copy_file_range(m_from, nullptr, m_to, nullptr, kBlockWithinSystem, 0);
            // Some special files say that they are empty.
            if (count > 0 || (count == 0 && m_hasCopied) || (count < 0 && (errno == ENOSPC || errno == EIO)))
                return m_hasCopied = count > 0, count;
            m_block.resize(kBlock);
        }
        const auto count = read(m_from, m_block.data(), m_block.size());
        return count > 0 && !writeAll(m_to, m_block.data(), size_t(count)) ? -1 : count;
    }

private:
    const int m_from;
    const int m_to;
    bool m_hasCopied = false;
    std::vector<char> m_block;  // empty while the system copies
};

// False, with `errno` set, when a read or write fails.
bool copyContents(int from, int to, int64_t size, const std::function<void(int)>& progress)
{
    Copying copying(from, to);
    int64_t copied = 0;
    int reported = 0;
    for (;;) {
        const auto count = copying.next();
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return count == 0;
        copied += count;
        const int percent = size > 0 ? int(copied * 100 / size) : 0;
        if (progress && percent >= reported + kProgressStep) {
            reported = percent;
            progress(percent);
        }
    }
}

}  // namespace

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
