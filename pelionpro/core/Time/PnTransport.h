// A project's transport: play state, song position, metronome and MIDI clock. All derive from one counter that advances
// with the audio, and keeps its position when the tempo, sample rate or device changes.
//
// Real-time safe, unless noted.
#pragma once

#include <array>
#include <optional>

#include "pelionpro/core/PnTypes.h"
#include "pelionpro/core/Time/PnSong.h"

// Does nothing if it is already playing, unless `rewinds` is set.
void PnTransportStart(PNDOCUMENT document, bool rewinds);
void PnTransportStop(PNDOCUMENT document);
bool PnTransportIsPlaying(PNDOCUMENT document);

// The counter uses the new tempo at once, but a song with Sync that plays keeps its own to its end, as do recorded
// loops that keep time with the counter. The project and its plug-ins follow at the next PnApplicationIdle, without a
// callback. Returns false, and changes nothing, if the tempo is invalid: see PnSong.h.
bool PnTransportSetTempo(PNDOCUMENT document, double bpm);
// The same for the tempo of an outside clock. Also returns false if the counter plays only for recorded loops.
bool PnTransportSetTempoFromOutside(PNDOCUMENT document, double bpm);
// The same for the tempo of a patch, which is only compared. While a song with Sync plays, the counter keeps that
// song's tempo, and uses the new one when the song ends or another one starts; unless the song began in this patch, and
// the tempo is not `isNew` but corrected. One thread at a time.
bool PnTransportSetPatchTempo(PNDOCUMENT document, const void* patch, double bpm, bool isNew);
// The same for its meter. Without a song, the new meter begins with a bar.
void PnTransportSetPatchMeter(PNDOCUMENT document, const void* patch, PnMeter meter, bool isNew);
// Songs with Sync start in this tempo, whatever was set meanwhile. 0: they start in the latest one.
void PnTransportSetTempoOfSongs(PNDOCUMENT document, double bpm);
double PnTransportGetTempoOfSongs(PNDOCUMENT document);
// Returns the tempo that the first recorded loop of a song has given, if that song's patches ask for `bpm`; otherwise
// `bpm`.
double PnTransportGetTempoInSong(PNDOCUMENT document, double bpm);
// The latest tempo, set here or for the song; 0 without a document.
double PnTransportGetTempo(PNDOCUMENT document);
// The tempo of the counter and its MIDI clock: another one while a song with Sync keeps its own.
double PnTransportGetPlayedTempo(PNDOCUMENT document);

// ---- Backing tracks, which play with or without the transport. Main thread only.

bool PnSongsArePlaying(PNDOCUMENT document);
// Songs that have started after this time, in microseconds, play on. Returns whether one of them has Sync, and so needs
// the transport.
bool PnSongsStop(PNDOCUMENT document, uint64_t time);
bool PnSongsOrLoopsArePlaying(PNDOCUMENT document);

// ---- Loopers. What they record is saved once the take has ended. Main thread only.

bool PnLoopersRecord(PNDOCUMENT document);
void PnLoopersEndTakes(PNDOCUMENT document);

// ---- The song's position, in ticks

constexpr int64_t kPnTicksPerQuarter = 960;
int64_t PnSong_SPL(PNDOCUMENT document);  // negative while a song is counted in

// Position in the current meter; all values count from 1.
struct PnClockElements {
    static constexpr int32_t kBarBeforeStart = -8;

    int32_t bar = 1;
    int32_t beat = 1;
    int32_t division = 1;  // sixteenths
    int32_t tick = 1;
};
PnClockElements PnSong_ClockToElements(PNDOCUMENT document, int64_t position);

// ---- The metronome

// Clicks on each beat while the transport is playing. For `volume` see PnEvent.h. Silent if the device lacks the output
// pair. The metronome belongs to no strip and is not saved. Main thread only.
void PnMetronomeSet(PNDOCUMENT document, bool isOn, int32_t outputPair, int32_t volume);

// ---- MIDI clock

// A clock, start, continue or stop.
struct PnClockPulse {
    static constexpr int32_t kNoJump = -1;

    uint8_t status = 0;
    int64_t framesAgo = 0;        // before the end of the last processed block
    int32_t sixteenth = kNoJump;  // for Continue after a jump: the song's position in sixteenth notes
};
// For the MIDI thread: at a frame of the next block, another machine's clock is at that quarter note of its song. The
// counter follows it while it plays. `begins`: the machine has just started or continued there, and so does the
// counter.
void PnTransportFollow(PNDOCUMENT document, int32_t frame, double quarters, bool begins = false);

// Removes and returns the oldest pulse. Call it from one thread at a time. If nobody calls it, the queue fills up and
// later pulses are lost.
std::optional<PnClockPulse> PnTransportTakePulse(PNDOCUMENT document);
