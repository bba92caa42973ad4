#include "pelionpro/core/Files/FileCollector.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <ranges>

#include "frameworks/KxCore/core/Checksum.h"
#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/CopyFile.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/CopyFile.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/ReadFile.h"

namespace fs = std::filesystem;

namespace pelion {

namespace {

CFileRef reference(const fs::path& path) { return CFileRef(path.c_str()); }

fs::path numbered(const fs::path& name, int number)
{
    return number == 1 ? name : fs::path(name.stem().string() + ' ' + std::to_string(number) + name.extension().string());
}

// Looks for a file with the same contents among others of its name.
class Twins {
public:
    explicit Twins(fs::path file) : m_file(std::move(file)) {}
    bool isOne(const fs::path& other)
    {
        std::error_code error;
        return fs::file_size(m_file, error) == fs::file_size(other, error) && m_numRead++ < mostRead
            && haveSameContents(m_file, other);
    }

private:
    static constexpr int mostRead = 10;  // a project can come with thousands of large files that are nearly equal

    const fs::path m_file;
    int m_numRead = 0;
};

// Whether neither the original nor the copy in that folder has changed since.
bool isCurrent(const FileCopy& copy, const fs::path& source, const fs::path& folder)
{
    const fs::path path = copy.path;
    std::error_code error;
    return path.parent_path() == folder && isAsCopied(source, copy) && fs::is_regular_file(path, error);
}

int64_t timeOfChange(const struct stat& item)
{
    return 1'000'000'000 * int64_t(item.st_ctim.tv_sec) + item.st_ctim.tv_nsec;
}

void removeWithResources(const fs::path& file)
{
    ::unlink(file.c_str());
    ::unlink(sidecarPath(file).c_str());
}

// Collectors that were left may still be writing, so the next ones use another name for their incomplete copies.
std::atomic<int> g_numLeft = 0;

// Files and folders that saves have found in their projects since a collector was left. It may have made them, but does
// not take them back then.
std::mutex g_lock;
std::set<fs::path> g_found;

// The same in each run of the program, so that incomplete copies that a crash has left are overwritten. Others may save
// into the same project meanwhile, from this computer or theirs.
std::string nameOfUnfinished()
{
    std::array<char, 65> computer {};
    ::gethostname(computer.data(), computer.size() - 1);
    return ".copying-" + std::to_string(::getuid()) + '-' + computer.data() + '-' + std::to_string(g_numLeft);
}

// Earlier versions copied files without their resources.
int32_t addMissingResources(const fs::path& copy, const fs::path& source)
{
    return filesystem::itemAt(sidecarPath(copy)) ? int32_t(kFileOk) : copyResources(copy, source);
}

}  // namespace

FileCollector::FileCollector(ProjectFolder folder, Kinds kinds, FileCopies known)
    : copies(std::move(known)), m_folder(std::move(folder)), m_kinds(kinds), m_unfinished(nameOfUnfinished())
{
}

std::string FileCollector::currentFile() const
{
    const std::scoped_lock lock(m_mutex);
    return m_currentFile.filename().string();
}

std::vector<fs::path> FileCollector::places() const
{
    const std::scoped_lock lock(m_mutex);
    return {m_folder.path, m_currentFile};
}

void FileCollector::begin(const fs::path& file)
{
    const std::scoped_lock lock(m_mutex);
    m_currentFile = file;
}

int32_t FileCollector::run(const UsedFiles& files)
{
    for (auto& [original, copy] : copies)
        copy.isUsed = false;
    const auto count = double(files.instruments.size() + files.sounds.size());
    double done = 0;
    const auto takeAll = [&](const std::set<std::string>& paths, int32_t (FileCollector::*take)(const std::string&)) {
        for (const auto& path : paths) {
            begin(path);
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

FileCollector::MadeItem FileCollector::itemAt(const fs::path& place, const fs::path& path)
{
    struct stat item {};
    if (::lstat(place.c_str(), &item) != 0 || S_ISDIR(item.st_mode))
        return {path};
    return {path, item.st_ino, timeOfChange(item)};
}

// When somebody has last saved a concert in the project. It may use what was there by then.
int64_t FileCollector::lastSave() const
{
    int64_t last = 0;
    std::error_code error;
    for (fs::directory_iterator item(m_held.path(), error); item != fs::end(item); item.increment(error)) {
        struct stat concert {};
        if (item->path().extension() == ".concert" && ::lstat(item->path().c_str(), &concert) == 0)
            last = std::max(last, timeOfChange(concert));
    }
    return last;
}

void FileCollector::takeBack()
{
    const auto lastUse = m_made.empty() ? 0 : lastSave();
    for (const auto& made : m_made | std::views::reverse) {
        const auto& path = made.path;
        const auto inside = path.parent_path().lexically_relative(m_folder.path);
        const bool isInside = !inside.empty() && *inside.begin() != "..";
        const auto folder = isInside ? m_held.folder(inside) : HeldFolder(path.parent_path());
        const std::scoped_lock lock(g_lock);
        const auto place = folder.path() / path.filename();
        const bool isFile = made.number != 0;
        if (!folder.isOpen() || itemAt(place, path) != made || (isFile && made.changedAt <= lastUse)
            || (m_isLeft && g_found.contains(path)))
            continue;
        std::error_code ignored;  // folders are only removed if they are empty
        fs::remove(place, ignored);
        ::unlink(sidecarPath(place).c_str());
    }
    m_made.clear();
}

void FileCollector::leave()
{
    ++g_numLeft;
    m_isLeft = true;
}

// Call it before looking whether the item exists.
void FileCollector::willUse(const fs::path& item) const
{
    const std::scoped_lock lock(g_lock);
    if (g_numLeft > 0 && !m_isLeft)
        g_found.insert(item);
}

// `place` leads to it through the folder that is held, as somebody else may have exchanged folders since.
void FileCollector::didMake(const fs::path& item, const fs::path& place)
{
    m_made.push_back(itemAt(place, item));
    const std::scoped_lock lock(g_lock);
    g_found.erase(item);
}

// ---- Kinds of files ------------------------------------------------------------------------------------------------

// Returns the actual file, after resolving symbolic links.
std::optional<fs::path> FileCollector::find(const std::string& path)
{
    std::error_code error;
    const fs::path present = presentPath(path);
    const auto file = isThere(present) ? fs::canonical(present, error) : fs::path();
    if (!file.empty() && fs::is_regular_file(file, error))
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
    if (!copySound(*source, m_folder.sounds(), status).empty())
        copies[path] = FileCopy(copies[source->string()]);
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
    auto state = stateOf(*source, {});  // before it is read, as it may just be being written
    CSamplerInst instrument(false);
    bool isChanged = false;
    if (instrument.Load(reference(*source)) != kFileOk) {
        unreadable.push_back(path);
        return kFileOk;
    }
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
    if (known != copies.end() && !m_hasNewCopy && isCurrent(known->second, *source, m_folder.instruments())) {
        known->second.isUsed = true;
        return kFileOk;
    }
    if (!isChanged || !instrument.isWhole() || instrument.hasEmbeddedSamples()) {
        // Instruments that cannot be saved without loss are copied unchanged. They find their samples by the names of
        // the folders.
        if (!copy(*source, m_folder.instruments(), status).empty())
            copies[path] = FileCopy(copies[source->string()]);
        return status;
    }
    const auto former = known == copies.end() ? fs::path() : fs::path(known->second.path);
    const bool keepsName = former.parent_path() == m_folder.instruments();
    const auto contents = readFile(*source);
    state.path = saveInstrument(instrument, *source, keepsName ? former : *source, status);
    state.checksum = contents ? checksumOf(*contents) : 0;
    if (!state.path.empty())
        copies[path] = state;
    return status;
}

fs::path FileCollector::saveInstrument(
    CSamplerInst& instrument, const fs::path& source, const fs::path& sameName, int32_t& status)
{
    const auto folder = m_folder.instruments();
    const auto place = openFolder(folder, status);
    if (!place.isOpen())
        return {};
    removeWithResources(place.path() / m_unfinished);
    const auto file = reference(folder / m_unfinished);
    status = instrument.Save(&file);
    const auto name = status == kFileOk ? publish(place, folder, sameName.filename(), status) : fs::path();
    if (status == kFileOk)
        return folder / name;
    removeWithResources(place.path() / m_unfinished);
    failedFile = source.filename().string();
    return {};
}

bool FileCollector::takeSample(const fs::path& instrument, CSamplerFile& sample, int32_t& status)
{
    CFileRef stored;
    if (sample.embeddedAt != 0 || !sample.GetFileRef(stored))
        return false;
    if (const std::string path(stored); !doesDiskAnswer(fs::path(path).parent_path())) {
        if (!copies.contains(path))
            missing.push_back(path);
        return false;
    }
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
    const bool isOutside = m_kinds.samples && !isInside(source);
    const auto copied =
        isOutside ? copySound(source, m_folder.samples() / source.parent_path().filename(), status) : fs::path();
    if (copied.empty() && *file == stored)
        return false;
    m_hasTakenSample = m_hasTakenSample || !copied.empty();
    sample.SetFileRef(copied.empty() ? *file : reference(copied));
    return true;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

bool FileCollector::makeProjectFolder(const fs::path& folder, int32_t& status)
{
    willUse(folder);
    std::error_code error;
    if (fs::is_directory(folder, error))
        return true;
    if (folder.has_parent_path() && folder.parent_path() != folder && !makeProjectFolder(folder.parent_path(), status))
        return false;
    if (fs::create_directory(folder, error))
        didMake(folder, folder);
    else
        status = error ? fileStatusFromErrno(error.value()) : int32_t(kFileNotAFolder);
    return status == kFileOk;
}

HeldFolder FileCollector::openFolder(const fs::path& folder, int32_t& status)
{
    if (!m_held.isOpen() && makeProjectFolder(m_folder.path, status))
        m_held = HeldFolder(m_folder.path);
    auto held = m_held.folder({});
    auto path = m_folder.path;
    for (const auto& name : folder.lexically_relative(m_folder.path)) {
        if (!held.isOpen())
            break;
        path /= name;
        willUse(path);
        if (held.make(name)) {
            didMake(path, held.path() / name);
        } else if (errno != EEXIST) {
            status = PosixErrorToOSErr();
            return {};
        }
        std::error_code error;
        if (fs::is_symlink(held.path() / name, error)) {
            links.insert(path);
            return {};
        }
        held = held.folder(name);
    }
    if (!held.isOpen() && status == kFileOk)
        status = PosixErrorToOSErr();
    return held;
}

fs::path FileCollector::copySound(const fs::path& source, const fs::path& folder, int32_t& status)
{
    const auto known = copies.find(source.string());
    const bool isKnown = known != copies.end() && isCurrent(known->second, source, folder);
    if (isKnown || isSoundFile(source))
        return copy(source, folder, status);
    unreadable.push_back(source);
    return {};
}

fs::path FileCollector::copy(const fs::path& source, const fs::path& folder, int32_t& status)
{
    if (m_isLeft)
        return status = kFileUserCancelled, fs::path();
    failedFile = source.filename().string();
    const auto place = openFolder(folder, status);
    if (status != kFileOk)
        return {};
    fs::path name;
    if (place.isOpen()) {
        auto state = stateOf(source, {});
        // If neither the original nor its copy has changed, they are not read again.
        const auto known = copies.find(source.string());
        const bool isKnown = known != copies.end() && isCurrent(known->second, source, folder);
        if (!isKnown)
            begin(source);
        m_hasNewCopy = m_hasNewCopy || !isKnown;
        name = isKnown ? fs::path(known->second.path).filename() : findCopy(source, place, folder);
        if (name.empty())
            name = writeCopy(source, place, folder, status);
        else
            status = addMissingResources(place.path() / name, source);
        if (status != kFileOk)
            return {};
        state.path = folder / name;
        copies[source.string()] = state;
    }
    failedFile.clear();
    return name.empty() ? fs::path() : folder / name;
}

// The name of an identical file that is there already; empty if there is none.
fs::path FileCollector::findCopy(const fs::path& source, const HeldFolder& place, const fs::path& folder)
{
    Twins twins(source);
    for (int number = 1;; ++number) {
        auto name = numbered(source.filename(), number);
        willUse(folder / name);
        if (!place.has(name))
            return {};
        if (twins.isOne(place.path() / name))
            return name;
    }
}

// Returns the name of the copy.
fs::path FileCollector::writeCopy(
    const fs::path& source, const HeldFolder& place, const fs::path& folder, int32_t& status)
{
    const auto written = place.path() / m_unfinished;
    removeWithResources(written);
    const auto showPart = [this, done = share()](
                              const fs::path&, int percent) { m_share = done + m_shareOfCopy * percent / 100; };
    // The path has no links. One that appears on it now could lead to a file that nobody has looked at.
    const auto error = copyItem(source, written, {.unlocks = true, .within = "/", .progress = showPart});
    status = error ? fileStatusFromErrno(error.value()) : copyResources(written, source);
    if (status == kFileOk)
        return publish(place, folder, source.filename(), status);
    removeWithResources(written);
    return {};
}

// Gives a completely written copy its final name, unless an identical file exists. Returns the name.
fs::path FileCollector::publish(const HeldFolder& place, const fs::path& folder, const fs::path& name, int32_t& status)
{
    const auto written = place.path() / m_unfinished;
    if (m_isLeft) {
        removeWithResources(written);
        status = kFileUserCancelled;
        return {};
    }
    Twins twins(written);
    for (int number = 1;; ++number) {
        auto freeName = numbered(name, number);
        willUse(folder / freeName);
        if (place.has(freeName)) {
            if (!twins.isOne(place.path() / freeName))
                continue;
            removeWithResources(written);
            return freeName;
        }
        status = moveItem(written, place.path() / freeName);
        if (status == kFileExists)
            continue;
        if (status != kFileOk) {
            removeWithResources(written);
            return {};
        }
        didMake(folder / freeName, place.path() / freeName);
        return freeName;
    }
}

}  // namespace pelion
