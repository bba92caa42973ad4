// Two singers record, overdub, stop and clear loops at random, with and without Sync, while the clock starts and stops
// and patches change its tempo. What was sung must be heard again at its place in the loop, at the same level and
// without a click, and a loop may only skip to come back to the song's bars. No moment of the input sounds like another
// one.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=2000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomLoops.cpp
#include <random>

#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/tests/Controllers/Dice.h"
#include "corvina/tests/Controllers/FewestSteps.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Press.h"
#include "frameworks/KxDSP/tests/Loops/LoopHost.h"
#include "pelionpro/core/Project/PnProject.h"

namespace {

constexpr double rate = 8000;         // few samples, to be quick
constexpr double late = 0.15 * rate;  // Record is still meant for the bar that has begun
constexpr double shortest = 0.25 * rate;
constexpr int64_t fade = 60;  // longer than any of the plug-in's
constexpr double inaudible = 0.003 * rate;

float sung(int singer, int64_t frame)
{
    double sound = 0;
    for (const double frequency : {31.7, 53.9, 83.3, 127.1})
        sound += std::sin(2 * std::numbers::pi * (frequency + 7 * singer) * double(frame) / rate);
    return float(0.1 * sound);
}

// The bars that a looper keeps. None without Sync, or while the clock stands still.
struct Bars {
    int64_t now = 0;
    double length = 0;
    double sinceLast = 0;

    explicit operator bool() const { return length > 0; }
    int64_t next() const { return now + std::llround(length - sinceLast); }
    int64_t nearest() const { return sinceLast <= late ? now - std::llround(sinceLast) : next(); }
};

// ---- The model: what a musician expects of a looper

struct Phrase {
    int singer = 0;
    std::vector<float> tape {};
    std::vector<bool> isFading {};  // where takes begin and end
    int64_t origin = 0;             // when the first frame of the tape was played
    double sinceBar = 0;            // frames from a bar of the song to that
    int layers = 1;
    bool plays = false;
    bool records = false;                     // Record is on
    std::optional<int64_t> begin {}, end {};  // of the take
    bool isBeforeSong = false;                // the first take has begun without bars
    bool isLater = false;                     // the take is being added to the loop
    bool waitsForClock = false;
    int64_t stopped = 0;  // when Play was switched off

    bool isFirstTake() const { return tape.empty() && begin; }
    size_t place(int64_t frame) const
    {
        const auto length = int64_t(tape.size());
        return size_t(((frame - origin) % length + length) % length);
    }
    void add(int64_t from, int64_t to)
    {
        for (int64_t i = from; i < to; ++i)
            tape[place(i)] += sung(singer, i);
    }
    void fadeAt(int64_t frame)
    {
        for (int64_t i = frame - fade; i < frame + fade; ++i)
            isFading[place(i)] = true;
    }
    void endTake()
    {
        begin.reset();
        end.reset();
        isLater = waitsForClock = false;
    }

    void pressRecord(int64_t at, const Bars& bars, bool othersPlay)
    {
        records = !records;
        if (records && begin) {  // it was about to end, and goes on
            end.reset();
        } else if (records) {
            waitsForClock = !bars && tape.empty() && othersPlay;
            isBeforeSong = !bars && !waitsForClock;
            begin = waitsForClock ? INT64_MAX : bars ? bars.nearest() : at;
        } else if (*begin >= at) {
            endTake();
        } else if (!tape.empty()) {
            end = bars && double(bars.next() - bars.now) < bars.length / 2 ? bars.next() : bars.now;
        } else if (const auto length = double(at - *begin); bars) {
            end = *begin + std::llround(std::max(std::round(length / bars.length), 1.0) * bars.length);
        } else if (length < shortest) {
            endTake();
        } else {
            end = at;
        }
    }
    void pressPlay(int64_t now)
    {
        plays = !plays;
        if (plays) {
            origin += now - stopped;
            return;
        }
        stopped = now;
        records = false;
        if (isLater)
            fadeAt(now);
        endTake();
    }
    // Start, or another tempo, can move the bar for which a take waits. A first take that was begun a bit ahead of the
    // song begins anew with it.
    void follow(const Bars& bars, bool hasStarted, int64_t startOfSong)
    {
        const auto hasMoved = [&](const auto& bar) {
            return bar && *bar > bars.now
                && std::abs(std::remainder(double(bars.next() - *bar), bars.length)) > inaudible;
        };
        if (hasStarted && isFirstTake() && *begin < startOfSong && double(bars.now - *begin) < bars.length / 2) {
            if (end)
                *end += startOfSong - *begin;
            begin = startOfSong;
            isBeforeSong = false;
        }
        if (std::exchange(waitsForClock, false) || hasMoved(begin))
            begin = bars.nearest();
        if (isLater && hasMoved(end))
            end = bars.nearest();
    }
    void closeLoop(const Bars& bars, bool othersPlay)
    {
        sinceBar = bars && isBeforeSong && othersPlay ? bars.sinceLast - double(bars.now - *begin) : 0;
        tape.assign(size_t(*end - *begin), 0);
        isFading.assign(tape.size(), false);
        origin = *begin;
        add(*begin, *end);
        fadeAt(*begin);
        endTake();
        plays = true;
    }
};

// ---- The program

struct Looper : LoopHost {
    Looper(KxDSPSongClock& ownClock, int singer) : clock(ownClock), phrase {.singer = singer} { load(); }
    void load()
    {
        plugIn.emplace();
        plugIn->SetHost(this);
        plugIn->SelectConfiguration(1);
        plugIn->SetSampleRate(float(rate));
        EXPECT_EQ(plugIn->Start(), 0);
    }
    KxDSPSongClock* GetSongClock() override { return &clock; }
    bool isOn(int32_t control) const { return plugIn->GetControlValue(control) > 0; }
    void toggle(int32_t control) { plugIn->SetControlValue(control, !isOn(control)); }
    double tempoOfLoop() const { return 40 + 200.0 * plugIn->GetControlValue(Loopback::Tempo) / 2'000'000; }

    KxDSPSongClock& clock;
    std::optional<Loopback> plugIn;
    Phrase phrase;
    float level = 1;
    bool mayJump = false;
    int64_t mayFollowUntil = 0;  // after a layer, the loop goes where the others have followed the song meanwhile
    uint32_t jumps = 0;      // of the song
    int64_t fadesUntil = 0;  // after a press
    float last = 0;          // heard
};

class Gig : MappedConcert {
public:
    explicit Gig(unsigned seed) : m_frames(std::array {16, 50, 100, 340}[seed % 4])
    {
        for (size_t i = 0; i < m_patches.size(); ++i) {
            const auto& node = m_patches[i]->engineNode();
            node->setHasTempo(true);
            node->setTempo(i == 2 ? 160 : 200);
            node->setHasTimeSignature(true);
            node->setTimeSignature({i == 2 ? 3 : 4, 2});
        }
        changeTo(m_patches[0]);
        play(0.5);
    }

    // Returns what is wrong, or "".
    std::string faultOf(std::vector<Dice> steps)
    {
        for (auto& dice : steps) {
            act(dice);
            play(std::array {0.02, 0.1, 0.5, 1.0, 2.0, 4.0}[size_t(dice.below(6))] * (1 + dice.below(100) / 100.0));
            if (!m_fault.empty())
                return m_fault + '\n' + m_log.toStdString();
        }
        return "";
    }

private:
    pelion::Transport& transport() const { return document.pelionDocument()->transport; }
    void note(const QString& what) { m_log += QString("%1: %2\n").arg(double(m_now) / rate, 0, 'f', 3).arg(what); }
    Bars barsOf(const Looper& looper) const
    {
        const auto song = transport().songPosition(int32_t(m_now));
        if (!looper.isOn(Loopback::Sync) || !song.isPlaying)
            return {m_now};
        const double beat = rate / song.beatsPerSecond();
        return {m_now, song.beatsPerBar * beat, std::fmod(song.beats + 1e-6, song.beatsPerBar) * beat};
    }

    // ---- What the singers do

    void act(Dice& dice)
    {
        const int kind = dice.below(20);
        const int number = dice.below(2);
        const int frame = dice.below(2) * dice.below(m_frames);  // of the next block; 0 for a click on the screen
        Looper& looper = *m_loopers[size_t(number)];
        Phrase& phrase = looper.phrase;
        const FrameOfValues pressed {uint32_t(frame)};
        const auto press = [&](const char* what, int32_t control, int value = 1) {
            note(QString("%1 %2").arg(what).arg(number));
            looper.fadesUntil = m_now + m_frames + 8 * fade;
            looper.plugIn->SetControlValue(control, value);
        };
        switch (kind) {
        case 0: return changePatch(dice.below(m_patches.size()));
        case 1: note("Start"); return transport().start(true);
        case 2: note("Play"); return transport().start(false);
        case 3: note("Stop"); return transport().stop();
        case 4:
            press("Clear", Loopback::Clear);
            phrase = {.singer = number, .layers = phrase.layers};  // they fade out
            return;
        case 5: {
            const int value = dice.below(660);
            looper.level = value == 0 ? 0 : float(std::pow(10, (value / 10.0 - 60) / 20));
            return press("Level", Loopback::Level, value);
        }
        case 6:
            if (!phrase.tape.empty() || phrase.begin)
                return;
            press("Sync", Loopback::Sync, !looper.isOn(Loopback::Sync));
            return play(0.2);  // what was sung before is not remembered
        case 7:
            if (!phrase.plays)
                return;
            press("Return to Start", Loopback::ReturnToStart);
            if (phrase.isLater)
                phrase.fadeAt(m_now);
            phrase.origin = m_now;
            looper.mayJump = true;
            return;
        case 8:
        case 9: return loadAgain(looper, kind == 8);
        case 10:
        case 11:
            if (phrase.tape.empty())
                return;
            press("Play", Loopback::Play, !phrase.plays);
            looper.mayJump = true;
            return phrase.pressPlay(m_now);
        case 12:
            for (const auto& each : m_loopers)  // with one button
                pressRecord(*each, frame);
            return;
        default: return pressRecord(looper, frame);
        }
    }
    void changePatch(int patch)
    {
        note(QString("patch %1").arg(patch));
        changeTo(m_patches[size_t(patch)]);
    }
    void pressRecord(Looper& looper, int frame)
    {
        const Bars bars = barsOf(looper);
        if (bars && std::abs(bars.sinceLast - late) < 3)
            return;  // it could be meant for either bar
        note(QString("Record %1 at frame %2").arg(looper.phrase.singer).arg(frame));
        looper.fadesUntil = m_now + m_frames + 8 * fade;
        looper.toggle(Loopback::Record);
        looper.phrase.pressRecord(m_now + frame, bars, othersPlay(looper));
    }
    bool othersPlay(const Looper& looper) const
    {
        const Looper& other = *m_loopers[size_t(1 - looper.phrase.singer)];
        return looper.isOn(Loopback::Sync) && other.isOn(Loopback::Sync) && other.phrase.plays;
    }
    // As when the audio settings change, or when the saved concert is opened again.
    void loadAgain(Looper& looper, bool playsOn)
    {
        if (looper.phrase.begin)
            return;
        note(QString(playsOn ? "the engine starts anew %1" : "saved and opened %1").arg(looper.phrase.singer));
        const auto state = looper.plugIn->playing();
        const auto settings = looper.plugIn->GetSettings();
        looper.load();
        EXPECT_TRUE(looper.plugIn->SetSettings(settings, 0));
        looper.fadesUntil = m_now + m_frames + 8 * fade;
        looper.last = 0;
        if (playsOn) {
            looper.plugIn->playOn(state);
        } else {
            transport().changeLoop(state.loop, KxDSPSongClock::Loop::Gone);
            looper.phrase.plays = false;
            looper.phrase.origin = looper.phrase.stopped = m_now;
        }
        play(0.2);  // what was sung before is not remembered
    }

    // ---- What they hear

    void play(double seconds)
    {
        for (const int64_t end = m_now + int64_t(seconds * rate); m_now < end && m_fault.empty(); m_now += m_frames) {
            for (const auto& looper : m_loopers) {
                follow(*looper);
                listen(*looper);
                EXPECT_TRUE(eventually([&] { return looper->plugIn->isReadAhead(); }));
                if (std::ranges::count(std::exchange(looper->requests, {}), HostRequest::TakeTempo) > 0)
                    configuration.setTempo(float(looper->tempoOfLoop()));
            }
            transport().advance(m_frames, rate, int32_t(m_now));
            while (transport().takePulse()) {}
            configuration.followOutsideTempo();
        }
    }
    void follow(Looper& looper) const
    {
        const auto song = transport().songPosition(int32_t(m_now));
        const bool hasStarted = std::exchange(looper.jumps, song.jumps) != song.jumps;
        if (const Bars bars = barsOf(looper))
            looper.phrase.follow(bars, hasStarted, m_now - std::llround(song.beats / song.beatsPerSecond() * rate));
    }
    void fail(const Looper& looper, const std::string& what)
    {
        if (m_fault.empty())
            m_fault = "loop " + std::to_string(looper.phrase.singer) + ' ' + what + " at "
                + std::to_string(double(m_now) / rate);
    }
    void listen(Looper& looper)
    {
        Phrase& phrase = looper.phrase;
        const int64_t end = m_now + m_frames;
        std::vector<float> left(static_cast<size_t>(m_frames));
        for (int i = 0; i < m_frames; ++i)
            left[size_t(i)] = sung(phrase.singer, m_now + i);
        auto right = left;
        float* pointers[] = {left.data(), right.data()};
        looper.plugIn->Process({int32_t(m_now), m_frames, pointers, pointers});

        if (phrase.isFirstTake() && phrase.end && *phrase.end < end) {
            phrase.closeLoop(barsOf(looper), othersPlay(looper));
            looper.fadesUntil = std::max(looper.fadesUntil, end + fade);
        }
        const bool begins = !phrase.tape.empty() && phrase.begin && *phrase.begin < end && !phrase.isLater;
        if (begins && !phrase.plays) {
            phrase.pressPlay(std::max(*phrase.begin, m_now));
            looper.mayJump = true;
            looper.fadesUntil = end + fade;
        }
        if (phrase.plays)
            findPlace(looper);
        if (begins) {
            phrase.isLater = true;
            ++phrase.layers;
            phrase.add(*phrase.begin, m_now);
            phrase.fadeAt(*phrase.begin);
        }
        for (int64_t frame = m_now; frame < end; ++frame) {
            const float heard = left[size_t(frame - m_now)] - sung(phrase.singer, frame);
            const size_t place = phrase.plays ? phrase.place(frame) : 0;
            const float expected = phrase.plays ? looper.level * phrase.tape[place] : 0;
            const float loudest = float(phrase.layers) * std::max(looper.level, 1.0F) * 0.4F;
            const bool fades = frame <= looper.fadesUntil || (phrase.plays && phrase.isFading[place]);
            if (!fades && std::abs(heard - expected) > (phrase.plays ? 0.08F * loudest : 1e-4F))
                return fail(looper, "plays " + std::to_string(heard) + ", not " + std::to_string(expected));
            if (std::abs(heard - std::exchange(looper.last, heard)) > 0.1F + 0.2F * loudest)
                return fail(looper, "clicks");
            if (phrase.isLater && frame >= *phrase.begin && !(phrase.end && frame >= *phrase.end)) {
                phrase.tape[place] += sung(phrase.singer, frame);
                phrase.layers += place == 0;
            }
        }
        if (phrase.isLater && phrase.end && *phrase.end < end) {
            phrase.fadeAt(std::max(*phrase.end, m_now));
            phrase.endTake();
            looper.mayFollowUntil = end + m_frames + 2 * fade;
        }
    }
    // Loops go on evenly, or where they were stopped. With Sync, they come back to the song's bars.
    void findPlace(Looper& looper)
    {
        Phrase& phrase = looper.phrase;
        if (phrase.isLater && !looper.mayJump)
            return;
        const int64_t end = m_now + m_frames;
        const auto state = looper.plugIn->playing();
        if (!state.isSounding)
            return fail(looper, "does not play");
        const auto way =
            std::llround(std::remainder(state.seconds * rate - double(phrase.place(end)), double(phrase.tape.size())));
        const bool mayJump = std::exchange(looper.mayJump, false) && looper.isOn(Loopback::Sync);
        if (std::abs(way) <= 2) {
            phrase.origin -= way;  // half a frame may be rounded up or down
            return;
        }
        if (!mayJump && !isBackInTime(looper, way))
            return fail(looper, "skips by " + std::to_string(double(way) / rate));
        for (const auto moved : {0LL, way}) {
            phrase.origin -= moved;
            if (phrase.isLater)
                phrase.fadeAt(m_now);
        }
        looper.fadesUntil = std::max(looper.fadesUntil, end + fade);
    }
    bool isBackInTime(const Looper& looper, int64_t way) const
    {
        const auto song = transport().songPosition(int32_t(m_now + m_frames));
        const double beat = rate / song.beatsPerSecond();
        const double beats = double(looper.phrase.tape.size()) / beat;
        const bool hasBars = std::abs(std::remainder(beats, song.beatsPerBar)) < 0.005 * beats;
        const auto offBeat = [&](int64_t moved) {
            const double place =
                double(int64_t(looper.phrase.place(m_now + m_frames)) + moved) / beat + looper.phrase.sinceBar / beat;
            return std::abs(std::remainder(place - song.beats, hasBars ? song.beatsPerBar : 1)) * beat;
        };
        const bool isInTempo = std::abs(song.tempo / looper.tempoOfLoop() - 1) < 0.006;
        const bool mayFollow = looper.isOn(Loopback::Sync) && m_now <= looper.mayFollowUntil;
        if (!barsOf(looper) || !isInTempo)
            return mayFollow;
        return offBeat(way) < inaudible && (mayFollow || offBeat(0) > inaudible / 2);
    }

    const int m_frames;  // in a block
    const std::array<std::shared_ptr<WsAbstractNode>, 3> m_patches {patch, addPatch("Chorus"), addPatch("Request")};
    const std::array<std::unique_ptr<Looper>, 2> m_loopers {
        std::make_unique<Looper>(transport(), 0), std::make_unique<Looper>(transport(), 1)};
    int64_t m_now = 0;  // in frames
    std::string m_fault;
    QString m_log;
};

}  // namespace

TEST(RandomLoops, repeatWhatWasSung)
{
    playRounds<Dice>(20, 25, [](unsigned seed, const auto& steps) { return Gig(seed).faultOf(steps); });
}
