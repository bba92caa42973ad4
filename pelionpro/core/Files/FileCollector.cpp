#include "pelionpro/core/Files/FileCollector.h"

#include <unistd.h>

#include <algorithm>
#include <ranges>

#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/CopyFile.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/MovedFiles.h"

namespace fs = std::filesystem;

namespace pelion {

namespace {

CFileRef reference(const fs::path& path) { return CFileRef(path.c_str()); }

// The current state of the file; the path is empty if it does not exist.
FileCopy stateOf(const fs::path& file, const fs::path& copy)
{
    std::error_code error;
    const auto size = fs::file_size(file, error);
    const auto time = error ? fs::file_time_type() : fs::last_write_time(file, error);
    return error ? FileCopy() : FileCopy {copy.string(), size, time.time_since_epoch().count()};
}

fs::path numbered(const fs::path& name, int number)
{
    return number == 1 ? name : fs::path(name.stem().string() + ' ' + std::to_string(number) + name.extension().string());
}

bool isThere(const fs::path& path)
{
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

bool haveSameContents(const fs::path& a, const fs::path& b)
{
    std::error_code error;
    return fs::is_regular_file(fs::symlink_status(b, error)) && fs::file_size(a, error) == fs::file_size(b, error)
        && !error && CFileUtilEquals(reference(a), reference(b));
}

// Whether neither the original nor the copy in that folder has changed since.
bool isCurrent(const FileCopy& copy, const fs::path& source, const fs::path& folder)
{
    const fs::path path = copy.path;
    std::error_code error;
    return path.parent_path() == folder && copy == stateOf(source, path) && fs::is_regular_file(path, error);
}

void removeWithResources(const fs::path& file)
{
    ::unlink(file.c_str());
    ::unlink(sidecarPath(file).c_str());
}

// The path of a copy until it is complete. Incomplete copies that a crash has left are overwritten.
fs::path unfinishedIn(const fs::path& folder)
{
    const auto path = folder / ".copying";
    removeWithResources(path);
    return path;
}

// Earlier versions copied files without their resources.
int32_t addMissingResources(const fs::path& copy, const fs::path& source)
{
    return isThere(sidecarPath(copy)) ? int32_t(kFileOk) : copyResources(copy, source);
}

}  // namespace

FileCollector::FileCollector(ProjectFolder folder, Kinds kinds, FileCopies known)
    : copies(std::move(known)), m_folder(std::move(folder)), m_kinds(kinds)
{
}

std::string FileCollector::currentFile() const
{
    const std::scoped_lock lock(m_mutex);
    return m_currentFile;
}

void FileCollector::begin(const fs::path& file)
{
    const std::scoped_lock lock(m_mutex);
    m_currentFile = file.filename().string();
}

int32_t FileCollector::run(const UsedFiles& files)
{
    const auto count = double(files.instruments.size() + files.sounds.size());
    double done = 0;
    const auto takeAll = [&](const std::set<std::string>& paths, int32_t (FileCollector::*take)(const std::string&)) {
        for (const auto& path : paths) {
            m_shareOfCopy = 1 / count;
            if (const int32_t status = (this->*take)(path); status != kFileOk)
                return status;
            m_share = ++done / count;
        }
        return int32_t(kFileOk);
    };
    const int32_t status = takeAll(files.instruments, &FileCollector::takeInstrument);
    return status == kFileOk ? takeAll(files.sounds, &FileCollector::takeSound) : status;
}

void FileCollector::takeBack()
{
    for (const auto& path : m_made | std::views::reverse) {
        CFileUtilDelete(reference(path));  // folders are only removed if they are empty
    }
    m_made.clear();
}

// ---- Kinds of files ------------------------------------------------------------------------------------------------

// Returns the actual file, after resolving symbolic links.
std::optional<fs::path> FileCollector::find(const std::string& path)
{
    std::error_code error;
    const auto file = fs::canonical(presentPath(path), error);
    if (!error && fs::is_regular_file(file, error))
        return file;
    const auto known = copies.find(path);
    if (known == copies.end() || !fs::exists(known->second.path, error))
        missing.push_back(path);
    return std::nullopt;
}

// Caches the result for each folder, as most samples are in a few folders.
bool FileCollector::isInside(const fs::path& file)
{
    const auto folder = file.parent_path();
    const auto known = m_foldersInside.find(folder);
    const bool isFolderInside =
        known == m_foldersInside.end() ? m_foldersInside[folder] = m_folder.contains(folder) : known->second;
    return isFolderInside && !file.filename().native().starts_with('.');
}

int32_t FileCollector::takeSound(const std::string& path)
{
    const auto source = m_kinds.sounds ? find(path) : std::nullopt;
    if (!source || isInside(*source))
        return kFileOk;
    int32_t status = kFileOk;
    const auto copied = copy(*source, m_folder.sounds(), status);
    if (status == kFileOk)
        copies[path] = stateOf(*source, copied);
    return status;
}

int32_t FileCollector::takeInstrument(const std::string& path)
{
    const auto source = m_kinds.instruments || m_kinds.samples ? find(path) : std::nullopt;
    const bool isCopy = source && isInside(*source);
    if (!source || (isCopy && !m_kinds.samples))
        return kFileOk;
    begin(*source);

    int32_t status = kFileOk;
    CSamplerInst instrument(false);
    bool isChanged = false;
    const bool isRead = instrument.Load(reference(*source)) == kFileOk;
    m_hasTakenSample = m_hasNewCopy = false;
    m_shareOfCopy /= 1 + double(instrument.all<CSamplerFile>().size());
    for (CSamplerFile& sample : instrument.all<CSamplerFile>()) {
        isChanged = takeSample(*source, sample, status) || isChanged;
        if (status != kFileOk)
            return status;
    }
    if (isCopy && !m_hasTakenSample)
        return kFileOk;

    const auto known = copies.find(path);
    if (known != copies.end() && !m_hasNewCopy && isCurrent(known->second, *source, m_folder.instruments()))
        return kFileOk;
    if (!isRead || !isChanged || !instrument.isWhole() || instrument.hasEmbeddedSamples()) {
        // Instruments that cannot be saved without loss are copied unchanged. They find their samples by the names of
        // the folders.
        const auto copied = copy(*source, m_folder.instruments(), status);
        if (status == kFileOk)
            copies[path] = stateOf(*source, copied);
        return status;
    }
    if (!makeFolder(m_folder.instruments(), status))
        return status;
    const auto written = unfinishedIn(m_folder.instruments());
    const auto file = reference(written);
    status = instrument.Save(&file);
    const auto preferred = known != copies.end() && fs::path(known->second.path).parent_path() == m_folder.instruments()
        ? fs::path(known->second.path).filename()
        : source->filename();
    const auto copied = status == kFileOk ? publish(written, m_folder.instruments(), preferred, status) : fs::path();
    if (status == kFileOk)
        copies[path] = stateOf(*source, copied);
    else
        removeWithResources(written), failedFile = source->filename().string();
    return status;
}

bool FileCollector::takeSample(const fs::path& instrument, CSamplerFile& sample, int32_t& status)
{
    CFileRef stored;
    if (sample.embeddedAt != 0 || !sample.GetFileRef(stored))
        return false;
    std::optional<CFileRef> file = stored;
    if (!stored.IsFile()) {
        const auto moved = reference(presentPath(std::string(stored)));
        file = moved.IsFile() ? std::optional(moved) : findSampleNear(reference(instrument), sample);
    }
    if (!file) {
        missing.push_back(sample.fileName());
        return false;
    }
    const fs::path source(std::string {*file});
    if (!m_kinds.samples || isInside(source)) {
        if (*file == stored)
            return false;
        sample.SetFileRef(*file);
        return true;
    }
    m_hasTakenSample = true;
    const auto copied = copy(source, m_folder.samples() / source.parent_path().filename(), status);
    if (status == kFileOk)
        sample.SetFileRef(reference(copied));
    return true;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

bool FileCollector::makeFolder(const fs::path& folder, int32_t& status)
{
    std::error_code error;
    if (fs::is_directory(folder, error))
        return true;
    if (folder.has_parent_path() && folder.parent_path() != folder && !makeFolder(folder.parent_path(), status))
        return false;
    if (fs::create_directory(folder, error))
        m_made.push_back(folder);
    else
        status = error ? fileStatusFromErrno(error.value()) : int32_t(kFileNotAFolder);
    return status == kFileOk;
}

// Returns the path of the copy. Does not read a file again if neither the original nor the copy has changed.
fs::path FileCollector::copy(const fs::path& source, const fs::path& folder, int32_t& status)
{
    const auto known = copies.find(source.string());
    const bool isKnown = known != copies.end() && isCurrent(known->second, source, folder);
    if (isKnown && (status = addMissingResources(known->second.path, source)) == kFileOk)
        return known->second.path;
    failedFile = source.filename().string();
    if (status != kFileOk)
        return {};
    m_hasNewCopy = true;
    begin(source);
    if (!makeFolder(folder, status))
        return {};
    const auto state = stateOf(source, {});
    fs::path copied;
    for (int number = 1; copied.empty(); ++number) {
        const auto path = folder / numbered(source.filename(), number);
        if (!isThere(path))
            break;
        if (haveSameContents(source, path))
            copied = path;
    }
    if (!copied.empty()) {
        status = addMissingResources(copied, source);
    } else {
        const auto written = unfinishedIn(folder);
        const auto showPart = [this, done = share()](int percent) { m_share = done + m_shareOfCopy * percent / 100; };
        status = copyFileWithResources(written, source, showPart);
        if (status == kFileOk)
            copied = publish(written, folder, source.filename(), status);
    }
    if (status != kFileOk)
        return {};
    failedFile.clear();
    copies[source.string()] = {copied.string(), state.size, state.time};
    return copied;
}

// Gives a completely written copy its final name, unless an identical file exists.
fs::path FileCollector::publish(const fs::path& written, const fs::path& folder, const fs::path& name, int32_t& status)
{
    for (int number = 1;; ++number) {
        const auto path = folder / numbered(name, number);
        if (isThere(path)) {
            if (!haveSameContents(written, path))
                continue;
            removeWithResources(written);
            return path;
        }
        status = moveItem(written, path);
        if (status == kFileExists)
            continue;
        if (status != kFileOk) {
            removeWithResources(written);
            return {};
        }
        m_made.push_back(path);
        return path;
    }
}

}  // namespace pelion
