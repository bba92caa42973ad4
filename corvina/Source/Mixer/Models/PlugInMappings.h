// Updates the mappings to plug-ins when these are moved or removed, in the node of their channel and in those of its
// aliases. Can be undone whenever the change of the channel can. Main thread only.
#pragma once

#include <QList>
#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/model/values/Key.h"

class WsAbstractChannel;
class WsAbstractNode;
class WsMapping;
struct PnSlotMove;

namespace plugInMappings {

using Channel = std::shared_ptr<WsAbstractChannel>;

// Call when plug-ins have moved between slots of two channels, which may be the same. A mapping stays in its node if
// the node has the new channel or an alias of it. Otherwise it moves from the node of `from` to the node of `to`; in
// any other node it is removed.
void applyTransform(std::span<const PnSlotMove> moves, const Channel& from, const Channel& to);

// Call when the plug-in in the slot was removed or replaced. What bypassed it then bypasses the new one.
void remove(const Channel& channel, int slot);

// A plug-in in a slot of a strip. One that is not installed has no index, only a name.
struct PlugInInSlot {
    int slot = 0;
    int32_t catalogueIndex = 0;
    std::string name;
    friend auto operator<=>(const PlugInInSlot&, const PlugInInSlot&) = default;
};
using PlugIns = std::vector<PlugInInSlot>;
PlugIns plugInsOf(const WsAbstractChannel& channel);

// The mappings to plug-ins that settings of the strip have replaced. They come back with their plug-in, also in another
// slot, as for somebody who tries one setting after the other.
struct Removed {
    std::weak_ptr<WsAbstractNode> node;
    std::weak_ptr<WsAbstractChannel> channel;
    Key identity;
    qsizetype index = 0;
    QList<std::shared_ptr<WsMapping>> ofControl;  // all of the control's mappings; the removed one is at the index
};
using RemovedByPlugIn = std::map<PlugInInSlot, std::vector<Removed>>;

// Call when a setting has replaced the plug-ins `before`. A control that has got something else to do meanwhile keeps
// that.
void exchange(const Channel& channel, const PlugIns& before, RemovedByPlugIn& removed);

// Call when the channel's plug-ins were created again.
void awakenAgain(const Channel& channel);

}  // namespace plugInMappings
