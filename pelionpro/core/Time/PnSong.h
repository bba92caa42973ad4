// What holds for a whole project: tempo, meter and how strips pan. Main thread.
#pragma once

#include "pelionpro/core/PnTypes.h"

enum PnPanLaw : int32_t {
    kPnBalance = 0,        // turning to one side fades the other out
    kPnConstantPower = 1,  // -3 dB on each side in the centre
    kPnConstantPowerFullCentre = 2  // the same, 3 dB louder
};
void PnSong_SetPanLaw(PNDOCUMENT document, int32_t law);

// Beats per minute. Others give the nearer end.
constexpr double kPnLowestTempo = 5;
constexpr double kPnHighestTempo = 990;
constexpr bool PnIsTempo(double bpm) { return bpm >= kPnLowestTempo && bpm <= kPnHighestTempo; }
void PnSong_SetTempo(PNDOCUMENT document, double bpm);
double PnSong_GetTempo(PNDOCUMENT document);

struct alignas(8) PnMeter {
    int32_t numerator = 4;
    int32_t denominator = 4;
};
constexpr int32_t kPnMostBeats = 128;
constexpr int32_t kPnShortestBeat = 64;
constexpr bool PnIsMeter(PnMeter meter)
{
    return meter.numerator > 0 && meter.numerator <= kPnMostBeats && meter.denominator > 0
        && kPnShortestBeat % meter.denominator == 0;
}
// What is no meter changes nothing. Any thread.
void PnSong_SetMeter(PNDOCUMENT document, PnMeter meter);
PnMeter PnSong_GetMeter(PNDOCUMENT document);
