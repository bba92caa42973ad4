// The keyboard window, for playing without a hardware keyboard: it shows a piano for the mouse, or the computer's
// keyboard as an instrument. It floats above a concert's main window, steps aside while that is minimized or shows a
// sheet, and closes with it. Whenever it could miss the release of a key, it lets go what it plays. Main thread only.
#pragma once

#include <QPointer>
#include <QVariantAnimation>
#include <QVariantMap>
#include <array>

#include "frameworks/KxCore/ui/DfOctavePickerView.h"
#include "frameworks/KxCore/ui/JxTexturedWindow.h"
#include "frameworks/KxCore/ui/KeyRepeatDetector.h"
#include "platform/ui/WindowController.h"

class WsNewCapsLockKeyboardController;
class WsNewKeyboardController;
class WsSwitchControl;

// Stored in the window's states.
enum class WsKeyboardViewMode { None = -1, Piano, ComputerKeyboard };

class WsNewKeyboardWindowController : public WindowController, private JxTexturedWindowDelegate {
    Q_OBJECT
public:
    WsNewKeyboardWindowController();
    ~WsNewKeyboardWindowController() override;

    // The window to follow, or null; set while the keyboard window is closed.
    void setMainWindow(QWidget* mainWindow);

    // Each shows the window in that mode, unless it is shown so already. Closing the window ends that.
    void openKeyboardAndCenter(bool center) { open(WsKeyboardViewMode::Piano, center); }
    void openCapsLockKeyboardAndCenter(bool center) { open(WsKeyboardViewMode::ComputerKeyboard, center); }
    // None until the window is first opened.
    WsKeyboardViewMode currentViewMode() const { return m_currentViewMode; }

    // For the application's dispatch of events: takes a key event on its way to any window, before shortcuts and
    // widgets see it. True when it must go no further. Keys are left to dialogs, menus and text fields, and to
    // shortcuts with a modifier; releases always count.
    bool handleKeyEvent(QKeyEvent& event);
    // True when the key was used; never while the window has stepped aside.
    bool handleKeyCodeDown(KeyCode key, bool isARepeat);
    bool handleKeyCodeUp(KeyCode key);

    void playingNotesOff();
    // Only what the piano shows.
    void visualNotesOff();

    // The list of the computer keyboard's keys, for which the window grows downwards.
    bool isDetailsAreaVisible() const { return m_isDetailsAreaVisible; }
    void setDetailsAreaVisible(bool isVisible);

    // Sizes, place and values as a property list. They are set before the window is opened; the mode is not read.
    QVariantMap states() const;
    void setStates(const QVariantMap& states);

    WsNewKeyboardController& keyboardController() const { return *m_newKeyboardController; }
    WsNewCapsLockKeyboardController& capsLockKeyboardController() const { return *m_newCapsLockKeyboardController; }
    DfOctavePickerView& pickerView() const { return *m_pickerView; }

signals:
    void closed();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    QStringList texturedWindowGetImageNamesSet() const override;
    JxTexturedFrameView* texturedWindowMakeFrameView(JxTexturedWindow& window) const override;
    void texturedWindowSetTitleFontAttributes(JxTitleAttributes& title, JxTitleAttributes& shadow) const override;
    QSize windowWillResizeToSize(QSize size) override;

    JxTexturedWindow& texturedWindow() const { return *static_cast<JxTexturedWindow*>(window()); }
    bool showsPiano() const { return m_currentViewMode == WsKeyboardViewMode::Piano; }
    QSize& sizeOfCurrentMode() { return showsPiano() ? m_pianoSize : m_computerKeyboardSize; }

    void makeControls();
    void open(WsKeyboardViewMode mode, bool center);
    void showViewsOfCurrentMode();
    void setLeftRangeKey(int whiteKey);
    void animateToSize(QSize size);
    void layOut();

    void mainWindowEvent(const QEvent& event);
    void modalWindowDidOpen();
    void orderOut();
    void orderFront();

    std::unique_ptr<WsNewKeyboardController> m_newKeyboardController;
    std::unique_ptr<WsNewCapsLockKeyboardController> m_newCapsLockKeyboardController;
    DfOctavePickerView* m_pickerView = nullptr;
    WsSwitchControl* m_switchButton = nullptr;
    QPointer<QWidget> m_mainWindow;

    WsKeyboardViewMode m_currentViewMode = WsKeyboardViewMode::None;
    QSize m_pianoSize {486, 111};
    QSize m_computerKeyboardSize {706, 313};
    QPoint m_lastTopLeftWindowPoint;
    bool m_isDetailsAreaVisible = false;
    bool m_orderedOut = false;  // hidden because of the main window
    KeyRepeatDetector m_keyRepeats;
    QVariantAnimation m_sizeAnimation;
};
