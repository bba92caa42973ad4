// The program as a musician uses it: started on a machine that has never seen it, played through a MIDI port, worked
// with mouse and keys, and heard. Other people's tools send the notes and record the sound.
#include <gtest/gtest.h>

#include <QProcess>
#include <cmath>
#include <complex>
#include <numbers>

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

    void start(const QStringList& files = {})
    {
        program.setArguments(files);
        program.start();
        ASSERT_TRUE(program.waitForStarted());
        ASSERT_TRUE(eventually([&] { return !windowTitle().empty(); })) << "no window has come up";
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

    std::string windowTitle() const
    {
        const auto search = "xdotool search --onlyvisible --pid " + std::to_string(program.processId());
        return outputOf("xdotool getwindowname $(" + search + " | head -n 1) 2>/dev/null");
    }

    // Keys as xdotool names them, "ctrl+Down", typed by whoever sits before the screen.
    static void press(const std::string& keys) { outputOf("xdotool key " + keys); }

    // Records while a keyboard plays what jack_midiseq is told: for each note when it begins, its number and its length,
    // in samples. `meanwhile` happens a second and a half after the start.
    Recording play(const std::string& notes, double seconds, const std::function<void()>& meanwhile = [] {})
    {
        const auto file = (home.path() / "played.wav").string();
        const auto length = std::to_string(int(seconds + 2));
        std::thread tools([&] {
            server.run("timeout -k 1 " + length + " jack_midiseq Keyboard 4800000 " + notes + " & timeout -k 1 " + length
                + " jack_rec -f " + file + " -d " + std::to_string(int(seconds)) + " -b 16 'Corvina:out 1'; wait");
        });
        sleepMicroseconds(1'500'000);
        meanwhile();
        tools.join();
        return Recording(file);
    }

    int quit()
    {
        press("ctrl+q");
        return program.waitForFinished(10'000) && program.exitStatus() == QProcess::NormalExit ? program.exitCode()
                                                                                              : -1;
    }

    const TemporaryFolder home;
    JackServer server {rate};
    QProcess program;
};

TEST_F(OnStage, playsTheFirstKeyThatIsPressed)
{
    start();
    EXPECT_EQ(windowTitle(), "Untitled Concert\n");
    const auto sound = play("24000 69 96000", 3);
    EXPECT_GT(sound.levelOf(440, 1), 0.01);
    EXPECT_LT(sound.levelOf(466, 1), sound.levelOf(440, 1) / 10);
    EXPECT_EQ(quit(), 0);
}

TEST_F(OnStage, letsAChordRingOnWhenThePatchChanges)
{
    start();
    // A and C sharp are held all the time, a high A is struck after the change.
    const auto sound = play("24000 57 240000 24000 61 240000 120000 81 120000", 5, [] { press("ctrl+Down"); });
    EXPECT_GT(sound.softest(1, 4), silence) << "no gap";
    EXPECT_GT(sound.levelOf(220, 2.5), 0.001);
    EXPECT_GT(sound.levelOf(880, 3.5), 0.01);
    EXPECT_EQ(quit(), 0);
}

}  // namespace
