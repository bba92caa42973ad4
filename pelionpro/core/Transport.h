// The counter behind PnTransport.h. Any thread starts and stops it; the thread that plays the click moves it on.
#pragma once

#include <atomic>
#include <optional>

#include "pelionpro/core/PnSong.h"
#include "pelionpro/core/PnTransport.h"
#include "platform/base/HandoffQueue.h"

namespace pelion {

constexpr int64_t ticksPerBeat(PnMeter meter) { return 4 * kPnTicksPerQuarter / meter.denominator; }

class Transport {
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

    struct Beat {
        int32_t frame = 0;
        bool isFirst = false;  // of its bar
    };
    // Moves on by a block, and returns the last beat in it. One thread at a time, which may be one that plays.
    std::optional<Beat> advance(int32_t frames, double rate);
    // The same for the thread that sends them.
    std::optional<PnClockPulse> takePulse();

private:
    struct Pulse {
        uint8_t status;
        int64_t frame;
    };
    void followWish(int64_t frame);
    void pulse(uint8_t status, int64_t frame) { (void)m_pulses.tryAdd({status, frame}); }

    // Whether it is to play, and above that bit how often it has been rewound.
    static constexpr uint32_t kPlays = 1;
    static constexpr uint32_t kRewind = 2;
    std::atomic<uint32_t> m_wish = 0;
    std::atomic<uint32_t> m_followedWish = 0;

    std::atomic<double> m_ticks = 0;
    int64_t m_nextStep = 0;             // in ticks
    std::atomic<int64_t> m_frames = 0;  // all that advance() was called for
    HandoffQueue<Pulse> m_pulses {255};
};

}  // namespace pelion
