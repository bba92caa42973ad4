// A keyboard window above a main window, and what it has played.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QKeyEvent>
#include <mutex>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardController.h"
#include "corvina/Source/Keyboard/WsNewKeyboardController.h"
#include "corvina/Source/Keyboard/WsNewKeyboardView.h"
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/Midi.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace keyboardTests {

// Listens to the input of the MIDI layer.
class Listener {
public:
    Listener()
    {
        WsMIDIStartup(m_jack);
        // The handler and heard() both take m_lock before they touch m_heard. An event of another
        // port leaves a text that no test expects, so it shows up as a failure.
        WsMIDIRegisterInputActivityHandler(nullptr, [this](WsMIDIPortReference port, const CEv& event) {
            const std::lock_guard guard(m_lock);
            m_heard << (port == WsMIDIPortReference::all() ? textOf(event) : "from another port");
        });
    }
    // The body runs before the members are destroyed, so the MIDI layer is shut down while m_jack,
    // m_lock and m_heard still exist.
    ~Listener() { WsMIDIShutdown(); }

    // All since the last call: "+60/100" is a note with its velocity, "-60" its end, "c64=127" a controller, "b8192"
    // the pitch wheel.
    std::string heard()
    {
        // Breath at 0 serves as a marker behind what was played before. Once "c2=0" has arrived
        // and been taken out, the events in front of it are in the list too. A test can therefore
        // not look for that event itself.
        WsMIDIInjectEvent(WsMIDIPortReference::all(), midi::ControlChange, midi::Breath, 0);
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard guard(m_lock);
            return m_heard.removeOne("c2=0");
        }));
        const std::lock_guard guard(m_lock);
        return std::exchange(m_heard, {}).join(' ').toStdString();
    }

private:
    static QString textOf(const CEv& event)
    {
        std::array<uint8_t, 3> bytes {};
        messageFromEvent(event, bytes);
        // The whole status byte is compared, with no channel masked out, so a message with other
        // channel bits ends as "?".
        switch (bytes[0]) {
        case midi::NoteOn: return QString::asprintf("+%d/%d", bytes[1], bytes[2]);
        case midi::NoteOff: return QString::asprintf("-%d", bytes[1]);
        case midi::ControlChange: return QString::asprintf("c%d=%d", bytes[1], bytes[2]);
        // The low seven bits come first: bytes 0 and 64 give 0 | 64 << 7 = 8192, the wheel at
        // rest.
        case midi::PitchBend: return QString::asprintf("b%d", bytes[1] | bytes[2] << 7);
        default: return "?";
        }
    }

    JackClient m_jack {"Corvina", "no server"};
    std::mutex m_lock;
    QStringList m_heard;
};

// As a base, Listener starts the MIDI layer before the controller is made and stops it after the
// controller is gone.
struct KeyboardWindowFixture : testing::Test, Listener {
    KeyboardWindowFixture()
    {
        mainWindow.resize(300, 200);
        showOnScreen(mainWindow);
        controller.setMainWindow(&mainWindow);
        keys.setVelocity(100);
    }

    void open(WsKeyboardViewMode mode)
    {
        mode == WsKeyboardViewMode::Piano ? controller.openKeyboardAndCenter(false)
                                          : controller.openCapsLockKeyboardAndCenter(false);
        EXPECT_TRUE(becomesVisible(window));
        EXPECT_TRUE(eventually([&] { return QApplication::activeWindow() == &window; }));
        // Drops whatever opening the window has played, so that a test starts with an empty list.
        heard();
    }

    // An event of the key at that place, as the application hands it over.
    bool send(QEvent::Type type, KeyCode key, Qt::KeyboardModifiers modifiers = {}, bool isRepeat = false)
    {
        // The key travels as a scan code, its key code plus 8 as on X11. With Qt::Key_unknown
        // there is no other hint of which key it is.
        QKeyEvent event(type, Qt::Key_unknown, modifiers, quint32(key) + 8, 0, 0, {}, isRepeat);
        return controller.handleKeyEvent(event);
    }
    bool down(KeyCode key) { return send(QEvent::KeyPress, key); }
    bool up(KeyCode key) { return send(QEvent::KeyRelease, key); }
    void tap(KeyCode key, int times = 1)
    {
        // If the press is refused, && sends no release and the expectation fails.
        for (int i = 0; i < times; ++i)
            EXPECT_TRUE(down(key) && up(key));
    }

    QWidget mainWindow;
    WsNewKeyboardWindowController controller;
    // These references lead into the controller, so they must stay below it: members are
    // initialised in the order of their declaration.
    QWidget& window = *controller.window();
    WsNewKeyboardController& pianoArea = controller.keyboardController();
    WsNewKeyboardView& piano = pianoArea.keyboardView();
    WsNewCapsLockKeyboardController& keys = controller.capsLockKeyboardController();
    DfOctavePickerView& picker = controller.pickerView();
};

}  // namespace keyboardTests
