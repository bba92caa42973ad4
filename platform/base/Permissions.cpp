/*
 * Reads the mode and access control list of a file or folder into one value, narrows or widens
 * that value, and writes it back. Everything read passes through permissionsOf(), which undoes the
 * disk's way of mixing the list's limit into the mode; giveTo() is the reverse and puts the limit
 * back. The methods for new items first read what the system has given them, then work out the
 * difference and mostly end in giveTo(). Questions about membership go through a cache of groups
 * that all threads share under a lock.
 */
#include "platform/base/Permissions.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <tuple>

#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/base/OpenFile.h"
#include "platform/base/SystemFile.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* accessList = "system.posix_acl_access";
constexpr const char* listForNewItems = "system.posix_acl_default";

using Entry = posix_acl_xattr_entry;

// Empty if the attribute is missing, empty or unreadable; callers cannot tell these apart. The
// first call only asks for the size, which spares the large buffer for items without a list.
std::vector<uint8_t> attribute(const fs::path& item, const char* name)
{
    constexpr size_t largest = 1 << 16;
    if (::getxattr(item.c_str(), name, nullptr, 0) <= 0)  // as nearly always
        return {};
    std::vector<uint8_t> value(largest);
    // A failure of the second call returns -1, which must become 0 before the cast, or the vector
    // would be resized to an enormous length.
    value.resize(size_t(std::max<ssize_t>(0, ::getxattr(item.c_str(), name, value.data(), value.size()))));
    return value;
}

std::vector<Entry> entriesOf(const fs::path& item)
{
    const auto value = attribute(item, accessList);
    constexpr size_t header = sizeof(posix_acl_xattr_header);
    // The header takes 4 bytes and an entry 8, so a value of 28 bytes holds 3 entries. The
    // division drops an incomplete entry at the end.
    std::vector<Entry> entries(value.size() < header ? 0 : (value.size() - header) / sizeof(Entry));
    if (!entries.empty())
        std::memcpy(entries.data(), value.data() + header, entries.size() * sizeof(Entry));
    return entries;
}

constexpr size_t longestEntry = 1 << 14;  // all texts of a user or group

struct Groups {
    std::vector<gid_t> all;
    std::optional<gid_t> own;  // for this user alone, as many systems make one for each
};

// Such a group has the user's name, and lists nobody else.
bool isOwnGroup(const passwd& user)
{
    ::group entry {};
    ::group* found = nullptr;
    std::string text(longestEntry, 0);
    // An entry that does not fit into the buffer is an error here, too, so a group with very many
    // members does not count as the user's own.
    if (::getgrgid_r(user.pw_gid, &entry, text.data(), text.size(), &found) != 0 || !found)
        return false;
    const std::string_view name = user.pw_name;
    const auto* const* members = found->gr_mem;
    return found->gr_name == name && (!members[0] || (members[0] == name && !members[1]));
}

Groups readGroupsOf(uid_t user)
{
    constexpr int mostGroups = 1000;
    passwd entry {};
    passwd* found = nullptr;
    std::string text(longestEntry, 0);
    std::vector<gid_t> groups(mostGroups);
    int count = mostGroups;
    // getgrouplist() also puts the user's main group into the list, and returns -1 if there are
    // more groups than fit. Such a user, like an unknown one, is then treated as a member of no
    // group.
    const bool isKnown = ::getpwuid_r(user, &entry, text.data(), text.size(), &found) == 0 && found
        && ::getgrouplist(found->pw_name, found->pw_gid, groups.data(), &count) >= 0;
    groups.resize(isKnown ? size_t(count) : 0);
    return {std::move(groups), isKnown && isOwnGroup(*found) ? std::optional(found->pw_gid) : std::nullopt};
}

// Remembers the groups for a moment: a concert has thousands of files, and a server may have to be asked.
std::shared_ptr<const Groups> groupsOf(uid_t user)
{
    struct Known {
        std::shared_ptr<const Groups> groups;
        uint64_t time = 0;
    };
    constexpr uint64_t moment = 5'000'000;
    static std::mutex mutex;
    static std::map<uid_t, Known> known;
    // Held during the lookup as well, so other threads wait for its result instead of starting
    // their own. The shared pointer keeps a caller's groups alive when a later call replaces the
    // entry.
    const std::scoped_lock lock(mutex);
    auto& [groups, time] = known[user];
    // A new entry has the time 0 and is filled at once; others are read again after five seconds.
    // A change of membership can thus go unnoticed for that long.
    if (const auto now = microsecondsNow(); time == 0 || now > time + moment) {
        groups = std::make_shared<const Groups>(readGroupsOf(user));
        time = now;
    }
    return groups;
}

bool isMember(uid_t user, gid_t group)
{
    const auto groups = groupsOf(user);
    return std::ranges::find(groups->all, group) != groups->all.end();
}

// The umask. The call of that name would change it for a moment, also for other threads.
mode_t maskOfNewItems()
{
    constexpr std::string_view name = "\nUmask:";
    std::array<char, 128> room {};  // it is the second line
    // The last byte of the array is never filled and stays zero, so strtoul() finds an end even if
    // the text is cut off. "\nUmask:\t0022" gives octal 22.
    const auto status = readSystemFile("/proc/self/status", std::span(room).first(room.size() - 1));
    const auto place = status.find(name);
    constexpr mode_t usual = 022;
    return place == std::string_view::npos ? usual
                                           : mode_t(std::strtoul(status.data() + place + name.size(), nullptr, 8));
}

std::optional<Permissions> permissionsOf(const struct stat& status, const fs::path& path)
{
    // lstat() reports a link as such, so it ends here, before its attributes are read: getxattr()
    // would follow it.
    if (!(S_ISREG(status.st_mode) || S_ISDIR(status.st_mode)))
        return std::nullopt;
    auto found = Permissions::ofMode(status.st_mode, status.st_uid, status.st_gid);
    // With a list, these bits are the limit and not the group's rights. They must be saved before
    // the loop, which overwrites ofGroup. With the limit 4, a user listed with 6 really has 4.
    // Entries for the owner, the others and the limit are passed over, since the mode has told
    // them already.
    const uint8_t limit = found.ofGroup;
    for (const auto& entry : entriesOf(path)) {
        const auto rights = uint8_t(entry.e_perm & limit);
        if (entry.e_tag == ACL_GROUP_OBJ)
            found.ofGroup = rights;
        else if (entry.e_tag == ACL_USER)
            found.users[entry.e_id] = rights;
        else if (entry.e_tag == ACL_GROUP)
            found.groups[entry.e_id] = rights;
    }
    if (found.isFolder)
        found.listOfNewItems = attribute(path, listForNewItems);
    return found;
}

}  // namespace

bool isMissingOnDisk(std::error_code error)
{
    return error == std::errc::operation_not_permitted || error == std::errc::not_supported
        || error == std::errc::function_not_supported;
}

// errno is looked at only after a failure, so nothing that could change it may come between the
// system call and this.
bool isSetIfPossible(int result) { return result == 0 || isMissingOnDisk(lastError()); }

std::optional<Permissions> Permissions::of(const Descriptor& item)
{
    struct stat status {};
    return ::fstat(item.get(), &status) == 0 ? permissionsOf(status, pathOf(item)) : std::nullopt;
}

std::optional<Permissions> Permissions::of(const fs::path& item)
{
    struct stat status {};
    return ::lstat(item.c_str(), &status) == 0 ? permissionsOf(status, item) : std::nullopt;
}

// The mode must include the type bits, or a folder is taken for a file and loses its special bits.
// A folder with 02750 gives special 02000 and the rights 7, 5 and 0.
Permissions Permissions::ofMode(mode_t mode, uid_t owner, gid_t group)
{
    const auto rights = [mode](int shift) { return uint8_t(mode >> shift & All); };
    Permissions made;
    made.owner = owner;
    made.group = group;
    made.isFolder = S_ISDIR(mode);
    made.special = made.isFolder ? mode & (S_ISGID | S_ISVTX) : 0;
    made.ofOwner = rights(6);
    made.ofGroup = rights(3);
    made.ofOthers = rights(0);
    return made;
}

// Serves as the limit of a list when one is written: with 4 for the group and 2 for a listed user
// it is 6, which cuts nobody's rights.
uint8_t Permissions::mostOfAnyMember() const
{
    auto most = ofGroup;
    for (const auto& [user, rights] : users)
        most |= rights;
    for (const auto& [other, rights] : groups)
        most |= rights;
    return most;
}

// Follows the order in which the system decides: owner, listed user, groups, others. The first
// that fits is final, so an owner without Read is refused even if all others have it.
bool Permissions::allow(uid_t user, uint8_t rights) const
{
    const auto has = [&](uint8_t given) { return (given & rights) == rights; };
    if (user == owner)
        return has(ofOwner);
    if (const auto own = users.find(user); own != users.end())
        return has(own->second);
    const bool isInGroup = isMember(user, group);
    bool isInOne = isInGroup;
    if (isInGroup && has(ofGroup))
        return true;
    // One group must give all the rights by itself: Read from one and Write from another do not
    // make both.
    for (const auto& [other, given] : groups) {
        if (!isMember(user, other))
            continue;
        if (has(given))
            return true;
        isInOne = true;
    }
    // Whoever is in one of the groups never falls back to the rights of others. With mode 0604, a
    // member of the group cannot read.
    return !isInOne && has(ofOthers);
}

// Files get no right to run, so a folder with 0775 gives 0664. The owner and group remain those of
// the folder.
Permissions Permissions::ofFileInside() const
{
    auto file = *this;
    file.isFolder = false;
    file.special = 0;
    file.listOfNewItems.clear();
    for (auto* rights : {&file.ofOwner, &file.ofGroup, &file.ofOthers})
        *rights &= Read | Write;
    for (auto& [user, rights] : file.users)
        rights &= Read | Write;
    for (auto& [group, rights] : file.groups)
        rights &= Read | Write;
    return file;
}

Permissions Permissions::ofOtherPeople() const
{
    auto next = *this;
    // The rights of the group are dropped only if nobody but this user is in it; for a group with
    // other members they stay.
    if (const auto own = groupsOf(::geteuid())->own) {
        next.ofGroup = group == *own ? 0 : ofGroup;
        next.groups.erase(*own);
    }
    next.users.erase(::geteuid());
    return next;
}

// Whoever lacks the right in the original loses all rights here, not only that one; the owner is
// left alone. If the original has 0640 and group 100, then 0664 with group 200 becomes 0600, as
// group 200 counts among the others there.
Permissions Permissions::asClosedAs(const Permissions& original, Right right) const
{
    auto next = *this;
    const auto isOpenTo = [&](gid_t some) {
        const auto listed = original.groups.find(some);
        // A group that the original does not mention has the rights of others in it.
        const uint8_t inList = listed == original.groups.end() ? original.ofOthers : listed->second;
        return ((some == original.group ? original.ofGroup : inList) & right) != 0;
    };
    if (!(original.ofOthers & right))
        next.ofOthers = 0;
    if (!isOpenTo(group))
        next.ofGroup = 0;
    // Goes through allow(), so a listed user stays if he has the right through one of his groups.
    std::erase_if(next.users, [&](const auto& user) { return !original.allow(user.first, right); });
    std::erase_if(next.groups, [&](const auto& some) { return !isOpenTo(some.first); });
    return next;
}

Permissions Permissions::ofCopy(
    const Permissions& original, const std::vector<Permissions>& folders, const std::vector<Permissions>& around) const
{
    // What new items get is not stored for the time after a crash: see storedLimits().
    const auto people = [](const Permissions& folder) {
        return std::tie(
            folder.owner, folder.group, folder.ofOwner, folder.ofGroup, folder.ofOthers, folder.users, folder.groups);
    };
    auto next = folders.empty() ? *this : asClosedAs(original);
    for (const auto& folder : folders) {
        // A folder that is also above the copy is skipped: whoever it keeps out cannot get to the
        // copy either. For the rest, Reach is what counts, as that is needed to pass through a
        // folder.
        if (std::ranges::none_of(around, [&](const Permissions& above) { return people(above) == people(folder); }))
            next = next.asClosedAs(folder, Reach);
    }
    return next;
}

bool Permissions::giveTo(const Descriptor& item) const
{
    const auto path = pathOf(item);
    if (isFolder && listOfNewItems.empty())
        ::removexattr(path.c_str(), listForNewItems);
    else if (isFolder)
        ::setxattr(path.c_str(), listForNewItems, listOfNewItems.data(), listOfNewItems.size(), 0);

    ::removexattr(path.c_str(), accessList);
    // The old list must be gone by now: with one, chmod() would change its limit instead of the
    // group's rights.
    if (!isSetIfPossible(::chmod(path.c_str(), mode())))
        return false;
    if (!hasList())
        return true;
    constexpr uint32_t none = ACL_UNDEFINED_ID;
    // The system accepts a list only in this order of kinds: owner, users, group, groups, limit,
    // others. The limit is required as soon as a user or group is listed.
    std::vector<Entry> entries {{ACL_USER_OBJ, ofOwner, none}};
    const auto add = [&](uint16_t kind, uint32_t id, uint8_t rights) { entries.push_back({kind, rights, id}); };
    for (const auto& [user, rights] : users)
        add(ACL_USER, user, rights);
    add(ACL_GROUP_OBJ, none, ofGroup);
    for (const auto& [other, rights] : groups)
        add(ACL_GROUP, other, rights);
    entries.push_back({ACL_MASK, mostOfAnyMember(), none});
    entries.push_back({ACL_OTHER, ofOthers, none});
    constexpr posix_acl_xattr_header header {POSIX_ACL_XATTR_VERSION};
    std::vector<uint8_t> value(sizeof(header) + entries.size() * sizeof(Entry));
    std::memcpy(value.data(), &header, sizeof(header));
    std::memcpy(value.data() + sizeof(header), entries.data(), entries.size() * sizeof(Entry));
    return isSetIfPossible(::setxattr(path.c_str(), accessList, value.data(), value.size(), 0));
}

// Tries the exact owner and group first. What cannot be kept is replaced by entries in the list,
// so that the former owner and group keep their access.
bool Permissions::giveToSuccessor(const Descriptor& fresh) const
{
    const auto made = of(fresh);
    if (!made)
        return false;
    const auto path = pathOf(fresh);
    auto next = *this;
    // Only the administrator can give items away.
    if (made->owner != owner && ::chown(path.c_str(), owner, group) == 0)
        return giveTo(fresh);
    next.owner = made->owner;
    // Without the old group, its rights move to the list. If 0640 with group 50 is replaced by a
    // file of group 100, that group gets 0, as others had, and group 50 is listed with 4. The
    // entry is spared if both rights are equal.
    if (made->group != group && ::chown(path.c_str(), uid_t(-1), group) != 0) {
        next.group = made->group;
        next.ofGroup = ofOthers;  // as its members had
        if (ofGroup != ofOthers)
            next.groups.try_emplace(group, ofGroup);
    }
    if (next.owner != owner) {
        next.ofOwner |= isFolder ? All : Read | Write;
        // Lists are added only where they are needed: who can read a file and change its folder can replace it.
        const bool mustAllowAll = isFolder || hasList();
        // At this point next.owner is the new owner, so allow() treats the former one like anybody
        // else. After 0644 he can usually still read as one of the others and needs no entry;
        // after 0600 he is normally listed with 6.
        if (!next.allow(owner, mustAllowAll ? ofOwner : ofOwner & Read))
            next.users[owner] = ofOwner;
    }
    return next == *made || next.giveTo(fresh);
}

// Lists of the original are not taken over, only its mode, cut by the umask. If the new folder has
// given the copy a list, chmod() sets that list's limit, so the most that any member had in the
// original bounds everybody in it.
bool Permissions::giveToCopy(const Descriptor& copy, const std::optional<Permissions>& folder) const
{
    const auto made = of(copy);
    if (!made)
        return false;
    auto next = *this;
    next.users.clear();
    next.groups.clear();
    next.listOfNewItems = made->listOfNewItems;
    const auto usual = ~maskOfNewItems();
    // With the umask 022, 0666 becomes 0644. The group escapes this cut if it is the same as the
    // original's and may write into the shared folder.
    next.ofOthers &= usual;
    const bool isForGroup = folder && (folder->ofGroup & Write) && made->group == group;
    if (!isForGroup)
        next.ofGroup &= usual >> 3;
    // If the copy has got a list from its new folder, that decides who may use it, as far as the original was open to
    // anybody but its owner.
    const bool isGiven = made->hasList()
        ? isSetIfPossible(::chmod(pathOf(copy).c_str(), next.mode() | mode_t(mostOfAnyMember() << 3)))
        : next.giveTo(copy);
    // Must come last, because shareItem() starts from the rights that the copy has on the disk by
    // then.
    if (isGiven && folder)
        folder->shareItem(copy);
    return isGiven;
}

void Permissions::shareItem(const Descriptor& fresh) const
{
    const auto now = of(fresh);
    if (!now || !(now->ofOwner & Write) || (special & S_ISVTX))  // there, everybody can only replace his own items
        return;
    auto next = *now;
    // Adds Write only to those who can already read the item and may write into the folder. In a
    // folder with 0775, a file of the same group goes from 0644 to 0664: others cannot write
    // there, so they gain nothing.
    const auto open = [](uint8_t ofFolder, uint8_t& rights) {
        if ((ofFolder & Write) && (rights & Read))
            rights |= Write;
    };
    // Tries to move the item to the folder's group if it only has this user's current one. If it
    // stays in another group, the members of that are judged by what the folder gives to others.
    const bool isForGroup = now->group == group
        || (now->group == ::getegid() && (ofGroup & Write) && ::chown(pathOf(fresh).c_str(), uid_t(-1), group) == 0);
    open(isForGroup ? ofGroup : ofOthers, next.ofGroup);
    open(ofOthers, next.ofOthers);
    for (const auto& [user, rights] : users) {
        // An entry in the list overrides what a user has through groups, so a new one starts with
        // at least the Read that he was found to have. An existing entry is kept and only widened.
        if ((rights & Write) && user != now->owner && now->allow(user, Read))
            open(rights, next.users.try_emplace(user, now->ofOthers | Read).first->second);
    }
    for (const auto& [other, rights] : groups) {
        // A group that is not listed yet can be added only if others can read, as its entry starts
        // with their rights.
        if ((rights & Write) && ((now->ofOthers & Read) || now->groups.contains(other)))
            open(rights, next.groups.try_emplace(other, now->ofOthers).first->second);
    }
    if (next != *now)
        next.giveTo(fresh);
}
