// The clock behind PnTransport.h: the one time of metronome, MIDI clock, songs, loops and tempo-synced plug-ins. The
// real-time thread that plays the metronome click advances it. Any thread can start and stop it. Songs start and move
// it at a frame of the engine's timeline, without a detour through the main thread.
#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "frameworks/KxDSP/CHost.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/HandoffQueue.h"

namespace pelion {

constexpr int64_t ticksPerBeat(PnMeter meter) { return 4 * kPnTicksPerQuarter / meter.denominator; }
constexpr int64_t ticksPerBar(PnMeter meter) { return meter.numerator * ticksPerBeat(meter); }

class Transport : public KxDSPSongClock {
public:
    // Both must be valid: see PnIsTempo() and PnIsMeter().
    std::atomic<double> tempo = 120;
    std::atomic<PnMeter> meter = PnMeter();

    // In which songs start that lead the clock. 0: in the latest tempo.
    std::atomic<double> tempoOfSongs = 0;

    // Set the tempo and the meter for this patch, which is only compared. The song of another patch keeps its own to
    // its end, and so does any song if they are `isNew` to the patch. One thread at a time.
    void setTempoOfPatch(const void* patch, double bpm, bool isNew);
    void setMeterOfPatch(const void* patch, PnMeter bar, bool isNew);
    // Sets the tempo when no song keeps time with the clock any more, or another one starts.
    void setTempoAfterSong(double bpm);
    // The same for a tempo that is tapped or turned. It also waits for recorded loops that are heard and keep time with
    // the clock: they cannot follow, and those that are recorded next would not fit them.
    void setTempoByHand(double bpm);
    // The same for the tempo of an outside clock, which recorded loops do not follow if the clock plays only for them.
    // Returns false then.
    bool setTempoFromOutside(double bpm);
    // Sets the tempo at once, also if a song leads.
    void setTempo(double bpm);
    void returnToTempoOfPatch() override;
    // The patches of a song keep the tempo that its first recorded loop has given. Returns that if they ask for `bpm`,
    // and otherwise `bpm`.
    double tempoInSong(double bpm) const;
    // The latest tempo and meter that were set, even if they have to wait.
    double latestTempo() const;
    PnMeter latestMeter() const;

    void start(bool rewinds);
    void stop();
    bool isPlaying() const { return m_wish & kPlays; }
    // True if the transport is stopped and advance() has nothing to do.
    bool isAtRest() const
    {
        return !isPlaying() && m_followedWish == m_wish && m_numRequests == m_numDone
            && m_numPlayingLoops == m_numSoundingLoops;
    }
    int64_t position() const;

    // ---- For plug-ins, which may process ahead of or behind the clock

    KxDSPSongPosition songPosition(int32_t position) const override;
    void lead(const void* leader, int32_t position, double beats) override;
    void leadNext(const void* leader) override;
    void endLead(const void* leader, std::optional<int32_t> position) override;
    void countIn(const void* leader, int32_t position) override;
    void changeLoop(Loop before, Loop now) override;
    void startWithLoop(int32_t position, double bpm) override;
    void loopWasHeard(int32_t end, double quarters, double length, double bpm) override;
    std::optional<double> timeOfLoops(int32_t position) const override;
    std::optional<double> timeToBegin(int32_t position, int32_t end, double quarters) override;
    bool othersPlay(Loop own) const override { return m_numPlayingLoops > int(own == Loop::Sounding); }
    void startForLoops() override { start(false); }
    bool returnsToOutside() override;
    bool isMetronomeOn() const override { return m_isMetronomeOn; }
    void setMetronomeOn(bool isOn) override { m_isMetronomeOn = isOn; }
    // Call these while nobody calls advance(). The engine's timeline may begin anew, and other plug-ins go on with the
    // songs. Without a new leader, the song has ended.
    void forgetRequests();
    void replaceLeader(const void* before, const void* now);

    // For the MIDI thread: another machine's clock is at that quarter note, at a frame of the next block. While it
    // sends its clock, no song can lead. `begins`: it has just started or continued there.
    void followOutside(int32_t frame, double quarters, bool begins);

    struct Beat {
        int32_t frame = 0;
        bool isFirst = false;  // first beat of its bar
        bool isCountIn = false;
    };
    // Advances by one block, and returns the last beat in it. Real-time safe; one thread at a time. `position` is the
    // block's position on the engine's timeline.
    std::optional<Beat> advance(int32_t frames, double rate, int32_t position = 0);
    // Removes and returns the oldest pulse, for the thread that sends them.
    std::optional<PnClockPulse> takePulse();

private:
    struct Request {
        enum Kind { Lead, LeadNext, EndLead, CountIn, Follow, StartOutside };
        Kind kind;
        const void* leader;
        int32_t position;
        double beats;        // quarters for the last two
        bool isInNextBlock;  // the position is a frame of the next block
        double tempo;        // this and the meter were the latest when it was made
        PnMeter meter;
    };
    struct Pulse {
        uint8_t status;
        int64_t frame;
        int32_t sixteenth;
    };

    void ask(Request::Kind kind, const void* leader, int32_t position, double beats, bool isInNextBlock = false);
    void collectRequests(int32_t position);
    void obey(const Request& request, int32_t frame, int32_t late);
    void dropRequests(size_t first, size_t count, const void* leader);
    void takeTimeOfSong(double bpm, PnMeter bar);
    void takeTimeAfterSong();
    void beginBarOfNewMeter();
    void followWish(int32_t position);
    void setPlaying(bool plays);
    void overtake(const void* leader);
    void forgetOvertaken(const void* leader);
    bool returnToOvertaken();
    bool isOvertaken(const void* leader) const;
    bool hasSong() const;
    bool hasTempoOfLoops() const;
    bool playsWithLoops() const;
    void stopAfterLoops();
    void returnToLoops(int32_t position);
    double withBeatOfLoops(double ticks, double quarters) const;
    void follow(double ticks, int32_t frame, bool begins);
    void goOnAt(double ticks, int32_t frame);
    void moveTo(double ticks, int32_t late, int32_t frame, double small);
    void stopOutside(int32_t frame);
    void continueOutside(int32_t frame);
    void run(int32_t from, int32_t to, std::optional<Beat>& beat);
    void show(int32_t position);
    double ticksPerFrame() const { return tempo * kPnTicksPerQuarter / (60 * m_rate); }
    void pulse(uint8_t status, int32_t frame, int32_t sixteenth = PnClockPulse::kNoJump)
    {
        (void)m_pulses.tryAdd({status, m_frames + frame, sixteenth});
    }

    bool waitsForSong(const void* patch, bool isNew);
    // Only used in waitsForSong(): the latest patch, and the one in which the song began.
    const void* m_patch = nullptr;
    const void* m_patchOfSong = nullptr;

    // Songs that led before and still play, and those that have joined, the first one first. The last one leads when
    // the leader ends.
    struct Overtaken {
        std::atomic<const void*> leader = nullptr;
        double tempo = 0;
        PnMeter meter {};
    };
    std::array<Overtaken, 8> m_overtaken;

    // Bit 0: whether it should play; the upper bits count rewinds.
    static constexpr uint32_t kPlays = 1;
    static constexpr uint32_t kRewind = 2;
    std::atomic<uint32_t> m_wish = 0;
    std::atomic<uint32_t> m_followedWish = 0;
    std::atomic<bool> m_isMetronomeOn = false;
    std::atomic<bool> m_isOfLoops = false;     // it plays only for recorded loops
    std::atomic<int32_t> m_numLoops = 0;
    std::atomic<int32_t> m_numSoundingLoops = 0;
    std::atomic<int> m_numPlayingLoops = 0;  // the same for all plug-ins during a block
    struct HeardLoop {
        int32_t end;     // position until which recorded loops were heard
        float quarters;  // their common time then
    };
    std::atomic<HeardLoop> m_heardLoop {};
    std::atomic<HeardLoop> m_nextLoop {};  // that begins at this position
    std::atomic<double> m_tempoOfHeardLoop = 120;
    std::atomic<bool> m_isLoopHeard = false;  // one that was left in another patch plays on unheard
    // That the first loop has given, and the patch's own before. 0: none.
    std::atomic<double> m_tempoOfLoops = 0;
    std::atomic<double> m_tempoBeforeLoops = 0;
    std::atomic<double> m_tempoAfterSong = 0;  // 0: none
    static constexpr PnMeter kNoMeter {0, 0};
    std::atomic<PnMeter> m_meterAfterSong = kNoMeter;

    HandoffQueue<Request> m_requests {63};
    std::atomic<uint32_t> m_numRequests = 0;
    std::atomic<uint32_t> m_numDone = 0;

    // The end of the last block, for songPosition(). m_shown is odd while the following values are being written.
    std::atomic<uint32_t> m_shown = 0;
    std::atomic<int32_t> m_shownPosition = 0;
    std::atomic<double> m_shownTicks = 0;
    std::atomic<double> m_shownTicksPerFrame = 0;
    std::atomic<double> m_shownTempo = 0;
    std::atomic<PnMeter> m_shownMeter = PnMeter();
    std::atomic<bool> m_showsOutside = false;
    std::atomic<uint32_t> m_shownJumps = 0;
    std::atomic<int64_t> m_shownEndOfCountIn = kNoCountIn;
    std::atomic<const void*> m_leader = nullptr;
    std::atomic<bool> m_followsOutside = false;
    std::atomic<int64_t> m_outsideEnds = -1;  // in frames: when the outside clock counts as gone
    std::atomic<uint32_t> m_jumps = 0;

    std::atomic<double> m_ticks = 0;
    std::atomic<int64_t> m_frames = 0;  // total frames passed to advance()
    std::atomic<double> m_rate = 44100;
    HandoffQueue<Pulse> m_pulses {4095};  // for a minute without a sound server

    // Only used in advance().
    std::array<Request, 32> m_waiting {};  // for their position; oldest first
    size_t m_numWaiting = 0;
    int64_t m_nextStep = 0;  // in ticks
    std::optional<int32_t> m_stop;  // position at which it was stopped last
    PnMeter m_meterOfBars {};      // of the bars that were played last
    int64_t m_aheadOfOutside = 0;  // in ticks, since another meter has begun
    PnMeter m_meterOfLoops {};     // since those that are heard have begun
    bool m_hasLeftLoops = false;   // a patch has another tempo or meter
    static constexpr int64_t kNoCountIn = INT64_MIN;
    int64_t m_endOfCountIn = kNoCountIn;  // in ticks
    const void* m_countedIn = nullptr;    // who has requested the count-in
    bool m_owesStart = false;   // outside instruments have to be started at the next sixteenth after a count-in
    bool m_hasStarted = false;  // they were
};

}  // namespace pelion
