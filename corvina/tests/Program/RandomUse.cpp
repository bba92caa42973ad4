// Clicks, drags and keys at random in the real program, while a keyboard plays: nothing may crash, hang or end it.
// Takes minutes, so it runs only when it is asked for, best under the sanitizers:
//
//     CORVINA_ACTIONS=10000 CORVINA_SEED=7 corvina_source_tests --file=tests/Program/RandomUse.cpp
//         --gtest_also_run_disabled_tests
//
// Each action is a line of the log whose path it prints. CORVINA_REPLAY=<log> does the same actions again, which leads
// to the same crash more surely than the seed: what is clicked depends on what is shown. CORVINA_PROGRAM names the
// program.
#include <QDir>
#include <QFile>
#include <QTextStream>
#include <random>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/base/Folders.h"

namespace {

using namespace stage;

// Chooses what to do next.
class Monkey {
public:
    explicit Monkey(unsigned seed) : m_random(seed) {}

    // Words for xdotool, or "midi" and the bytes of a message.
    QString nextAction(const ShownControl& windows)
    {
        if (chance(40))
            return midiMessage();
        if (windows.find("Look in:"))
            return filePanelAction();
        switch (below(10)) {
        case 0: return "key " + oneOf({"ctrl+1", "ctrl+2", "ctrl+3", "ctrl+4", "Escape", "Escape", "Escape"});
        case 1:
        case 2:
            return "key " + oneOf({"", "", "", "ctrl+", "ctrl+", "ctrl+shift+", "alt+", "ctrl+alt+", "shift+"}) + key();
        case 3:
        case 4:
            return moveTo(somewhere(windows)) + " mousedown 1 " + moveTo(somewhere(windows)) + ' '
                + moveTo(somewhere(windows)) + " mouseup 1";
        case 5: return moveTo(somewhere(windows)) + " click " + oneOf({"3", "4", "5", "--repeat 2 --delay 20 1"});
        case 6: {
            const auto modifier = oneOf({"ctrl", "shift", "alt"});
            return moveTo(somewhere(windows)) + " keydown " + modifier + " click 1 keyup " + modifier;
        }
        default: return moveTo(somewhere(windows)) + " click 1";
        }
    }

private:
    int below(int end) { return int(m_random() % unsigned(end)); }
    bool chance(int percent) { return below(100) < percent; }
    QString oneOf(const QStringList& words) { return words[below(int(words.size()))]; }

    QString midiMessage()
    {
        const int channel = chance(80) ? 0 : below(16);
        switch (below(8)) {
        case 0: return QStringLiteral("midi %1 %2").arg(0xC0 + channel).arg(below(8));
        case 1: return QStringLiteral("midi %1 %2 %3").arg(0xE0 + channel).arg(below(128)).arg(below(128));
        case 2:
        case 3: return QStringLiteral("midi %1 %2 %3").arg(0xB0 + channel).arg(below(128)).arg(below(128));
        default:
            return QStringLiteral("midi %1 %2 %3")
                .arg((chance(50) ? 0x90 : 0x80) + channel)
                .arg(36 + below(50))
                .arg(below(128));
        }
    }

    // Only these actions, because a file dialog can delete and rename any file of the user who runs the test.
    QString filePanelAction()
    {
        return oneOf(
            {"key Escape", "key Escape", "key Return", "key ctrl+a", "type Monkey" + QString::number(below(5))});
    }

    QString key()
    {
        if (chance(50))
            return QChar('a' + below(26));
        return oneOf({"Up", "Down", "Left", "Right", "Tab", "Return", "Escape", "Delete", "BackSpace", "space", "Home",
            "End", "Prior", "Next", "F2", "F5", "0", "1", "5", "9", "minus", "plus", "comma", "period", "slash"});
    }

    // A window may lie partly outside the screen.
    static QString moveTo(QPoint point)
    {
        return QStringLiteral("mousemove %1 %2").arg(std::max(point.x(), 0)).arg(std::max(point.y(), 0));
    }

    // On a control of the window in front, or anywhere in it.
    QPoint somewhere(const ShownControl& windows)
    {
        const auto& front = windows.children.front();
        std::vector<QRect> frames;
        collect(front, frames);
        const auto frame = frames.empty() || chance(20) ? front.frame : frames[size_t(below(int(frames.size())))];
        return {frame.x() + below(std::max(frame.width(), 1)), frame.y() + below(std::max(frame.height(), 1))};
    }
    static void collect(const ShownControl& parent, std::vector<QRect>& frames)
    {
        for (const auto& child : parent.children) {
            if (child.isEnabled && !child.frame.isEmpty())
                frames.push_back(child.frame);
            collect(child, frames);
        }
    }

    std::mt19937 m_random;
};

struct RandomUse : testing::Test {
    void perform(const QString& action)
    {
        auto words = action.split(' ');
        if (words.first() != "midi") {
            QProcess::execute("xdotool", words);
            return;
        }
        std::vector<uint8_t> message;
        for (const auto& byte : words.sliced(1))
            message.push_back(uint8_t(byte.toInt()));
        program.keyboard.play(message);
    }

    void openConcert()
    {
        // It may have been saved silent, and "Show All Warnings Again" may have been clicked.
        program.setPreferences({{"dontWarnAgain_masterMuted", true}, {"dontWarnAgain_masterMutedVolume", true},
            {"dontWarnAgain_silentOutputs", true}, {"dontWarnAgain_soloed", true}});
        program.start({concert});
        program.press("Return");  // some of its plug-ins are missing where tests run
        program.waitForConcert();
    }

    RunningProgram program;
    const QString concert = program.pathOf("Stage Keys.concert");
};

TEST_F(RandomUse, DISABLED_neitherCrashesNorHangs)
{
    const auto numActions = qEnvironmentVariable("CORVINA_ACTIONS", "1000").toInt();
    const auto seed = qEnvironmentVariable("CORVINA_SEED", QString::number(std::random_device()())).toUInt();
    QStringList replayed;
    if (QFile file(qEnvironmentVariable("CORVINA_REPLAY")); !file.fileName().isEmpty() && file.open(QFile::ReadOnly))
        replayed = QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts);
    QFile log(QDir::tempPath() + QStringLiteral("/corvina-actions-%1.log").arg(seed));
    ASSERT_TRUE(log.open(QFile::WriteOnly));
    std::printf("Seed %u, log %s\n", seed, qPrintable(log.fileName()));

    Monkey monkey(seed);
    std::filesystem::copy(resourceFolder() / "Corvina Concerts/Keyboards/Stage Keys.concert", concert.toStdString(),
        std::filesystem::copy_options::recursive);
    openConcert();
    int numStarts = 1;
    for (int i = 0; i < (replayed.isEmpty() ? numActions : replayed.size()); ++i) {
        SCOPED_TRACE("action " + std::to_string(i + 1));
        ShownControl windows;
        const auto isShown = program.showsThat([&](const auto& shown) {
            windows = shown;
            return !shown.children.empty();
        });
        if (!isShown) {
            // Quit is a command like others.
            ASSERT_EQ(program.waitForExit(), 0) << isShown.message();
            openConcert();
            ++numStarts;
            continue;
        }
        const auto action = replayed.isEmpty() ? monkey.nextAction(windows) : replayed[i];
        log.write(action.toUtf8() + '\n');
        log.flush();
        perform(action);
    }
    std::printf("%d starts\n", numStarts);
}

}  // namespace
