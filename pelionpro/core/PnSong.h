// What holds for a whole project: tempo, meter and how strips pan. Main thread.
#pragma once

#include "pelionpro/core/PnTypes.h"

enum PnPanLaw : int32_t {
    kPnBalance = 0,        // turning to one side fades the other out
    kPnConstantPower = 1,  // -3 dB on each side in the centre
    kPnConstantPowerFullCentre = 2  // the same, 3 dB louder
};
void PnSong_SetPanLaw(PNDOCUMENT document, int32_t law);
int32_t PnSong_GetPanLaw(PNDOCUMENT document);

// Beats per minute. Others give the nearer end.
constexpr double kPnLowestTempo = 5;
constexpr double kPnHighestTempo = 990;
void PnSong_SetTempo(PNDOCUMENT document, double bpm);
double PnSong_GetTempo(PNDOCUMENT document);

struct PnMeter {
    int32_t numerator = 4;
    int32_t denominator = 4;
};
void PnSong_SetMeter(PNDOCUMENT document, PnMeter meter);
PnMeter PnSong_GetMeter(PNDOCUMENT document);
