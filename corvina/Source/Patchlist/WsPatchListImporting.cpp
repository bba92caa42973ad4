// Patches and sets that come from an archive: the clipboard, patch files and channel strip settings.
#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>
#include <QScopeGuard>
#include <algorithm>
#include <optional>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mixer/Commands/LoadingBar.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Mixer/Views/WsNewChannelController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsArchiverDelegate.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsKeyedArchiver.h"
#include "corvina/Source/Patchlist/Models/WsKeyedUnarchiver.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/ui/Alert.h"

namespace {

// What is asked and checked of nodes that were read, before they go into the concert.
class ReadNodes {
    Q_DECLARE_TR_FUNCTIONS(WsPatchListController)

public:
    // Throws unless they are patches, or sets of patches, each of them once.
    static void checkShape(const WsNodes& nodes)
    {
        QSet<const WsAbstractNode*> seen;
        for (const auto& top : nodes) {
            for (const auto& node : top->allNodes()) {
                const bool fits = node->isPatch() || (node->isSet() && node == top);
                if (!fits || top->parent() || seen.contains(node.get()))
                    throw ArchiveError(tr("It holds something other than patches and sets."));
                seen.insert(node.get());
            }
        }
        if (nodes.isEmpty())
            throw ArchiveError(tr("It holds no patches or sets."));
    }

    static bool confirmMultiple(const WsNodes& nodes)
    {
        if (nodes.size() == 1 && nodes.first()->isPatch())
            return true;
        Alert alert(Alert::Warning, tr("The selected file contains multiple patches"),
            tr("The .patch file you are trying to add contains more than one patch. Click Add to add all of the "
               "patches in the file to the Patch List, or click Cancel to cancel adding the file."));
        alert.setButtons(tr("Add"), tr("Cancel"));
        return alert.runModal() == Alert::Default;
    }

    // Aliases in older files do not bring their channels along. False when the user would rather cancel.
    static bool dropAliasesWithoutChannel(const WsNodes& nodes)
    {
        QList<std::pair<std::shared_ptr<WsAbstractNode>, std::shared_ptr<WsAbstractChannel>>> lost;
        for (const auto& top : nodes)
            for (const auto& node : top->allNodes())
                for (const auto& channel : node->channels())
                    if (channel->isAliasWithoutChannel())
                        lost.append({node, channel});
        if (lost.isEmpty())
            return true;
        Alert alert(Alert::Warning, tr("Imported Patch or Set Contains Alias"),
            tr("One or more items (patches or sets) you are importing contains an alias to a channel strip not found "
               "in this concert."));
        alert.setButtons(tr("Cancel"), tr("Add Without It"));
        if (alert.runModal() == Alert::Default)
            return false;
        for (const auto& [node, alias] : std::as_const(lost))
            node->removeChannelInteractively(alias, false);
        return true;
    }

    // The microphones of the new patches may be open, and stand in front of the loudspeakers.
    static void preventFeedback(const WsNodes& nodes, const WsMixerModel& mixer)
    {
        const auto master = mixer.masterChannel();
        WsChannels open;
        for (const auto& top : nodes)
            for (const auto& node : top->allNodes())
                for (const auto& channel : node->channels())
                    if (channel->isFeedbackPossible())
                        open.append(channel);
        if (open.isEmpty() || !master || master->isMuted() || master->longVolume() <= 0)
            return;
        Alert alert(Alert::Warning, tr("Feedback Warning"),
            tr("The patches or sets you are importing contain unmuted audio channels which could produce feedback.  Are "
               "you sure you want to continue?"));
        alert.setButtons(tr("Continue"), tr("Feedback Protection"), tr("Mute Channels"));
        alert.setDontWarnDefaultsKey("dontWarnAgain_importFeedback", Alert::Default);
        const auto answer = alert.runModal();
        for (const auto& channel : std::as_const(open)) {
            if (answer == Alert::Other)
                channel->setMuted(true);
            else if (answer == Alert::Alternate)
                channel->setFeedbackProtectionEnabled(true);
        }
    }
};

// How a patch is reached and what it does to the time: these belong to its place in the concert, not to its sound.
void takeOverAttributes(WsNodeEngine& patch, const WsNodeEngine& old)
{
    patch.setTempo(old.ownTempo());
    patch.setHasTempo(old.hasTempo());
    patch.setProgramChangeNumber(old.programChangeNumber());
    patch.setHasProgramChangeNumber(old.hasProgramChangeNumber());
    patch.setDefersPatchChange(old.defersPatchChange());
    patch.setInstantlyKillsPatches(old.instantlyKillsPatches());
    patch.setHasTimeSignature(old.hasTimeSignature());
    patch.setTimeSignature(old.ownTimeSignature());
}

void putOnClipboard(const QByteArray& nodes)
{
    auto data = std::make_unique<QMimeData>();
    data->setData(pasteboardType::nodes, nodes);
    QGuiApplication::clipboard()->setMimeData(data.release());
}

QByteArray nodesOnClipboard()
{
    const auto* data = QGuiApplication::clipboard()->mimeData();
    return data ? data->data(pasteboardType::nodes) : QByteArray();
}

}  // namespace

// ---- Reading nodes into the concert --------------------------------------------------------------------------------

WsNodes WsPatchListController::importNodes(const QString& failure, const std::function<WsNodes()>& decode)
{
    WsNodes nodes;
    QString problem;
    PnAlertCollector::sharedInstance().startCollecting();
    auto endCollecting = qScopeGuard([] { PnAlertCollector::sharedInstance().finishCollecting(); });
    std::optional<LoadingBar> bar(tr("Loading Patch..."));
    allOrNothing([&] {
        try {
            nodes = decode();
        } catch (const ArchiveError& error) {
            problem = QString::fromUtf8(error.what());
        }
        return !nodes.isEmpty();
    });
    m_document->compile();
    bar.reset();
    endCollecting.dismiss();
    PnAlertCollector::sharedInstance().finishCollecting();
    if (!problem.isEmpty())
        Alert(Alert::Warning, tr("Can't open Patches / Sets"), failure + "\n\n" + problem).runModal();
    return nodes;
}

WsNodes WsPatchListController::decodePatchSetWithDecoder(
    Coder& coder, Place& place, const QString& undoName, bool warnsIfMultiple)
{
    const auto nodes = WsAbstractNode::decodeNodesWithCoder(coder);
    ReadNodes::checkShape(nodes);
    if ((warnsIfMultiple && !ReadNodes::confirmMultiple(nodes)) || !ReadNodes::dropAliasesWithoutChannel(nodes))
        return {};
    ReadNodes::preventFeedback(nodes, *m_document->mixerModel());
    place = placeThatTakes(nodes, place);
    Places places;
    while (places.size() < nodes.size())
        places.append({place.folder, place.index++});
    addNodes(nodes, places, undoName);
    // Only nodes in a concert know its layout.
    if (coder.version() != 0 && coder.version() <= patchFile::lastVersionOfFormerProgram)
        for (const auto& top : nodes)
            for (const auto& node : top->allNodes())
                node->optimizeNode();
    return nodes;
}

WsNodes WsPatchListController::addPatchSetWithURL(const QString& path, Place& place, bool warnsIfMultiplePatches)
{
    return importNodes(tr("\"%1\" could not be added to the concert.").arg(QFileInfo(path).fileName()), [&] {
        return patchFile::read(path, *m_document, [&](Coder& coder) {
            return decodePatchSetWithDecoder(coder, place, tr("Add Patches"), warnsIfMultiplePatches);
        });
    });
}

// ---- Copies --------------------------------------------------------------------------------------------------------

QByteArray WsPatchListController::archiveNodes(const WsNodes& nodes) const
{
    WsArchiverDelegate delegate(m_document, WsArchiverDelegate::CopyNodes);
    WsKeyedArchiver archiver;
    archiver.setDelegate(&delegate);
    WsAbstractNode::encodeNodesWithCoder(nodes, archiver);
    return archiver.finishEncoding();
}

WsNodes WsPatchListController::insertNodeData(
    const QByteArray& data, Place& place, bool channelsAsAliases, const QString& undoName)
{
    const auto nodes = importNodes(tr("The copy could not be added to the concert."), [&] {
        WsUnarchiverDelegate delegate(
            m_document, channelsAsAliases ? WsUnarchiverDelegate::AliasNodes : WsUnarchiverDelegate::CopyNodes);
        WsKeyedUnarchiver unarchiver(data);
        unarchiver.setDelegate(&delegate);
        return decodePatchSetWithDecoder(unarchiver, place, undoName, false);
    });
    if (!nodes.isEmpty())
        m_moveAgainPlace = place;
    return nodes;
}

void WsPatchListController::addNodesFromArchiverAtIndexes(const QByteArray& data, const QList<qsizetype>& indexes)
{
    WsUnarchiverDelegate delegate(m_document, WsUnarchiverDelegate::CopyNodes);
    WsKeyedUnarchiver unarchiver(data);
    unarchiver.setDelegate(&delegate);
    const auto nodes = WsAbstractNode::decodeNodesWithCoder(unarchiver);
    ReadNodes::checkShape(nodes);
    for (qsizetype i = 0; i < std::min(nodes.size(), indexes.size()); ++i)
        insertNodeAtHierarchyIndex(nodes[i], indexes[i]);
}

WsNodes WsPatchListController::pasteNodeData(const QByteArray& data, bool channelsAsAliases, const QString& undoName)
{
    if (data.isEmpty())
        return {};
    const auto& concert = m_document->concert();
    const auto selected = selectedNodes();
    Place place {concert, selected.isEmpty() ? concert->numberOfChildren() : 0};
    if (!selected.isEmpty() && selected.last() != concert)
        place = {selected.last()->parent(), placeOf(*selected.last()).index + 1};
    return insertNodeData(data, place, channelsAsAliases, undoName);
}

bool WsPatchListController::copyChannelsToNode(const WsChannels& channels, WsAbstractNode& node)
{
    try {
        WsArchiverDelegate delegate(m_document, WsArchiverDelegate::CopyChannels);
        const auto data = WsKeyedArchiver::archivedData(listOf(channels), PropertyListFormat::Binary, &delegate);
        for (const auto& copy : objectsIn<WsAbstractChannel>(WsKeyedUnarchiver::unarchivedObject(data, &delegate)))
            node.addChannelInteractively(copy, false);
        return true;
    } catch (const ArchiveError& error) {
        Alert(Alert::Warning, tr("Can't create Channel"), QString::fromUtf8(error.what())).runModal();
        return false;
    }
}

QByteArray WsPatchListController::archiveSelection() const
{
    const auto nodes = minimumSelectedNodeCover();
    if (nodes.isEmpty() || isTheConcertSelected())
        return {};
    try {
        return archiveNodes(nodes);
    } catch (const ArchiveError& error) {
        Alert(Alert::Warning, tr("The selection cannot be copied."), QString::fromUtf8(error.what())).runModal();
        return {};
    }
}

void WsPatchListController::copy(QObject*)
{
    if (const auto nodes = archiveSelection(); !nodes.isEmpty())
        putOnClipboard(nodes);
}

void WsPatchListController::cut(QObject*)
{
    const auto nodes = archiveSelection();
    if (nodes.isEmpty())
        return;
    putOnClipboard(nodes);
    deleteSelectedItems(tr("Cut"));
}

// Without nodes on the clipboard, the selected patch gets the channels that are there.
void WsPatchListController::pasteFromClipboard(bool asAliases)
{
    if (const auto nodes = nodesOnClipboard(); !nodes.isEmpty())
        pasteNodeData(nodes, asAliases, tr("Paste"));
    else if (auto* mixer = mixerViewController())
        mixer->pasteChannelsAsAliases(asAliases);
}

void WsPatchListController::paste(QObject*) { pasteFromClipboard(false); }
void WsPatchListController::pasteAsAlias(QObject*) { pasteFromClipboard(true); }

void WsPatchListController::duplicate(QObject*) { pasteNodeData(archiveSelection(), false, tr("Duplicate")); }

// ---- Loading a file ------------------------------------------------------------------------------------------------

// Null when the channel cannot be made; no patch is left then.
std::shared_ptr<WsPatch> WsPatchListController::addPatchForCSTPath(const QString& path, Place& place)
{
    if (!WsNewChannelController::canCreateChannelsWithCSTPathsAtIndexInNode({path}, 0, *place.folder))
        return nullptr;
    const auto patch = WsPatch::patchWithNameAndDocument(QFileInfo(path).completeBaseName(), m_document);
    const auto undoName = tr("Create Patch for Channel Strip");
    const bool isMade = allOrNothing([&] {
        selectWhenUndone(selectedNodes());
        addNodes({patch}, {place}, undoName);
        return WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode({path}, 0, *patch, false);
    });
    if (!isMade)
        return nullptr;
    patch->setImagePath(WsPreferences::getImagePathForIconID(patch->channels().first()->iconID()));
    m_document->undoManager()->setActionName(undoName);
    ++place.index;
    return patch;
}

bool WsPatchListController::loadPatch(const QString& path)
{
    const auto old = std::dynamic_pointer_cast<WsPatch>(selectedNodes().value(0));
    if (!old)
        return false;
    const auto engine = m_document->corvinaEngine();
    engine->listEvent(ListEvent::blockReconfigurationStart);
    const auto unblock = qScopeGuard([&] { engine->listEvent(ListEvent::blockReconfigurationEnd); });

    const bool wasBlank = old->patchPath().isEmpty() && old->channels().isEmpty();
    auto place = placeOf(*old);
    WsNodes loaded;
    const bool isLoaded = allOrNothing([&] {
        selectWhenUndone({old});
        if (patchFile::hasExtension(path)) {
            const auto factoryFolder = WsPreferences::localApplicationSupportFolder() + "/Corvina Patches/";
            m_document->setLoadingPatchFactory(path.startsWith(factoryFolder));
            const auto endFactory = qScopeGuard([this] { m_document->setLoadingPatchFactory(false); });
            loaded = addPatchSetWithURL(path, place, true);
        } else if (const auto patch = addPatchForCSTPath(path, place)) {
            loaded = {patch};
        }
        return !loaded.isEmpty();
    });
    const auto patch = std::static_pointer_cast<WsPatch>(loaded.size() == 1 ? loaded[0]->patches().value(0) : nullptr);
    if (!patch)
        return isLoaded;

    willUnloadPatch(old);
    removeNodesDeleteChannels({old}, true, {});
    // The file of a patch has attributes of its own, and a new patch nothing but its number.
    if (!wasBlank || !patchFile::hasExtension(path))
        takeOverAttributes(*patch->engineNode(), *old->engineNode());
    patch->setPatchPath(path);
    didLoadPatch(patch);
    return true;
}

void WsPatchListController::willUnloadPatch(const std::shared_ptr<WsPatch>& patch)
{
    m_ignoreUpdates = true;
    m_document->undoManager()->registerUndo(this, [=](auto& list) { list.didLoadPatch(patch); });
}

void WsPatchListController::didLoadPatch(const std::shared_ptr<WsPatch>& patch)
{
    m_ignoreUpdates = false;
    reload();
    selectItemsByExtendingSelection({patch}, false);
    m_document->updateCurrentPatchPath(patch);
    m_document->undoManager()->registerUndo(this, [=](auto& list) { list.willUnloadPatch(patch); });
    m_document->undoManager()->setActionName(tr("Load Patch"));
}
