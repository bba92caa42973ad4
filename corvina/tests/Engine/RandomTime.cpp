// Plays songs and loops with Sync at random, and records others, while patches change, the tempo is tapped, the machine
// is overloaded, and the tool bar's Play and Stop or another machine start and stop the clock. What plays must stay in
// time, and the clock must stop when nobody needs it any more. The plug-ins run as in the engine, but without its
// threads.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=2000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomTime.cpp
#include <random>

#include "corvina/Source/Engine/Time/MIDIClock.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/tests/Controllers/FewestSteps.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "pelionpro/core/Project/PnProject.h"

namespace {

constexpr double rate = 8000;  // few samples, to be quick
// A block lasts 8 ms. Time moves in whole blocks, so it is also the finest step in which anything
// can happen here.
constexpr int32_t frames = 64;

// A plug-in together with its host, through which it gets the clock. All players of a Gig are
// given the same transport, and so have to agree on one song position.
template <typename PlugIn>
struct Player : LoopHost {
    explicit Player(KxDSPSongClock& ownClock) : clock(ownClock)
    {
        load();
        plugIn->SetControlValue(LoopPlugIn::Sync, 1);
    }
    void load()
    {
        // emplace() destroys the former plug-in with its settings, so whoever needs these has to
        // read them before, as loadAgain() does.
        plugIn.emplace();
        plugIn->SetHost(this);
        plugIn->SelectConfiguration(plugIn->GetNumConfigurations() - 1);
        plugIn->SetSampleRate(float(rate));
        EXPECT_EQ(plugIn->Start(), 0);
    }
    // As when the engine starts anew.
    void loadAgain()
    {
        auto state = plugIn->playing();
        // The new plug-in is told what was playing, but not where. The settings come first, since
        // playOn() needs the files and controls they bring.
        state.position.reset();
        const auto settings = plugIn->GetSettings();
        load();
        EXPECT_TRUE(plugIn->SetSettings(settings, 0));
        plugIn->playOn(state);
    }
    KxDSPSongClock* GetSongClock() override { return &clock; }
    bool isOn(int32_t control) const { return plugIn->GetControlValue(control) > 0; }
    void toggle(int32_t control) { plugIn->SetControlValue(control, !isOn(control)); }

    KxDSPSongClock& clock;
    bool isBypassed = false;
    std::optional<PlugIn> plugIn;
};

struct Song : Player<Playback> {
    Song(KxDSPSongClock& ownClock, double ownTempo, double beats, bool isLoop) : Player(ownClock), tempoOfFile(ownTempo)
    {
        // Turns beats into frames in the file's own tempo: at 200, beat 12 is frame 28800.
        // "Upbeat" lies between two beats on purpose of the test, and in the short loops both
        // markers lie behind the end.
        const auto frame = [&](double beat) { return std::llround(beat * 60 * rate / ownTempo); };
        files["song"] = {Samples(size_t(frame(beats))), {{"Verse", frame(12)}, {"Upbeat", frame(23.3)}}};
        EXPECT_EQ(plugIn->SetUsedFiles({"song"}), 0);
        plugIn->SetControlValue(Playback::Cycle, isLoop);
    }
    // For its bar, or the end of its count-in.
    bool isWaiting() const { return isOn(Playback::Play) && !plugIn->playing().isSounding; }
    const double tempoOfFile;
    // Cleared when Sync is touched, and set again only by a start with Sync on; until then
    // breachNow() does not judge the song.
    bool isInTime = true;  // it has had Sync since it was started
};

struct Looper : Player<Loopback> {
    using Player::Player;
    // The control runs linearly from 40 at 0 to 240 at 2'000'000, so 1'500'000 is a tempo of 190.
    double tempoOfLoop() const { return 40 + 200.0 * plugIn->GetControlValue(Loopback::Tempo) / 2'000'000; }
    // In beats: 500'000 is one beat, so 2'000'000 is beat 4.
    double begin() const { return 480.0 * plugIn->GetControlValue(Loopback::Begin) / 240'000'000; }
    std::unique_ptr<KxDSPWaveformDataSource> source()
    {
        constexpr int kind = int(KxDSPDataSourceType::Waveform);
        return std::unique_ptr<KxDSPWaveformDataSource>(
            dynamic_cast<KxDSPWaveformDataSource*>(plugIn->MakeViewDataSource(kind)));
    }
};

// The numbers that decide what the user does, so that it can be done again without the other steps.
struct Step {
    // The numbers stay as drawn. act() and breachBy() take remainders of them, so one `which` can
    // pick a looper, a song or a patch.
    explicit Step(std::mt19937& random) : action(random()), which(random()), length(random()) {}
    size_t action, which, length;
};

// One concert with its songs, loopers and, if it follows MIDI, another machine. act() does what
// the user does, play() lets time pass and notes what is heard, and breachNow() compares both.
// Nothing happens between calls of play(), as m_now moves only there and in an overload.
class Gig : MappedConcert {
public:
    explicit Gig(bool followsMIDI) : m_followsMIDI(followsMIDI), m_machineSends(followsMIDI)
    {
        // Verse and chorus share a tempo, the request has another one and a meter of 3/2, and the
        // last patch has a meter only. goTo() comes after this, so that the first patch is entered
        // with its settings.
        for (const auto& [node, tempo] : {std::pair(verse, ownTempo), {chorus, ownTempo}, {request, otherTempo}}) {
            m_patches[node]->engineNode()->setHasTempo(true);
            m_patches[node]->engineNode()->setTempo(float(tempo));
        }
        for (const auto& node : m_patches)
            node->engineNode()->setHasTimeSignature(true);
        m_patches[request]->engineNode()->setTimeSignature({3, 2});
        engine->concertNode()->setFollowMIDITempo(followsMIDI);
        goTo(verse);
    }

    // Returns how a law is broken, or "".
    std::string breachBy(const std::vector<Step>& steps)
    {
        for (const auto& step : steps) {
            act(step.action, step.which);
            constexpr double shortest = 0.2;
            // A third of the steps last 8 s, so that loops can come round; the others last from 0
            // to about 2.5 s. A length of 1501 has the remainder 1, so it gives 500 / 400 = 1.25
            // s. With 0 s, the next step comes at the same moment.
            m_isSettled = step.length % 3 == 0;
            const double seconds = m_isSettled ? 8 : double(step.length / 3 % 1000) / 400;
            play(seconds);
            // After very short steps nothing is judged, but m_hasStumbled and m_isWronglyTold stay
            // set, so the next check still finds them.
            if (seconds < shortest || breachNow().empty())
                continue;
            play(m_isSettled ? 4 : 0.1);  // the clock may just have jumped, as when a song has ended
            if (auto breach = breachNow(); !breach.empty())
                return breach;
        }
        return breachAtTheEnd();
    }

    QString log;

private:
    // These are indices into m_patches, which has to keep the same order.
    enum Patch : size_t { verse, chorus, request, noTempo };
    static constexpr double ownTempo = 200, otherTempo = 160;

    pelion::Transport& transport() const { return document.pelionDocument()->transport; }
    void note(const QString& what) { log += QString("%1: %2\n").arg(double(m_now) / rate, 0, 'f', 2).arg(what); }

    // ---- What the user does

    void act(size_t action, size_t which)
    {
        Looper& looper = *m_loopers[which % m_loopers.size()];
        Song& song = *m_songs[which % m_songs.size()];
        const auto name = QString(" %1").arg(which % m_loopers.size());
        const auto nameOfSong = QString(" of song %1").arg(which % m_songs.size());
        // The cases from 24 on need another machine, so they are within reach only if the concert
        // follows one. Whoever adds a case has to adapt both numbers.
        switch (action % (m_followsMIDI ? 28 : 24)) {
        case 0: return goTo(which % m_patches.size());
        case 1: return start(false);
        case 2: return stop();
        case 3: return tap(std::array {150.0F, 180.0F, 200.0F}[which % 3]);
        // Songs with an even number have the tempo of verse and chorus, those with an odd one that
        // of the request. Case 4 takes the long songs, case 5 the loops.
        case 4: return startOrStop(m_patch == request ? 1 : 0);
        case 5: return startOrStop(m_patch == request ? 3 : 2);
        case 6:
        case 7: note("Record" + name); return looper.toggle(Loopback::Record);
        case 8: note("Clear" + name); return looper.plugIn->SetControlValue(Loopback::Clear, 1);
        case 9: note("Play" + name); return looper.toggle(Loopback::Play);
        case 10:
            note("a setting without a loop" + name);
            EXPECT_EQ(looper.plugIn->SetUsedFiles({}), 0);
            return;
        case 11: note("Return to Start" + nameOfSong); return song.plugIn->SetControlValue(Playback::ReturnToStart, 1);
        case 12: note("Count In" + nameOfSong); return song.toggle(Playback::CountIn);
        case 13: note("Count In" + name); return looper.toggle(Loopback::CountIn);
        case 14:
            note("Metronome");
            transport().setMetronomeOn(!transport().isMetronomeOn());
            // The click needs a running clock. start() also sets m_userPlays, so the clock may go
            // on when the metronome is turned off again.
            if (transport().isMetronomeOn() && !transport().isPlaying())
                start(false);
            return;
        case 15:
            note("the engine starts anew");
            for (size_t times = 0; times <= which % 2; ++times) {  // also before it has played a block
                // Old requests go before the plug-ins are replaced; later, this would also wipe
                // what the new ones ask for in playOn().
                transport().forgetRequests();
                for (const auto& each : m_songs)
                    each->loadAgain();
                for (const auto& each : m_loopers)
                    each->loadAgain();
            }
            return;
        case 16: return start(true);
        case 17:
            note("a marker" + nameOfSong);
            // The remainder by 4 already picks the song, so the direction comes from the next bit:
            // 1 is the previous marker of song 1, and 5 the next one.
            return song.plugIn->SetControlValue(which / 4 % 2 ? Playback::NextMarker : Playback::PreviousMarker, 1);
        case 18:
            note("Sync" + nameOfSong);
            song.isInTime = false;
            return song.toggle(Playback::Sync);
        case 19: note("Metronome" + nameOfSong); return song.toggle(Playback::Metronome);
        case 20: note("Return to Start" + name); return looper.plugIn->SetControlValue(Loopback::ReturnToStart, 1);
        case 21: return lookAtLayout(double(which % 100) / 50);
        case 22:
            // A bypassed looper gets no blocks from play(), so bypass is left out during a
            // recording.
            if (looper.isOn(Loopback::Record))
                return;
            note("bypass" + name);
            looper.plugIn->Prime();
            looper.isBypassed = !looper.isBypassed;
            return;
        case 23:
            if (m_followsMIDI)
                return;
            note("overload");
            // Up to 4 blocks, or 32 ms, pass without being played. The next click cannot come at
            // an even time, so the count of clicks begins anew.
            m_now += int64_t(which % 5) * frames;
            m_click = {};
            return;
        case 24: return sendFromMachine(std::array {midi::Start, midi::Continue, midi::Stop}[which % 3]);
        case 25: return moveMachine(int32_t(which % 100));
        case 26:
            m_tempoOfMachine = which % 2 ? ownTempo : otherTempo;
            return note(QString("the machine plays at %1").arg(m_tempoOfMachine));
        default:
            m_machineSends = !m_machineSends;
            // With the cable out or just put back, the concert cannot know where the machine is
            // until it sends Start again.
            m_isMachineKnown = false;
            return note("the machine's cable");
        }
    }

    void goTo(size_t patch)
    {
        note(QString("patch %1").arg(patch));
        m_patch = patch;
        changeTo(m_patches[patch]);
    }
    void start(bool rewinds)
    {
        note(rewinds ? "Start" : "Play");
        m_wasStopped = false;
        m_userPlays = true;
        transport().start(rewinds);
    }
    void lookAtLayout(double seconds)
    {
        if (!transport().isPlaying())
            return;
        note("Layout mode");
        // While the clock stands still, play() may set m_wasStopped and clears m_userPlays,
        // although the user has not pressed Stop. So both are put right afterwards.
        const bool wasStopped = m_wasStopped;
        transport().stop();
        play(seconds);
        transport().start(false);
        m_wasStopped = wasStopped;
        m_userPlays = true;
    }
    void stop()
    {
        note("Stop");
        // Loops are left on. m_wasStopped then tells breachNow() that they may sound without the
        // clock.
        for (const auto& song : m_songs)
            song->plugIn->SetControlValue(Playback::Play, 0);
        transport().stop();
        m_userPlays = false;
        m_wasStopped = true;
    }
    void tap(float tempo)
    {
        if (m_followsMIDI && !m_machineSends)
            return;  // the tempo tells where the machine is
        note(QString("tap %1").arg(double(tempo)));
        configuration.setTempo(tempo);
    }
    // Songs are started in their own tempo.
    void startOrStop(size_t number)
    {
        Song& song = *m_songs[number];
        // With another machine, the tempo has to be that of the file, as the song cannot set it.
        // Otherwise, any patch with a tempo will do.
        const bool isInTempo =
            m_followsMIDI ? std::abs(transport().tempo - song.tempoOfFile) < 0.01 : m_patch != noTempo;
        // Only a start is held back, by a wrong tempo or while another song counts in; a song that
        // is on can be stopped at any time.
        const bool isCountingIn = std::ranges::any_of(
            m_songs, [](const auto& each) { return each->isWaiting() && each->isOn(Playback::CountIn); });
        if (!song.isOn(Playback::Play) && (!isInTempo || isCountingIn))
            return;
        if (!song.isOn(Playback::Play)) {
            // The song started last is the one that has to set the tempo, so breachNow() is
            // strictest with it.
            m_latestSong = &song;
            song.isInTime = song.isOn(Playback::Sync);
        }
        note(QString("song %1").arg(number));
        song.toggle(Playback::Play);
    }

    // ---- Another machine, whose clock the concert may follow

    static uint64_t timeOf(int64_t frame) { return uint64_t(1e6 + double(frame) / rate * 1e6); }
    bool mayBeEcho() const
    {
        constexpr double longest = 0.2;
        // For 1600 frames after a Start, Continue or Stop, the machine sends no further one and
        // does not move.
        return m_now < m_lastMessage + int64_t(longest * rate);
    }
    void moveMachine(int32_t sixteenth)
    {
        if (m_machinePlays || !m_machineSends || mayBeEcho())
            return;
        note(QString("the machine moves to sixteenth %1").arg(sixteenth));
        // MIDI has 24 clocks in a quarter, so 6 in a sixteenth: sixteenth 10 is clock 60, or 2.5
        // quarters.
        m_clocks = 6 * sixteenth;
        m_follower.locate(m_performance, m_portOfMachine, sixteenth, timeOf(m_now));
    }
    void sendFromMachine(int status)
    {
        if (mayBeEcho())
            return;
        note(QString("the machine sends %1").arg(status, 0, 16));
        m_lastMessage = m_now;
        if (status == midi::Start)
            m_clocks = 0;
        // Start makes the machine known if its cable is in. Any message with the cable out makes
        // it unknown, while Continue and Stop with the cable in change nothing.
        if (status == midi::Start || !m_machineSends)
            m_isMachineKnown = m_machineSends;
        // The machine's own state changes even if its cable is out; only receiveFromMachine()
        // drops what is sent.
        m_machinePlays = status != midi::Stop;
        if (m_machinePlays)
            m_wasStopped = false;
        receiveFromMachine(uint8_t(status), 0);
    }
    void receiveFromMachine(uint8_t status, int32_t frame)
    {
        // Times are in microseconds and begin at one second, so frame 4000 is 1'500'000.
        const auto time = timeOf(m_now + frame);
        if (m_machineSends)
            m_follower.follow(m_performance, document.pelionDocument(), m_portOfMachine, status, {time, time, frame});
    }
    void runMachine()
    {
        // At a tempo of 200 a clock comes every 100 frames, at 160 every 125. m_nextClock is not
        // rounded, so no error adds up. Clocks are sent while the machine stands still, too, but
        // m_clocks counts them only while it plays.
        for (; m_nextClock < double(m_now + frames); m_nextClock += 60 * rate / m_tempoOfMachine / 24) {
            m_clocks += m_machinePlays;
            receiveFromMachine(midi::Clock, std::max(int32_t(int64_t(m_nextClock) - m_now), 0));
        }
    }

    // ---- The sound

    void play(double seconds)
    {
        // Rounds up to whole blocks: 0.1 s is 800 frames, so 13 blocks or 832 frames. In each, the
        // machine's clocks come first, then the plug-ins, and then the transport moves on, so all
        // plug-ins see the same position.
        for (const int64_t end = m_now + int64_t(seconds * rate); m_now < end; m_now += frames) {
            if (m_followsMIDI)
                runMachine();
            for (const auto& song : m_songs)
                process(*song->plugIn);
            for (const auto& looper : m_loopers) {
                if (!looper->isBypassed)
                    process(*looper->plugIn);
                // Blocks follow one another much faster than in real time, so the test has to wait
                // for what is read ahead.
                EXPECT_TRUE(eventually([&] { return looper->plugIn->isReadAhead(); }));
                // Here the test does the host's work. exchange() empties the list, so that a
                // request is served once.
                if (std::ranges::count(std::exchange(looper->requests, {}), HostRequest::TakeTempo) > 0)
                    configuration.setTempo(float(looper->tempoOfLoop()));
            }
            const auto click = transport().advance(frames, rate, int32_t(m_now));
            // After a jump or another tempo, the distance to the last click means nothing, so this
            // click is not judged and the count begins anew.
            const std::pair now(transport().songPosition(int32_t(m_now)).jumps, transport().tempo.load());
            if (std::exchange(m_jumpsAndTempo, now) != now)
                m_click = {};
            else if (click)
                hear(*click);
            while (const auto pulse = transport().takePulse())
                sendToInstruments(*pulse);
            const bool isPlaying = transport().isPlaying();
            const auto sounds = [](const auto& looper) { return looper->plugIn->playing().isSounding; };
            // Looks only at blocks where the clock starts or stops. A start clears the flag. A
            // stop sets it if no loop sounds; if one does, the flag stays as it was, so that
            // breachNow() can report a loop that has lost its clock.
            if (std::exchange(m_wasPlaying, isPlaying) != isPlaying && !m_followsMIDI)
                m_wasStopped = !isPlaying && (m_wasStopped || std::ranges::none_of(m_loopers, sounds));
            m_userPlays = m_userPlays && isPlaying;
            configuration.followOutsideTempo();
        }
    }
    void process(auto& plugIn) const
    {
        // The input is silence and is overwritten by the output, as only the timing matters here.
        std::array<float, frames> left {}, right {};
        float* pointers[] = {left.data(), right.data()};
        plugIn.Process({int32_t(m_now), frames, pointers, pointers});
    }
    // While nothing jumps, the clicks come at even times, and the loud one once in a bar.
    void hear(const pelion::Transport::Beat& beat)
    {
        const auto now = transport().songPosition(int32_t(m_now));
        const double seconds = double(m_now + beat.frame) / rate;
        // An empty m_click has 0 beats in a bar, which matches no meter, so the first click after
        // a reset is never judged.
        const bool goesOn = now.beatsPerBar == m_click.beatsPerBar && !m_followsMIDI;
        const bool isEven = std::abs(seconds - m_click.seconds - 1 / now.beatsPerSecond()) < 0.02;
        // The loud click has to follow the last beat of the bar, and nothing else: in a bar of 4,
        // number 4 needs a loud one next, and 1 to 3 do not allow it. A number of 0 passes, until
        // a loud click begins the count with 1.
        const bool isInBar = m_click.number == 0 || beat.isFirst == (m_click.number == now.beatsPerBar);
        m_hasStumbled |= goesOn && !(isEven && isInBar);
        const int next = goesOn && m_click.number > 0 ? m_click.number + 1 : 0;
        m_click = {now.beatsPerBar, beat.isFirst ? 1 : next, seconds};
    }
    // Start also begins anew what plays already.
    void sendToInstruments(const PnClockPulse& pulse)
    {
        const int status = pulse.status;
        m_clocksOfInstruments += m_instrumentsPlay && status == midi::Clock;
        if (status == midi::Clock)
            return;
        if (status == midi::Start)
            m_clocksOfInstruments = 0;
        else if (pulse.sixteenth != PnClockPulse::kNoJump)
            m_clocksOfInstruments = 6 * pulse.sixteenth;
        // Continue is wrong while the instruments play, and Stop while they do not. This needs the
        // state before the message, so it comes before the next line.
        m_isWronglyTold |= status != midi::Start && m_instrumentsPlay == (status == midi::Continue);
        m_instrumentsPlay = status != midi::Stop;
    }

    // ---- The laws

    std::string breachNow() const
    {
        const auto now = transport().songPosition(int32_t(m_now));
        const auto offBar = [&](double seconds, double tempo) {
            // The distance to the same place in any bar, in beats. At a tempo of 200, 2.4 s are 8
            // beats; at beat 12.02 of a bar of 4, the remainder of -4.02 is -0.02, so it is 0.02
            // off.
            return std::abs(std::remainder(seconds * tempo / 60 - now.beats, now.beatsPerBar));
        };
        // That nobody needs the clock can only be told after a long step and without another
        // machine. The songs and loops below add their needs.
        bool isNeeded = !m_isSettled || m_followsMIDI || m_userPlays || transport().isMetronomeOn();
        for (const auto& song : m_songs) {
            const auto state = song->plugIn->playing();
            isNeeded |= state.isOn;
            if (!state.isSounding || m_followsMIDI || !song->isInTime)
                continue;
            const bool isInTempo = std::abs(now.tempo - song->tempoOfFile) < 0.01;
            const bool isOffBar = !now.isPlaying || offBar(state.seconds, song->tempoOfFile) > 0.03;
            // A song that is not the latest is judged only if it is a loop that has had time to
            // come round, and the tempo is its own.
            const bool hasJoined = m_isSettled && isInTempo && song->isOn(Playback::Cycle);
            if (isOffBar && (song.get() == m_latestSong || hasJoined))
                return "a song is out of time";
            if (song.get() == m_latestSong && !isInTempo)
                return "the song does not keep its tempo";
        }
        for (const auto& looper : m_loopers) {
            // The length is in beats, and 0 without a loop. A bypassed looper counts as needing
            // the clock even when empty, as it gets no blocks.
            const double beats = double(looper->source()->length());
            isNeeded |= beats > 0 || looper->isBypassed;
            const bool isInTempo = std::abs(now.tempo / looper->tempoOfLoop() - 1) < 0.002;
            // Only loops of whole bars can be held against the song: 8 beats fit a meter of 4, but
            // not one of 3. Those taken as short last less than 7 s, so they reach their end
            // within the 8 s of a settled step.
            const bool hasBars = beats > 1 && std::abs(std::remainder(beats, now.beatsPerBar)) < 0.05;
            // Others come back to the song at their end only: long ones, and those that have bars of 3 and of 4 beats
            // when the meter changes.
            const bool isShort = beats < std::min(7 * now.beatsPerSecond(), 11.0);
            const auto state = looper->plugIn->playing();
            const bool isRepeated = state.isSounding && !looper->isBypassed && !looper->plugIn->isRecording();
            if (!m_isSettled || !isRepeated || !isInTempo || !hasBars || !isShort)
                continue;
            if (!now.isPlaying && !m_wasStopped && !m_followsMIDI)
                return "a recorded loop has lost the clock";
            // The plug-in's seconds count from the beginning of the loop, which may lie later in
            // the recording: 1 beat at a tempo of 200 adds 0.3 s.
            const double sinceBegin = looper->begin() * 60 / looper->tempoOfLoop();
            if (now.isPlaying && offBar(sinceBegin + state.seconds, looper->tempoOfLoop()) > 0.05)
                return "a recorded loop is out of time";
        }
        if (now.isPlaying && !isNeeded)
            return "nobody needs the clock";
        if (m_hasStumbled)
            return "the click stumbles";
        // The beats may be halves, but clocks count quarters: in 3/2, beat 1.5 is 3 quarters, or
        // clock 72. Only the place within a quarter is compared, to a tenth of it.
        const double quarters = now.beats * 4 / now.beatUnit;
        if (m_instrumentsPlay && std::abs(std::remainder(quarters - m_clocksOfInstruments / 24.0, 1)) > 0.1)
            return "outside instruments are off the beat";
        // During a count-in, or before beat 0, the instruments need not play yet.
        const bool hasBegun = !now.isCountIn && now.beats >= 0;
        if (m_isWronglyTold || (hasBegun && now.isPlaying != m_instrumentsPlay))
            return "outside instruments are wrongly started or stopped";
        if (std::abs(double(configuration.tempo()) - now.nextTempo) > 0.02)
            return "another tempo is shown";
        // Whole beats between the machine and the concert are let pass; only the place within a
        // beat and the tempo have to agree.
        const double offBeat = std::remainder(double(m_clocks) / 24 - now.beats, 1);
        const bool follows =
            now.followsOutside && std::abs(offBeat) < 0.1 && std::abs(now.tempo - m_tempoOfMachine) < 0.2;
        const bool isFollowed = m_isSettled && m_machineSends && m_isMachineKnown && !m_wasStopped;
        if (isFollowed && m_machinePlays && !follows)
            return "the concert does not follow the other machine";
        return "";
    }

    // When all has ended, the next song finds everything as in a new concert.
    std::string breachAtTheEnd()
    {
        // The machine falls silent and bypass is taken off, so that the loopers get blocks again
        // in which to obey Clear. A second later, nothing may keep the clock.
        m_machineSends = false;
        for (const auto& looper : m_loopers) {
            looper->isBypassed = false;
            looper->plugIn->SetControlValue(Loopback::Clear, 1);
        }
        stop();
        transport().setMetronomeOn(false);
        play(1);
        if (!transport().isAtRest())
            return "the clock does not end";
        engine->concertNode()->setFollowMIDITempo(false);
        for (const auto& [patch, tempo] : {std::pair(verse, ownTempo), {request, otherTempo}, {verse, ownTempo}}) {
            goTo(patch);
            play(0.1);
            if (transport().tempo != tempo)
                return "a patch does not have its tempo";
        }
        constexpr double tempoOfLoop = 190;
        m_loopers[0]->plugIn->SetControlValue(Loopback::CountIn, 0);
        m_loopers[0]->plugIn->SetControlValue(Loopback::Record, 1);
        // 8 beats at 190 are 2.526 s, which play() rounds up to 316 blocks, or 2.528 s. That is a
        // tempo of about 189.9, hence the tolerance of 1 below.
        play(8 * 60 / tempoOfLoop);
        m_loopers[0]->plugIn->SetControlValue(Loopback::Record, 0);
        play(0.1);
        // The loop's tempo takes the place of the 200 in verse and chorus, but the request keeps
        // its own.
        for (const auto& [patch, tempo] :
            {std::pair(verse, tempoOfLoop), {request, otherTempo}, {chorus, tempoOfLoop}}) {
            goTo(patch);
            play(0.1);
            if (std::abs(transport().tempo - tempo) > 1)
                return "the first loop of a song does not give its tempo";
        }
        m_loopers[0]->plugIn->SetControlValue(Loopback::Clear, 1);
        play(0.1);
        return transport().isPlaying() ? "the clock does not end with the loop" : "";
    }

    const bool m_followsMIDI;
    const std::array<std::shared_ptr<WsAbstractNode>, 4> m_patches {
        patch, addPatch("Chorus"), addPatch("Request"), addPatch("Without a tempo")};
    size_t m_patch = verse;
    // The order matters: act() picks long songs by 0 and 1, loops by 2 and 3, and the tempo by
    // even or odd. Song 0 lasts 20.7 s, longer than two settled steps. The players are held by
    // pointers, since their plug-ins are given their address.
    const std::array<std::unique_ptr<Song>, 4> m_songs {std::make_unique<Song>(transport(), ownTempo, 69, false),
        std::make_unique<Song>(transport(), otherTempo, 69, false),
        std::make_unique<Song>(transport(), ownTempo, 8, true),
        std::make_unique<Song>(transport(), otherTempo, 3, true)};
    const std::array<std::unique_ptr<Looper>, 2> m_loopers {
        std::make_unique<Looper>(transport()), std::make_unique<Looper>(transport())};
    int64_t m_now = 0;  // in frames
    const Song* m_latestSong = nullptr;
    bool m_isSettled = false;   // loops have had the time to come back to the song
    bool m_userPlays = false;   // by Play in the tool bar
    bool m_wasStopped = false;  // by Stop, or by the end of a song while no loop played
    bool m_wasPlaying = false;
    std::pair<uint32_t, double> m_jumpsAndTempo;
    struct {
        int beatsPerBar = 0;
        int number = 0;  // in its bar, from 1; 0 if that is unknown
        double seconds = 0;
    } m_click;
    bool m_hasStumbled = false;
    bool m_instrumentsPlay = false;
    int m_clocksOfInstruments = 0;
    bool m_isWronglyTold = false;

    const Performance m_performance {.clockPort = WsMIDIPortReference::all()};
    const WsMIDIPortReference m_portOfMachine {WsMIDIPortReference::Hardware, 1};
    ClockFollower m_follower;
    bool m_machineSends;
    bool m_machinePlays = false;
    bool m_isMachineKnown = false;  // it was started while its cable was in
    double m_tempoOfMachine = ownTempo;
    double m_nextClock = 0;  // in frames
    int m_clocks = 0;        // since its start
    // A second before the beginning, so that mayBeEcho() lets the first message pass at frame 0.
    int64_t m_lastMessage = -int64_t(rate);
};

}  // namespace

TEST(RandomTime, isOneForSongsAndLoops)
{
    // 60 rounds of 25 steps are usual. Even seeds follow another machine. A new Gig for each call
    // makes a round depend on nothing but its seed and steps, so it can be played again with
    // fewer.
    playRounds<Step>(60, 25, [](unsigned seed, const auto& steps) {
        const bool followsMIDI = seed % 2 == 0;
        Gig gig(followsMIDI);
        const auto breach = gig.breachBy(steps);
        return breach.empty() ? "" : breach + '\n' + gig.log.toStdString();
    });
}
