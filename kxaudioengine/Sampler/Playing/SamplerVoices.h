// Manages the voices of a sampler: selects the zones for a note, sets up voices, and steals voices. Only used on the
// real-time thread.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "frameworks/KxDSP/CSamplerFilter.h"
#include "kxaudioengine/Sampler/Playing/CSamplerVoice.h"
#include "kxaudioengine/Sampler/Playing/SamplerState.h"

inline namespace kxaudioengine {

class SamplerVoices {
public:
    static constexpr int kNumBanks = 9;
    static constexpr int kNumVoices = kNumBanks * kNumLanes;

    explicit SamplerVoices(SamplerState& state);
    SamplerVoices(const SamplerVoices&) = delete;
    SamplerVoices& operator=(const SamplerVoices&) = delete;

    // The active voices, newest first. In mono modes they include silent voices whose key is still held.
    std::span<CSamplerVoice* const> active() const { return { m_active.data(), m_numActive }; }
    // The eight voices of a bank, active or not.
    std::span<CSamplerVoice, kNumLanes> bank(int bank)
    {
        return std::span(m_voices).subspan(size_t(bank * kNumLanes)).first<kNumLanes>();
    }
    // The filters of the voice's bank.
    CSamplerFilter& filterOf(const CSamplerVoice& voice) { return filterOfBank(voice.place / kNumLanes); }
    CSamplerFilter& filterOfBank(int bank) { return m_filters[size_t(bank)]; }

    struct Note {
        int64_t time = 0;
        Long key = 0;
        Long velocity = 0;
        Long channel = 0;
    };
    // Increments the number of held keys; endNote() decrements it.
    void countHeldKey() { ++m_heldKeys; }
    // Starts the matching zones when a key is pressed or released.
    void startZones(Note note, bool isNoteOn);
    // Handles the release of a key.
    void endNote(const Note& note);
    // Applies a change of SamplerState::holdState.
    void holdChanged(int64_t time);
    // Cuts `count` voices, least important first; kAll: all voices.
    static constexpr Long kAll = 64;
    void kill(Long count, const Note& note);
    void endAll(int64_t time);
    void clear();

    // Call it before each segment: removes finished voices and, in mono modes, returns to a key that is still held.
    void update(int64_t time, Long frames);
    // Call it after the instrument has changed: updates all voices to the new matrix.
    void takeMatrix();

private:
    // Parameters for starting a voice.
    struct Start {
        Note note;
        Long length = 0;  // 0: until the key is released
        Long detune = 0;  // cents
        float pan = 0;
        const CSamplerVoice* legatoSource = nullptr;
        bool needsXFade = false;
        int firstChannel = 0;  // first channel of the sample
    };
    struct Choice {
        bool isChosen = false;
        bool needsXFade = false;
    };
    Choice choose(const ZoneMatrix::Zone& zone, const Note& note, Long select, bool isNoteOn) const;
    void startUnison(const ZoneMatrix::Entry& entry, const Start& start, Long detune);
    CSamplerVoice* startVoice(const ZoneMatrix::Entry& entry, const Start& start);
    CSamplerVoice* takeFreeVoice();
    void remove(size_t place);

    void StartVoice(CSamplerVoice& voice, const Start& start);
    void route(CSamplerVoice& voice) const;
    void setUpStream(CSamplerVoice& voice) const;
    void setUpReleaseEnvelopes(CSamplerVoice& voice);
    void setUpEnvelopes(CSamplerVoice& voice, const CSamplerVoice* legatoSource);
    bool moveStart(CSamplerVoice& voice, const CSamplerVoice* legatoSource, Long legatoPosition, Long& attack);
    void setGlide(CSamplerVoice& voice, Long origin) const;

    void limit(const CSamplerVoice& newest, size_t numNewest);
    int KillVoice(size_t first, const ZoneMatrix::Group* group, const Note& note, Long groupLimit, Long totalLimit);
    void cut(CSamplerVoice& voice, int64_t time) const;
    void returnToHeldNote(int64_t time, Long frames);
    void advanceChains() const;

    SamplerState& m_state;
    std::array<CSamplerVoice, kNumVoices> m_voices;
    std::array<CSamplerVoice*, kNumVoices> m_active {};
    size_t m_numActive = 0;
    std::vector<CSamplerFilter> m_filters;
    Long m_heldKeys = 0;
    Long m_lastKey = 60;
};

}  // namespace kxaudioengine
