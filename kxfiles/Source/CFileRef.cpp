/*
 * Holds a path as text with a flag for folders, and converts it from and to HFS and Windows paths,
 * file URLs, volume and node numbers, and property lists. Most setters end in setAndFollow(),
 * which removes slashes at the end and then replaces a symbolic link by its target. An empty path
 * is the invalid state, and setters that can't use their input leave the object in it. The item
 * need not exist: nothing about it is stored but the path and the flag, so questions such as
 * Exists() go to the disk each time.
 */
#include "kxfiles/Source/CFileRef.h"

#include <pwd.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include "kxfiles/Source/FileAlias.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Links.h"
#include "platform/base/OpenFile.h"
#include "platform/base/PercentCodes.h"
#include "platform/base/TextEncoding.h"

namespace {

constexpr size_t kLongestComparedExtension = 19;
// These keys are part of the saved data. With other names, SetFromPList() would not find what was
// stored before.
constexpr const char* kURLKey = "CFileRef_URL";
constexpr const char* kAliasKey = "CFileRef_Alias";

// lstat describes a link itself, not its target, which is how ResolveAlias() recognizes one.
bool readEntry(const std::string& path, struct stat& entry)
{
    return !path.empty() && lstat(path.c_str(), &entry) == 0;
}

// The home folder of the named user, or of the current one for an empty name.
std::optional<std::string> homeFolder(const std::string& user)
{
    std::vector<char> buffer(16384);
    passwd entry {};
    passwd* found = nullptr;
    if (user.empty())
        getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found);
    else
        getpwnam_r(user.c_str(), &entry, buffer.data(), buffer.size(), &found);
    // pw_dir points into the local buffer, so it is copied into a string here. `found` stays null
    // if there is no such user or the buffer is too small.
    return found ? std::optional<std::string>(found->pw_dir) : std::nullopt;
}

// Windows paths begin with "\" or a drive's letter, which becomes the first folder.
std::string pathOfWindowsPath(std::string path)
{
    std::replace(path.begin(), path.end(), '\\', '/');
    // "C:\a\b" becomes "/C:/a/b", and windowsPath() removes that first slash again.
    return path.size() > 1 && path[1] == ':' ? "/" + path : path;
}

std::string windowsPath(std::string path)
{
    if (path.size() > 2 && path[0] == '/' && path[2] == ':')
        path.erase(0, 1);
    std::replace(path.begin(), path.end(), '/', '\\');
    return path;
}

std::string urlOfPath(const std::string& path, bool isFolder)
{
    // The slash after a folder is what SetFromURLString() takes the folder flag from. The root
    // already ends with one.
    return (path.starts_with('/') ? "file://" : "") + withPercentCodes(path) + (isFolder && path != "/" ? "/" : "");
}

std::optional<FSRef> findItem(const FSSpec& spec, bool searchOtherVolumes)
{
    if (auto item = filesystem::itemOf(spec); item || !searchOtherVolumes)
        return item;
    // Another volume matches if it has the same folder number and name, and the first match wins,
    // so this may find a different item than the one once meant.
    for (const auto& volume : filesystem::mountedVolumes()) {
        if (auto item = filesystem::itemOf({ volume.number, spec.parID, spec.name }))
            return item;
    }
    return std::nullopt;
}

}  // namespace

// Copying looks at the disk again. If the path has become a link since the original was set, the
// copy refers to the link's target and differs from the original.
CFileRef::CFileRef(const CFileRef& other) : m_path(other.m_path), m_isFolder(other.m_isFolder)
{
    ResolveAlias();
}

// Moving takes the path unchanged and without asking the disk, and leaves the other object
// invalid.
CFileRef::CFileRef(CFileRef&& other) noexcept
    : m_path(std::exchange(other.m_path, {})), m_isFolder(std::exchange(other.m_isFolder, false))
{
}

CFileRef& CFileRef::operator=(const CFileRef& other)
{
    if (this != &other)
        setAndFollow(other.m_path, other.m_isFolder);
    return *this;
}

CFileRef& CFileRef::operator=(CFileRef&& other) noexcept
{
    if (this != &other) {
        m_path = std::exchange(other.m_path, {});
        m_isFolder = std::exchange(other.m_isFolder, false);
    }
    return *this;
}

CFileRef::CFileRef(const FSSpec* spec, bool searchOtherVolumes, bool isFolder)
{
    // Set() with an FSSpec stores the location without following a link, so that is done here.
    if (spec && Set(*spec, searchOtherVolumes, isFolder))
        ResolveAlias();
}

bool CFileRef::setLocation(std::string path, bool isFolder)
{
    m_path = filesystem::withoutSlashesAtEnd(std::move(path));
    m_isFolder = isFolder && IsValid();
    return IsValid();
}

bool CFileRef::setAndFollow(std::string path, bool isFolder)
{
    setLocation(std::move(path), isFolder);
    // The result is ignored because false usually just means that the path is not a link.
    ResolveAlias();
    return IsValid();
}

bool CFileRef::Set(const char* path, bool isFolder)
{
    const std::string given = path ? path : "";
    if (!given.starts_with('~'))
        return setAndFollow(given, isFolder);
    // In "~user/a/b" the slash is at 5, which gives the name "user" and the rest "a/b". For "~"
    // alone, the limits to the string's size give an empty name, meaning the current user, and an
    // empty rest.
    const auto slash = std::min(given.find('/'), given.size());
    const auto home = homeFolder(given.substr(1, slash - 1));
    if (!home)
        return setLocation({}, false);
    const auto rest = given.substr(std::min(slash + 1, given.size()));
    return rest.empty() ? setAndFollow(*home, true) : setAndFollow(*home + "/" + rest, isFolder);
}

bool CFileRef::Set(const char* path, tPathStyle style, bool isFolder)
{
    // Only POSIX paths can begin with "~" for a home folder; the other styles are converted as
    // they are.
    if (!path || style == kPathStylePOSIX)
        return Set(path, isFolder);
    return setAndFollow(
        style == kPathStyleHFS ? filesystem::pathOfHFSPath(path) : pathOfWindowsPath(path), isFolder);
}

bool CFileRef::Set(const char* folder, const char* name)
{
    if (!folder || !name)
        return Set(folder, true);
    return Set(filesystem::join(folder, name).c_str(), false);
}

bool CFileRef::Set(const CFileRef& other, bool isFolder)
{
    return setAndFollow(other.m_path, isFolder);
}

bool CFileRef::Set(const FSRef& item)
{
    return setAndFollow(item.path, item.isFolder);
}

bool CFileRef::Set(int16_t volume, int32_t node, std::string_view name)
{
    Invalidate();
    auto item = filesystem::itemWithNumber(volume, node);
    // With a name, `node` is the number of the folder that contains the item; without one, it is
    // the item's own.
    if (item && !name.empty())
        item = filesystem::itemAt(filesystem::join(item->path, filesystem::exchangeSeparators(name)));
    return item && Set(*item);
}

bool CFileRef::Set(const FSSpec& spec, bool searchOtherVolumes, bool isFolder)
{
    Invalidate();
    if (const auto item = findItem(spec, searchOtherVolumes))
        return setLocation(item->path, item->isFolder);
    const auto name = filesystem::exchangeSeparators(spec.name);
    const auto folder = filesystem::itemOf({ spec.vRefNum, spec.parID, {} });
    // The item doesn't exist, so its path is put together from its folder and name, and can be
    // used to create it. If the folder is unknown too, only the name remains, a relative path for
    // which Exists() returns false.
    return setLocation(folder ? filesystem::join(folder->path, name) : name, isFolder);
}

bool CFileRef::SetFromHFSPath(const char* path, bool isFolder)
{
    const auto decoded = path ? decodeLegacyText(path) : std::nullopt;
    return setAndFollow(decoded ? filesystem::pathOfHFSPath(*decoded) : "", isFolder);
}

bool CFileRef::SetFromURLString(const std::string& url)
{
    std::string_view path = url;
    for (const std::string_view start : { "file://localhost/", "file:///", "file:/" }) {
        if (path.size() >= start.size() && strncasecmp(path.data(), start.data(), start.size()) == 0) {
            path.remove_prefix(start.size() - 1);
            break;
        }
    }
    // A URL that still has a scheme or a host is not a local file.
    const auto firstComponent = path.substr(0, path.find('/'));
    const bool isElsewhere = firstComponent.find(':') != std::string_view::npos || path.starts_with("//");
    // The query and fragment are cut off before decoding, so that an encoded "?" or "#" remains
    // part of the name.
    const auto decoded = isElsewhere ? std::nullopt : pathWithoutPercentCodes(path.substr(0, path.find_first_of("?#")));
    return setAndFollow(decoded.value_or(""), decoded && decoded->ends_with('/'));
}

void CFileRef::Invalidate()
{
    m_path.clear();
    m_isFolder = false;
}

std::string CFileRef::CopyFileSystemPath(tPathStyle style) const
{
    switch (style) {
    case kPathStylePOSIX:
        return m_path;
    case kPathStyleHFS:
        return filesystem::hfsPath(m_path);
    default:
        return windowsPath(m_path);
    }
}

std::string CFileRef::GetFileName() const
{
    return filesystem::lastComponent(m_path);
}

std::string CFileRef::CopyFileName() const
{
    return m_path == "/" ? m_path : GetFileName();
}

std::string CFileRef::GetHFSFileName() const
{
    return FSSpec(*this).name;
}

std::optional<std::string> CFileRef::GetExtension() const
{
    const auto name = isAbsolute() ? GetFileName() : std::string();
    // "a.tar.gz" gives "gz", and "a." gives an empty extension, which differs from none. A
    // relative path has no extension here.
    const auto point = name.find_last_of('.');
    return point == std::string::npos ? std::nullopt : std::optional(name.substr(point + 1));
}

bool CFileRef::HasExtension(std::string_view extension) const
{
    if (extension.empty())
        return false;
    if (extension.starts_with('.'))
        extension.remove_prefix(1);
    const auto own = GetExtension();
    return own && own->size() <= kLongestComparedExtension && own->size() <= extension.size()
        && strncasecmp(own->data(), extension.data(), own->size()) == 0;
}

bool CFileRef::Exists() const
{
    struct stat entry {}, target {};
    if (!isAbsolute() || !readEntry(m_path, entry))
        return false;
    // A link whose target is missing doesn't count as existing. One with the sticky bit does,
    // without a look at its target.
    const bool needsTarget = S_ISLNK(entry.st_mode) && !(entry.st_mode & S_ISVTX);
    return !needsTarget || stat(m_path.c_str(), &target) == 0;
}

bool CFileRef::IsFile() const
{
    struct stat entry {};
    // Whatever is not a folder counts as a file, including devices and links that could not be
    // followed.
    return isAbsolute() && readEntry(m_path, entry) && !S_ISDIR(entry.st_mode);
}

bool CFileRef::IsFolder() const
{
    struct stat entry {};
    return isAbsolute() && readEntry(m_path, entry) && S_ISDIR(entry.st_mode);
}

bool CFileRef::IsRoot() const
{
    struct stat own {}, above {};
    CFileRef parent(*this);
    parent.SetToParent();
    // A root is on another device than the folder above it, as a mounted disk is, or is the same
    // item as that folder.
    return isAbsolute() && readEntry(m_path, own) && readEntry(parent.m_path, above)
        && (own.st_dev != above.st_dev || own.st_ino == above.st_ino);
}

bool CFileRef::PathContains(const CFileRef& other) const
{
    if (!isAbsolute() || !other.isAbsolute() || m_path.size() > other.m_path.size())
        return false;
    // Other volumes also have paths that begin with "/", but don't count as contents of the
    // startup volume.
    if (m_path == "/")
        return !isBelowVolumesFolder(other.m_path);
    // Case is ignored, and the match must end at a slash or at the end: "/a/b" contains "/a/b/c"
    // and itself, but not "/a/bc".
    return strncasecmp(m_path.c_str(), other.m_path.c_str(), m_path.size()) == 0
        && (m_path.size() == other.m_path.size() || other.m_path[m_path.size()] == '/');
}

bool CFileRef::operator==(const CFileRef& other) const
{
    if (!IsValid() || !other.IsValid())
        return false;
    struct stat own {}, others {};
    // If both exist, device and inode decide, so two hard links to one file are equal though their
    // paths differ. Otherwise the paths and folder flags must match exactly.
    if (readEntry(m_path, own) && readEntry(other.m_path, others))
        return own.st_dev == others.st_dev && own.st_ino == others.st_ino;
    return m_path == other.m_path && m_isFolder == other.m_isFolder;
}

int16_t CFileRef::GetVolumeRefNumber() const
{
    auto item = filesystem::itemAt(m_path);
    // An item that doesn't exist yet is assigned to the volume of its parent folder.
    if (!item)
        item = filesystem::itemAt(filesystem::parentPath(m_path));
    return item ? filesystem::volumeOfPath(item->path).number : FSSpec::kNoVolume;
}

int32_t CFileRef::GetNodeID() const
{
    const auto item = filesystem::itemAt(m_path);
    return item ? filesystem::numberOf(*item) : FSSpec::kNoFolder;
}

int32_t CFileRef::GetParentID() const
{
    CFileRef parent(*this);
    return parent.SetToParent() && parent.IsFolder() ? parent.GetNodeID() : FSSpec::kNoFolder;
}

int32_t CFileRef::GetDirectoryID() const
{
    const auto item = filesystem::itemAt(m_path);
    if (!item)
        return FSSpec::kNoFolder;
    return item->isFolder ? filesystem::numberOf(*item) : GetParentID();
}

bool CFileRef::GetFSRef(FSRef* item) const
{
    // `item` is left unchanged if nothing is found.
    const auto found = isAbsolute() ? filesystem::itemAt(m_path) : std::nullopt;
    if (found)
        *item = *found;
    return found.has_value();
}

CFileRef::operator FSRef() const
{
    return filesystem::itemAt(m_path).value_or(FSRef());
}

bool CFileRef::GetFSSpec(FSSpec* spec) const
{
    if (IsValid())
        *spec = filesystem::specOfPath(m_path);
    return IsValid();
}

CFileRef::operator FSSpec() const
{
    FSSpec spec;
    GetFSSpec(&spec);
    return spec;
}

bool CFileRef::CheckVRefNum(const FSSpec& spec, bool searchOtherVolumes)
{
    return findItem(spec, searchOtherVolumes).has_value();
}

bool CFileRef::AddToPath(const char* name, bool isFolder)
{
    // The object becomes invalid instead of keeping its old path, so that a caller who ignores the
    // result doesn't go on with the folder itself.
    if (!name || !IsValid())
        return setLocation({}, false);
    return setAndFollow(filesystem::join(m_path, name), isFolder);
}

bool CFileRef::AddToPath(const CFileRef& other)
{
    // Only the last component of `other` is added. The temporary string lives until the call has
    // returned, so its pointer stays valid that long.
    return AddToPath(other.IsValid() ? other.CopyFileName().c_str() : nullptr, other.m_isFolder);
}

bool CFileRef::AddHFSNameToPath(const char* name, bool isFolder)
{
    // Without an existing folder there are no numbers to search with, so the name is added as it
    // is.
    if (!name || !Exists())
        return AddToPath(name, isFolder);
    const auto decoded = decodeLegacyText(name);
    if (!decoded)
        return setLocation({}, false);
    const FSSpec inFolder { GetVolumeRefNumber(), GetDirectoryID(), *decoded };
    if (filesystem::itemOf(inFolder))
        return Set(inFolder, false, isFolder);
    return AddToPath(filesystem::exchangeSeparators(*decoded).c_str(), isFolder);
}

bool CFileRef::ReplaceName(const char* name, bool isFolder)
{
    if (!name || !IsValid())
        return setLocation({}, false);
    return setAndFollow(filesystem::join(filesystem::parentPath(m_path), name), isFolder);
}

bool CFileRef::ReplaceName(const CFileRef& other)
{
    return ReplaceName(other.IsValid() ? other.CopyFileName().c_str() : nullptr, other.m_isFolder);
}

bool CFileRef::ReplaceExtensionBy(std::string_view extension)
{
    if (extension.starts_with('.'))
        extension.remove_prefix(1);
    auto name = GetFileName();
    if (name.empty())
        return IsValid();
    const auto point = name.find_last_of('.');
    // With "pdf", both "a.txt" and "a" become "a.pdf"; with an empty extension, "a.txt" becomes
    // "a". If there is no point, min() keeps the whole name.
    if (extension.empty())
        name.resize(std::min(point, name.size()));
    else if (point == std::string::npos)
        name.append(".").append(extension);
    else if (point + 1 < name.size())
        name.replace(point + 1, std::string::npos, extension);
    return ReplaceName(name.c_str(), false);
}

bool CFileRef::SetToParent()
{
    return setAndFollow(filesystem::parentPath(m_path), true);
}

bool CFileRef::ResolveAlias()
{
    // The user must not wait for a disk that hangs only because its file is named somewhere.
    struct stat entry {};
    if (isPathOfDescriptor(m_path))
        return false;
    // isThere() must come before readEntry(), whose lstat could block on a hanging disk.
    if ((isAbsolute() && !isThere(m_path)) || !readEntry(m_path, entry) || !S_ISLNK(entry.st_mode))
        return false;
    const auto target = realPathToRead(m_path);
    // If the target can't be determined, the path of the link is kept. The folder flag is set
    // afterwards, because only the target's path tells what it is.
    if (!target || !setLocation(*target, false))
        return false;
    m_isFolder = IsFolder();
    if (!m_isFolder)
        rememberLinkedFile(m_path);
    return true;
}

plist::Value CFileRef::CreatePList(bool withAlias) const
{
    plist::Dictionary list;
    if (IsValid())
        list[kURLKey] = urlOfPath(m_path, m_isFolder);
    FSRef item;
    // The URL above is stored even for an item that doesn't exist, but an alias needs one on the
    // disk.
    if (withAlias && GetFSRef(&item)) {
        // An archive of a single object, whose values are at the archive's top level.
        plist::Dictionary top;
        FileAlias::initWithFSRef(item).encodeWithCoder(top);
        const plist::Dictionary archive {
            {"$version", 100000}, {"$archiver", "NSKeyedArchiver"}, {"$top", top}, {"$objects", plist::List {"$null"}}};
        list[kAliasKey] = plist::write(archive, plist::Format::Binary);
    }
    return list;
}

std::vector<uint8_t> CFileRef::CreateBinaryPList(bool withAlias) const
{
    return plist::write(CreatePList(withAlias), plist::Format::Binary);
}

bool CFileRef::SetFromPList(const plist::Value& list, bool useAlias)
{
    Invalidate();
    if (const auto* stored = useAlias ? list[kAliasKey].data() : nullptr) {
        const auto alias = FileAlias::initWithCoder(plist::read(*stored)["$top"]);
        const auto path = alias ? alias->filePath() : std::nullopt;
        // The alias counts only if its path leads to an existing item; otherwise the URL decides.
        // If that is missing too, the empty text leaves the object invalid.
        if (const auto item = path ? filesystem::itemAt(*path) : std::nullopt)
            return Set(*item);
    }
    const auto* url = list[kURLKey].text();
    return SetFromURLString(url ? *url : "");
}

bool CFileRef::SetFromBinaryPList(std::span<const uint8_t> data, bool useAlias)
{
    return SetFromPList(plist::read(data), useAlias);
}

void CFileRef::Trace() const
{
    if (IsValid())
        std::printf("%s (state: %s)", m_path.c_str(), Exists() ? "existing" : "not existing");
    else
        std::printf("(invalid)");
}
