#include "corvina/Source/Workspace/Palette/GroupedControl.h"

#include <QBuffer>
#include <QDir>
#include <QImageReader>
#include <QUuid>
#include <algorithm>
#include <utility>

#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/Folders.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Log.h"
#include "platform/base/ReplaceFile.h"
#include "platform/model/application/PictureFormats.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/values/GeometryText.h"

namespace {

constexpr const char* extension = ".mob";
constexpr const char* objectFile = "Object.mobData";
constexpr const char* iconFile = "Icon.tiff";
constexpr const char* infoFile = "Info.plist";
constexpr qint64 largestFile = 64 << 20;

constexpr const char* nameKey = "WsMetaObjectName";
constexpr const char* displayNameKey = "WsMetaObjectDisplayName";
constexpr const char* descriptionKey = "WsMetaObjectDescription";

// What the groups of a folder may have together. Each concert reads all of them when it opens, and keeps them in
// memory. Some kilobytes of a stranger's archive can contain thousands of large ones.
struct Room {
    qint64 bytes = 256 << 20;
    double pixels = 4 * mostPixelsOfIcon;
};

// The paths of the groups in a folder, by name, but no more than the palette can show.
QStringList groupsIn(const QString& folder)
{
    constexpr qsizetype most = 1000;
    QStringList paths;
    std::error_code gone;
    for (const auto& item : visibleItemsIn(folder.toStdString())) {
        const auto path = QString::fromStdString(item.path());
        if (path.endsWith(extension, Qt::CaseInsensitive) && item.is_directory(gone))
            paths.append(path);
    }
    paths.sort(Qt::CaseInsensitive);
    if (paths.size() > most)
        logMessage("Only %d grouped controls in %s are listed.", int(most), qPrintable(folder));
    return paths.mid(0, most);
}

QByteArray readFile(const QString& bundle, const char* name, qint64 mostBytes = largestFile)
{
    return contentsOfFile(bundle + '/' + name, std::min(mostBytes, largestFile)).value_or(QByteArray());
}

// Null if there is none, or no room for it. Those of the user's own groups are small, and always have room.
QImage iconOf(const QString& bundle, Room& room)
{
    constexpr int largestIcon = 512;
    constexpr double smallIcon = 128 * 128;
    constexpr qint64 mostBytes = 8 << 20;
    QBuffer file;
    file.setData(readFile(bundle, iconFile, mostBytes));
    file.open(QIODevice::ReadOnly);
    const QImageReader reader(&file);
    const auto size = isIconFile(reader) ? reader.size() : QSize();
    const double pixels = double(size.width()) * size.height();
    if (size.isEmpty() || (pixels > smallIcon && pixels > room.pixels))
        return {};
    if (pixels > smallIcon)
        room.pixels -= pixels;
    return decodePicture(file.data(), largestIcon);
}

// Empty if there is no picture, or Qt cannot write TIFF files on this machine.
QByteArray tiffOf(const QImage& image)
{
    QByteArray data;
    QBuffer buffer(&data);
    return image.save(&buffer, "TIFF") ? data : QByteArray();
}

QVariantMap infoOf(const QString& bundle)
{
    constexpr qint64 mostBytes = 256 << 10;
    return readPropertyList(readFile(bundle, infoFile, mostBytes)).toMap();
}

// Replaces a file of the group. If it is a link, replaces only that: a group that was copied from somebody else can
// have links to any file of the user.
std::error_code writeFile(const QString& bundle, const char* name, const QByteArray& data)
{
    const HeldFolder folder(bundle.toStdString());
    const auto path = folder.path() / name;
    std::error_code error, ignored;
    if (std::filesystem::is_symlink(path, ignored))
        std::filesystem::remove(path, error);
    return error ? error : replaceFile(path, data.toStdString());
}

std::error_code writeInfo(const QString& bundle, const QVariantMap& info)
{
    return writeFile(bundle, infoFile, writePropertyList(info, PropertyListFormat::Xml));
}

// The data for a drag onto the stage. Throws ArchiveError if the group is damaged, or there is no room for it.
QVariantMap creationOf(const QString& path, bool isFactory, Room& room)
{
    const auto copy = readFile(path, objectFile, room.bytes);
    room.bytes -= copy.size();
    KeyedUnarchiver archive(copy);
    const auto rect = archive.decodeObjectForKey("keyPluginElementsRect").toString();
    const auto size = rectFromText(rect).size();
    if (size.isEmpty())
        throw ArchiveError(QStringLiteral("The archive is damaged: the group has no size."));
    return {
        {"keyPluginElementsRect", rect},
        {"ArchiveData", copy},
        {"Path", path},
        {"SitsOnShelf", archive.decodeBoolForKey("SitsOnShelf")},
        {"Width", float(size.width())},
        {"Height", float(size.height())},
        {"MetaType", true},
        {"MetaFactory", isFactory},
    };
}

// Returns an unused path in the folder for a name that the user has typed. `own` counts as unused.
QString freePath(const QString& folder, const QString& name, const QString& own = {})
{
    auto stem = FileWrapper::fileName(name.trimmed());
    stem.truncate(100);
    if (stem.startsWith('.'))  // it would be hidden
        stem.replace(0, 1, '_');
    auto path = folder + '/' + stem + extension;
    for (int number = 2; path != own && QFileInfo::exists(path); ++number)
        path = folder + '/' + stem + ' ' + QString::number(number) + extension;
    return path;
}

QString stemOf(const QString& path) { return QFileInfo(path).completeBaseName(); }

}  // namespace

QString GroupedControl::userFolder() { return WsPreferences::userApplicationSupportFolder() + '/' + folderName; }

QStringList GroupedControl::factoryFolders()
{
    return {WsPreferences::localApplicationSupportFolder() + '/' + folderName,
        QString::fromStdString(resourceFolder() / folderName)};
}

QString GroupedControl::label() const { return stemOf(path); }

QList<GroupedControl> GroupedControl::inFolder(const QString& folder, bool isFactory, QStringList* damaged)
{
    QList<GroupedControl> found;
    Room room;
    // The smallest first: those that somebody has sent must not take the room of the user's own.
    auto paths = groupsIn(folder);
    const auto sizeOf = [](const QString& path) { return QFileInfo(path + '/' + objectFile).size(); };
    std::ranges::stable_sort(paths, {}, sizeOf);
    for (const auto& path : std::as_const(paths)) {
        const auto info = infoOf(path);
        try {
            found.append({
                .path = path,
                .displayName = info[displayNameKey].toString(),
                .description = info[descriptionKey].toString(),
                .icon = iconOf(path, room),
                .creation = creationOf(path, isFactory, room),
            });
        } catch (const ArchiveError& problem) {
            logMessage("%s: %s", qPrintable(path), problem.what());
            if (damaged)
                damaged->append(path);
        }
    }
    std::ranges::stable_sort(
        found, [](const auto& a, const auto& b) { return a.path.compare(b.path, Qt::CaseInsensitive) < 0; });
    return found;
}

std::error_code GroupedControl::write(
    const QByteArray& copy, const QImage& icon, QString& name, const QString& folder)
{
    std::error_code error;
    std::filesystem::create_directories(folder.toStdString(), error);
    if (error)
        return error;
    const auto path = freePath(folder, name);
    name = stemOf(path);
    const auto uuid = QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
    const QVariantMap info {
        {nameKey, name},
        {descriptionKey, ""},
        {"WsMetaObjectShouldLocalizeName", false},
        {"CFBundleIdentifier", "com.korvan.corvina.groupedcontrol." + uuid},
        {"CFBundleName", "Corvina Grouped Control"},
        {"CFBundleShortVersionString", "2.0"},
        {"CFBundleDevelopmentRegion", "English"},
    };
    FileWrapper bundle;
    bundle.add(objectFile, std::make_shared<FileWrapper>(copy));
    if (const auto tiff = tiffOf(icon); !tiff.isEmpty())  // store the group even without a picture
        bundle.add(iconFile, std::make_shared<FileWrapper>(tiff));
    bundle.add(infoFile, std::make_shared<FileWrapper>(writePropertyList(info, PropertyListFormat::Xml)));
    // Others may share the library, and have given the name to another group since.
    bundle.setMayReplace([](const HeldFolder& former) { return !former.isOpen(); });
    return bundle.write(path);
}

std::error_code GroupedControl::rename(QString& path, const QString& name)
{
    const std::filesystem::path from = path.toStdString();
    const HeldFolder folder(from.parent_path());
    const auto target = freePath(QFileInfo(path).path(), name, path);
    const auto before = infoOf(path);
    auto info = before;
    info[nameKey] = name;
    info.remove(displayNameKey);
    if (stemOf(target) != name)
        info[displayNameKey] = name;
    if (const auto error = writeInfo(path, info))
        return error;
    std::error_code error;
    if (target != path)
        error = folder.moveTo(folder, from.filename(), std::filesystem::path(target.toStdString()).filename());
    if (error)
        (void)writeInfo(path, before);
    else
        path = target;
    return error;
}

std::error_code GroupedControl::setDescription(const QString& path, const QString& description)
{
    auto info = infoOf(path);
    info[descriptionKey] = description;
    return writeInfo(path, info);
}

std::error_code GroupedControl::setIcon(const QString& path, const QImage& icon)
{
    const auto tiff = tiffOf(icon);
    return tiff.isEmpty() ? std::make_error_code(std::errc::not_supported) : writeFile(path, iconFile, tiff);
}

bool GroupedControl::moveToTrash(const QString& path)
{
    const std::filesystem::path group = path.toStdString();
    const auto item = HeldFolder(group.parent_path()).item(group.filename());
    // Whoever shares the library can have given the name to another folder of the user.
    const auto folder = HeldFolder::of(item);
    return (!folder.isOpen() || folder.has(objectFile)) && CFileUtilMoveToTrash(group, item);
}
