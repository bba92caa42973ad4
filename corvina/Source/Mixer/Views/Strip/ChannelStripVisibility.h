// Which sections of channel strips are visible: a bit for each.
#pragma once

#include "corvina/Source/Mixer/Models/WsChannelType.h"

namespace ChannelStripVisible {

constexpr auto maskKey = "channelStripVisibleMask_1";  // the user's setting

enum : quint32 {
    EQ = 0x1,
    Inserts = 0x2,
    Sends = 0x4,
    Input = 0x8,
    Output = 0x10,
    Name = 0x80,
    Number = 0x100,
    Icon = 0x200,
    Latency = 0x400,
    Expression = 0x800,
    Label = 0x1000,
    MIDIOutput = 0x2000,
    Badges = 0x4000,
    All = EQ | Inserts | Sends | Input | Output | Name | Number | Icon | Latency | Expression | Label | MIDIOutput | Badges,
};

}  // namespace ChannelStripVisible

// The visible sections that exist for this type of channel.
constexpr quint32 effectiveVisibleMask(quint32 mask, WsChannelType type)
{
    using namespace ChannelStripVisible;
    switch (type) {
    case WsChannelType::Input:
    case WsChannelType::OtherInput:
        return mask & ~(MIDIOutput | Expression | Input);
    case WsChannelType::Bus:
        return mask & ~(MIDIOutput | Expression | Input | Sends);
    case WsChannelType::Output:
        return mask & ~(MIDIOutput | Expression | Input | Sends | Output);
    case WsChannelType::Master:
        return mask & (Badges | Icon | Name);
    case WsChannelType::ExternalInstrument:
        return mask;
    default:
        return mask & ~MIDIOutput;
    }
}
