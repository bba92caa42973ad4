// One period of the device: takes its input, lets the process levels do what is due, and gives it the output streams.
// In the device's rate and time it copies; otherwise it resamples.
#pragma once

#include <span>
#include <vector>

#include "kxaudioengine/Engine/Devices/SRConvert.h"
#include "kxaudioengine/Engine/Playing/LevelScheduler.h"

inline namespace kxaudioengine {
class ProcessThreads;
class StreamProcessor;
// One side of a period.
template <typename Sample>
struct DeviceBuffers {
    std::span<Sample* const> channels;  // by the index of the stream; null for one that takes no part
    Long frames = 0;                    // 0: the period has no such side
    Position sampleTime = 0;            // of the first frame. A device begins at the start and leaves out nothing
};

struct IODriverAudioPB {
    DeviceBuffers<const float> inputs {};
    DeviceBuffers<float> outputs {};  // cleared
    bool isOffline = false;        // from an offline bounce; meanwhile the device's own periods stay silent
};

class DeviceCallback {
public:
    DeviceCallback(EngineParts& parts, StreamProcessor& processor, ProcessThreads& threads);

    // Makes the buffers: 0 or kMemFullErr. Host's thread, before anything plays; so is the next one.
    Long allocate();
    // Waits for the device to begin at time `start`.
    void reset(Position start);

    // The device's thread; periods with and without outputs may come on two threads at once. 0, or an engineError that
    // has also been reported.
    Long DriverCallback(const IODriverAudioPB& period);

    // Forgets how fast a separate input device really is, and measures it anew. Host's thread.
    void measureInputRate() { m_hasOtherInput = true; }

private:
    // A stretch of the period that lies in one block of the streams' memory.
    struct Chunk {
        Position position = 0;  // in the engine's time,
        Long available = 0;     // where so many frames are ready,
        Long taken = 0;         // and so many are used up
        Long start = 0;         // in the period
        Long frames = 0;
        bool isLost = false;
    };
    using Chunks = std::span<const Chunk>;

    void takeInput(const RoutingPlan& plan, const DeviceBuffers<const float>& inputs, bool isAlone);
    Position capture(ChannelMemory& memory, const float* samples, Long frames, SRConvert* converter, Long rate);
    Long inputRate(Position inputTime);

    Long giveOutput(const RoutingPlan& plan, const DeviceBuffers<float>& outputs);
    Chunks playAhead(const RoutingPlan& plan, Long frames, bool isDirect);
    void addLive(const RoutingPlan& plan, Long side, float* samples, Long frames);
    void write(const PlannedStream& output, bool isMuted, float* samples, Long frames, Chunks chunks, bool isDirect);

    EngineParts& m_parts;
    LevelScheduler m_scheduler;
    PlanReader m_inputReader;
    PlanReader m_outputReader;

    Position m_inputPos = 0;
    std::vector<SRConvert> m_inputConverters;
    // A separate input device has a clock of its own. How many frames of the engine a second of it is worth:
    Long m_inputRate = 0;  // 0: not known yet
    std::atomic<bool> m_hasOtherInput = false;
    Position m_nextMeasure = 0;
    Position m_measureStartIn = 0;
    Position m_measureStartOut = 0;

    SRConvert m_outputPace;  // tells how many frames of the streams a period takes
    std::vector<SRConvert> m_outputConverters;
    std::array<Chunk, 8> m_chunks;
    Position m_lostEnd = 0;  // of the last block that level 7 lost
    SoundBuffer m_scratch;
    SoundBuffer m_silence;
};

}  // namespace kxaudioengine
