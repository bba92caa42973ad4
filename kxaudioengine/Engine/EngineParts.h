// What the parts of one engine share. MD owns it and hands it to each of them; they know nothing else of each other.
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

// Sizes that hold from Init to Exit. Frames where nothing else is said.
struct EngineSizes {
    Long deviceBlock = 1024;
    Long threadLevels = 7;               // 6 with a safety buffer; also the number of the live level
    std::array<Long, kNumLevels> levelBlock {};
    Long memBlockLen = 0;                // of a block of channel memory
    Long primingLength = 0;              // also the time between two meter readings
    Long numInputs = 2;
    Long numOutputs = 2;
    bool separateInput = false;          // input and output come in periods of their own, on two threads
    Long numTracks = 8;
    Long numBuses = 0;
    Long numAuxes = 0;
    Long numInstruments = 0;             // those with event queues,
    Long numReWireChannels = 0;          // and those after them
    Long numSends = 0;                   // of each stream
    Long silenceBlocks = 2;              // periods of silence written after an output has ended
    // Where the time line begins when the transport does not run. Above 0 in tests of what lasts for hours.
    Position firstPosition = 0;
    eProcessLevel liveLevel() const { return eProcessLevel(threadLevels); }
};

// Words that the host's thread sets and real-time threads read, or the other way round.
struct EngineState {
    Relaxed<Long> runState = 0;          // above 0: the transport runs; 0: stopped; below 0: monitoring only
    Relaxed<Long> synchronous = 0;       // not 0: all levels run on the calling thread
    Relaxed<Long> sampleRate = 44100;
    Relaxed<Long> deviceRate = 44100;
    Relaxed<Long> currentRate = 44100;   // the sample rate and the varipitch
    Relaxed<Long> sameDevice = 0;        // not 0: input and output run on one clock
    Relaxed<Long> scrubEnabled = 0;
    Relaxed<Long> scrubRate = 0;
    Relaxed<Position> scrubPos = 0;
    Relaxed<Long> stereoStreams = 0;     // one stream may carry several channels (DrvSetInfo 27)
    Relaxed<Long> surroundFormat = kBus5_1;
    Relaxed<Long> recordEnabled = 0;
    Relaxed<Long> offlineBounce = 0;
    Relaxed<Long> engineFlags = 0;       // MDPref::flags
    Relaxed<Long> rampLength = 0;        // of volume changes; a multiple of 4
    Relaxed<Long> punchIn = 0;
    Relaxed<Long> punchOut = 0;
    Relaxed<Long> lookAhead = 0;
    Relaxed<Long> outputLatency = 0;
    std::atomic<Long> midiResetCountdown = 0;  // live blocks until the channels in use get a reset
    // Periods lost since priming. Above 0 all outputs stay silent until the engine is primed anew. While it is only
    // monitoring, a lost period costs that period alone and is not counted.
    Relaxed<Long> lateCount = 0;
    bool isMutedByLoss() const { return lateCount != 0 && runState >= 0; }
    Relaxed<bool> midiWoke = false;      // a live event changed which instruments are kept

    // Where the levels are: what they have processed, how far they may get, and the output position at which the
    // device's thread gives them more.
    std::array<std::atomic<Position>, kNumLevels> levelPos {};
    std::array<std::atomic<Position>, kNumLevels> levelScheduled {};
    std::array<Relaxed<Position>, kNumLevels> levelTrigger {};
    // Levels that kept the next one waiting.
    std::array<std::atomic<bool>, kNumLevels> levelLate {};
    // How far the device's input has come.
    std::atomic<Position> inputPos = 0;
    // The device's time and the engine's position at the last output.
    Relaxed<Position> outputTime = 0;
    Relaxed<Position> outputPos = 0;

    // For recording: the device's time at the output less that at the input, and the frames from what is heard back to
    // what was played at the same time, below 0.
    Relaxed<Long> recordShift = 0;
    Relaxed<Long> recordLatency = 0;
};

// Preferences that change while the engine lives, as last seen. Host's thread.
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
    RecordingTaps takenOutputs;  // recordings of what outputs and buses play,
    RecordingTaps takenInputs;   // and of what inputs hear
    // Two streams that the host cannot name: all device inputs as one surround signal (or null), and a bus, number
    // 1000, for what must not be heard.
    std::shared_ptr<MDStream> surroundInput;
    std::shared_ptr<MDStream> hiddenBus;
    // Where ReWire devices put their sound, by channel. Fixed from Init to Exit.
    std::vector<std::shared_ptr<ChannelMemory>> reWireChannels;

    NodeMaster nodeMaster = nullptr;
    Long deviceNumber = 0;
};

}  // namespace kxaudioengine
