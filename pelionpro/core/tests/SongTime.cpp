// Songs, loops, click and MIDI clock have one time, whatever starts, stops and jumps. The plug-ins and the transport
// run as in the engine, but without its threads, so that every sample is known.
#include <algorithm>
#include <cmath>
#include <memory>

#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "pelionpro/core/Time/Transport.h"
#include "platform/midi/Midi.h"

namespace {

constexpr int32_t kFrames = 128;

struct ClockedHost : LoopHost {
    explicit ClockedHost(pelion::Transport& ownTransport) : transport(ownTransport) {}
    KxDSPSongClock* GetSongClock() override { return &transport; }
    pelion::Transport& transport;
};

// Has a short tick on each beat, the first of a bar twice as loud.
Samples songOf(double seconds, double tempo)
{
    Samples samples(size_t(seconds * kRate));
    for (int beat = 0;; ++beat) {
        const auto frame = size_t(std::llround(beat * 60 * kRate / tempo));
        if (frame >= samples.size())
            return samples;
        samples[frame] = beat % 4 == 0 ? 1 : 0.5F;
    }
}

struct Song {
    Song(pelion::Transport& transport, double ownTempo) : host(transport), tempo(ownTempo)
    {
        const auto atBar = [&](double bar) { return std::llround(bar * 240 * kRate / tempo); };
        host.files["song"] = {songOf(60, tempo), {{"Verse", atBar(4)}, {"Chorus", atBar(9)}, {"Shout", atBar(12.3)}}};
        plugIn.SetHost(&host);
        plugIn.SetSampleRate(float(kRate));
        EXPECT_EQ(plugIn.SetUsedFiles({"song"}), 0);
        EXPECT_TRUE(eventually([&] { return plugIn.isReadAhead(); }));
        set(Playback::Sync, 1);
    }
    void set(int32_t control, int32_t value) { plugIn.SetControlValue(control, value); }

    ClockedHost host;
    const double tempo;
    Playback plugIn;
};

struct Heard {
    int64_t frame = 0;
    bool isFirst = false;  // of its bar
};

struct Band {
    // Plays on. All that is heard is added to the lists.
    void play(double seconds)
    {
        for (const int64_t end = now + int64_t(seconds * kRate); now < end; now += kFrames) {
            for (const auto& song : songs)
                add(process(song->plugIn), beatsOfSongs);
            if (loop)
                add(process(*loop, tickForLoop), ticksOfLoop);
            for (const auto& beat : {transport.advance(kFrames, kRate, int32_t(now))}) {
                if (beat && (beat->isCountIn || transport.isMetronomeOn()))
                    clicks.push_back({now + beat->frame, beat->isFirst});
            }
            while (const auto pulse = transport.takePulse()) {
                const int64_t frame = now + kFrames - pulse->framesAgo;
                if (pulse->status == midi::Clock)
                    clocks.push_back(frame);
                else
                    messages.push_back(pulse->status);
            }
            for (const auto& song : songs)
                EXPECT_TRUE(eventually([&] { return song->plugIn.isReadAhead(); }));
        }
    }
    template <typename PlugIn>
    std::array<float, kFrames> process(PlugIn& plugIn, int64_t tickAt = -1) const
    {
        std::array<float, kFrames> left {};
        if (tickAt >= now && tickAt < now + kFrames)
            left[size_t(tickAt - now)] = 1;
        std::array<float, kFrames> right = left;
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
        SCOPED_TRACE(when);
        beatsOfSongs.clear();
        clicks.clear();
        clocks.clear();
        play(seconds);
        ASSERT_GT(beatsOfSongs.size(), 2U);
        const auto nearest = [](int64_t frame, const auto& list, auto frameOf) {
            int64_t smallest = INT64_MAX;
            for (const auto& each : list)
                smallest = std::min(smallest, std::abs(frameOf(each) - frame));
            return smallest;
        };
        for (const auto& beat : beatsOfSongs) {
            EXPECT_LE(
                nearest(beat.frame, clicks,
                    [&](const Heard& click) { return click.isFirst == beat.isFirst ? click.frame : INT64_MAX / 2; }),
                2)
                << "the click, " << double(beat.frame - now) / kRate;
            EXPECT_LE(nearest(beat.frame, clocks, [](int64_t clock) { return clock; }), 2) << "the clock";
        }
        EXPECT_LE(clicks.size(), beatsOfSongs.size() + 1) << "no others";
    }

    pelion::Transport transport;
    std::vector<std::unique_ptr<Song>> songs;
    ClockedHost loopHost {transport};
    std::unique_ptr<Loopback> loop;
    int64_t tickForLoop = -1;  // frame at which its input has a tick
    std::vector<Heard> ticksOfLoop;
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
    for (int i = 0; i < 12; ++i)
        band.songs.push_back(std::make_unique<Song>(band.transport, 66 + 7.7 * i));
    for (size_t i = 0; i < band.songs.size(); ++i) {
        Song& song = *band.songs[i];
        const double bar = 240 / song.tempo;
        SCOPED_TRACE(testing::Message() << "song " << i << ", tempo " << song.tempo);
        band.transport.setTempoAfterSong(song.tempo);
        band.messages.clear();
        song.set(Playback::Play, 1);
        band.expectOneTime(2.4 * bar, "started");
        EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
        song.set(Playback::Play, 0);
        band.play(0.37);
        EXPECT_FALSE(band.transport.isPlaying());
        song.set(Playback::Play, 1);
        band.expectOneTime(2 * bar, "started again");
        song.set(Playback::ReturnToStart, 1);
        band.expectOneTime(1.6 * bar, "sent back");
        song.set(Playback::NextMarker, 1);
        band.expectOneTime(1.3 * bar, "sent to a marker");
        band.transport.setTempoAfterSong(song.tempo + 31);
        band.expectOneTime(1.2 * bar, "left");
        band.transport.setTempoAfterSong(song.tempo);
        band.expectOneTime(1.2 * bar, "come back to");
        band.transport.stop();
        band.play(0.3);
        band.transport.start(true);
        band.play(0.1);
        band.expectOneTime(1.5 * bar, "the clock was stopped");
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
        band.play(0.9 * bar);
        EXPECT_EQ(band.clicks.size(), 4U);
        EXPECT_EQ(band.messages, std::vector<int>()) << "MIDI Start comes with the song";
        band.expectOneTime(2 * bar, "counted in");
        EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
        song.set(Playback::Play, 0);
        band.play(0.2);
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
            band.transport.tempoOfSongs = 128;
            band.transport.setTempo(79.4);
            if (isClockPlaying)
                band.transport.start(true);
            band.play(1.3);
            band.songs[0]->set(Playback::CountIn, isCountedIn);
            band.songs[0]->set(Playback::Play, 1);
            if (isCountedIn)
                band.play((isClockPlaying ? 2 : 1) * 240 / 128.0 + 0.1);
            band.expectOneTime(4, "played");
            EXPECT_EQ(band.transport.tempo, 128);
        }
    }
}

TEST(SongTime, isAgainThatOfTheFirstSongAfterAFalseStartOfTheNext)
{
    Band band;
    band.transport.setMetronomeOn(true);
    for (const double tempo : {100.0, 133.0, 77.0})
        band.songs.push_back(std::make_unique<Song>(band.transport, tempo));
    band.transport.setTempo(100);
    band.songs[0]->set(Playback::Play, 1);
    band.play(1.3);
    band.transport.setTempoAfterSong(133);  // as the next patch does
    band.songs[1]->set(Playback::Play, 1);
    band.play(0.8);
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
    EXPECT_EQ(band.transport.tempo, 133);
}

TEST(SongTime, isAlsoThatOfLoops)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.songs.push_back(std::make_unique<Song>(band.transport, 113));
    Song& song = *band.songs.front();
    const double bar = 240 / song.tempo;
    band.transport.setTempo(song.tempo);
    band.loop = std::make_unique<Loopback>();
    const auto set = [&](int32_t control, int32_t value) { band.loop->SetControlValue(control, value); };
    band.loop->SetHost(&band.loopHost);
    band.loop->SelectConfiguration(1);
    band.loop->SetSampleRate(float(kRate));
    ASSERT_EQ(band.loop->Start(), 0);
    set(Loopback::Sync, 1);

    const int64_t start = band.now;
    song.set(Playback::Play, 1);
    band.play(0.4 * bar);
    set(Loopback::Record, 1);
    band.tickForLoop = start + std::llround(bar * 1.25 * kRate);
    band.play(1.4 * bar);
    set(Loopback::Record, 0);
    band.play(0.5 * bar);
    ASSERT_EQ(band.loop->GetControlValue(Loopback::Play), 1);
    band.tickForLoop = -1;
    const auto expectSecondBeats = [&](const std::string& when) {
        band.play(0.05);
        band.ticksOfLoop.clear();
        band.clicks.clear();
        band.play(3 * bar);
        ASSERT_GE(band.ticksOfLoop.size(), 2U) << when;
        for (const auto& tick : band.ticksOfLoop) {
            const auto click = std::ranges::find_if(
                band.clicks, [&](const Heard& each) { return std::abs(each.frame - tick.frame) <= 2; });
            ASSERT_NE(click, band.clicks.end()) << when;
            EXPECT_TRUE(click > band.clicks.begin() ? (click - 1)->isFirst : !click->isFirst) << when;
        }
    };
    expectSecondBeats("recorded");
    song.set(Playback::NextMarker, 1);
    expectSecondBeats("the song has jumped");
    band.play(0.37 * bar);
    song.set(Playback::ReturnToStart, 1);
    expectSecondBeats("the song begins anew");
    set(Loopback::Play, 0);
    band.play(0.21 * bar);
    set(Loopback::Play, 1);
    expectSecondBeats("the loop was stopped");
    band.play(0.6 * bar);
    set(Loopback::ReturnToStart, 1);
    expectSecondBeats("the loop was sent back");
}

TEST(SongTime, runsOnWhileALoopOfWholeBarsIsRepeated)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.songs.push_back(std::make_unique<Song>(band.transport, 97.3));
    Song& song = *band.songs.front();
    song.host.files["song"] = {songOf(480 / song.tempo, song.tempo)};
    ASSERT_EQ(song.plugIn.SetUsedFiles({"song"}), 0);
    band.transport.setTempo(song.tempo);
    song.set(Playback::Cycle, 1);
    song.set(Playback::Play, 1);
    band.expectOneTime(300, "for five minutes");
    EXPECT_EQ(band.messages, std::vector<int>({midi::Start}));
    EXPECT_GT(band.transport.position(), 290 * song.tempo / 60 * kPnTicksPerQuarter);
}

TEST(SongTime, isThatOfAnOutsideClock)
{
    Band band;
    band.transport.setMetronomeOn(true);
    band.transport.setTempo(150);
    band.songs.push_back(std::make_unique<Song>(band.transport, 97.3));
    Song& song = *band.songs.front();
    const int64_t start = band.now;
    const double perClock = 60 * kRate / song.tempo / 24;
    int number = 0;
    const auto play = [&](double seconds) {
        for (const int64_t end = band.now + int64_t(seconds * kRate); band.now < end;) {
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
