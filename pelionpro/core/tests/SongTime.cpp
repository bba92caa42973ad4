// Songs, loops, click and MIDI clock have one time, whatever starts, stops and jumps. The plug-ins and the transport
// run as in the engine, but without its threads, so that every sample is known.
#include <algorithm>
#include <cmath>
#include <memory>

#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "frameworks/KxDSP/Loops/Press.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "pelionpro/core/Time/Transport.h"
#include "platform/midi/Midi.h"

namespace {

// The length of a block. Transport and plug-ins run in whole blocks, so a control that is set
// between two calls of `play` takes effect where a block starts.
constexpr int32_t kFrames = 128;

// Plug-ins get the transport through their host, so those of one Band share its clock.
// `isSilenced` tells a plug-in that its patch is not heard, while its blocks are still processed.
struct ClockedHost : LoopHost {
    explicit ClockedHost(pelion::Transport& ownTransport) : transport(ownTransport) {}
    KxDSPSongClock* GetSongClock() override { return &transport; }
    bool isHeard() const override { return !isSilenced; }
    pelion::Transport& transport;
    bool isSilenced = false;
};

// Has a short tick on each beat, the first of a bar twice as loud.
Samples songOf(double seconds, double tempo)
{
    Samples samples(size_t(seconds * kRate));
    for (int beat = 0;; ++beat) {
        // Worked out from beat zero rather than from the beat before, so that rounding errors do
        // not add up. At 120 BPM the beats are kRate / 2 frames apart. The loop has no condition
        // of its own: it ends at the first beat beyond the samples.
        const auto frame = size_t(std::llround(beat * 60 * kRate / tempo));
        if (frame >= samples.size())
            return samples;
        // `Band::add` takes what is above 0.3 for a tick and above 0.7 for the first of a bar, so
        // both levels leave room for small deviations.
        samples[frame] = beat % 4 == 0 ? 1 : 0.5F;
    }
}

struct Song {
    Song(pelion::Transport& transport, double ownTempo) : host(transport), tempo(ownTempo)
    {
        // 240 / tempo is the length of a bar of four beats in seconds: 2 s at 120 BPM, which puts
        // "Verse" at 8 s. "Shout" lies neither on a bar nor on a beat.
        const auto atBar = [&](double bar) { return std::llround(bar * 240 * kRate / tempo); };
        host.files["song"] = {songOf(60, tempo), {{"Verse", atBar(4)}, {"Chorus", atBar(9)}, {"Shout", atBar(12.3)}}};
        plugIn.SetHost(&host);
        plugIn.SetSampleRate(float(kRate));
        EXPECT_EQ(plugIn.SetUsedFiles({"song"}), 0);
        // Reading goes on beside the test. A block that is processed too early could lack sound,
        // and a beat would seem to be missing.
        EXPECT_TRUE(eventually([&] { return plugIn.isReadAhead(); }));
        set(Playback::Sync, 1);
    }
    void set(int32_t control, int32_t value) { plugIn.SetControlValue(control, value); }
    // The file has just these whole bars, so that its end meets its beginning on the beat. The
    // markers go with the former file.
    void becomeLoop(int bars)
    {
        host.files["song"] = {songOf(bars * 240 / tempo, tempo)};
        EXPECT_EQ(plugIn.SetUsedFiles({"song"}), 0);
        set(Playback::Cycle, 1);
    }

    // Declared before the plug-in, which is given a pointer to it. Members are destroyed in
    // reverse order, so the host outlives the plug-in.
    ClockedHost host;
    const double tempo;
    Playback plugIn;
};

struct Heard {
    int64_t frame = 0;
    bool isFirst = false;  // of its bar
};

// One transport, some songs and at most one loop, on the common time line `now`. In a block the
// plug-ins come first, then `endBlock` moves the transport on. What is heard goes to lists, which
// the expect methods empty, fill by playing, and compare.
struct Band {
    // Plays on. All that is heard is added to the lists.
    void play(double seconds)
    {
        // Runs whole blocks until the time is reached, so up to kFrames - 1 frames more than asked
        // are played.
        for (const int64_t end = now + int64_t(seconds * kRate); now < end;) {
            for (const auto& song : songs)
                add(process(song->plugIn), beatsOfSongs);
            if (loop)
                add(process(*loop, tickForLoop), ticksOfLoop);
            endBlock();
        }
    }
    void endBlock()
    {
        // A transport at rest is not advanced and gives no beat. Otherwise it tells of at most one
        // beat for the block, as an offset from `now`.
        const auto beat = transport.isAtRest() ? std::nullopt : transport.advance(kFrames, kRate, int32_t(now));
        // The beats of a count-in click even if the metronome is off; other beats need it to be
        // on.
        if (beat && (beat->isCountIn || transport.isMetronomeOn()))
            clicks.push_back({now + beat->frame, beat->isFirst});
        // Taken until none is left, as several can be waiting. Clocks have a list of their own, so
        // that `messages` can be compared with a plain row of Start and Stop.
        while (const auto pulse = transport.takePulse()) {
            // Counted back from the end of the block: with `now` at 5000, 28 frames ago is frame
            // 5100.
            const int64_t frame = now + kFrames - pulse->framesAgo;
            if (pulse->status == midi::Clock)
                clocks.push_back(frame);
            else
                messages.push_back(pulse->status);
        }
        // The test runs faster than real time, so it has to wait here until the songs have read
        // enough for the next block.
        for (const auto& song : songs)
            EXPECT_TRUE(eventually([&] { return song->plugIn.isReadAhead(); }));
        // Comes last, because the frames of clicks and clocks above are counted from the start of
        // the block.
        now += kFrames;
    }
    template <typename PlugIn>
    std::array<float, kFrames> process(PlugIn& plugIn, int64_t tickAt = -1) const
    {
        std::array<float, kFrames> left {};
        // With the default of -1 this is never true, since `now` begins at 5000 and grows. The
        // input is then silent.
        if (tickAt >= now && tickAt < now + kFrames)
            left[size_t(tickAt - now)] = 1;
        std::array<float, kFrames> right = left;
        // The same buffers serve as input and output, so the plug-in works in place. Both channels
        // get the same input, and the left one is enough for the lists.
        float* pointers[] = {left.data(), right.data()};
        plugIn.Process({int32_t(now), kFrames, pointers, pointers});
        return left;
    }
    void add(const std::array<float, kFrames>& sound, std::vector<Heard>& list) const
    {
        for (int32_t i = 0; i < kFrames; ++i) {
            if (sound[size_t(i)] > 0.3F)
                list.push_back({now + i, sound[size_t(i)] > 0.7F});
        }
    }

    // Forgets what was heard, plays, and compares. Ticks during the fade of a jump are too soft to be found.
    void expectOneTime(double seconds, const std::string& when)
    {
        // `messages` is not emptied here, as tests look at it over several steps. The comparison
        // goes from the songs to the clock: each beat that is heard needs a click of its kind and
        // a MIDI clock within 2 frames.
        SCOPED_TRACE(when);
        beatsOfSongs.clear();
        clicks.clear();
        clocks.clear();
        play(seconds);
        ASSERT_GT(beatsOfSongs.size(), 2U);
        const auto nearest = [](int64_t frame, const auto& list, auto frameOf) {
            // Stays this large if the list is empty, so a clock that is missing altogether fails
            // the check.
            int64_t smallest = INT64_MAX;
            for (const auto& each : list)
                smallest = std::min(smallest, std::abs(frameOf(each) - frame));
            return smallest;
        };
        for (const auto& beat : beatsOfSongs) {
            // A click of the other kind counts as far away, so that the first beat of a bar is not
            // matched with the click of a later one. Half of the maximum leaves room for the
            // subtraction.
            EXPECT_LE(
                nearest(beat.frame, clicks,
                    [&](const Heard& click) { return click.isFirst == beat.isFirst ? click.frame : INT64_MAX / 2; }),
                2)
                << "the click, " << double(beat.frame - now) / kRate;
            EXPECT_LE(nearest(beat.frame, clocks, [](int64_t clock) { return clock; }), 2) << "the clock";
        }
        // One click more is allowed, such as for a beat that was too soft to be found in a fade.
        // If several songs sound at once, their beats add up and this limit is looser.
        EXPECT_LE(clicks.size(), beatsOfSongs.size() + 1) << "no others";
    }

    void addLoop()
    {
        // A former loop is destroyed here unless the test has moved it away. The loops of a band
        // share `loopHost`, so silencing it silences them together.
        loop = std::make_unique<Loopback>();
        loop->SetHost(&loopHost);
        loop->SelectConfiguration(1);
        loop->SetSampleRate(float(kRate));
        ASSERT_EQ(loop->Start(), 0);
        loop->SetControlValue(Loopback::Sync, 1);
    }
    // Loopback records a bar with a tick on its second beat. The song has to start now.
    void recordSecondBeat(double bar)
    {
        addLoop();
        const auto set = [&](int32_t control, int32_t value) { loop->SetControlValue(control, value); };
        // The second beat of the second bar from now. Record is pressed at 0.4 and at 1.8 bars,
        // and with Sync the take goes from one bar line to the next, from 1 to 2.
        tickForLoop = now + std::llround(bar * 1.25 * kRate);
        play(0.4 * bar);
        set(Loopback::Record, 1);
        play(1.4 * bar);
        set(Loopback::Record, 0);
        play(0.5 * bar);
        ASSERT_EQ(loop->GetControlValue(Loopback::Play), 1);
        // No further tick comes in, so what is heard from here on was played by the loop itself.
        tickForLoop = -1;
    }
    void expectEvenTicks(double distance) const
    {
        // Looks at the distances between ticks alone. That also serves while the clock has another
        // tempo, when the clicks are no measure for the loop.
        ASSERT_GE(ticksOfLoop.size(), 3U);
        for (size_t i = 1; i < ticksOfLoop.size(); ++i)
            EXPECT_NEAR(double(ticksOfLoop[i].frame - ticksOfLoop[i - 1].frame) / kRate, distance, 0.001);
    }
    void expectSecondBeats(double bar, const std::string& when)
    {
        // Gives the latest change time to take effect, before the lists are emptied and three bars
        // are compared.
        play(0.05);
        ticksOfLoop.clear();
        clicks.clear();
        play(3 * bar);
        ASSERT_GE(ticksOfLoop.size(), 2U) << when;
        for (const auto& tick : ticksOfLoop) {
            const auto click =
                std::ranges::find_if(clicks, [&](const Heard& each) { return std::abs(each.frame - tick.frame) <= 5; });
            ASSERT_NE(click, clicks.end()) << when;
            // The click before this one must be the first of a bar. If the list has none before
            // it, all that can be asked is that this click does not begin a bar itself.
            EXPECT_TRUE(click > clicks.begin() ? (click - 1)->isFirst : !click->isFirst) << when;
        }
    }

    // Ahead of the songs and `loopHost`, which hold references to it: it must be made before them
    // and destroyed after them.
    pelion::Transport transport;
    std::vector<std::unique_ptr<Song>> songs;
    ClockedHost loopHost {transport};
    std::unique_ptr<Loopback> loop;
    int64_t tickForLoop = -1;  // frame at which its input has a tick
    std::vector<Heard> ticksOfLoop;
    // Not a multiple of 128, so that blocks do not begin at multiples of their length.
    int64_t now = 5000;
    std::vector<Heard> beatsOfSongs;
    std::vector<Heard> clicks;
    std::vector<int64_t> clocks;
    std::vector<int> messages;
};

}  // namespace

TEST(SongTime, isThatOfTheSongWhateverTheBandDoes)
{
    Band band;
    band.transport.setMetronomeOn(true);
    // Tempos from 66 to 150.7 BPM. All twelve songs are processed in each block but one plays at a
    // time, and the others must not disturb its clock.
    for (int i = 0; i < 12; ++i)
        band.songs.push_back(std::make_unique<Song>(band.transport, 66 + 7.7 * i));
    for (size_t i = 0; i < band.songs.size(); ++i) {
        Song& song = *band.songs[i];
        const double bar = 240 / song.tempo;
        SCOPED_TRACE(testing::Message() << "song " << i << ", tempo " << song.tempo);
        band.transport.setTempoAfterSong(song.tempo);
        band.messages.clear();
        song.set(Playback::Play, 1);
        // Lengths such as 2.4 bars end inside a bar, so the next step finds clock and song at an
        // uneven place.
        band.expectOneTime(2.4 * bar, "started");
        EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
        song.set(Playback::Play, 0);
        band.play(0.37);
        // It was the song that started the transport, so the transport stops with it.
        EXPECT_FALSE(band.transport.isPlaying());
        song.set(Playback::Play, 1);
        band.expectOneTime(2 * bar, "started again");
        song.set(Playback::ReturnToStart, 1);
        band.expectOneTime(1.6 * bar, "sent back");
        song.set(Playback::NextMarker, 1);
        band.expectOneTime(1.3 * bar, "sent to a marker");
        // The tempo of another patch has to wait while the song plays: the clicks must stay on the
        // song's beats.
        band.transport.setTempoAfterSong(song.tempo + 31);
        band.expectOneTime(1.2 * bar, "left");
        band.transport.setTempoAfterSong(song.tempo);
        band.expectOneTime(1.2 * bar, "come back to");
        // Stops the clock under a song that plays on. Started anew, it must not count bars of its
        // own but find those of the song, for which it gets 0.1 s.
        band.transport.stop();
        band.play(0.3);
        band.transport.start(true);
        band.play(0.1);
        band.expectOneTime(1.5 * bar, "the clock was stopped");
        // What clicks at the wrong tempo is not judged, as the lists are emptied later. It matters
        // that the song's beats are found again afterwards.
        band.transport.setTempo(song.tempo + 10);
        band.play(0.7);
        band.transport.setTempo(song.tempo);
        band.play(0.1);
        band.expectOneTime(1.5 * bar, "the tempo was moved");
        song.set(Playback::Play, 0);
        band.play(0.2);
        EXPECT_TRUE(band.transport.isAtRest());
        EXPECT_EQ(band.messages.back(), midi::Stop);

        song.set(Playback::CountIn, 1);
        song.set(Playback::ReturnToStart, 1);
        band.messages.clear();
        band.clicks.clear();
        song.set(Playback::Play, 1);
        // The clicks of the count-in lie at 0, 0.25, 0.5 and 0.75 bars. At 0.9 bars all four are
        // out and the song is still to come, hence the position below zero.
        band.play(0.9 * bar);
        EXPECT_EQ(band.clicks.size(), 4U);
        EXPECT_EQ(band.messages, std::vector<int>()) << "MIDI Start comes with the song";
        EXPECT_LT(band.transport.position(), 0);
        band.expectOneTime(2 * bar, "counted in");
        EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
        song.set(Playback::Play, 0);
        band.play(0.2);

        song.set(Playback::Play, 1);
        band.play(0.6 * bar);
        song.set(Playback::ReturnToStart, 1);
        // Emptied right after the jump, 0.6 bars into the count-in. The single Start that is
        // expected later thus belongs to the song's beginning after it was sent back.
        band.messages.clear();
        band.play(bar);
        band.expectOneTime(2 * bar, "sent back while it was counted in");
        EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
        song.set(Playback::Play, 0);
        band.play(0.2);

        // Leaves the song in the middle of its count-in, at 0.6 bars, where the steps below
        // disturb it.
        const auto beginCountIn = [&] {
            song.set(Playback::ReturnToStart, 1);
            song.set(Playback::Play, 1);
            band.play(0.6 * bar);
        };
        for (const bool isMoved : {true, false}) {
            beginCountIn();
            isMoved ? song.set(Playback::NextMarker, 1) : band.transport.start(true);
            // 1.1 bars have passed since Play, so a count-in that was not prolonged would be over.
            // The comparison then covers two bars of the song itself.
            band.play(0.5 * bar);
            band.expectOneTime(2 * bar,
                isMoved ? "sent to the verse while it was counted in"
                        : "the clock was started anew while it was counted in");
            song.set(Playback::Play, 0);
            band.play(0.2);
        }

        beginCountIn();
        song.set(Playback::Play, 0);
        band.play(0.1);
        band.messages.clear();
        // `false` asks the clock to go on from where it was. But the count-in was broken off
        // before the song began, so outside instruments need Start and not Continue.
        band.transport.start(false);
        band.play(0.1);
        EXPECT_EQ(band.messages, std::vector<int>({midi::Start})) << "the count-in was broken off";
        band.transport.stop();
        band.play(0.1);
    }
}

TEST(SongTime, isAlsoThatOfASongWithAMetronomeAndWithoutSync)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempoAfterSong(100);
    for (int i = 0; i < 2; ++i) {
        band.songs.push_back(std::make_unique<Song>(band.transport, 100));
        band.songs.back()->set(Playback::Sync, 0);
    }
    Song& song = *band.songs.front();
    song.set(Playback::Play, 1);
    band.play(1);
    // With neither Sync nor Metronome, a song leaves the clock alone.
    EXPECT_TRUE(band.transport.isAtRest());
    // The song has been playing for a second, so the clock must join in at the song's place
    // instead of beginning with a bar of its own.
    song.set(Playback::Metronome, 1);
    band.play(0.1);
    band.expectOneTime(5, "switched on while the song plays");
    song.set(Playback::ReturnToStart, 1);
    band.play(0.1);
    band.expectOneTime(5, "sent back");
    song.set(Playback::Play, 0);
    band.play(0.2);
    EXPECT_TRUE(band.transport.isAtRest());
    song.set(Playback::Play, 1);
    band.expectOneTime(5, "started again");

    Song& next = *band.songs.back();
    next.set(Playback::Metronome, 1);
    // Starts before the other song is stopped, in the same block, so the clock has to pass
    // straight from one to the other.
    next.set(Playback::Play, 1);
    song.set(Playback::Play, 0);
    band.play(0.1);
    band.expectOneTime(5, "the next song");
    next.set(Playback::Play, 0);
    band.play(0.2);

    band.transport.start(true);
    band.play(0.7);
    // At 100 BPM, 0.7 s are 1.17 beats. Had the song started the clock anew, it would stand at
    // 0.83 beats after another 0.5 s, which is less than `before`.
    const int64_t before = band.transport.position();
    song.set(Playback::Play, 1);
    band.play(0.5);
    EXPECT_GT(band.transport.position(), before) << "a running clock is left alone";

    next.set(Playback::Sync, 1);
    next.set(Playback::Play, 1);
    band.play(0.3);
    band.transport.stop();
    band.play(0.3);
    band.transport.start(false);
    // The leader is known by the address of its host. The cast gives the address as a CHost, which
    // can differ from that of the whole object.
    band.play(0.3);
    EXPECT_EQ(band.transport.songPosition(int32_t(band.now)).leader, static_cast<const CHost*>(&next.host))
        << "a clock that was stopped stays that of its song";
}

// The song switches its metronome on as it begins, at the same frame as this click: it must not be in the block before.
TEST(SongTime, isClickedFromTheFirstBeatAfterTheCountIn)
{
    struct Case {
        double tempo;  // in most of these, a bar has whole blocks
        int markers = 0;
        bool isClockPlaying = false, isLoop = false;
    };
    for (const auto& [tempo, markers, isClockPlaying, isLoop] :
        {Case {72}, {80}, {90}, {97}, {100}, {125}, {150}, {147.3, 2}, {78.5, 0, true}, {78.5, 0, true, true}}) {
        SCOPED_TRACE(testing::Message() << tempo << " BPM, " << markers << isClockPlaying << isLoop);
        const double bar = 240 / tempo;
        Band band;
        band.transport.setTempoAfterSong(tempo);
        band.songs.push_back(std::make_unique<Song>(band.transport, tempo));
        Song& song = *band.songs.front();
        if (isLoop)
            song.becomeLoop(2);
        // Off in one case alone: the song, not the loop, that begins while the clock is running.
        song.set(Playback::Sync, !isClockPlaying || isLoop);
        // A few blocks after each press let it take effect before the next. Two presses lead to
        // "Chorus" at bar 9, again the beginning of a bar.
        for (int i = 0; i < markers; ++i) {
            song.set(Playback::NextMarker, 1);
            band.play(0.01);
        }
        if (isClockPlaying) {
            band.transport.start(true);
            band.play(0.4 * bar);
        }
        song.set(Playback::Metronome, 1);
        song.set(Playback::CountIn, 1);
        song.set(Playback::Play, 1);
        // A running clock first completes its bar: it stands at 0.4, so there are 0.6 bars to wait
        // and one to count. Both 1.56 and 0.96 stop 0.04 bars before the song, when the count-in
        // has clicked four times.
        band.play((isClockPlaying ? 1.56 : 0.96) * bar);
        EXPECT_EQ(band.clicks.size(), 4U);
        EXPECT_TRUE(band.beatsOfSongs.empty());
        band.expectOneTime(1.25 * bar, "counted in");
        // The 1.25 bars began 0.04 bars before the song, so they hold its beats at 0, 0.25, 0.5,
        // 0.75 and 1 bar. A sixth click would be one doubled where count-in and song meet.
        EXPECT_EQ(band.clicks.size(), 5U);
    }
}

// The next patch silences the song of the former one, long before its recording ends. Its own song has a second file.
TEST(SongTime, isCountedInAtOnceWhenTheFormerSongEndsBeforeItsBar)
{
    for (int i = 0; i < 8; ++i) {
        SCOPED_TRACE(i);
        // The three bits of `i` give eight cases: whether the new tempo is the faster one, whether
        // the first two songs have Sync, and whether the third one has it. Dividing the number of
        // songs by 3 below picks between the last two.
        const bool isFaster = i & 1;
        const std::array isSynced {(i & 2) != 0, (i & 4) != 0};
        const double former = isFaster ? 66 : 150, tempo = isFaster ? 150 : 66;
        Band band;
        for (const double each : {former, tempo, tempo}) {
            band.songs.push_back(std::make_unique<Song>(band.transport, each));
            band.songs.back()->set(Playback::CountIn, 1);
            band.songs.back()->set(Playback::Metronome, band.songs.size() < 3);
            band.songs.back()->set(Playback::Sync, isSynced[band.songs.size() / 3]);
        }
        band.transport.setTempoAfterSong(former);
        band.songs[0]->set(Playback::Play, 1);
        band.play(6);
        band.transport.setTempoAfterSong(tempo);
        band.songs[1]->set(Playback::Play, 1);
        band.songs[2]->set(Playback::Play, 1);
        band.play(0.02);
        // Two hundredths of a second after the new songs were started, the former one falls silent
        // in the middle of a bar. The count-in must not wait for the end of that bar.
        band.songs[0]->set(Playback::Play, 0);
        band.clicks.clear();
        band.beatsOfSongs.clear();
        // These are four beats and two thirds: four clicks of the count-in and one with the songs.
        // Each of the two new songs is heard once, on the same frame.
        band.play(280 / tempo);
        EXPECT_EQ(band.clicks.size(), 5U);
        ASSERT_EQ(band.beatsOfSongs.size(), 2U);
        EXPECT_EQ(band.beatsOfSongs[0].frame, band.beatsOfSongs[1].frame);
        band.expectOneTime(3, "counted in");
    }
}

TEST(SongTime, isThatOfItsPatchWhateverWasTappedBefore)
{
    for (const bool isCountedIn : {false, true}) {
        for (const bool isClockPlaying : {false, true}) {
            SCOPED_TRACE(testing::Message() << isCountedIn << isClockPlaying);
            Band band;
            band.transport.setMetronomeOn(true);
            band.songs.push_back(std::make_unique<Song>(band.transport, 128));
            // The songs of this patch are meant for 128 BPM, but the clock was moved to 79.4
            // before. Play has to bring back exactly 128.
            band.transport.tempoOfSongs = 128;
            band.transport.setTempo(79.4);
            if (isClockPlaying)
                band.transport.start(true);
            band.play(1.3);
            band.songs[0]->set(Playback::CountIn, isCountedIn);
            band.songs[0]->set(Playback::Play, 1);
            band.play(0.01);
            // Arrives just after Play, and has to wait for the end of the song.
            band.transport.setTempoAfterSong(99);  // as the next patch does
            // At 128 BPM a bar lasts 1.875 s. The count-in takes one, and a clock that is already
            // running may need up to another to finish its own; 0.1 s is margin.
            if (isCountedIn)
                band.play((isClockPlaying ? 2 : 1) * 240 / 128.0 + 0.1);
            band.expectOneTime(4, "played");
            EXPECT_EQ(band.transport.tempo, 128);
        }
    }
}

TEST(SongTime, isThatOfItsPatchWithoutSyncIfTheSongHasClicks)
{
    // Without Sync, a song still takes the tempo of its patch if it clicks, be it by a count-in or
    // the metronome. Level is the counterexample: it brings no clicks, so 79.4 stays.
    for (const auto& [control, tempo] :
        {std::pair(Playback::CountIn, 128.0), {Playback::Metronome, 128.0}, {Playback::Level, 79.4}}) {
        SCOPED_TRACE(control);
        Band band;
        band.songs.push_back(std::make_unique<Song>(band.transport, 128));
        band.songs[0]->set(Playback::Sync, 0);
        band.songs[0]->set(control, 1);
        band.transport.tempoOfSongs = 128;
        band.transport.setTempo(79.4);
        band.songs[0]->set(Playback::Play, 1);
        band.play(0.01);
        EXPECT_EQ(band.transport.tempo, tempo);
    }
}

TEST(SongTime, isAgainThatOfTheFirstSongAfterAFalseStartOfTheNext)
{
    Band band;
    band.transport.setMetronomeOn(true);
    for (const double tempo : {100.0, 125.0, 77.0})
        band.songs.push_back(std::make_unique<Song>(band.transport, tempo));
    band.songs[0]->becomeLoop(1);
    band.transport.setTempo(100);
    band.songs[0]->set(Playback::Play, 1);
    band.play(1.3);
    band.transport.setTempoAfterSong(125);  // as the next patch does
    band.songs[1]->set(Playback::Play, 1);
    band.play(0.8);
    // Three songs now play at once, and the latest leads the clock. As they are stopped in reverse
    // order, the lead goes back to the second and then to the loop, which has played throughout.
    band.songs[2]->set(Playback::Play, 1);
    band.play(0.8);
    band.songs[2]->set(Playback::Play, 0);
    band.play(0.1);
    band.songs[1]->set(Playback::Play, 0);
    band.play(0.1);
    band.expectOneTime(5, "the first one goes on");
    band.songs[0]->set(Playback::Play, 0);
    band.play(0.2);
    EXPECT_FALSE(band.transport.isPlaying());
    // The next patch asked for 125 while the loop was playing. It is applied now that nothing
    // holds the clock any more.
    EXPECT_EQ(band.transport.tempo, 125);
}

TEST(SongTime, isThatOfASongThatBeginsWhileALoopWaitsForItsBar)
{
    Band band;
    band.transport.setMetronomeOn(true);
    for (const double tempo : {100.0, 125.0})
        band.songs.push_back(std::make_unique<Song>(band.transport, tempo));
    band.songs[0]->becomeLoop(1);
    band.transport.setTempo(100);
    band.transport.start(true);
    band.play(1.3);
    band.songs[0]->set(Playback::Play, 1);
    // At 100 BPM the clock reaches its next bar at 2.4 s. The loop was started at 1.3 s, so it is
    // still waiting when the other song begins at 1.4 s.
    band.play(0.1);
    band.transport.setTempoAfterSong(125);  // as the next patch does
    band.songs[1]->set(Playback::Play, 1);
    band.play(3);
    EXPECT_EQ(band.transport.tempo, 125);
    // With the song gone, the clock must turn to the loop, whose beats are at 100 BPM.
    band.songs[1]->set(Playback::Play, 0);
    band.play(0.1);
    band.expectOneTime(5, "the loop goes on");
}

TEST(SongTime, beginsAfterOneBarForASongAndALoopThatAreCountedInTogether)
{
    Band band;
    band.transport.start(true);
    band.play(5);  // 2.5 bars
    for (int i = 0; i < 2; ++i)
        band.songs.push_back(std::make_unique<Song>(band.transport, 120));
    band.songs[1]->becomeLoop(1);
    for (const auto& song : band.songs) {
        song->set(Playback::CountIn, 1);
        song->set(Playback::Play, 1);
    }
    // The running bar ends after 1 s and the count-in takes 2 s, so both have begun at 3 s. If
    // they were counted in one after the other, this would last until 5 s.
    band.play(3.1);
    EXPECT_EQ(band.clicks.size(), 4U);
    // The clock is stopped for the count-in and started again with the music, which gives Start,
    // Stop, Start.
    EXPECT_EQ(band.messages, std::vector<int>({midi::Start, midi::Stop, midi::Start}));
    band.play(5);
    // The metronome is off, so nothing clicks once the count-in is over.
    EXPECT_EQ(band.clicks.size(), 4U);
}

TEST(SongTime, isAlsoThatOfLoops)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.songs.push_back(std::make_unique<Song>(band.transport, 113));
    Song& song = *band.songs.front();
    const double bar = 240 / song.tempo;
    band.transport.setTempo(song.tempo);
    song.set(Playback::Play, 1);
    band.recordSecondBeat(bar);
    band.expectSecondBeats(bar, "recorded");
    // After the jump the song's bars lie elsewhere in time. The loop has to move with them, so
    // that its tick stays on the second beat.
    song.set(Playback::NextMarker, 1);
    band.expectSecondBeats(bar, "the song has jumped");
    band.play(0.37 * bar);
    song.set(Playback::ReturnToStart, 1);
    band.expectSecondBeats(bar, "the song begins anew");
    band.loop->SetControlValue(Loopback::Play, 0);
    // An uneven part of a bar, so that the loop would be wrong if it merely went on from the
    // moment of the press.
    band.play(0.21 * bar);
    band.loop->SetControlValue(Loopback::Play, 1);
    band.expectSecondBeats(bar, "the loop was stopped");
    band.play(0.6 * bar);
    band.loop->SetControlValue(Loopback::ReturnToStart, 1);
    band.expectSecondBeats(bar, "the loop was sent back");
    band.loop->SetControlValue(Loopback::Play, 0);
    band.play(0.3 * bar);
    band.loop->SetControlValue(Loopback::Record, 1);
    // The input is silent this time. The tick of the first take must therefore be heard as before,
    // and at the same place.
    band.play(1.6 * bar);
    band.loop->SetControlValue(Loopback::Record, 0);
    band.expectSecondBeats(bar, "more was recorded after a pause");
    song.set(Playback::Play, 0);
    band.play(0.1);
    band.expectSecondBeats(bar, "the song has ended");
    band.loop->SetControlValue(Loopback::Clear, 1);
    // The metronome would keep the clock going on its own. With it off and the last loop cleared,
    // nothing needs the clock any more.
    band.transport.setMetronomeOn(false);
    band.play(0.1);
    EXPECT_FALSE(band.transport.isPlaying());
}

// So that a bad first take can be repeated, and the next song has its own tempo.
TEST(SongTime, isGivenAnewByTheFirstTakeAfterAllLoopsAreCleared)
{
    Band band;
    std::vector<std::unique_ptr<Loopback>> loops;
    for (int i = 0; i < 2; ++i) {
        band.addLoop();
        // `addLoop` keeps a single loop in the band, so each is moved out before the next is made.
        // The lambda `play` processes both, which Band::play would not do.
        loops.push_back(std::move(band.loop));
    }
    const auto play = [&](double seconds) {
        for (const int64_t end = band.now + int64_t(seconds * kRate); band.now < end;) {
            for (const auto& each : loops)
                (void)band.process(*each);
            band.endBlock();
        }
    };
    // If no other loop holds the clock, the length of the take gives the tempo: 2.4 s as one bar
    // of four beats make 240 / 2.4 = 100 BPM, and 3 s make 80.
    const auto record = [&](Loopback& loop, double seconds) {
        loop.SetControlValue(Loopback::Record, 1);
        play(seconds);
        loop.SetControlValue(Loopback::Record, 0);
        play(0.1);
    };
    const auto clear = [&](Loopback& loop) {
        loop.SetControlValue(Loopback::Clear, 1);
        play(0.1);
        // Clearing a loop stops the clock if nothing else needs it, and that is what the callers
        // ask for.
        return !band.transport.isPlaying();
    };
    record(*loops[0], 2.4);
    EXPECT_NEAR(band.transport.tempo, 100, 0.2);
    record(*loops[1], 5);
    EXPECT_FALSE(clear(*loops[0])) << "the other loop still needs the clock";
    // On its own this take would give 80 BPM, but the other loop still holds the clock at 100.
    record(*loops[0], 3);
    EXPECT_NEAR(band.transport.tempo, 100, 0.2);
    EXPECT_FALSE(clear(*loops[1]));
    EXPECT_TRUE(clear(*loops[0]));
    record(*loops[0], 3);
    EXPECT_NEAR(band.transport.tempo, 80, 0.2);
    // To load a setting without files empties the loop just as Clear does, so the clock must stop
    // here, too.
    EXPECT_EQ(loops[0]->SetUsedFiles({}), 0);
    play(0.1);
    EXPECT_FALSE(band.transport.isPlaying()) << "a setting without a loop";
    record(*loops[0], 2.4);
    EXPECT_NEAR(band.transport.tempo, 100, 0.2);

    // From here on, others keep the clock going: the metronome, then the user, then an outside
    // machine. Clearing the loop must not stop it for them.
    band.transport.setMetronomeOn(true);
    EXPECT_FALSE(clear(*loops[0])) << "the click goes on";
    band.transport.setMetronomeOn(false);
    band.transport.start(true);
    record(*loops[0], 3);
    EXPECT_FALSE(clear(*loops[0])) << "the user has started the clock";

    band.transport.stop();
    record(*loops[0], 3);
    EXPECT_TRUE(clear(*loops[0]));
    band.transport.followOutside(0, 0, true);
    record(*loops[0], 6);
    EXPECT_FALSE(clear(*loops[0])) << "another machine has started it";
}

// Also after Stop, which leaves loops playing.
TEST(SongTime, isThatOfTheOtherLoopsForOneThatIsRecordedOrComesBack)
{
    Band band;
    band.addLoop();
    const auto first = std::move(band.loop);
    band.addLoop();
    Loopback& next = *band.loop;
    const int64_t begin = band.now;
    const int64_t tick = begin + std::llround(0.3 * kRate);
    std::vector<Heard> ticksOfFirst;
    // Takes the time since `begin` and not a length. So the rounding to whole blocks does not add
    // up in a test that runs for more than two minutes.
    const auto playUntil = [&](double seconds) {
        while (double(band.now - begin) < seconds * kRate) {
            band.add(band.process(*first, tick), ticksOfFirst);
            band.add(band.process(next, band.tickForLoop), band.ticksOfLoop);
            band.endBlock();
        }
    };
    first->SetControlValue(Loopback::Record, 1);
    playUntil(4);  // two bars
    first->SetControlValue(Loopback::Record, 0);
    playUntil(5);
    // The tick at 0.3 s is the input itself, the next one its first repetition about 4 s later.
    // The length is measured because Record takes effect at the borders of blocks.
    const int64_t length = ticksOfFirst.at(1).frame - tick;
    band.transport.stop();
    playUntil(7.8);
    band.tickForLoop = tick + 2 * length;
    next.SetControlValue(Loopback::Record, 1);  // just before the bar
    playUntil(11.8);
    next.SetControlValue(Loopback::Record, 0);
    playUntil(17);
    // They come at about 0.3, 4.3, 8.3, 12.3 and 16.3 s. The other loop gets its tick at 8.3 s and
    // repeats it at 12.3 and 16.3 s, so its three fall on the last three of the first loop.
    ASSERT_EQ(ticksOfFirst.size(), 5U);
    ASSERT_EQ(band.ticksOfLoop.size(), 3U);
    for (size_t i = 0; i < 5; ++i)
        EXPECT_NEAR(double(ticksOfFirst[i].frame), double(tick + int64_t(i) * length), 2);
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(double(band.ticksOfLoop[i].frame), double(ticksOfFirst[i + 2].frame), 2);

    // Four ways to be away and come back: switched off, switched off while silenced, bypassed, and
    // bypassed after Record was pressed. The clock is stopped each time, so the other loop has to
    // give the time.
    for (const double pause : {20, 40, 60, 80}) {
        band.loopHost.isSilenced = pause == 40;  // as by another patch
        if (pause < 60) {
            first->SetControlValue(Loopback::Play, 0);
            playUntil(pause + 2.3);
            first->SetControlValue(Loopback::Play, 1);
        } else {
            first->SetControlValue(Loopback::Record, pause == 80);
            playUntil(pause);
            band.play(2.3);  // without the first one, which is bypassed
            first->Prime();
        }
        ticksOfFirst.clear();
        playUntil(pause + 12);
        ASSERT_GE(ticksOfFirst.size(), 2U);
        // `remainder` gives the distance to the nearest whole number of lengths, whichever side it
        // is on. A tick may be 1 ms away from it, but not by a part of the loop.
        for (const auto& each : ticksOfFirst)
            EXPECT_NEAR(std::remainder(double(each.frame - tick), double(length)), 0, 0.001 * kRate) << pause;
        band.transport.stop();
    }

    // Off and on once a second, ending with on, as the last `i` is 9. Both loops are switched in
    // the same block and must come out together.
    for (int i = 0; i < 10; ++i) {
        for (Loopback* loop : {first.get(), &next})
            loop->SetControlValue(Loopback::Play, i % 2);  // with one button
        playUntil(92.1 + i);
    }
    playUntil(110);
    EXPECT_NEAR(double(ticksOfFirst.back().frame), double(band.ticksOfLoop.back().frame), 2);

    // Stops the clock, switches the first loop on 0.1 s later, and compares the last ticks. In 8 s
    // a loop of 4 s comes round about twice, so both have a recent tick to compare.
    const auto expectInStepAfterStop = [&](double stop) {
        playUntil(stop);
        band.transport.stop();
        playUntil(stop + 0.1);
        first->SetControlValue(Loopback::Play, 1);
        playUntil(stop + 8);
        EXPECT_NEAR(double(ticksOfFirst.back().frame), double(band.ticksOfLoop.back().frame), 2);
    };
    for (Loopback* loop : {first.get(), &next})
        loop->SetControlValue(Loopback::Play, 0);
    playUntil(110.1);
    band.transport.start(false);
    playUntil(110.7);
    next.SetControlValue(Loopback::Play, 1);  // it moves to the bars of the clock
    expectInStepAfterStop(112);

    band.transport.start(false);
    playUntil(121);
    band.transport.setTempo(100);  // that of another patch, which leaves the loops alone
    first->SetControlValue(Loopback::Play, 0);
    expectInStepAfterStop(126);

    for (Loopback* loop : {first.get(), &next})
        loop->SetControlValue(Loopback::Clear, 1);
    playUntil(136);
    for (Loopback* loop : {first.get(), &next})
        loop->SetControlValue(Loopback::Record, 1);
    playUntil(136.1);
    EXPECT_TRUE(first->isRecording() && next.isRecording()) << "neither waits for the other one";

    // The first loop keeps a short take, while the next one is emptied and can be recorded from
    // scratch.
    first->SetControlValue(Loopback::Record, 0);
    next.SetControlValue(Loopback::Clear, 1);
    playUntil(137);
    band.transport.stop();
    band.play(0.1);  // the first one is asleep, in a patch that was left
    // Nobody processes the first loop any more. It must not hold up this take, which has to begin
    // within 0.1 s instead of waiting for a bar.
    next.SetControlValue(Loopback::Record, 1);
    band.play(0.1);
    EXPECT_TRUE(next.isRecording()) << "the song before is over";
}

// A press shortly after the beginning of a bar is meant for that bar, unless that is the count-in.
TEST(SongTime, beginsTheTakeOfALoopWhoseRecordWasPressedInTheCountIn)
{
    Band band;
    band.songs.push_back(std::make_unique<Song>(band.transport, 120));
    auto& song = *band.songs.front();
    song.set(Playback::CountIn, 1);
    for (const bool isInSong : {false, true}) {
        SCOPED_TRACE(isInSong);
        band.addLoop();
        // Shows whether the loop holds any sound, which could not be told from its output during
        // the take. It is made once for each loop and looked at twice.
        const std::unique_ptr<KxDSPDataSource> source(
            band.loop->MakeViewDataSource(int(KxDSPDataSourceType::Waveform)));
        const auto& sound = dynamic_cast<const KxDSPWaveformDataSource&>(*source);
        if (isInSong)
            song.set(Playback::NextMarker, 1);
        song.set(Playback::Play, 1);
        band.play(0.05);
        band.loop->SetControlValue(Loopback::Record, 1);
        // At 120 BPM the count-in ends after 2 s. At 1.95 s the loop must still be empty, and at
        // 2.05 s the take must have begun: Record at 0.05 s was meant for the bar after the
        // count-in.
        band.play(1.9);
        EXPECT_TRUE(sound.isEmpty());
        band.play(0.1);
        EXPECT_FALSE(sound.isEmpty());
        band.loop->SetControlValue(Loopback::Clear, 1);
        song.set(Playback::Play, 0);
        band.play(0.1);
    }
}

TEST(SongTime, beginsWithATakeAlsoIfItWasStoppedInTheCountIn)
{
    Band band;
    band.addLoop();
    band.loop->SetControlValue(Loopback::CountIn, 1);
    band.loop->SetControlValue(Loopback::Record, 1);
    band.play(0.7);
    band.transport.stop();
    band.play(2.3);  // a bar lasts 2
    EXPECT_TRUE(band.transport.isPlaying());
    // The count-in lasts its 2 s even though the clock was stopped at 0.7 s. At 3 s the take has
    // been running for one second, which is 2 quarters at 120 BPM.
    EXPECT_NEAR(double(band.transport.position()) / kPnTicksPerQuarter, 2, 0.02);
}

TEST(SongTime, beginsATakeOnItsBarAlsoIfThatMovesBefore)
{
    for (const bool startsAnew : {false, true}) {
        SCOPED_TRACE(startsAnew ? "Start" : "another tempo");
        Band band;
        band.transport.setMetronomeOn(true);
        band.transport.setTempo(80);
        band.transport.start(true);
        band.addLoop();
        band.play(1);
        band.loop->SetControlValue(Loopback::Record, 1);
        band.play(0.4);
        band.transport.setTempo(120);
        if (startsAnew)
            band.transport.start(true);
        // Beats until the second one of the bar in which the take begins. After Start that bar is
        // now, so it is 1. Otherwise 1.4 s at 80 BPM were 1.87 beats: the bar comes at 4 and its
        // second beat at 5, which is 3.13 beats away. At 120 BPM a beat lasts 0.5 s.
        const double beatsToTick = startsAnew ? 1 : 5 - band.transport.songPosition(int32_t(band.now)).beats;
        band.tickForLoop = band.now + std::llround(beatsToTick * 0.5 * kRate);
        // Record is pressed again shortly before a bar in both cases, after 3.6 beats or at beat
        // 7.9, so the take is one bar long.
        band.play(startsAnew ? 1.8 : 3);
        band.loop->SetControlValue(Loopback::Record, 0);
        band.play(1);
        band.tickForLoop = -1;
        band.expectSecondBeats(2, "recorded");
    }
}

TEST(SongTime, beginsWithTheFirstBarOfALoopThatWaitsForAnOverdub)
{
    Band band;
    band.transport.setTempo(120);
    band.transport.start(true);
    band.addLoop();
    const auto set = [&](int32_t control, int32_t value) { band.loop->SetControlValue(control, value); };
    band.play(0.1);
    // Record is pressed 0.1 s after Start and still counts for the bar that has begun. The take
    // thus starts at 0, and this tick lies 0.6 s into it.
    const int64_t tick = band.now + std::llround(0.5 * kRate);
    band.tickForLoop = tick;
    set(Loopback::Record, 1);
    band.play(4);  // two bars
    set(Loopback::Record, 0);
    band.play(1);
    set(Loopback::Play, 0);
    band.play(0.1);
    set(Loopback::ReturnToStart, 1);
    band.play(1.3);
    set(Loopback::Record, 1);
    band.ticksOfLoop.clear();
    band.play(3);
    // The overdub is asked for at about 6.5 s and waits for the bar at 8 s. If the loop begins
    // there with its first bar, the tick comes at 8.6 s, 8 s after the original. With its second
    // bar first, no tick would come in these 3 s.
    ASSERT_EQ(band.ticksOfLoop.size(), 1U);
    EXPECT_NEAR(double(band.ticksOfLoop.front().frame - tick), 8 * kRate, 2);
}

TEST(SongTime, goesOnForALoopThatIsOffWhileOnlyOthersPlay)
{
    using Loop = KxDSPSongClock::Loop;
    Band band;
    band.transport.start(true);
    band.play(0.1);
    band.recordSecondBeat(2);
    band.transport.stop();
    band.play(2);
    const int64_t tick = band.ticksOfLoop.back().frame;
    // Speaks for another loop that does not exist: the clock just hears of its changes of state.
    // So the test decides when something else sounds.
    band.transport.changeLoop(Loop::Gone, Loop::Sounding);
    band.loop->SetControlValue(Loopback::Play, 0);
    band.play(0.7);
    band.transport.changeLoop(Loop::Sounding, Loop::Silent);
    band.play(0.9);
    band.transport.changeLoop(Loop::Silent, Loop::Sounding);
    band.play(1.1);
    band.loop->SetControlValue(Loopback::Play, 1);
    band.ticksOfLoop.clear();
    band.play(2.1);
    ASSERT_FALSE(band.ticksOfLoop.empty());
    // The loops' time stands still while none of them sounds, which here is the 0.9 s after the
    // other one became silent. The tick therefore comes 0.9 s later than a whole number of 2 s
    // bars.
    EXPECT_NEAR(std::remainder(double(band.ticksOfLoop.front().frame - tick) / kRate - 0.9, 2), 0, 0.01);
}

TEST(SongTime, hasTheMeterOfItsOwnPatch)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.songs.push_back(std::make_unique<Song>(band.transport, 120));
    Song& song = *band.songs.front();
    // Only their addresses are used, by which the transport can tell two patches apart.
    const int patches[] = {0, 1};
    band.transport.setMeterOfPatch(&patches[0], {4, 4}, true);
    song.set(Playback::Play, 1);
    band.play(1);
    for (const PnMeter next : {PnMeter {3, 4}, PnMeter {6, 8}}) {
        band.transport.setMeterOfPatch(&patches[1], next, true);
        band.transport.setMeterOfPatch(&patches[1], next, false);
        band.expectOneTime(5, "in another patch");
        song.set(Playback::Play, 0);
        band.play(0.1);
        // The meter of the other patch applies as soon as the song has ended. Until then the
        // clicks went on in four.
        EXPECT_EQ(band.transport.meter.load(), next);

        band.transport.setMeterOfPatch(&patches[0], {4, 4}, true);
        song.set(Playback::CountIn, 1);
        song.set(Playback::ReturnToStart, 1);
        song.set(Playback::Play, 1);
        // The count-in is again a bar of four beats, 2 s at 120 BPM. The meter of the patch that
        // was left must not shorten it.
        band.play(2.1);
        band.expectOneTime(5, "after the count-in");
    }
}

TEST(SongTime, isFoundAgainByALoopAfterAPatchWithAnotherTempo)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(113);
    band.transport.start(true);
    const double bar = 240 / 113.0;
    band.recordSecondBeat(bar);
    band.expectSecondBeats(bar, "recorded");
    // Twice another tempo, and once the same tempo with three beats to a bar. The loop has to keep
    // its own length in all three.
    for (const auto& [tempo, beats] : {std::pair(131.0, 4), {72.0, 4}, {113.0, 3}}) {
        band.transport.setTempo(tempo);
        band.transport.meter = PnMeter {beats, 4};
        band.ticksOfLoop.clear();
        band.play(5.3 * bar);
        band.transport.setTempo(113);
        band.transport.meter = PnMeter();
        band.play(1.1 * bar);
        // Covers the time in the other tempo and the way back. The loop must be neither stretched
        // nor moved, even if the clicks have left it for a while.
        band.expectEvenTicks(bar);
        band.expectSecondBeats(bar, "back in its own tempo");
    }

    // Now the clock is also stopped and continued, and the loop primed, while the tempo is not its
    // own. None of this may make it take a wrong place for the beginning of its bar.
    band.transport.setTempo(131);
    band.ticksOfLoop.clear();
    band.play(1.3 * bar);
    band.transport.stop();
    band.play(0.6 * bar);
    band.transport.start(false);
    band.play(0.7 * bar);
    band.loop->Prime();  // as when it is bypassed for a moment
    band.play(1.4 * bar);
    band.transport.setTempo(113);
    band.play(2.1 * bar);
    band.expectEvenTicks(bar);
    band.expectSecondBeats(bar, "after Stop and Play in the other one");
}

// Such as by a foot beside the switch that records.
TEST(SongTime, isThatOfLoopsUntilTheyEndWhateverIsTapped)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(113);
    band.transport.start(true);
    const double bar = 240 / 113.0;
    band.recordSecondBeat(bar);
    band.transport.setTempoByHand(84);
    // The tapped tempo is kept for later and can be asked for at once, while the clock stays at
    // the 113 BPM of the loop.
    EXPECT_EQ(band.transport.latestTempo(), 84);
    band.expectSecondBeats(bar, "tapped by mistake");
    // The address of `bar` merely serves to identify a patch. What counts is that the tempo it
    // brings, all but equal to the tapped one, leaves the loop alone as well.
    band.transport.setTempoOfPatch(&bar, 84.00001, true);
    band.expectSecondBeats(bar, "in another patch without a tempo");
    EXPECT_NEAR(band.transport.latestTempo(), 84, 0.001);

    band.loop->SetControlValue(Loopback::Play, 0);
    band.play(0.1);
    // Once the loop is off, the tempo that was kept applies without another tap.
    EXPECT_EQ(band.transport.tempo, 84);
    band.transport.setTempoByHand(97);
    EXPECT_EQ(band.transport.tempo, 97) << "none is heard";

    band.transport.setTempo(113);
    band.loop->SetControlValue(Loopback::Play, 1);
    band.play(bar);
    band.loopHost.isSilenced = true;
    band.play(0.1);
    // The loop is playing, but in a patch that is not heard, so it no longer holds the tempo.
    band.transport.setTempoByHand(90);
    band.play(0.1);
    EXPECT_EQ(band.transport.tempo, 90) << "it was left in another patch";

    band.loopHost.isSilenced = false;
    band.transport.setTempo(113);
    band.play(bar);
    band.transport.setTempoByHand(84);
    band.transport.stop();
    band.play(0.1);
    EXPECT_EQ(band.transport.tempo, 84) << "for the next song, though the loop plays on";
}

// The first take of another loop starts it.
TEST(SongTime, isThatOfALoopThatWasSwitchedOnAfterStop)
{
    Band band;
    band.transport.setTempo(120);
    band.transport.start(true);
    band.recordSecondBeat(2);
    band.loop->SetControlValue(Loopback::Play, 0);
    band.play(0.5);
    band.transport.stop();
    band.play(0.7);
    // The clock is stopped, so the loop begins wherever it happens to be. When the clock is
    // started later it has to take over the loop's bars, or a tick would come early or late.
    band.loop->SetControlValue(Loopback::Play, 1);
    band.ticksOfLoop.clear();
    band.play(3.3);
    band.transport.startForLoops();
    band.play(5);
    band.expectEvenTicks(2);
}

// Such as after Next by mistake.
TEST(SongTime, isAgainThatOfTheLoopsThatHaveGivenIt)
{
    Band band;
    band.addLoop();
    const double bar = 240 / 110.0;
    band.tickForLoop = band.now + std::llround(bar * 0.25 * kRate);
    band.loop->SetControlValue(Loopback::Record, 1);
    band.play(bar);
    band.loop->SetControlValue(Loopback::Record, 0);
    band.play(0.1);
    // The take ends at the border of a block, so its tempo is near 110 but not exactly that. The
    // steps below have to use the one that came out.
    const double tempo = band.transport.tempo;
    ASSERT_NEAR(tempo, 110, 0.5);
    // Stands for a short look at another patch: 96 BPM and perhaps three beats to a bar for some
    // seconds, then back.
    const auto lookAtPatch = [&](PnMeter meter, double seconds) {
        band.transport.setTempo(96);
        band.transport.meter = meter;
        band.play(seconds);
        band.transport.setTempo(tempo + 0.0001);  // engines round it
        band.transport.meter = PnMeter();
    };
    // The loop's bar lasts 2.2 s; at 96 BPM, four beats last 2.5 s and three 1.9 s. So the way
    // back comes both before and after a full bar of either kind.
    for (const auto& [beats, seconds] : {std::pair(4, 0.3), {4, 1.0}, {4, 3.0}, {3, 1.0}, {3, 2.0}, {3, 3.0}}) {
        SCOPED_TRACE(testing::Message() << beats << " beats, " << seconds);
        band.ticksOfLoop.clear();
        lookAtPatch({beats, 4}, seconds);
        band.play(4 * bar);
        const auto& ticks = band.ticksOfLoop;
        ASSERT_GE(ticks.size(), 3U);
        // No tick may be lost or doubled on the way out and back, and none may shift by more than
        // 4 ms.
        for (size_t i = 1; i < ticks.size(); ++i)
            EXPECT_NEAR(double(ticks[i].frame - ticks[i - 1].frame) / kRate, bar, 0.004);
    }
    band.loop->SetControlValue(Loopback::Play, 0);
    band.play(0.1);
    band.messages.clear();
    lookAtPatch({4, 4}, 1);
    band.play(bar);
    // MIDI clocks are kept in another list, so an empty one here means that neither Stop nor Start
    // was sent.
    EXPECT_EQ(band.messages, std::vector<int>()) << "a drum machine goes on evenly while the loop is off";
}

// For example a song, and cues for the musicians.
TEST(SongTime, beginsForAllSongsOfOnePressWhereverTheEngineIsMeanwhile)
{
    constexpr int steps = 3;  // of a block: the first song, the second one, and the clock
    Band band;
    band.transport.setTempo(300);
    for (int i = 0; i < 2; ++i)
        band.songs.push_back(std::make_unique<Song>(band.transport, 300));
    std::array<std::vector<Heard>, 2> heard;
    // Runs the engine by thirds of a block: steps 0 and 1 process one song each, step 2 ends the
    // block. The numbers go on from call to call, so a press can fall between any two steps.
    const auto playSteps = [&](int first, int end) {
        for (int step = first; step < end; ++step) {
            if (const auto song = size_t(step % steps); song < heard.size())
                band.add(band.process(band.songs[song]->plugIn), heard[song]);
            else
                band.endBlock();
        }
    };
    // 24 cases: with and without a count-in, three places in the block for the first Play, and
    // zero to three steps until the second one.
    for (int i = 0; i < 2 * steps * (steps + 1); ++i) {
        const bool isCountedIn = i % 2 != 0;
        const int before = i / 2 % steps, between = i / 2 / steps;
        SCOPED_TRACE(testing::Message() << isCountedIn << before << between);
        for (const auto& song : band.songs)
            song->set(Playback::Play, 0);
        band.play(0.05);
        for (const auto& song : band.songs) {
            song->set(Playback::ReturnToStart, 1);
            song->set(Playback::CountIn, isCountedIn);
        }
        band.play(0.05);
        heard = {};
        playSteps(0, before);
        {
            // While this lives, both Play commands belong to one press, even if the engine goes
            // through a whole block in between.
            const Press press;
            band.songs[0]->set(Playback::Play, 1);
            playSteps(before, before + between);
            band.songs[1]->set(Playback::Play, 1);
        }
        // About a second of blocks in all. At 300 BPM a bar lasts 0.8 s, so songs with a count-in
        // have begun by then, too.
        playSteps(before + between, int(kRate / kFrames) * steps);
        ASSERT_FALSE(heard[0].empty() || heard[1].empty());
        EXPECT_EQ(heard[0].front().frame, heard[1].front().frame);
    }
}

TEST(SongTime, runsOnWhileALoopOfWholeBarsIsRepeated)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.songs.push_back(std::make_unique<Song>(band.transport, 97.3));
    Song& song = *band.songs.front();
    // The file cannot have exactly two bars of 97.3 BPM, as its length is cut to whole frames. In
    // 300 s it comes round some 60 times, so even one frame lost each time would exceed the 2
    // frames that are allowed.
    song.becomeLoop(2);
    band.transport.setTempo(song.tempo);
    song.set(Playback::Play, 1);
    band.expectOneTime(300, "for five minutes");
    // A single Start shows that the clock runs through the seams and is not started anew at each
    // of them.
    EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
    EXPECT_GT(band.transport.position(), 290 * song.tempo / 60 * kPnTicksPerQuarter);
}

TEST(SongTime, isKeptByLoopsThatJoinOneAnother)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(124);
    for (int i = 0; i < 3; ++i) {
        band.songs.push_back(std::make_unique<Song>(band.transport, 124));
        band.songs.back()->becomeLoop(i == 0 ? 4 : 2);
    }
    const double bar = 240 / 124.0;
    band.songs[0]->set(Playback::Play, 1);
    band.play(1.3 * bar);
    band.songs[1]->set(Playback::Play, 1);
    band.expectOneTime(3.4 * bar, "joined");
    const auto numBeats = band.beatsOfSongs.size();
    // The first loop is heard for all of the 3.4 bars. The second one was pressed at 1.3 bars and
    // begins at 2, so it has 2.7 bars until 4.7. Together these are about 24 beats.
    EXPECT_NEAR(double(numBeats), 4 * (3.4 + 2.7), 2) << "the second one has waited for the bar";
    band.songs[0]->set(Playback::Play, 0);
    band.expectOneTime(3.1 * bar, "the first one has ended");
    // The leader is stopped and the next loop started in the same block. The clock must run on
    // until the new one gets its bar.
    band.songs[1]->set(Playback::Play, 0);
    band.songs[2]->set(Playback::Play, 1);
    band.expectOneTime(3 * bar, "replaced");
    band.songs[1]->set(Playback::Play, 1);
    band.play(0.1 * bar);
    // The leader ends when its successor has been pressed but still waits for its bar. The clock
    // may not stop in between.
    band.songs[2]->set(Playback::Play, 0);
    band.expectOneTime(3 * bar, "replaced before it has begun");
    EXPECT_EQ(band.messages, std::vector<int>({midi::Start})) << "outside instruments have played on";
    band.songs[0]->set(Playback::Play, 1);
    band.play(1.4 * bar);
    band.songs[1]->set(Playback::ReturnToStart, 1);
    band.play(0.01);
    band.expectOneTime(3 * bar, "the leader was sent back");
    for (const auto& song : band.songs)
        song->set(Playback::Play, 0);
    band.play(0.1);
    EXPECT_FALSE(band.transport.isPlaying());
    EXPECT_EQ(band.messages.back(), midi::Stop);
}

TEST(SongTime, runsOnWithALoopThatHasJoinedTheClickWhenASongEnds)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(124);
    for (int i = 0; i < 2; ++i)
        band.songs.push_back(std::make_unique<Song>(band.transport, 124));
    band.songs[0]->becomeLoop(2);
    const double bar = 240 / 124.0;
    // Here the clock was running before the loop, which has to join it at a bar.
    band.transport.start(true);
    band.play(0.6 * bar);
    band.songs[0]->set(Playback::Play, 1);
    band.expectOneTime(3.4 * bar, "joined");
    band.transport.setTempoAfterSong(131);
    band.expectOneTime(3 * bar, "in a patch with another tempo");
    band.transport.setTempoAfterSong(124);
    // This song takes the clock for 2.2 bars and ends inside a bar. The loop then has to get it
    // back without a break.
    band.songs[1]->set(Playback::Play, 1);
    band.play(2.2 * bar);
    band.songs[1]->set(Playback::Play, 0);
    band.play(0.1);
    band.expectOneTime(3 * bar, "the song has ended");
    EXPECT_TRUE(band.transport.isPlaying());
}

TEST(SongTime, isKeptByLoopsWhenTheEngineStartsAnewInTheNextPatch)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(100);
    for (int i = 0; i < 2; ++i) {
        band.songs.push_back(std::make_unique<Song>(band.transport, 100));
        band.songs[size_t(i)]->becomeLoop(1);
        band.songs[size_t(i)]->set(Playback::Play, 1);
        band.play(2.7);
    }
    band.transport.setTempoAfterSong(125);  // as the next patch does
    for (auto& song : band.songs) {
        auto next = std::make_unique<Song>(band.transport, 100);
        next->becomeLoop(1);
        // Has to happen before the former song is destroyed below. The transport knows its leader
        // by the address of the host and would otherwise keep one that is gone.
        band.transport.replaceLeader(static_cast<CHost*>(&song->host), static_cast<CHost*>(&next->host));
        // Hands over what the former plug-in was playing, so the new one goes on from there
        // instead of waiting for a bar.
        next->plugIn.playOn(song->plugIn.playing());
        song = std::move(next);
    }
    band.play(0.1);
    // The 125 of the next patch must still wait, as the loops have played through the change of
    // engines.
    EXPECT_EQ(band.transport.tempo, 100);
    band.expectOneTime(5, "both play on");
}

TEST(SongTime, staysWhenALoopThatIsSentBackOutlivesTheLeader)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(124);
    for (int i = 0; i < 2; ++i) {
        band.songs.push_back(std::make_unique<Song>(band.transport, 124));
        band.songs.back()->becomeLoop(2);
    }
    const double bar = 240 / 124.0;
    band.songs[0]->set(Playback::Play, 1);
    band.play(0.5 * bar);
    band.songs[1]->set(Playback::Play, 1);
    band.play(4.7 * bar);
    // Sent back at about 5.2 bars, it becomes the last one left 0.1 bars later, when the leader
    // ends. The clock has to go on in the same bars and without a second Start.
    band.songs[1]->set(Playback::ReturnToStart, 1);
    band.play(0.1 * bar);
    band.songs[0]->set(Playback::Play, 0);
    band.expectOneTime(3 * bar, "sent back");
    EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
}

TEST(SongTime, isFollowedWithoutAClickByALoopThatStopsAtOnce)
{
    Band band;
    band.transport.setTempo(124);
    Song loop(band.transport, 124);
    // A constant level in place of ticks, so that any break in the sound shows as a step from one
    // sample to the next.
    loop.host.files["song"] = {Samples(size_t(480 / 124.0 * kRate), 0.5F)};
    ASSERT_EQ(loop.plugIn.SetUsedFiles({"song"}), 0);
    loop.set(Playback::Cycle, 1);
    band.transport.start(true);
    band.play(0.1);
    loop.set(Playback::Play, 1);
    float last = 0, largestStep = 0;
    const auto play = [&](int blocks) {
        for (int i = 0; i < blocks; ++i) {
            // `exchange` returns the sample before and keeps this one, also from one block to the
            // next.
            for (const float sample : band.process(loop.plugIn))
                largestStep = std::max(largestStep, std::abs(sample - std::exchange(last, sample)));
            band.play(double(kFrames) / kRate);
            EXPECT_TRUE(eventually([&] { return loop.plugIn.isReadAhead(); }));
        }
    };
    play(1000);
    EXPECT_EQ(last, 0.5F);
    // The beginning of the loop is not judged. From here the clock starts anew, which moves the
    // loop, and one block later Play is switched off, when a fade of that jump may still be under
    // way.
    largestStep = 0;
    band.transport.start(true);
    play(1);
    loop.set(Playback::Play, 0);
    play(100);
    EXPECT_EQ(last, 0);
    // A hard cut from the level of 0.5 would be a step of 0.5. A fade must stay below a tenth of
    // that.
    EXPECT_LT(largestStep, 0.05F);
}

namespace {

// A drum machine whose clock the transport follows.
struct DrumMachine {
    DrumMachine(Band& ownBand, double ownTempo) : band(ownBand) { setTempo(ownTempo); }
    void setTempo(double bpm)
    {
        // The transport is told the tempo as well as being sent the clocks. MIDI has 24 clocks to
        // a quarter, so at 120 BPM they are kRate / 48 frames apart.
        band.transport.setTempo(bpm);
        perClock = 60 * kRate / bpm / 24;
    }
    void start()
    {
        next = double(band.now);
        number = 0;
        begins = true;
    }
    void stop()
    {
        // With -1 `play` sends no clocks, while time goes on for the band.
        number = -1;
        band.transport.stop();
    }
    // After Continue, its first clock is late.
    void pause(double seconds)
    {
        // Kept here because `stop` overwrites it. After the pause the machine counts on from the
        // same clock, 15 ms late, instead of from the beginning.
        const int before = number;
        stop();
        play(seconds);
        band.transport.start(false);
        play(0.015);
        next = double(band.now);
        number = before;
        begins = true;
    }
    void play(double seconds)
    {
        for (const int64_t end = band.now + int64_t(seconds * kRate); band.now < end;) {
            // The clocks of a block are handed over before it is processed, with their offset in
            // it and their beat. `begins` is true for the first one after a start. `next` is a
            // double, so that parts of a frame are not lost.
            for (; number >= 0 && next < double(band.now + kFrames); next += perClock, ++number) {
                band.transport.followOutside(
                    int32_t(int64_t(next) - band.now), number / 24.0, std::exchange(begins, false));
                // 24 clocks make a beat and 96 a bar of four, counted from the machine's start.
                if (number % 24 == 0)
                    beats.push_back({int64_t(next), number % 96 == 0});
            }
            band.play(double(kFrames) / kRate);
        }
    }
    void expectSongsOnBeat(double seconds, const std::string& when)
    {
        SCOPED_TRACE(when);
        beats.clear();
        band.beatsOfSongs.clear();
        play(seconds);
        EXPECT_GT(band.beatsOfSongs.size(), 4U);
        // What a song plays must lie within 4 ms of a beat at the same place in the bar. A beat
        // without a song is not an error here, so the number of ticks is checked first, in case
        // the song is silent.
        for (const auto& heard : band.beatsOfSongs) {
            EXPECT_TRUE(std::ranges::any_of(beats, [&](const Heard& beat) {
                return beat.isFirst == heard.isFirst && std::abs(beat.frame - heard.frame) < 0.004 * kRate;
            })) << double(heard.frame - band.now) / kRate;
        }
    }

    Band& band;
    double perClock = 0;
    double next = 0;  // the frame of the next clock
    int number = -1;  // of the next clock; stopped: -1
    bool begins = false;
    std::vector<Heard> beats;
};

}  // namespace

TEST(SongTime, isFoundAgainWhenTheOutsideClockStartsAnewOrHadAnotherTempo)
{
    for (const bool isLoop : {true, false}) {
        SCOPED_TRACE(isLoop);
        Band band;
        band.songs.push_back(std::make_unique<Song>(band.transport, 124));
        Song& song = *band.songs.front();
        if (isLoop)
            song.becomeLoop(4);
        DrumMachine machine(band, 124);
        machine.start();
        machine.play(1.2);
        song.set(Playback::Play, 1);
        machine.play(2);
        machine.expectSongsOnBeat(8, "started");
        // Pauses below and above a bar of 1.94 s. `start` begins with beat 0, while `pause` goes
        // on inside the bar, so the song has to find two different places within 20 ms.
        for (const double pause : {0.31, 1.47, 3.1}) {
            machine.stop();
            machine.play(pause);
            machine.start();
            machine.play(0.02);
            machine.expectSongsOnBeat(4, "after a new start");
            machine.pause(pause);
            machine.play(0.02);
            machine.expectSongsOnBeat(4, "after a pause");
        }
        if (!isLoop)
            continue;
        for (const double tempo : {126.0, 121.0}) {
            machine.setTempo(tempo);
            // What is heard at the other tempo is not judged. The 8 s after it are a little more
            // than one round of the loop, 7.74 s, by the end of which it must be in step again.
            machine.play(20);
            machine.setTempo(124);
            machine.play(8);
            machine.expectSongsOnBeat(16, "after another tempo");
        }
        // At 124.2 BPM four bars last 7.73 s, but the loop has 7.74 s, so some 12 ms have to go in
        // each round. The 32 beats below are two rounds, and a tick lost or doubled would change
        // their number.
        machine.setTempo(124.2);
        machine.play(8);
        band.beatsOfSongs.clear();
        machine.play(32 * 60 / 124.2);
        EXPECT_EQ(band.beatsOfSongs.size(), 32U) << "none is lost or doubled at the seam";
    }
}

TEST(SongTime, doesNotBeginWithoutTheOutsideClockThatWasStopped)
{
    for (const bool countsIn : {false, true}) {
        Band band;
        band.songs.push_back(std::make_unique<Song>(band.transport, 124));
        Song& song = *band.songs.front();
        song.set(Playback::CountIn, countsIn);
        DrumMachine machine(band, 124);
        machine.start();
        machine.play(0.3);
        song.set(Playback::Play, 1);
        machine.play(0.3);
        // At about 0.6 s, before the bar at 1.94 s for which the song is waiting.
        machine.stop();
        machine.play(5);
        EXPECT_TRUE(band.beatsOfSongs.empty()) << "a false start of the band";
        machine.start();
        machine.play(1);
        // The song is still waiting and begins with the machine's first bar. With a count-in that
        // bar is counted instead, so nothing is heard of the song after 1 s.
        EXPECT_EQ(band.beatsOfSongs.empty(), countsIn) << "only a count-in takes the first bar";
        machine.play(1);
        machine.expectSongsOnBeat(4, "the next start");
    }
}

TEST(SongTime, beginsWithTheOutsideClockThatHasJustStarted)
{
    Band band;
    band.songs.push_back(std::make_unique<Song>(band.transport, 124));
    DrumMachine machine(band, 124);
    machine.start();
    machine.play(0.03);
    // Pressed 30 ms after Start, it counts for the bar that has just begun. Otherwise the song
    // would wait for the next one, 1.94 s after the start.
    band.songs.front()->set(Playback::Play, 1);
    machine.play(0.1);
    machine.expectSongsOnBeat(4, "the machine's message for Play comes after its Start");
    EXPECT_LT(band.beatsOfSongs.front().frame, 0.6 * kRate);
}

// Clocks arrive a little early or late. The first drum hit of a song must be as loud as the others.
TEST(SongTime, beginsWithTheFirstSampleOnTheBarOfAnOutsideClock)
{
    for (const double tempo : {123.9, 124.1}) {
        Band band;
        band.songs.push_back(std::make_unique<Song>(band.transport, 124));
        DrumMachine machine(band, 124);
        machine.start();
        machine.play(1.2);
        band.songs.front()->set(Playback::Play, 1);
        machine.play(0.1);
        // Changes while the song waits, so the bar comes a little earlier or later than was
        // foreseen. If the song then began some samples in, its loud first tick would be missing
        // and the first one heard would not be that of a bar.
        machine.setTempo(tempo);
        machine.play(2);
        ASSERT_FALSE(band.beatsOfSongs.empty());
        EXPECT_TRUE(band.beatsOfSongs.front().isFirst) << tempo;
    }
}

// The user has ended the former song with Stop.
TEST(SongTime, isThatOfADrumMachineThatPlaysOnAfterAStop)
{
    for (const double pause : {0.3, 1.1, 1.9}) {
        Band band;
        band.songs.push_back(std::make_unique<Song>(band.transport, 120));
        DrumMachine machine(band, 120);
        machine.start();
        machine.play(4);
        // Stops the transport alone: the machine goes on sending clocks. The song that starts
        // later has to begin on a bar of the machine.
        band.transport.stop();
        machine.play(pause);
        band.songs.front()->set(Playback::Play, 1);
        machine.expectSongsOnBeat(6, "after a stop");
        EXPECT_TRUE(band.beatsOfSongs.front().isFirst);
        // All clocks from here on come 80 ms later, so the machine's bars have moved for good and
        // the song has to follow.
        machine.next += 0.08 * kRate;
        machine.play(0.5);
        machine.expectSongsOnBeat(4, "the machine has paused to load a pattern");

        band.songs.front()->set(Playback::Play, 0);
        machine.stop();
        machine.play(1);
        band.songs.front()->set(Playback::Play, 1);
        band.songs.front()->set(Playback::ReturnToStart, 1);
        machine.play(0.3);
        machine.start();
        // Clock 82 of 96 is 14 clocks before the bar, 0.29 s at 120 BPM. The song began without
        // the machine 0.3 s ago and must now move to the machine's place in the bar.
        machine.number = 82;
        machine.expectSongsOnBeat(4, "the machine goes on soon after the song has begun");
    }
}

TEST(SongTime, isThatOfADrumMachineForALoopThatIsRecordedAfterAStop)
{
    Band band;
    band.addLoop();
    DrumMachine machine(band, 120);
    machine.start();
    machine.play(1);
    band.transport.stop();
    machine.play(0.92);
    band.tickForLoop = band.now + std::llround(0.58 * kRate);  // the second beat of its next bar
    // Pressed at 1.92 s, just before the machine's bar at 2 s, and again at 3.87 s, just before
    // the one at 4 s. This makes a take of one bar, though the transport was stopped.
    band.loop->SetControlValue(Loopback::Record, 1);
    machine.play(1.95);
    band.loop->SetControlValue(Loopback::Record, 0);
    machine.play(8);
    ASSERT_GE(band.ticksOfLoop.size(), 3U);
    for (const auto& tick : band.ticksOfLoop) {
        const auto beat = std::ranges::find_if(
            machine.beats, [&](const Heard& each) { return std::abs(each.frame - tick.frame) < 0.01 * kRate; });
        ASSERT_NE(beat, machine.beats.end());
        // Here the beats of the machine take the place of clicks: the one before the tick must be
        // the first of a bar.
        EXPECT_TRUE(beat > machine.beats.begin() && (beat - 1)->isFirst);
    }
}

TEST(SongTime, beginsAtOnceSoonAfterADrumMachineHasStopped)
{
    Band band;
    band.songs.push_back(std::make_unique<Song>(band.transport, 100));
    DrumMachine machine(band, 120);
    machine.start();
    machine.play(4);
    band.transport.followOutside(0, machine.number / 24.0, false);  // the last clock comes together with Stop
    machine.stop();
    machine.play(0.1);
    // The machine has stopped, so its bars no longer count. If they did, the song would wait for
    // the next one, almost 2 s away, and nothing would be heard in 0.1 s.
    band.songs.front()->set(Playback::Play, 1);
    machine.play(0.1);
    EXPECT_FALSE(band.beatsOfSongs.empty());
}

TEST(SongTime, comesBackToADrumMachineWhoseTempoIsOnlyMeasured)
{
    Band band;
    band.songs.push_back(std::make_unique<Song>(band.transport, 120));
    DrumMachine machine(band, 120);
    machine.start();
    machine.play(1);
    // The transport now takes the tempo for 120.09 while the clocks come at 120. Over 20 s this is
    // an error of 15 ms, more than the 4 ms allowed, so the tempo alone cannot keep the song in
    // step.
    band.transport.setTempo(120.09);
    band.songs.front()->set(Playback::Play, 1);
    machine.play(2.1);
    for (int marker = 0; marker < 2; ++marker) {
        band.songs.front()->set(Playback::NextMarker, 1);
        machine.play(2.1);
    }
    machine.expectSongsOnBeat(4, "after a jump to a marker");
    machine.play(20);
    // The machine sends its clocks throughout this stop, so the song has to return to bars that
    // have moved on meanwhile.
    band.transport.stop();  // as for a look at the layout
    machine.play(1.3);
    band.transport.start(false);
    machine.play(0.1);
    machine.expectSongsOnBeat(4, "late in the song");
    band.songs.front()->set(Playback::Play, 0);
    machine.play(0.7);
    band.songs.front()->set(Playback::Play, 1);
    machine.play(2.1);
    machine.expectSongsOnBeat(3, "stopped, and continued");
    machine.setTempo(110);
    machine.play(2.3);
    machine.setTempo(120);
    machine.start();
    machine.play(0.1);
    machine.expectSongsOnBeat(4, "the machine had another tempo");
}

TEST(SongTime, isThatOfAnOutsideClock)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(150);
    band.songs.push_back(std::make_unique<Song>(band.transport, 97.3));
    Song& song = *band.songs.front();
    const int64_t start = band.now;
    // The clocks are sent by hand here and not by a DrumMachine, which would tell the transport
    // the right tempo from the start. This way it has 150 BPM for the first two beats, 48 clocks,
    // while they come at 97.3.
    const double perClock = 60 * kRate / song.tempo / 24;
    int number = 0;
    const auto play = [&](double seconds) {
        for (const int64_t end = band.now + int64_t(seconds * kRate); band.now < end;) {
            // Each clock is worked out from its number and the start, so the rounding to frames
            // does not add up over the test.
            for (; start + int64_t(number * perClock) < band.now + kFrames; ++number)
                band.transport.followOutside(
                    int32_t(start + int64_t(number * perClock) - band.now), number / 24.0, number == 0);
            if (number == 48)
                band.transport.setTempo(song.tempo);
            band.play(double(kFrames) / kRate);
        }
    };
    play(5);
    song.set(Playback::Play, 1);
    // Five and a half beats, so the song is stopped inside a bar. The clock belongs to the outside
    // machine and must run on, which is why a single Start is expected at the end.
    play(5.5 * 60 / song.tempo);
    song.set(Playback::Play, 0);  // a false start
    play(0.7);
    song.set(Playback::Play, 1);
    play(1000 / song.tempo);
    for (int marker = 0; marker < 2; ++marker) {
        song.set(Playback::NextMarker, 1);
        play(480 / song.tempo);
    }
    band.clicks.clear();
    band.beatsOfSongs.clear();
    play(10);
    for (const auto& click : band.clicks) {
        // The place in beats since the first clock, a whole number if all is in step. At 97.3 BPM
        // a beat lasts 0.62 s, so 0.002 beats allow the clicks 1.2 ms, and 0.005 allow the song 3
        // ms.
        const double beat = double(click.frame - start) / (24 * perClock);
        EXPECT_NEAR(beat, std::round(beat), 0.002);
        EXPECT_EQ(click.isFirst, std::llround(beat) % 4 == 0);
    }
    ASSERT_GT(band.beatsOfSongs.size(), 12U);
    for (const auto& each : band.beatsOfSongs) {
        const double beat = double(each.frame - start) / (24 * perClock);
        EXPECT_NEAR(beat, std::round(beat), 0.005) << "the song has begun on a bar";
        EXPECT_EQ(each.isFirst, std::llround(beat) % 4 == 0);
    }
    EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
}
