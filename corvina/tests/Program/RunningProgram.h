// For all tests of the whole program: Corvina on a desktop and a sound server of its own, with a MIDI keyboard plugged
// in and its outputs recorded. ProgramDriver.h tells how to work its windows, Listener.h how to hear it.
//
//     stage::RunningProgram program;
//     program.openConcert();
//     program.keyboard.play({0x90, 69, 100});
//     EXPECT_TRUE(program.sounds());
//     program.click({"mixer", "Mute"});
//     EXPECT_TRUE(program.isSilent());
#pragma once

#include <QFile>
#include <QVariantMap>
#include <functional>
#include <memory>

#include "corvina/tests/Engine/Desk.h"
#include "corvina/tests/Program/Listener.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/program/ProgramDriver.h"

namespace stage {

// A base class, so that it is there before the program and still there after it.
struct SoundSystem {
    JackServer server {rate};
    JackClient keyboardClient {"Keyboard", server.name()};
    JackClient listenerClient {"Listener", server.name()};
    Desk keyboard {keyboardClient};
    Listener sound {listenerClient};

    // The server dies, and another one takes its place. Keyboard and listener are new ones: JACK's library loses one now
    // and then when several clients of a program go from one server to the next, which only tests have.
    void replaceServer(uint32_t otherRate, uint32_t period)
    {
        server.kill();
        std::destroy_at(&sound);
        std::destroy_at(&keyboard);
        std::destroy_at(&listenerClient);
        std::destroy_at(&keyboardClient);
        server.start(otherRate, period);
        std::construct_at(&keyboardClient, "Keyboard", server.name());
        std::construct_at(&listenerClient, "Listener", server.name());
        std::construct_at(&keyboard, keyboardClient);
        std::construct_at(&sound, listenerClient);
    }
};

// What draws the screen controls. The header of its pane has the same name while patches are edited.
inline Control theStage() { return Control("Workspace").number(-1); }

class RunningProgram : public SoundSystem, public ProgramDriver {
public:
    // CORVINA_PROGRAM in the environment names another program than the one in the build folder: an installed one.
    static QString path()
    {
        return qEnvironmentVariable("CORVINA_PROGRAM", QCoreApplication::applicationDirPath() + "/corvina");
    }

    RunningProgram() : ProgramDriver(path())
    {
        setEnvironment("JACK_DEFAULT_SERVER", QString::fromStdString(server.name()));
        setPreferences({});
    }

    // Before it starts. Overloads are not told: they come from the other tests that run.
    void setPreferences(QVariantMap values) const
    {
        values.insert("AudioShowOverloadMessage", false);
        home().write("Corvina/Settings.plist", writePropertyList(values, PropertyListFormat::Xml).toStdString());
    }

    // A path in its home folder.
    QString pathOf(const QString& name) const { return QString::fromStdString(home().path()) + '/' + name; }

    // Starts the program with that concert, or a new one of the smallest template, and waits for it. For a start with
    // questions, call start(), answer them, and call waitForConcert().
    void openConcert(const QString& path = {})
    {
        start(path.isEmpty() ? QStringList() : QStringList(path));
        path.isEmpty() ? chooseTemplate() : waitForConcert();
    }

    // The smallest one, while the program offers templates.
    void chooseTemplate()
    {
        click("Starting Points");
        click("Choose");
        waitForConcert();
    }

    // Returns when a concert's window is in front, and keyboard and listener are connected.
    void waitForConcert()
    {
        const auto isInFront = showsThat([](const ShownControl& windows) {
            return std::ranges::any_of(
                windows.children, [](const auto& window) { return window.isFront && window.find("Full Screen"); });
        });
        if (!isInFront)
            throw std::runtime_error(std::string("No concert has opened. ") + isInFront.message());
        const auto isConnected = [this] {
            return server.areConnected("Keyboard:out", "Corvina:") && server.areConnected("Listener:left", "Corvina:")
                && server.areConnected("Listener:right", "Corvina:");
        };
        if (!eventually(isConnected))
            throw std::runtime_error("The program is not connected:\n" + server.run("jack_lsp -c"));
        sound.record(0.1);  // a connection carries data from a later period on
    }

    // Saves the concert in the home folder, and returns its path.
    QString saveAs(const QString& name)
    {
        press("ctrl+shift+s");
        find("Cancel");
        type(pathOf(name));
        press("Return");
        // The window that had the keyboard before has it again, which may be a plug-in's.
        EXPECT_TRUE(showsThat([&](const ShownControl& windows) {
            return std::ranges::any_of(windows.children, [&](const auto& window) { return window.title == name; });
        }));
        return pathOf(name);
    }

    // Saves what is selected in the patch list as a file in the home folder, by "Save as Set..." or "Save as Patch...".
    void exportAs(const char* command, const QString& name)
    {
        choose({"File", "Import and Export", command});
        find("Cancel");
        press("ctrl+a");
        type(pathOf(name));
        press("Return");
        if (!eventually([&] { return QFile::exists(pathOf(name) + "/nodes.plist"); }))
            throw std::runtime_error("Nothing was saved as " + name.toStdString());
    }
    void importPatches(const QString& name)
    {
        choose({"File", "Import and Export", "Import Patches and Sets…"});
        find("Cancel");
        type(pathOf(name));
        press("Return");
    }

    void fillIn(const Control& field, const QString& text)
    {
        doubleClick(field);
        press("ctrl+a");
        type(text);
        press("Return");
    }
    // Presses a Learn button, does `use` until a control's name begins like that, and ends learning. `use` moves what
    // is to be learned.
    void learn(const Control& button, const std::string& name, const std::function<void()>& use)
    {
        click(button);
        EXPECT_TRUE(eventually([&] {
            use();
            keyboard.finish();
            return look().outline().find("  " + name) != std::string::npos;
        })) << name;
        press("ctrl+l");
    }

    // What the selected screen control is to drive, row after row of its inspector. Returns when it does: until then a
    // tab says that it has no mapping, or what it does without one.
    void mapTo(const QStringList& rows)
    {
        const auto countUnmapped = [this] {
            const auto shown = QString::fromStdString(look().outline());
            return shown.count("Unmapped") + shown.count("Same as Input");
        };
        const auto before = countUnmapped();
        for (const auto& row : rows)
            click({"Screen Control Inspector", row});
        EXPECT_TRUE(eventually([&] { return countUnmapped() < std::max<qsizetype>(before, 1); }));
    }

    // Plays a note and returns so many seconds of it. Waits for silence first.
    Recording playNote(uint8_t note, double seconds, uint8_t velocity = 100)
    {
        EXPECT_TRUE(isSilent());
        const auto start = sound.now();
        keyboard.play({0x90, note, velocity});
        const auto heard = sound.recordFromOnset(start, seconds);
        keyboard.play({0x80, note, 0});
        return heard;
    }

    // Both wait for it, and first until all is sent that the keyboard has played.
    [[nodiscard]] bool sounds() const
    {
        keyboard.finish();
        return eventually([this] { return std::max(sound.left(), sound.right()) > 0.005; });
    }
    [[nodiscard]] bool isSilent() const
    {
        keyboard.finish();
        return eventually([this] { return std::max(sound.left(), sound.right()) < silence; });
    }
};

}  // namespace stage
