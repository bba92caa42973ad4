// The counter behind PnTransport.h. Any thread can start and stop it; the real-time thread that plays the metronome
// click advances it.
#pragma once

#include <atomic>
#include <optional>

#include "frameworks/KxDSP/CHost.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/HandoffQueue.h"

namespace pelion {

constexpr int64_t ticksPerBeat(PnMeter meter) { return 4 * kPnTicksPerQuarter / meter.denominator; }

class Transport : public KxDSPSongClock {
public:
    // Both must be valid: see PnIsTempo() and PnIsMeter().
    std::atomic<double> tempo = 120;
    std::atomic<PnMeter> meter = PnMeter();

    void start(bool rewinds);
    void stop() { m_wish &= ~kPlays; }
    bool isPlaying() const { return m_wish & kPlays; }
    // True if the transport is stopped and advance() has nothing to do.
    bool isAtRest() const { return !isPlaying() && m_followedWish == m_wish; }
    int64_t position() const;
    // The current position in the audio. The count of starts, stops and rewinds shows when it has jumped.
    struct Moment {
        bool isPlaying = false;
        double ticks = 0;
        uint32_t change = 0;
    };
    Moment now() const
    {
        const uint32_t wish = m_followedWish;
        return {(wish & kPlays) != 0, m_ticks, wish};
    }

    // For plug-ins, which may process ahead of or behind the counter.
    KxDSPSongPosition songPosition(int32_t position) const override;
    void startSongFrom(int32_t position) override;

    struct Beat {
        int32_t frame = 0;
        bool isFirst = false;  // first beat of its bar
    };
    // Advances by one block, and returns the last beat in it. Real-time safe; one thread at a time. `position` is the
    // block's position on the engine's timeline.
    std::optional<Beat> advance(int32_t frames, double rate, int32_t position = 0);
    // Removes and returns the oldest pulse, for the thread that sends them.
    std::optional<PnClockPulse> takePulse();

private:
    struct Pulse {
        uint8_t status;
        int64_t frame;
    };
    struct Block {
        int32_t frames = 0;
        int32_t position = 0;
        double rate = 0;
        double ticksPerFrame = 0;
    };
    void followWish(int64_t frame, const Block& block);
    bool mustWait(const Block& block);
    void show(const Block& block, double ticks);
    void pulse(uint8_t status, int64_t frame) { (void)m_pulses.tryAdd({status, frame}); }

    // Bit 0: whether it should play; the upper bits count rewinds.
    static constexpr uint32_t kPlays = 1;
    static constexpr uint32_t kRewind = 2;
    std::atomic<uint32_t> m_wish = 0;
    std::atomic<uint32_t> m_followedWish = 0;

    // Position at which the next start begins, if a plug-in has requested one.
    static constexpr int64_t kNowhere = INT64_MIN;
    std::atomic<int64_t> m_startFrom = kNowhere;
    // The last block, for songPosition(). m_shown is odd while the following values are being written.
    std::atomic<uint32_t> m_shown = 0;
    std::atomic<int32_t> m_shownPosition = 0;
    std::atomic<double> m_shownTicks = 0;
    std::atomic<double> m_shownTicksPerFrame = 0;

    std::atomic<double> m_ticks = 0;
    int64_t m_nextStep = 0;             // in ticks
    std::atomic<int64_t> m_frames = 0;  // total frames passed to advance()
    HandoffQueue<Pulse> m_pulses {255};
};

}  // namespace pelion
