// Data shared by the parts of one engine. MD owns it and passes it to each part; the parts have no other references to
// each other.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Disk/FilePlayer.h"
#include "kxaudioengine/Engine/Disk/Recording.h"
#include "kxaudioengine/Engine/Handoff/ErrorRing.h"
#include "kxaudioengine/Engine/Handoff/EventCells.h"
#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Host/CMDNodeInterface.h"
#include "kxaudioengine/Engine/Position.h"
#include "kxaudioengine/Engine/Routing/PublishedPlan.h"
#include "kxaudioengine/Engine/Streams/StreamDirectory.h"

inline namespace kxaudioengine {

// Sizes that are constant from Init to Exit. In frames, unless noted.
struct EngineSizes {
    Long deviceBlock = 1024;
    Long threadLevels = 7;               // 6 with a safety buffer; also the index of the live level
    std::array<Long, kNumLevels> levelBlock {};
    Long memBlockLen = 0;                // length of a block of channel memory
    Long primingLength = 0;              // also the time between two meter readings
    Long numInputs = 2;
    Long numOutputs = 2;
    bool separateInput = false;          // input and output have separate periods, on two threads
    Long numTracks = 8;
    Long numBuses = 0;
    Long numAuxes = 0;
    Long numInstruments = 0;             // instruments with event queues
    Long numReWireChannels = 0;          // instruments for ReWire channels, after numInstruments
    Long numSends = 0;                   // per stream
    Long silenceBlocks = 2;              // periods of silence to write after an output has become silent
    // Start of the timeline while the transport is stopped. Above 0 only in tests of positions that are reached after
    // hours.
    Position firstPosition = 0;
    eProcessLevel liveLevel() const { return eProcessLevel(threadLevels); }
};

// Atomic words shared by the host thread and real-time threads, without locks.
struct EngineState {
    Relaxed<Long> runState = 0;          // > 0: transport running; 0: stopped; < 0: monitoring only
    Relaxed<Long> synchronous = 0;       // not 0: all levels run on the calling thread
    Relaxed<Long> sampleRate = 44100;
    Relaxed<Long> deviceRate = 44100;
    Relaxed<Long> currentRate = 44100;   // sample rate including varispeed
    Relaxed<Long> sameDevice = 0;        // not 0: input and output share a clock
    Relaxed<Long> scrubEnabled = 0;
    Relaxed<Long> scrubRate = 0;
    Relaxed<Position> scrubPos = 0;
    Relaxed<Long> stereoStreams = 0;     // one stream may carry several channels (DrvSetInfo 27)
    Relaxed<Long> surroundFormat = kBus5_1;
    Relaxed<Long> recordEnabled = 0;
    Relaxed<Long> offlineBounce = 0;
    Relaxed<Long> engineFlags = 0;       // MDPref::flags
    Relaxed<Long> rampLength = 0;        // ramp of volume changes in frames; a multiple of 4
    Relaxed<Long> punchIn = 0;
    Relaxed<Long> punchOut = 0;
    Relaxed<Long> lookAhead = 0;
    Relaxed<Long> outputLatency = 0;
    std::atomic<Long> midiResetCountdown = 0;  // live blocks until used MIDI channels are reset
    // Missed periods since priming. If above 0, all outputs stay silent until the engine is primed again. While only
    // monitoring, missed periods are not counted, and only these periods are silent.
    Relaxed<Long> lateCount = 0;
    bool isMutedByLoss() const { return lateCount != 0 && runState >= 0; }
    // a live event has woken an instrument, so the set of kept instruments has changed
    Relaxed<bool> midiWoke = false;
    // Counts events, changed settings and sounding blocks. A level that has been silent for some time is skipped until
    // this number changes. Any thread calls countChange(), after the change.
    std::atomic<uint32_t> numChanges = 0;
    void countChange() { numChanges.fetch_add(1); }

    // Per level: the processed position, the position up to which it may process, and the output position at which the
    // device thread schedules the next block.
    std::array<std::atomic<Position>, kNumLevels> levelPos {};
    std::array<std::atomic<Position>, kNumLevels> levelScheduled {};
    std::array<Relaxed<Position>, kNumLevels> levelTrigger {};
    // Levels that were late for the next level.
    std::array<std::atomic<bool>, kNumLevels> levelLate {};
    // The position that the device's input has reached.
    std::atomic<Position> inputPos = 0;
    // Until this position, streams in a feedback loop hear nothing. See kDrvInterruptLoops.
    std::atomic<Position> loopsOpenUntil = 0;
    // The device's time and the engine's position at the last output.
    Relaxed<Position> outputTime = 0;
    Relaxed<Position> outputPos = 0;

    // For recording: the device's output time minus its input time, and the (negative) offset in frames from recorded
    // sound to what was played at the same time.
    Relaxed<Long> recordShift = 0;
    Relaxed<Long> recordLatency = 0;
};

// Last known values of preferences that can change while the engine is running. Host thread.
struct WatchedPreferences {
    Long lowLatency = 0;
    float lowLatencyLimit = 0;
    Long compensateAll = 0;
    Long recompile = 0;
};

struct EngineParts {
    EngineSizes sizes;
    EngineState state;
    WatchedPreferences preferences;
    ErrorRing errors;
    EventCells cells;
    StreamDirectory streams;
    PublishedPlan plan;
    MDFiles files;
    std::shared_ptr<FilePlayer> filePlayer = std::make_shared<FilePlayer>(*this);
    RecordingTaps takenOutputs;  // recordings of outputs and buses
    RecordingTaps takenInputs;   // recordings of inputs
    // Two internal streams: all device inputs as one surround signal (or null), and bus number 1000 for signals that
    // must stay inaudible.
    std::shared_ptr<MDStream> surroundInput;
    std::shared_ptr<MDStream> hiddenBus;
    // Memory for the sound of ReWire devices, by channel. Fixed from Init to Exit.
    std::vector<std::shared_ptr<ChannelMemory>> reWireChannels;

    NodeMaster nodeMaster = nullptr;
    Long deviceNumber = 0;
};

}  // namespace kxaudioengine
