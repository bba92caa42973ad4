// A voice of a sampler: one zone that plays for one key. Times are positions on the engine's time line; lengths count
// from the voice's start. Belongs to the real-time thread.
#pragma once

#include <algorithm>

#include "kxaudioengine/Sampler/Instrument/ZoneMatrix.h"
#include "kxaudioengine/Sampler/Playing/CADSR.h"
#include "kxaudioengine/Sampler/Playing/SampleStream.h"
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"

// How long a key lasts whose end is not known yet.
constexpr Long kHeldLength = 0x10000000;

struct CSamplerVoice {
    static constexpr Long kSelectAnew = 12345;  // for lastSampleSelect

    int place = 0;  // among the sampler's voices: eight at a time are one bank
    bool isActive = false;

    ZoneMatrix::Entry entry;
    Long zoneReference = 0;
    Long key = 0;
    Long velocity = 0;

    int64_t startTime = 0;
    int64_t offTime = 0;   // of the key
    Long endTime = 0;      // after so many frames it is over
    Long framesRendered = 0;
    bool isOver() const { return framesRendered >= endTime; }
    void finish() { endTime = framesRendered; }

    SampleStream stream;
    double glideRate = 0;  // while glideFrames are left, the rate goes from here to the entry's
    Long glideFrames = 0;

    int outLeft = 0;
    int outRight = 0;
    // Gains at the end of the last stretch, from which the next one goes on.
    struct Gains {
        float left = 0;
        float right = 0;
    } lastGains;
    float pan = 0;        // -1 to 1, of a unison
    float xfadeGain = 1;
    float routeGain = 1;
    Long tuneCents = 0;
    Long pitchCents = 0;   // the sum of all that tunes it,
    float pitch = 1;       // and what that makes of the rate
    Long lastSampleSelect = 0;

    CADSR amplitude;
    CADSR filter;
    float timeScale = 1;
    Long lastRelease1 = 0;
    Long lastRelease2 = 0;
    SamplerLFO lfo1;
    Long lfoDelayMod = 0;

    Long cutoffOffset = 0;
    float resonanceOffset = 0;
    float lastCutoff = -1;  // none yet
    float lastDrive = -1;

    // The gains of the sample's two channels for an overall one and a pan from -1 to 1. On a single output both are
    // heard.
    Gains gainsFor(float total, float panned) const
    {
        const Gains gains { total * entry.leftGain, total * entry.rightGain };
        if (outLeft == outRight) {
            const float loudest = std::max(gains.left, gains.right);
            return stream.isStereo ? Gains { loudest / 2, loudest / 2 } : Gains { loudest, 0 };
        }
        return { gains.left * std::clamp(1 - panned, 0.0F, 1.0F) * std::min(1 - pan, 1.0F),
                 gains.right * std::clamp(1 + panned, 0.0F, 1.0F) * std::min(1 + pan, 1.0F) };
    }

    const ZoneMatrix::Group* group() const { return entry.zone->group; }
    bool isOneShot() const { return entry.zone->data.flags & kZoneOneShot; }
    // Not cut short.
    bool isSounding() const { return amplitude.isSounding(); }
    // A key can be held for longer than kHeldLength: now and then the voice counts from a later start.
    void stayHeld()
    {
        constexpr Long kMoved = kHeldLength / 2;
        if (framesRendered < kMoved || endTime < kHeldLength || amplitude.position() < kMoved
            || !amplitude.isSustaining() || filter.position() < kMoved || !filter.isSustaining())
            return;
        if (offTime >= startTime + kHeldLength)
            offTime += kMoved;
        startTime += kMoved;
        framesRendered -= kMoved;
        amplitude.moveStart(kMoved);
        filter.moveStart(kMoved);
    }
    // Lets the envelopes' release begin at a place that may be past.
    void release(Long position)
    {
        filter.SetEnd(position);
        endTime = amplitude.SetEnd(position);
    }
};
