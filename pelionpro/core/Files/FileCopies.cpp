/*
 * Recognises files by size and modification time, and reads contents only where these leave a
 * doubt. The search for changed originals works on a constant list of its own and collects its
 * results under a mutex, from where markIn() merges them into the caller's list.
 */
#include "pelionpro/core/Files/FileCopies.h"

#include <algorithm>
#include <set>

#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/CFileUtil.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"

namespace fs = std::filesystem;

namespace pelion {

FileCopy stateOf(const fs::path& file, const fs::path& copy)
{
    std::error_code error;
    const auto size = fs::file_size(file, error);
    // Only asked for if the size was found, as a second call that succeeds would clear the error
    // of the first.
    const auto time = error ? fs::file_time_type() : fs::last_write_time(file, error);
    return error ? FileCopy()
                 : FileCopy {.path = copy, .size = size, .time = time.time_since_epoch().count(), .isUsed = true};
}

void setCopy(FileCopy& copy, const fs::path& path)
{
    const auto now = stateOf(path, path);
    copy.path = path;
    copy.copySize = now.size;
    copy.copyTime = now.time;
}

bool isCopyThere(const FileCopy& copy)
{
    const auto now = stateOf(copy.path, copy.path);
    // If copyTime is 100, a file of time 101 counts whatever its size, one of 100 only with the
    // recorded size, and one of 99 never.
    const bool isSame = now.size == copy.copySize && now.time == copy.copyTime;
    return !now.path.empty() && (isSame || now.time > copy.copyTime);
}

bool isSameState(const FileCopy& a, const FileCopy& b) { return a.size == b.size && a.time == b.time; }

bool haveSameContents(const fs::path& a, const fs::path& b)
{
    std::error_code error;
    // If both sizes fail, they are equal, so the error counts too; if one fails, the sizes differ.
    // A link as `b` is not followed and never matches.
    return fs::is_regular_file(fs::symlink_status(b, error)) && fs::file_size(a, error) == fs::file_size(b, error)
        && !error && CFileUtilEquals(CFileRef(a.c_str()), CFileRef(b.c_str()));
}

bool hasContentsOf(const fs::path& original, const FileCopy& copy)
{
    if (copy.checksum == 0)
        return haveSameContents(original, copy.path);
    std::error_code error;
    return fs::file_size(original, error) == copy.size && !error && checksumOfFile(original) == copy.checksum;
}

uint32_t checksumOfFile(const fs::path& file)
{
    CFileIO opened(CFileRef(file.c_str()), CFileIO::kReadOnly);
    return opened.isOpen() ? opened.CRC() : 0;
}

void ChangedOriginals::find()
{
    std::set<fs::path> folders;
    for (const auto& [original, copy] : m_copies)
        folders.insert(fs::path(original).parent_path());
    const auto hanging = filesThatHang({folders.begin(), folders.end()});

    FileCopies suspects;
    for (const auto& [original, copy] : m_copies) {
        if (!copy.isUsed || copy.isOutdated
            || std::ranges::find(hanging, fs::path(original).parent_path()) != hanging.end())
            continue;
        const auto now = stateOf(presentPath(original), copy.path);
        if (now.path.empty() || isSameState(now, copy))
            continue;
        suspects[original] = now;
        // Held only for the entry, not while files are examined, so markIn() does not wait for a
        // disk.
        const std::scoped_lock lock(m_mutex);
        m_found[original] = copy;
        m_found[original].isOutdated = true;
    }
    for (const auto& [original, now] : suspects) {
        const auto& copy = m_copies.at(original);
        // Another size settles it without reading. If the contents are the same, size 500 and time
        // 10 become 500 and 20, no longer outdated.
        if (now.size != copy.size || !hasContentsOf(presentPath(original), copy))
            continue;
        const std::scoped_lock lock(m_mutex);
        m_found[original] = copy;
        m_found[original].time = now.time;
    }
}

bool ChangedOriginals::markIn(FileCopies& copies) const
{
    const std::scoped_lock lock(m_mutex);
    bool hasChanged = false;
    for (const auto& [original, now] : m_found) {
        const auto copy = copies.find(original);
        if (copy == copies.end() || copy->second != m_copies.at(original))
            continue;
        copy->second = now;
        // Entries that only got a new time are updated too, but do not count as changed.
        hasChanged = hasChanged || now.isOutdated;
    }
    return hasChanged;
}

}  // namespace pelion
