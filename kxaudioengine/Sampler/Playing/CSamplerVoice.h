// A sampler voice: one zone playing for one key. Times are positions on the engine's timeline; lengths count from the
// start of the voice. Only used on the real-time thread.
#pragma once

#include <algorithm>

#include "kxaudioengine/Sampler/Instrument/ZoneMatrix.h"
#include "kxaudioengine/Sampler/Playing/CADSR.h"
#include "kxaudioengine/Sampler/Playing/SampleStream.h"
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"

// Length of a note whose key is still held.
constexpr Long kHeldLength = 0x10000000;

struct CSamplerVoice {
    static constexpr Long kSelectAnew = 12345;  // value of lastSampleSelect that forces a new selection

    int place = 0;  // index among the sampler's voices; eight consecutive voices form a bank
    bool isActive = false;

    ZoneMatrix::Entry entry;
    Long zoneReference = 0;
    Long key = 0;
    Long velocity = 0;
    Long channel = 0;  // of the keyboard, from 0

    int64_t startTime = 0;
    int64_t offTime = 0;   // time of the key's release
    Long endTime = 0;      // length of the voice in frames
    Long framesRendered = 0;
    bool isOver() const { return framesRendered >= endTime; }
    void finish() { endTime = framesRendered; }

    SampleStream stream;
    double glideRate = 0;  // during a glide (glideFrames > 0): current rate, moving towards the entry's rate
    Long glideFrames = 0;

    int outLeft = 0;
    int outRight = 0;
    // Gains at the end of the last segment, where the next one starts.
    struct Gains {
        float left = 0;
        float right = 0;
    } lastGains;
    float pan = 0;        // from unison: -1 to 1
    float xfadeGain = 1;
    float routeGain = 1;
    Long tuneCents = 0;
    Long pitchCents = 0;   // sum of all tuning offsets
    float pitch = 1;       // resulting factor for the rate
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
    float lastCutoff = -1;  // not set yet
    float lastDrive = -1;
    float dry = 1;  // share of the unfiltered sound

    // Gains of the sample's two channels for a total gain and a pan from -1 to 1. On a mono output, both channels are
    // mixed.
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
    // What sounds when a key is released. Its `offTime` says nothing about the key.
    bool isReleaseSound() const { return group() && group()->data.trigger == kTriggerKeyRelease; }
    bool isKeyDown(int64_t time) const { return offTime > time && !isReleaseSound(); }
    bool isOneShot() const { return entry.zone->data.flags & kZoneOneShot; }
    // False if the voice was cut.
    bool isSounding() const { return amplitude.isSounding(); }
    // Shifts the voice's start time regularly, as a key can be held longer than kHeldLength.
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
    // Starts the release of both envelopes at `position`, which may be in the past.
    void release(Long position)
    {
        filter.SetEnd(position);
        endTime = amplitude.SetEnd(position);
    }
};
