// Engine node that plays auditioned loops. A new loop replaces the current one at once, or on the next beat of the
// song.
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

    // ---- Main thread

    void play(std::shared_ptr<LoopVoice> loop);
    // Restarts the newest loop. Requires canPlayAgain(), which is false while the previous loop is still fading out.
    void playAgain(int32_t key, double bpm) { play(m_loops.newest()->again(key, bpm)); }
    bool canPlayAgain() const { return m_loops.objects().size() == 1 && !hasEnded(); }
    // Returns true once if the loop has lost sync with the beats of the playing song and can be restarted.
    bool takeLostBeat() { return canPlayAgain() && m_hasLostBeat.exchange(false); }
    // Frees loops that have ended. Call it regularly.
    void idle() { m_loops.collect(); }
    // True if the loop has reached its end or failed. Requires that a loop was played.
    bool hasEnded() const { return m_hasEnded || m_loops.newest()->hasFailed(); }
    // All loops that may still be audible.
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

    // Only used on the real-time thread.
    LoopVoice* m_ending = nullptr;  // the previous loop, fading out
    float m_endingGain = 0;
    bool m_wasOffBeat = false;
};

}  // namespace pelion
