// Tempo, beats and time for the table of actions.
#pragma once

#include "corvina/Source/Mappings/Actions/ActionTable.h"

namespace actions {

constexpr int32_t tempoUnits = 10'000;  // of a beat per minute

int32_t tempo(const ActionScene& now);
QString tempoText(const ActionScene& now, int32_t tempo);
// A button taps the tempo, all other controllers set it.
void tapOrSetTempo(WsActionParameterMapping& mapping, const std::optional<WsController>& from, int32_t value);

// MIDI clock has come in: the mapping counts it in lastValue().
int32_t isSecondHalfOfBeat(const ActionScene& now);
float flashOfClock(const ActionScene& now, int32_t value);
QString clockText(const ActionScene& now, int32_t value);

// The beat in its bar, counted from 1.
int32_t beat(const ActionScene& now);
float flashOfBeat(const ActionScene& now, int32_t beat);
QString beatText(const ActionScene& now, int32_t beat);

// In seconds since midnight. The text of 0 is the current time.
int32_t timeOfDay(const ActionScene& now);
float positionInHour(const ActionScene& now, int32_t time);
QString timeText(const ActionScene& now, int32_t time);

}  // namespace actions
