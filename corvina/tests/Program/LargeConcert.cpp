// What a concert of many years costs: opened, saved and played in the real program.
#include <QGuiApplication>
#include <QProcess>
#include <QScreen>
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "corvina/tests/Program/StageOnScreen.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"

namespace {

using namespace stage;
using namespace std::chrono_literals;

const bool isBenchmark = std::getenv("CORVINA_BENCHMARKS");

// In megabytes. What JACK shares with all its clients is the server's.
double memoryOf(qint64 process)
{
    std::ifstream file("/proc/" + std::to_string(process) + "/smaps");
    double kilobytes = 0;
    bool isServers = false;
    for (std::string line; std::getline(file, line);) {
        if (line.find('-') < line.find(' '))  // the head of a mapping: its addresses
            isServers = line.find("/dev/shm/jack") != std::string::npos;
        else if (line.starts_with("Rss:") && !isServers)
            kilobytes += std::stod(line.substr(4));
    }
    return kilobytes * 1024 / 1e6;
}

Milliseconds middleOf(std::vector<Milliseconds> times)
{
    std::ranges::sort(times);
    return times[times.size() / 2];
}

struct LargeConcert : testing::Test {
    // The controllers of two buttons on its stage.
    static constexpr uint8_t next = 103, previous = 102;
    static constexpr uint8_t low = 40;  // a key that only the first patch leaves silent
    static constexpr QRectF nameOfPatch {33, 76, 62, 10};

    LargeConcert()
    {
        // Effects of another maker, which the program tries when it first opens the concert.
        std::filesystem::create_directory(plugIns);
        for (const char* folder : {"/usr/lib/lv2", "/usr/local/lib/lv2"})
            if (const auto bundle = std::filesystem::path(folder) / "mda.lv2"; exists(bundle))
                create_directory_symlink(bundle, plugIns / "mda.lv2");
        program.setEnvironment("LV2_PATH", QString::fromStdString(plugIns.string()));
        const auto templates = QCoreApplication::applicationDirPath() + "/templates";
        if (QProcess::execute(templates, {"--large", path, QString::number(numPatches)}) != 0)
            throw std::runtime_error("The concert cannot be made");
        program.openConcert(path);
        EXPECT_EQ(program.quit(), 0);
    }

    void press(uint8_t controller)
    {
        program.keyboard.play({0xB0, controller, 127});
        program.keyboard.play({0xB0, controller, 0});
    }

    // From the first message to the first sound, in the sound's own time. One message is sent in each period.
    Milliseconds timeToSound(std::initializer_list<std::vector<uint8_t>> messages)
    {
        EXPECT_TRUE(program.isSilent());
        const auto start = program.sound.now();
        for (const auto& message : messages)
            program.keyboard.play(message);
        const double afterOnset = program.sound.recordFromOnset(start, 0.1).seconds();
        const auto heard = program.sound.since(start);
        const auto onset =
            std::ranges::find_if(heard.samples(), [](float sample) { return std::abs(sample) > silence; });
        program.keyboard.play({0x80, low, 0});
        EXPECT_GT(afterOnset, 0);
        return std::chrono::duration<double>(double(onset - heard.samples().begin()) / rate);
    }

    // Until the name has changed for the last time, so that no picture in between counts.
    Milliseconds timeToPicture(const std::function<void()>& change)
    {
        const QRect view = program.find(theStage()).frame;
        const auto name = StageOnScreen::pixelsOf(nameOfPatch, view.size()).translated(view.topLeft()).toRect();
        const auto shown = [&] {
            return QGuiApplication::primaryScreen()
                ->grabWindow(0, name.x(), name.y(), name.width(), name.height())
                .toImage();
        };
        auto picture = shown();
        Milliseconds lastChange(0);
        const auto start = std::chrono::steady_clock::now();
        const auto changes = [&] {
            const auto before = std::exchange(picture, shown());
            if (picture == before)
                return false;
            lastChange = std::chrono::steady_clock::now() - start;
            return true;
        };
        change();
        EXPECT_TRUE(eventually(changes));
        while (within(250ms, changes)) {}
        return lastChange;
    }

    const int numPatches = isBenchmark ? 250 : 20;
    RunningProgram program;
    const std::filesystem::path plugIns = program.home().path() / "lv2";
    const EnvironmentVariable effects {"LV2_PATH", plugIns};
    const QString path = program.pathOf("Large.concert");
};

TEST_F(LargeConcert, isOpenedSavedAndPlayedWithoutDelayAndInLittleMemory)
{
    program.replaceServer(rate, 256);  // a period as short as on stage: messages wait for the next one
    reportTime("Starting with 250 patches", timeOf([&] { program.openConcert(path); }), 3s);
    reportFigure("Memory with 250 patches", memoryOf(program.processId()), "MB", 500);

    program.click({"mixer", "Mute"});
    program.click({"mixer", "Mute"});
    ASSERT_TRUE(program.showsTitle("Large.concert*"));
    const auto ofKey = timeOf([&] { program.press("shift"); });  // the driver looks at all controls before and after
    reportTime("Saving 250 patches", timeOf([&] { program.press("ctrl+s"); }) - ofKey, 500ms);
    ASSERT_TRUE(program.showsTitle("Large.concert"));

    std::vector<Milliseconds> toSound, toPicture;
    for (int i = 0; i < 5; ++i) {
        program.keyboard.play({0xC0, 1});
        const auto ofNote = timeToSound({{0x90, low, 100}});
        program.keyboard.play({0xC0, 0});
        toSound.push_back(timeToSound({{0xC0, 1}, {0x90, low, 100}}) - ofNote);
        toPicture.push_back(timeToPicture([&] { program.keyboard.play({0xC0, uint8_t(2 + i)}); }));
    }
    reportTime("From a patch change to its sound, a period being 5.3 ms", middleOf(toSound), 6ms);
    reportTime("From a patch change among 250 to its name on the screen", middleOf(toPicture), 50ms);
}

// An hour with a patch change each second, in a few minutes. Every eighth holds a note. The pictures of all patches are
// there after the first rounds. A graphics driver without a card keeps up to 3 MB of buffers more or less at any moment:
// what is over the budget is a leak of a kilobyte with each change.
TEST_F(LargeConcert, doesNotGrowInAnHourOfPlaying)
{
    program.openConcert(path);
    program.press("ctrl+3");
    const int round = 2 * (numPatches - 1);  // to the last patch and back
    int change = 0;
    const auto play = [&](int changes) {
        for (const int end = change + changes; change < end; ++change) {
            const bool isForward = change % round < round / 2;
            if (change % 8 == 0)
                program.keyboard.play({0x90, low, 100});
            press(isForward ? next : previous);
            if (change % 8 == 0)
                program.keyboard.play({0x80, low, 0});
            program.sound.record(0.05);  // by then a button's two messages have gone out
        }
        program.sound.record(2);
        return memoryOf(program.processId());
    };
    const double before = play(2 * round);
    reportFigure("Memory that an hour of patch changes takes", play(isBenchmark ? 3600 : 60) - before, "MB", 4);
    program.press("ctrl+2");  // a performance asks before it ends
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
