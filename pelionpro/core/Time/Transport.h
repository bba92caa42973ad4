// The counter behind PnTransport.h. Any thread starts and stops it; the thread that plays the click moves it on.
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
    // Both are valid: see PnIsTempo() and PnIsMeter().
    std::atomic<double> tempo = 120;
    std::atomic<PnMeter> meter = PnMeter();

    void start(bool rewinds);
    void stop() { m_wish &= ~kPlays; }
    bool isPlaying() const { return m_wish & kPlays; }
    // It stands still, and advance() has nothing to do.
    bool isAtRest() const { return !isPlaying() && m_followedWish == m_wish; }
    int64_t position() const;
    // As the sound has it just now. A count of starts, stops and rewinds tells when it has jumped.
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

    // For plug-ins, which may be ahead of the counter or behind it.
    KxDSPSongPosition songPosition(int32_t position) const override;
    void startSongFrom(int32_t position) override;

    struct Beat {
        int32_t frame = 0;
        bool isFirst = false;  // of its bar
    };
    // Moves on by a block, and returns the last beat in it. One thread at a time, which may be one that plays.
    // `position` is the block's place on the engine's time line.
    std::optional<Beat> advance(int32_t frames, double rate, int32_t position = 0);
    // The same for the thread that sends them.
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

    // Whether it is to play, and above that bit how often it has been rewound.
    static constexpr uint32_t kPlays = 1;
    static constexpr uint32_t kRewind = 2;
    std::atomic<uint32_t> m_wish = 0;
    std::atomic<uint32_t> m_followedWish = 0;

    // Where a plug-in wants the next start to count from.
    static constexpr int64_t kNowhere = INT64_MIN;
    std::atomic<int64_t> m_startFrom = kNowhere;
    // The last block, for songPosition(). The count is odd while they are written.
    std::atomic<uint32_t> m_shown = 0;
    std::atomic<int32_t> m_shownPosition = 0;
    std::atomic<double> m_shownTicks = 0;
    std::atomic<double> m_shownTicksPerFrame = 0;

    std::atomic<double> m_ticks = 0;
    int64_t m_nextStep = 0;             // in ticks
    std::atomic<int64_t> m_frames = 0;  // all that advance() was called for
    HandoffQueue<Pulse> m_pulses {255};
};

}  // namespace pelion
