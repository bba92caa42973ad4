// Shows the progress while the program starts. Main thread only.
//
//     WsSplashPanel::sharedInstance().showStartUpWindow();
//     WsSplashPanel::sharedInstance().setStatusString(tr("Initializing MIDI..."));
//     WsSplashPanel::releaseSharedInstance();
#pragma once

#include <QLabel>
#include <memory>

#include "frameworks/KxCore/ui/JxSingleton.h"

// A window that closes when the user clicks on it or presses a key.
class WsSplashWindow : public QWidget {
public:
    WsSplashWindow();

protected:
    bool event(QEvent* event) override;
};

class WsSplashPanel : public JxSingleton<WsSplashPanel> {
public:
    void showStartUpWindow();
    // Draws the text at once, as the main thread is busy during start-up. No effect while the window is hidden.
    void setStatusString(const QString& status);
    void hideStartUpWindow() { m_window.reset(); }
    bool isShown() const { return m_window && m_window->isVisible(); }

private:
    std::unique_ptr<WsSplashWindow> m_window;
    QLabel* m_statusField = nullptr;
};
