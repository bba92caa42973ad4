#include "platform/base/WorkFolder.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <cstdlib>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>
#include <sstream>
#include <stop_token>
#include <string>
#include <utility>

#include "platform/base/ItemsOnDisk.h"
#include "platform/base/Links.h"
#include "platform/base/Log.h"
#include "platform/base/Permissions.h"
#include "platform/base/ReadFile.h"
#include "platform/base/SystemFile.h"

namespace fs = std::filesystem;

namespace {

const std::string prefixOfAll = ".corvina-saving-";

// For the names of folders.
std::string shortHashOf(const std::string& text) { return std::to_string(uint32_t(std::hash<std::string>()(text))); }

std::string contentsOf(const char* file)
{
    std::array<char, 64> room {};
    return std::string(readSystemFile(file, room));
}

// How the names of the folders begin that this computer has created since it was started.
const std::string& prefixOfThisStart()
{
    static const auto prefix = WorkFolder::prefix() + shortHashOf(contentsOf("/proc/sys/kernel/random/boot_id")) + '-';
    return prefix;
}

// Nullopt if the folder is gone.
std::optional<fs::file_time_type::duration> ageOf(const HeldFolder& parent, const fs::path& folder)
{
    std::error_code error;
    const auto time = fs::last_write_time(parent.path() / folder, error);
    return error ? std::nullopt : std::optional(fs::file_time_type::clock::now() - time);
}

bool isOlderThanThisStart(const HeldFolder& parent, const fs::path& folder)
{
    timespec running {};
    ::clock_gettime(CLOCK_BOOTTIME, &running);
    const auto age = ageOf(parent, folder);
    return age && *age > std::chrono::seconds(running.tv_sec);
}

// Whether a program of this computer has created the folder and no longer runs. The computer for the stage and its
// spare one are often copies of one disk, and have the same name and number: what is younger than this start, but not
// from it, is the other one's. This program itself leaves one behind if the disk is removed while it saves: those that
// it uses are locked, as soon as they are made.
bool isFromKilledProgram(const HeldFolder& parent, const fs::path& folder)
{
    constexpr std::chrono::minutes longestMaking(1);
    const auto& name = folder.native();
    const auto& start = prefixOfThisStart();
    if (!name.starts_with(start))
        return name.starts_with(WorkFolder::prefix()) && isOlderThanThisStart(parent, folder);
    const auto process = pid_t(std::atoi(name.c_str() + start.size()));
    if (process == ::getpid())
        return ageOf(parent, folder).value_or(fs::file_time_type::duration()) > longestMaking;
    return process <= 0 || (::kill(process, 0) != 0 && errno != EPERM);
}

// Other computers see by the date that this one still runs: see putBackForOthers(). Copying can take hours.
void showSignsOfLife(const std::stop_token& end, const fs::path& folder)
{
    constexpr std::chrono::seconds interval(5);
    std::mutex mutex;
    std::condition_variable_any ends;
    std::unique_lock lock(mutex);
    while (!ends.wait_for(lock, end, interval, [&] { return end.stop_requested(); }))
        ::utimensat(AT_FDCWD, folder.c_str(), nullptr, 0);
}

// What lies in somebody else's folder stays, however much that is.
void removeEmptyFolders(const HeldFolder& folder, int depth = 0)
{
    std::error_code error;
    if (::faccessat(AT_FDCWD, folder.path().c_str(), W_OK | X_OK, AT_EACCESS) != 0)
        return;
    for (const auto& name : folder.members(error)) {
        if (const auto inside = folder.folder(name); inside.isOpen() && depth < deepestFolder)
            removeEmptyFolders(inside, depth + 1);
        folder.removeEmpty(name);
    }
}

// The work folders of this user in a folder. If that is shared, somebody else can have made any number of folders with
// such names, while the user waits for each save. So none is opened for this.
std::vector<fs::path> ownWorkFoldersIn(const HeldFolder& parent)
{
    const auto place = parent.item(".");
    std::map<uid_t, bool> owners;  // whether each is this user
    const auto isOwn = [&](const fs::path& name) {
        struct stat item {};
        if (::fstatat(place.get(), name.c_str(), &item, AT_SYMLINK_NOFOLLOW) != 0)
            return false;
        const auto [owner, isNew] = owners.try_emplace(item.st_uid);
        if (isNew)
            owner->second = isOfThisUser(item.st_uid, parent.path());
        return owner->second;
    };
    std::error_code error;
    auto names = parent.members(error);
    std::erase_if(names, [&](const auto& name) { return !name.native().starts_with(prefixOfAll) || !isOwn(name); });
    return names;
}

// If another computer has died while an original was moved away, nobody finds that until it is started again. On a
// computer that still runs, the new one takes the place at once.
void putBackForOthers(const HeldFolder& parent, const fs::path& name)
{
    constexpr std::chrono::minutes longestMove(5);
    const auto folder = parent.folder(name);
    const auto fresh = folder.folder("new"), old = folder.folder("old");
    if (!folder.isOwn() || !old.isOpen() || !folder.fileAt(WorkFolder::mark) || !folder.isClosedToOthers()
        || ageOf(folder, "old").value_or(fs::file_time_type::duration()) < longestMove)
        return;
    std::error_code error;
    for (const auto& item : old.members(error))
        if (fresh.has(item))
            (void)old.moveTo(parent, item);
}

// All that the item holds, if it is a folder, and the item itself: somebody else can exchange it by now.
FormerItems allOf(const Descriptor& item)
{
    FormerItems items {.deleted = numbersIn(HeldFolder::of(item))};
    items.deleted.insert(ItemNumber(item));
    return items;
}

std::error_code moveItem(const HeldFolder& from, const fs::path& item, const HeldFolder& to, const fs::path& place)
{
    return from.folder(item.parent_path()).moveTo(to.folder(place.parent_path()), item.filename());
}

// On failure nothing has been moved.
std::error_code moveItems(
    const std::vector<MovingItem>& items, const HeldFolder& former, const HeldFolder& fresh, fs::path* failed)
{
    for (auto next = items.begin(); next != items.end(); ++next) {
        const auto error = moveItem(former, next->item, fresh, next->place);
        if (!error)
            continue;
        if (failed)
            *failed = next->item;
        while (next != items.begin()) {
            --next;
            (void)moveItem(fresh, next->place, former, next->item);
        }
        return error;
    }
    return {};
}

// Who must not move the original cannot delete it either.
void replaceCopy(const MovingItem& copied, const HeldFolder& former, const HeldFolder& fresh)
{
    const auto& [item, place] = copied;
    const auto folder = former.folder(item.parent_path()), newFolder = fresh.folder(place.parent_path());
    const auto original = folder.fileAt(item.filename()), copy = newFolder.fileAt(place.filename());
    if (!original || !copy)
        return;
    const auto from = folder.path() / item.filename(), to = newFolder.path() / place.filename();
    if (::rename(from.c_str(), to.c_str()) != 0 && original->size != copy->size)
        logMessage("What was added to %s could not be taken along: %s", item.c_str(), lastError().message().c_str());
}

}  // namespace

// Other computers can have the same users, and the locks of folders are not seen through a network.
const std::string& WorkFolder::prefix()
{
    static const std::string prefix = [] {
        std::array<char, HOST_NAME_MAX + 1> computer {};
        ::gethostname(computer.data(), computer.size() - 1);
        return prefixOfAll + shortHashOf(contentsOf("/etc/machine-id") + computer.data()) + '-';
    }();
    return prefix;
}

std::string WorkFolder::prefix(pid_t process) { return prefixOfThisStart() + std::to_string(process) + '-'; }

bool WorkFolder::isUsedByOthers(const HeldFolder& parent)
{
    constexpr std::chrono::hours day(24);
    std::error_code error;
    return std::ranges::any_of(parent.members(error), [&](const fs::path& member) {
        const auto& name = member.native();
        if (!name.starts_with(prefixOfAll) || name.starts_with(prefix(::getpid()))
            || isFromKilledProgram(parent, member))
            return false;
        const auto age = ageOf(parent, member);
        return name.starts_with(prefixOfThisStart()) || (age && std::chrono::abs(*age) < day);
    });
}

// The folder contains the new items in "new". If the disk cannot exchange two items atomically, the old ones are
// temporarily in "old". The folder is locked while the program that created it is running.
WorkFolder::WorkFolder(const fs::path& parent)
{
    recover(parent);
    m_parent = HeldFolder(parent);
    auto name = (m_parent.path() / prefix(::getpid())).string() + "XXXXXX";
    if (!m_parent.isOpen() || !mkdtemp(name.data()) || !open(fs::path(name).filename()))
        return;
    // Somebody may have given its name to another folder of this user. If others could write there, they could exchange
    // the mark for a link to any of his files, which the list of replacements would be added to.
    if (!m_folder.closeNew()) {
        m_lock.close();
        errno = EPERM;
        return;
    }
    const auto mark = m_folder.path() / WorkFolder::mark;
    const bool isMarked =
        Descriptor(::open(mark.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR)).isOpen();
    if (isMarked && m_folder.makeClosed("new") && m_folder.makeClosed("old") && openInside())
        return;
    const int error = errno;
    m_folder.remove(WorkFolder::mark);
    for (const char* inside : {"new", "old"})
        m_folder.removeEmpty(inside);
    m_parent.removeEmpty(m_name);
    m_lock.close();
    errno = error;
}

WorkFolder::WorkFolder(WorkFolder&& other) noexcept = default;

WorkFolder::~WorkFolder()
{
    const int error = errno;  // may have the reason of a failure for the caller
    if (isOpen())
        clear();
    errno = error;
}

// Another folder may have got this one's name, so what is in this one is removed first.
void WorkFolder::clear() const
{
    std::error_code error;
    ItemNumbers deleted;
    for (const auto& replacement : m_replacements)
        deleted.insert(replacement.former.deleted.begin(), replacement.former.deleted.end());
    for (const auto& name : m_old.members(error)) {
        const bool isReplaced = !m_new.has(name);
        if (isReplaced && !m_old.folder(name).isOpen() && deleted.contains(m_old.numberOf(name)))
            m_old.remove(name);  // the program was killed in discard()
        else if (!isReplaced || !m_replacements.empty())
            keep(m_old, name);
    }
    for (const auto& name : m_new.members(error)) {
        const auto found = std::ranges::find(m_replacements, name, &Replacement::name);
        if (found == m_replacements.end() || m_new.has(name, found->fresh))
            m_new.remove(name);
        else
            discard(m_new, name, deleted, true);
    }
    const bool isEmpty = m_new.members(error).empty() && m_old.members(error).empty();
    if (!isEmpty && m_replacements.empty())
        return;  // from a package of a stranger
    for (const char* inside : {"new", "old"})
        m_folder.removeEmpty(inside);
    m_folder.remove(mark);
    if (m_parent.removeEmpty(m_name) || errno != ENOTEMPTY)
        return;
    // Somebody else has put a folder into what was replaced, which only he can delete. The next save removes the rest.
    if (const auto permissions = Permissions::of(m_parent.item("."))) {
        permissions->giveToSuccessor(m_new.item("."));
        permissions->giveToSuccessor(m_lock);
        logMessage("%s has a folder of somebody else.", (m_parent.place() / m_name).c_str());
    }
}

// Deletes an item that has left its place. Others can still have a folder in it open, and move items there and back.
void WorkFolder::discard(
    const HeldFolder& folder, const fs::path& name, const ItemNumbers& deleted, bool isOpenToOthers, int depth) const
{
    const auto inner = folder.folder(name);
    if (!inner.isOpen()) {
        // A file is looked at where nobody can exchange it any more.
        if (!isOpenToOthers)
            folder.remove(name);
        else if (folder.moveTo(m_old, name))
            return;
        else if (deleted.contains(m_old.numberOf(name)))
            m_old.remove(name);
        else
            keep(m_old, name);
        return;
    }
    if (isOpenToOthers && !deleted.contains(inner.numberOf("")))
        return keep(folder, name);
    std::error_code error;
    fs::permissions(inner.path(), fs::perms::owner_all, fs::perm_options::add, error);
    const bool isInnerOpen = inner.isOpenToOthers();
    if (depth < deepestFolder) {
        for (const auto& member : inner.members(error))
            discard(inner, member, deleted, isInnerOpen, depth + 1);
    }
    folder.removeEmpty(name);
}

void WorkFolder::keep(const HeldFolder& folder, const fs::path& name) const
{
    if (const auto error = folder.moveBeside(m_parent, name))
        logMessage("%s could not be put back: %s", (folder.place() / name).c_str(), error.message().c_str());
    else
        logMessage("\"%s\" is kept in %s", name.c_str(), m_parent.place().c_str());
}

void WorkFolder::recover(const fs::path& parent)
{
    const HeldFolder folder(parent);
    for (const auto& name : ownWorkFoldersIn(folder)) {
        if (!isFromKilledProgram(folder, name)) {
            if (!name.native().starts_with(prefixOfThisStart()))
                putBackForOthers(folder, name);
            continue;
        }
        WorkFolder left;
        left.m_parent = HeldFolder(parent);
        if (!left.open(name))
            continue;
        const bool isLeftover = left.isLeftover();
        const bool isClosed = isLeftover && left.m_folder.isClosedToOthers();
        if (isClosed && left.m_folder.fileAt(mark) && left.readReplacements()) {
            std::ranges::for_each(left.m_replacements, [&](const auto& replacement) { left.finish(replacement); });
            continue;  // its destructor clears up
        }
        left.m_lock.close();
        if (isLeftover && !isClosed)  // perhaps opened by clear()
            removeEmptyFolders(left.m_folder);
        if (isLeftover)
            left.m_parent.removeEmpty(name);
    }
}

bool WorkFolder::isLeftover()
{
    std::error_code error;
    const auto members = m_folder.members(error);
    return openInside() && !error && std::ranges::all_of(members, [](const fs::path& member) {
        return member == "new" || member == "old" || member == mark;
    });
}

// Fails if the folder belongs to somebody else, or if the program that created it is still running.
bool WorkFolder::open(const fs::path& name)
{
    m_name = name;
    m_folder = m_parent.folder(name);
    if (!m_folder.isOpen())
        return false;
    if (!m_folder.isOwn())
        return errno = EPERM, false;
    m_lock = Descriptor(::open((m_folder.path() / ".").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (isOpen() && ::flock(m_lock.get(), LOCK_EX | LOCK_NB) != 0)
        m_lock.close();
    return isOpen();
}

// Opens "new" and "old". Either may be missing after a crash, but neither may be anything else than a folder.
bool WorkFolder::openInside()
{
    const auto opens = [this](const char* name, HeldFolder& inside) {
        inside = m_folder.folder(name);
        return inside.isOpen() || errno == ENOENT;
    };
    return opens("new", m_new) && opens("old", m_old);
}

// Also waits for what other programs have written. But flushing a thousand files one by one takes seconds on some
// disks, and no less than this while a disk is busy.
bool WorkFolder::flushDisk() const { return ::syncfs(m_lock.get()) == 0; }

std::error_code WorkFolder::putInPlace(const fs::path& name) { return putInPlace(name, m_parent.item(name)); }

std::error_code WorkFolder::putInPlace(
    const fs::path& name, const Descriptor& former, const MayReplace& mayReplace, fs::path* failed)
{
    const auto isCanceled = std::make_error_code(std::errc::operation_canceled);
    if (!former.isOpen()) {
        if (mayReplace && !mayReplace({}))
            return isCanceled;
        const auto error = m_new.moveTo(m_parent, name);
        return error == std::errc::file_exists ? isCanceled : error;
    }
    if (std::ranges::find(m_replacements, name, &Replacement::name) == m_replacements.end()) {
        if (const auto error = remember(name, allOf(former)))
            return error;
    }
    auto& items = std::ranges::find(m_replacements, name, &Replacement::name)->former;
    const auto fresh = m_new.folder(name);
    auto error = exchange(name);
    if (error)
        return error == std::errc::no_such_file_or_directory ? isCanceled : error;
    const auto replaced = m_new.folder(name);
    if (!m_new.has(name, former) || (mayReplace && !mayReplace(replaced)))
        error = isCanceled;
    else
        error = moveItems(items.moved, replaced, fresh, failed);
    if (error) {
        items = {};  // if the place is taken by now, the former item is kept beside it
        if (exchange(name))
            (void)m_new.moveTo(m_parent, name);
        return error;
    }
    for (const auto& copied : items.copied)
        replaceCopy(copied, replaced, fresh);
    return {};
}

// Many removable disks cannot do this in one step. After a crash in between, the former item is restored, or deleted if
// the new one is in its place.
std::error_code WorkFolder::exchange(const fs::path& name) const
{
    auto error = m_new.exchangeWith(m_parent, name);
    if (error != std::errc::invalid_argument || (error = m_parent.moveTo(m_old, name)))
        return error;
    if ((error = m_new.moveTo(m_parent, name))) {
        (void)m_old.moveTo(m_parent, name);
        return error;
    }
    return m_old.moveTo(m_new, name);
}

// The list begins with its own number. It then has, for each replacement, its name, the number of the new item and
// those that are deleted, an empty text, the paths of items that are moved, and another empty text.
std::error_code WorkFolder::remember(const fs::path& name, FormerItems items)
{
    std::string list;
    const auto add = [&](const std::string& text) { list += text + '\0'; };
    const auto addNumber = [&](const ItemNumber& item) {
        add(std::to_string(item.number) + ' ' + std::to_string(item.created));
    };
    if (m_replacements.empty())
        addNumber(m_folder.numberOf(mark));
    add(name);
    addNumber(m_new.numberOf(name));
    std::ranges::for_each(items.deleted, addNumber);
    add({});
    for (const auto& [item, place] : items.moved) {
        add(item);
        add(place);
    }
    add({});
    m_replacements.push_back({name, m_new.item(name), std::move(items)});
    const Descriptor file(::open((m_folder.path() / mark).c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    return file.isOpen() ? writeAll(file.get(), {reinterpret_cast<const uint8_t*>(list.data()), list.size()})
                         : lastError();
}

// False if the list cannot be read. At its end, some can be missing.
bool WorkFolder::readReplacements()
{
    constexpr size_t longestList = 1 << 28;
    const auto list = readFile(m_folder.path() / mark, longestList);
    if (!list)
        return false;
    auto next = list->begin();
    const auto read = [&] {
        const auto end = std::find(next, list->end(), 0);
        std::string text(next, end);
        next = end == list->end() ? end : end + 1;
        return text;
    };
    const auto numberIn = [](const std::string& text) {
        ItemNumber item;
        std::istringstream(text) >> item.number >> item.created;
        return item;
    };
    // FAT numbers its items anew each time the disk is connected. Then all that is left here is deleted, unless nothing
    // was to be.
    const bool isRenumbered = numberIn(read()) != m_folder.numberOf(mark);
    while (next != list->end()) {
        // The list may come from a stranger's archive, whose links a longer path would follow.
        Replacement replacement {fs::path(read()).filename(), Descriptor(-1), {}};
        const auto fresh = numberIn(read());
        for (const auto* folder : {&m_new, &m_parent}) {
            if (folder->numberOf(replacement.name) == fresh)
                replacement.fresh = folder->item(replacement.name);
        }
        for (auto text = read(); !text.empty(); text = read())
            replacement.former.deleted.insert(numberIn(text));
        for (auto text = read(); !text.empty(); text = read())
            replacement.former.moved.push_back({text, read()});
        if (isRenumbered) {
            replacement.fresh = m_parent.item(replacement.name);
            const bool isDeleted = !replacement.former.deleted.empty();
            for (const auto* folder : {&m_new, &m_old})
                if (isDeleted)
                    replacement.former.deleted.merge(allOf(folder->item(replacement.name)).deleted);
        }
        m_replacements.push_back(std::move(replacement));
    }
    return true;
}

// After a crash: does what putInPlace() has left undone after the exchange. If somebody has saved the new folder again
// since, or renamed it, items that were to be moved there are put beside it.
void WorkFolder::finish(const Replacement& replacement) const
{
    const auto& name = replacement.name;
    if (m_new.has(name, replacement.fresh))
        return;
    if (!m_new.has(name))
        (void)m_old.moveTo(m_new, name);
    const auto former = m_new.folder(name);
    const auto fresh = m_parent.has(name, replacement.fresh) ? m_parent.folder(name) : HeldFolder();
    for (const auto& moving : replacement.former.moved) {
        const auto folder = former.folder(moving.item.parent_path());
        if (folder.has(moving.item.filename()) && moveItem(former, moving.item, fresh, moving.place))
            keep(folder, moving.item.filename());
    }
}

// clear() puts back what has a new counterpart.
std::error_code WorkFolder::take(const fs::path& name)
{
    if (!m_new.makeClosed(name))
        return lastError();
    if (const auto error = remember(name, allOf(m_parent.item(name))))
        return error;
    m_signOfLife = std::jthread(
        [folder = m_folder.folder("old")](const std::stop_token& end) { showSignsOfLife(end, folder.path()); });
    return m_parent.moveTo(m_old, name);
}

std::error_code WorkFolder::deleteTaken(const fs::path& name) const
{
    return m_new.removeEmpty(name) ? m_old.moveTo(m_new, name) : lastError();
}
