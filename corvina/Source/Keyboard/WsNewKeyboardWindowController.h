// The keyboard window, for playing without a hardware keyboard. It shows a piano for the mouse, or the computer's
// keyboard as an instrument. It floats above a concert's main window, hides while that is minimized or shows a sheet,
// and closes with it. It releases all notes whenever it could miss a key release. Main thread only.
#pragma once

#include <QPointer>
#include <QVariantAnimation>
#include <QVariantMap>
#include <array>

#include "frameworks/KxCore/ui/DfOctavePickerView.h"
#include "frameworks/KxCore/ui/JxKeyCodeConverter.h"
#include "frameworks/KxCore/ui/JxTexturedWindow.h"
#include "platform/ui/WindowController.h"

class WsNewCapsLockKeyboardController;
class WsNewKeyboardController;
class WsSwitchControl;

// The numbers are stored in the window's states.
enum class WsKeyboardViewMode { None = -1, Piano, ComputerKeyboard };

class WsNewKeyboardWindowController : public WindowController, private JxTexturedWindowDelegate {
    Q_OBJECT
public:
    WsNewKeyboardWindowController();
    ~WsNewKeyboardWindowController() override;

    // The main window to follow, or null. Set it only while the keyboard window is closed.
    void setMainWindow(QWidget* mainWindow);

    // Show the window in that mode, unless it is already visible in this mode.
    void openKeyboardAndCenter(bool center) { open(WsKeyboardViewMode::Piano, center); }
    void openCapsLockKeyboardAndCenter(bool center) { open(WsKeyboardViewMode::ComputerKeyboard, center); }
    // None until the window is first opened.
    WsKeyboardViewMode currentViewMode() const { return m_currentViewMode; }

    // Called by the application for each key event, before shortcuts and widgets receive it. Returns true if the event
    // was used and must not be delivered. Ignores keys for dialogs, menus and text fields, and shortcuts with a
    // modifier; releases are always handled.
    bool handleKeyEvent(QKeyEvent& event);
    // True if the key was used; always false while the window is hidden because of the main window.
    bool handleKeyCodeDown(KeyCode key, bool isARepeat);
    bool handleKeyCodeUp(KeyCode key);

    void playingNotesOff();

    // The list of the computer keyboard's keys. The window grows downwards to make room for it.
    void setDetailsAreaVisible(bool isVisible);

    // Size, position and values as a property list. Set them before the window is opened; the mode is not restored.
    QVariantMap states() const;
    void setStates(const QVariantMap& states);

    WsNewKeyboardController& keyboardController() const { return *m_newKeyboardController; }
    WsNewCapsLockKeyboardController& capsLockKeyboardController() const { return *m_newCapsLockKeyboardController; }

    // ---- Offered: Corvina does not call these ----

    // Only changes the display of the piano.
    void visualNotesOff();
    bool isDetailsAreaVisible() const { return m_isDetailsAreaVisible; }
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
    bool m_hasFormerPlace = false;  // perhaps on another screen than the main window
    bool m_isDetailsAreaVisible = false;
    bool m_orderedOut = false;  // hidden because of the main window
    QVariantAnimation m_sizeAnimation;
};
