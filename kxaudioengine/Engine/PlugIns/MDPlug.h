// The engine's interface to a plug-in: base class of all nodes in a stream's chain. Derived classes override Process
// and whatever else they need. Created by CDriver::NewPlug, which calls SetIO and Load. Processing takes place between
// InsertPlug and RemovePlug.
//
// Threads: all functions are called on the host thread, except Process, WaitsForEvent, WillProcessBlock, MidiEvent and
// SetNodeProcessing, which are called on the real-time thread that plays the stream. SetControlValue (for scheduled
// changes) and PlugInfo (for kInfoLatency and kInfoStillSounds) can be called on either. These must not lock, allocate
// or log. Data that both threads access are Relaxed or atomic.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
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
    kPlugStuck = 16            // has hung: permanently bypassed
};

}  // namespace kxaudioengine

class MDPlug : public CPlugIn {
public:
    MDPlug();
    ~MDPlug() override;

    // Processes `frames` frames at `position`, which wraps around (see WrappedPosition.h). `latencyAhead` is the
    // latency of the nodes after this one: position - latencyAhead is the block's position in the stream's memory.
    // `centOffsets` are 128 tuning values or null. A bounce node receives null lists for silence.
    virtual void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position,
                         Long frames, Long latencyAhead, const float* centOffsets, eProcessLevel level) = 0;

    // Returns true if the node stays silent until its next event, even if its controls change: it is then not
    // processed. Only called for generators.
    virtual bool WaitsForEvent() const { return false; }

    // Resets the node's audio state. Called by reset().
    virtual Long Prime();
    // Whether old sound can survive Prime(), as in many plug-ins of other makers.
    virtual bool ringsAfterPrime() const { return false; }
    // Processes `frames` frames of silence and discards the output. Returns its loudest sample; empty if the node
    // cannot play now. Called by TailRunner while no other thread processes the node.
    virtual std::optional<float> playSilence(Long) { return 0.0F; }
    // Touches all memory pages in advance, to avoid page faults while processing.
    virtual void TouchMemory();

    // Prepares the node; `blockSize` and `largestBlock` are in frames. Returns 0, or an error, with which NewPlug
    // fails.
    virtual Long Load(Long blockSize, Long sampleRate, Long largestBlock);
    virtual Long UnLoad();

    // Selects the buses of a configuration or, if that is negative, mono or stereo buses for the channel counts.
    virtual void SetIO(Long inputs, Long outputs, Long configuration);
    virtual void SetTempo(float tempo);
    virtual void MidiEvent(const MidiRegion* event, bool live);
    virtual Long Idle();
    // Returns four device streams (each may be null) that the node reads or writes directly, or null.
    virtual MDStream* const* GetUsedIOStreams();
    virtual void SetFreezeBypass();
    virtual void DelFreezeBypass();
    virtual void WillProcessBlock();
    virtual void BusPlacementChanged();
    virtual void SetLatencyPosition(Long position);

    // For hosts and for nodes that are processed on another machine.
    virtual void* GetNodeDataSource();
    virtual void SetNodeDataSource(Long kind, void* source);
    virtual void SetNodeProcessing(bool remote);
    virtual void SetNodeChannel(Long channel, Long value);

    Long PlugMenuName(short size, char* name) override;
    Long PlugInfo(short selector) override;
    std::string PlugInfoText(short selector) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlValue(short control) override;
    // Control 0 is the bypass. This default implementation returns -1 for all others.
    Long SetControlValue(short control, Long value) override;
    Long SetControlValueAuto(short control, Long value, Long time) override;
    Long SetSideChain(short kind, short index, short option) override;

    // These are real-time safe: they start a crossfade to the dry signal. The host thread must call settle() regularly:
    // it resets nodes that have faded out, so that none plays old sound when it is switched on again.
    void SwitchBypass(bool bypasses);
    // Removes all sound that the node still holds, such as echoes. It fades in again when these have run out, usually
    // after some hundredths of a second. One that sounds by itself, as a test tone does, stays bypassed until
    // endSilence() is called, or it is switched off and on.
    void forgetSound();
    void endSilence();
    void settle();
    // While this is true, the node is bypassed and its events stay queued. Thread-safe.
    bool isForgetting() const { return m_forgetting != Forgetting::No; }

    // Primes the node, and has TailRunner remove what it still holds. Call it while no thread processes the node.
    Long reset();
    // Runs out a part of the sound that is left after a reset. Returns false if nothing is left or the node is in use.
    // For TailRunner.
    bool runOutTail(Long sampleRate);

    // Puts the node into a stream; null takes it out.
    virtual void setStream(MDStream* newStream);
    // The engine of the node's stream, or null. Any thread, as controls of the MIDI thread come while the node moves.
    MD* GetMD() const { return m_engine; }
    // Receives messages from a plug-in: kInfoAlwaysRuns means that its need for continuous processing has changed.
    static void PlugInMessageCallback(void* node, unsigned long message);

    // Properties of the node. Set by its constructor.
    uint32_t typeCode;
    uint32_t makerCode;
    Long controlCount = 0;
    Long isGenerator = 0;    // produces sound without an input
    enum RoutingFlag : Long { kProcessesInput = 1, kBypassChangesLatency = 2 };
    Long routingFlags = kProcessesInput;

    // Its buses, from SetIO.
    Long inputChannels = 1;   // channels of input bus 0
    Long outputChannels = 1;  // channels of all output buses
    Long ioConfiguration = 0;
    Long numInputBuses = 0;
    std::array<TAudioBusFormat, 2> inputBusFormat {};  // the stream's signal and the side chain
    Long numOutputBuses = 0;
    std::array<TAudioBusFormat, 16> outputBusFormat {};
    uint64_t extraOutputMask = ~uint64_t(0);   // bit i: output channel i may be mixed into the main output
    uint64_t stereoOutputMask = ~uint64_t(0);  // bit i: output channel i belongs to a stereo bus

    // Its routing. Host thread; real-time threads read the RoutingPlan.
    MDStream* stream = nullptr;  // written by setStream
    std::weak_ptr<MDStream> sideChainStream;
    Long sideChainOption = 0;
    Long onBus = 0;
    Long engineMark = 0;
    Long latencyPosition = 0;
    std::shared_ptr<MDDelayLine> bypassDelay;                  // this and the next are set by the routing compiler
    uint64_t extraOutputExclude = 3;                           // bit i: output channel i feeds another stream
    std::vector<std::shared_ptr<ChannelMemory>> extraOutputs;  // one for each channel after output bus 0
    MDPlug* nodeTwin = nullptr;                                // counterpart on another machine

    // Its state, shared with the real-time thread.
    std::atomic<Long> flags = 0;     // PlugFlags; anything but 0 skips the node
    std::atomic<Long> inUse = 0;     // 1 while a thread processes it; other threads must skip it
    Long IsInUse() const { return inUse; }
    Relaxed<Long> inPlace = 0;       // the last block was processed in place
    Relaxed<Long> isPrimed = 0;      // primed and not processed since
    Relaxed<Long> hasProcessed = 0;
    SmoothGain wet;                  // wet level: 1, or 0 while bypassed
    SmoothGain input;                // fades in its input after it was switched on. Real-time thread
    // How many frames it has processed without a gap, and where they end. Real-time thread.
    Position numProcessed = 0;
    Position processedTo = 0;
    Relaxed<bool> isLeaving = false;  // fading out before it is removed
    std::atomic<bool> isHeld = false;  // in use by the host thread: real-time threads bypass it immediately
    EventCellQueue controlChanges;   // scheduled by SetControlValueAuto
    // Set when the node has forgotten its MIDI controllers or missed changes of them. The host clears it and sends them
    // again.
    std::atomic<bool> needsControllers = false;

    // ---- Offered: Corvina does not call these ----

    virtual Long GetRegionGate();
    virtual Long HostQueryA();
    virtual Long HostQueryB();
    virtual void HostHookA(Long value);
    virtual void HostHookB(Long value);
    virtual float HostQueryFloat(Long value);

private:
    enum class Forgetting { No, Asked, RunsOut, AskedAgain, SoundsByItself };

    Long endBypass(Long flag);
    bool isAsleep() const;
    Long resetAside(MD* engine);
    void bypassDidChange(MD& engine);

    Relaxed<MD*> m_engine = nullptr;
    std::atomic<bool> m_bypassWasSwitched = false;
    std::atomic<Forgetting> m_forgetting = Forgetting::No;
    std::atomic<bool> m_mustBeSilent = false;  // from forgetSound() to endSilence()
    // The tail that runs out, in frames. Only used by the thread that runs it, and by reset().
    struct {
        uint64_t start = 0;  // in microseconds
        int64_t played = 0;
        int64_t silent = 0;  // at its end
        int64_t soft = 0;    // the same, or no louder than hum
        bool isSecond = false;  // left over after a second reset
    } m_tail;
};

// Writes a number with `decimals` digits after the point: (1234, 2) gives "12.34". `text` has room for 16 bytes.
void MDFixedToString(char* text, Long value, Long decimals);
