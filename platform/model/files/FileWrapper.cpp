#include "platform/model/files/FileWrapper.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include "platform/base/Descriptor.h"
#include "platform/model/files/ReplaceFolder.h"

namespace fs = std::filesystem;

namespace {

// Folders that lie deeper in each other are no document.
constexpr int maxDepth = 64;

constexpr qsizetype maxNameLength = 255;    // in UTF-8

// By the file systems of USB sticks, which refuse a space at the end, too.
const auto refusedSigns = QStringLiteral("/\\:*?\"<>|");

QString comparable(const QString& name)
{
    return name.normalized(QString::NormalizationForm_C).toCaseFolded();
}

QString shortened(QString name, qsizetype length)
{
    while (name.toUtf8().size() > length)
        name.chop(name.back().isLowSurrogate() ? 2 : 1);
    return name;
}

std::error_code lastError()
{
    return { errno, std::generic_category() };
}

std::shared_ptr<FileWrapper> readFile(const fs::path& path, std::error_code& error)
{
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!file.isOpen() || ::fstat(file.get(), &status) != 0) {
        error = lastError();
        return nullptr;
    }
    QByteArray contents(status.st_size, Qt::Uninitialized);
    qsizetype count = 0;
    while (count < contents.size()) {
        const auto got = ::read(file.get(), contents.data() + count, size_t(contents.size() - count));
        if (got < 0 && errno == EINTR)
            continue;
        if (got <= 0) {
            error = got < 0 ? lastError() : std::make_error_code(std::errc::io_error);
            return nullptr;
        }
        count += got;
    }
    return std::make_shared<FileWrapper>(std::move(contents));
}

std::error_code writeFile(const QByteArray& contents, const fs::path& path)
{
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!file.isOpen())
        return lastError();
    qsizetype count = 0;
    while (count < contents.size()) {
        const auto written = ::write(file.get(), contents.data() + count, size_t(contents.size() - count));
        if (written < 0 && errno != EINTR)
            return lastError();
        count += std::max<qsizetype>(written, 0);
    }
    return file.close() ? std::error_code() : lastError();  // some disks only say now that they are full
}

std::error_code writeTree(const FileWrapper& tree, const fs::path& path)
{
    if (!tree.isDirectory())
        return writeFile(tree.contents(), path);
    std::error_code error;
    fs::create_directory(path, error);
    for (const auto& [name, member] : tree.members()) {
        if (error)
            break;
        error = writeTree(*member, path / name.toStdString());
    }
    return error;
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
    const auto wanted = fileName(preferredName);
    auto name = wanted;
    for (int number = 2; m_takenNames.contains(comparable(name)); ++number) {
        const auto ending = QStringLiteral(" %1").arg(number);
        name = shortened(wanted, maxNameLength - ending.size()) + ending;
    }
    insert(name, std::move(member));
    return name;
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
    result = shortened(result, maxNameLength);
    while (result.endsWith(' ') || result.endsWith('.'))
        result.chop(1);
    return result.isEmpty() ? QStringLiteral("_") : result;
}

std::shared_ptr<FileWrapper> FileWrapper::read(const QString& path, std::error_code& error)
{
    error.clear();
    const auto place = fs::absolute(path.toStdString(), error);
    if (error)
        return nullptr;
    if (!fs::exists(place, error))
        recoverReplacedFolders(place.parent_path());
    return readTree(place, 0, error);
}

std::shared_ptr<FileWrapper> FileWrapper::readTree(const fs::path& path, int depth, std::error_code& error)
{
    const auto status = fs::status(path, error);
    if (error)
        return nullptr;
    if (fs::is_regular_file(status))
        return readFile(path, error);
    if (!fs::is_directory(status) || depth > maxDepth) {
        error = std::make_error_code(std::errc::not_supported);
        return nullptr;
    }
    auto folder = std::make_shared<FileWrapper>();
    for (fs::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error)) {
        const auto type = entry->symlink_status(error).type();
        if (type != fs::file_type::regular && type != fs::file_type::directory)
            continue;
        auto member = readTree(entry->path(), depth + 1, error);
        if (!member)
            return nullptr;
        folder->insert(QString::fromStdString(entry->path().filename().string()), std::move(member));
    }
    return error ? nullptr : folder;
}

std::error_code FileWrapper::write(const QString& path) const
{
    return replaceFolder(path.toStdString(), [this](const fs::path& place) { return writeTree(*this, place); });
}
