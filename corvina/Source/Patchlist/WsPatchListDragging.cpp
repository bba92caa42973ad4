// Dragging from the patch list, and dropping onto it.
#include <QFileInfo>
#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Mixer/Commands/LoadingBar.h"
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"
#include "corvina/Source/Patchlist/ImportQuestions.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "platform/model/archives/Coder.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileDrag.h"

namespace {

// What a dropped path counts as for one particular target node. Other makes validateFileDrop()
// refuse the whole drop.
enum class DroppedFile { Setting, PatchFile, Folder, Other };

// The answer depends on the node as well as the path, since a setting counts as one only if this
// node can take its channels behind its normal ones. The order of the tests matters: a directory
// is considered last, and only without a suffix, so "Songs" is a Folder but "Songs.old" is Other.
DroppedFile kindOfDroppedFile(const QString& path, const WsAbstractNode& node)
{
    if (WsNewChannelController::canCreateChannelsWithCSTPathsAtIndexInNode({path}, node.countOfNormalChannels(), node))
        return DroppedFile::Setting;
    if (patchFile::hasExtension(path))
        return DroppedFile::PatchFile;
    const QFileInfo info(path);
    return info.isDir() && info.suffix().isEmpty() ? DroppedFile::Folder : DroppedFile::Other;
}

}  // namespace

// The concert has no parent, so a selection that includes it gives no drag. The drag data gets all
// the given nodes, but the archive only their minimum cover: a set that is selected together with
// its patches is archived once.
std::unique_ptr<PatchListDragData> WsPatchListController::writeItems(const WsNodes& nodes) const
{
    const auto canBeDragged = [](const auto& node) { return node->parent() != nullptr; };
    if (nodes.isEmpty() || !std::ranges::all_of(nodes, canBeDragged))
        return nullptr;
    try {
        const auto archive = archiveNodes(WsAbstractNode::minimumNodeCoverFromNodesInArray(nodes));
        return std::make_unique<PatchListDragData>(nodes, archive, *m_document);
    } catch (const ArchiveError& error) {
        Alert(Alert::Warning, tr("The selection cannot be dragged."), QString::fromUtf8(error.what())).runModal();
        return nullptr;
    }
}

// The cast succeeds only for the drag object itself, within this process. A drag from another
// document also gives null, so validateDrop() offers a copy and never a move between documents.
const PatchListDragData* WsPatchListController::ownDrag(const QMimeData& data) const
{
    const auto* drag = qobject_cast<const PatchListDragData*>(&data);
    return drag && drag->document() == m_document ? drag : nullptr;
}

// A drop onto a folder goes to its end, a drop onto a patch before it.
WsPatchListController::Place WsPatchListController::placeOf(const PatchListDropTarget& target) const
{
    // The node must not be null here; validateDrop() has put the concert in place of a missing
    // one. In a set with 3 patches, a drop onto the set gives index 3, while a drop at position 1
    // keeps index 1.
    const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(target.node);
    if (!folder)
        return placeOf(*target.node);
    return {folder, target.index == PatchListDropTarget::onto ? folder->numberOfChildren() : target.index};
}

// ---- What a drop would do ------------------------------------------------------------------------------------------

WsPatchListController::DropOperation WsPatchListController::validateDrop(
    const QMimeData& data, Qt::KeyboardModifiers keys, PatchListDropTarget& target) const
{
    if (!m_document)
        return DropOperation::None;
    const auto& concert = m_document->concert();
    if (!target.node)
        target = {concert, concert->numberOfChildren()};
    // With the skipped set at index 2, the target becomes index 3 of the concert. This comes
    // before the test for files, so it holds for both kinds of drop.
    if (target.node->isSet() && target.node->disabled())  // the nodes would be hidden in a skipped set
        target = {concert, concert->indexOfChild(*target.node) + 1};
    // Check for nodes first: asking a drag of nodes for its files would write these.
    if (!data.hasFormat(pasteboardType::nodes))
        return validateFileDrop(droppedPaths(data), target);

    const auto* drag = ownDrag(data);
    const auto dragged = drag ? drag->draggedNodes() : WsNodes();
    // This test precedes the next redirection, so a set dropped into itself is refused instead of
    // being placed after itself. It also ensures that an own drag has a first node further down.
    if (target.node->isPatch() || dragged.contains(target.node) || (drag && dragged.isEmpty()))
        return DropOperation::None;
    if (target.node->isSet() && PatchListDragData::holdsSet(data))
        target = {concert, concert->indexOfChild(*target.node) + 1};
    if (!drag)
        return DropOperation::Copy;
    // Shift alone still moves; it matters only together with Control.
    if (keys & Qt::ControlModifier)
        return keys & Qt::ShiftModifier ? DropOperation::CopyWithAliases : DropOperation::Copy;
    const auto from = placeOf(*dragged.first());
    const auto to = placeOf(target);
    // A single node at index 2 stays where it is both at position 2, before itself, and at
    // position 3, after itself. Several nodes always count as a move, because they may lie apart
    // and the move brings them together.
    const bool stays =
        dragged.size() == 1 && to.folder == from.folder && (to.index == from.index || to.index == from.index + 1);
    return stays ? DropOperation::None : DropOperation::Move;
}

// One unsuitable path refuses all of them. Folders count as patches without being searched here.
WsPatchListController::DropOperation WsPatchListController::validateFileDrop(
    const QStringList& paths, PatchListDropTarget& target) const
{
    bool hasPatches = false;
    for (const auto& path : paths) {
        const auto kind = kindOfDroppedFile(path, *target.node);
        if (kind == DroppedFile::Other)
            return DropOperation::None;
        hasPatches |= kind != DroppedFile::Setting;
    }
    // Settings alone may stay on a patch and add channels to it. As soon as a patch file or folder
    // is among them, the target becomes the position before that patch, and then each setting
    // makes a patch of its own too.
    if (hasPatches && target.node->isPatch())
        target = {target.node->parent(), placeOf(*target.node).index};
    return paths.isEmpty() ? DropOperation::None : DropOperation::Copy;
}

// ---- Dropping ------------------------------------------------------------------------------------------------------

bool WsPatchListController::acceptDrop(const QMimeData& data, Qt::KeyboardModifiers keys, PatchListDropTarget target)
{
    // Validating again corrects this function's own copy of the target, so the drop goes where the
    // list showed it.
    const auto operation = validateDrop(data, keys, target);
    if (operation == DropOperation::None)
        return false;
    const auto* documents = WsDocumentController::sharedDocumentController();
    if (documents && documents->currentDocument() != m_document)
        m_outlineView->activateWindow();
    if (!data.hasFormat(pasteboardType::nodes))
        return acceptFileDrop(droppedPaths(data), target);
    auto place = placeOf(target);
    const auto dragged = ownDrag(data) ? ownDrag(data)->draggedNodes() : WsNodes();
    bool isDone = true;
    // The work changes local variables by reference, and the result is read right afterwards, so
    // it has to run before finish() returns.
    finish(dragged.isEmpty() ? chosenNode() : dragged.first(), [&] {
        if (operation == DropOperation::Move) {
            performMoveOperationForNodes(dragged, place);
            m_moveAgainPlace = place;
        } else {
            const bool asAliases = operation == DropOperation::CopyWithAliases;
            isDone = !insertNodeData(data.data(pasteboardType::nodes), place, asAliases, tr("Copy")).isEmpty();
        }
    });
    return isDone;
}

// Somebody may have filled a folder with files that cannot be added. They get one message together, and each question
// is asked once. Whoever cancels one ends the drop.
bool WsPatchListController::acceptFileDrop(const QStringList& paths, const PatchListDropTarget& target)
{
    constexpr qsizetype mostFailures = 100, mostShown = 12;
    constexpr int mostAlerts = 3;  // about settings, which come one by one
    auto& node = *target.node;
    auto place = placeOf(target);
    // Folders are replaced by the files found in them before anything is added, so the total for
    // the progress bar is known.
    QStringList files;
    for (const auto& path : paths) {
        const bool isFolder = kindOfDroppedFile(path, node) == DroppedFile::Folder;
        const auto find = [path] { return patchFile::findIn(path); };
        files += isFolder ? findFiles(find, path, m_outlineView->window()) : QStringList(path);
    }
    bool hasAdded = false;
    int numAlerts = 0;
    QStringList failures;
    ImportQuestions questions;
    std::optional<LoadingBar> bar;  // there can be thousands, and each costs more than the one before
    // For a single file, the list of failures is not handed over and stays empty, so no collective
    // message follows.
    if (files.size() > 1) {
        questions.failures = &failures;
        bar.emplace(tr("Loading Patches..."));
    }
    // Returns whether to go on, not whether the file was added. A failure that was recorded lets
    // the loop continue until the 100th; one that left no record, such as a cancelled question,
    // ends it.
    const auto addPatch = [&](const QString& file) {
        const auto before = failures.size();
        const bool isAdded = !addPatchFile(file, place, false, questions).isEmpty();
        hasAdded |= isAdded;
        return isAdded || (failures.size() > before && failures.size() < mostFailures);
    };
    // Dropped onto a node, a setting adds channels to that node, rolled back if this fails; at a
    // position it becomes a new patch. The first two failures let the loop continue, the third
    // ends it.
    const auto addSetting = [&](const QString& path) {
        const auto addStrip = [&] {
            return WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode(
                {path}, node.countOfNormalChannels(), node, false);
        };
        const bool isOnto = target.index == PatchListDropTarget::onto;
        const bool isAdded = isOnto ? allOrNothing(addStrip) : addPatchForCSTPath(path, place) != nullptr;
        hasAdded |= isAdded;
        return isAdded || ++numAlerts < mostAlerts;
    };
    for (double done = 0; const auto& file : std::as_const(files)) {
        if (bar && bar->isCancelled())
            break;
        // With 4 files the bar shows 0, 0.25, 0.5 and 0.75, the share finished before each file.
        if (bar)
            bar->show(done++ / double(files.size()));
        // The files that came out of folders have not been classified yet.
        const bool isSetting = kindOfDroppedFile(file, node) == DroppedFile::Setting;
        if (!(isSetting ? addSetting(file) : addPatch(file)))
            break;
    }
    // The bar has to go before the modal message opens.
    bar.reset();
    if (!failures.isEmpty())
        Alert(Alert::Warning, tr("Can't open Patches / Sets"), shortList(failures, mostShown).join("\n\n")).runModal();
    // Also reached after a cancel: what was added until then stays, and the result reports it.
    m_moveAgainPlace = place;
    return hasAdded;
}
