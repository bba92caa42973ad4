#include "corvina/Source/Controllers/Document/ConcertPackage.h"

#include <QCoreApplication>
#include <QDir>
#include <QStandardPaths>
#include <algorithm>

#include "corvina/Source/Models/WsPreferences.h"
#include "frameworks/KxCore/core/Compression.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"

namespace {

QString tr(const char* text) { return QCoreApplication::translate("WsDocument", text); }

constexpr int rareOldVersion = 25037;

// A project holds the settings of all plug-ins, so it can be large.
constexpr size_t longestProject = size_t(4) << 30;

const QStringList programsMembers {concertPackage::autosaveMember, "base.plist", "base.plistZ", "concert.plist",
    "concertDataZ", "documentData", "documentDataZ", "isProject", "mixer.plist", "mixer.plistZ", "Nodes", "pelionData", "pelionDataZ",
    "windowProperties.plist", "windowProperties.plistZ", "workspace.layout"};
const QStringList layoutsMembers {"layoutPreview.jp2", "setup.layout", "setupZ.layout"};

void addMembers(const QString& path, const QStringList& except, FileWrapper& package)
{
    const auto names = QDir(path).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    for (const auto& name : names) {
        if (except.contains(name) || package.member(name))
            continue;
        std::error_code error;
        if (auto member = FileWrapper::read(path + "/" + name, error))
            package.insert(name, std::move(member));
        else if (error != std::errc::no_such_file_or_directory && error != std::errc::not_supported)
            throw ArchiveError(tr("\"%1\" in the concert cannot be read: %2")
                                   .arg(name, QString::fromStdString(error.message())));
    }
}

// The first archive that the node's folder at `path` lacks, or one inside it. A folder that holds none of the three is
// no node's, unless it must be.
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

void concertPackage::addUserMembers(const QString& path, FileWrapper& package)
{
    addMembers(path, programsMembers, package);
    if (const auto layout = package.member("workspace.layout"))
        addMembers(path + "/workspace.layout", layoutsMembers, *layout);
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
