#include "platform/base/HeldFolder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <string>

namespace fs = std::filesystem;

namespace {

constexpr int asFolder = O_PATH | O_DIRECTORY | O_CLOEXEC;
constexpr mode_t ofOthers = S_IRWXG | S_IRWXO;

// The owner that the disk shows for what this user creates in the folder; -1 if he cannot create anything there.
uid_t ownerOfNewItems(const fs::path& folder)
{
    auto name = (folder / ".corvina-owner-XXXXXX").string();
    const Descriptor file(::mkostemp(name.data(), O_CLOEXEC));
    if (!file.isOpen())
        return uid_t(-1);
    ::unlink(name.c_str());
    // Asks the open file: somebody else may already have put another one in its place.
    struct stat made {};
    return ::fstat(file.get(), &made) == 0 ? made.st_uid : uid_t(-1);
}

bool isOfUser(uid_t owner, const fs::path& folder) { return owner == ::geteuid() || owner == ownerOfNewItems(folder); }

}  // namespace

HeldFolder::HeldFolder(const fs::path& path) : m_folder(::open(path.empty() ? "." : path.c_str(), asFolder)) {}

HeldFolder HeldFolder::folder(const fs::path& inner) const
{
    HeldFolder found;
    found.m_folder = Descriptor(::openat(m_folder.get(), ".", asFolder));
    for (const auto& name : inner) {
        if (name.empty() || name == ".")
            continue;
        const bool leadsOut = name == ".." || name.is_absolute();
        found.m_folder =
            Descriptor(leadsOut ? -1 : ::openat(found.m_folder.get(), name.c_str(), asFolder | O_NOFOLLOW));
        if (leadsOut)
            errno = EINVAL;
        if (!found.isOpen())
            break;
    }
    return found;
}

bool HeldFolder::make(const fs::path& name, mode_t mode) const
{
    return ::mkdirat(m_folder.get(), name.c_str(), mode) == 0;
}

fs::path HeldFolder::path() const { return "/proc/self/fd/" + std::to_string(m_folder.get()); }

bool HeldFolder::has(const fs::path& name) const
{
    struct stat item {};
    return ::fstatat(m_folder.get(), name.c_str(), &item, AT_SYMLINK_NOFOLLOW) == 0;
}

std::vector<fs::path> HeldFolder::members(std::error_code& error) const
{
    // A range-based loop would throw if the disk fails half-way.
    std::vector<fs::path> names;
    for (fs::directory_iterator member(path(), error); !error && member != end(member); member.increment(error))
        names.push_back(member->path().filename());
    return names;
}

bool HeldFolder::isOwn() const
{
    struct stat folder {};
    return ::fstat(m_folder.get(), &folder) == 0 && isOfUser(folder.st_uid, path());
}

HeldFolder HeldFolder::ownFolder(const fs::path& name) const
{
    if (!make(name, S_IRWXU) && errno != EEXIST)
        return {};
    auto own = folder(name);
    if (!own.isOpen() || (own.isOwn() && own.closeToOthers()))
        return own;
    errno = EACCES;
    return {};
}

bool HeldFolder::closeToOthers() const
{
    struct stat folder {};
    if (::fstat(m_folder.get(), &folder) != 0)
        return false;
    // Disks without permissions refuse this or ignore it.
    return !(folder.st_mode & ofOthers) || ::chmod(path().c_str(), folder.st_mode & 07777 & ~ofOthers) == 0
        || errno == EPERM || errno == ENOTSUP;
}

std::error_code HeldFolder::moveTo(const HeldFolder& target, const fs::path& name) const
{
    if (::renameat2(m_folder.get(), name.c_str(), target.m_folder.get(), name.c_str(), RENAME_NOREPLACE) == 0)
        return {};
    if (errno != EINVAL)
        return lastError();
    // Some file systems do not support RENAME_NOREPLACE.
    if (target.has(name))
        return std::make_error_code(std::errc::file_exists);
    return ::renameat(m_folder.get(), name.c_str(), target.m_folder.get(), name.c_str()) == 0 ? std::error_code()
                                                                                              : lastError();
}

void HeldFolder::remove(const fs::path& name) const { remove(name, 0); }

void HeldFolder::remove(const fs::path& name, int depth) const
{
    const auto inner = folder(name);
    if (inner.isOpen() && depth < deepestFolder) {
        std::error_code error;
        fs::permissions(inner.path(), fs::perms::owner_all, fs::perm_options::add, error);
        for (const auto& member : inner.members(error))
            inner.remove(member, depth + 1);
    }
    ::unlinkat(m_folder.get(), name.c_str(), inner.isOpen() ? AT_REMOVEDIR : 0);
}

fs::path behindLinks(fs::path path, std::error_code& error)
{
    constexpr int mostLinks = 40;
    constexpr uid_t administrator = 0;
    for (int links = 0; links < mostLinks; ++links) {
        const Descriptor link(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat item {};
        char text[PATH_MAX];
        const auto length = link.isOpen() ? ::readlinkat(link.get(), "", text, sizeof(text)) : -1;
        if (length <= 0 || ::fstat(link.get(), &item) != 0)
            return path;
        const fs::path target(std::string(text, size_t(length)));
        const bool staysInFolder = !target.has_parent_path() && target != "..";
        const auto folder = path.has_parent_path() ? path.parent_path() : fs::path(".");
        if (!staysInFolder && item.st_uid != administrator && !isOfUser(item.st_uid, folder))
            return path;
        path = path.parent_path() / target;
    }
    error = std::make_error_code(std::errc::too_many_symbolic_link_levels);
    return path;
}
