// The types of mixer channels, and what each supports.
#pragma once

#include <QString>

enum class WsChannelType : qint32 {
    Audio = 0,
    Tuner = 1,
    Instrument = 2,
    Input = 3,
    OtherInput = 4,     // a second type of input, which differs only for the engine
    Bus = 5,
    Output = 6,
    Master = 7,
    Aux = 8,
    ExternalInstrument = 9,
};

constexpr bool isChannelType(qint32 type) { return type >= 0 && type <= 9; }

// The name for users, such as "Inst" when abbreviated; not every type has a shorter one.
QString stringForTypeAbbreviate(WsChannelType type, bool abbreviated);

// The same for adjacent channels of the device, counted from 1: "Input 1", "Out 3-4".
QString labelForDeviceChannels(WsChannelType type, int first, int count, bool abbreviated);

// Outputs and the master exist once per concert, and are never copied.
constexpr bool WsChannelTypeIsGlobal(WsChannelType type)
{
    return type == WsChannelType::Output || type == WsChannelType::Master;
}

constexpr bool hasAudioInput(WsChannelType type)
{
    return type == WsChannelType::Audio || type == WsChannelType::Tuner || type == WsChannelType::ExternalInstrument;
}

constexpr bool hasBusInput(WsChannelType type)
{
    return type == WsChannelType::Audio || type == WsChannelType::Tuner || type == WsChannelType::Aux;
}

constexpr bool hasReWireInput(WsChannelType type)
{
    return type == WsChannelType::Aux || type == WsChannelType::ExternalInstrument;
}

constexpr bool hasInputStream(WsChannelType type) { return hasAudioInput(type) || hasBusInput(type); }

constexpr bool hasMIDIInput(WsChannelType type)
{
    return type == WsChannelType::Instrument || type == WsChannelType::ExternalInstrument;
}

constexpr bool hasAudioOutput(WsChannelType type) { return !WsChannelTypeIsGlobal(type); }

constexpr bool hasSends(WsChannelType type)
{
    return type == WsChannelType::Audio || type == WsChannelType::Aux || hasMIDIInput(type);
}

constexpr bool hasExpression(WsChannelType type) { return hasSends(type); }

constexpr bool hasControllerTransform(WsChannelType type) { return hasSends(type) || type == WsChannelType::Tuner; }

constexpr bool hasChannelStripSetting(WsChannelType type) { return type != WsChannelType::Master; }
