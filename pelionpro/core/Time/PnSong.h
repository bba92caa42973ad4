// Settings of a whole project: tempo, meter and pan law. Main thread only, unless noted.
#pragma once

#include "pelionpro/core/PnTypes.h"

enum PnPanLaw : int32_t {
    kPnBalance = 0,        // panning to one side fades out the other
    kPnConstantPower = 1,  // -3 dB on each side in the centre
    kPnConstantPowerFullCentre = 2  // the same, but 3 dB louder
};
void PnSong_SetPanLaw(PNDOCUMENT document, int32_t law);

// Limits in beats per minute. Values outside are clamped.
constexpr double kPnLowestTempo = 5;
constexpr double kPnHighestTempo = 990;
constexpr bool PnIsTempo(double bpm) { return bpm >= kPnLowestTempo && bpm <= kPnHighestTempo; }

struct alignas(8) PnMeter {
    int32_t numerator = 4;
    int32_t denominator = 4;

    bool operator==(const PnMeter&) const = default;
};
constexpr int32_t kPnMostBeats = 128;
constexpr int32_t kPnShortestBeat = 64;
constexpr bool PnIsMeter(PnMeter meter)
{
    return meter.numerator > 0 && meter.numerator <= kPnMostBeats && meter.denominator > 0
        && kPnShortestBeat % meter.denominator == 0;
}
// Invalid meters are ignored. Thread-safe.
void PnSong_SetMeter(PNDOCUMENT document, PnMeter meter);
PnMeter PnSong_GetMeter(PNDOCUMENT document);

// ---- Offered: Corvina does not call these ----

void PnSong_SetTempo(PNDOCUMENT document, double bpm);
double PnSong_GetTempo(PNDOCUMENT document);
