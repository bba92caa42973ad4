// The program as a musician uses it: started on a machine that has never seen it, played through a MIDI port, worked
// with mouse and keys, and heard. Other people's tools send the notes and record the sound.
#include <gtest/gtest.h>

#include <QProcess>
#include <cmath>
#include <complex>
#include <functional>
#include <memory>
#include <numbers>
#include <thread>
#include <vector>

#include "corvina/tests/Engine/Desk.h"
#include "platform/base/Clock.h"
#include "platform/testing/Command.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

constexpr int rate = 48000;
constexpr double silence = 1e-4;

// Recorded sound of one output.
class Recording {
public:
    explicit Recording(const std::string& file)
    {
        const auto bytes = outputOf("sox '" + file + "' -t f32 - remix 1");
        const auto* samples = reinterpret_cast<const float*>(bytes.data());
        m_samples.assign(samples, samples + bytes.size() / sizeof(float));
    }

    double seconds() const { return double(m_samples.size()) / rate; }

    // How loud the tone of that frequency is in half a second from there on.
    double levelOf(double frequency, double from = 0) const
    {
        constexpr int length = rate / 2;
        const auto first = size_t(from * rate);
        if (first + length > m_samples.size())
            return 0;
        std::complex<double> sum;
        for (int i = 0; i < length; ++i) {
            const double window = 1 - std::cos(2 * std::numbers::pi * i / length);
            sum += window * m_samples[first + size_t(i)] * std::polar(1.0, -2 * std::numbers::pi * frequency * i / rate);
        }
        return 2 * std::abs(sum) / length;
    }

    // The level of the softest hundredth of a second between these two times.
    double softest(double from, double to) const
    {
        double softest = 1;
        for (auto i = size_t(from * rate); i + rate / 100 <= std::min(size_t(to * rate), m_samples.size()); i += rate / 100) {
            double power = 0;
            for (size_t k = i; k < i + rate / 100; ++k)
                power += m_samples[k] * m_samples[k];
            softest = std::min(softest, std::sqrt(power / (rate / 100)));
        }
        return softest;
    }

private:
    std::vector<float> m_samples;
};

class OnStage : public testing::Test {
protected:
    OnStage()
    {
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("JACK_DEFAULT_SERVER", QString::fromStdString(server.name()));
        for (const char* variable : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME"})
            environment.insert(variable, QString::fromStdString(home.path().string()));
        program.setProcessEnvironment(environment);
        program.setProgram(PROGRAM);
        program.setProcessChannelMode(QProcess::ForwardedChannels);
    }

    ~OnStage() override
    {
        for (const auto& keyboard : keyboards) {
            keyboard->terminate();
            keyboard->waitForFinished();
        }
    }

    void start(const QStringList& files = {})
    {
        program.setArguments(files);
        program.start();
        ASSERT_TRUE(program.waitForStarted());
        ASSERT_TRUE(eventually([&] { return !windowTitle().empty() && windowTitle() == focusedTitle(); }))
            << "no window has come up and taken the keyboard";
    }

    // Waits up to ten seconds.
    template <typename Condition>
    static bool eventually(Condition holds)
    {
        for (int i = 0; i < 200; ++i) {
            if (holds())
                return true;
            sleepMicroseconds(50'000);
        }
        return false;
    }

    // What xdotool does with the window, or answers.
    std::string withWindow(const std::string& command) const
    {
        const auto search = "xdotool search --onlyvisible --pid " + std::to_string(program.processId());
        return outputOf("xdotool " + command + " $(" + search + " | head -n 1) 2>/dev/null");
    }

    std::string windowTitle() const { return withWindow("getwindowname"); }

    static std::string focusedTitle() { return outputOf("xdotool getwindowfocus getwindowname 2>/dev/null"); }

    // Keys as xdotool names them, "ctrl+Down", typed by whoever sits before the screen.
    static void press(const std::string& keys) { outputOf("xdotool key " + keys); }

    // Records while a keyboard plays what jack_midiseq is told: for each note when it begins, its number and its length,
    // in samples. `meanwhile` happens a second and a half after the start. The keyboard stays plugged in.
    Recording play(const QString& notes, int seconds, const std::function<void()>& meanwhile = [] {})
    {
        const auto file = (home.path() / "played.wav").string();
        auto& keyboard = *keyboards.emplace_back(std::make_unique<QProcess>());
        keyboard.setProcessEnvironment(program.processEnvironment());
        keyboard.start("jack_midiseq", QStringList {"Keyboard", "48000000"} + notes.split(' '));
        std::thread recorder([&] {
            const auto length = std::to_string(seconds);
            server.run("timeout -k 1 20 jack_rec -f " + file + " -d " + length + " -b 16 'Corvina:out 1'");
        });
        sleepMicroseconds(1'500'000);
        meanwhile();
        recorder.join();
        return Recording(file);
    }

    static void typeText(const std::string& text) { outputOf("xdotool type --delay 20 '" + text + "'"); }

    // At so many pixels from the right and lower edges of the screen, which the window fills.
    static void click(int right, int bottom)
    {
        int width = 0, height = 0;
        std::sscanf(outputOf("xdotool getdisplaygeometry").c_str(), "%d %d", &width, &height);
        outputOf("xdotool mousemove " + std::to_string(width - right) + " " + std::to_string(height - bottom) + " click 1");
    }

    int quit()
    {
        withWindow("windowfocus --sync");  // there is no window manager to do so after a dialog
        press("ctrl+q");
        return program.waitForFinished(10'000) && program.exitStatus() == QProcess::NormalExit ? program.exitCode()
                                                                                              : -1;
    }

    const TemporaryFolder home;
    JackServer server {rate};
    QProcess program;
    std::vector<std::unique_ptr<QProcess>> keyboards;
};

TEST_F(OnStage, playsTheFirstKeyThatIsPressed)
{
    start();
    EXPECT_TRUE(eventually([&] { return windowTitle() == "Untitled Concert\n"; })) << windowTitle();
    const auto sound = play("24000 69 96000", 3);
    EXPECT_GT(sound.levelOf(440, 1), 0.01);
    EXPECT_LT(sound.levelOf(466, 1), sound.levelOf(440, 1) / 10);
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, letsAChordRingOnWhenThePatchChanges)
{
    start();
    press("ctrl+3");  // to perform
    // A and C sharp are held all the time, a high A is struck after the change.
    const auto sound = play("24000 57 240000 24000 61 240000 120000 81 120000", 5, [] { press("Right"); });
    EXPECT_GT(sound.softest(1, 4), silence) << "no gap";
    EXPECT_GT(sound.levelOf(220, 2.5), 0.001);
    EXPECT_GT(sound.levelOf(880, 4.2), 0.003);
    EXPECT_GT(sound.levelOf(880, 4.2), sound.levelOf(880, 3.2)) << "the pad swells, the piano would die away";
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, changesPatchesByProgramChange)
{
    start();
    JackClient client("Pedals", server.name());
    Desk pedals(client);
    // The electric piano dies away while a key is held, the pad does not.
    const auto fading = [&] {
        const auto sound = play("24000 69 120000", 3);
        return sound.levelOf(440, 1.9) / sound.levelOf(440, 0.9);
    };
    EXPECT_LT(fading(), 0.6);
    pedals.play({0xC0, 1});
    EXPECT_GT(fading(), 0.8);
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, mutesWhileAKeyIsHeldAndTakesItBack)
{
    start();
    press("ctrl+Down");
    const auto sound = play("24000 69 288000", 6, [] {
        click(189, 75);
        sleepMicroseconds(1'500'000);
        press("ctrl+z");
    });
    const double before = sound.levelOf(440, 0.75);
    EXPECT_GT(before, 0.01);
    EXPECT_LT(sound.levelOf(440, 2), before / 100) << "muted";
    EXPECT_GT(sound.levelOf(440, 4), before / 4) << "and undone";
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, soundsTheSameWhenAConcertIsOpenedAgain)
{
    const auto path = (home.path() / "Live.concert").string();
    start();
    press("ctrl+Down");
    press("ctrl+shift+s");
    ASSERT_TRUE(eventually([] { return focusedTitle() != "Untitled Concert\n"; })) << "nobody asks where to save";
    typeText(path);
    press("Return");
    ASSERT_TRUE(eventually([&] { return windowTitle() == "Live.concert\n"; })) << windowTitle();
    const double before = play("24000 69 48000", 2).levelOf(440, 1);
    ASSERT_EQ(quit(), 0);

    start({QString::fromStdString(path)});
    EXPECT_TRUE(eventually([&] { return windowTitle() == "Live.concert\n"; })) << windowTitle();
    const double after = play("24000 69 48000", 2).levelOf(440, 1);
    EXPECT_GT(before, 0.01);
    EXPECT_NEAR(after, before, before / 10);
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, bringsChangesBackAfterACrash)
{
    home.write("Corvina/Settings.plist", R"(<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict><key>autosavingDelay</key><real>0.2</real></dict></plist>)");
    const auto copy = home.path() / "Pelion/Autosaved Concerts/Untitled.concert";
    start();
    click(183, 69);  // mutes
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(copy / "autosave.plist"); }));
    program.kill();
    ASSERT_TRUE(program.waitForFinished());

    start();
    press("Return");
    ASSERT_TRUE(eventually([&] { return windowTitle().starts_with("Untitled Concert"); })) << windowTitle();
    const auto sound = play("24000 69 288000", 6, [] {
        sleepMicroseconds(1'500'000);
        click(183, 69);
    });
    EXPECT_LT(sound.levelOf(440, 1), 0.001) << "still muted";
    EXPECT_GT(sound.levelOf(440, 4), 0.001) << "but playing";
    EXPECT_TRUE(std::filesystem::exists(copy)) << "until it is saved";
    program.kill();
    program.waitForFinished();
}

TEST_F(OnStage, playsOnWhenAConcertCannotBeRead)
{
    home.write("Broken.concert/concert.plist", "no concert");
    start({QString::fromStdString(home.path() / "Broken.concert")});
    press("Return");
    ASSERT_TRUE(eventually([&] { return windowTitle() == "Untitled Concert\n"; })) << windowTitle();
    EXPECT_GT(play("24000 69 48000", 2).levelOf(440, 1), 0.01);
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, quitsWithoutSavingWhenToldSoOnce)
{
    start();
    const auto changes = [&] {
        press("ctrl+n Return");  // the window comes up a moment before it takes keys
        return windowTitle() == "Untitled Concert*\n";
    };
    ASSERT_TRUE(eventually(changes)) << windowTitle();
    press("ctrl+q");
    sleepMicroseconds(500'000);
    press("Tab Return");
    EXPECT_TRUE(program.waitForFinished(5000));
}

}  // namespace
