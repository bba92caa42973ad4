// The application object: it decides which commands there are in each mode of the main window and whether the program
// may quit, and knows the concert in front. Main thread only.
#pragma once

#include <QApplication>
#include <memory>
#include <optional>

#include "corvina/Source/Controllers/Window/Swipe.h"
#include "corvina/Source/Models/WsWindowMode.h"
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

    // Those of the concert that is played; null when none is open.
    static WsDocument* currentDocument();
    static WsMainWindowController* mainWindowController();

    // Commands whose names begin with "perform" exist only while a concert is played, in window modes 3 and 4; those
    // that begin with "fullScreen" in full screen, where all others but "all..." are gone.
    static bool hasCommandInMode(const QString& command, WsWindowMode windowMode);
    // What a command of the edited concert is called in full screen, for those that are wanted there, too: the key for
    // Panic is the same in all modes. Empty for others.
    static QString fullScreenCommand(const QString& command);
    bool validate(const QString& command, QAction& item) override;

    // For whoever has to know exactly which program this is.
    static QString versionCreditsString() { return applicationVersion(); }

    // The keyboard window lasts from its opening to its closing.
    void openKeyboardWindowForModeAndCenter(WsKeyboardViewMode mode, bool center);
    void closeKeyboardWindow();
    bool isKeyboardWindowOpen() const;
    // None while it is not open.
    WsKeyboardViewMode currentViewMode() const;

    // The remote control listens while the main window fills the screen.
    void setFullScreen(bool isFullScreen);
    void korvanRemoteButtonPressedDown(int button, bool isPressed);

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
    // Steps of the one who plays.
    void performPreviousPatch(QObject* sender);
    void performNextPatch(QObject* sender);
    void performPreviousSet(QObject* sender);
    void performNextSet(QObject* sender);

    // Show the piano for the mouse, or the computer's keyboard as an instrument; the same command takes it away again.
    void openKeyboardPanel(QObject* sender);
    void openCapsLockKeyboardPanel(QObject* sender);

    // Lets the user choose the items of the main window's tool bar.
    void customizeToolbar(QObject* sender);

    // Shows the plug-ins of other makers.
    void openAUManager(QObject* sender);
    // Shows the settings of an audio interface that has some of its own.
    void openApogeePanel(QObject* sender);
    // Shows the loops of the user's library.
    void openLoopBrowser(QObject* sender);

    // Takes the template chooser away, which would be in front.
    void showPreferences(QObject* sender);
    void openAboutPanel(QObject* sender);
    // The sender's data() is the address to open, with the desktop's program for it, or the page of the help.
    void openURLItem(QObject* sender);
    void openHelpBookItem(QObject* sender);

    // Asks where to save what support staff need to know of program and machine: Support/SupportProfile.cpp.
    void createSupportProfile(QObject* sender);

    // Quits, as QCoreApplication::quit() and the end of the session do. Nothing happens while another program's audio
    // runs through this one.
    void terminate(QObject* sender);

    // What is typed to find a patch reaches nobody else. A swipe on the touchpad to the left or up is a step to the next
    // patch, and the opposite one back.
    bool notify(QObject* receiver, QEvent* event) override;

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    WsNewKeyboardWindowController& sharedKeyboardWindowController();
    void toggleKeyboardWindow(WsKeyboardViewMode mode);
    bool findPatch(const QKeyEvent& event);
    void handleGesture(const QNativeGestureEvent& event);

    Swipe m_swipe;
    Observation m_modeObservation;
    std::optional<QString> m_findText;  // while a patch is looked for
    DelayedCalls m_delayed;
    std::unique_ptr<WsNewKeyboardWindowController> m_combinedKeyboardController;  // made when it is first wanted
};

// Whether all these keys are held just now.
bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys);
