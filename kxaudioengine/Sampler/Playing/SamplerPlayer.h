// The part of a sampler that plays: MIDI events in, sound out. It belongs to the real-time thread the sampler's stream;
// the host's thread makes and destroys it while nobody plays, and otherwise only sets SamplerValues. Nothing in it
// allocates or locks.
//
// Work is done in stretches of at most 128 to 512 frames. Events, controls and modulations take effect between two of
// them.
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
    // In surround the outputs are the channel slots of one signal, and each channel of a sample goes to its speaker.
    SamplerPlayer(const SamplerValues& values, double sampleRate, Long largestBlock, int numOutputs, bool isSurround);

    // Queues an event of the next blocks; events come in the order of their times. When there is no more room, only the
    // ends of notes are taken.
    void addEvent(const MidiRegion& event);
    void dropEvents() { m_numEvents = 0; }
    // No voice is there, and no event.
    bool waitsForEvent() const { return m_numEvents == 0 && m_voices.active().empty(); }
    // Ends all voices at once, and puts all controllers at rest.
    void reset();
    // For an instrument that begins with that much expression.
    void beginInstrument(float expressionGain);

    struct Block {
        Long position = 0;  // wrapped
        Long frames = 0;
        SamplerOutputs outputs;
        const float* sideChain = nullptr;
        const float* tuning = nullptr;  // cents for each key, or null
    };
    // Plays an instrument; without one, nothing. Answers the outputs that have sound, as bits. The instrument's matrix
    // must stay during the call.
    uint64_t process(const Block& block, const CSamplerInst* instrument);

    Relaxed<Long> numVoicesRendered = 0;
    // -1 or 1: a MIDI message asks for another instrument. Whoever follows it sets it to 0.
    Relaxed<Long> instrumentStep = 0;

private:
    struct Event {
        Position time = 0;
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
    bool isInstrumentTrigger(const Event& event);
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
    Position m_time = 0;  // of the last block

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

    std::vector<Event> m_events;  // a ring
    size_t m_firstEvent = 0;
    size_t m_numEvents = 0;
};

}  // namespace kxaudioengine
