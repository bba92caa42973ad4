/*
 * Forwards a project's pan law, tempo and meter to its document; if that is null, setters do
 * nothing and getters return a zero tempo or the default meter.
 */
#include "pelionpro/core/Time/PnSong.h"

#include <algorithm>

#include "pelionpro/core/Project/PnProject.h"

using namespace pelion;

void PnSong_SetPanLaw(PNDOCUMENT document, int32_t law)
{
    if (document)
        document->setPanLaw(std::clamp<int32_t>(law, kPnBalance, kPnConstantPowerFullCentre));
}

void PnSong_SetTempo(PNDOCUMENT document, double bpm)
{
    // NaN differs from itself and is dropped here, as std::clamp would let it through.
    if (document && bpm == bpm)
        document->setTempo(std::clamp(bpm, kPnLowestTempo, kPnHighestTempo));
}

double PnSong_GetTempo(PNDOCUMENT document) { return document ? document->song.tempo : 0; }

void PnSong_SetMeter(PNDOCUMENT document, PnMeter meter)
{
    if (document && PnIsMeter(meter))
        document->transport.meter = meter;
}

PnMeter PnSong_GetMeter(PNDOCUMENT document) { return document ? document->transport.meter.load() : PnMeter(); }
