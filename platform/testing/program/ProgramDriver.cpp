/*
 * Runs a program as a child process in a home folder of its own, operates it by calling xdotool,
 * and reads what it shows as JSON from a local socket. Waiting is built on showsThat(), which
 * looks again and again until a condition holds or the process has ended. A mouse action waits for
 * keyboard focus, looks up a point, and only then sends input. m_pointer remembers where the mouse
 * was last put, and drags count from there. start() has to come before looking or acting.
 */
#include "platform/testing/program/ProgramDriver.h"

#include <QGuiApplication>
#include <QJsonDocument>
#include <QLocalSocket>
#include <QPixmap>
#include <QScreen>
#include <stdexcept>

#include "platform/base/Folders.h"
#include "platform/testing/Eventually.h"

namespace {

constexpr int patienceInMilliseconds = std::chrono::milliseconds(patience).count();

// The first child counts only if it is marked as front, so the title is also empty when windows
// exist but none is in front.
QString frontTitle(const ShownControl& windows)
{
    return !windows.children.empty() && windows.children.front().isFront ? windows.children.front().title : QString();
}

QStringList moveTo(QPoint point) { return {"mousemove", QString::number(point.x()), QString::number(point.y())}; }

}  // namespace

// m_socket is made from m_home, so m_home must stay declared before it in the class.
ProgramDriver::ProgramDriver(const QString& path) : m_socket(QString::fromStdString(m_home.path() / ".probe"))
{
    const auto home = QString::fromStdString(m_home.path());
    m_process.setProgram(path);
    m_process.setWorkingDirectory(home);
    m_process.setProcessChannelMode(QProcess::ForwardedChannels);
    // setEnvironment() adds to what is set here. Without this line the program would get the
    // inserted variables only, and lose PATH and DISPLAY.
    m_process.setProcessEnvironment(QProcessEnvironment::systemEnvironment());
    for (const char* variable : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME"})
        setEnvironment(variable, home);
    // xdotool reaches X11 windows only.
    setEnvironment("QT_QPA_PLATFORM", "xcb");
    setEnvironment("QT_PLUGIN_PATH", QString::fromStdString(resourceFolder().parent_path() / "probe"));
    setEnvironment("QT_QPA_GENERIC_PLUGINS", "probe");
    setEnvironment("CORVINA_PROBE", m_socket);
}

// Calls xdotool directly, because mouseUp() can throw, which a destructor must not do. A test that
// fails in the middle of a drag leaves the button pressed.
ProgramDriver::~ProgramDriver()
{
    kill();
    QProcess::execute("xdotool", {"mouseup", "1"});  // the next test has the same screen
}

// ---- Its life ------------------------------------------------------------------------------------------------------

void ProgramDriver::setEnvironment(const QString& variable, const QString& value)
{
    // A running process keeps the environment that it was started with, so a change counts from
    // the next start().
    auto environment = m_process.processEnvironment();
    environment.insert(variable, value);
    m_process.setProcessEnvironment(environment);
}

void ProgramDriver::start(const QStringList& arguments)
{
    m_process.setArguments(arguments);
    m_process.start();
    if (!m_process.waitForStarted(patienceInMilliseconds))
        throw std::runtime_error("The program does not start: " + m_process.errorString().toStdString());
    // waitForStarted() only tells that the process exists. Its windows come later.
    waitUntilItTakesKeys();
}

int ProgramDriver::quit()
{
    press("ctrl+q");
    return waitForExit();
}

int ProgramDriver::waitForExit()
{
    // state() changes only when QProcess handles the end of its child. waitForFinished(0) lets it
    // do that without blocking.
    const bool hasEnded = eventually(
        [this] { return m_process.state() == QProcess::NotRunning; }, [this] { m_process.waitForFinished(0); });
    return hasEnded && m_process.exitStatus() == QProcess::NormalExit ? m_process.exitCode() : -1;
}

void ProgramDriver::kill()
{
    // Waits as well, so that start() can follow at once. Without a running process both calls do
    // nothing.
    m_process.kill();
    m_process.waitForFinished();
}

// ---- Looking -------------------------------------------------------------------------------------------------------

// Returns nullopt while the program's event loop isn't running.
std::optional<QJsonObject> ProgramDriver::ask()
{
    // Connecting is the whole question: nothing is written, and the answer is one line of JSON.
    QLocalSocket probe;
    probe.connectToServer(m_socket);
    if (!probe.waitForConnected(patienceInMilliseconds))
        return std::nullopt;
    // A long answer can come in pieces, and patience counts anew for each. If the program ends in
    // between, the wait fails.
    while (!probe.canReadLine()) {
        if (!probe.waitForReadyRead(patienceInMilliseconds))
            return std::nullopt;
    }
    return QJsonDocument::fromJson(probe.readLine()).object();
}

ShownControl ProgramDriver::look() { return ShownControl::fromJson(ask().value_or(QJsonObject())); }

QString ProgramDriver::title() { return frontTitle(look()); }

ShownControl ProgramDriver::find(const Control& control)
{
    std::optional<ShownControl> found;
    // The condition keeps what it finds, so the result comes from the very look that succeeded.
    // require() throws otherwise, so `found` has a value below.
    require(showsThat([&](const auto& windows) { return (found = windows.find(control)).has_value(); }),
        "There is no " + control.text());
    return *found;
}

QImage ProgramDriver::pictureOf(const Control& control)
{
    // The frame is cut out of a picture of the whole screen, so anything that covers the control
    // is in it too.
    const auto frame = find(control).frame;
    return QGuiApplication::primaryScreen()->grabWindow(0).toImage().copy(frame);
}

testing::AssertionResult ProgramDriver::shows(const Control& control)
{
    return showsThat([&](const auto& windows) { return windows.find(control).has_value(); });
}

testing::AssertionResult ProgramDriver::showsNo(const Control& control)
{
    // Without any window, a missing control would prove nothing: the program may just not have
    // answered.
    return showsThat([&](const auto& windows) { return !windows.children.empty() && !windows.find(control); });
}

testing::AssertionResult ProgramDriver::showsValue(const Control& control, const QString& value)
{
    return showsThat([&](const auto& windows) {
        const auto found = windows.find(control);
        return found && found->value == value;
    });
}

testing::AssertionResult ProgramDriver::showsTitle(const QString& title)
{
    return showsThat([&](const auto& windows) { return frontTitle(windows) == title; });
}

testing::AssertionResult ProgramDriver::showsThat(const std::function<bool(const ShownControl&)>& condition)
{
    ShownControl windows;
    bool isTrue = false;
    const auto hasEnded = [this] { return m_process.state() == QProcess::NotRunning; };
    // The end of the process also ends the wait, so that a crash is reported without using up all
    // patience. `isTrue` tells the two cases apart. The condition runs once per look and may keep
    // state between looks, as in pointOf().
    if (eventually([&] { return (isTrue = condition(windows = look())) || hasEnded(); }) && isTrue)
        return testing::AssertionSuccess();
    if (hasEnded())
        return testing::AssertionFailure() << "The program has ended with code " << m_process.exitCode();
    return testing::AssertionFailure() << "With \"" << frontTitle(windows).toStdString() << "\" in front it shows:\n"
                                       << windows.outline();
}

void ProgramDriver::require(const testing::AssertionResult& result, const std::string& what) const
{
    if (!result)
        throw std::runtime_error(what + ". " + result.message());
}

// ---- Acting --------------------------------------------------------------------------------------------------------

void ProgramDriver::waitUntilItTakesKeys()
{
    // Ignores the windows it is given and asks again for the flag. showsThat() serves for the
    // waiting and the failure message.
    require(showsThat([this](const auto&) { return ask().value_or(QJsonObject())["takesKeys"].toBool(); }),
        "No window takes keys");
}

void ProgramDriver::press(const QString& keys)
{
    for (const auto& key : keys.split(' ')) {
        // Waits before each key, since the one before can open or close a window.
        waitUntilItTakesKeys();
        sendInput({"key", "--delay", "0", key});
    }
}

void ProgramDriver::type(const QString& text)
{
    waitUntilItTakesKeys();
    // After "--", a text that begins with a hyphen is typed and not read as an option.
    sendInput({"type", "--delay", "2", "--", text});
}

void ProgramDriver::click(const Control& control, const QString& modifiers)
{
    moveMouseTo(control);
    sendClicks(1, modifiers.isEmpty() ? QStringList {"click", "1"}
                                      : QStringList {"keydown", modifiers, "click", "1", "keyup", modifiers});
}

// Clicks of one and the same millisecond are no double click to Qt.
void ProgramDriver::doubleClick(const Control& control)
{
    moveMouseTo(control);
    sendClicks(2, {"click", "--repeat", "2", "--delay", "20", "1"});
}

void ProgramDriver::rightClick(const Control& control)
{
    moveMouseTo(control);
    sendClicks(1, {"click", "3"});
}

// The window manager sees each click first. While it has no time, keys overtake the clicks that it holds.
void ProgramDriver::sendClicks(int count, const QStringList& arguments)
{
    // Nullopt means that the program gave no answer, which is not the same as zero clicks.
    const auto numClicks = [this] {
        const auto answer = ask();
        return answer ? std::optional((*answer)["numClicks"].toInt()) : std::nullopt;
    };
    const auto before = numClicks();
    sendInput(arguments);
    const auto haveArrived = [&] {
        const auto now = numClicks();
        // With 5 clicks before and a double click, this waits for 7.
        return !before || !now || *now >= *before + count;  // a click can end the program
    };
    if (!eventually(haveArrived))
        throw std::runtime_error("The program does not get its clicks");
}

void ProgramDriver::choose(const QStringList& path)
{
    // Each click waits for its item, which gives a menu the time to open.
    for (const auto& item : path)
        click(item);
}

void ProgramDriver::drag(const Control& control, QPoint distance)
{
    mouseDown(control);
    moveMouseBy(distance);
    mouseUp();
}

void ProgramDriver::dragTo(const Control& control, const Control& target)
{
    // Both points are taken before the button goes down, so the target must already be visible and
    // enabled then.
    drag(control, pointOf(target) - pointOf(control));
}

void ProgramDriver::mouseDown(const Control& control)
{
    moveMouseTo(control);
    sendInput({"mousedown", "1"});
}

// In steps: the first begins a drag, the later ones are seen by where it goes.
void ProgramDriver::moveMouseBy(QPoint distance)
{
    constexpr int steps = 3;
    // A distance of 60 is sent as 20, 40 and 60 from the start. m_pointer changes only after the
    // loop, as each step counts from the same point.
    for (int step = 1; step <= steps; ++step)
        sendInput(moveTo(m_pointer + distance * step / steps));
    m_pointer += distance;
}

void ProgramDriver::mouseUp() { sendInput({"mouseup", "1"}); }

QPoint ProgramDriver::pointOf(const Control& control)
{
    QRect frame;
    const auto isAtRest = [&](const ShownControl& windows) {
        const auto found = windows.find(control);
        // Compares the frame with that of the look before, so it takes at least two looks. A
        // control that is missing or disabled resets the frame to empty, and the comparison starts
        // again.
        const auto before = std::exchange(frame, found && found->isEnabled ? found->frame : QRect());
        return !frame.isEmpty() && frame == before;
    };
    require(showsThat(isAtRest), "The mouse cannot reach " + control.text());
    // The factor is the size less one, so that 1 still hits the control: with a width of 100 it
    // gives 99, the last column.
    const auto point = frame.topLeft()
        + QPoint(int(control.point.x() * (frame.width() - 1)), int(control.point.y() * (frame.height() - 1)));
    if (!QGuiApplication::screenAt(point))
        throw std::runtime_error(control.text() + " lies outside the screen");
    return point;
}

// Moves to a point beside the control first, so that two quick clicks on it are no double click.
void ProgramDriver::moveMouseTo(const Control& control)
{
    waitUntilItTakesKeys();
    // If pointOf() throws, m_pointer keeps its old value, as the mouse has not moved.
    const auto before = std::exchange(m_pointer, pointOf(control));
    // The detour goes 20 pixels to the left, or to the right near the left edge: from x = 300 to
    // 280, but from 12 to 32.
    if ((m_pointer - before).manhattanLength() < 20)
        sendInput(moveTo(m_pointer + QPoint(m_pointer.x() < 20 ? 20 : -20, 0)));
    sendInput(moveTo(m_pointer));
}

void ProgramDriver::sendInput(const QStringList& arguments)
{
    if (QProcess::execute("xdotool", arguments) != 0)
        throw std::runtime_error("xdotool fails at " + arguments.join(' ').toStdString());
    // The answer does not matter, only that the program has got round to giving one. None is fine
    // too, since input such as Ctrl+Q can end the program.
    ask();
}
