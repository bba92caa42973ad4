// Updates the mappings to plug-ins when these are moved or removed, in the node of their channel and in those of its
// aliases. Can be undone whenever the change of the channel can. Main thread only.
#pragma once

#include <QList>
#include <memory>
#include <span>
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

// Call when the plug-in in the slot was removed.
void remove(const Channel& channel, int slot);

// A mapping that is removed with its plug-in, for when that comes back.
struct Kept {
    std::weak_ptr<WsAbstractNode> node;
    std::weak_ptr<WsAbstractChannel> channel;
    Key identity;
    qsizetype index = 0;
    QList<std::shared_ptr<WsMapping>> ofControl;  // all of the control's mappings; this one is at the index
};
std::vector<Kept> mappingsToKeep(const Channel& channel, int slot);

// Call when the plug-in is back in its slot. A control that has got something else to do meanwhile keeps that.
void bringBack(const Channel& channel, const std::vector<Kept>& mappings);

// Call when the channel's plug-ins were created again.
void awakenAgain(const Channel& channel);

}  // namespace plugInMappings
