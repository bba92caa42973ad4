/*
 * Writes nodes of the patch list into a package of their own and reads such packages back into a
 * document. packageOf() puts the version and the channel UUIDs into the archive "nodes" ahead of
 * the nodes themselves. read() opens that archive again and settles the version first, then the
 * aliases, before its caller's `decode` sees any node. Both checks go through the same
 * ImportQuestions, so an unsettled question ends the import with an empty list, while an unusable
 * file ends it with an ArchiveError.
 */
#include "corvina/Source/Patchlist/PatchFile.h"

#include <QDir>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/FileVersion.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/Patchlist/ImportQuestions.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/NameCollator.h"
#include "platform/ui/Alert.h"

namespace {

struct PatchFileVersion {
    Q_DECLARE_TR_FUNCTIONS(PatchFile)

public:
    // Throws if this version cannot be imported. A slightly newer one may work: then returns false until the user has
    // been warned.
    static bool check(int version, ImportQuestions& questions)
    {
        // Versions from here on count as at least the current one, so 25012 and 25013 are both
        // judged as 25014 and a later 25020 stays 25020. A version below 25012 is passed on as it
        // is.
        constexpr int firstReleased = 25012;
        const int counted = version >= firstReleased ? std::max(version, patchFile::version) : version;
        switch (openFileVersion(counted, patchFile::version, patchFile::lastVersionOfFormerProgram)) {
        case FileFate::Opens: return true;
        case FileFate::IsTooNew:
            throw ArchiveError(tr("The patches or sets you are trying to import were created with a newer version of "
                                  "Corvina and cannot be imported."));
        case FileFate::IsUnfinished:
            throw ArchiveError(tr("The patches or sets you are trying to import were created with an intermediate "
                                  "debug version of Corvina and should no longer be used. They will need to be "
                                  "recreated."));
        case FileFate::MayOpen:
            return questions.settle("newerPatches", [] {
                Alert(Alert::Warning, tr("These patches or sets were created with a newer version of Corvina."),
                    tr("They may not behave as intended."))
                    .runModal();
                return true;
            });
        }
        // Each case above returns or throws, so only a value outside the enumeration gets here. It
        // counts as not readable.
        return false;
    }
};

}  // namespace

QSet<QString> patchFile::channelsOfAliases(Coder& coder)
{
    const auto inArchive = coder.decodeObjectForKey("channelUUIDs").value<KeySet>();
    QSet<QString> uuids;
    // An alias whose channel is in the same archive needs nothing from the concert. With channels
    // {A, B} and aliases of {B, C}, only C is returned.
    for (const auto& uuid : coder.decodeObjectForKey("aliasedChannelUUIDs").value<KeySet>() - inArchive)
        uuids.insert(uuid.text());
    return uuids;
}

bool patchFile::resolveAliases(Coder& coder, WsUnarchiverDelegate& delegate, ImportQuestions& questions)
{
    // The channels of a patch that is replaced go with it.
    const auto stays = [&](const QString& uuid) {
        // A channel counts as present only if the document has it and it is not a direct child of
        // the patch about to be replaced. Otherwise the alias would point to a channel that
        // disappears with that patch.
        const auto channel = delegate.document()->mixerModel()->channelForUUID(uuid);
        return channel && (!questions.replacedPatch || channel->parent() != questions.replacedPatch);
    };
    auto missing = channelsOfAliases(coder);
    missing.removeIf(stays);
    // Without missing channels there is no question to ask, and the delegate is left untouched.
    if (missing.isEmpty())
        return true;
    constexpr auto key = "dontWarnAgain_importAliases";
    const bool isAgreed = questions.settle(key, [] {
        Alert alert(Alert::Warning, PatchFileVersion::tr("Imported Patch or Set Contains Alias"),
            PatchFileVersion::tr("One or more items (patches or sets) you are importing contains an alias to a channel "
                                 "strip not found in this concert. Choose Add to add the channel strip to the current "
                                 "concert, or choose Cancel to cancel the import."));
        // Cancel comes first and is thus the Default button. The result below is true for the
        // other one, Add.
        alert.setButtons(PatchFileVersion::tr("Cancel"), PatchFileVersion::tr("Add"));
        alert.setDontWarnDefaultsKey(key, Alert::Alternate);
        return alert.runModal() != Alert::Default;
    });
    if (!isAgreed)
        return false;
    // This must happen before the nodes are decoded, since the delegate has to know by then which
    // channels to create. The set is handed over only after the user has agreed.
    delegate.setUnresolvedAliasedChannelUUIDs(missing);
    return true;
}

void patchFile::encodeChannelUUIDs(const WsNodes& nodes, Coder& coder)
{
    // Being sets, these hold a UUID once, even if several aliases stand for the same channel or a
    // node is reached both by itself and through its set.
    KeySet concrete;
    KeySet aliased;
    for (const auto& top : nodes)
        for (const auto& node : top->allNodes())
            for (const auto& channel : node->channels())
                (channel->isAlias() ? aliased : concrete).insert(channel->UUID());
    coder.encodeObjectForKey(QVariant::fromValue(concrete), "channelUUIDs");
    coder.encodeObjectForKey(QVariant::fromValue(aliased), "aliasedChannelUUIDs");
}

bool patchFile::hasExtension(const QString& path) { return path.endsWith(".patch", Qt::CaseInsensitive); }

QStringList patchFile::findIn(const QString& folder)
{
    QStringList paths;
    auto entries = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::NoSort);
    // Files and folders are sorted together, and a folder's patches take the place of the folder.
    // A folder "B" with "A.patch" in it, beside "C.patch", gives B/A.patch and then C.patch.
    std::ranges::sort(entries, nameCollator(), &QFileInfo::completeBaseName);
    for (const auto& entry : std::as_const(entries)) {
        // This test comes first because a patch is itself a folder: it is listed and not searched
        // for more patches. A link to a patch is listed as well, since only the other branch
        // rejects links.
        if (hasExtension(entry.fileName()))
            paths += entry.filePath();
        else if (entry.isDir() && !entry.isSymLink())  // a link can lead in a circle
            paths += findIn(entry.filePath());
    }
    return paths;
}

std::shared_ptr<FileWrapper> patchFile::packageOf(const WsNodes& nodes, WsDocument& document)
{
    // This object stays in scope until the function returns, so that it covers the whole encoding
    // below.
    const savedValues::SavedForNow asTheySound(nodes);
    const auto package = std::make_shared<FileWrapper>();
    WsArchiverDelegate delegate(&document, WsArchiverDelegate::PatchFile);
    WsSplitKeyedArchiver archiver(*package);
    archiver.setDelegate(&delegate);
    archiver.setShouldCompressFiles(UserSettings::standard().boolForKey("compressConcert"));
    archiver.openArchiveNamed("nodes");
    // Version and channel UUIDs go into the same archive as the nodes, under the keys that read()
    // and channelsOfAliases() ask for. Changing a name here makes existing files unreadable.
    archiver.encodeIntForKey(version, "VersionPatches");
    encodeChannelUUIDs(nodes, archiver);
    WsAbstractNode::encodeNodesWithCoder(nodes, archiver);
    archiver.closeArchive();
    archiver.finishEncoding();
    return package;
}

WsNodes patchFile::read(
    const QString& path, WsDocument& document, ImportQuestions& questions, const std::function<WsNodes(Coder&)>& decode)
{
    std::error_code error;
    const auto package = FileWrapper::readToImport(path, error);
    if (!package)
        throw ArchiveError(QString::fromStdString(error.message()));
    if (!expandMembers(*package))
        throw ArchiveError(PatchFileVersion::tr("It is too large."));
    WsUnarchiverDelegate delegate(&document, WsUnarchiverDelegate::PatchFile);
    WsSplitKeyedUnarchiver unarchiver(*package);
    unarchiver.setDelegate(&delegate);
    const auto settings = package->member("Channel Strip Settings");
    // The combined archive is tried only if the package has neither form of "nodes". If that fails
    // too, the package holds no patches that can be read.
    if (!package->member("nodes.plistZ") && !package->member("nodes.plist")
        && !unarchiver.useCombinedArchiveNamedCompressedSuffixAuxiliaryDirectory("patches", "Z", settings.get()))
        throw ArchiveError(QCoreApplication::translate("PatchFile", "It is no patch file of Corvina."));
    unarchiver.openArchiveNamed("nodes");
    // The unarchiver gets the version before anything else is decoded, so that code which decodes
    // nodes can depend on it.
    unarchiver.setVersion(unarchiver.decodeIntForKey("VersionPatches"));
    const bool isReadable = PatchFileVersion::check(unarchiver.version(), questions);
    // The order matters: the user is not asked about aliases in a file whose version is refused or
    // still in question, and `decode` runs only when both are settled.
    return isReadable && resolveAliases(unarchiver, delegate, questions) ? decode(unarchiver) : WsNodes();
}
