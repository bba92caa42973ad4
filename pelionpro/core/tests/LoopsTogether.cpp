// Several recorded loops with Sync stay together as they were played. The plug-ins run as in the engine, but without its
// threads.
#include <deque>

#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "pelionpro/core/Time/Transport.h"

namespace {

constexpr int32_t kFrames = 128;
constexpr double kBar = 2;  // in seconds

// Holds a plug-in and is its host. The players hand out one shared transport as the song clock,
// through which the loops can keep a common time.
template <typename PlugIn>
struct Player : LoopHost {
    explicit Player(pelion::Transport& ownTransport) : transport(ownTransport) { load(); }
    void load()
    {
        // On a later call this destroys the old plug-in, so whatever is still needed of it, such
        // as its settings, must be read before.
        plugIn.emplace();
        plugIn->SetHost(this);
        plugIn->SelectConfiguration(plugIn->GetNumConfigurations() - 1);
        plugIn->SetSampleRate(float(kRate));
        EXPECT_EQ(plugIn->Start(), 0);
        set(LoopPlugIn::Sync);
    }
    void set(int32_t control, int32_t value = 1) { plugIn->SetControlValue(control, value); }
    KxDSPSongClock* GetSongClock() override { return &transport; }

    pelion::Transport& transport;
    std::optional<PlugIn> plugIn;
    std::vector<double> ticks;  // in bars since the test began
};

struct LoopsTogether : testing::Test {
    LoopsTogether()
    {
        // 240 / 2 gives a tempo of 120, at which a bar of four quarters lasts the 2 seconds of
        // `kBar`.
        transport.setTempo(240 / kBar);
        song.files["song"] = {Samples(size_t(60 * kRate))};
        EXPECT_EQ(song.plugIn->SetUsedFiles({"song"}), 0);
    }

    static double barsAt(int64_t frame) { return double(frame) / kRate / kBar; }
    void playUntil(double bar)
    {
        // Goes in whole blocks, so it may pass `bar` by less than one block. The transport
        // advances after the plug-ins have had the block, so that they are given the same song
        // position for it.
        for (; barsAt(now) < bar; now += kFrames) {
            process(song);
            for (const size_t number : order)
                process(loopers[number]);
            if (!transport.isAtRest())
                transport.advance(kFrames, kRate, int32_t(now));
            while (transport.takePulse()) {}
            framesOfCountIn += transport.songPosition(int32_t(now)).isCountIn ? kFrames : 0;
        }
    }
    // While a loop records, there is a tick at `tick`.
    void process(auto& player)
    {
        std::array<float, kFrames> left {};
        // The place of the tick within this block. It is negative once the tick is past, and also
        // for the initial -1, which means no tick.
        const int64_t frame = std::llround(tick * kBar * kRate) - now;
        if (frame >= 0 && frame < kFrames && player.plugIn->isRecording())
            left[size_t(frame)] = 1;
        auto right = left;
        float* pointers[] = {left.data(), right.data()};
        player.plugIn->Process({int32_t(now), kFrames, pointers, pointers});
        for (int32_t i = 0; i < kFrames; ++i)
            if (left[size_t(i)] > 0.5F)
                player.ticks.push_back(barsAt(now + i));
        // Blocks are not paced by real time here, so it waits until the plug-in has read ahead;
        // otherwise the next block might lack samples.
        EXPECT_TRUE(eventually([&] { return player.plugIn->isReadAhead(); }));
    }
    void record(int number, double begin, double tickAt, double end)
    {
        playUntil(begin);
        loopers[size_t(number)].set(Loopback::Record);
        tick = tickAt;
        playUntil(end);
        loopers[size_t(number)].set(Loopback::Record, 0);
    }
    // Both have four bars. The second one begins a bar later, with its tick two bars after that of the first one.
    void recordBoth()
    {
        record(0, 0, 0.3, 4);
        // The button is pressed 0.05 bars early at both ends, and Sync makes this bars 5 to 9. The
        // first loop's tick comes again at 4.3 and this one is at 6.3, hence the lag of 2 in the
        // tests.
        record(1, 4.95, 6.3, 8.95);
        playUntil(9.05);
    }
    void set(int32_t control, int32_t value)
    {
        for (auto& looper : loopers)
            looper.set(control, value);
    }
    // By how many bars the second loop is behind the first one, from 0 to 4.
    double lag(double until)
    {
        for (auto& looper : loopers)
            looper.ticks.clear();
        playUntil(until);
        // NAN fails EXPECT_NEAR, so a loop that has fallen silent is not taken for one that is in
        // time.
        if (loopers[0].ticks.empty() || loopers[1].ticks.empty())
            return NAN;
        // Adding 4 keeps the difference from being negative: last ticks at 16.3 and 14.3 give -2 +
        // 4 = 2, while 16.3 and 18.3 give 6, which fmod turns into 2 as well.
        return std::fmod(loopers[1].ticks.back() - loopers[0].ticks.back() + 4, 4);
    }
    void openAgain()
    {
        for (auto& looper : loopers) {
            const auto settings = looper.plugIn->GetSettings();
            transport.changeLoop(looper.plugIn->playing().loop, KxDSPSongClock::Loop::Gone);
            looper.load();
            EXPECT_TRUE(looper.plugIn->SetSettings(settings, 0));
        }
    }

    // The players keep references to it, so it must be declared before them and is destroyed after
    // them.
    pelion::Transport transport;
    Player<Playback> song {transport};
    // Each plug-in was given its player's address as host. A deque leaves its elements in place
    // when it grows at the end or is moved, so these pointers stay valid.
    std::deque<Player<Loopback>> loopers = [this] {
        std::deque<Player<Loopback>> both;
        for (int i = 0; i < 2; ++i)
            both.emplace_back(transport);
        return both;
    }();
    std::array<size_t, 2> order {0, 1};  // in the engine
    int64_t now = 0;
    double tick = -1;
    int32_t framesOfCountIn = 0;
};

// At 2 seconds a bar this is 4 ms.
constexpr double kInaudible = 0.002;  // in bars

}  // namespace

TEST_F(LoopsTogether, alsoInTheConcertThatIsOpenedAgain)
{
    recordBoth();
    EXPECT_NEAR(lag(18), 2, kInaudible);
    transport.stop();
    playUntil(18.3);
    const auto start = [&](const std::vector<size_t>& numbers, double bar) {
        openAgain();
        playUntil(bar);
        for (const size_t number : numbers) {
            loopers[number].ticks.clear();
            loopers[number].set(Loopback::Play);
        }
        playUntil(bar + 3.9);
    };
    start({0, 1}, 19);  // with one button
    EXPECT_NEAR(loopers[0].ticks.at(0), 19.3, kInaudible) << "the first one begins at its start";
    EXPECT_NEAR(lag(30), 2, kInaudible);
    // The second loop began at bar 5 with its tick at 6.3, so from its own start the tick comes
    // after 1.3 bars.
    start({1}, 31);
    EXPECT_NEAR(loopers[1].ticks.at(0), 31 + 1.3, kInaudible) << "and so does the second one if it is alone";
    loopers[0].set(Loopback::Play);
    EXPECT_NEAR(lag(44), 2, kInaudible);

    order = {1, 0};
    start({0, 1}, 45);
    EXPECT_NEAR(loopers[0].ticks.at(0), 45.3, kInaudible) << "also if it comes last in its channel strip";
    EXPECT_NEAR(lag(56), 2, kInaudible);
}

// Without the song, a loop goes on where it was stopped. That must not take it off the beat of the others.
TEST_F(LoopsTogether, alsoAfterEachWasHeardByItself)
{
    recordBoth();
    transport.stop();
    openAgain();
    // Each loop plays 5.3 bars and so stops 1.3 bars into its second round, and the two do so at
    // different times.
    for (const size_t number : {1, 0}) {
        loopers[number].set(Loopback::Play);
        playUntil(barsAt(now) + 5.3);
        loopers[number].set(Loopback::Play, 0);
        playUntil(barsAt(now) + 0.7);
    }
    for (auto& looper : loopers) {
        looper.set(Loopback::Play);
        playUntil(barsAt(now) + 1.2);
    }
    EXPECT_NEAR(lag(barsAt(now) + 9), 2, kInaudible);
}

TEST_F(LoopsTogether, keepTheirTimeIfOneReturnsToItsStart)
{
    recordBoth();
    playUntil(14);
    loopers[0].set(Loopback::ReturnToStart);
    playUntil(24);
    constexpr double quartersOfLoop = 16;
    // The time of the loops is in quarters: at bar 24 it should be about 96, and may be off by two
    // rounds of 16. If there is no such time, NAN makes the check fail.
    EXPECT_NEAR(transport.timeOfLoops(int32_t(now)).value_or(NAN), 4 * barsAt(now), 2 * quartersOfLoop);
}

// As when two singers have a looper each. The first loop to end starts the song.
TEST_F(LoopsTogether, alsoIfOneWasBegunBeforeTheFirstHadEnded)
{
    double end = 4;
    // `early` is how many bars before the end of the first loop the second one begins. With `end`
    // at 4, the ticks are recorded at 0.3 and 5.3; the first comes again at 4.3, so the lag is 1
    // whatever `early` is.
    for (const double early : {0.6, 1.2, 1.6, 2.05}) {
        playUntil(end - 4);
        loopers[0].set(Loopback::Record);
        tick = end - 3.7;
        playUntil(end - early);
        loopers[1].set(Loopback::Record);
        playUntil(end);
        loopers[0].set(Loopback::Record, 0);
        tick = end + 1.3;
        playUntil(end + 4 - early);
        loopers[1].set(Loopback::Record, 0);
        EXPECT_NEAR(lag(end + 20), 1, kInaudible) << early;
        set(Loopback::Clear, 1);
        end += 25;
    }
}

TEST_F(LoopsTogether, afterALayerDuringWhichASongHasBegunTwice)
{
    recordBoth();
    // The tick at bar 6.3 is past, so this layer adds none, and the lag is still measured by the
    // ticks of `recordBoth`.
    loopers[1].set(Loopback::Record);
    playUntil(9.73);
    song.set(Playback::Play);
    playUntil(10.28);
    song.set(Playback::ReturnToStart);
    playUntil(11.9);
    song.set(Playback::Play, 0);
    playUntil(12.8);
    loopers[1].set(Loopback::Record, 0);
    EXPECT_NEAR(lag(25), 2, kInaudible);
}

TEST_F(LoopsTogether, countTheSecondOneInThoughOnePressAlsoEndsTheFirst)
{
    for (const size_t first : {0, 1}) {
        auto& next = loopers[1 - first];
        transport.setTempo(90);
        next.set(Loopback::CountIn);
        const double begin = barsAt(now);
        loopers[first].set(Loopback::Record);
        playUntil(begin + 3.7);  // four bars
        framesOfCountIn = 0;
        loopers[first].set(Loopback::Record, 0);
        next.set(Loopback::Record);
        while (!next.plugIn->isRecording() && barsAt(now) < begin + 10)
            playUntil(barsAt(now + kFrames));
        // The loop's four bars last 3.7 bars of the test, so one bar of count-in lasts 3.7 / 4 =
        // 0.925 of them. At the tempo of 90 it would be 1.33, so the count-in must follow the loop
        // that has just ended.
        EXPECT_NEAR(barsAt(framesOfCountIn), 3.7 / 4, 0.01) << first;
        set(Loopback::Clear, 1);
        next.set(Loopback::CountIn, 0);
        playUntil(begin + 11);
    }
}
