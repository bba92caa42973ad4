#include "pelionpro/core/Files/FileCollector.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/CopyFile.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/CopyFile.h"
#include "platform/base/DiskRoom.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Links.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/OthersAccess.h"

namespace fs = std::filesystem;

namespace pelion {

namespace {

CFileRef reference(const fs::path& path) { return CFileRef(path.c_str()); }

// Whether neither the original nor the copy in that folder has changed since.
bool isCurrent(const FileCopy& copy, const FileCopy& source, const fs::path& folder)
{
    const fs::path path = copy.path;
    std::error_code error;
    return path.parent_path() == folder && isSameState(source, copy) && fs::is_regular_file(path, error)
        && isCopyThere(copy);
}

bool isInstrumentFile(const std::string& path) { return CSamplerInst(false).Load(CFileRef(path.c_str())) == kFileOk; }

void removeWithResources(const fs::path& file)
{
    ::unlink(file.c_str());
    ::unlink(sidecarPath(file).c_str());
}

// Whoever may open the project's folder can use what is copied into it, whatever this user's mask closes. Nullopt if
// everybody has his own items there.
std::optional<Permissions> permissionsForAll(const HeldFolder& folder)
{
    auto around = Permissions::of(folder.item("."));
    return around && !(around->special & S_ISVTX) ? std::move(around) : std::nullopt;
}

// Earlier versions copied files without their resources.
int32_t addMissingResources(const fs::path& copy, const fs::path& source)
{
    return filesystem::itemAt(sidecarPath(copy)) ? int32_t(kFileOk) : copyResources(copy, source);
}

bool canWriteInto(const HeldFolder& folder)
{
    return folder.isOpen() && ::faccessat(AT_FDCWD, folder.path().c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

// Whether the concert itself can still be saved, and saved again, once the file is in that folder.
bool hasRoomFor(const fs::path& file, const fs::path& folder)
{
    std::error_code error;
    const auto size = fs::file_size(file, error);
    return error || leavesRoomToSave(folder, size);
}

}  // namespace

FileCollector::FileCollector(ProjectFolder folder, Kinds kinds, FileCopies known)
    : copies(std::move(known)), m_folder(std::move(folder)), m_kinds(kinds)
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
    for (const auto* paths : {&files.instruments, &files.sounds}) {
        for (const auto& path : *paths)
            m_named.insert({path, presentPath(path)});
    }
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
    int32_t status = takeAll(files.instruments, &FileCollector::takeInstrument);
    if (status == kFileOk)
        status = takeAll(files.sounds, &FileCollector::takeSound);
    if (status != kFileOk)
        m_work.reset();
    if (status == kFileOk || m_isLeft)  // once it is left, the next save may be using the folders
        return status;
    if (m_held.isOpen())
        m_folder.removeEmptyFolders(m_held);
    if (m_isNew)
        m_around.removeEmpty(m_folder.path.filename());
    return status;
}

void FileCollector::leave() { m_isLeft = true; }

// ---- Kinds of files ------------------------------------------------------------------------------------------------

// Returns the actual file, after resolving symbolic links.
std::optional<fs::path> FileCollector::find(const std::string& path)
{
    std::error_code error;
    const fs::path present = presentPath(path);
    auto file = isThere(present) ? realPathToRead(present) : std::nullopt;
    if (file && fs::is_regular_file(*file, error))
        return file;
    if (!hasCopy(path))
        missing.push_back(path);
    return std::nullopt;
}

bool FileCollector::hasCopy(const std::string& path) const
{
    std::error_code error;
    const auto known = copies.find(path);
    return known != copies.end() && fs::exists(known->second.path, error);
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

const HeldFolder& FileCollector::folderToFill()
{
    if (!m_held.isOpen())
        m_held = HeldFolder(m_folder.path);
    if (!m_held.isOpen() && !m_around.isOpen())
        m_around = HeldFolder(m_folder.path.parent_path());
    return m_held.isOpen() ? m_held : m_around;
}

bool FileCollector::isOpenToMore()
{
    if (!m_isOpenToMore) {
        const auto readers = limits.empty() ? Permissions() : readersIn(folderToFill());
        m_isOpenToMore = std::ranges::any_of(limits,
            [&](const Permissions& folder) { return readers.asClosedAs(folder, Permissions::Reach) != readers; });
    }
    return *m_isOpenToMore;
}

// An earlier copy can lie where nobody else can read it, so it must be in the very folder that is filled, and not in a
// closed one inside, which has a project of its own. One in the concert has no state yet, and comes with that.
bool FileCollector::isCopied(FileCopy copy)
{
    const auto folders = m_folder.ofCopies();
    const bool isInProject = copy.time == 0
        ? isInside(copy.path)
        : std::ranges::any_of(folders, [&](const auto& folder) { return isWithin(copy.path, folder); });
    copy.path = folderToFill().path() / fs::path(copy.path).lexically_relative(m_folder.path);
    return isInProject && (copy.time == 0 || isCopyThere(copy));
}

bool FileCollector::isClosed(const fs::path& source, bool isChosen)
{
    if (!chosen || isShared(source, source))
        return false;
    const auto copy = copies.find(source);
    const bool isTrusted = (isChosen || (copy != copies.end() && isCopied(copy->second))) && !isOpenToMore();
    // Where others can write, it may be another file by now.
    if (isTrusted
        && (!canOthersExchangeIn(source.parent_path())
            || (copy != copies.end() && isSameState(stateOf(source, {}), copy->second))))
        return false;
    const auto held = hold(source);
    if (canAllRead(readersIn(folderToFill()), held))
        return false;
    if (const auto file = held.folder.fileAt(held.name))
        closed[source] = *file;
    return true;
}

bool FileCollector::canOthersExchangeIn(const fs::path& folder)
{
    const auto [known, isNew] = m_canOthersExchange.try_emplace(folder);
    if (isNew)
        known->second = !HeldFolder(folder).limitsIfShared().empty();
    return known->second;
}

bool FileCollector::isShared(const fs::path& file, const fs::path& source) const
{
    const auto known = shared.find(source);
    struct stat status {};
    return known != shared.end() && ::stat(file.c_str(), &status) == 0 && FileState(status) == known->second;
}

int32_t FileCollector::takeSound(const std::string& path)
{
    const auto source = m_kinds.sounds ? find(path) : std::nullopt;
    if (source && isInside(*source))
        copies.erase(path);  // its former place in the project may be another file's now
    if (!source || isInside(*source) || isClosed(*source, chosen && chosen->contains(path)))
        return kFileOk;
    int32_t status = kFileOk;
    if (!copy(*source, m_folder.sounds(), isSoundFile, status).empty())
        copies[path] = FileCopy(copies[source->string()]);
    return status;
}

int32_t FileCollector::takeInstrument(const std::string& path)
{
    const auto source = m_kinds.instruments || m_kinds.samples ? find(path) : std::nullopt;
    const bool isCopy = source && isInside(*source);
    if (!source || (isCopy && !m_kinds.samples))
        return kFileOk;
    const bool isChosen = chosen && (chosen->contains(path) || isShared(*source, *source));
    if (!isCopy && isClosed(*source, isChosen))
        return kFileOk;
    begin(*source);

    int32_t status = kFileOk;
    auto state = stateOf(*source, {});  // before it is read, as it may just be being written
    CSamplerInst instrument(false);
    bool isChanged = false;
    if (instrument.Load(reference(*source)) != kFileOk) {
        filesLike(*source).push_back(path);
        return kFileOk;
    }
    m_hasTakenSample = m_hasNewCopy = false;
    m_shareOfCopy /= 1 + double(instrument.all<CSamplerFile>().size());
    if (m_search)
        m_search->beginInstrument(reference(*source));
    else
        m_search.emplace(reference(*source));
    const auto chosenFolders = isChosen ? foldersChosenWith(*source) : std::vector<fs::path>();
    for (CSamplerFile& sample : instrument.all<CSamplerFile>()) {
        isChanged = takeSample(sample, chosenFolders, status) || isChanged;
        if (status != kFileOk)
            return status;
    }
    if (isCopy && !m_hasTakenSample)
        return kFileOk;

    const auto known = copies.find(path);
    if (known != copies.end() && !m_hasNewCopy
        && isCurrent(known->second, stateOf(*source, {}), m_folder.instruments())) {
        known->second.isUsed = true;
        return kFileOk;
    }
    if (!isChanged || !instrument.isWhole() || instrument.hasEmbeddedSamples()) {
        // Instruments that cannot be saved without loss are copied unchanged. They find their samples by the names of
        // the folders.
        if (!copy(*source, m_folder.instruments(), isInstrumentFile, status).empty())
            copies[path] = FileCopy(copies[source->string()]);
        return status;
    }
    const auto former = known == copies.end() ? fs::path() : fs::path(known->second.path);
    const bool keepsName = former.parent_path() == m_folder.instruments();
    setCopy(state, saveInstrument(instrument, *source, keepsName ? former : *source, status));
    state.checksum = checksumOfFile(*source);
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
    const auto written = pathOfUnfinished(sameName.filename(), status);
    if (written.empty())
        return {};
    const auto file = reference(written);
    status = instrument.Save(&file);
    auto name = status == kFileOk ? findCopy(written, place, folder, sameName.filename()) : fs::path();
    if (status == kFileOk && name.empty() && isOpenToWrite(place, folder)) {
        const auto held = hold(source);
        openCopy(Descriptor(::open(written.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)), place, held,
            Permissions::of(held.folder.item(held.name)));
        name = publish(written, place, folder, status);
    }
    removeWithResources(written);
    if (status == kFileOk)
        return name.empty() ? fs::path() : folder / name;
    failedFile = source.filename().string();
    return {};
}

bool FileCollector::takeSample(CSamplerFile& sample, const std::vector<fs::path>& chosenFolders, int32_t& status)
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
        file = moved.IsFile() ? std::optional(moved) : m_search->find(sample);
    }
    if (!file) {
        if (!hasCopy(std::string(stored)))
            missing.push_back(sample.fileName());
        return false;
    }
    const fs::path source(std::string {*file});
    const bool isOutside = m_kinds.samples && !isInside(source) && !isClosed(source, isInAny(chosenFolders, source));
    const auto copied = isOutside
        ? copy(source, m_folder.samples() / nameForAnyDisk(source.parent_path().filename()), isSoundFile, status)
        : fs::path();
    if (copied.empty() && *file == stored)
        return false;
    m_hasTakenSample = m_hasTakenSample || !copied.empty();
    sample.SetFileRef(copied.empty() ? *file : reference(copied));
    return true;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

HeldFolder FileCollector::openFolder(const fs::path& folder, int32_t& status)
{
    // Who shares the project may have closed a part of it, or have put a file there: the concert can be saved all the
    // same.
    const auto fail = [&](const fs::path& place) {
        const int error = errno;
        if ((error == EACCES || error == EPERM || error == ENOTDIR) && canWriteInto(m_held))
            closedFolders.insert(place);
        else
            status = fileStatusFromErrno(error);
        return HeldFolder();
    };
    if (m_lastTarget.path == folder && !m_lastTarget.place.empty() && m_lastTarget.folder.place() == m_lastTarget.place)
        return m_lastTarget.folder.folder({});
    if (const auto& around = folderToFill(); !m_held.isOpen()) {
        m_isNew = around.make(m_folder.path.filename()).isOpen();
        m_held = around.folder(m_folder.path.filename());
    }
    auto held = m_held.folder({});
    auto path = m_folder.path;
    for (const auto& name : folder.lexically_relative(m_folder.path)) {
        if (!held.isOpen())
            break;
        path /= name;
        std::error_code error;
        if (const auto fresh = held.make(name); fresh.isOpen()) {
            if (const auto forAll = permissionsForAll(held))
                forAll->giveToSuccessor(fresh.item("."));
        } else if (errno != EEXIST) {
            return fail(path.parent_path());
        }
        if (fs::is_symlink(held.path() / name, error)) {
            links.insert(path);
            return {};
        }
        held = held.folder(name);
    }
    if (!held.isOpen())
        return fail(path);
    m_lastTarget = {folder, held.folder({}), held.place()};
    return held;
}

bool FileCollector::isOpenToWrite(const HeldFolder& place, const fs::path& folder)
{
    const bool isOpen = canWriteInto(place);
    if (!isOpen)
        closedFolders.insert(folder);
    return isOpen;
}

HeldPlace FileCollector::hold(const fs::path& source)
{
    const auto folder = source.parent_path();
    if (m_lastSource.path != folder || !m_lastSource.folder.isOpen())
        m_lastSource = {folder, placeWithoutLinks(source).folder, folder};
    return {m_lastSource.folder.folder({}), source.filename()};
}

std::vector<std::string>& FileCollector::filesLike(const fs::path& file)
{
    struct stat status {};
    const Descriptor opened(openFile(file, O_RDONLY, status));
    return !opened.isOpen() && (errno == EBUSY || errno == EACCES) ? inUse : unreadable;
}

fs::path FileCollector::copy(const fs::path& source, const fs::path& folder, IsKind isKind, int32_t& status)
{
    if (m_isLeft)
        return status = kFileUserCancelled, fs::path();
    const auto held = hold(source);
    auto state = stateOf(held.path(), {});
    // If neither the original nor its copy has changed, they are not read again.
    const auto known = copies.find(source.string());
    const bool isKnown = known != copies.end() && isCurrent(known->second, state, folder);
    if (!held.folder.isOpen() || (!isKnown && !isKind(held.path())))
        return filesLike(held.path()).push_back(source), fs::path();
    failedFile = source.filename().string();
    const auto place = openFolder(folder, status);
    if (status != kFileOk)
        return {};
    fs::path name;
    if (place.isOpen()) {
        if (!isKnown) {
            begin(source);
            pathOfUnfinished(held.name, status);  // tells others, too, that the project is being saved
        }
        if (isKnown)
            name = fs::path(known->second.path).filename();
        else if (status == kFileOk)
            name = findCopy(held.path(), place, folder, source.filename());
        if (!name.empty())
            status = addMissingResources(place.path() / name, held.path());
        else if (status == kFileOk && isOpenToWrite(place, folder))
            name = writeCopy(held, place, folder, isKind, status);
        const bool hasNoRoom = status == kFileDiskFull || status == kFileQuotaExceeded;
        if (hasNoRoom || status == kFileBadFormat) {
            (hasNoRoom ? tooLarge : unreadable).push_back(source);
            status = kFileOk;
            name.clear();
        }
        if (status != kFileOk)
            return {};
        // Without room for a new copy, the instrument cannot go on with an old one.
        m_hasNewCopy = m_hasNewCopy || (!isKnown && (!name.empty() || known != copies.end()));
        if (!name.empty()) {
            setCopy(state, folder / name);
            copies[source.string()] = state;
        }
    }
    failedFile.clear();
    return name.empty() ? fs::path() : folder / name;
}

// The copies of that name, with and without numbers. They are looked at once, as a project can have thousands. Those
// that are missing count, too, as a strip would play another file in their place.
std::vector<FileCollector::Namesake>& FileCollector::namesakesOf(
    const HeldFolder& place, const fs::path& folder, const fs::path& name)
{
    auto& namesakes = m_namesakes[folder / name];
    for (;;) {
        const auto next = numbered(name, int(namesakes.size()) + 1);
        if (!place.has(next) && !place.has(sidecarPath(next)) && !m_named.contains(folder / next))
            return namesakes;
        const auto file = place.fileAt(next);
        namesakes.push_back({next, file ? file->size : -1, {}});
    }
}

fs::path FileCollector::findCopy(
    const fs::path& file, const HeldFolder& place, const fs::path& folder, const fs::path& name)
{
    constexpr int mostCompared = 10;  // somebody may have made thousands with the same checksum
    std::error_code error;
    const auto size = int64_t(fs::file_size(file, error));
    auto& namesakes = namesakesOf(place, folder, nameForAnyDisk(name));
    // With several of the same size, each file is read once for its checksum, in place of once for each other one.
    const bool isPair = std::ranges::count(namesakes, size, &Namesake::size) == 1;
    std::optional<uint32_t> checksum;
    int numCompared = 0;
    for (auto& other : namesakes) {
        if (other.size != size || numCompared == mostCompared)
            continue;
        const auto path = place.path() / other.name;
        if (!isPair && !checksum)
            checksum = checksumOfFile(file);
        if (!isPair && !other.checksum)
            other.checksum = checksumOfFile(path);
        if (other.checksum == checksum && (++numCompared, haveSameContents(file, path)))
            return other.name;
    }
    return {};
}

// Returns the name of the copy.
fs::path FileCollector::writeCopy(
    const HeldPlace& source, const HeldFolder& place, const fs::path& folder, IsKind isKind, int32_t& status)
{
    if (!hasRoomFor(source.path(), place.path())) {
        status = kFileDiskFull;
        return {};
    }
    const auto written = pathOfUnfinished(source.name, status);
    if (written.empty())
        return {};
    const auto showPart = [this, done = share()](
                              const fs::path&, int percent) { m_share = done + m_shareOfCopy * percent / 100; };
    CopiedFile copied;
    const auto error = copyItem(source.path(), written, {.isFile = true, .copied = &copied, .progress = showPart});
    if (!error)
        openCopy(copied.copy, place, source, copied.original);
    status = error ? fileStatusFromErrno(error.value()) : copyResources(written, source.path());
    // Where the original lies, somebody may have put another item in its place since it was looked at. Nobody can do so
    // where the copy is.
    if (error == std::errc::not_supported || error == std::errc::too_many_symbolic_link_levels
        || (status == kFileOk && !isKind(written)))
        status = kFileBadFormat;
    const auto name = status == kFileOk ? publish(written, place, folder, status) : fs::path();
    removeWithResources(written);
    return name;
}

// Others may save into the same project meanwhile, so each collector writes where nobody else does.
fs::path FileCollector::pathOfUnfinished(const fs::path& name, int32_t& status)
{
    if (!m_work)
        m_work.emplace(m_held.path());
    if (m_work->isOpen())
        return m_work->newPath(nameForAnyDisk(name));
    status = PosixErrorToOSErr();
    m_work.reset();
    return {};
}

// Where others can write, somebody may have given a closed file or folder of this user another name. What is in it
// stays as closed. Elsewhere, the disk or the user's mask may have closed it, and he wants to share it.
void FileCollector::openCopy(const Descriptor& copy, const HeldFolder& place, const HeldPlace& source,
    const std::optional<Permissions>& original) const
{
    const auto forAll = permissionsForAll(place);
    if (!forAll || !original)
        return;
    const bool isAgreed = isShared(source.path(), source.folder.place() / source.name);
    const auto limits = isAgreed ? std::vector<Permissions>() : source.folder.limitsIfShared();
    forAll->ofFileInside().ofCopy(*original, limits, place.permissions()).giveToSuccessor(copy);
}

// Gives a completely written copy its final name, which it returns.
fs::path FileCollector::publish(
    const fs::path& written, const HeldFolder& place, const fs::path& folder, int32_t& status)
{
    const auto name = written.filename();
    if (m_isLeft) {
        status = kFileUserCancelled;
        return {};
    }
    do {
        const auto freeName = numbered(name, int(namesakesOf(place, folder, name).size()) + 1);
        status = moveItem(written, place.path() / freeName);
        if (status == kFileOk) {
            m_named.insert(folder / freeName);
            return freeName;
        }
    } while (status == kFileExists);
    return {};
}

}  // namespace pelion
