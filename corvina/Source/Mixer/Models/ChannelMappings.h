// The mappings that a channel takes along when it is copied or exported: they belong to its node, but only the channel
// knows who it is in the new place. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class Coder;

namespace channelMappings {

// What drives the channel in its node.
void encode(const WsAbstractChannel& channel, Coder& coder);
// Returns it as WsAbstractChannel::takeArchivedMappings() does. Also reads old archives, where nodes had no mappings.
QVariant decode(const WsAbstractChannel& channel, Coder& coder);

// The node has taken these channels up: what drove them where they come from drives them here. A mapping takes the
// place among those of its screen control that it had there, or one behind those that are there already: the first of
// them is what the control shows.
enum class Order { AsBefore, BehindOthers };
void bringBack(WsAbstractNode& node, const WsChannels& channels, Order order);

}  // namespace channelMappings
