// Loops beside a concert, as a musician searches and hears them.
#include <gtest/gtest.h>

#include <filesystem>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

class LoopBrowsing : public testing::Test {
protected:
    // Eight clicks at 100 BPM in the left channel alone; the metronome is in both.
    void addLoop() const
    {
        const std::filesystem::path folder = program.pathOf("Audio/Korvan Loops/User Loops/Mine").toStdString();
        std::filesystem::create_directories(folder);
        // Each click is 0.02 seconds of tone and 0.58 of silence, together the 0.6 seconds of a
        // beat at 100 BPM. Repeated seven times, that makes eight beats in 4.8 seconds. The remix
        // leaves the right channel empty, which hear() relies on.
        outputOf("sox -D -r 44100 -n -b 16 -c 2 '" + (folder / "Funk Drum Beat.wav").string()
            + "' synth 0.02 sine 1000 pad 0 0.58 repeat 7 remix 1 0 gain -3");
    }

    struct Heard {
        std::vector<float> loop;
        std::vector<float> metronome;
    };
    // The metronome is the same in both channels and the loop only in the left one, so left minus
    // right leaves the loop. The right channel is read later and may be longer, hence it is cut to
    // the length of the left.
    Heard hear(double seconds) const
    {
        const auto start = program.sound.now();
        Heard heard {program.sound.record(seconds).samples(), program.sound.since(start, Listener::Right).samples()};
        heard.metronome.resize(heard.loop.size());
        for (size_t i = 0; i < heard.loop.size(); ++i)
            heard.loop[i] -= heard.metronome[i];
        return heard;
    }
    static double peakOf(const std::vector<float>& sound) { return Recording(sound).peak(); }

    // In frames.
    static std::vector<int> onsets(const std::vector<float>& sound)
    {
        // After an onset, the next tenth of a second, 4800 frames, is passed over. A click lasts
        // about 960 frames and crosses the threshold many times, but counts once. In complete
        // silence the threshold is 0 and no sample exceeds it, so nothing is found.
        constexpr int pause = rate / 10;
        const double loud = peakOf(sound) / 5;
        std::vector<int> found;
        for (int frame = 0; frame < int(sound.size()); ++frame) {
            if (std::abs(sound[size_t(frame)]) > loud && (found.empty() || frame > found.back() + pause))
                found.push_back(frame);
        }
        return found;
    }

    RunningProgram program;
};

TEST_F(LoopBrowsing, playsALoopOnTheBeatsOfTheConcert)
{
    addLoop();
    program.openConcert();
    program.choose({"Concert", "Metronome"});  // which has the song play
    program.choose({"View", "Loop Browser"});
    program.click("Drums");
    program.click("Funk Drum Beat");
    ASSERT_TRUE(eventually([&] { return peakOf(hear(0.6).loop) > 0.05; }));
    EXPECT_TRUE(program.shows("Playing"));

    const auto heard = hear(4);
    const auto clicks = onsets(heard.metronome);
    const auto beats = onsets(heard.loop);
    ASSERT_GE(clicks.size(), 7U);
    ASSERT_GE(beats.size(), 7U);
    // The first and the last beat are left out, since the recording may cut them or the click that
    // belongs to them. Every other beat must have a click of the metronome within 240 frames,
    // which are 5 milliseconds.
    for (size_t i = 1; i + 1 < beats.size(); ++i) {
        const auto distance = [&](int click) { return std::abs(click - beats[i]); };
        EXPECT_LT(distance(*std::ranges::min_element(clicks, {}, distance)), rate / 200) << "beat " << i;
    }

    program.drag("Preview volume", {-60, 0});
    EXPECT_TRUE(eventually([&] { return peakOf(hear(0.6).loop) < peakOf(heard.loop) / 2; }));
    // Clicking the playing loop again stops it, and so does Panic. The loop is started again after
    // each, so that the next way, and the change of view below, have something to stop.
    for (const auto* way : {"Funk Drum Beat", "Panic"}) {
        program.click(way);
        EXPECT_TRUE(eventually([&] { return peakOf(hear(0.6).loop) < silence; })) << way;
        EXPECT_TRUE(program.showsNo("Playing")) << way;
        program.click("Funk Drum Beat");
        EXPECT_TRUE(program.shows("Playing"));
    }
    program.press("ctrl+4");  // the stage alone
    EXPECT_TRUE(eventually([&] { return peakOf(hear(0.6).loop) < silence; }));
    program.press("ctrl+2");
    EXPECT_TRUE(program.shows("Funk Drum Beat"));

    // Listens on the right, where the loop is not heard.
    program.keyboard.play({0x90, 69, 100});
    EXPECT_TRUE(eventually([&] { return program.sound.record(0.6, Listener::Right).levelOf(440) > 0.005; }))
        << "the patch plays, too";
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(LoopBrowsing, findsLoopsInCapitalsOnATurkishDesktop)
{
    addLoop();
    const std::filesystem::path folder = program.pathOf("Audio/Korvan Loops/User Loops/Mine").toStdString();
    outputOf(
        "sox '" + (folder / "Funk Drum Beat.wav").string() + "' '" + (folder / "JAZZ DRUM BEAT.AIF").string() + "'");
    // Compiled into the test's own folder, where LOCPATH points, so the machine need not have the
    // locale installed.
    outputOf("localedef -i tr_TR -f UTF-8 '" + (folder / "tr_TR.UTF-8").string() + "'");
    program.setEnvironment("LOCPATH", QString::fromStdString(folder.string()));
    program.setEnvironment("LC_ALL", "tr_TR.UTF-8");
    program.openConcert();
    program.choose({"View", "Loop Browser"});
    program.click("Drums");
    EXPECT_TRUE(program.shows("JAZZ DRUM BEAT"));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(LoopBrowsing, endsWithTheProgramThoughLoopsAreStillIndexed)
{
    addLoop();
    const std::filesystem::path folder = program.pathOf("Audio/Korvan Loops/User Loops/Mine").toStdString();
    // Hard links give 30000 names to a single file, without 30000 copies of its sound.
    for (int i = 0; i < 30000; ++i)
        std::filesystem::create_hard_link(
            folder / "Funk Drum Beat.wav", folder / ("Jazz Drum Beat " + std::to_string(i) + ".wav"));
    program.openConcert();
    program.choose({"View", "Loop Browser"});  // which begins with what lies there
    // Quitting proves something only while the indexing is under way, so the test ends here if it
    // is not seen.
    ASSERT_TRUE(program.shows("Adding Loops to the Loop Browser"));
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
