/*
 * Finds patches and sets by number or program, and reads the number, position and name to show for
 * the current node. Lookups start from fresh lists of the enabled nodes and return null when
 * nothing fits. The text functions turn such a null into dashes. They take 0 as a request for the
 * current node, so one function serves both a chosen number and the present state.
 */
#include "corvina/Source/Mappings/Actions/NodeActions.h"

#include <algorithm>

#include "corvina/Source/Engine/NodeTitle.h"
#include "platform/midi/Midi.h"

namespace actions {

namespace {

const QString nothing = QStringLiteral("---");

bool isPatch(const Node& node) { return node && !dynamic_cast<const WsFolderEngine*>(node.get()); }

// An unknown number gives null and does not fall back to the current node.
Node patchOrCurrent(const ActionScene& now, int32_t number)
{
    return number > 0 ? patchWithNumber(*now.engine, now.current, number) : now.current;
}

}  // namespace

NodeEngines patches(const WsCorvinaEngine& engine)
{
    const auto concert = engine.concertNode();
    return concert ? concert->enabledChildren() : NodeEngines();
}

NodeEngines sets(const WsCorvinaEngine& engine)
{
    const auto concert = engine.concertNode();
    return concert ? concert->enabledChildFolders() : NodeEngines();
}

Node patchWithNumber(const WsCorvinaEngine& engine, const Node& /*from*/, int32_t number)
{
    const auto all = patches(engine);
    // Compares the patches' own numbers, not their places, and takes the first match.
    const auto found = std::ranges::find(all, number, &WsNodeEngine::patchNumber);
    return found == all.end() ? nullptr : *found;
}

Node patchWithProgram(const WsCorvinaEngine& engine, const Node& /*from*/, int32_t program)
{
    return engine.patchForProgramChange(program);
}

Node setWithNumber(const WsCorvinaEngine& engine, const Node& /*from*/, int32_t number)
{
    // Number 1 is at index 0. 0 and numbers past the last set give null.
    return sets(engine).value(number - 1);
}

QString nameOfNode(const Node& node, const QString& without) { return node ? titleOf(*node) : without; }

QString nameOfConcert(const ActionScene& now, int32_t /*value*/) { return nameOfNode(now.engine->concertNode()); }

int32_t currentPatch(const ActionScene& now) { return now.current ? now.current->patchNumber() : 0; }

int32_t currentSet(const ActionScene& now)
{
    // A node that is not found has index -1, so adding 1 gives 0 when neither the node nor its
    // parent is an enabled set. At index 2 the result is 3.
    const auto all = sets(*now.engine);
    // A set itself can be current.
    return now.current ? int32_t(std::max(all.indexOf(now.current), all.indexOf(now.current->parent())) + 1) : 0;
}

int32_t currentProgram(const ActionScene& now) { return now.current ? now.current->programChangeNumber() : 0; }

float positionOfProgram(const ActionScene& now, int32_t program)
{
    return now.current && now.current->hasProgramChangeNumber() ? float(program) / midi::highestValue : 0;
}

QString patchName(const ActionScene& now, int32_t number)
{
    const auto patch = patchOrCurrent(now, number);
    return isPatch(patch) ? titleOf(*patch) : nothing;
}

QString patchNumber(const ActionScene& now, int32_t number)
{
    const auto patch = patchOrCurrent(now, number);
    // A patch whose number is 0 shows dashes, as if it had none.
    return isPatch(patch) && patch->patchNumber() != 0 ? QString::number(patch->patchNumber()) : nothing;
}

QString setName(const ActionScene& now, int32_t number)
{
    // Falls back to the current set first, and then to the concert if no set is current.
    const int32_t shown = number > 0 ? number : currentSet(now);
    return shown > 0 ? nameOfNode(setWithNumber(*now.engine, now.current, shown), nothing)
                     : nameOfNode(now.engine->concertNode());
}

// currentProgram() alone cannot show that a program number is missing, so dashes replace its text
// here.
std::optional<QString> missingProgram(const ActionScene& now)
{
    return now.current && now.current->hasProgramChangeNumber() ? std::nullopt : std::optional(nothing);
}

}  // namespace actions
