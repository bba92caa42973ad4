// Takes the mappings of a channel along when the channel is copied or exported. Mappings belong to the node, but only
// the channel knows its new identity. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Models/MappingSlots.h"

class Coder;

namespace channelMappings {

// Writes the mappings that drive the channel in its node, and the "Same as Input" of their screen controls. If channels
// are copied by themselves, the labels and other settings of these controls go along.
void encode(const WsAbstractChannel& channel, Coder& coder);
// Returns them as WsAbstractChannel::takeArchivedMappings() does. Also reads old archives, in which nodes had no
// mappings.
QVariant decode(const WsAbstractChannel& channel, Coder& coder);

// Call when the node has taken over the channels: restores the mappings that drove them in their former node. The order
// matters, as a screen control shows the value of its first mapping. `AsBefore` restores a mapping's former place in
// the list of its screen control; `BehindOthers` appends it, but neither to the concert's mappings if it overrode them
// in a patch, nor to those of anything but songs from the same node if it drives the alias of a song.
enum class Order { AsBefore, BehindOthers };
void bringBack(WsAbstractNode& node, const WsChannels& channels, Order order);

// The same mappings of another channel, for one of its aliases or copies.
WsMappingsByIndex copyFor(const std::shared_ptr<WsAbstractChannel>& channel, WsMappingsByIndex mappings);

}  // namespace channelMappings
