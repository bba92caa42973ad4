// Handles one period of the device: reads its input, lets the process levels process due blocks, and writes the output
// streams to the device. Copies samples if rates and clocks match; otherwise resamples.
#pragma once

#include <span>
#include <vector>

#include "kxaudioengine/Engine/Devices/SRConvert.h"
#include "kxaudioengine/Engine/Playing/LevelScheduler.h"

inline namespace kxaudioengine {
class ProcessThreads;
class StreamProcessor;
// The input or output of a period.
template <typename Sample>
struct DeviceBuffers {
    std::span<Sample* const> channels;  // by stream index; null: unused
    Long frames = 0;                    // 0: no input or output in this period
    Position sampleTime = 0;            // of the first frame; must be continuous
};

struct IODriverAudioPB {
    DeviceBuffers<const float> inputs {};
    DeviceBuffers<float> outputs {};  // cleared
    bool isOffline = false;        // called by an offline bounce, during which the device's own periods are silent
};

class DeviceCallback {
public:
    DeviceCallback(EngineParts& parts, StreamProcessor& processor, ProcessThreads& threads);

    // Allocates the buffers. Returns 0 or kMemFullErr. This and reset(): host thread, before playback starts.
    Long allocate();
    // Prepares for the device to start at time `start`.
    void reset(Position start);
    // Call before the engine's or the device's rate changes: the device's thread must not make the filters. Not real-time
    // safe.
    static void prepareFilters(Long engineRate, Long deviceRate);

    // Called on the device's thread; input-only and output-only periods may run on two threads concurrently. Returns 0,
    // or an engineError that was already reported.
    Long DriverCallback(const IODriverAudioPB& period);

    // Restarts measuring the real rate of a separate input device. Host thread.
    void measureInputRate() { m_hasOtherInput = true; }

private:
    // The part of a period that lies in one block of the streams' memory.
    struct Chunk {
        Position position = 0;  // in engine time
        Long available = 0;     // frames available
        Long taken = 0;         // frames consumed
        Long start = 0;         // offset in the period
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
    // A separate input device has its own clock. Engine frames per second of the input device's clock:
    Long m_inputRate = 0;  // 0: not measured yet
    std::atomic<bool> m_hasOtherInput = false;
    Position m_nextMeasure = 0;
    Position m_measureStartIn = 0;
    Position m_measureStartOut = 0;

    SRConvert m_outputPace;  // calculates how many stream frames a period consumes
    std::vector<SRConvert> m_outputConverters;
    std::array<Chunk, 16> m_chunks;  // a converter that starts reads several blocks ahead
    Position m_lostEnd = 0;  // end of the last block that level 7 missed
    SoundBuffer m_scratch;
    SoundBuffer m_silence;
};

}  // namespace kxaudioengine
