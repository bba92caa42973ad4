/*
 * Knows which members make up a concert's folder, reads them, and judges whether the program can
 * open the result. mayOpen() reads a concert, looks for missing members and checks its version; if
 * it passes, the package stays in g_checked, and the next readToOpen() takes it from there unless
 * the concert has changed. Archives can lie there plain or compressed, the latter with a "Z" after
 * the name, so lookups try both. g_checked has no lock: the functions that use it must not run at
 * the same time.
 */
#include "corvina/Source/Controllers/Document/ConcertPackage.h"

#include <QCoreApplication>
#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/ConcertIdentity.h"
#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/values/InOneLine.h"

namespace {

// The context is that of WsDocument, under which the translations of these texts are looked up.
// With another one they would stay untranslated.
QString tr(const char* text) { return QCoreApplication::translate("WsDocument", text); }

constexpr int rareOldVersion = 25037;

// Members at the top of the package. read() skips names that are neither here nor in the folders
// of nodes and layout, so a new member has to be added.
const QStringList programsMembers {concertPackage::autosaveMember, "base.plist", "base.plistZ", "concert.plist",
    "concertDataZ", "documentData", "documentDataZ", "isProject", "mixer.plist", "mixer.plistZ", "pelionData",
    "pelionDataZ", "windowProperties.plist", "windowProperties.plistZ"};
const QStringList layoutsMembers {"layoutPreview.jp2", "setup.layout", "setupZ.layout"};
// Without the "Z" of the compressed form. The order decides which one is reported first when
// several are missing.
const QStringList archivesOfNode {"base.plist", "uidata.plist", "mappings.plist"};

// The concert that mayOpen() has read last.
struct Checked {
    QString path;
    // Empty when nothing is kept; readToOpen() then reads from disk.
    std::optional<ConcertIdentity> identity;
    std::shared_ptr<FileWrapper> package;
};
Checked g_checked;

bool isArchiveOfNode(const QString& name)
{
    return archivesOfNode.contains(name) || (name.endsWith('Z') && archivesOfNode.contains(name.chopped(1)));
}

bool isFolderOfNode(const QString& path)
{
    // One archive is enough, so that an incomplete node is still read and missingArchiveOfNode()
    // can name what it lacks.
    return std::ranges::any_of(archivesOfNode, [&](const QString& archive) {
        return QFileInfo::exists(path + '/' + archive) || QFileInfo::exists(path + '/' + archive + 'Z');
    });
}

// The first missing archive of the node's folder at `path`, or of a node inside it.
QString missingArchiveOfNode(const FileWrapper& folder, const QString& path)
{
    for (const auto& name : archivesOfNode) {
        if (!folder.member(name) && !folder.member(name + 'Z'))
            return path + '/' + name;
    }
    // Only children that the node's own archive names are checked. If "Nodes" names a child "A"
    // without a folder, the result is "Nodes/A"; if the folder only lacks its uidata, it is
    // "Nodes/A/uidata.plist".
    for (const auto& name : concertPackage::foldersOfChildren(folder)) {
        const auto child = folder.memberWithEquivalentName(name);
        const auto inside = child ? missingArchiveOfNode(*child, path + '/' + name) : path + '/' + name;
        if (!inside.isEmpty())
            return inside;
    }
    return {};
}

}  // namespace

FileFate concertPackage::fateOfVersion(int fileVersion)
{
    // This version opens whatever openFileVersion() would say of it.
    return fileVersion == rareOldVersion ? FileFate::Opens
                                         : openFileVersion(fileVersion, version, lastVersionWithFormerMappings);
}

std::optional<QByteArray> concertPackage::pelionData(const FileWrapper& package)
{
    // Under each name the compressed form comes first. If that is absent or cannot be expanded,
    // the plain one is taken, and then the same is tried with the second name.
    for (const auto* name : {"pelionData", "documentData"}) {
        const auto compressed = package.member(name + QStringLiteral("Z"));
        if (auto data = compressed ? expandedContents(*compressed, largest::expanded) : std::nullopt)
            return data;
        if (const auto plain = package.member(name); plain && !plain->isDirectory())
            return plain->contents();
    }
    return std::nullopt;
}

bool concertPackage::isWrittenByProgram(const QString& path)
{
    const auto top = path.section('/', 0, 0);
    // Nodes can be nested, so the last part of the path decides at any depth:
    // "Nodes/A/B/base.plistZ" counts. In the layout's folder, the whole rest of the path has to
    // match.
    if (top == nodesMember)
        return path == top || isArchiveOfNode(path.section('/', -1)) || isNamedLikeStrip(path.section('/', -1));
    return top == layoutMember ? path == top || layoutsMembers.contains(path.section('/', 1))
                               : programsMembers.contains(top);
}

bool concertPackage::isNamedLikeStrip(const QString& name)
{
    constexpr qsizetype longName = 250;
    static const QRegularExpression strip("^[0-9]{3,}( .*)?$");
    // "001 Piano.cst" counts, "01 Piano.cst" has too few digits. Without ".cst", only names of
    // more than 250 bytes in UTF-8 are looked at; shorter ones become an empty stem, which never
    // matches.
    const auto stem = name.endsWith(".cst") ? name.chopped(4) : name.toUtf8().size() > longName ? name : QString();
    return strip.match(stem).hasMatch();
}

QSet<QString> concertPackage::stripsOfNode(const QString& folder)
{
    std::error_code error;
    const auto node = FileWrapper::read(
        folder, error, [](const QString& name) { return name == "base.plist" || name == "base.plistZ"; });
    const auto archive = node ? dataOfMember(*node, "base.plistZ", "base.plist") : std::nullopt;
    QSet<QString> names;
    // Goes through the archive's flat table of objects without asking what each one is for, so a
    // patch title such as "120 Bass" gets in as well. The set can therefore hold more than the
    // node's strips. It is empty if the archive cannot be read.
    for (const auto& object : archive ? readPropertyList(*archive).toMap()["$objects"].toList() : QVariantList()) {
        const auto name = object.toString() + ".cst";
        if (isNamedLikeStrip(name))
            names << comparable(name) << comparable(FileWrapper::fileName(name));  // older programs kept all signs
    }
    return names;
}

bool concertPackage::hasFormatOfProgram(const QByteArray& beginning)
{
    // Property lists, projects and channel strips in either byte order, pictures, and what is compressed.
    static const QByteArray formats[] {
        "bplist", "<?xml", "PnPj", "jPnP", "PnCS", "SCnP", QByteArray("\0\0\0\x0cjP", 6), "x"};
    // An empty file passes. Only the beginning is compared, so a match does not tell that the rest
    // can be read.
    return beginning.isEmpty()
        || std::ranges::any_of(formats, [&](const QByteArray& format) { return beginning.startsWith(format); });
}

// An "é" can be stored as one sign or as "e" with an accent. Both become equal here, so names have
// to pass through this before they are looked up in stripsOfNode().
QString concertPackage::comparable(const QString& path) { return path.normalized(QString::NormalizationForm_C); }

QStringList concertPackage::foldersOfChildren(const FileWrapper& node)
{
    const auto isFolder = [](const auto& member) { return member.second->isDirectory(); };
    const auto base =
        std::ranges::any_of(node.members(), isFolder) ? dataOfMember(node, "base.plistZ", "base.plist") : std::nullopt;
    try {
        if (!base)
            return {};
        WsKeyedUnarchiver archive(*base);
        return WsAbstractNode::decodePackageNames(archive);
    } catch (const ArchiveError&) {  // reading the node reports it
        return {};
    }
}

std::shared_ptr<FileWrapper> concertPackage::read(const QString& path, std::error_code& error)
{
    const auto isWanted = [&](const QString& member) {
        // The name alone does not tell a node's folder, so the disk is asked for its archives.
        return isWrittenByProgram(member) || (member.startsWith("Nodes/") && isFolderOfNode(path + '/' + member));
    };
    // If somebody else saves the concert meanwhile, the package is a mixture of both versions.
    for (int attempts = 3;; --attempts) {
        // Reads at most three times, and returns the third result even if the concert has changed
        // again. Where no concert lies, both identities are empty and thus equal, so one attempt
        // is enough.
        const auto before = ConcertIdentity::of(path);
        auto package = FileWrapper::read(path, error, isWanted);
        if (attempts == 1 || ConcertIdentity::of(path) == before)
            return package;
    }
}

std::optional<QByteArray> concertPackage::pelionDataOfConcert(const std::filesystem::path& path)
{
    std::error_code error;
    // Leaves nodes and layout on disk, as only the project's data is needed.
    const auto package = FileWrapper::read(path, error,
        [](const QString& name) { return std::ranges::find(projectMembers, name) != std::end(projectMembers); });
    return package ? pelionData(*package) : std::nullopt;
}

DocumentError concertPackage::corruptionError()
{
    return {tr("The Concert could not be opened, because it is corrupted."), tr("Please restore it from a backup.")};
}

DocumentError concertPackage::missingMemberError(const QString& concertPath, const QString& member)
{
    auto error = corruptionError();
    // Both values are filled in by one call, so a "%2" in the concert's name is not replaced.
    error.suggestion += "\n\n" + tr("The concert \"%1\" lacks \"%2\".").arg(fileNameInText(concertPath), member);
    return error;
}

QString concertPackage::missingMember(const FileWrapper& package)
{
    const auto has = [&](const QString& name) { return package.member(name) || package.member(name + 'Z'); };
    // With "base.plist", the nodes and the other archives are required too. A package with only
    // "base.plistZ", "Nodes" and "mixer.plist" gives "windowProperties.plist".
    if (has("base.plist")) {
        for (const char* name : {"Nodes", "windowProperties.plist", "mixer.plist"}) {
            if (!has(name))
                return name;
        }
        const auto nodes = package.member(nodesMember);
        if (const auto name = nodes ? missingArchiveOfNode(*nodes, nodesMember) : nodesMember; !name.isEmpty())
            return name;
    } else if (has("Nodes") || !(has("concert.plist") || has("concertData"))) {
        // Nodes without a base are an incomplete concert, not one of the older form, which has
        // "concert.plist" or "concertData" instead.
        return "base.plist";
    }
    return has("pelionData") || has("documentData") ? QString() : "pelionData";
}

std::shared_ptr<FileWrapper> concertPackage::readToOpen(const QString& path, std::error_code& error)
{
    // Emptied by each call, also for another path: a kept package is handed out once at most.
    const auto checked = std::exchange(g_checked, {});
    if (checked.identity && checked.path == path && ConcertIdentity::of(path) == checked.identity)
        return checked.package;
    auto package = read(path, error);
    if (!package || expandMembers(*package))
        return package;
    error = std::make_error_code(std::errc::file_too_large);
    return nullptr;
}

// Until this or the next readToOpen(), the whole package stays in memory.
void concertPackage::forgetWhatMayOpen() { g_checked = {}; }

bool concertPackage::mayOpen(const QString& path)
{
    // A disk that does not answer is no reason to refuse the concert. Nothing is read or kept
    // then, so true does not promise that it opens.
    if (!doesDiskAnswer(path.toStdString()))
        return true;
    std::error_code error;
    // Taken before reading: if the concert is saved meanwhile, the identity no longer fits, and
    // readToOpen() reads it again.
    const auto identity = ConcertIdentity::of(path);
    const auto package = QFileInfo(path).isFile() ? nullptr : readToOpen(path, error);
    if (!package || !missingMember(*package).isEmpty())
        return false;
    const auto keep = [&] {
        g_checked = {path, identity, package};
        return true;
    };
    if (!package->member("base.plist") && !package->member("base.plistZ"))
        return keep();  // of an older program
    try {
        WsSplitKeyedUnarchiver unarchiver(*package);
        unarchiver.openArchiveNamed("base");
        const auto fate = fateOfVersion(unarchiver.decodeIntForKey("Version"));
        // Kept only after the version has passed, so a refused concert takes up no memory.
        return (fate == FileFate::Opens || fate == FileFate::MayOpen) && keep();
    } catch (const ArchiveError&) {
        return false;
    }
}

QString concertPackage::findProjectConcertInFolder(const QString& folder)
{
    const auto names = QDir(folder).entryList({"*.concert"}, QDir::Dirs, QDir::Name);
    const auto isProject = [&](const QString& name) { return QFileInfo::exists(folder + '/' + name + "/isProject"); };
    // The first by name wins if several are projects. The result is a name without the folder,
    // empty if there is none.
    const auto found = std::ranges::find_if(names, isProject);
    return found == names.end() ? QString() : *found;
}

PackageType concertPackage::panelType() { return {"concert", tr("Concert"), tr("Concerts"), "ConcertDocument"}; }

QString concertPackage::panelFolder()
{
    const QString folders[] {WsPreferences::currentOpenPanelDirectoryForType("concert"),
        QStandardPaths::writableLocation(QStandardPaths::MusicLocation)};
    // The folder last used for concerts may be gone or not set; then the music folder is tried,
    // and then the home folder.
    const auto found = std::ranges::find_if(folders, [](const QString& path) { return QFileInfo(path).isDir(); });
    return found == std::end(folders) ? QDir::homePath() : *found;
}
