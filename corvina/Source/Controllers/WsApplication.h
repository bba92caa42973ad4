// The application object: it decides which commands there are in each mode of the main window and whether the program
// may quit, and knows the concert in front. Main thread only.
#pragma once

#include <QApplication>
#include <memory>

#include "corvina/Source/Controllers/WsWindowMode.h"
#include "platform/ui/Commands.h"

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
    bool validate(const QString& command, QAction& item) override;

    // The keyboard window lasts from its opening to its closing.
    void openKeyboardWindowForModeAndCenter(WsKeyboardViewMode mode, bool center);
    void closeKeyboardWindow();
    bool isKeyboardWindowOpen() const;
    // None while it is not open.
    WsKeyboardViewMode currentViewMode() const;

public slots:
    // Steps of the one who plays.
    void performPreviousPatch(QObject* sender);
    void performNextPatch(QObject* sender);
    void performPreviousSet(QObject* sender);
    void performNextSet(QObject* sender);

    // Show the piano for the mouse, or the computer's keyboard as an instrument; the same command takes it away again.
    void openKeyboardPanel(QObject* sender);
    void openCapsLockKeyboardPanel(QObject* sender);

    // Shows the plug-ins of other makers.
    void openAUManager(QObject* sender);

    // Quits, as QCoreApplication::quit() and the end of the session do. Nothing happens while another program's audio
    // runs through this one.
    void terminate(QObject* sender);

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    WsNewKeyboardWindowController& sharedKeyboardWindowController();
    void toggleKeyboardWindow(WsKeyboardViewMode mode);

    std::unique_ptr<WsNewKeyboardWindowController> m_combinedKeyboardController;  // made when it is first wanted
};

// Whether all these keys are held just now.
bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys);
