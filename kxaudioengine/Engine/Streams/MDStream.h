// A channel of the engine: a track, an instrument, an aux, a bus, one channel of the device or the master. It takes a
// signal from its input, runs it through its plug-ins and mixes it into its destinations.
//
// Members are for the host thread. Real-time threads use the stream's PlannedStream, and only those members here that
// are marked as shared.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Handoff/MeterRing.h"
#include "kxaudioengine/Engine/Handoff/MidiEventQueue.h"
#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/Streams/MDMem.h"
#include "kxaudioengine/Engine/Streams/MDSend.h"

class MD;
class MDDelayLine;
class MDPlug;

inline namespace kxaudioengine {
class ElasticPlayer;
class Recording;
}  // namespace kxaudioengine

inline namespace kxaudioengine {

// Whether a stream is awake, and the remaining frames of its tail (-1: silent). The tail of an awake stream is -1.
struct Activity {
    ActivityState state = kAwake;
    Long tail = -1;
};

}  // namespace kxaudioengine
static_assert(std::atomic<Activity>::is_always_lock_free);

class MDStream : public std::enable_shared_from_this<MDStream> {
public:
    // `engine` may be null for a stream that only stores volumes. Instruments need event queues to receive notes.
    MDStream(MD* engine, Long index, StreamKind kind, bool withEventQueues);
    ~MDStream();
    MDStream(const MDStream&) = delete;
    MDStream& operator=(const MDStream&) = delete;

    MD* const engine;
    const Long index;  // index within its kind; for device streams the channel
    const StreamKind kind;
    const std::string shortName;  // "Inst 1" for index 0

    // Routing. The streams that these point to are alive: StreamDirectory clears the pointers before it removes a
    // stream.
    MDStream* input = nullptr;
    std::weak_ptr<MDPlug> sourcePlug;  // for an aux that is fed by an extra output: the instrument
    Long sourceOutput = 0;             // and the index in its extraOutputs
    MDStream* linked = nullptr;    // right stream of a stereo pair of mono streams
    std::vector<std::shared_ptr<MDPlug>> chain;
    std::vector<std::shared_ptr<MDPlug>> panChain;  // the first one is the pan plug-in
    std::shared_ptr<MDPlug> bouncePlug;             // also in the chain
    bool bounceShifted = false;
    std::vector<MDSend> sends;  // 0 is the main output; never resized
    MDSend& mainOutput() { return sends.front(); }
    // Whether its signal reaches any destination, also through auxes that hear it. Host thread.
    bool isHeard() const;

    // The stream's own memory or, for an aux, that of its input stream or extra output. Null: none.
    std::shared_ptr<ChannelMemory> memory;
    // Bit mask of the channels that the host has set for a track.
    uint32_t channelIDMask = 0;

    std::shared_ptr<MDDelayLine> alignmentDelay;  // outputs: created by the routing compiler

    // Settings.
    bool enabled = false;
    TChannelMode channelMode = kModeMono;
    TChannelMode savedChannelMode = kModeMono;  // saved while frozen
    FreezeState freezeState = kLive;
    Long monitor = 0;  // tracks: input monitoring
    bool recordEnabled = false;
    MDStream* recordTarget = nullptr;  // inputs: the track that records
    std::shared_ptr<Recording> recording;  // outputs: their bounce; tracks: their input
    Long elasticMode = kElasticNone;
    std::shared_ptr<ElasticPlayer> elastic;  // tracks: set in all other modes
    void* feederValue = nullptr;
    void* recordFeederValue = nullptr;
    Long nodeStreamNumber = 0;  // not 0: can be processed on another machine

    // Results of the last compilation. Only used by the routing compiler.
    size_t routingIndex = 0;
    uint8_t routedLevels = 0;
    bool isLive = false;
    Relaxed<Long> lowLatencyOffset = 0;

    // ---- Shared with real-time threads -----------------------------------------------------------------------------

    Relaxed<float> preGain = 1.0F;
    Relaxed<Long> timeOffset = 0;     // in frames; positive: plays earlier
    Relaxed<Long> takesTuning = 1;
    Relaxed<Long> hostValue = 0;      // opaque value of the host; for outputs, not 0: the master fader is ignored

    // The host requests changes, the real-time thread carries them out, using compare-and-exchange so that it does not
    // overwrite newer requests.
    std::atomic<Activity> activity { Activity() };
    // 1: always processed, for live playing; -1: always processed because of a plug-in or a live event
    Relaxed<Long> kept = 0;
    Relaxed<Long> silenceMode = 0;     // 1: use the strictest silence threshold before stopping the stream
    Relaxed<Long> holdTime = 0;        // how many frames a silent stream continues to be processed
    std::atomic<Long> tailStart = 0;   // period after waking, in frames, in which most events are dropped

    // Either both queues exist or neither. Any thread may add events.
    std::unique_ptr<MidiEventQueue> timedEvents;
    std::unique_ptr<MidiEventQueue> liveEvents;
    // True while the current plan contains the stream; otherwise events are rejected.
    std::atomic<bool> isPlanned = false;
    // True while the stream runs in device time although the engine is time-stretched (RoutingPlan::timeStretchBus).
    std::atomic<bool> isPastTimeStretch = false;
    // True while the host thread works on the stream; real-time threads then skip it.
    std::atomic<bool> isHeld = false;
    // True while the instrument is silent and waits for its next event; real-time threads then skip it. Set by
    // real-time threads, cleared by any thread that adds events or changes the stream.
    std::atomic<bool> isWaiting = false;
    // True while a real-time thread is processing it; others skip it, such as one that already uses a newer plan.
    std::atomic<bool> isPlaying = false;

    MeterRing meters;
    std::array<float, kNumChannelSlots> meterOut {};  // host thread: last meter values

    // ---- Only used on the real-time thread, or on the host thread while the stream is not being processed

    struct Playing {
        Position signalEnd = 0;  // end of the last block with an input signal
        Position soundEnd = 0;   // end of the last block that was not all zeros
        Position eventsEnd = 0;  // end of the last block with an event for the instrument
        bool isResting = true;  // skipped in the last block
        bool isHowling = false;                  // too loud because of a feedback loop
        bool hasHowled = false;                  // since its loop was last silent; see removeOffsetOfLoop()
        std::array<float, kNumChannelSlots> loopOffsets {};
        Relaxed<Position> limitedUntil = Position(0);  // see kStreamIsLimited
        bool isInterrupted = false;              // hears nothing until EngineState::loopsOpenUntil
        Relaxed<Long> lastFormat = kBusUnknown;  // TAudioBusFormat of the last block; read by the meters
        float loudness = 0;                      // sum of the peaks since the last check; above kSilence: audible
        SmoothGain auxGain;
        const ChannelMemory* auxSource = nullptr;  // of the last block
        SmoothGain fileGain;        // for fading a track's file in and out
        float tailGain = 1;         // while the stream falls asleep
        Long holdCountdown = 0;     // remaining frames to process after the sound has ended
        Long silenceCountdown = 0;  // remaining device periods of silence to write
    } playing;
    Relaxed<uint64_t> processingTime = uint64_t(0);  // time for a block, with peak hold
};

// The next two are for the host thread, while no thread is processing the stream.

// Clears the stream's sound. A stream that was falling asleep is then asleep.
void MDStreamPrime(MDStream& stream, bool primePlugIns);
// Ends all notes, resets used controllers, and primes the plug-ins. Returns the bitwise OR of their results.
Long MDStreamResetInstrument(MDStream& stream);

// Ends the notes on these MIDI channels, and resets the controllers that the host's preferences select. Call it on the
// real-time thread, or on the host thread while the plug-in is not being processed.
void MDResetControllers(MDPlug& plug, uint32_t channels);
