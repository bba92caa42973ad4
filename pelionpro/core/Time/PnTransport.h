// A project's time: whether it plays, where the song is, the metronome and the pulses of MIDI clock. All come from one
// counter, which the sound moves on, and which stays where it is when the tempo, the rate or the device changes.
//
// Any thread, those that play too, where nothing else is said.
#pragma once

#include <array>
#include <optional>

#include "pelionpro/core/PnTypes.h"

// Starting while it plays changes nothing, unless it rewinds.
void PnTransportStart(PNDOCUMENT document, bool rewinds);
void PnTransportStop(PNDOCUMENT document);
bool PnTransportIsPlaying(PNDOCUMENT document);

// The counter follows at once, the song and its plug-ins with the next PnApplicationIdle, which calls no callback for
// it. False, and no change, for what is no tempo: see PnSong.h.
bool PnTransportSetTempo(PNDOCUMENT document, double bpm);
// The one that was set last, here or for the song; 0 without a document.
double PnTransportGetTempo(PNDOCUMENT document);

// ---- The song's position, in ticks

constexpr int64_t kPnTicksPerQuarter = 960;
int64_t PnSong_SPL(PNDOCUMENT document);

// In the present meter, and counted from 1.
struct PnClockElements {
    static constexpr int32_t kBarBeforeStart = -8;

    int32_t bar = 1;
    int32_t beat = 1;
    int32_t division = 1;  // sixteenths
    int32_t tick = 1;
};
PnClockElements PnSong_ClockToElements(PNDOCUMENT document, int64_t position);

// ---- The metronome

// It clicks on each beat while the transport plays, at a volume as in PnEvent.h. At a pair of outputs that the device
// lacks it is silent. It belongs to no strip, and is not stored. Main thread.
void PnMetronomeSet(PNDOCUMENT document, bool isOn, int32_t outputPair, int32_t volume);

// ---- MIDI clock

// A clock, start, continue or stop.
struct PnClockPulse {
    uint8_t status = 0;
    int64_t framesAgo = 0;  // before the end of what has been played
};
// The oldest one that has not been taken. One thread at a time; when none comes by, later pulses are lost.
std::optional<PnClockPulse> PnTransportTakePulse(PNDOCUMENT document);
