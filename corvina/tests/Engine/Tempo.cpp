/*
 * Checks where the tempo of a concert comes from and what may change it: taps, the chosen patch or
 * set, loops and songs that play, and MIDI clock from outside. The clock tests keep a simulated
 * time in microseconds and hand each message with its moment to a ClockFollower, which sets the
 * tempo and the playing state of the project's transport. A song or loop takes over the transport
 * with lead and gives it back with endLead; each is followed by an advance before its effect is
 * checked.
 */
#include "corvina/Source/Engine/Time/MIDIClock.h"

#include <array>
#include <deque>
#include <utility>

#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/jack/JackClient.h"

namespace {

struct Tempo : testing::Test, MappedConcert {
    PNDOCUMENT project() const { return document.pelionDocument(); }
    // Clocks at that tempo, each up to 1 ms late.
    int clock(int count, double tempo, WsMIDIPortReference port = drummer)
    {
        int changes = 0;
        for (int i = 0; i < count; ++i) {
            // A quarter has 24 clocks, so 120 BPM gives 60e6 / 120 / 24 = 20833 µs. The lateness
            // goes into the message and not into time, so it does not add up.
            time += 60e6 / tempo / 24;
            // The concert's own clock is noted at the punctual time, so the message looks like an
            // echo that returns within 1 ms.
            if (isSending)
                sent.clock = uint64_t(time);
            // The lateness runs 0, 919, 838, 757 and so on, the same in each run. A call with a
            // count of 1 has i = 0 and is punctual.
            changes += follower.follow(
                performance, project(), port, midi::Clock, momentAfter(uint64_t(i * 7919 % 1000)), sent);
        }
        return changes;
    }

    // Gives one moment in two readings: the first includes the time for which the sound was away,
    // the second leaves it out.
    ClockFollower::Moment momentAfter(uint64_t delay) const
    {
        return {uint64_t(time + lost) + delay, uint64_t(time) + delay};
    }

    static constexpr WsMIDIPortReference drummer {WsMIDIPortReference::Hardware, 1};
    static constexpr WsMIDIPortReference stranger {WsMIDIPortReference::Hardware, 2};
    Performance performance {.clockPort = WsMIDIPortReference::all()};
    ClockFollower follower;
    double time = 1e6;
    double lost = 0;  // while no sound was played
    bool isSending = false;
    SentClock sent;
};

}  // namespace

TEST(TapTempo, isTheMeanOfTheLastFourIntervals)
{
    TapTempo taps;
    // A tempo of 0 stands for a tap that gives none. 10.51 comes too soon after 10.5 and is
    // dropped, since 11 still gives 120. At 12.5 the last four intervals are 0.5, 0.5, 0.5 and 1,
    // with a mean of 0.625 s and so 96 BPM. The gap of 2.5 s before 16 begins a new series.
    const std::pair<double, double> cases[] = {
        {10, 0}, {10.5, 120}, {10.51, 0}, {11, 120}, {11.5, 120}, {12.5, 96}, {13.5, 80}, {16, 0}, {16.25, 240}};
    for (const auto& [seconds, tempo] : cases)
        EXPECT_NEAR(taps.tap(uint64_t(seconds * 1e6)).value_or(0), tempo, 1e-3) << seconds;
}

TEST_F(Tempo, aPatchBringsItsOwnUnlessTheConcertFollowsMIDI)
{
    const auto waltz = addPatch("Waltz");
    const auto twin = waltz->engineNode();
    twin->setHasTempo(true);
    twin->setTempo(84);
    twin->setHasTimeSignature(true);
    // The second number is an exponent of two: {6, 3} is 6/8, hence the denominator of 8 below.
    twin->setTimeSignature({6, 3});
    const auto concert = engine->concertNode();
    concert->setTempo(110);
    const auto songTempoAt = [&](const auto& node) {
        changeTo(node);
        PnApplicationIdle(project());
        return PnSong_GetTempo(project());
    };
    EXPECT_EQ(songTempoAt(waltz), 84);
    EXPECT_EQ(PnSong_GetMeter(project()).denominator, 8);
    EXPECT_EQ(songTempoAt(patch), 110);

    // While the concert follows MIDI, the patch's 84 is passed over. Switching that off brings 84
    // back with a rebuild alone, without another change of patch.
    concert->setFollowMIDITempo(true);
    EXPECT_EQ(songTempoAt(waltz), 110);
    concert->setFollowMIDITempo(false);
    rebuild();
    EXPECT_EQ(WsMIDIGetTempo(project()), 840000);

    for (const WsTimeSignature bad : {WsTimeSignature {0, 2}, {4, 40}, {4, -1}, {4, 7}}) {
        twin->setTimeSignature(bad);
        rebuild();
        EXPECT_EQ(configuration.timeSignature(), WsTimeSignature({6, 3}));
    }
    // NAN needs a case of its own: each ordered comparison with it is false, so a check for too
    // small or too great lets it through.
    for (const float bad : {0.0F, NAN, 991.0F})
        configuration.setTempo(bad);
    EXPECT_EQ(configuration.tempo(), 84);
}

TEST_F(Tempo, aPatchThatIsPlayedTakesThatOfTheSetItIsMovedInto)
{
    const auto added = make<WsSet>(&document);
    document.concert()->addSet(added);
    const auto set = std::dynamic_pointer_cast<WsFolderEngine>(added->engineNode());
    set->setHasTempo(true);
    set->setTempo(84);
    rebuild();
    EXPECT_EQ(configuration.tempo(), 120);
    const auto moveIntoSet = [&, twin = patch->engineNode()] {
        twin->parent()->removeChildren({twin});
        set->insertChildrenAtIndex({twin}, 0);
        rebuild();
    };
    moveIntoSet();
    EXPECT_EQ(configuration.tempo(), 84);
    // A tempo set while playing outranks the set's 84 as long as the patch still belongs to the
    // same set, so taking it out and putting it back must not reset it.
    configuration.setTempo(99);
    moveIntoSet();
    EXPECT_EQ(configuration.tempo(), 99) << "it has stayed in its set";
}

TEST_F(Tempo, thatTheFirstLoopHasGivenStaysInTheNextPatchOfTheSong)
{
    const auto chorus = addPatch("Chorus");
    const auto request = addPatch("Request"), bridge = addPatch("Bridge of the request");
    // Two pairs with equal tempos stand for two songs. Within a pair the tempo of the first loop
    // is kept; in the other pair the patch's own applies.
    for (const auto& [node, tempo] :
        {std::pair(patch, 100), std::pair(chorus, 100), std::pair(request, 84), std::pair(bridge, 84)}) {
        node->engineNode()->setHasTempo(true);
        node->engineNode()->setTempo(float(tempo));
    }
    auto& transport = project()->transport;
    const auto tempoAt = [&](const auto& node) {
        changeTo(node);
        return transport.tempo.load();
    };
    EXPECT_EQ(tempoAt(patch), 100);
    transport.startWithLoop(0, 97.5);
    EXPECT_EQ(tempoAt(chorus), 97.5);
    EXPECT_EQ(configuration.tempo(), 97.5F);
    (void)tempoAt(document.concert());
    EXPECT_EQ(tempoAt(patch), 97.5) << "the concert was only looked at";
    EXPECT_EQ(tempoAt(request), 84);
    EXPECT_EQ(tempoAt(bridge), 84) << "the loops are those of the song before";
    EXPECT_EQ(tempoAt(patch), 97.5) << "the other song was chosen by mistake";
    EXPECT_EQ(tempoAt(chorus), 97.5);
    transport.changeLoop(KxDSPSongClock::Loop::Sounding, KxDSPSongClock::Loop::Gone);
    EXPECT_EQ(tempoAt(request), 84) << "the loops are cleared";
}

TEST_F(Tempo, thatIsTypedForAnotherPatchWaitsForTheEndOfTheSong)
{
    auto& transport = project()->transport;
    const auto type = [&](const auto& node, float tempo) {
        node->engineNode()->setHasTempo(true);
        node->engineNode()->setTempo(tempo);
        rebuild();
        return transport.tempo.load();
    };
    EXPECT_EQ(type(patch, 100), 100);
    const int song = 0;
    // The address of song serves as the leader's identity, so endLead has to get the same one.
    transport.lead(&song, 0, 0);
    transport.advance(128, 48000);
    EXPECT_EQ(type(patch, 101), 101) << "its own patch corrects it";
    const auto request = addPatch("Request");
    changeTo(request);
    EXPECT_EQ(type(request, 90), 101);
    EXPECT_EQ(type(request, 80), 101);
    changeTo(patch);
    EXPECT_EQ(type(patch, 102), 102);
    changeTo(request);
    transport.endLead(&song, {});
    transport.advance(128, 48000);
    // Of the two tempos typed for the request the last one comes into force, and the 102 of the
    // other patch does not outlast the song.
    EXPECT_EQ(transport.tempo, 80);
}

TEST_F(Tempo, ofAPatchComesBackWithItsSong)
{
    patch->engineNode()->setHasTempo(true);
    patch->engineNode()->setTempo(128);
    rebuild();
    configuration.setTempo(79);
    project()->transport.returnToTempoOfPatch();
    configuration.followOutsideTempo();
    EXPECT_EQ(configuration.tempo(), 128);
    EXPECT_EQ(engine->concertNode()->ownTempo(), 79) << "the tap was the concert's";

    changeTo(addPatch("Without one"));
    configuration.setTempo(90);
    // This patch has no tempo of its own to return to, so 90 stays.
    project()->transport.returnToTempoOfPatch();
    EXPECT_EQ(PnTransportGetTempo(project()), 90);
}

TEST_F(Tempo, tapsSetThatOfTheConcert)
{
    float announced = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::tempoNotification, engine, [&](const auto& change) { announced = change.value; });
    for (uint64_t tap = 0; tap < 4; ++tap) {
        WsMIDITapTempo(project(), 1'000'000 + tap * 400'000);
        configuration.tempoChanged();
    }
    EXPECT_EQ(announced, 150);
    changeTo(addPatch("Next"));
    EXPECT_EQ(configuration.tempo(), 150);

    auto& transport = project()->transport;
    const int song = 0;
    transport.lead(&song, 0, 0);
    transport.advance(128, 48000);
    // Taps 0.6 s apart ask for 100 BPM, which is kept until the song has ended. The pause of
    // several seconds before the first tap keeps the earlier series out of the mean.
    for (uint64_t tap = 0; tap < 4; ++tap)
        WsMIDITapTempo(project(), 9'000'000 + tap * 600'000);
    EXPECT_EQ(transport.tempo, 150) << "a song keeps its own";
    transport.endLead(&song, {});
    transport.advance(128, 48000);
    EXPECT_EQ(transport.tempo, 100);

    // In 7/8 a tap is an eighth: 200000 µs make 300 eighths a minute, and so 150 quarters.
    PnSong_SetMeter(project(), {7, 8});
    for (uint64_t tap = 0; tap < 4; ++tap)
        WsMIDITapTempo(project(), 15'000'000 + tap * 200'000);
    EXPECT_EQ(transport.tempo, 150) << "each tap is an eighth, as the clicks are";
}

TEST_F(Tempo, followsASteadyClockAndNothingElse)
{
    const auto tempo = [&] { return PnTransportGetTempo(project()); };
    // At 97.3 BPM the clocks are 25694 µs apart, so a lateness of up to 1 ms shifts single
    // intervals by about 4 %. The follower has to smooth this out and report one change in 2400
    // clocks.
    EXPECT_EQ(clock(2400, 97.3), 1) << "wavering is no change";
    EXPECT_NEAR(tempo(), 97.3, 0.1);
    for (int i = 0; i < 100; ++i) {
        clock(1, 97.3);
        follower.follow(performance, project(), stranger, midi::Clock, momentAfter(5000));
    }
    for (int times = 0; times < 24; ++times) {
        clock(24, 97.3);
        // time goes on by one whole interval although the message is 9 ms late, so a long interval
        // is followed by a short one.
        time += 60e6 / 97.3 / 24;
        follower.follow(performance, project(), drummer, midi::Clock, momentAfter(9000));
        EXPECT_NEAR(tempo(), 97.3, 0.1) << "a clock is late";
    }
    // At 1e6 BPM the clocks are 2.5 µs apart, less than their lateness, so some get a moment
    // earlier than the one before. The follower has to bear time that runs backwards.
    clock(30, 1e6);
    time += 400'000;
    clock(30, 97.3);
    time += 10e6;
    clock(30, 97.3);
    EXPECT_NEAR(tempo(), 97.3, 0.1) << "another port, a burst and pauses";
    time += 1e6;
    clock(50, 140, stranger);
    EXPECT_NEAR(tempo(), 140, 0.1) << "it takes over from the one that has stopped";
    for (int i = 0; i < 100; ++i) {
        // Messages 10 ms apart would be 250 BPM if an undefined status were taken for a clock.
        constexpr uint8_t undefined = 0xF9;
        time += 10'000;
        follower.follow(performance, project(), stranger, undefined, momentAfter(0));
    }
    EXPECT_NEAR(tempo(), 140, 0.1);
    performance.clockPort = WsMIDIPortReference::none();
    EXPECT_EQ(clock(100, 60, stranger), 0);
}

TEST_F(Tempo, isThatOfTheMachineThatStartsASong)
{
    // The drummer sends one clock for two of the stranger's, so it stays at 50 BPM. Start decides
    // between them: the stranger's takes the lead from the drummer, and the drummer's own comes
    // too late, as the stranger is playing by then.
    const auto start = [&](WsMIDIPortReference port) {
        follower.follow(performance, project(), port, midi::Start, momentAfter(0));
        for (int i = 0; i < 100; ++i) {
            clock(1, 100, stranger);
            if (i % 2 == 0)
                follower.follow(performance, project(), drummer, midi::Clock, momentAfter(3000));
        }
        return PnTransportGetTempo(project());
    };
    clock(48, 50);
    EXPECT_NEAR(start(stranger), 100, 0.1) << "a keyboard always sends clock";
    EXPECT_NEAR(start(drummer), 100, 0.1) << "it plays already";
}

// Instruments outside may pass on the clock that they get.
TEST_F(Tempo, isNeverThatOfItsOwnEcho)
{
    clock(48, 120);
    isSending = true;
    time += 1e6;  // a loose cable
    // The drummer pauses while the concert's own clock comes back from the stranger. If the
    // stranger were followed now, the drummer's 130 would not get through afterwards.
    clock(200, 120, stranger);
    clock(48, 130);
    EXPECT_NEAR(PnTransportGetTempo(project()), 130, 0.1);

    time += 1e6;
    sent.start = uint64_t(time);
    follower.follow(performance, project(), stranger, midi::Start, momentAfter(20'000), sent);
    EXPECT_FALSE(PnTransportIsPlaying(project()));
    // sent.clock is noted here as well, so nearness to a sent clock does not make an echo by
    // itself: 97 is not the tempo of 130 at which the concert plays.
    clock(72, 97, stranger);
    EXPECT_NEAR(PnTransportGetTempo(project()), 97, 0.1) << "another machine";
    time += 1e6;
    clock(200, 97.8);
    EXPECT_NEAR(PnTransportGetTempo(project()), 97.8, 0.1) << "nearly in the same tempo";

    time += 1e6;
    PnTransportSetTempo(project(), 120);
    for (int start = 0; start < 8; ++start) {
        // From the second round on, the next clock comes 20833 - 7000 = 13833 µs after the last.
        // This short interval must not look like a new tempo.
        time -= 7000;  // between two clocks
        sent.start = uint64_t(time);
        EXPECT_EQ(clock(40, 120, stranger), 0) << "its own clock begins anew";
    }
    // A busy machine passes them on once in each period.
    for (double tempo = 150; tempo < 230; tempo += 3.1) {
        PnTransportSetTempo(project(), tempo);
        for (int i = 0; i < 600; ++i) {
            constexpr uint64_t period = 8000;
            time += 60e6 / tempo / 24;
            sent.clock = uint64_t(time);
            // Rounds up to the next period: a clock sent at 16667 µs arrives at 24000. At 150 BPM
            // the intervals become 16000 or 24000 µs instead of 16667, and still none may count as
            // a change.
            const auto next = (sent.clock / period + 1) * period;
            EXPECT_FALSE(follower.follow(performance, project(), stranger, midi::Clock, {next, next}, sent)) << tempo;
        }
    }
}

TEST_F(Tempo, changesWithoutTheEchoOfTheFormerOne)
{
    isSending = true;
    PnTransportSetTempo(project(), 60);
    clock(60, 60, stranger);
    PnTransportSetTempo(project(), 120);
    clock(2, 60, stranger);  // they were on their way
    clock(100, 120, stranger);

    auto& transport = project()->transport;
    const int song = 0;
    transport.lead(&song, 0, 0);
    transport.advance(128, 48000);
    // While the song leads there are two tempos: the 90 that is asked for, which
    // PnTransportGetTempo gives, and the 120 that sounds. The echo at 120 must not replace the 90
    // that waits.
    PnTransportSetTempo(project(), 90);
    clock(100, 120, stranger);
    EXPECT_EQ(PnTransportGetTempo(project()), 90);
    EXPECT_EQ(transport.tempo, 120);
    transport.endLead(&song, {});
    transport.advance(128, 48000);

    follower.follow(performance, project(), drummer, midi::Start, momentAfter(0), sent);
    EXPECT_TRUE(PnTransportIsPlaying(project())) << "the echo does not lead";
}

// Two computers play the same concert, and a MIDI cable leads from each to the other.
TEST(TempoOfTwoConcerts, isThatOfTheOneWhereTheUserPressesPlay)
{
    // The cable delays by 700 frames, about 14.6 ms, so a message is longer on its way than a
    // period lasts.
    constexpr int64_t frames = 512;
    constexpr int64_t cable = 700;
    constexpr double rate = 48000;
    constexpr WsMIDIPortReference port {WsMIDIPortReference::Hardware, 1};
    Performance performance;
    const auto timeOf = [](int64_t frame) { return uint64_t(1e6 + double(frame) * 1e6 / rate); };
    struct Player : MappedConcert {
        PNDOCUMENT project = document.pelionDocument();
        ClockFollower follower;
        SentClock sent;
        std::deque<std::pair<int64_t, PnClockPulse>> received;
    };
    std::array<Player, 2> players;
    Player* leader = &players[0];
    Player* other = &players[1];
    int64_t now = 0;
    const auto playPeriod = [&](Player& player, Player& receiver) {
        // The queue is in order of sending and the delay is the same for all, so the loop can stop
        // at the first pulse that is still on its way.
        for (; !player.received.empty() && player.received.front().first < now; player.received.pop_front()) {
            const auto [frame, pulse] = player.received.front();
            // A pulse may carry a new song position in sixteenths. locate comes before follow, so
            // that the status that goes with it plays from there.
            if (pulse.sixteenth != PnClockPulse::kNoJump)
                player.follower.locate(performance, port, pulse.sixteenth, timeOf(frame));
            player.follower.follow(
                performance, player.project, port, pulse.status, {timeOf(frame), timeOf(frame)}, player.sent);
        }
        player.project->transport.advance(frames, rate, int32_t(now));
        while (const auto pulse = PnTransportTakePulse(player.project)) {
            // framesAgo counts back from the end of the period just played. A status other than a
            // clock, Stop included, is noted as sent.start.
            const int64_t frame = now + frames - pulse->framesAgo;
            (pulse->status == midi::Clock ? player.sent.clock : player.sent.start) = timeOf(frame);
            receiver.received.emplace_back(frame + cable, *pulse);
        }
    };
    const auto play = [&](double seconds, bool isInterrupted = false) {
        // For 14 periods, about 149 ms, the other computer does nothing. The pulses pile up and
        // are then handled in one period, yet with the times at which they came.
        constexpr int64_t interruption = 14 * frames;
        for (const int64_t begin = now; now < begin + int64_t(seconds * rate); now += frames) {
            playPeriod(*leader, *other);
            if (!isInterrupted || now >= begin + interruption)
                playPeriod(*other, *leader);
        }
    };
    for (int turn = 0; turn < 6; ++turn) {
        // The leader changes after each turn, so both computers lead under both settings of the
        // port.
        performance.clockPort = turn < 3 ? WsMIDIPortReference::all() : port;
        const auto project = leader->project;
        PnTransportStart(project, false);
        for (const double tempo : {100, 140}) {
            PnTransportSetTempo(project, tempo);
            play(2);
            PnTransportStop(other->project);
            play(1);
            EXPECT_FALSE(PnTransportIsPlaying(other->project));
            PnTransportStart(other->project, tempo == 140);
            play(1);
            const auto before = PnSong_SPL(project);
            play(6, true);
            // Six seconds at 100 BPM are 10 beats and at 140 they are 14, so tempo / 10. The
            // leader must keep its pace although the other falls behind and sends its clock back.
            const double beats = double(PnSong_SPL(project) - before) / kPnTicksPerQuarter;
            EXPECT_NEAR(beats, tempo / 10, 0.1) << "turn " << turn;
            EXPECT_NEAR(PnTransportGetTempo(other->project), tempo, 0.1) << "turn " << turn;
        }
        // In odd turns the other still plays here, so it has to be halted by the leader's Stop.
        // The 0.2 s after that are 9600 frames, enough for the cable.
        if (turn % 2 == 0) {
            PnTransportStop(other->project);
            play(1);
        }
        PnTransportStop(project);
        play(0.2);
        EXPECT_FALSE(PnTransportIsPlaying(other->project));
        std::swap(leader, other);
    }
}

// Many machines send their clock also while they stand still.
TEST_F(Tempo, ofAMachineThatStandsIsNotForSongsAndLoopsThatPlay)
{
    auto& transport = project()->transport;
    const int song = 0;
    // The second round has no song as leader, just the sounding loop. setTempo undoes the 97 with
    // which the first round ends.
    for (const void* leader : {static_cast<const void*>(&song), static_cast<const void*>(nullptr)}) {
        transport.setTempo(120);
        transport.changeLoop(KxDSPSongClock::Loop::Gone, KxDSPSongClock::Loop::Sounding);
        transport.lead(leader, 0, 0);
        transport.advance(128, 48000);
        clock(100, 97);
        EXPECT_EQ(transport.tempo, 120);
        transport.changeLoop(KxDSPSongClock::Loop::Sounding, KxDSPSongClock::Loop::Gone);
        transport.endLead(leader, {});
        transport.advance(128, 48000);
        clock(100, 97);
        EXPECT_NEAR(transport.tempo, 97, 0.1);
    }
}

// On a busy machine the sound is interrupted again and again, and the transport with it.
TEST_F(Tempo, staysWithAClockWhileTheSoundIsInterrupted)
{
    // By the first reading the interval grows to 26294 µs, or 95.1 BPM; by the second it stays at
    // 25694 µs. The tempo has to come from the second.
    for (int i = 0; i < 240; ++i) {
        clock(1, 97.3);
        lost += 600;
    }
    EXPECT_NEAR(PnTransportGetTempo(project()), 97.3, 0.1);
}

// Loops stay on its beat only if the transport knows it, whatever happens to the clock meanwhile.
TEST_F(Tempo, theTransportStandsAtTheBeatOfTheClockThatItFollows)
{
    constexpr double rate = 48000;
    constexpr int framesPerClock = 1000;  // at 120 BPM
    auto& transport = project()->transport;
    const auto send = [&](uint8_t status) { follower.follow(performance, project(), drummer, status, momentAfter(0)); };
    // Sends clocks in step with the transport, 1000 frames or 20833 µs each, and gives back the
    // song position in clocks, 24 to the beat.
    const auto play = [&](int clocks) {
        for (int i = 0; i < clocks; ++i) {
            clock(1, 120);
            transport.advance(framesPerClock, rate);
        }
        return transport.songPosition(framesPerClock).beats * 24;
    };
    play(30);
    send(midi::Start);
    EXPECT_NEAR(play(60), 60, 0.3);
    send(midi::Stop);
    play(41);
    send(midi::Continue);
    // 60 clocks before the stop and 13 after it make 73; the 41 in between do not count.
    EXPECT_NEAR(play(13), 73, 0.3) << "the clock has stood still";

    send(midi::Stop);
    play(7);
    const int loop = 0;
    transport.lead(&loop, 0, 0);
    EXPECT_NEAR(play(100), 100, 0.3) << "a loop that plays while the drum machine stands has its own beat";
    EXPECT_FALSE(transport.songPosition(0).followsOutside);
    send(midi::Start);
    EXPECT_NEAR(play(35), 35, 0.3);

    // Time and transport go on while 101 clocks are missing: 35 + 101 + 9 = 145.
    time += 101 * 60e6 / 120 / 24;
    transport.advance(101 * framesPerClock, rate);
    EXPECT_NEAR(play(9), 145, 0.3) << "its cable was loose";

    // Here lost is a number of clocks and hides the fixture's field of that name. The position
    // goes from 145 to 162 and then to 198.
    for (const int lost : {7, 26}) {
        const double before = play(1);
        time += lost * 60e6 / 120 / 24;
        transport.advance(lost * framesPerClock, rate);
        EXPECT_NEAR(play(9), before + lost + 9, 0.3) << "it was loose for a moment";
    }

    send(midi::Stop);
    time += 10e6;
    send(midi::Continue);
    EXPECT_NEAR(play(9), 207, 0.3) << "it sends no clock while it stands";

    for (const int pause : {5, 50}) {
        send(midi::Stop);
        play(pause);
        // A sixteenth is six clocks, so place 34 is clock 204, and nine clocks later it is 213.
        // The stranger's message comes 1 ms after the concert's own start; if it were followed,
        // the result would be 50 * 6 + 9 = 309.
        follower.locate(performance, drummer, 34, uint64_t(time));
        follower.locate(performance, stranger, 50, uint64_t(time) + 1000, {.start = uint64_t(time)});  // an echo
        send(midi::Continue);
        EXPECT_NEAR(play(9), 34 * 6 + 9, 0.3) << "it was set to another place";
    }
    send(midi::Stop);
    time += 1e6;
    clock(48, 100, stranger);
    follower.locate(performance, drummer, 70, uint64_t(time));
    send(midi::Continue);
    EXPECT_NEAR(play(9), 70 * 6 + 9, 0.3) << "a keyboard always sends clock";
}

// A drum machine plays on from where it has got its last clock.
TEST_F(Tempo, isFoundAgainByADrumMachineThatHasMissedClocks)
{
    constexpr uint32_t framesPerClock = 1000;  // at 120 BPM
    constexpr int clocksPerBar = 96;
    piano->channelEngine()->MIDIOutputPort = drummer;
    Performance connected;
    connected.clockedChannels.push_back(piano->channelEngine());
    connected.outsidePorts.push_back({drummer});
    // The three performances differ in what is connected: a channel that is clocked on the
    // drummer's port, that port without such a channel, and neither.
    const Performance other {.outsidePorts = connected.outsidePorts};
    const Performance unplugged;
    ClockSender sender;
    JackCycle cycle {.frames = framesPerClock, .rate = 48000};
    const auto play = [&] { project()->transport.advance(framesPerClock, cycle.rate); };
    const auto isSent = [&](const Performance& patch) {
        play();
        cycle.time += 1'000'000 * framesPerClock / cycle.rate;
        const auto before = sender.sent().clock;
        sender.send(&patch, project(), cycle);
        return sender.sent().clock != before;
    };
    const auto expectInTime = [&](int missed, const char* why) {
        // Counts on until a clock is sent again. After 7 missed clocks 89 more have to pass, as 96
        // fill a bar and the machine, which stood still, is then at the right place in it. If
        // nothing is sent, the count ends at 1000, which is no multiple of 96, and the check
        // fails.
        while (!isSent(connected) && missed < 1000)
            ++missed;
        EXPECT_EQ(missed % clocksPerBar, 0) << why;
    };
    project()->transport.start(true);
    for (int clock = 0; clock < 7; ++clock)
        EXPECT_FALSE(isSent(other));
    expectInTime(7, "its patch comes just after the start");
    for (int clock = 0; clock < 41; ++clock)
        EXPECT_FALSE(isSent(other));
    expectInTime(41, "its cable was loose");
    // The transport runs without the sender being called, so the sender cannot count these clocks
    // itself. The next full bar is at 480.
    for (int clock = 0; clock < 400; ++clock)
        play();
    expectInTime(400, "the sound server was away");
    for (const int missed : {0, 57}) {
        project()->transport.stop();
        // Lets the sender see the stop. The transport stands in this cycle, so it is not counted
        // as missed, and start(false) plays on from the same place.
        isSent(connected);
        project()->transport.start(false);
        for (int clock = 0; clock < missed; ++clock)
            isSent(other);
        project()->transport.stop();
        isSent(other);
        project()->transport.start(false);
        expectInTime(missed, "the clock was started in another patch meanwhile");
    }
    isSent(unplugged);
    project()->transport.stop();
    isSent(unplugged);
    project()->transport.start(false);
    // One clock before the stop and these 57 make the 58 below.
    for (int clock = 0; clock < 57; ++clock)
        isSent(unplugged);
    expectInTime(58, "the clock was stopped and started while its cable was loose");
}

TEST_F(Tempo, theTransportFollowsMIDIAndRestsWhileTheLayoutIsEdited)
{
    for (const auto& [status, plays] : {std::pair {midi::Start, true}, {midi::Stop, false}, {midi::Continue, true}}) {
        follower.follow(performance, project(), drummer, status, {1'000'000, 1'000'000});
        PnApplicationIdle(project());
        EXPECT_EQ(configuration.isPlaying(), plays);
    }
    // Editing the layout halts the transport, and leaving it restores the state from before, here
    // playing.
    document.switchToLayoutProxyNode();
    EXPECT_FALSE(document.sequencerIsPlaying());
    document.restoreNode();
    EXPECT_TRUE(document.sequencerIsPlaying());
    document.sequencerToggleStartStop();
    EXPECT_FALSE(configuration.isPlaying());
}
