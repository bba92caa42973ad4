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
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>

#include "platform/base/Log.h"
#include "platform/base/Permissions.h"
#include "platform/base/ReadFile.h"

namespace fs = std::filesystem;

namespace {

const std::string prefixOfAll = ".corvina-saving-";
constexpr const char* listOfMoves = "moves";

// Of an item on its disk.
// With the time when it was created, as disks soon give the number of a deleted item to another one.
std::string numberOf(const Descriptor& item)
{
    struct statx found {};
    if (::statx(item.get(), "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &found) != 0)
        return {};
    return std::to_string(found.stx_ino) + ' ' + std::to_string(found.stx_btime.tv_sec) + ' '
        + std::to_string(found.stx_btime.tv_nsec);
}

std::string numberOf(const std::string& text) { return std::to_string(uint32_t(std::hash<std::string>()(text))); }

std::string contentsOf(const char* file)
{
    const Descriptor opened(::open(file, O_RDONLY | O_CLOEXEC));  // those of the system say that they are empty
    std::array<char, 64> text {};
    return {text.data(), size_t(std::max<ssize_t>(0, ::read(opened.get(), text.data(), text.size())))};
}

// How the names of the folders begin that this computer has created since it was started.
const std::string& prefixOfThisStart()
{
    static const auto prefix = WorkFolder::prefix() + numberOf(contentsOf("/proc/sys/kernel/random/boot_id")) + '-';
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
// from it, is the other one's.
bool isFromKilledProgram(const HeldFolder& parent, const fs::path& folder)
{
    const auto& name = folder.native();
    const auto& start = prefixOfThisStart();
    if (!name.starts_with(start))
        return name.starts_with(WorkFolder::prefix()) && isOlderThanThisStart(parent, folder);
    const auto process = pid_t(std::atoi(name.c_str() + start.size()));
    return process <= 0 || (::kill(process, 0) != 0 && errno != EPERM);
}

// Work folders are made closed, so nobody else can have moved anything inside one. Who may write around them can give
// their names to other folders of this user: those are open, unless he has closed them. Some disks have no permissions.
bool isClosedToOthers(const HeldFolder& folder)
{
    const auto item = folder.item(".");
    const auto found = Permissions::of(item);
    if (!found || !(found->mostOfAnyMember() | found->ofOthers))
        return found.has_value();
    auto closed = *found;
    closed.ofGroup = closed.ofOthers = 0;
    closed.users.clear();
    closed.groups.clear();
    const bool isStored = closed.giveTo(item) && Permissions::of(item) != found;
    found->giveTo(item);
    return !isStored;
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

// If another computer has died while an original was moved away, nobody finds that until it is started again. On a
// computer that still runs, the new one takes the place at once.
void putBackForOthers(const HeldFolder& parent, const fs::path& name)
{
    constexpr std::chrono::minutes longestMove(5);
    const auto folder = parent.folder(name);
    const auto fresh = folder.folder("new"), old = folder.folder("old");
    if (!folder.isOwn() || !old.isOpen() || !folder.fileAt(WorkFolder::mark) || !isClosedToOthers(folder)
        || ageOf(folder, "old").value_or(fs::file_time_type::duration()) < longestMove)
        return;
    std::error_code error;
    for (const auto& item : old.members(error))
        if (fresh.has(item))
            (void)old.moveTo(parent, item);
}

std::error_code moveItem(const HeldFolder& from, const fs::path& item, const HeldFolder& to, const fs::path& place)
{
    return from.folder(item.parent_path()).moveTo(to.folder(place.parent_path()), item.filename());
}

}  // namespace

std::error_code MovingItem::move(const HeldFolder& former, const HeldFolder& fresh) const
{
    return moveItem(former, item, fresh, place);
}

std::error_code MovingItem::moveBack(const HeldFolder& former, const HeldFolder& fresh) const
{
    return moveItem(fresh, place, former, item);
}

// Other computers can have the same users, and the locks of folders are not seen through a network.
const std::string& WorkFolder::prefix()
{
    static const std::string prefix = [] {
        std::array<char, HOST_NAME_MAX + 1> computer {};
        ::gethostname(computer.data(), computer.size() - 1);
        return prefixOfAll + numberOf(contentsOf("/etc/machine-id") + computer.data()) + '-';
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
    // Somebody may have given its name to another folder of this user.
    if (!m_folder.isEmpty()) {
        m_lock.close();
        errno = EPERM;
        return;
    }
    const auto mark = m_folder.path() / WorkFolder::mark;
    const bool isMarked =
        Descriptor(::open(mark.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR)).isOpen();
    if (isMarked && m_folder.make("new") && m_folder.make("old") && openInside())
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
    if (isOpen() && putBack())
        clear();
}

// Another folder may have got this one's name, so what is in this one is removed first.
void WorkFolder::clear() const
{
    for (const auto& [name, contents] : m_contents)
        m_new.removeOnly(contents, name, m_parent);
    if (std::ranges::none_of(m_contents, [this](const auto& replaced) { return m_new.has(replaced.first); }))
        m_folder.remove("new");
    m_folder.remove("old");
    m_folder.remove(listOfMoves);
    m_folder.remove(mark);
    if (m_parent.removeEmpty(m_name) || errno != ENOTEMPTY)
        return;
    // Somebody else has put a folder into what was replaced, which only he can delete. The next save removes the rest.
    if (const auto permissions = Permissions::of(m_parent.item("."))) {
        permissions->giveToSuccessor(m_lock);
        logMessage("%s has a folder of somebody else.", (m_parent.place() / m_name).c_str());
    }
}

void WorkFolder::recover(const fs::path& parent)
{
    std::error_code error;
    const HeldFolder folder(parent);
    for (const auto& name : folder.members(error)) {
        if (!isFromKilledProgram(folder, name)) {
            if (name.native().starts_with(prefixOfAll) && !name.native().starts_with(prefixOfThisStart()))
                putBackForOthers(folder, name);
            continue;
        }
        WorkFolder left;
        left.m_parent = HeldFolder(parent);
        if (!left.open(name))
            continue;
        const bool isLeftover = left.isLeftover();
        const bool isClosed = isLeftover && isClosedToOthers(left.m_folder);
        if (isClosed && left.m_folder.fileAt(mark)) {
            if (!left.moveRemembered()) {
                logMessage("%s has files of somebody else.", (left.m_parent.place() / name).c_str());
                left.m_lock.close();
            }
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
        return member == "new" || member == "old" || member == listOfMoves || member == mark;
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

// Moves originals that were not replaced back to their place. Returns false if one has to stay here. An original
// without a new counterpart was replaced. If there is nothing in its place, it does not come from this program: such a
// folder may be part of a package from a stranger.
bool WorkFolder::putBack() const
{
    std::error_code error;
    if (!m_old.isOpen())
        return true;
    const auto taken = m_old.members(error);
    return !error && std::ranges::all_of(taken, [this](const auto& name) {
        return m_new.has(name) ? !m_old.moveTo(m_parent, name) : m_parent.has(name);
    });
}

// Also waits for what other programs have written. But flushing a thousand files one by one takes seconds on some
// disks, and no less than this while a disk is busy.
bool WorkFolder::flushDisk() const { return ::syncfs(m_lock.get()) == 0; }

std::error_code WorkFolder::putInPlace(const fs::path& name) { return putInPlace(name, m_parent.item(name), {}); }

std::error_code WorkFolder::putInPlace(
    const fs::path& name, const Descriptor& former, const MayReplace& mayReplace, const TakeAlong& takeAlong)
{
    const auto isCanceled = std::make_error_code(std::errc::operation_canceled);
    if (!former.isOpen()) {
        if (mayReplace && !mayReplace({}))
            return isCanceled;
        const auto error = m_new.moveTo(m_parent, name);
        return error == std::errc::file_exists ? isCanceled : error;
    }
    const auto fresh = m_new.item(name);
    const auto freshFolder = m_new.folder(name);
    auto error = m_new.exchangeWith(m_parent, name);
    const bool canExchange = error != std::errc::invalid_argument;
    if (!canExchange)
        error = m_parent.moveTo(m_old, name);
    if (error)
        return error == std::errc::no_such_file_or_directory ? isCanceled : error;
    const auto& out = canExchange ? m_new : m_old;
    auto contents = out.folder(name).numbers();
    if (!(mayReplace ? mayReplace(out.folder(name)) : out.has(name, former))) {
        canExchange ? giveBack(name, fresh) : void(m_old.moveTo(m_parent, name));
        return isCanceled;
    }
    // The old one must not be restored after a crash: it goes to where an exchange would have left it.
    if (!canExchange && ((error = m_new.moveTo(m_parent, name)) || (error = m_old.moveTo(m_new, name))))
        return error;
    if (!takeAlong || !(error = takeAlong(m_new.folder(name), freshFolder))) {
        m_contents[name] = std::move(contents);
        return {};
    }
    if (canExchange)
        giveBack(name, fresh);
    else if (!m_parent.moveTo(m_old, name))
        (void)m_new.moveTo(m_parent, name);
    return error;
}

// The list has the name and number of the new folder, and then the paths. The number tells whether that is in its
// place.
std::error_code WorkFolder::remember(const fs::path& name, const std::vector<MovingItem>& items) const
{
    if (items.empty())
        return {};
    std::string list = name.native() + '\0' + numberOf(m_new.item(name)) + '\0';
    for (const auto& [item, place] : items)
        list += item.native() + '\0' + place.native() + '\0';
    const Descriptor file(
        ::open((m_folder.path() / listOfMoves).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    return file.isOpen() ? writeAll(file.get(), {reinterpret_cast<const uint8_t*>(list.data()), list.size()})
                         : lastError();
}

// Returns false if something has to stay here, as it has no other place: the new folder was saved again or renamed
// since.
bool WorkFolder::moveRemembered() const
{
    constexpr size_t longestList = 1 << 24;
    const auto list = readFile(m_folder.path() / listOfMoves, longestList).value_or(std::vector<uint8_t>());
    std::vector<std::string> parts;
    for (auto start = list.begin(), end = start; (end = std::find(start, list.end(), 0)) != list.end(); start = end + 1)
        parts.emplace_back(start, end);
    if (parts.size() < 2 || numberOf(m_new.item(parts[0])) == parts[1])
        return true;  // nothing was replaced
    const bool isInPlace = numberOf(m_parent.item(parts[0])) == parts[1];
    const auto fresh = isInPlace ? m_parent.folder(parts[0]) : HeldFolder();
    bool isEmptied = true;
    for (const auto* replaced : {&m_new, &m_old}) {
        const auto former = replaced->folder(parts[0]);
        for (size_t i = 2; former.isOpen() && i + 1 < parts.size(); i += 2) {
            const MovingItem moving {parts[i], parts[i + 1]};
            const bool isThere = former.folder(moving.item.parent_path()).has(moving.item.filename());
            isEmptied &= !isThere || (isInPlace && !moving.move(former, fresh));
        }
    }
    return isEmptied;
}

// putBack() restores what has a new counterpart.
std::error_code WorkFolder::take(const fs::path& name)
{
    if (!m_new.make(name))
        return lastError();
    m_signOfLife = std::jthread(
        [folder = m_folder.folder("old")](const std::stop_token& end) { showSignsOfLife(end, folder.path()); });
    const auto error = m_parent.moveTo(m_old, name);
    if (!error)
        m_contents[name] = m_old.folder(name).numbers();
    return error;
}

std::error_code WorkFolder::deleteTaken(const fs::path& name) const
{
    return m_new.removeEmpty(name) ? m_old.moveTo(m_new, name) : lastError();
}

// Exchanges the items again, until only the new one is here: somebody may have put yet another one into the place. If
// that goes on, what is here is kept like an original that was moved away.
void WorkFolder::giveBack(const fs::path& name, const Descriptor& fresh) const
{
    constexpr int mostTimes = 100;
    for (int i = 0; i < mostTimes; ++i) {
        if (m_new.has(name, fresh) || !m_new.has(name))
            return;
        if (m_new.exchangeWith(m_parent, name))
            (void)m_new.moveTo(m_parent, name);
    }
    if (!m_new.moveTo(m_old, name))
        m_new.make(name);
}
