// Keeps the mappings to plug-ins right when those move or go: in the node of their channel, and in those of its
// aliases. The changes can be undone whenever those of the channel can. Main thread only.
#pragma once

#include <memory>
#include <span>

class WsAbstractChannel;
struct PnSlotMove;

namespace plugInMappings {

using Channel = std::shared_ptr<WsAbstractChannel>;

// Plug-ins have moved between slots of the two channels, which may be the same. A mapping stays in its node when that
// has the new channel or an alias of it. Otherwise it goes to the node of `to` if it was in that of `from`, and is
// removed if it was in another.
void applyTransform(std::span<const PnSlotMove> moves, const Channel& from, const Channel& to);

// The plug-in in the slot has gone.
void remove(const Channel& channel, int slot);

// The channel's plug-ins have been made anew.
void awakenAgain(const Channel& channel);

}  // namespace plugInMappings
