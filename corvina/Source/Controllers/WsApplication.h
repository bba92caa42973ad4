// The application object. Decides which commands are available in each mode of the main window, and whether the program
// can quit; knows the current concert. Main thread only.
#pragma once

#include <QApplication>
#include <QVariantMap>
#include <memory>
#include <optional>

#include "corvina/Source/Controllers/Window/Swipe.h"
#include "corvina/Source/Models/WsWindowMode.h"
#include "frameworks/KxCore/ui/KeyRepeatDetector.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"

class QKeyEvent;
class WsDocument;
class WsMainWindowController;
class WsNewKeyboardWindowController;
enum class WsKeyboardViewMode;

class WsApplication : public QApplication, public CommandValidator {
    Q_OBJECT
public:
    WsApplication(int& argc, char** argv);
    ~WsApplication() override;

    // For the concert that is played; null if none is open.
    static WsDocument* currentDocument();
    static WsMainWindowController* mainWindowController();

    // Commands that begin with "perform" are available only while a concert is played (window modes 3 and 4), those
    // that begin with "fullScreen" only in full screen. In full screen, all others except "all..." are disabled.
    static bool hasCommandInMode(const QString& command, WsWindowMode windowMode);
    // The name of the full screen variant of a command, for those that have one: Panic has the same key in all modes.
    // Empty for other commands.
    static QString fullScreenCommand(const QString& command);
    bool validate(const QString& command, QAction& item) override;

    // The exact version of the program, for support.
    static QString versionCreditsString() { return applicationVersion(); }

    // The keyboard window exists only while it is open.
    void openKeyboardWindowForModeAndCenter(WsKeyboardViewMode mode, bool center);
    void closeKeyboardWindow();
    // Moves it above another concert's window. Does nothing while it is closed.
    void moveKeyboardWindowAbove(QWidget* mainWindow);
    bool isKeyboardWindowOpen() const;
    // None while the keyboard window is closed.
    WsKeyboardViewMode currentViewMode() const;

    // Call when the main window enters or leaves full screen; the remote control is active only there.
    void setFullScreen(bool isFullScreen);
    void korvanRemoteButtonPressedDown(int button, bool isPressed);

signals:
    // The program quits, and asks nothing more: it must not open anything now.
    void willQuit();

public slots:
    void fullScreenToggleMasterMute(QObject* sender);
    void fullScreenLeaveFullScreenMode(QObject* sender);
    void fullScreenResetMIDI(QObject* sender);
    void fullScreenToggleTunerMode(QObject* sender);
    void fullScreenSwitchPatch(QObject* sender);
    void fullScreenSwitchSet(QObject* sender);
    void allToggleTunerMode(QObject* sender);
    void allTogglePlayStop(QObject* sender);

    void performBeginFindPatch(QObject* sender);
    void performEndFindPatch(QObject* sender);
    // The performer's steps through the patches.
    void performPreviousPatch(QObject* sender);
    void performNextPatch(QObject* sender);
    void performPreviousSet(QObject* sender);
    void performNextSet(QObject* sender);

    // Show the on-screen piano, or the computer's keyboard as an instrument. The same command hides it again.
    void openKeyboardPanel(QObject* sender);
    void openCapsLockKeyboardPanel(QObject* sender);

    // Lets the user choose the items in the main window's tool bar.
    void customizeToolbar(QObject* sender);

    // Shows the manager of third-party plug-ins.
    void openAUManager(QObject* sender);
    // Shows the settings of audio interfaces that have their own panel.
    void openApogeePanel(QObject* sender);
    // Shows the loop library.
    void openLoopBrowser(QObject* sender);

    // Hides the template chooser, which would cover the window.
    void showPreferences(QObject* sender);
    void openAboutPanel(QObject* sender);
    // The sender's data() is an address, which is opened with the desktop's default program, or a page of the help.
    void openURLItem(QObject* sender);
    void openHelpBookItem(QObject* sender);

    // Asks where to save a report for support staff: see Support/SupportProfile.cpp.
    void createSupportProfile(QObject* sender);

    // Quits, like QCoreApplication::quit() and the end of the session. No effect while this program processes the audio
    // of another program.
    void terminate(QObject* sender);

    // Intercepts keys while the user types the name of a patch to find, and swipes on the touchpad: to the left or up
    // selects the next patch, the opposite direction the previous one. Marks key repeats.
    bool notify(QObject* receiver, QEvent* event) override;

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    WsNewKeyboardWindowController& sharedKeyboardWindowController();
    void toggleKeyboardWindow(WsKeyboardViewMode mode);
    void setFindText(const QString& text);
    void findPatch();
    bool typeFindText(const QKeyEvent& event);
    void handleGesture(const QNativeGestureEvent& event);

    Swipe m_swipe;
    KeyRepeatDetector m_keyRepeats;
    Observation m_modeObservation;
    std::optional<QString> m_findText;  // while the user searches for a patch
    DelayedCalls m_delayed;
    std::unique_ptr<WsNewKeyboardWindowController> m_combinedKeyboardController;  // created on first use
    QVariantMap m_keyboardStates;  // where and how it was played before it was closed
};

// Whether all of these keys are currently held.
bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys);
