// MIDI clock in and out of a concert. On the MIDI thread.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/Time/TempoMeasures.h"
#include "pelionpro/core/Time/PnTransport.h"

struct JackCycle;

// When this program has last sent a clock, or a start, continue or stop, in microseconds.
struct SentClock {
    uint64_t clock = 0;
    uint64_t start = 0;
};

// Makes the transport follow the clock, start, continue and stop messages from the concert's clock port, in tempo and
// beat. If that is "All", the first port that sends clock counts until it stops, or until another one starts a song and
// this one plays none, as a keyboard that always sends clock. Instruments may pass on the clock that this program sends
// them: such an echo never counts.
class ClockFollower {
public:
    // When a message arrived, in microseconds: by the system's clock, and by the amount of audio played until then. The
    // two drift apart when audio is interrupted; the transport follows the second.
    struct Moment {
        uint64_t time = 0;
        uint64_t played = 0;
        int32_t frame = 0;  // in the period
    };
    // True if the message has set the tempo.
    bool follow(const Performance& performance, PNDOCUMENT project, WsMIDIPortReference port, uint8_t status,
        Moment moment, const SentClock& sent = {});
    // The other machine has moved to that sixteenth note of its song. It goes on there when it continues.
    void locate(const Performance& performance, WsMIDIPortReference port, int32_t sixteenth, uint64_t time,
        const SentClock& sent = {});

private:
    // A clock that came while this program sent its own.
    struct Suspect {
        WsMIDIPortReference port = WsMIDIPortReference::none();
        double ownTempo = 0;
        uint64_t since = 0;
        uint64_t lastClock = 0;
        ClockTempo tempo {};
        int numBeats = 0;
        double ahead = 0;  // of this program's clock, in beats
    };
    bool hasLeader(uint64_t time) const;
    bool canStartSong(uint64_t time) const;
    bool isEcho(PNDOCUMENT project, WsMIDIPortReference port, uint8_t status, Moment moment, const SentClock& sent);
    bool isEchoOfClock(PNDOCUMENT project, WsMIDIPortReference port, Moment moment, const SentClock& sent);

    ClockTempo m_tempo;
    double m_meanTempo = 1;  // of the last steady beats
    int m_steadyBeats = 0;
    Suspect m_suspect;
    WsMIDIPortReference m_leader = WsMIDIPortReference::none();
    WsMIDIPortReference m_follower = WsMIDIPortReference::none();  // has started with this program
    uint64_t m_lastClock = 0;
    uint64_t m_lastStart = 0;
    static constexpr int64_t unknown = -1;
    int64_t m_nextClock = unknown;  // its number since the start of the song
    LostClocks m_lostClocks;
    std::optional<int64_t> m_wantedClock;            // with which it continues
    bool m_waitsForClock = false;                    // with the start of the song
    bool m_begins = false;                           // at the next clock that is followed
    enum class Song { Stopped, Starting, Playing };  // Starting: until the next clock
    Song m_song = Song::Starting;  // of the other machine; while it is stopped, clocks only tell the tempo
};

// Sends MIDI clock for the played audio to the external instruments of the current node: once per port, each pulse at
// its frame.
//
// Nodes change independently of the transport. So an instrument that was started is stopped with the transport,
// whichever node is current by then; and an instrument that joins within a beat of the start is started, too. One that
// has missed clocks, also before it was stopped or started, goes on once these are whole bars, so that it is in time.
class ClockSender {
public:
    // Real-time safe. `time` is in microseconds.
    using Output = void (*)(WsMIDIPortReference port, std::span<const uint8_t> message, uint64_t time);
    explicit ClockSender(Output output = sendToPort) : m_output(output) { m_instruments.reserve(mostPorts); }
    // Call once per cycle. Both pointers may be null. When the project changes, the instruments that the previous one
    // has started are stopped.
    void send(const Performance* performance, PNDOCUMENT project, const JackCycle& cycle);
    const SentClock& sent() const { return m_sent; }

private:
    static constexpr size_t mostPorts = 256;
    static constexpr int clocksPerBeat = 24;

    struct Instrument {
        WsMIDIPortReference port;
        int64_t nextClock = 0;  // the number of the clock that it expects; 0: unknown
        bool isPlaying = false;
    };
    void sendPulse(WsMIDIPortReference port, uint8_t status, uint64_t time, int clocksPerBar);
    void sendStatus(WsMIDIPortReference port, uint8_t status, uint64_t time);
    void sendStart(Instrument& instrument, uint64_t time);
    void stopStarted(const Performance* performance, uint64_t time);
    static void sendToPort(WsMIDIPortReference port, std::span<const uint8_t> message, uint64_t time);

    const Output m_output;
    SentClock m_sent;
    PNDOCUMENT m_project = nullptr;              // only compared, never dereferenced
    std::vector<Instrument> m_instruments;       // that were started once; never grows
    PnClockPulse m_lastStart;                    // start or continue
    int64_t m_numClocks = 0;                     // since the beginning of the song
    int64_t m_startClock = -clocksPerBeat;       // their number at the last start
};
