// The program as a musician uses it: started on a machine that has never seen it, played through a MIDI port, worked
// with mouse and keys, and heard. Other people's tools send the notes and record the sound.
#include <gtest/gtest.h>

#include <QProcess>
#include <atomic>
#include <cmath>
#include <complex>
#include <functional>
#include <future>
#include <memory>
#include <numbers>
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

// Listens to the program's two outputs all the time.
class Listener : public JackPart {
public:
    explicit Listener(JackClient& jack)
        : m_jack(jack)
        , m_left {jack.addPort("left", JackPortKind::AudioInput, {"Corvina:out 1"})}
        , m_right {jack.addPort("right", JackPortKind::AudioInput, {"Corvina:out 2"})}
    {
        m_jack.add(*this);
    }
    ~Listener() override { m_jack.remove(*this); }

    // The highest peaks of the last moments.
    double left() const { return m_left.level; }
    double right() const { return m_right.level; }

private:
    struct Ear {
        std::shared_ptr<JackPort> port;
        std::atomic<float> level = 0;

        void hear(uint32_t frames)
        {
            float peak = level * 0.9f;
            if (const auto* samples = static_cast<const float*>(port->buffer()))
                for (uint32_t i = 0; i < frames; ++i)
                    peak = std::max(peak, std::abs(samples[i]));
            level = peak;
        }
    };

    void hear(const JackCycle& cycle) override
    {
        m_left.hear(cycle.frames);
        m_right.hear(cycle.frames);
    }

    JackClient& m_jack;
    Ear m_left, m_right;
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
        program.setProgram(QCoreApplication::applicationDirPath() + "/corvina");
        program.setProcessChannelMode(QProcess::ForwardedChannels);
    }

    ~OnStage() override
    {
        for (const auto& keyboard : keyboards) {
            keyboard->terminate();
            keyboard->waitForFinished();
        }
    }

    // Waits for the window of a concert, or for whatever comes first when the program has a question. While a concert is
    // read, a window tells how far that is.
    void start(const QStringList& files = {}, bool asks = false)
    {
        program.setArguments(files);
        program.start();
        ASSERT_TRUE(program.waitForStarted());
        ASSERT_TRUE(eventually([&] {
            const auto title = windowTitle();
            return (asks ? !title.empty() : title.ends_with("oncert\n")) && title == focusedTitle();
        }))
            << "no window has come up and taken the keyboard";
    }

    // Presses Return at each question that the program begins with.
    bool answersUntilConcertOpens() const
    {
        return eventually([&] {
            if (windowTitle().starts_with("Untitled Concert"))
                return true;
            press("Return");
            sleepMicroseconds(300'000);
            return false;
        });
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
        auto& keyboard = *keyboards.emplace_back(std::make_unique<QProcess>());
        keyboard.setProcessEnvironment(program.processEnvironment());
        keyboard.start("jack_midiseq", QStringList {"Keyboard", "48000000"} + notes.split(' '));
        auto sound = std::async(std::launch::async, [&] { return record(seconds); });
        sleepMicroseconds(1'500'000);
        meanwhile();
        return sound.get();
    }

    Recording record(int seconds) const
    {
        const auto file = (home.path() / "played.wav").string();
        const auto length = std::to_string(seconds);
        server.run("timeout -k 1 20 jack_rec -f " + file + " -d " + length + " -b 16 'Corvina:out 1'");
        return Recording(file);
    }

    static void typeText(const std::string& text) { outputOf("xdotool type --delay 20 '" + text + "'"); }

    // At so many pixels from the right and lower edges of the screen, which the window fills.
    static void click(int right, int bottom) { useMouse(right, bottom, "click 1"); }

    static void dragDown(int right, int bottom, int distance)
    {
        const auto step = " mousemove_relative 0 " + std::to_string(distance / 2);
        useMouse(right, bottom, "mousedown 1" + step + step + " mouseup 1");
    }

    // Goes there and does what xdotool is told.
    static void useMouse(int right, int bottom, const std::string& actions)
    {
        int width = 0, height = 0;
        std::sscanf(outputOf("xdotool getdisplaygeometry").c_str(), "%d %d", &width, &height);
        outputOf("xdotool mousemove " + std::to_string(width - right) + " " + std::to_string(height - bottom) + " "
            + actions);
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

TEST_F(OnStage, mixesWhileAKeyIsHeldAndTakesItBack)
{
    start();
    press("ctrl+Down");  // to the pad, which sounds as long as the key is held
    JackClient client("Musician", server.name());
    Desk keyboard(client);
    Listener sound(client);
    const auto isPluggedIn = [&] { return !server.run("jack_lsp -c Musician:out | grep Corvina").empty(); };
    ASSERT_TRUE(eventually(isPluggedIn));
    keyboard.play({0x90, 69, 100});
    ASSERT_TRUE(eventually([&] { return sound.left() > 0.01; }));
    sleepMicroseconds(1'000'000);  // it swells
    const double left = sound.left(), right = sound.right();
    const auto isAsBefore = [&] { return sound.left() > left * 0.8 && sound.right() > right * 0.8; };

    dragDown(181, 157, 60);
    EXPECT_TRUE(eventually([&] { return sound.left() < left * 0.6 && sound.right() < right * 0.6; })) << "fader";
    press("ctrl+z");
    EXPECT_TRUE(eventually(isAsBefore)) << "fader undone";

    dragDown(183, 207, 100);
    EXPECT_TRUE(eventually([&] { return sound.right() < right * 0.7 && sound.left() > left * 0.8; })) << "pan";
    press("ctrl+z");
    EXPECT_TRUE(eventually(isAsBefore)) << "pan undone";

    ASSERT_TRUE(eventually([&] { return windowTitle() == "Untitled Concert\n"; })) << windowTitle();
    click(20, 903);  // adds a channel
    ASSERT_TRUE(eventually([&] { return windowTitle() == "Untitled Concert*\n"; })) << windowTitle();
    click(105, 75);  // and solos it
    EXPECT_TRUE(eventually([&] { return sound.left() < left / 100 && sound.right() < right / 100; })) << "solo";
    press("ctrl+z");
    EXPECT_TRUE(eventually(isAsBefore)) << "solo undone";
    program.kill();  // it would ask whether to save the new channel
    program.waitForFinished();
}

TEST_F(OnStage, addsNamesAndChoosesPatchesAndPlaysWithTheMouse)
{
    const auto path = home.path() / "Live.concert";
    start();
    JackClient client("Listener", server.name());
    Listener sound(client);
    const auto pressKey = [] { useMouse(733, 30, "mousedown 1"); };
    const auto releaseKey = [] { outputOf("xdotool mouseup 1"); };
    pressKey();
    EXPECT_TRUE(eventually([&] { return sound.left() > 0.01; }));
    const auto first = record(1);
    EXPECT_GT(first.levelOf(440), 0.001);
    EXPECT_LT(first.levelOf(466), first.levelOf(440) / 10);
    releaseKey();

    press("ctrl+n");
    ASSERT_TRUE(eventually([&] { return windowTitle() == "Untitled Concert*\n"; })) << windowTitle();
    typeText("Strings");
    press("Return");
    EXPECT_TRUE(eventually([&] { return sound.left() < silence; }));
    pressKey();
    sleepMicroseconds(300'000);
    EXPECT_LT(sound.left(), silence) << "the new patch has no instrument";
    releaseKey();

    click(1468, 817);  // the first patch
    pressKey();
    EXPECT_TRUE(eventually([&] { return sound.left() > 0.01; }));
    releaseKey();

    press("ctrl+shift+s");
    ASSERT_TRUE(eventually([] { return focusedTitle() != "Untitled Concert*\n"; })) << "nobody asks where to save";
    typeText(path.string());
    press("Return");
    ASSERT_TRUE(eventually([&] { return windowTitle() == "Live.concert\n"; })) << windowTitle();
    EXPECT_TRUE(std::filesystem::exists(path / "Nodes/2 Strings"));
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

    start({}, true);
    ASSERT_TRUE(answersUntilConcertOpens()) << windowTitle();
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
    start({QString::fromStdString(home.path() / "Broken.concert")}, true);
    ASSERT_TRUE(answersUntilConcertOpens()) << windowTitle();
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
