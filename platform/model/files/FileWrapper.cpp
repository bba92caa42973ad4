#include "platform/model/files/FileWrapper.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <optional>

#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/Machine.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileNameLength.h"
#include "platform/model/files/ReplaceFolder.h"

namespace fs = std::filesystem;

namespace {

// The limit for nested folders, which no real document reaches.
constexpr int maxDepth = 64;

// Bytes in all files of a document. More is read only if there is memory for it.
constexpr qint64 largestUsual = qint64(1) << 30;

// Rejected by the file systems of USB sticks, which also reject a space at the end.
const auto refusedSigns = QStringLiteral("/\\:*?\"<>|");

QString comparable(const QString& name)
{
    return name.normalized(QString::NormalizationForm_C).toCaseFolded();
}

std::error_code writeFile(const QByteArray& contents, const fs::path& path)
{
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!file.isOpen())
        return lastError();
    if (const auto error =
            writeAll(file.get(), {reinterpret_cast<const uint8_t*>(contents.data()), size_t(contents.size())}))
        return error;
    return file.close() ? std::error_code() : lastError();  // some disks only say now that they are full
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
    const auto wanted = name.normalized(QString::NormalizationForm_C);
    for (const auto& [each, member] : m_members)
        if (each.normalized(QString::NormalizationForm_C) == wanted)
            return member;
    return nullptr;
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
    m_members[freeName(QString::fromStdString(item.filename()))] = std::move(member);
}

void FileWrapper::insert(const QString& name, std::shared_ptr<FileWrapper> member)
{
    m_takenNames.insert(comparable(name));
    m_members[name] = std::move(member);
}

QString FileWrapper::fileName(const QString& name)
{
    auto result = name;
    result.remove(QChar(0));
    for (auto& sign : result)
        if (sign < ' ' || refusedSigns.contains(sign))
            sign = '_';
    result = shortened(result, longestFileName);
    while (result.endsWith(' ') || result.endsWith('.'))
        result.chop(1);
    return result.isEmpty() ? QStringLiteral("_") : result;
}

// ---- Reading ----

class FileWrapper::Reading {
public:
    explicit Reading(const Choice& isWanted) : m_isWanted(isWanted) {}

    // `name` is the path relative to the top folder.
    std::shared_ptr<FileWrapper> read(const fs::path& path, const QString& name, int depth, std::error_code& error)
    {
        const auto status = fs::status(path, error);
        if (error)
            return nullptr;
        if (!fs::is_directory(status))
            return readContents(path, error);
        if (depth > maxDepth) {
            error = std::make_error_code(std::errc::not_supported);
            return nullptr;
        }
        auto folder = std::make_shared<FileWrapper>();
        for (fs::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error)) {
            const auto type = entry->symlink_status(error).type();
            const auto member = QString::fromStdString(entry->path().filename().string());
            const auto memberName = name.isEmpty() ? member : name + '/' + member;
            if ((type != fs::file_type::regular && type != fs::file_type::directory)
                || (m_isWanted && !m_isWanted(memberName)))
                continue;
            auto contents = read(entry->path(), memberName, depth + 1, error);
            if (!contents)
                return nullptr;
            folder->insert(member, std::move(contents));
        }
        return error ? nullptr : folder;
    }

private:
    std::shared_ptr<FileWrapper> readContents(const fs::path& path, std::error_code& error)
    {
        auto contents = contentsOfFile(path, m_room, &error);
        if (!contents)
            return nullptr;
        m_room -= contents->size();
        return std::make_shared<FileWrapper>(std::move(*contents));
    }

    const Choice& m_isWanted;
    qint64 m_room = std::max(largestUsual, qint64(availableMemory() / 2));  // for all files together
};

std::shared_ptr<FileWrapper> FileWrapper::read(const fs::path& path, std::error_code& error, const Choice& isWanted)
{
    error.clear();
    const auto place = fs::absolute(path, error);
    if (error)
        return nullptr;
    if (!fs::exists(place, error))
        recoverReplacedFolders(place.parent_path());
    return Reading(isWanted).read(place, {}, 0, error);
}

// ---- Writing ----

namespace {

constexpr mode_t filePermissions = 0666;

// The permissions of the file or folder at `path`; nullopt if there is none of that kind.
std::optional<mode_t> permissionsOf(const fs::path& path, bool isFolder)
{
    struct stat item {};
    if (::lstat(path.c_str(), &item) != 0 || !(isFolder ? S_ISDIR(item.st_mode) : S_ISREG(item.st_mode)))
        return std::nullopt;
    return item.st_mode & (isFolder ? 07777 : 0777);
}

}  // namespace

class FileWrapper::Writing {
public:
    // `place` is what the new tree will replace. `original` is the package that contains the user's files. `unlocks`:
    // the owner gets write permission.
    Writing(const fs::path& place, const fs::path& original, bool unlocks, const Progress& progress)
        : m_place(place), m_unlocks(unlocks)
    {
        m_copying.within = original;
        m_copying.leavesOutLinks = true;
        if (progress) {
            m_copying.progress = [progress](const fs::path& file, int percent) {
                progress(QString::fromStdString(file.filename()), percent);
            };
        }
    }

    // The new item gets the permissions of `former` or, if that does not exist, those of its new folder. These are
    // `folderMode`, or the system's default for nullopt.
    std::error_code write(const FileWrapper& tree, const fs::path& path, const fs::path& former,
        std::optional<mode_t> folderMode = std::nullopt)
    {
        if (!tree.m_source.empty()) {
            m_copying.sharesContents = isReplaced(tree.m_source);
            return copyItem(tree.m_source, path, m_copying, &m_failed);
        }
        auto mode = permissionsOf(former, tree.isDirectory());
        if (!mode && folderMode)
            mode = tree.isDirectory() ? *folderMode : *folderMode & filePermissions;
        const auto error =
            tree.isDirectory() ? writeMembers(tree, path, former, mode) : writeFile(tree.contents(), path);
        const mode_t ownersRights = tree.isDirectory() ? S_IRWXU : S_IRUSR | S_IWUSR;
        if (!error && mode)
            ::chmod(path.c_str(), m_unlocks ? *mode | ownersRights : *mode);  // some disks have no permissions
        return error;
    }

    const fs::path& failed() const { return m_failed; }

private:
    std::error_code writeMembers(
        const FileWrapper& folder, const fs::path& path, const fs::path& former, std::optional<mode_t> mode)
    {
        std::error_code error;
        fs::create_directory(path, error);
        for (const auto& [name, member] : folder.members()) {
            if (error)
                break;
            const auto nameOnDisk = member->nameOnDisk(name);
            error = write(*member, path / nameOnDisk, former.empty() ? former : former / nameOnDisk, mode);
        }
        return error;
    }

    // True if the file is in the folder that is being replaced, and will be deleted with it.
    bool isReplaced(const fs::path& source) const
    {
        std::error_code error;
        const auto way = fs::canonical(source.parent_path(), error).lexically_relative(m_place);
        return !error && !way.empty() && *way.begin() != "..";
    }

    const fs::path m_place;
    const bool m_unlocks;
    ItemCopying m_copying;
    fs::path m_failed;
};

// The names of the user's own files need not be UTF-8.
fs::path FileWrapper::nameOnDisk(const QString& name) const
{
    const auto source = m_source.filename();
    return QString::fromStdString(source).toStdString() == source ? fs::path(name.toStdString()) : source;
}

std::error_code FileWrapper::write(const QString& path, QString* failed, const Progress& progress) const
{
    std::error_code unknown;
    const auto place = fs::canonical(path.toStdString(), unknown);
    const bool hasOriginal = !m_permissionsFrom.empty();
    const bool isCopy = hasOriginal && (place.empty() || fs::canonical(m_permissionsFrom, unknown) != place);
    const auto& former = hasOriginal ? m_permissionsFrom : place;
    Writing writing(place, hasOriginal ? m_permissionsFrom : fs::path(path.toStdString()), isCopy, progress);
    const auto error = replaceFolder(
        path.toStdString(), [&](const fs::path& fresh) { return writing.write(*this, fresh, former); }, m_mayReplace);
    if (failed) {
        // The user does not know the path of a HeldFolder.
        const auto folder = fs::canonical(writing.failed().parent_path(), unknown);
        *failed = QString::fromStdString(unknown ? writing.failed() : folder / writing.failed().filename());
    }
    return error;
}
