// Plays songs at random between two machines: drums, whose clock the concert follows or not, and a delay, which follows
// the concert. Both behave as such machines do: clocks are late, cables are loose, and the delay can send back what it
// receives. A few seconds after each change, all must have the same tempo, beat and bar.
//
// To look for faults, play more rounds: see RandomTime.cpp.
#include <deque>
#include <random>

#include "corvina/Source/Engine/Time/MIDIClock.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/tests/Controllers/FewestSteps.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/jack/JackClient.h"

namespace {

// At this rate a block of 64 frames lasts 8 ms, and at 120 beats a minute MIDI clocks come 60 *
// 8000 / 120 / 24 = 166.7 frames apart.
constexpr double rate = 8000;  // few samples, to be quick
constexpr int32_t frames = 64;
constexpr double tempoOfSongs = 120;
constexpr double clocksPerBar = 96;

// All times are in frames.
struct Message {
    double time;
    std::vector<uint8_t> bytes;
};

// Both machines share this type but use different halves of it. The drums lead through press() and
// run(), which queue messages in sent; the delay follows through receive(), and its queue holds
// only the echoes that Stage puts there.
struct Machine {
    // The last clock has the number nextClock - 1, and the time since then adds a fraction. With
    // nextClock 25 and half an interval gone by, the place is 24.5 clocks, just after the second
    // beat.
    double place(double time) const { return double(nextClock - 1) + (time - lastClock) / interval; }
    // Four clocks or so must be missing before the machine counts as cut off, so a single late one
    // changes nothing.
    bool hasClock(double time) const { return time < lastClock + 0.1 * rate; }

    void receive(std::span<const uint8_t> message, double time)
    {
        const uint8_t status = message[0];
        // The position counts sixteenths of 6 clocks each, in two 7-bit bytes with the lower one
        // first. It is ignored while the machine plays.
        if (status == midi::SongPosition && !plays)
            nextClock = 6 * (message[1] + 128 * message[2]);
        if (status == midi::Start)
            nextClock = 0;
        if (status == midi::Start || status == midi::Continue || status == midi::Stop)
            plays = status != midi::Stop;
        if (status != midi::Clock)
            return;
        // Adds one only while the machine plays. After Start has set the number to 0, the next
        // clock is therefore clock 0, and clocks that come while it stands move nothing.
        nextClock += plays;
        interval = time - std::exchange(lastClock, time);
    }

    // Up to a millisecond late, and now and then more.
    void send(std::vector<uint8_t> bytes, double time)
    {
        constexpr double longest = 0.03 * rate;
        // About one message in 400 blocks the cable for up to 30 ms. Those sent meanwhile wait for
        // heldUntil too, so clocks can arrive in a bunch.
        if (random() % 400 == 0)
            heldUntil = time + double(random() % int(longest));
        const double last = sent.empty() ? 0 : sent.back().time;
        // Taking the latest of the three times keeps the queue sorted although each delay is
        // random. receiveFrom() looks only at the front and relies on this.
        sent.push_back({std::max({time + double(random() % 8), heldUntil, last}), std::move(bytes)});
    }
    void press(uint8_t status, double time)
    {
        if (status == midi::Start)
            nextClock = 0;
        plays = status != midi::Stop;
        send({status}, time);
        // A machine that is silent while it stands begins a new row of clocks 1 ms after Start or
        // Continue. One that always sends keeps its row, so its first counted clock can come up to
        // a whole interval later.
        if (plays && !sendsAlways)
            dueClock = time + 0.001 * rate;
    }
    void run(double until)
    {
        // Even while nothing is sent, dueClock moves on, so no backlog of clocks builds up. The
        // interval is worked out anew for each clock, which lets another tempo take effect from
        // the next one.
        for (; dueClock < until; dueClock += interval) {
            interval = 60 * rate / tempo / 24;
            if (!plays && !sendsAlways)
                continue;
            // Place and time are kept as they were due, before send() delays the message.
            // faultNow() thus compares the concert with the drums' true beat and not with the
            // jitter of the cable.
            lastClock = dueClock;
            nextClock += plays;
            send({midi::Clock}, dueClock);
        }
    }

    bool plays = false;
    int64_t nextClock = 0;  // its number in the song
    double lastClock = 0;
    double interval = 1;
    // Of a machine that leads
    bool sendsAlways = false;  // also while it stands
    double tempo = tempoOfSongs + 0.03;
    double dueClock = 0;
    double heldUntil = 0;
    std::deque<Message> sent;
    // The fixed seed makes the same steps meet the same delays when they are played again.
    std::mt19937 random {1};
};

struct Song : LoopHost {
    Song(KxDSPSongClock& ownClock, double beats, bool isLoop) : clock(ownClock)
    {
        // A beat has 60 * 8000 / 120 = 4000 frames, so 64 beats last 32 seconds and 8 beats last
        // 4. Both are whole bars of four beats, which lets faultNow() compare places within a bar
        // even after the loop has wrapped.
        files["song"] = {Samples(size_t(beats * 60 * rate / tempoOfSongs))};
        plugIn.SetHost(this);
        plugIn.SelectConfiguration(plugIn.GetNumConfigurations() - 1);
        plugIn.SetSampleRate(float(rate));
        EXPECT_EQ(plugIn.Start(), 0);
        EXPECT_EQ(plugIn.SetUsedFiles({"song"}), 0);
        plugIn.SetControlValue(Playback::Sync, 1);
        plugIn.SetControlValue(Playback::Cycle, isLoop);
    }
    KxDSPSongClock* GetSongClock() override { return &clock; }
    bool isOn() const { return plugIn.GetControlValue(Playback::Play) > 0; }

    KxDSPSongClock& clock;
    bool isInTempo = true;  // since it was started
    Playback plugIn;
};

// Holds raw numbers that act() and faultBy() reduce to their ranges only when the step is played.
// Leaving out one step therefore does not alter what the others ask for. The numbers are drawn in
// the order in which the members are declared.
struct Step {
    explicit Step(std::mt19937& random) : action(random()), which(random()), length(random()) {}
    size_t action, which, length;
};

class Stage : MappedConcert {
public:
    // Twelve seeds in a row cover every mix of following, echo and drums that always send. Seed
    // 10, for example, gives 10 % 3 = 1, 10 / 3 % 2 = 1 and 10 / 6 % 2 = 1: all three are on.
    explicit Stage(unsigned seed) : m_follows(seed % 3 != 0), m_hasEcho(seed / 6 % 2)
    {
        for (const auto& [node, tempo] : {std::pair(m_patches[0], 120), {m_patches[1], 120}, {m_patches[2], 100}}) {
            node->engineNode()->setHasTempo(true);
            node->engineNode()->setTempo(float(tempo));
        }
        engine->concertNode()->setFollowMIDITempo(m_follows);
        piano->channelEngine()->MIDIOutputPort = portOfDelay;
        m_drums.sendsAlways = seed / 3 % 2;
        changeTo(m_patches[0]);
        // Must come before play(), since the sender calls the static sendToDelay(), which finds
        // the stage only through this pointer.
        s_stage = this;
        play(1);
    }

    // Returns what is wrong, or "".
    std::string faultBy(const std::vector<Step>& steps)
    {
        for (const auto& step : steps) {
            act(step.action, step.which);
            // Even lengths wait 6 seconds and then check the laws. Odd ones wait less than 2.5
            // seconds and check nothing, so that changes also pile up before the concert has
            // settled: 801 gives 400 / 400 = 1 second.
            const bool isSettled = step.length % 2 == 0;
            play(isSettled ? 6 : double(step.length / 2 % 1000) / 400);
            if (auto fault = isSettled ? faultNow() : ""; !fault.isEmpty())
                return (fault + '\n' + m_log).toStdString();
        }
        return "";
    }

private:
    static constexpr WsMIDIPortReference portOfDrums {WsMIDIPortReference::Hardware, 1};
    static constexpr WsMIDIPortReference portOfDelay {WsMIDIPortReference::Hardware, 2};

    pelion::Transport& transport() const { return document.pelionDocument()->transport; }
    void note(const QString& what) { m_log += QString("%1: %2\n").arg(double(m_now) / rate, 0, 'f', 3).arg(what); }

    // ---- What the user does

    void act(size_t action, size_t which)
    {
        const auto now = double(m_now);
        // What comes so soon after the concert's own start is taken for its echo.
        constexpr double longestEcho = 0.2 * rate;
        const bool mayBeEcho = now < m_lastPress + longestEcho;
        switch (action % 14) {
        case 0:
            m_patch = which % m_patches.size();
            note(QString("patch %1").arg(m_patch));
            return changeTo(m_patches[m_patch]);
        case 1:
        case 2: return start(action % 14 == 2);
        case 3:
            note("Stop");
            for (const auto& song : m_songs)
                song->plugIn.SetControlValue(Playback::Play, 0);
            // Until the user or the drums start again, faultNow() does not expect the concert to
            // go along with the drums.
            m_wasStopped = true;
            m_lastPress = now;
            return transport().stop();
        case 4:
        case 5: {
            Song& song = *m_songs[which % 2];
            // A song may always be stopped, but is started only near its own tempo of 120. In the
            // slow patch, or with the drums at 110, the step is skipped.
            if (!song.isOn() && std::abs(transport().latestTempo() - tempoOfSongs) > 0.1)
                return;
            note(QString("song %1").arg(which % 2));
            m_lastPress = now;
            return song.plugIn.SetControlValue(Playback::Play, !song.isOn());
        }
        case 6:
            if (!transport().isPlaying())
                return;
            note("Layout mode");
            transport().stop();
            play(double(which % 100) / 50);
            // Reads m_now again because play() has moved it on since now was taken. m_wasStopped
            // stays as it was, so the concert must find the drums again after this pause.
            m_lastPress = double(m_now);
            return transport().start(false);
        case 7:
        case 8:
        case 9: {
            const uint8_t status = std::array {midi::Start, midi::Stop, midi::Continue}[action % 14 - 7];
            if (mayBeEcho || (status == midi::Continue && m_drums.plays))
                return;
            note(QString("the drums send %1").arg(status, 0, 16));
            m_drums.press(status, now);
            // Start tells the place by itself, while Stop and Continue only keep a place that was
            // known. With the cable out the message is lost, and the place with it.
            m_isKnown = m_drumsAreConnected && (m_isKnown || status == midi::Start);
            m_wasStopped = m_wasStopped && status == midi::Stop;
            m_lastPress = now;
            return;
        }
        case 10:
            if (m_drums.plays || mayBeEcho)
                return;
            note(QString("the drums move to sixteenth %1").arg(which % 64));
            // Sixteenth 20 is clock 120, the second beat of the second bar. Values stay below 64,
            // so the upper byte of the message is 0.
            m_drums.nextClock = 6 * int64_t(which % 64);
            m_drums.send({midi::SongPosition, uint8_t(which % 64), 0}, now);
            m_isKnown = m_drumsAreConnected;
            return;
        case 11:
            m_drums.tempo = which % 3 ? tempoOfSongs + 0.03 : 110;
            m_isKnown = m_isKnown && m_drumsAreConnected;
            m_lastPress = now;
            return note(QString("the drums play at %1").arg(m_drums.tempo));
        case 12:
            m_drumsAreConnected = !m_drumsAreConnected;
            // The concert needs a beat to know their tempo, and that tells the place after the next seconds only.
            m_isKnown = m_isKnown && (m_drumsAreConnected ? now < m_loose + 8 * rate : now > m_lastPress + rate);
            // Set only after the line above has read it: on plugging in, the old value is the
            // moment when the cable came out. Back after 5 seconds, the place still counts as
            // known; after 9 it does not.
            m_loose = now;
            return note("the drums' cable");
        default: m_delayIsConnected = !m_delayIsConnected; return note("the delay's cable");
        }
    }
    void start(bool rewinds)
    {
        note(rewinds ? "Start" : "Play");
        // Rewinding puts the concert at its own beginning, wherever the drums are. Their places
        // are compared again only after the drums send Start or a new position.
        m_isKnown = m_isKnown && !rewinds;
        m_wasStopped = false;
        m_lastPress = double(m_now);
        transport().start(rewinds);
    }

    // ---- The sound, and the cables

    static uint64_t timeOf(double frame) { return uint64_t(1e6 + frame / rate * 1e6); }
    static void sendToDelay(WsMIDIPortReference, std::span<const uint8_t> message, uint64_t time)
    {
        if (!s_stage->m_delayIsConnected)
            return;
        // Undoes timeOf(), including its offset of one second; the two must change together.
        const double frame = (double(time) - 1e6) / 1e6 * rate;
        s_stage->m_delay.receive(message, frame);
        if (s_stage->m_hasEcho)
            s_stage->m_delay.sent.push_back({frame + 9, {message.begin(), message.end()}});
    }
    void receiveFrom(Machine& machine, WsMIDIPortReference port, const Performance& performance)
    {
        // Messages are removed even when the cable is out, so they are lost and do not arrive in a
        // bunch once it is plugged in again.
        for (; !machine.sent.empty() && machine.sent.front().time < double(m_now + frames); machine.sent.pop_front()) {
            const auto& [time, bytes] = machine.sent.front();
            // An echo is queued after this block's messages have been read, so its time can lie
            // before the next block. It then counts as coming at frame 0.
            const int32_t frame = std::max(int32_t(time - double(m_now)), 0);
            const uint64_t moment = timeOf(double(m_now + frame));
            if (port == portOfDrums && !m_drumsAreConnected)
                continue;
            if (bytes[0] == midi::SongPosition)
                m_follower.locate(performance, port, bytes[1] + 128 * bytes[2], moment, m_sender.sent());
            else
                m_follower.follow(
                    performance, document.pelionDocument(), port, bytes[0], {moment, moment, frame}, m_sender.sent());
        }
    }
    void play(double seconds)
    {
        // Built anew on each call, which is enough because patches and cables change only between
        // calls.
        Performance performance;
        // Listens to every port, so clocks that the delay sends back reach the follower as well as
        // those of the drums.
        if (m_follows)
            performance.clockPort = WsMIDIPortReference::all();
        if (m_delayIsConnected)
            performance.outsidePorts.push_back({portOfDelay});
        if (m_delayIsConnected && m_patch != 1)
            performance.clockedChannels.push_back(piano->channelEngine());
        for (const int64_t end = m_now + int64_t(seconds * rate); m_now < end; m_now += frames) {
            // The drums must have queued their clocks up to the end of the block before the queue
            // is read, or these would come a block late.
            m_drums.run(double(m_now + frames));
            receiveFrom(m_drums, portOfDrums, performance);
            receiveFrom(m_delay, portOfDelay, performance);
            for (const auto& song : m_songs) {
                std::array<float, frames> left {}, right {};
                float* pointers[] = {left.data(), right.data()};
                song->plugIn.Process({int32_t(m_now), frames, pointers, pointers});
                const bool isInTempo = std::abs(transport().tempo - tempoOfSongs) < 0.2;
                // Once the tempo has strayed while a song sounds, the song is excused until it
                // falls silent, even if the tempo comes back.
                song->isInTempo = !song->plugIn.playing().isSounding || (song->isInTempo && isInTempo);
            }
            transport().advance(frames, rate, int32_t(m_now));
            m_sender.send(&performance, document.pelionDocument(),
                {.frames = frames, .rate = uint32_t(rate), .time = timeOf(double(m_now))});
            configuration.followOutsideTempo();
            if (std::exchange(m_wasPlaying, transport().isPlaying()) != transport().isPlaying())
                m_lastPress = double(m_now);  // a song has ended, or begun
        }
    }

    // ---- The laws

    QString faultNow() const
    {
        const auto now = transport().songPosition(int32_t(m_now));
        // Only the place within the bar counts, so being whole bars apart is no fault. At 120
        // there are 0.048 clocks in a millisecond: 97 clocks against beat 4, which is clock 96,
        // are 1 / 0.048 = 20.8 ms off.
        const auto millisecondsOff = [&](double clocks) {
            return std::abs(std::remainder(clocks - now.beats * 24, clocksPerBar)) / (now.tempo * 24 / 60000);
        };
        // With its cable out the delay misses Stop and keeps plays set, so it must also have had a
        // clock lately.
        const bool delayPlays = m_delay.plays && m_delay.hasClock(double(m_now));
        if (delayPlays && !now.isPlaying)
            return "the delay plays on";
        if (delayPlays && m_patch != 1 && millisecondsOff(m_delay.place(double(m_now))) > 6)
            return "the delay is out of time";
        // What follows is asked only when the concert can know where the drums are and the user
        // has not stopped it. The laws for the delay above hold regardless.
        if (!m_follows || !m_drums.plays || !m_drumsAreConnected || !m_isKnown || m_wasStopped)
            return "";
        if (!now.isPlaying)
            return "the concert does not start with the drums";
        if (std::abs(now.tempo - m_drums.tempo) > 0.8)
            return "the concert has another tempo than the drums";
        if (millisecondsOff(m_drums.place(double(m_now))) > 10)
            return "the concert is out of time with the drums";
        for (const auto& song : m_songs) {
            const auto state = song->plugIn.playing();
            // Two seconds of a song are 2 * 120 / 60 * 24 = 96 clocks, one bar.
            if (state.isSounding && song->isInTempo && millisecondsOff(state.seconds * tempoOfSongs / 60 * 24) > 25)
                return "a song is out of time with the drums";
        }
        return "";
    }

    // There is one pointer for all stages, so two of them must not play at the same time.
    static inline Stage* s_stage = nullptr;
    const bool m_follows, m_hasEcho;
    const std::array<std::shared_ptr<WsAbstractNode>, 3> m_patches {
        patch, addPatch("Without the delay"), addPatch("Slow")};
    size_t m_patch = 0;
    const std::array<std::unique_ptr<Song>, 2> m_songs {
        std::make_unique<Song>(transport(), 64, false), std::make_unique<Song>(transport(), 8, true)};
    Machine m_drums, m_delay;
    bool m_drumsAreConnected = true, m_delayIsConnected = true;
    bool m_isKnown = false;     // where the drums are
    bool m_wasStopped = false;  // by the user
    bool m_wasPlaying = false;
    int64_t m_now = 0;          // in frames, as the following
    double m_lastPress = -rate;
    double m_loose = 0;  // since when the drums' cable is
    ClockFollower m_follower;
    ClockSender m_sender {sendToDelay};
    QString m_log;
};

}  // namespace

TEST(RandomMachines, playTogether)
{
    // Each call builds a new stage, so nothing is left over from steps played before.
    playRounds<Step>(100, 25, [](unsigned seed, const auto& steps) { return Stage(seed).faultBy(steps); });
}
