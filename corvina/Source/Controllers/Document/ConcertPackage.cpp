#include "corvina/Source/Controllers/Document/ConcertPackage.h"

#include <QCoreApplication>
#include <QDir>
#include <QStandardPaths>
#include <algorithm>
#include <filesystem>

#include "corvina/Source/Models/WsPreferences.h"
#include "frameworks/KxCore/core/Compression.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"

namespace fs = std::filesystem;

namespace {

QString tr(const char* text) { return QCoreApplication::translate("WsDocument", text); }

constexpr int rareOldVersion = 25037;

// A project contains the settings of all plug-ins, so it can be large. In bytes.
constexpr size_t longestProject = size_t(4) << 30;

const QStringList programsMembers {concertPackage::autosaveMember, "base.plist", "base.plistZ", "concert.plist",
    "concertDataZ", "documentData", "documentDataZ", "isProject", "mixer.plist", "mixer.plistZ", "Nodes", "pelionData", "pelionDataZ",
    "windowProperties.plist", "windowProperties.plistZ"};
constexpr const char* layoutMember = "workspace.layout";
const QStringList layoutsMembers {"layoutPreview.jp2", "setup.layout", "setupZ.layout"};

// Whether the program has written this member; `path` is relative to the concert's folder. All others belong to the
// user.
bool isPrograms(const QString& path)
{
    const auto top = path.section('/', 0, 0);
    return top == layoutMember ? path == top || layoutsMembers.contains(path.section('/', 1))
                               : programsMembers.contains(top);
}

// `folder` is the path inside the concert, with a slash at the end, or empty.
void addUserMembersIn(const QString& folder, const QString& concertPath, FileWrapper& package)
{
    std::error_code error;
    const fs::path place = (concertPath + '/' + folder).toStdString();
    for (fs::directory_iterator member(place, error); !error && member != end(member); member.increment(error)) {
        const auto name = QString::fromStdString(member->path().filename().string());
        if (!isPrograms(folder + name) && !package.member(name))
            package.insert(name, FileWrapper::onDisk(QString::fromStdString(member->path().string())));
    }
    if (error && error != std::errc::no_such_file_or_directory)
        throw ArchiveError(tr("\"%1\" cannot be read: %2")
                               .arg(QString::fromStdString(place.string()), QString::fromStdString(error.message())));
}

// The first missing archive of the node's folder at `path`, or of a node inside it. A folder without any of the three
// archives does not belong to a node, unless `mustBeNode`.
QString missingArchiveOfNode(const FileWrapper& folder, const QString& path, bool mustBeNode)
{
    QStringList missing {"base.plist", "uidata.plist", "mappings.plist"};
    const auto found =
        missing.removeIf([&](const auto& name) { return folder.member(name) || folder.member(name + 'Z'); });
    if (!missing.isEmpty())
        return found > 0 || mustBeNode ? path + '/' + missing.first() : QString();
    for (const auto& [name, member] : folder.members()) {
        if (const auto inside = missingArchiveOfNode(*member, path + '/' + name, false); !inside.isEmpty())
            return inside;
    }
    return {};
}

}  // namespace

FileFate concertPackage::fateOfVersion(int fileVersion)
{
    return fileVersion == rareOldVersion ? FileFate::Opens
                                         : openFileVersion(fileVersion, version, lastVersionWithFormerMappings);
}

std::optional<QByteArray> concertPackage::pelionData(const FileWrapper& package)
{
    const auto expanded = [](const QByteArray& data) -> std::optional<QByteArray> {
        const std::span bytes(reinterpret_cast<const uint8_t*>(data.data()), size_t(data.size()));
        const auto project = decompressedData(bytes, longestProject);
        if (!project)
            return std::nullopt;
        return QByteArray(reinterpret_cast<const char*>(project->data()), qsizetype(project->size()));
    };
    for (const auto* name : {"pelionData", "documentData"}) {
        const auto compressed = package.member(name + QStringLiteral("Z"));
        if (const auto data = compressed ? expanded(compressed->contents()) : std::nullopt)
            return data;
        if (const auto plain = package.member(name); plain && !plain->isDirectory())
            return plain->contents();
    }
    return std::nullopt;
}

std::shared_ptr<FileWrapper> concertPackage::read(const QString& path, std::error_code& error)
{
    return FileWrapper::read(path, error, isPrograms);
}

std::optional<QByteArray> concertPackage::pelionDataOfConcert(const QString& path)
{
    const QStringList names {"pelionData", "pelionDataZ", "documentData", "documentDataZ"};
    std::error_code error;
    const auto package = FileWrapper::read(path, error, [&](const QString& name) { return names.contains(name); });
    return package ? pelionData(*package) : std::nullopt;
}

void concertPackage::addUserMembers(const QString& path, FileWrapper& package)
{
    addUserMembersIn({}, path, package);
    const auto layout = package.member(layoutMember);
    std::error_code error;
    const auto kind = fs::symlink_status((path + '/' + layoutMember).toStdString(), error);
    if (layout && fs::is_directory(kind))  // files behind a symbolic link do not belong to the concert
        addUserMembersIn(QString(layoutMember) + '/', path, *layout);
}

DocumentError concertPackage::isCorrupted()
{
    return {tr("The Concert could not be opened, because it is corrupted."), tr("Please restore it from a backup.")};
}

DocumentError concertPackage::lacksMember(const QString& concertPath, const QString& member)
{
    auto error = isCorrupted();
    error.suggestion += "\n\n" + tr("The concert \"%1\" lacks \"%2\".").arg(QDir(concertPath).dirName(), member);
    return error;
}

QString concertPackage::missingMember(const FileWrapper& package)
{
    const auto has = [&](const QString& name) { return package.member(name) || package.member(name + 'Z'); };
    if (has("base.plist")) {
        for (const char* name : {"Nodes", "windowProperties.plist", "mixer.plist"}) {
            if (!has(name))
                return name;
        }
        const auto nodes = package.member("Nodes");
        if (const auto name = nodes ? missingArchiveOfNode(*nodes, "Nodes", true) : "Nodes"; !name.isEmpty())
            return name;
    } else if (has("Nodes") || !(has("concert.plist") || has("concertData"))) {
        return "base.plist";
    }
    return has("pelionData") || has("documentData") ? QString() : "pelionData";
}

QString concertPackage::findProjectConcertInFolder(const QString& folder)
{
    const auto names = QDir(folder).entryList({"*.concert"}, QDir::Dirs, QDir::Name);
    const auto isProject = [&](const QString& name) { return QFileInfo::exists(folder + '/' + name + "/isProject"); };
    const auto found = std::ranges::find_if(names, isProject);
    return found == names.end() ? QString() : *found;
}

PackageType concertPackage::panelType() { return {"concert", tr("Concert"), tr("Concerts"), "ConcertDocument"}; }

QString concertPackage::panelFolder()
{
    const QString folders[] {WsPreferences::currentOpenPanelDirectoryForType("concert"),
        QStandardPaths::writableLocation(QStandardPaths::MusicLocation)};
    const auto found = std::ranges::find_if(folders, [](const QString& path) { return QFileInfo(path).isDir(); });
    return found == std::end(folders) ? QDir::homePath() : *found;
}
