// The pedals, wheels and other controls of a keyboard, and what a channel makes of them.
#pragma once

#include <cstdint>

#include "corvina/Source/Engine/HeldNotes.h"
#include "platform/midi/MidiMessage.h"

class WsChannelEngine;

inline namespace performance_engine {

// Pedals, wheels and the pressure of a channel, which have a position of rest. So has that of a key: see
// PartPlayer::pressKey().
bool canBeHeld(const CEv& event);
// Wind controllers send it as channel pressure, too.
bool isBreathOrPressure(const CEv& event);
bool isSustainDown(const CEv& event);
// Whether channels take the last position of this control when their patch begins: expression pedals and modulation
// wheels stay where they were left.
constexpr bool staysWhereLeft(int32_t controller)
{
    return controller == midi::Expression || controller == midi::Modulation;
}
inline bool staysWhereLeft(const CEv& event)
{
    return event.kind() == midi::ControlChange && staysWhereLeft(event.data1);
}

// Identifies a control within its channel, or the key. For pitch bend, the first data byte belongs to the value.
int32_t controllerOf(const CEv& event);
int32_t restOf(midi::Kind kind);
inline CEv withoutFrame(CEv event)
{
    event.frame = 0;
    return event;
}

// ---- With the filters and the transform of a channel

bool isFiltered(const WsChannelEngine& channel, const CEv& event);
bool isTransformed(const WsChannelEngine& channel, const CEv& event);
// What the channel receives for an event that it does not filter.
CEv outputOf(const WsChannelEngine& channel, const CEv& event);
bool changes(const WsChannelEngine& channel, const CEv& event);
// Whether the channel gets this controller as it comes.
bool takes(const WsChannelEngine& channel, midi::Controller controller);
ControllerTransform transformOf(const WsChannelEngine& channel, CEv event);

// The pedal of a hi-hat, for example, which only tells of its movements.
bool isFootPedal(const CEv& event, int32_t output);
// Whether a channel that makes `output` of the control takes its last position when its patch begins.
bool takesPosition(const CEv& event, int32_t output);

}  // namespace performance_engine
