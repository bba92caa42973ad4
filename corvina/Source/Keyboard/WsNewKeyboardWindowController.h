// The keyboard window: a piano for the mouse that floats above the main window, and leaves the computer's keyboard to
// that. Closing it lets go whatever it plays. Main thread only.
#pragma once

#include <QPointer>

#include "platform/ui/WindowController.h"

class WsNewKeyboardView;

class WsNewKeyboardWindowController : public WindowController {
    Q_OBJECT
public:
    WsNewKeyboardWindowController();

    // Shows the piano above that window, which may be null, and closes with it.
    void openKeyboard(QWidget* mainWindow);
    void closeKeyboard();
    bool isKeyboardOpen() const { return window()->isVisible(); }

    WsNewKeyboardView* keyboardView() const { return m_keyboardView; }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    WsNewKeyboardView* m_keyboardView;
    QPointer<QWidget> m_mainWindow;
};
