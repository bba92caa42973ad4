// Plays the loop that the user listens to. Another one takes over at once, or on a beat of the song.
#pragma once

#include <atomic>

#include "frameworks/KxDSP/Loops/Replaceable.h"
#include "pelionpro/core/Audition/LoopVoice.h"
#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class Transport;

class AuditionNode final : public OwnNode {
public:
    AuditionNode() { isGenerator = 1; }

    // ---- The main thread

    void play(std::shared_ptr<LoopVoice> loop);
    // The newest loop from its beginning, when canPlayAgain(): not while the one before can still be heard.
    void playAgain(int32_t key, double bpm) { play(m_loops.newest()->again(key, bpm)); }
    bool canPlayAgain() const { return m_loops.objects().size() == 1 && !hasEnded(); }
    // The song plays, but the loop is not on its beats; answers so once, when it can be played again.
    bool takeLostBeat() { return canPlayAgain() && m_hasLostBeat.exchange(false); }
    // To be called again and again.
    void idle() { m_loops.collect(); }
    // By itself. Once there is a loop.
    bool hasEnded() const { return m_hasEnded || m_loops.newest()->hasFailed(); }
    // All that may be heard.
    const std::vector<std::shared_ptr<LoopVoice>>& loops() const { return m_loops.objects(); }

    const Transport* transport = nullptr;  // set before it plays; null without a song

    // ---- The engine

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long PlugInfo(short selector) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    SongMoment songAt(Long position) const;
    int32_t startOfNext(const SongMoment& now, int32_t frames) const;
    void takeNext(const SongMoment& now);
    void render(float* const* outputs, int32_t frames, const SongMoment& now);
    void watchBeat(const SongMoment& now);

    double m_rate = 44100;
    Replaceable<LoopVoice> m_loops;
    std::atomic<bool> m_hasEnded = false;
    std::atomic<bool> m_hasLostBeat = false;

    // The playing thread's.
    LoopVoice* m_ending = nullptr;  // it fades out
    float m_endingGain = 0;
    bool m_wasOffBeat = false;
};

}  // namespace pelion
