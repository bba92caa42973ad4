// A channel of the engine: a track, an instrument, an aux, a bus, one channel of the device or the master. It takes a
// signal from its input, runs it through its plug-ins and mixes it into its destinations.
//
// What stands here is for the host's thread. Real-time threads see a stream through its PlannedStream, and here only
// the members that say so.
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

// Whether a stream is awake, and the frames until it is silent (-1: it is). The tail of an awake stream is -1.
struct Activity {
    ActivityState state = kAwake;
    Long tail = -1;
};

}  // namespace kxaudioengine
static_assert(std::atomic<Activity>::is_always_lock_free);

class MDStream : public std::enable_shared_from_this<MDStream> {
public:
    // `engine` may be null for a stream that only carries volumes. Event queues make an instrument playable.
    MDStream(MD* engine, Long index, StreamKind kind, bool withEventQueues);
    ~MDStream();
    MDStream(const MDStream&) = delete;
    MDStream& operator=(const MDStream&) = delete;

    MD* const engine;
    const Long index;  // within the kind; for device streams the channel
    const StreamKind kind;
    const std::string shortName;  // "Inst 1" for index 0

    // The signal's way. Streams named here live as long as they stand in the directory, which takes them out here
    // first.
    MDStream* input = nullptr;
    std::weak_ptr<MDPlug> sourcePlug;  // an aux that hears an extra output: whose,
    Long sourceOutput = 0;             // and which of its extraOutputs
    MDStream* linked = nullptr;    // the right half of a stereo pair of mono streams
    std::vector<std::shared_ptr<MDPlug>> chain;
    std::vector<std::shared_ptr<MDPlug>> panChain;  // the first one pans
    std::shared_ptr<MDPlug> bouncePlug;             // also in the chain
    bool bounceShifted = false;
    std::vector<MDSend> sends;  // 0 is the main output; never resized
    MDSend& mainOutput() { return sends.front(); }
    // Whether its signal is on the way to a destination. Thread-safe.
    bool isHeard() const;

    // The stream's own sound, or that of the stream or extra output that an aux hears. Null: none.
    std::shared_ptr<ChannelMemory> memory;
    // Bits for the channels that the host wants a track to carry.
    uint32_t channelIDMask = 0;

    std::shared_ptr<MDDelayLine> alignmentDelay;  // outputs: made by the routing compiler

    // Settings.
    bool enabled = false;
    TChannelMode channelMode = kModeMono;
    TChannelMode savedChannelMode = kModeMono;  // while frozen
    FreezeState freezeState = kLive;
    Long monitor = 0;  // tracks: hear the input
    bool recordEnabled = false;
    MDStream* recordTarget = nullptr;  // inputs: the track that records
    std::shared_ptr<Recording> recording;  // outputs: their bounce; tracks: their input
    Long elasticMode = kElasticNone;
    std::shared_ptr<ElasticPlayer> elastic;  // tracks, in all other modes
    void* feederValue = nullptr;
    void* recordFeederValue = nullptr;
    Long nodeStreamNumber = 0;  // not 0: may be processed on another machine

    // What the last compilation found. The routing compiler's.
    size_t routingIndex = 0;
    uint8_t routedLevels = 0;
    bool isLive = false;
    Relaxed<Long> lowLatencyOffset = 0;

    // ---- Shared with real-time threads -----------------------------------------------------------------------------

    Relaxed<float> preGain = 1.0F;
    Relaxed<Long> timeOffset = 0;     // frames; plays earlier
    Relaxed<Long> takesTuning = 1;
    Relaxed<Long> hostValue = 0;      // kept for the host; for outputs not 0: the master's fader does not count

    // The host asks, the real-time thread carries out: by compare and exchange, lest it undo what the host has changed.
    std::atomic<Activity> activity { Activity() };
    Relaxed<Long> kept = 0;            // 1: plays live, without a pause; -1: because of a plug-in or a live event
    Relaxed<Long> silenceMode = 0;     // 1: only the finest silence ends the stream
    Relaxed<Long> holdTime = 0;        // frames that a silent stream still runs on
    std::atomic<Long> tailStart = 0;   // frames after waking in which most events are dropped

    // Both or none. Any thread may push.
    std::unique_ptr<MidiEventQueue> timedEvents;
    std::unique_ptr<MidiEventQueue> liveEvents;
    // True while the running plan has the stream: events for others are refused.
    std::atomic<bool> isPlanned = false;
    // True while it keeps the device's time, though the engine plays faster or slower (RoutingPlan::timeStretchBus).
    std::atomic<bool> isPastTimeStretch = false;
    // True while the host's thread works on the stream: the playing ones leave it out.
    std::atomic<bool> isHeld = false;
    // True while the instrument is silent until its next event: the real-time threads leave it out. They set it;
    // whoever has news for the stream takes it back.
    std::atomic<bool> isWaiting = false;
    // True while a real-time thread works on it: others leave it out, such as one that has a newer plan.
    std::atomic<bool> isPlaying = false;

    MeterRing meters;
    std::array<float, kNumChannelSlots> meterOut {};  // host's thread: the last values read

    // ---- The real-time thread's own; the host's while the stream is not played
    // ---------------------------------------

    struct Playing {
        Position signalEnd = 0;  // end of the last block with a signal,
        Position soundEnd = 0;   // and of the last one that was not all zeros
        Position eventsEnd = 0;  // of the last block with an event for the instrument
        bool isResting = true;  // left out of the last block
        Relaxed<Long> lastFormat = kBusUnknown;  // TAudioBusFormat of that block; the meters read it
        float loudness = 0;    // the peaks since it was looked at last; above kSilence the stream sounds
        SmoothGain auxGain;
        SmoothGain fileGain;        // of what a track plays
        Long holdCountdown = 0;     // frames that the stream still runs on after its sound has ended
        Long silenceCountdown = 0;  // device periods of silence still to write
    } playing;
    Relaxed<uint64_t> processingTime = uint64_t(0);  // of a block, held at its peak
};

// Both for the host's thread, while no thread plays the stream.

// Forgets the stream's sound, and puts it to sleep for good if it was falling asleep.
void MDStreamPrime(MDStream& stream, bool primePlugIns);
// Ends all notes, resets the controllers that were in use, and primes the plug-ins. Answers their results, or-ed.
Long MDStreamResetInstrument(MDStream& stream);

// Ends what sounds on some channels, and puts those controllers back that the host's preferences name. Host's thread
// while no thread plays the plug-in, or the real-time thread.
void MDResetControllers(MDPlug& plug, uint32_t channels);
