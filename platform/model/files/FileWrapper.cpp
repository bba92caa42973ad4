#include "platform/model/files/FileWrapper.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <optional>

#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/ItemsOnDisk.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Links.h"
#include "platform/base/Log.h"
#include "platform/base/Permissions.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileNameLength.h"
#include "platform/model/files/ReplaceFolder.h"

namespace fs = std::filesystem;

namespace {

QString comparable(const QString& name)
{
    return name.normalized(QString::NormalizationForm_C).toCaseFolded();
}

// The name of a file of the user in a package. If it is not UTF-8, it is read as Latin-1: thousands would otherwise
// have the same one, and each a higher number.
QString nameOfMember(const fs::path& file)
{
    const std::string bytes = file.filename();
    const auto name = QString::fromStdString(bytes);
    return name.toStdString() == bytes ? name : QString::fromLatin1(bytes);
}

}  // namespace

std::shared_ptr<FileWrapper> FileWrapper::member(const QString& name) const
{
    const auto found = m_members.find(name);
    return found == m_members.end() ? nullptr : found->second;
}

std::shared_ptr<FileWrapper> FileWrapper::memberWithEquivalentName(const QString& name) const
{
    if (auto same = member(name))
        return same;
    const auto equivalent = m_equivalentNames.constFind(name.normalized(QString::NormalizationForm_C));
    return equivalent == m_equivalentNames.constEnd() ? nullptr : member(*equivalent);
}

QString FileWrapper::add(const QString& preferredName, std::shared_ptr<FileWrapper> member)
{
    const auto name = freeName(fileName(preferredName));
    insert(name, std::move(member));
    return name;
}

QString FileWrapper::freeName(const QString& wanted) const
{
    auto name = wanted;
    for (int number = 2; m_takenNames.contains(comparable(name)) || m_members.contains(name); ++number) {
        const auto ending = QStringLiteral(" %1").arg(number);
        name = shortened(wanted, longestFileName - ending.size()) + ending;
    }
    return name;
}

void FileWrapper::addFromDisk(const fs::path& item)
{
    auto member = std::make_shared<FileWrapper>(QByteArray());
    member->m_source = item;
    // Do not reserve the name: the user may have both "Notes.txt" and "notes.txt".
    m_members[freeName(nameOfMember(item))] = std::move(member);
}

void FileWrapper::leaveOut(const QString& name) { m_members.erase(name); }

void FileWrapper::insert(const QString& name, std::shared_ptr<FileWrapper> member)
{
    m_takenNames.insert(comparable(name));
    m_equivalentNames.insert(name.normalized(QString::NormalizationForm_C), name);
    m_members[name] = std::move(member);
}

QString FileWrapper::fileName(const QString& name)
{
    return QString::fromStdString(nameForAnyDisk(shortened(name, longestFileName).toStdString()));
}

// ---- Reading ----

class FileWrapper::Reading {
public:
    explicit Reading(const Choice& isWanted) : m_isWanted(isWanted) {}

    // `name` is the path relative to the top folder.
    std::shared_ptr<FileWrapper> read(const Descriptor& item, const QString& name, int depth, std::error_code& error)
    {
        struct stat status {};
        if (!item.isOpen() || ::fstat(item.get(), &status) != 0) {
            error = lastError();
            return nullptr;
        }
        if (!S_ISDIR(status.st_mode))
            return readContents(item, status, error);
        if (depth > largest::nestedFolders) {
            error = std::make_error_code(std::errc::not_supported);
            return nullptr;
        }
        const HeldFolder held(pathOf(item));
        auto folder = std::make_shared<FileWrapper>();
        folder->m_state = FileState(status);
        const auto members = held.members(error);
        if (error)  // reading a member would reset it
            return nullptr;
        for (const auto& member : members) {
            const auto memberName = QString::fromStdString(member);
            const auto path = name.isEmpty() ? memberName : name + '/' + memberName;
            const auto inner = held.item(member);
            if (!isFileOrFolder(inner) || (m_isWanted && !m_isWanted(path)))
                continue;
            auto contents = read(inner, path, depth + 1, error);
            if (!contents)
                return nullptr;
            folder->insert(memberName, std::move(contents));
        }
        return folder;
    }

private:
    static bool isFileOrFolder(const Descriptor& item)
    {
        struct stat status {};
        return ::fstat(item.get(), &status) == 0 && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode));
    }

    std::shared_ptr<FileWrapper> readContents(const Descriptor& item, const struct stat& status, std::error_code& error)
    {
        auto contents = contentsOfFile(pathOf(item), m_room, &error);
        if (!contents)
            return nullptr;
        m_room -= contents->size();
        auto file = std::make_shared<FileWrapper>(std::move(*contents));
        file->m_state = FileState(status);
        return file;
    }

    const Choice& m_isWanted;
    qint64 m_room = largest::package;
};

std::shared_ptr<FileWrapper> FileWrapper::read(const fs::path& path, std::error_code& error, const Choice& isWanted)
{
    error.clear();
    const auto open = [&] { return Descriptor(::open(path.c_str(), O_PATH | O_CLOEXEC)); };
    auto item = open();
    if (!item.isOpen()) {
        recoverReplacedFolders(fs::absolute(path, error).parent_path());
        item = open();
    }
    auto limits = HeldFolder(pathOf(item)).limitsIfShared();
    auto package = Reading(isWanted).read(item, {}, 0, error);
    if (package)
        package->m_limitsOnDisk = std::move(limits);
    return package;
}

std::shared_ptr<FileWrapper> FileWrapper::readToImport(const QString& path, std::error_code& error)
{
    const fs::path place = path.toStdString();
    auto found = followLinks(place, LinkUse::Read);
    if (found.error == std::errc::no_such_file_or_directory) {
        recoverReplacedFolders(fs::absolute(place, error).parent_path());
        found = followLinks(place, LinkUse::Read);
    }
    error = found.error;
    return found.item.isOpen() ? read(pathOf(found.item), error) : nullptr;
}

// ---- Writing ----

// Whether read() would accept the tree.
std::error_code FileWrapper::checkLimits(qint64& room, int depth) const
{
    if (m_isDirectory && depth > largest::nestedFolders)
        return std::make_error_code(std::errc::not_supported);
    const bool isMade =
        !m_pendingContents.valid() || m_pendingContents.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    room -= isMade ? contents().size() : 0;
    if (room < 0)
        return std::make_error_code(std::errc::file_too_large);
    for (const auto& [name, member] : m_members)
        if (const auto error = member->checkLimits(room, depth + 1))
            return error;
    return {};
}

// Whether the folder is empty, or may be an earlier version of the package: they have a member in common, apart from
// the "Z" in the names of compressed ones. The user's own files can have any names, such as those of his home folder.
bool FileWrapper::isLike(const HeldFolder& former) const
{
    const auto plain = [](QString name) { return comparable(name.remove('Z')); };
    std::error_code error;
    const auto names = former.members(error);
    QSet<QString> own;
    for (const auto& [name, member] : m_members)
        if (!member->isFromDisk())
            own.insert(plain(name));
    return !error && (names.empty() || std::ranges::any_of(names, [&](const auto& name) {
        return own.contains(plain(QString::fromStdString(name)));
    }));
}

class FileWrapper::Writing {
public:
    // `place` is what the new tree will replace, or empty. `around` has the permissions that several people share:
    // those of the former tree or, if there is none, of its folder. `original` is the package that contains the user's
    // files. `isCopy`: it stays beside the new one.
    Writing(
        const fs::path& place, const fs::path& around, const fs::path& original, bool isCopy, const Progress& progress)
        : m_place(place), m_isCopy(isCopy)
    {
        m_copying.within = original;
        m_copying.leavesOutLinks = true;
        m_copying.leavesOutUnreadable = isCopy;
        m_copying.leftOut = &m_itemsLeftOut;
        m_copying.replacesOriginal = !isCopy;
        m_copying.sharedIn = Permissions::of(around);
        if (progress) {
            m_copying.progress = [progress](const fs::path& file, int percent) {
                progress(QString::fromStdString(file.filename()), percent);
            };
        }
    }

    // `folder` will contain the package. `items` receives those that are taken along.
    std::error_code writePackage(const FileWrapper& package, const HeldFolder& folder, const fs::path& path,
        const fs::path& former, FormerItems& items)
    {
        m_fresh = path;
        m_limits = package.m_limits;
        m_around = m_limits.empty() ? std::vector<Permissions>() : folder.permissions();
        auto& limits = package.m_limitsOnDisk = folder.limitsIfShared();
        auto error = write(package, path, former);
        if (const auto own = Permissions::of(path); own && !limits.empty())
            limits.insert(limits.begin(), *own);
        std::ranges::transform(m_itemsLeftOut, std::back_inserter(m_leftOut), known);  // before the package moves
        // Somebody else has replaced the whole original. His package has the files: the user can save again.
        if (!error && m_isCopy && !m_itemsLeftOut.empty() && HeldFolder(m_copying.within).place().empty()) {
            m_failed = m_itemsLeftOut.front();
            error = std::make_error_code(std::errc::no_such_file_or_directory);
        }
        items = std::move(m_items);
        return error;
    }

    // The new item gets the permissions of `former` or, if that does not exist, those of its new folder. These are
    // `ofFolder`, or the system's default for nullopt.
    std::error_code write(const FileWrapper& tree, const fs::path& path, const fs::path& former,
        std::optional<Permissions> ofFolder = std::nullopt)
    {
        if (tree.isFromDisk())
            return takeAlong(tree.m_source, path);
        auto access = Permissions::of(former);
        if (!access || access->isFolder != tree.isDirectory())
            access = tree.isDirectory() || !ofFolder ? std::move(ofFolder) : ofFolder->ofFileInside();
        const auto error =
            tree.isDirectory() ? writeFolder(tree, path, former, access) : writeFile(tree.contents(), path, access);
        struct stat status {};
        if (!error && ::lstat(path.c_str(), &status) == 0)
            tree.m_state = FileState(status);
        return error;
    }

    // The path of an item as the user knows it: not through a HeldFolder.
    static QString known(const fs::path& item)
    {
        std::error_code unknown;
        const auto folder = fs::canonical(item.parent_path(), unknown);
        return QString::fromStdString(unknown ? item.filename() : folder / item.filename());
    }
    // `unmoved` is the path of an item in the replaced package.
    QString failed(const fs::path& unmoved) const
    {
        const auto failed = unmoved.empty() ? m_failed : m_copying.within / unmoved;
        return failed.empty() ? QString() : known(failed);
    }
    const QStringList& leftOut() const { return m_leftOut; }

private:
    // Copies an item of the user. A mate may have files in the package that nobody else can read, links that must stay
    // his own, and large files that take time and room: what contains them is moved later.
    std::error_code takeAlong(const fs::path& source, const fs::path& path)
    {
        std::vector<fs::path> copies;
        ItemNumbers originals;
        auto how = m_copying;
        how.sharesContents = isReplaced(source);
        how.notShared = &copies;
        how.taken = &originals;
        how.canBeMoved = how.sharesContents && source.filename() == path.filename()
            && HeldFolder(source.parent_path()).mayMove(source.filename());
        const auto error = copyItem(source, path, how, &m_failed);
        const MovingItem taken {source.lexically_relative(m_copying.within), path.lexically_relative(m_fresh)};
        if (how.sharesContents)
            addFolderOf(taken.item);
        if (how.canBeMoved && error == std::errc::permission_denied) {
            m_failed.clear();
            m_items.moved.push_back(taken);
            return {};
        }
        m_items.deleted.merge(originals);
        for (const auto& file : copies)
            m_items.copied.push_back({file.lexically_relative(m_copying.within),
                file == source ? taken.place : taken.place / file.lexically_relative(source)});
        return error;
    }

    // The folders that contained only items that are taken along are deleted, too.
    void addFolderOf(const fs::path& item)
    {
        const auto folder = item.parent_path();
        if (folder.empty() || !m_foldersWithItems.insert(folder).second)
            return;
        m_items.deleted.insert(HeldFolder(m_copying.within).folder(folder).numberOf(""));
        addFolderOf(folder);
    }

    std::error_code writeFile(
        const QByteArray& contents, const fs::path& path, const std::optional<Permissions>& access) const
    {
        Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        if (!file.isOpen())
            return lastError();
        if (const auto error =
                writeAll(file.get(), {reinterpret_cast<const uint8_t*>(contents.data()), size_t(contents.size())}))
            return error;
        allow(access, file);
        return file.close() ? std::error_code() : lastError();  // some disks only say now that they are full
    }

    std::error_code writeFolder(const FileWrapper& folder, const fs::path& path, const fs::path& former,
        const std::optional<Permissions>& access)
    {
        std::error_code error;
        fs::create_directory(path, error);
        for (const auto& [name, member] : folder.members()) {
            if (error)
                break;
            if (member->m_pendingContents.valid() && member->contents().isEmpty())
                continue;
            const auto nameOnDisk = member->nameOnDisk(name);
            error = write(*member, path / nameOnDisk, former.empty() ? former : former / nameOnDisk, access);
        }
        if (!error)
            allow(access, Descriptor(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)));
        return error;
    }

    void allow(const std::optional<Permissions>& former, const Descriptor& fresh) const
    {
        allowAsFormer(former, fresh);
        const auto now = m_limits.empty() ? std::nullopt : Permissions::of(fresh);
        if (!now)
            return;
        if (const auto closed = now->ofCopy(m_limits.front(), m_limits, m_around); closed != *now)
            closed.giveTo(fresh);
    }

    // Gives the new item the permissions of a former one, if there is any. Some disks have none.
    void allowAsFormer(const std::optional<Permissions>& former, const Descriptor& fresh) const
    {
        if (former && m_isCopy) {
            auto access = *former;  // the original may belong to somebody else, and be closed to this user
            access.ofOwner |= access.isFolder ? Permissions::All : Permissions::Read | Permissions::Write;
            access.giveToCopy(fresh, m_copying.sharedIn);
            return;
        }
        if (former)
            former->giveToSuccessor(fresh);
        if (isNew() && m_copying.sharedIn)
            m_copying.sharedIn->shareItem(fresh);
    }

    bool isNew() const { return m_isCopy || m_place.empty(); }

    // True if the file is in the folder that is being replaced, and will be deleted with it.
    bool isReplaced(const fs::path& source) const
    {
        std::error_code error;
        const auto way = fs::canonical(source.parent_path(), error).lexically_relative(m_place);
        return !error && !way.empty() && *way.begin() != "..";
    }

    const fs::path m_place;
    const bool m_isCopy;
    ItemCopying m_copying;
    fs::path m_fresh;  // the new package
    std::vector<Permissions> m_limits;
    std::vector<Permissions> m_around;  // of the folders above the package
    FormerItems m_items;
    std::set<fs::path> m_foldersWithItems;
    std::vector<fs::path> m_itemsLeftOut;
    QStringList m_leftOut;
    fs::path m_failed;
};

fs::path FileWrapper::nameOnDisk(const QString& name) const
{
    return name == nameOfMember(m_source) ? m_source.filename() : fs::path(name.toStdString());
}

std::error_code FileWrapper::write(const QString& path, Untaken* untaken, const Progress& progress) const
{
    qint64 room = largest::package;
    if (const auto error = checkLimits(room, 0))
        return error;
    std::error_code unreachable;
    const auto target = behindLinks(path.toStdString(), unreachable);
    if (unreachable)
        return unreachable;
    // Somebody else may exchange it from now on: only what is looked at here is replaced.
    auto replaced = target.folder.item(target.name);
    if (!replaced.isOpen()) {
        recoverReplacedFolders(target.folder.path());
        replaced = target.folder.item(target.name);
    }
    const auto present = HeldFolder::of(replaced);
    // A link from a stranger's archive is the user's own, and can lead to any of his files, or to where programs are
    // loaded from. So it is only followed to an earlier version of the package.
    const bool isBehindLink =
        fs::is_symlink(path.toStdString(), unreachable) && !fs::is_symlink(target.path(), unreachable);
    const bool hasFormer = present.isOpen() && !present.isEmpty();
    if ((m_isDirectory && isBehindLink && !hasFormer) || (present.isOpen() && !isLike(present)))
        return std::make_error_code(std::errc::file_exists);
    auto written = m_written ? *m_written : numbersIn(present);
    std::error_code unknown;
    const auto place = fs::canonical(path.toStdString(), unknown);
    const bool hasOriginal = !m_permissionsFrom.empty();
    const bool isCopy = hasOriginal && (place.empty() || fs::canonical(m_permissionsFrom, unknown) != place);
    // By its path, it could be a folder of somebody else for a moment, who would get the new one opened to himself.
    const auto former = hasOriginal ? m_permissionsFrom : present.isOpen() ? present.path() / "." : place;
    const auto around = isCopy || place.empty() ? target.folder.path() / "." : former;
    Writing writing(place, around, hasOriginal ? m_permissionsFrom : fs::path(path.toStdString()), isCopy, progress);
    fs::path unmoved;
    const auto write = [&](const fs::path& fresh, FormerItems& items) {
        const auto error = writing.writePackage(*this, target.folder, fresh, former, items);
        items.deleted.merge(written);
        return error;
    };
    // A file is no earlier version of a package: somebody else may have given its name to one of the user's own.
    const auto old = Permissions::of(replaced);
    const bool isKept = !m_throwAway && m_isDirectory && old && !old->isFolder;
    const ThrowAway keep = [](const HeldFolder&, const fs::path&) {};
    const auto error = replaceFolder(target, replaced, write, m_mayReplace, isKept ? keep : m_throwAway, &unmoved);
    if (untaken)
        *untaken = {writing.failed(unmoved), writing.leftOut()};
    return error;
}
