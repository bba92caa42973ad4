/*
 * Passes calls for the transport, metronome and MIDI clock on to the document, after checking that
 * there is one. Tempos and meters out of range are turned down here, not clamped. Backing tracks
 * are found by searching the strips for plug-ins that take audio files and have Play set, and are
 * stopped through the same parameter. Song positions are split into bars, beats and sixteenths by
 * integer arithmetic on ticks.
 */
#include "pelionpro/core/Time/PnTransport.h"

#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace {

// Returns a list of its own, so that a caller can change Play while going through it.
std::vector<PnSlot> playingSongs(PNDOCUMENT document)
{
    std::vector<PnSlot> songs;
    for (const auto& [instance, strip] : document->strips()) {
        for (int32_t slot = 0; slot < kPnNumSlots; ++slot) {
            const auto& plugIn = strip->plugInSlots[size_t(slot)];
            if (plugIn && plugIn->takesAudioFiles() && PnStripGetParam(document, instance, slot, LoopPlugIn::Play) > 0)
                songs.push_back({instance, slot});
        }
    }
    return songs;
}

}  // namespace

void PnTransportStart(PNDOCUMENT document, bool rewinds)
{
    if (document)
        document->transport.start(rewinds);
}

void PnTransportStop(PNDOCUMENT document)
{
    if (document)
        document->transport.stop();
}

bool PnTransportIsPlaying(PNDOCUMENT document) { return document && document->transport.isPlaying(); }

bool PnTransportSetTempo(PNDOCUMENT document, double bpm)
{
    // The comparisons in PnIsTempo also fail for NaN, so it is refused along with tempos below 5
    // or above 990.
    if (!document || !PnIsTempo(bpm))
        return false;
    document->transport.setTempoByHand(bpm);
    return true;
}

bool PnTransportSetTempoFromOutside(PNDOCUMENT document, double bpm)
{
    return document && PnIsTempo(bpm) && document->transport.setTempoFromOutside(bpm);
}

bool PnTransportSetPatchTempo(PNDOCUMENT document, const void* patch, double bpm, bool isNew)
{
    if (!document || !PnIsTempo(bpm))
        return false;
    document->transport.setTempoOfPatch(patch, bpm, isNew);
    // True means that the tempo was valid, not that it is in use: the transport may keep it until
    // a song has ended.
    return true;
}

void PnTransportSetPatchMeter(PNDOCUMENT document, const void* patch, PnMeter meter, bool isNew)
{
    if (document && PnIsMeter(meter))
        document->transport.setMeterOfPatch(patch, meter, isNew);
}

void PnTransportSetTempoOfSongs(PNDOCUMENT document, double bpm)
{
    // 0 is below the lowest tempo, so it has to be let through separately. Other invalid values
    // leave the former setting in place.
    if (document && (bpm == 0 || PnIsTempo(bpm)))
        document->transport.tempoOfSongs = bpm;
}

double PnTransportGetTempoOfSongs(PNDOCUMENT document)
{
    return document ? document->transport.tempoOfSongs.load() : 0;
}

double PnTransportGetTempoInSong(PNDOCUMENT document, double bpm)
{
    return document ? document->transport.tempoInSong(bpm) : bpm;
}

double PnTransportGetTempo(PNDOCUMENT document) { return document ? document->transport.latestTempo() : 0; }

double PnTransportGetPlayedTempo(PNDOCUMENT document) { return document ? document->transport.tempo.load() : 0; }

void PnTransportFollow(PNDOCUMENT document, int32_t frame, double quarters, bool begins)
{
    if (document)
        document->transport.followOutside(frame, quarters, begins);
}

bool PnSongsArePlaying(PNDOCUMENT document) { return document && !playingSongs(document).empty(); }

bool PnSongsStop(PNDOCUMENT document, uint64_t time)
{
    if (!document)
        return false;
    bool needsTransport = false;
    for (const auto& [instance, slot] : playingSongs(document)) {
        // A song that started exactly at `time` is stopped, too. Only the songs that play on are
        // asked for Sync.
        if (pelion::slotAt(document, instance, slot)->loopPlugIn()->startTime() <= time)
            PnStripSetParam(document, instance, slot, LoopPlugIn::Play, 0);
        else
            needsTransport |= PnStripGetParam(document, instance, slot, LoopPlugIn::Sync) > 0;
    }
    return needsTransport;
}

bool PnSongsOrLoopsArePlaying(PNDOCUMENT document) { return document && document->isPlaying(); }

bool PnLoopersRecord(PNDOCUMENT document)
{
    const auto records = [](const auto& plugIn) { return plugIn && plugIn->isRecording(); };
    return document && std::ranges::any_of(document->strips(), [&](const auto& strip) {
        return std::ranges::any_of(strip.second->plugInSlots, records);
    });
}

void PnLoopersEndTakes(PNDOCUMENT document)
{
    if (document)
        document->endTakes();
}

int64_t PnSong_SPL(PNDOCUMENT document) { return document ? document->transport.position() : 0; }

PnClockElements PnSong_ClockToElements(PNDOCUMENT document, int64_t position)
{
    constexpr int64_t division = kPnTicksPerQuarter / 4;
    const PnMeter meter = PnSong_GetMeter(document);
    const int64_t bar = pelion::ticksPerBar(meter);
    // In C++ the remainder of a negative number is not positive, so a bar is added: in 4/4, -100
    // becomes 3740 of 3840 ticks, which is beat 4, division 4, tick 141.
    const int64_t inBar = (position % bar + bar) % bar;
    const int64_t ticks = inBar % pelion::ticksPerBeat(meter);
    // Position 5000 in 4/4 is 1160 ticks into bar 2. That is beat 2 with 200 ticks left over, so
    // division 1 and tick 201.
    return {position < 0 ? PnClockElements::kBarBeforeStart : int32_t(position / bar + 1),
        int32_t(inBar / pelion::ticksPerBeat(meter) + 1), int32_t(ticks / division + 1), int32_t(ticks % division + 1)};
}

void PnMetronomeSet(PNDOCUMENT document, bool isOn, int32_t outputPair, int32_t volume)
{
    if (document)
        document->setMetronome({isOn, outputPair, volume});
}

std::optional<PnClockPulse> PnTransportTakePulse(PNDOCUMENT document)
{
    // The result is empty without a document as well as when no pulse is waiting, so a caller can
    // loop until it is.
    return document ? document->transport.takePulse() : std::nullopt;
}
