/*
 * Asks before channels are deleted, with up to three questions for each: about its mappings, its
 * aliases, and patches that would fall silent. Questions with nothing to report are skipped, and
 * the first refusal ends the sequence. "Yes to All" is remembered in the object for each kind of
 * question, so one object has to serve a whole deletion. For whole nodes, only channels with
 * aliases elsewhere are asked about.
 */
#include "corvina/Source/Mixer/Commands/DeletionQuestions.h"

#include <QSet>
#include <algorithm>

#include "corvina/Source/Foundation/ShortList.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

// The channels with aliases in other nodes, and these aliases.
QList<std::pair<std::shared_ptr<WsAbstractChannel>, WsChannels>> sharedChannels(const WsNodes& tops)
{
    WsNodes nodes;
    for (const auto& top : tops)
        nodes += top->allNodes();
    // Has to be complete before any alias is examined, since an alias may be in a node that comes
    // later in the list.
    QSet<const WsAbstractNode*> going;
    for (const auto& node : std::as_const(nodes))
        going.insert(node.get());
    QList<std::pair<std::shared_ptr<WsAbstractChannel>, WsChannels>> shared;
    for (const auto& node : std::as_const(nodes)) {
        for (const auto& channel : node->channels()) {
            // Aliases are passed over here; they count only as something that an original would
            // take with it.
            auto aliases = channel->isAlias() ? WsChannels() : channel->aliases();
            // Aliases in nodes that are deleted too are no extra loss. If a channel has aliases in
            // patches A and B and A goes as well, only B's is reported.
            aliases.removeIf([&](const auto& alias) { return going.contains(alias->parent().get()); });
            if (!aliases.isEmpty())
                shared.append({channel, aliases});
        }
    }
    return shared;
}

// The patches with strips that play to the bus of this aux, and which nobody else would hear.
WsNodes patchesSilencedWithout(const WsAbstractChannel& aux, const WsChannels& going)
{
    const auto bus = aux.getInputIndex();
    if (!bus || !bus->isBus || aux.isAlias() || !aux.parent())
        return {};
    // Only the node of the aux and those below it are examined.
    auto patches = aux.parent()->allNodes();
    patches.removeIf([&](const auto& node) {
        auto left = node->effectiveChannels();
        // Strips that go too cannot fall silent, and groups that go too cannot take over. The aux
        // itself belongs in `going`: otherwise it can count as a listener of its own bus and hide
        // the loss.
        left.removeIf([&](const auto& channel) { return going.contains(channel); });
        const auto playsToBus = [&](const auto& channel) {
            const auto output = channel->getOutputIndex();
            return output && output->isBus && output->index == bus->index;
        };
        // Keeps a patch only if a remaining strip plays to the bus and no remaining channel hears
        // it. With a strip on bus 4, a second aux on bus 4 is enough to drop the patch from the
        // list.
        return !node->isPatch() || std::ranges::none_of(left, playsToBus)
            || std::ranges::any_of(left, [&](const auto& channel) { return channel->hearsBus(bus->index); });
    });
    return patches;
}

// Where the sound would be missing.
QString namesOf(const WsNodes& nodes)
{
    QStringList names;
    for (const auto& node : nodes)
        names << WsPatchListController::titleOf(*node);
    return shortListOf(names);
}

WsNodes nodesOf(const WsChannels& aliases)
{
    WsNodes nodes;
    for (const auto& alias : aliases)
        nodes << alias->parent();
    return nodes;
}

}  // namespace

bool DeletionQuestions::confirmDeletion(
    const WsAbstractChannel& channel, qsizetype mappings, const WsChannels& aliases, const WsChannels& going)
{
    const auto isConfirmed = [&](bool& isGivenForAll, const char* key, qsizetype count, const QString& one,
                                 const QString& many, const QString& rest = {}) {
        // Both values go into one arg() call, so a channel name that contains "%2" is not itself
        // replaced. `rest` is added afterwards for the same reason: it contains names of nodes.
        return count == 0
            || ask(isGivenForAll, key,
                (count == 1 ? one : many).arg(nameInText(channel.name()), QString::number(count)) + rest);
    };
    const auto silenced = patchesSilencedWithout(channel, going);
    return isConfirmed(m_mappingsMayGo, "dontWarnAgain_deleteChannelMappings", mappings,
               tr("Channel \"%1\" has %2 parameter mapping.  Are you sure you want to delete it?"),
               tr("Channel \"%1\" has %2 parameter mappings.  Are you sure you want to delete it?"))
        && isConfirmed(m_aliasesMayGo, aliasesKey, aliases.size(),
            tr("Channel \"%1\" has %2 alias.  Are you sure you want to delete it?"),
            tr("Channel \"%1\" has %2 aliases.  Are you sure you want to delete it?"),
            ' ' + tr("These lose this sound, too: %1.").arg(namesOf(nodesOf(aliases))))
        && isConfirmed(m_soundMayGo, "dontWarnAgain_deleteChannelWithSound", silenced.size(),
            tr("Channel \"%1\" plays the sound of %2 patch.  Are you sure you want to delete it?"),
            tr("Channel \"%1\" plays the sound of %2 patches.  Are you sure you want to delete it?"),
            ' ' + tr("Without it, channel strips are silent here: %1.").arg(namesOf(silenced)));
}

bool DeletionQuestions::ask(bool& isGivenForAll, const char* dontWarnKey, const QString& text)
{
    if (isGivenForAll)
        return true;
    Alert alert(Alert::Warning, tr("Confirm Channel Delete"), text);
    // Without m_offersAll the third title is empty.
    alert.setButtons(tr("Yes"), tr("No"), m_offersAll ? tr("Yes to All") : QString());
    alert.setEscapeAnswer(Alert::Escape);
    alert.setDontWarnDefaultsKey(dontWarnKey, Alert::Default);
    const auto answer = alert.runModal();
    isGivenForAll = answer == Alert::Other;
    // Kept apart from a plain "No", which refuses just this question. Both make the method return
    // false.
    m_areCancelled = answer == Alert::Escape;
    return answer != Alert::Alternate && !m_areCancelled;
}

bool DeletionQuestions::areShared(const WsNodes& nodes) { return !sharedChannels(nodes).isEmpty(); }

bool DeletionQuestions::confirmDeletion(const WsNodes& nodes)
{
    const auto shared = sharedChannels(nodes);
    // "Yes to All" is offered only if there is more than one channel to ask about.
    DeletionQuestions questions(shared.size() > 1);
    // Stops at the first refusal, which refuses the deletion as a whole, even if earlier channels
    // were confirmed. With no shared channels the result is true without a question. The count of
    // 0 leaves out the question about mappings.
    return std::ranges::all_of(
        shared, [&](const auto& entry) { return questions.confirmDeletion(*entry.first, 0, entry.second, {}); });
}
