// Patches and sets for the table of actions: which one an action selects, and what it shows of them.
#pragma once

#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/Actions/ActionTable.h"

namespace actions {

using Node = std::shared_ptr<WsNodeEngine>;

// Those that are enabled. Copies: the main thread may edit the concert meanwhile.
NodeEngines patches(const WsCorvinaEngine& engine);
NodeEngines sets(const WsCorvinaEngine& engine);

// ---- The node to select

template <auto neighbour, int steps = 1>
Node step(const WsCorvinaEngine& engine, const Node& from, int32_t /*value*/)
{
    auto node = from;
    for (int i = 0; i < steps; ++i)
        node = (engine.*neighbour)(node);
    return node;
}
constexpr auto previousPatch = step<&WsCorvinaEngine::previousPatchAfterNode>;
constexpr auto nextPatch = step<&WsCorvinaEngine::nextPatchAfterNode>;
constexpr auto tenPatchesBack = step<&WsCorvinaEngine::previousPatchAfterNode, 10>;
constexpr auto tenPatchesOn = step<&WsCorvinaEngine::nextPatchAfterNode, 10>;
constexpr auto previousSet = step<&WsCorvinaEngine::previousSetAfterNode>;
constexpr auto nextSet = step<&WsCorvinaEngine::nextSetAfterNode>;

// Patches and sets are counted from 1.
Node patchWithNumber(const WsCorvinaEngine& engine, const Node& from, int32_t number);
Node patchWithProgram(const WsCorvinaEngine& engine, const Node& from, int32_t program);
Node setWithNumber(const WsCorvinaEngine& engine, const Node& from, int32_t number);

// ---- What is shown

int32_t currentPatch(const ActionScene& now);
int32_t currentSet(const ActionScene& now);  // 0 outside the enabled sets
int32_t currentProgram(const ActionScene& now);
float positionOfProgram(const ActionScene& now, int32_t program);

QString nameOfNode(const Node& node, const QString& without = {});
// The name of the node that the action would select now.
template <auto select>
QString nameOfPatch(const ActionScene& now, int32_t /*value*/)
{
    return nameOfNode(select(*now.engine, now.current, 0));
}
template <auto select>
QString nameOfSet(const ActionScene& now, int32_t /*value*/)
{
    return nameOfNode(select(*now.engine, now.current, 0), "---");
}
QString nameOfConcert(const ActionScene& now, int32_t value);

QString patchName(const ActionScene& now, int32_t number);
QString patchNumber(const ActionScene& now, int32_t number);
QString setName(const ActionScene& now, int32_t number);
std::optional<QString> missingProgram(const ActionScene& now);

}  // namespace actions
