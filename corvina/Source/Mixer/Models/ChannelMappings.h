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

// The node has taken these channels up: what drove them where they come from drives them here.
void bringBack(WsAbstractNode& node, const WsChannels& channels);

}  // namespace channelMappings
