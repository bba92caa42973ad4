// The audio processing of a sampler: MIDI events in, sound out. Only used on the real-time thread that plays the
// sampler's stream; the host thread creates and destroys it while it is not in use, and otherwise only sets
// SamplerValues. Real-time safe.
//
// Processes segments of at most 128 to 512 frames. Events, controls and modulations take effect between segments.
#pragma once

#include <array>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxaudioengine/Engine/Position.h"
#include "kxaudioengine/Sampler/Playing/SamplerState.h"
#include "kxaudioengine/Sampler/Playing/SamplerVoices.h"
#include "kxaudioengine/Sampler/Playing/VoiceRenderer.h"

inline namespace kxaudioengine {

class SamplerPlayer {
public:
    // With `isSurround`, the outputs are the channel slots of one signal, and each channel of a sample is routed to its
    // speaker.
    SamplerPlayer(const SamplerValues& values, double sampleRate, Long largestBlock, int numOutputs, bool isSurround);

    // Queues an event for the next blocks. Events must be added in order of time. If the queue is almost full, only
    // note-offs are accepted.
    void addEvent(const MidiRegion& event);
    void dropEvents() { m_numEvents = 0; }
    // True if there are neither voices nor pending events.
    bool waitsForEvent() const { return m_numEvents == 0 && m_voices.active().empty(); }
    // Ends all voices immediately and resets all controllers.
    void reset();
    // Call it for a new instrument, to set its initial expression.
    void beginInstrument(float expressionGain);

    struct Block {
        Long position = 0;  // wrapped
        Long frames = 0;
        SamplerOutputs outputs;
        const float* sideChain = nullptr;
        const float* tuning = nullptr;  // in cents for each key, or null
    };
    // Renders a block; silent without an instrument. Returns a bit mask of the outputs with sound. The instrument's
    // matrix must stay valid during the call.
    uint64_t process(const Block& block, const CSamplerInst* instrument);

    Relaxed<Long> numVoicesRendered = 0;
    // -1 or 1: a MIDI message has requested the previous or next instrument. Reset to 0 by the code that handles it.
    Relaxed<Long> instrumentStep = 0;

private:
    struct Event {
        Position time = 0;  // INT64_MIN: at once
        uint8_t status = 0;
        uint8_t data1 = 0;
        uint8_t data2 = 0;
    };
    static constexpr size_t kMostEvents = 2048;
    static constexpr size_t kRoomForNoteEnds = 512;

    void takeControls();
    void takeInstrument(const CSamplerInst* instrument);
    void handleDueEvents(int64_t time, Long frames);
    void handle(const Event& event);
    // Steps to another instrument if the event is the trigger for that, and returns true.
    bool takeInstrumentTrigger(const Event& event);
    void handleNote(const Event& event);
    void startNote(const SamplerVoices::Note& note);
    void changeController(const Event& event);
    void setBend(Long value);
    void moveBend(Long frames);
    void resetControllers();
    void applyPresetController();
    void updateHold(int64_t time);
    void hearSideChain(const float* samples, Long frames);

    SamplerState m_state;
    SamplerVoices m_voices;
    VoiceRenderer m_renderer;
    const Long m_stretchLength;
    Position m_time = 0;  // time of the last block

    uint32_t m_changesTaken = 0;
    Long m_matrixTaken = 0;
    Long m_transpose = 0;
    Long m_remoteKey = -1;
    SamplerValues::PresetController m_presetController;
    std::array<uint8_t, 128> m_noteVelocities;
    struct {
        Long target = 0;
        Long framesLeft = 0;
        double current = 0;
        double step = 0;
    } m_bend;
    Long m_sideChainLevel = 0;

    std::vector<Event> m_events;  // ring buffer
    size_t m_firstEvent = 0;
    size_t m_numEvents = 0;
};

}  // namespace kxaudioengine
