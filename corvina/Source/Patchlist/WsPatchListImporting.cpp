// Patches and sets that come from an archive: the clipboard, patch files and channel strip settings.
#include <QClipboard>
#include <QGuiApplication>
#include <QScopeGuard>
#include <algorithm>
#include <optional>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Commands/DeletionQuestions.h"
#include "corvina/Source/Mixer/Commands/LoadingBar.h"
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"
#include "corvina/Source/Mixer/Models/ChannelMappings.h"
#include "corvina/Source/Mixer/Models/CutAliases.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/ImportQuestions.h"
#include "corvina/Source/Patchlist/Inspectors/PatchListInspectors.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

// Turns nodes into archives and archives back into nodes of the concert, for the clipboard, patch
// files and channel strip settings. Reading passes through importNodes(), which runs a decoder so
// that a failure is taken back, and decodePatchSetWithDecoder(), which checks the nodes, adds them
// and restores mappings that adding has removed. Questions to the user gather in an
// ImportQuestions object that outlives the attempt: an attempt with an open question yields no
// nodes, importWithAnswers() has the question asked, and then the import runs again from the
// start. loadInPlaceOf() builds on this to exchange one patch for another, bracketed by
// willUnloadPatch() and didLoadPatch().
constexpr const char* sourceKey = "sourceDocument";

// What drives the channels of the concert and its sets. Nodes lose it when they are added, as in another concert it
// would drive foreign channels. The patches of a new set drive those that have come with it.
using DrivenFromNodes = std::vector<std::pair<std::shared_ptr<WsAbstractNode>, WsMappingsByIndex>>;
// Call this before the nodes are added. It returns an entry for every node, also for one without
// such mappings, and each mapping keeps its index among those of its control. The copies refer to
// the channels of this concert.
DrivenFromNodes mappingsTo(const WsChannels& channels, const WsNodes& nodes, const WsUnarchiverDelegate& delegate)
{
    DrivenFromNodes found;
    for (const auto& top : nodes) {
        for (const auto& node : top->allNodes()) {
            WsMappingsByIndex mappings;
            // The ID is the one that the mappings were stored with, and the channel is the one
            // that the copies are to drive. They differ for strips that got a new ID when they
            // were read.
            const auto add = [&](const WsChannelID& id, const std::shared_ptr<WsAbstractChannel>& channel) {
                const auto ofChannel = node->parameterMappingsByIndexForChannelID(id);
                for (const auto& [identity, byIndex] : ofChannel.asKeyValueRange())
                    for (const auto& [index, mapping] : byIndex.asKeyValueRange())
                        if (const auto* driving = dynamic_cast<const WsChannelBasedParameterMapping*>(mapping.get()))
                            mappings[identity].insert(index, driving->copyForChannel(channel));
            };
            for (const auto& channel : channels)
                add(*channel->channelID(), channel);
            // Concerns patches in a set that is being read. The set's strips come along with it,
            // and the delegate knows under which ID each was stored. A strip without a stored ID
            // cannot be matched and is passed over.
            if (node != top)
                for (const auto& channel : top->channels())
                    if (const auto storedID = delegate.storedIDOf(*channel))
                        add(*storedID, channel);
            found.emplace_back(node, mappings);
        }
    }
    return found;
}

// What nodes from another concert drive of the master and the outputs, which are everywhere. They keep this only for
// controls that do the same here, and not the levels from there.
DrivenFromNodes mappingsToGlobalChannels(
    const WsAbstractFolder& folder, const WsNodes& nodes, const WsUnarchiverDelegate& delegate)
{
    // The folder's channels are narrowed down to the global ones before the search. Any other
    // channel of this concert would be a foreign one to nodes that come from elsewhere.
    auto channels = folder.effectiveChannels();
    channels.removeIf([](const auto& channel) { return !WsChannelTypeIsGlobal(channel->type()); });
    auto found = mappingsTo(channels, nodes, delegate);
    for (auto& [node, mappings] : found) {
        for (auto [identity, byIndex] : mappings.asKeyValueRange()) {
            // What the control does in the folder that the nodes will go into, as the standard for
            // what may stay.
            const auto here = folder.effectiveParameterMappingsForPluginIdentity(identity);
            byIndex.removeIf([&](const auto& entry) {
                auto* ofChannel = dynamic_cast<WsAbstractChannelParameterMapping*>(entry.value().get());
                // This one does not drive a global channel but, for instance, a strip of the set
                // being read. It came along with its target and stays without a comparison.
                if (!ofChannel || !channels.contains(ofChannel->channel()))
                    return false;
                ofChannel->setHasSavedValue(false);
                // True removes the mapping. A control that drives the master volume both there and
                // here keeps doing so, while one that drives something else here loses it.
                return std::ranges::none_of(here, [&](const auto& other) { return other->isEqual(*ofChannel); });
            });
        }
    }
    return found;
}

// The controls whose first target follows another one. It can, if the targets were put into another order.
KeySet controlsThatBeginWithFollower(const WsAbstractNode& node)
{
    // Starts with all mapped controls and strikes those that have no first target or whose first
    // target has a range of its own. Comparing the results from before and after the nodes are
    // added shows which controls have lost the target that others followed.
    auto identities = node.effectiveMappedPluginIdentities();
    identities.removeIf([&](const Key& identity) {
        const auto first = node.mappingForPluginIdentityAtIndex(identity, 0);
        const auto target = first ? first->parameterMapping() : nullptr;
        return !target || !target->graphFollowsFirstTarget();
    });
    return identities;
}

// Checks nodes that were read, and asks the user about them, before they are added to the concert.
class ReadNodes {
    Q_DECLARE_TR_FUNCTIONS(WsPatchListController)

public:
    // Throws unless the nodes are patches or sets of patches, without duplicates.
    static void checkShape(const WsNodes& nodes)
    {
        QSet<const WsAbstractNode*> seen;
        for (const auto& top : nodes) {
            for (const auto& node : top->allNodes()) {
                // A patch may be at any level, but a set only at the top, so sets within sets and
                // whole concerts are refused. A top node with a parent is part of another node in
                // the archive and would be added twice.
                const bool fits = node->isPatch() || (node->isSet() && node == top);
                if (!fits || top->parent() || seen.contains(node.get()))
                    throw ArchiveError(tr("It holds something other than patches and sets."));
                seen.insert(node.get());
            }
        }
        // Without nodes the loop finds nothing wrong, so this case needs a check of its own.
        if (nodes.isEmpty())
            throw ArchiveError(tr("It holds no patches or sets."));
    }

    // A set does not count, even if it holds a single patch.
    static bool isOnePatch(const WsNodes& nodes) { return nodes.size() == 1 && nodes.first()->isPatch(); }

    static bool confirmMultiple()
    {
        Alert alert(Alert::Warning, tr("The selected file contains multiple patches"),
            tr("The .patch file you are trying to add contains more than one patch. Click Add to add all of the "
               "patches in the file to the Patch List, or click Cancel to cancel adding the file."));
        alert.setButtons(tr("Add"), tr("Cancel"));
        return alert.runModal() == Alert::Default;
    }

    // Older files can contain aliases without their channels.
    static WsChannels aliasesWithoutChannel(const WsAbstractNode& node)
    {
        auto channels = node.channels();
        channels.removeIf([](const auto& channel) { return !channel->isAliasWithoutChannel(); });
        return channels;
    }

    static bool confirmLossOfAliases()
    {
        Alert alert(Alert::Warning, tr("Imported Patch or Set Contains Alias"),
            tr("One or more items (patches or sets) you are importing contains an alias to a channel strip not found "
               "in this concert."));
        // Cancel is the default button here, unlike in confirmMultiple(). That is why the answer
        // is compared the other way round.
        alert.setButtons(tr("Cancel"), tr("Add Without It"));
        return alert.runModal() != Alert::Default;
    }

    // Channels of the new patches that could cause feedback.
    static WsChannels openMicrophones(const WsNodes& nodes, const WsMixerModel& mixer)
    {
        const auto master = mixer.masterChannel();
        WsChannels open;
        // If the master is missing, muted or turned down completely, nothing can feed back through
        // it. The user is then not asked, whatever the channels are like.
        if (!master || master->isMuted() || master->longVolume() <= 0)
            return open;
        // Looks at each node's own channels and does not descend, so the list has to contain the
        // nodes below sets as well. Aliases without a channel are passed over, as prepare()
        // removes them anyway.
        for (const auto& node : nodes)
            for (const auto& channel : node->channels())
                if (!channel->isAliasWithoutChannel() && channel->isFeedbackPossible())
                    open.append(channel);
        return open;
    }

    static Alert::Answer askAboutFeedback()
    {
        Alert alert(Alert::Warning, tr("Feedback Warning"),
            tr("The patches or sets you are importing contain unmuted audio channels which could produce feedback.  Are "
               "you sure you want to continue?"));
        // prepare() tells the buttons apart: the first leaves the channels alone, Alert::Alternate
        // switches on their feedback protection and Alert::Other mutes them. Escape means that the
        // import is not wanted.
        alert.setButtons(tr("Continue"), tr("Feedback Protection"), tr("Mute Channels"));
        alert.setEscapeAnswer(Alert::Escape);
        alert.setDontWarnDefaultsKey(feedbackKey, Alert::Default);
        return alert.runModal();
    }
    // Serves twice: for the alert's own memory of not warning again, and as the name of this
    // question in ImportQuestions.
    static constexpr auto feedbackKey = "dontWarnAgain_importFeedback";

    // Replacing the old patch also removes the strips that other patches share with it.
    static bool mayReplace(const std::shared_ptr<WsAbstractNode>& old, ImportQuestions& questions)
    {
        // True if no strips are shared or the user has agreed. The old patch is captured by value
        // because the question is asked later, from importWithAnswers(), when this call has long
        // returned.
        return !DeletionQuestions::areShared({old}) || questions.settle(DeletionQuestions::aliasesKey, [old] {
            return DeletionQuestions::confirmDeletion(WsNodes {old});
        });
    }

    // Returns false while a question is not answered.
    static bool prepare(
        const WsNodes& tops, const WsMixerModel& mixer, bool warnsIfMultiple, ImportQuestions& questions)
    {
        // The questions concern every patch, also those within sets, so the tree is flattened once
        // for all checks.
        WsNodes nodes;
        for (const auto& top : tops)
            nodes += top->allNodes();
        const bool hasLostAliases =
            std::ranges::any_of(nodes, [](const auto& node) { return !aliasesWithoutChannel(*node).isEmpty(); });
        // Determined before anything is changed, and used again further down to apply the user's
        // answer to the same channels.
        const auto open = openMicrophones(nodes, mixer);
        if (!isOnePatch(tops))
            questions.replacedPatch = nullptr;  // a set is added to it, and may share its strips
        // Ask all questions in one attempt.
        bool isAnswered =
            !warnsIfMultiple || isOnePatch(tops) || questions.settle("severalPatches", confirmMultiple);
        // These lines use &= because it evaluates its right side even after a false. With && the
        // first open question would hide the others, and each would cost the user another attempt.
        isAnswered &= !questions.replacedPatch || mayReplace(questions.replacedPatch, questions);
        isAnswered &= !hasLostAliases || questions.settle("lostAliases", confirmLossOfAliases);
        isAnswered &= open.isEmpty() || questions.settle(feedbackKey, [&questions] {
            questions.feedbackAnswer = askAboutFeedback();
            return questions.feedbackAnswer != Alert::Escape;
        });
        // Up to here the nodes are unchanged. They are altered only in an attempt for which all
        // answers are there.
        if (!isAnswered)
            return false;
        for (const auto& node : std::as_const(nodes))
            for (const auto& alias : aliasesWithoutChannel(*node))
                node->removeChannelInteractively(alias, false);
        // The answer sits in questions, not in a local variable, because it was given between an
        // earlier attempt and this one.
        for (const auto& channel : open) {
            if (questions.feedbackAnswer == Alert::Other)
                channel->setMuted(true);
            else if (questions.feedbackAnswer == Alert::Alternate)
                channel->setFeedbackProtectionEnabled(true);
        }
        return true;
    }
};

void takeOverProgramChange(WsNodeEngine& patch, const WsNodeEngine& old)
{
    patch.setProgramChangeNumber(old.programChangeNumber());
    patch.setHasProgramChangeNumber(old.hasProgramChangeNumber());
}

// Keeps the old patch's settings for being selected and for tempo: these belong to its place in the concert, not to its
// sound.
void takeOverAttributes(WsNodeEngine& patch, const WsNodeEngine& old)
{
    // Each value is taken over together with the flag that says whether it is in use, also when it
    // is switched off.
    patch.setTempo(old.ownTempo());
    patch.setHasTempo(old.hasTempo());
    takeOverProgramChange(patch, old);
    patch.setDefersPatchChange(old.defersPatchChange());
    patch.setInstantlyKillsPatches(old.instantlyKillsPatches());
    patch.setHasTimeSignature(old.hasTimeSignature());
    patch.setTimeSignature(old.ownTimeSignature());
}

// With those of the nodes below them.
WsChannels channelsOf(const WsNodes& nodes)
{
    // A strip and its alias in another of the nodes are both listed, as nothing is left out here.
    WsChannels channels;
    for (const auto& top : nodes)
        for (const auto& node : top->allNodes())
            channels += node->channels();
    return channels;
}

// A sound that replaces another is for the same player: it stays at his keyboards and his output. A bus that only the
// old patch hears goes with it, and so do the sends through which a strip without output is heard.
void takeOverPlayer(const WsPatch& patch, const WsPatch& old)
{
    const auto isPlayed = [](const auto& channel) { return !channel->keyboards().isEmpty(); };
    // Needs a name of its own, because played points into this list until the end of the method.
    const auto before = old.channels();
    // The first strip of the old patch that is played from a keyboard sets the example for all
    // strips of the new one. If there is none, the new patch keeps what its file says.
    const auto played = std::ranges::find_if(before, isPlayed);
    const auto around = old.parent()->effectiveChannels();
    // Decides whether the old output still leads anywhere without the old patch. A negative index
    // means no output, an output that is no bus stays, and a bus stays only if a channel of the
    // surrounding folders listens to it.
    const auto stays = [&](const WsChannelRoute& output) {
        return output.index >= 0 && (!output.isBus || std::ranges::any_of(around, [&](const auto& group) {
            return group->hearsBus(output.index);
        }));
    };
    for (const auto& channel : patch.channels()) {
        // Strips without a keyboard layer are not played and keep their own routing as well.
        if (played == before.end() || !channel->keyboardLayer())
            continue;
        const auto& former = *(*played)->keyboardLayer();
        channel->keyboardLayer()->setMultitimbralSettings(former.multitimbralSettings());
        channel->keyboardLayer()->setMultitimbralEnabled(former.multitimbralEnabled());
        channel->keyboardLayer()->setKeyboardIndex(former.keyboardIndex());
        // If the old output does not last, the strip keeps the one it was created with.
        if (const auto output = (*played)->getOutputIndex(); output && stays(*output))
            channel->setOutputIndexIsBus(output->index, output->isBus);
    }
}

// Copies get strips of their own, also in place of aliases. But those of the node and the folders around it are heard
// in the copy anyway, where a second one would double them.
QSet<QString> withoutHeardIn(QSet<QString> ofAliases, const WsAbstractNode& node)
{
    // Goes from the node up to the concert. A strip of the set around is struck from the list when
    // its patch is pasted into the same set, but stays in it for another set, where the strip is
    // not heard.
    for (const auto* around = &node; around; around = around->parent().get())
        for (const auto& channel : around->channels())
            ofAliases.remove(channel->UUID());
    return ofAliases;
}

void putOnClipboard(const QByteArray& nodes)
{
    // The clipboard takes ownership of the data in setMimeData(), hence the release().
    auto data = std::make_unique<QMimeData>();
    data->setData(pasteboardType::nodes, nodes);
    QGuiApplication::clipboard()->setMimeData(data.release());
}

QByteArray nodesOnClipboard()
{
    // There may be no data at all. That gives the same empty array as a clipboard without nodes,
    // so callers need one check only.
    const auto* data = QGuiApplication::clipboard()->mimeData();
    return data ? data->data(pasteboardType::nodes) : QByteArray();
}

}  // namespace

// ---- Reading nodes into the concert --------------------------------------------------------------------------------

bool WsPatchListController::importWithAnswers(ImportQuestions& questions, const std::function<bool()>& import)
{
    // Asking lets the user do other things, and this controller may be gone afterwards. The loop
    // therefore checks self before it touches m_document.
    const QPointer<WsPatchListController> self(this);
    const auto begunIn = chosenNode();
    PnAlertCollector::sharedInstance().startCollecting();  // show alerts once, as each attempt causes the same ones
    // The first attempt runs directly, and the repeated ones run through finish() with the node
    // that was chosen at the start. An attempt that fails must leave nothing behind, as the next
    // one begins anew.
    bool isImported = import();
    while (!isImported && questions.ask() && self && m_document)  // the concert may have been closed meanwhile
        finish(begunIn, [&] { isImported = import(); });
    PnAlertCollector::sharedInstance().finishCollecting();
    return isImported;
}

// Runs the decoder so that everything it did is taken back unless it returns nodes. An empty
// result without an ArchiveError means that a question is open, and that is not reported. An error
// goes to the list of failures if there is one, otherwise to an alert.
WsNodes WsPatchListController::importNodes(
    const QString& failure, const std::function<WsNodes()>& decode, QStringList* failures)
{
    WsNodes nodes;
    QString problem;
    PnAlertCollector::sharedInstance().startCollecting();
    // Covers exceptions other than ArchiveError, which leave this method. On the normal way it is
    // dismissed below, because there collecting has to end before the alert of this method
    // appears.
    auto endCollecting = qScopeGuard([] { PnAlertCollector::sharedInstance().finishCollecting(); });
    std::optional<LoadingBar> bar(tr("Loading Patch..."));
    allOrNothing([&] {
        try {
            nodes = decode();
        } catch (const ArchiveError& error) {
            // The exception must not pass through allOrNothing(). Kept as text, it leaves the list
            // empty, and the false below has the started work taken back.
            problem = QString::fromUtf8(error.what());
        }
        return !nodes.isEmpty();
    });
    m_document->compile();
    // The loading bar has to disappear before the collected alerts and the one below are shown.
    bar.reset();
    endCollecting.dismiss();
    PnAlertCollector::sharedInstance().finishCollecting();
    if (!problem.isEmpty() && failures)
        failures->append(failure + ' ' + problem);
    else if (!problem.isEmpty())
        Alert(Alert::Warning, tr("Can't open Patches / Sets"), failure + "\n\n" + problem).runModal();
    return nodes;
}

// Returns an empty list while a question is open, and throws ArchiveError if the nodes do not fit.
// Otherwise the nodes are in the concert on return, and place lies behind the last of them.
WsNodes WsPatchListController::decodePatchSetWithDecoder(
    Coder& coder, Place& place, const QString& undoName, bool warnsIfMultiple, ImportQuestions& questions)
{
    const auto nodes = WsAbstractNode::decodeNodesWithCoder(coder);
    ReadNodes::checkShape(nodes);
    if (!ReadNodes::prepare(nodes, *m_document->mixerModel(), warnsIfMultiple, questions))
        return {};
    // Corrected before the mappings are gathered, as these depend on the folder that the nodes
    // really go into. A set meant for the inside of another set ends up in the concert, with other
    // channels around it.
    place = placeThatTakes(nodes, place);
    Places places;
    // Three nodes for index 2 get the places 2, 3 and 4, and place goes on at 5.
    while (places.size() < nodes.size())
        places.append({place.folder, place.index++});
    // A patch that replaces another would also collide with the one it is about to replace. Its
    // number is settled in loadInPlaceOf() after the old patch has gone.
    if (!questions.replacedPatch)
        keepProgramChangesApart(nodes);
    const auto& delegate = *delegateOfCoder(coder);
    const bool isFromHere = delegate.isFromDocument();
    // Nodes of this concert may go on driving any channel that they find around them here. Those
    // from elsewhere are held to the global channels.
    const auto kept = isFromHere ? mappingsTo(place.folder->effectiveChannels(), nodes, delegate)
                                 : mappingsToGlobalChannels(*place.folder, nodes, delegate);
    std::vector<KeySet> before;
    // Fills a list parallel to kept, so that both can be read with the same index after the nodes
    // are added.
    for (const auto& [node, mappings] : kept)
        before.push_back(controlsThatBeginWithFollower(*node));
    // Here the nodes lose their mappings to channels outside, so everything that is to be given
    // back must have been collected by now.
    addNodes(nodes, places, undoName);
    if (isFromHere)
        CutAliases::of(*m_document).bringBack(channelsOf(nodes));
    CopiedChannels::ensureAreHeard(nodes, isFromHere ? m_document->mixerModel()->channels() : WsChannels());
    // Sets the name again, since the steps after addNodes() may have changed it.
    m_document->undoManager()->setActionName(undoName);
    {
        // Undo takes the nodes out as a whole, so the changes that follow need no steps of their
        // own.
        const UndoRegistrationDisabled disabled(m_document->undoManager());
        for (size_t i = 0; i < kept.size(); ++i) {
            const auto& [node, mappings] = kept[i];
            // Comes before the search for followers below, because a target that is given back
            // here can lead the others again.
            node->addParameterMappingsByIndexForPluginIdentities(mappings);
            // A target covers its whole range if the one that it followed has not come along.
            for (const auto& identity : controlsThatBeginWithFollower(*node) - before[i]) {
                // Subtracting the earlier result leaves the controls that have a follower in front
                // only since the nodes were added. The search has already made sure that a first
                // mapping with a target exists.
                const auto target = node->mappingForPluginIdentityAtIndex(identity, 0)->parameterMapping();
                // An empty graph and no following give the target a range of its own. Otherwise it
                // would go on following a target that is not there.
                target->setScalingGraph({});
                target->setGraphFollowsFirstTarget(false);
            }
        }
    }
    // Only nodes in a concert know its layout.
    if (coder.version() != 0 && coder.version() <= patchFile::lastVersionOfFormerProgram)
        for (const auto& top : nodes)
            for (const auto& node : top->allNodes())
                node->optimizeNode();
    return nodes;
}

WsNodes WsPatchListController::readPatchFile(
    const QString& path, Place& place, bool warnsIfMultiplePatches, ImportQuestions& questions)
{
    return importNodes(
        tr("\"%1\" could not be added to the concert.").arg(fileNameInText(path)),
        [&] {
            // The decoder runs inside patchFile::read(), so everything that it adds to the concert
            // is covered by importNodes().
            const auto nodes = patchFile::read(path, *m_document, questions, [&](Coder& coder) {
                return decodePatchSetWithDecoder(coder, place, tr("Add Patches"), warnsIfMultiplePatches, questions);
            });
            // Gathers the strips of all patches, also within sets, so that missing plug-ins are
            // reported for the whole file at once.
            std::vector<qint32> strips;
            for (const auto& channel : channelsOf(nodes))
                strips.push_back(channel->instID());
            PnDocumentTellOfMissingPlugIns(m_document->pelionDocument(), strips);
            return nodes;
        },
        questions.failures);
}

// Starts with no answers, so every question is asked for this file. addPatchFile() instead takes
// the caller's questions and any answers already in them.
WsNodes WsPatchListController::addPatchSetWithURL(const QString& path, Place& place, bool warnsIfMultiplePatches)
{
    ImportQuestions questions;
    return addPatchFile(path, place, warnsIfMultiplePatches, questions);
}

WsNodes WsPatchListController::addPatchFile(
    const QString& path, Place& place, bool warnsIfMultiple, ImportQuestions& questions)
{
    WsNodes nodes;
    importWithAnswers(questions, [&] {
        // Each attempt overwrites the result, so what is returned comes from the last one.
        nodes = readPatchFile(path, place, warnsIfMultiple, questions);
        return !nodes.isEmpty();
    });
    return nodes;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

QByteArray WsPatchListController::archiveNodes(const WsNodes& nodes) const
{
    // Has to stay alive until the nodes are encoded, as the archive is to hold the values that are
    // heard now.
    const savedValues::SavedForNow asTheySound(nodes);
    WsArchiverDelegate delegate(m_document, WsArchiverDelegate::CopyNodes);
    WsKeyedArchiver archiver;
    archiver.setDelegate(&delegate);
    // insertNodeData() compares this number with that of its own concert and so finds out whether
    // a copy comes from the same one.
    archiver.encodeObjectForKey(CopiedChannels::numberOf(*m_document), sourceKey);
    // Stored apart from the nodes because a reader has to decide what becomes of aliases before it
    // decodes the first node.
    patchFile::encodeChannelUUIDs(nodes, archiver);
    WsAbstractNode::encodeNodesWithCoder(nodes, archiver);
    return archiver.finishEncoding();
}

// Adds archived nodes at the place, either with strips of their own or as aliases of the existing
// ones. All of the decoding is inside the lambda, because every attempt needs a fresh delegate and
// unarchiver.
WsNodes WsPatchListController::insertNodeData(
    const QByteArray& data, Place& place, bool channelsAsAliases, const QString& undoName)
{
    WsNodes nodes;
    ImportQuestions questions;
    const bool isAdded = importWithAnswers(questions, [&] {
        nodes = importNodes(tr("The copy could not be added to the concert."), [&] {
            WsUnarchiverDelegate delegate(
                m_document, channelsAsAliases ? WsUnarchiverDelegate::AliasNodes : WsUnarchiverDelegate::CopyNodes);
            WsKeyedUnarchiver unarchiver(data);
            unarchiver.setDelegate(&delegate);
            // Read before the nodes, since decoding them and choosing their mappings depends on
            // whether they come from this concert.
            const auto source = unarchiver.decodeObjectForKey(sourceKey).toULongLong();
            delegate.setIsFromDocument(source == CopiedChannels::numberOf(*m_document));
            if (!channelsAsAliases)
                delegate.setUnresolvedAliasedChannelUUIDs(
                    withoutHeardIn(patchFile::channelsOfAliases(unarchiver), *place.folder));
            else if (!patchFile::resolveAliases(unarchiver, delegate, questions))
                return WsNodes();
            try {
                // The user has chosen these nodes himself, so there is no question about there
                // being several.
                return decodePatchSetWithDecoder(unarchiver, place, undoName, false, questions);
            } catch (const WsConcreteChannelCreateException& error) {
                // The hint below helps only if the strips exist in this concert and aliases were
                // not what the user asked for. In other cases the error passes on unchanged.
                if (channelsAsAliases || !delegate.isFromDocument())
                    throw;
                throw ArchiveError(error.text() + ' '
                    + tr("Paste as Alias needs no further ones: the copy then plays through the same channel strips."));
            }
        });
        return !nodes.isEmpty();
    });
    // place lies behind the last added node, so moveAgain() can put other nodes there.
    if (isAdded)
        m_moveAgainPlace = place;
    return nodes;
}

// Inserts nodes at given positions of the whole hierarchy, without questions and without
// registering undo here. Each index has to count the nodes inserted before it. Surplus nodes or
// indexes are ignored, and nodes of the wrong shape throw before the first one is inserted.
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

// Without a selection, nodes go to the end of the concert, and if the concert is selected last, to
// its beginning. Otherwise they follow the last selected node: behind child 2 of a set, that is
// index 3. A set that would land in a set is moved out later by decodePatchSetWithDecoder().
WsNodes WsPatchListController::pasteNodeData(const QByteArray& data, bool channelsAsAliases, const QString& undoName)
{
    // duplicate() passes on whatever archiveSelection() returns, which is empty if nothing could
    // be copied.
    if (data.isEmpty())
        return {};
    const auto& concert = m_document->concert();
    const auto selected = selectedNodes();
    Place place {concert, selected.isEmpty() ? concert->numberOfChildren() : 0};
    if (!selected.isEmpty() && selected.last() != concert)
        place = {selected.last()->parent(), placeOf(*selected.last()).index + 1};
    return insertNodeData(data, place, channelsAsAliases, undoName);
}

// The channels have to be grouped by their patches, as newPatchFromSelection() lists them. If A
// has the strips x and y, and B has y as well as z, then x, y and z are copied, and the mappings
// from B to y are added at the end.
bool WsPatchListController::copyChannelsToNode(const WsChannels& channels, WsAbstractNode& node)
{
    // A strip that several of the patches share is copied once, with what the controls of each do to it.
    WsChannels strips;
    QSet<QString> ofAliases;
    for (const auto& channel : channels) {
        if (std::ranges::any_of(strips, [&](const auto& strip) { return strip->UUID() == channel->UUID(); }))
            continue;
        strips.append(channel);
        if (channel->isAlias())
            ofAliases.insert(channel->UUID());
    }
    try {
        WsArchiverDelegate delegate(m_document, WsArchiverDelegate::CopyNodes);
        delegate.setUnresolvedAliasedChannelUUIDs(withoutHeardIn(ofAliases, node));
        // The same delegate serves writing and reading. The copies come back in the order of
        // strips, and the loops below rely on the same index for both.
        const auto data = WsKeyedArchiver::archivedData(listOf(strips), PropertyListFormat::Binary, &delegate);
        const auto copies = objectsIn<WsAbstractChannel>(WsKeyedUnarchiver::unarchivedObject(data, &delegate));
        // Those of a patch at once, so that a control's mappings keep their order: it shows the value of the first one.
        for (qsizetype first = 0, next = 0; first < strips.size(); first = next) {
            const auto isOfOther = [&](const auto& strip) { return strip->parent() != strips[first]->parent(); };
            // Finds the end of the run of strips with the same parent. With x and y from A and z
            // from B, the first round adds the copies 0 and 1, and the second adds copy 2.
            next = std::find_if(strips.begin() + first, strips.end(), isOfOther) - strips.begin();
            node.addChannelsInteractively({copies.begin() + first, copies.begin() + next}, false);
        }
        for (const auto& channel : channels) {
            // This always finds an entry, because the first loop has put one in for every UUID.
            const auto strip = std::ranges::find(strips, channel->UUID(), &WsAbstractChannel::UUID) - strips.begin();
            if (strips[strip] != channel)  // the copy has brought the mappings of the first one
                node.addParameterMappingsByIndexForPluginIdentities(channelMappings::copyFor(
                    copies.at(size_t(strip)), channel->parent()->parameterMappingsByIndexForChannel(*channel)));
        }
        // Runs when all copies are in the node, since one copy may be heard through another.
        for (const auto& channel : node.channels())
            CopiedChannels::ensureIsHeard(*channel, node, m_document->mixerModel()->channels());
        return true;
    } catch (const ArchiveError& error) {
        Alert(Alert::Warning, tr("Can't create Channel"), QString::fromUtf8(error.what())).runModal();
        // Channels added before the error are still in the node. A caller that does not want half
        // a patch has to wrap this in allOrNothing(), as newPatchFromSelection() does with the
        // false returned here.
        return false;
    }
}

// An empty result means that there was nothing to copy or that it failed. The user already knows
// about a failure, so callers simply stop.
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
    const auto nodes = archiveSelection();
    if (nodes.isEmpty())
        return;
    putOnClipboard(nodes);
    // An empty CutAliases takes the place of what an earlier cut has left. The aliases kept then
    // belong to what is on the clipboard now.
    CutAliases().keepIn(*m_document);
}

// The archive and the aliases are made while the nodes are still in the concert. The clipboard
// changes only after the nodes are deleted, so it keeps its contents if the user declines. If the
// archive fails, nothing is deleted.
void WsPatchListController::cut(QObject*)
{
    const auto nodes = archiveSelection();
    const CutAliases aliases(channelsOf(minimumSelectedNodeCover()));
    if (nodes.isEmpty() || !deleteSelectedItems(tr("Cut")))
        return;
    putOnClipboard(nodes);
    aliases.keepIn(*m_document);
}

// If there are no nodes on the clipboard, pastes channels into the selected patch.
void WsPatchListController::pasteFromClipboard(bool asAliases)
{
    if (const auto nodes = nodesOnClipboard(); !nodes.isEmpty())
        pasteNodeData(nodes, asAliases, tr("Paste"));
    else if (auto* mixer = mixerViewController())
        mixer->pasteChannelsAsAliases(asAliases);
}

void WsPatchListController::paste(QObject*) { pasteFromClipboard(false); }
void WsPatchListController::pasteAsAlias(QObject*) { pasteFromClipboard(true); }

// Hands the archive over directly, so the clipboard keeps what is on it.
void WsPatchListController::duplicate(QObject*) { pasteNodeData(archiveSelection(), false, tr("Duplicate")); }

// ---- Loading a file ------------------------------------------------------------------------------------------------

// Returns null, and adds no patch, if the channel cannot be created. Without a name of its own, the patch is called like
// its strip: first like the file, and later like another sound that the strip gets.
std::shared_ptr<WsPatch> WsPatchListController::addPatchForCSTPath(const QString& path, Place& place)
{
    // Checked in the target folder before anything is made, which spares adding a patch just to
    // take it back.
    if (!WsNewChannelController::canCreateChannelsWithCSTPathsAtIndexInNode({path}, 0, *place.folder))
        return nullptr;
    const auto patch = newPatch();
    const auto undoName = tr("Create Patch for Channel Strip");
    const bool isMade = allOrNothing([&] {
        selectWhenUndone(selectedNodes());
        addNodes({patch}, {place}, undoName);
        // A false takes the patch out again, together with the step for the selection.
        return WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode({path}, 0, *patch, false);
    });
    if (!isMade)
        return nullptr;
    // The strip exists at this point, as a failure has returned above. The patch gets the picture
    // that belongs to its icon.
    patch->setImagePath(WsPreferences::getImagePathForIconID(patch->channels().first()->iconID()));
    m_document->undoManager()->setActionName(undoName);
    // Leaves the place behind the new patch, as decodePatchSetWithDecoder() does, so that a caller
    // can add the next one there.
    ++place.index;
    return patch;
}

// Works on the first selected node and returns false if that is not a patch. The questions are
// told about the old patch in advance, because decoding treats a replacement differently from an
// addition.
bool WsPatchListController::loadPatch(const QString& path)
{
    m_inspectors->keepLibrary();
    const auto old = std::dynamic_pointer_cast<WsPatch>(selectedNodes().value(0));
    ImportQuestions questions;
    questions.replacedPatch = old;
    return old && importWithAnswers(questions, [&] { return loadInPlaceOf(old, path, questions); });
}

bool WsPatchListController::loadInPlaceOf(
    const std::shared_ptr<WsPatch>& old, const QString& path, ImportQuestions& questions)
{
    // Channel strip settings do not pass through ReadNodes::prepare(), so the question about
    // shared strips is asked here. For patch files it is asked there, when it is clear that the
    // file really replaces the patch.
    if (!patchFile::hasExtension(path) && !ReadNodes::mayReplace(old, questions))
        return false;
    const auto engine = m_document->corvinaEngine();
    engine->listEvent(ListEvent::blockReconfigurationStart);
    // Ends the block on every way out of this method, including the early returns below. Start and
    // end have to stay in pairs.
    const auto unblock = qScopeGuard([&] { engine->listEvent(ListEvent::blockReconfigurationEnd); });

    // Determined before loading, because deleting the old patch below also takes its channels.
    const bool wasBlank = old->patchPath().isEmpty() && old->channels().isEmpty();
    // The new patch is inserted here while the old one is still in the list. If that is at index
    // 3, it moves to 4, and when it goes, the new one is left at 3.
    auto place = placeOf(*old);
    std::shared_ptr<WsPatch> patch;  // replaces the old patch; null for a set or several patches, which do not
    const bool isLoaded = allOrNothing([&] {
        WsNodes loaded;
        selectWhenUndone({old});
        if (patchFile::hasExtension(path)) {
            const auto factoryFolder = WsPreferences::localApplicationSupportFolder() + "/Corvina Patches/";
            m_document->setLoadingPatchFactory(path.startsWith(factoryFolder));
            // Resets the flag also if reading throws. Otherwise later patches would count as
            // loaded from the factory folder, too.
            const auto endFactory = qScopeGuard([this] { m_document->setLoadingPatchFactory(false); });
            loaded = readPatchFile(path, place, true, questions);
        } else if (const auto made = addPatchForCSTPath(path, place)) {
            // Has to happen now, while the old patch still has the channels whose keyboard and
            // output are taken over.
            takeOverPlayer(*made, *old);
            loaded = {made};
        }
        // A set fails the cast and several nodes are not looked at, so both leave patch null. The
        // old patch then stays beside what was loaded, and the method returns early with success.
        patch = std::dynamic_pointer_cast<WsPatch>(loaded.size() == 1 ? loaded[0] : nullptr);
        return !loaded.isEmpty();
    });
    if (!isLoaded || !patch)
        return isLoaded;

    // From here until didLoadPatch() updates are ignored. A return between the two would leave the
    // list in that state.
    willUnloadPatch(old);
    // Goes first, because the count below must no longer include the old patch: more than one then
    // means a patch besides the new one. The name can be empty, as didLoadPatch() sets it.
    removeNodesDeleteChannels({old}, true, {});
    // Patch files have their own attributes, so a blank patch keeps only its number, if necessary.
    if (!wasBlank || !patchFile::hasExtension(path))
        takeOverAttributes(*patch->engineNode(), *old->engineNode());
    else if (patch->hasProgramChange() && m_document->concert()->programChangeCount(patch->patchChangeNumber()) > 1)
        takeOverProgramChange(*patch->engineNode(), *old->engineNode());  // another patch has the file's number
    // Set before didLoadPatch(), which passes the patch on to update the current path.
    patch->setPatchPath(path);
    didLoadPatch(patch);
    announce(tr("Load Patch"));  // whoever only listens to the library's names would not know
    return true;
}

// Opens the bracket around the exchange and registers its opposite, didLoadPatch(), for the same
// patch. As undo runs backwards, this first step comes last there: it ends the ignoring, then
// shows and selects the old patch again.
void WsPatchListController::willUnloadPatch(const std::shared_ptr<WsPatch>& patch)
{
    m_ignoreUpdates = true;
    m_document->undoManager()->registerUndo(this, [=](auto& list) { list.didLoadPatch(patch); });
}

// Closes the bracket. The willUnloadPatch() registered here is the first step of undo, so updates
// are also ignored while undo exchanges the patches, and redo turns the pair round again.
void WsPatchListController::didLoadPatch(const std::shared_ptr<WsPatch>& patch)
{
    // Cleared before the list is reloaded and the patch selected, as both have to take effect.
    m_ignoreUpdates = false;
    reload();
    selectItemsByExtendingSelection({patch}, false);
    m_document->updateCurrentPatchPath(patch);
    m_document->undoManager()->registerUndo(this, [=](auto& list) { list.willUnloadPatch(patch); });
    m_document->undoManager()->setActionName(tr("Load Patch"));
}
