// A plug-in as the engine sees it: the base of all nodes in a stream's chain. A kind of node replaces Process and what
// else it needs. Made by CDriver::NewPlug, which calls SetIO and Load; playing from InsertPlug to RemovePlug.
//
// Threads: everything runs on the host's thread, except Process, WaitsForEvent, WillProcessBlock, MidiEvent and
// SetNodeProcessing, which run on the one that plays the stream, as do SetControlValue for timed changes and PlugInfo
// for kInfoLatency and kInfoStillSounds. Those lock, allocate and log nothing. What both sides touch is a Relaxed word
// or atomic.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/Handoff/EventCells.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "kxaudioengine/Engine/Playing/SmoothGain.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugBuses.h"

class MD;
class MDDelayLine;
class MDStream;
struct MidiRegion;

inline namespace kxaudioengine {
class ChannelMemory;
}  // namespace kxaudioengine

inline namespace kxaudioengine {

enum PlugFlags : Long {
    kPlugBypassed = 1,
    kPlugFreezeBypassed = 4,
    kPlugTooLate = 8,          // bypassed by the low-latency mode
    kPlugStuck = 16            // has never returned: it is left out for good
};

}  // namespace kxaudioengine

class MDPlug : public CPlugIn {
public:
    MDPlug();
    ~MDPlug() override;

    // Processes `frames` frames at `position`, which wraps (see WrappedPosition.h). `latencyAhead` is the latency of
    // the nodes after this one: position minus it is the block's place in the stream's memory. `centOffsets` are 128
    // tuning values or null. A bounce node gets null lists for silence.
    virtual void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position,
                         Long frames, Long latencyAhead, const float* centOffsets, eProcessLevel level) = 0;

    // True when the node is silent until its next event, whatever its controls do meanwhile: it is left out for so
    // long. Only generators are asked.
    virtual bool WaitsForEvent() const { return false; }

    // Forgets all sound, to start anew. Called while no thread processes the node.
    virtual Long Prime();
    // Reads all memory once, so that it is there when the node plays.
    virtual void TouchMemory();

    // Gets the node ready; `blockSize` and `largestBlock` are frames. 0, or an error that makes NewPlug fail.
    virtual Long Load(Long blockSize, Long sampleRate, Long largestBlock);
    virtual Long UnLoad();

    // Takes a configuration's buses, or, for a negative configuration, mono or stereo ones for the channel counts.
    virtual void SetIO(Long inputs, Long outputs, Long configuration);
    virtual void SetTempo(float tempo);
    virtual Long GetRegionGate();
    virtual void MidiEvent(const MidiRegion* event, bool live);
    virtual Long Idle();
    // Four device streams that the node itself reads or writes, or null.
    virtual MDStream* const* GetUsedIOStreams();
    virtual void SetFreezeBypass();
    virtual void DelFreezeBypass();
    virtual void WillProcessBlock();
    virtual void BusPlacementChanged();
    virtual void SetLatencyPosition(Long position);

    // For hosts and for nodes that are processed on another machine.
    virtual Long HostQueryA();
    virtual Long HostQueryB();
    virtual void* GetNodeDataSource();
    virtual void SetNodeDataSource(Long kind, void* source);
    virtual void SetNodeProcessing(bool remote);
    virtual void HostHookA(Long value);
    virtual void HostHookB(Long value);
    virtual float HostQueryFloat(Long value);
    virtual void SetNodeChannel(Long channel, Long value);

    Long PlugMenuName(short size, char* name) override;
    Long PlugInfo(short selector) override;
    std::string PlugInfoText(short selector) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlValue(short control) override;
    // Control 0 is the bypass; any other returns -1 here.
    Long SetControlValue(short control, Long value) override;
    Long SetControlValueAuto(short control, Long value, Long time) override;
    Long SetSideChain(short kind, short index, short option) override;

    // The bypass for any thread, those that play too: it fades at once, and never waits. The host's thread does the
    // rest when it next calls the second, as it should again and again: a node that has faded out forgets its sound.
    void SwitchBypass(bool bypasses);
    void SettleBypass();

    // The engine that the node's stream belongs to, or null.
    MD* GetMD() const;
    // For messages from within a plug-in: 523 says that it needs, or no longer needs, to run without a pause.
    static void PlugInMessageCallback(void* node, unsigned long message);

    // What the node is. Set by its constructor.
    uint32_t typeCode;
    uint32_t makerCode;
    Long controlCount = 0;
    Long isGenerator = 0;    // makes sound without an input
    Long routingFlags = 1;   // bit 0: the node counts as working on its input; bit 1: a bypass changes latencies

    // Its buses, from SetIO.
    Long inputChannels = 1;   // of input bus 0
    Long outputChannels = 1;  // of all output buses
    Long ioConfiguration = 0;
    Long numInputBuses = 0;
    std::array<TAudioBusFormat, 2> inputBusFormat {};  // the stream's signal and the side chain
    Long numOutputBuses = 0;
    std::array<TAudioBusFormat, 16> outputBusFormat {};
    uint64_t extraOutputMask = ~uint64_t(0);   // bit i: output channel i may be mixed into the main output
    uint64_t stereoOutputMask = ~uint64_t(0);  // bit i: output channel i belongs to a stereo bus

    // Its place. Host's thread; real-time threads read the RoutingPlan.
    MDStream* stream = nullptr;
    std::weak_ptr<MDStream> sideChainStream;
    Long sideChainOption = 0;
    Long onBus = 0;
    Long engineMark = 0;
    Long latencyPosition = 0;
    std::shared_ptr<MDDelayLine> bypassDelay;                  // this and the next are the routing compiler's
    uint64_t extraOutputExclude = 3;                           // bit i: a stream hears output channel i
    std::vector<std::shared_ptr<ChannelMemory>> extraOutputs;  // one for each channel after output bus 0
    MDPlug* nodeTwin = nullptr;                                // on another machine

    // Its state, shared with the real-time thread.
    std::atomic<Long> flags = 0;     // PlugFlags; anything but 0 skips the node
    std::atomic<Long> inUse = 0;     // 1 while a thread processes it; any other leaves it alone
    Long IsInUse() const { return inUse; }
    Relaxed<Long> inPlace = 0;       // the last block's output lies in the input buffers
    Relaxed<Long> isPrimed = 0;      // primed, and has not processed since
    Relaxed<Long> hasProcessed = 0;
    SmoothGain wet;                  // its share in the signal: 1, or 0 while it is bypassed
    Relaxed<bool> isLeaving = false;  // it is to be taken away, and fades out before
    std::atomic<bool> isHeld = false;  // the host's thread works on it: the playing ones go past it at once
    EventCellQueue controlChanges;   // SetControlValueAuto

private:
    Long forgetSound(MD* engine);
    void bypassDidChange(MD& engine);

    std::atomic<bool> m_bypassWasSwitched = false;
};

// Writes a number with `decimals` digits after the point: (1234, 2) gives "12.34". `text` has room for 16 bytes.
void MDFixedToString(char* text, Long value, Long decimals);
