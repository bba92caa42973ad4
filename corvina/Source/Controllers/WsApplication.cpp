/*
 * Decides which commands may run in the present window mode, looks at key and gesture events
 * before Qt delivers them, and owns the keyboard window. A command meets the gate set in the
 * constructor, which lets it run, replaces it with its full-screen twin or refuses it. An input
 * event meets notify(), which corrects key repeats and, while m_findText holds a value, feeds keys
 * to the patch search; what remains goes to Qt and then to eventFilter() if the keyboard window
 * exists. The current concert and its window are looked up at each use and may be null. A request
 * to quit ends in event(), which can still refuse it.
 */
#include "corvina/Source/Controllers/WsApplication.h"

#include <QAction>
#include <QDesktopServices>
#include <QEventLoopLocker>
#include <QKeyEvent>
#include <QUrl>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Help/HelpViewer.h"
#include "corvina/Source/Controllers/Help/WsAboutPanel.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesController.h"
#include "corvina/Source/Controllers/Remote/KorvanRemote.h"
#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Activity.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/ui/PnApogeeDialog.h"
#include "pelionpro/ui/PnAudioUnitManager.h"
#include "pelionpro/ui/PnLoopBrowser.h"
#include "platform/base/Log.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/TextField.h"
#include "platform/ui/ToolBar.h"
#include "platform/ui/returnKeyboard.h"
#include "platform/ui/screenReaderEvents.h"

namespace {

// Without a concert or its window the mode is None. hasCommandInMode() then still accepts ordinary
// commands, but none that start with "fullScreen", and of those that start with "perform" only
// performClose.
WsWindowMode currentWindowMode()
{
    const auto* controller = WsApplication::mainWindowController();
    return controller ? controller->windowMode() : WsWindowMode::None;
}

// The gate lets these commands run only after the current concert has agreed to close.
bool opensConcert(const QString& command)
{
    return command == "newDocument" || command == "openDocument" || command == "openRecentDocument";
}

// The concert that "openRecentDocument" opens; the other commands let the user choose one later.
QStringList concertOf(const QString& command, const QObject* sender)
{
    // The action carries the path in its data. Any other sender, or null, gives an empty list,
    // just as for the commands without a known concert.
    const auto* item = command == "openRecentDocument" ? qobject_cast<const QAction*>(sender) : nullptr;
    return item ? QStringList(item->data().toString()) : QStringList();
}

}  // namespace

WsApplication::WsApplication(int& argc, char** argv) : QApplication(argc, argv)
{
    returnKeyboardAfterDialogs(*this);
    correctScreenReaderEvents();
    // True lets the command run, false stops it. In full screen, toggleMasterMute fails the first
    // test, so fullScreenToggleMasterMute is sent in its place and false keeps the first one from
    // running as well.
    Commands::setGate([](const QString& command, QObject* sender) {
        // Comes before all tests, so a layout drag is finished even if the command is then
        // refused.
        if (const auto* window = mainWindowController())
            window->standardWorkspaceController()->finishLayoutDrag();
        // The mode is tested first and the kind of command second, so the question about closing
        // the concert comes up only for a permitted command that opens another one.
        if (hasCommandInMode(command, currentWindowMode()))
            return !opensConcert(command)
                || WsDocumentController::sharedDocumentController()->checkToCloseCurrentDocument(
                    concertOf(command, sender));
        // A command without a twin gives an empty name, which hasCommandInMode() refuses, so
        // nothing is sent.
        if (const auto other = fullScreenCommand(command); hasCommandInMode(other, currentWindowMode()))
            Commands::sendUnasked(other, sender);
        return false;
    });
    // Ties the remote control to full screen. The handler asks for the mode of the current
    // concert's window instead of relying on the notification.
    m_modeObservation = NotificationCenter::defaultCenter().addObserver(
        WsMainWindowController::windowModeChangedNotification,
        [this](const auto&) { setFullScreen(currentWindowMode() == WsWindowMode::FullScreen); });
}

WsApplication::~WsApplication() = default;

WsDocument* WsApplication::currentDocument()
{
    const auto* documents = WsDocumentController::sharedDocumentController();
    return documents ? documents->currentDocument() : nullptr;
}

WsMainWindowController* WsApplication::mainWindowController()
{
    const auto* document = currentDocument();
    return document ? document->mainWindowController() : nullptr;
}

// ---- Commands ------------------------------------------------------------------------------------------------------

bool WsApplication::hasCommandInMode(const QString& command, WsWindowMode windowMode)
{
    const bool isFullScreen = windowMode == WsWindowMode::FullScreen;
    // In Perform mode an open dialog blocks these commands; in full screen it does not.
    // performClose is an ordinary command despite its prefix, so it falls through to the last line
    // and is refused in full screen.
    if (command.startsWith("perform") && command != "performClose")
        return isFullScreen || (windowMode == WsWindowMode::Perform && !activeModalWidget());
    if (command.startsWith("fullScreen"))
        return isFullScreen;
    if (command.isEmpty())
        return false;
    // Outside full screen all remaining commands pass. In full screen only the prefix "all" and
    // setWindowViewMode do.
    return !isFullScreen || command.startsWith("all") || command == "setWindowViewMode";
}

// Builds the name from the command: switchSet becomes "fullScreen" + "S" + "witchSet", which is
// fullScreenSwitchSet. Each name in the list therefore needs a handler below with exactly that
// spelling.
QString WsApplication::fullScreenCommand(const QString& command)
{
    for (const char* wanted : {"toggleMasterMute", "resetMIDI", "toggleTunerMode", "switchPatch", "switchSet"})
        if (command == QLatin1StringView(wanted))
            return "fullScreen" + command.left(1).toUpper() + command.mid(1);
    return {};
}

// Tests the command under its own name, without regard to a twin: toggleMasterMute gives false in
// full screen, although the gate would redirect it. While a concert is loading, every command
// gives false.
bool WsApplication::validate(const QString& command, QAction& item)
{
    if (command == "openURLItem" && !item.data().toUrl().isValid())
        return false;
    // Relies on the order of the values in WsWindowMode: modes declared before Edit do not offer
    // the keyboard window.
    if ((command == "openKeyboardPanel" || command == "openCapsLockKeyboardPanel")
        && currentWindowMode() < WsWindowMode::Edit)
        return false;
    if (command == "openApogeePanel" && !PnApplicationIsApogeeAvailable())
        return false;
    return hasCommandInMode(command, currentWindowMode())
        && !WsDocumentController::sharedDocumentController()->isLoading();
}

// These handlers use the window without a null test. The gate admits them only in full screen, and
// that mode can come only from an existing main window. Code that calls them directly has to
// ensure the same.
void WsApplication::fullScreenToggleMasterMute(QObject* sender) { mainWindowController()->toggleMasterMute(sender); }
void WsApplication::fullScreenLeaveFullScreenMode(QObject*) { mainWindowController()->leaveFullScreenMode(); }
void WsApplication::fullScreenResetMIDI(QObject* sender) { mainWindowController()->resetMIDI(sender); }
void WsApplication::fullScreenToggleTunerMode(QObject* sender) { mainWindowController()->toggleTunerMode(sender); }
void WsApplication::fullScreenSwitchPatch(QObject* sender) { mainWindowController()->switchPatch(sender); }
void WsApplication::fullScreenSwitchSet(QObject* sender) { mainWindowController()->switchSet(sender); }

// The prefix "all" passes in every mode, even without a concert, so the window has to be tested
// here.
void WsApplication::allToggleTunerMode(QObject* sender)
{
    if (auto* controller = mainWindowController())
        controller->toggleTunerMode(sender);
}

void WsApplication::allTogglePlayStop(QObject* sender)
{
    if (auto* controller = mainWindowController())
        controller->togglePlayStop(sender);
}

void WsApplication::customizeToolbar(QObject*)
{
    if (auto* controller = mainWindowController())
        controller->toolBar().runCustomizationPalette();
}

// No null test here either: the gate admits these only in Perform mode or full screen, which
// implies a current concert.
void WsApplication::performPreviousPatch(QObject*) { currentDocument()->previousPatch(this); }
void WsApplication::performNextPatch(QObject*) { currentDocument()->nextPatch(this); }
void WsApplication::performPreviousSet(QObject*) { currentDocument()->previousSet(this); }
void WsApplication::performNextSet(QObject*) { currentDocument()->nextSet(this); }

void WsApplication::openAUManager(QObject*)
{
    const auto* controller = mainWindowController();
    PnAudioUnitManager(controller ? controller->window() : nullptr);
}
void WsApplication::openApogeePanel(QObject*) { PnApplicationOpenApogeeDialog(); }

void WsApplication::showPreferences(QObject*)
{
    // Lives until this function returns, and so covers the moment between hiding the templates and
    // showing the preferences.
    const QEventLoopLocker keepsRunning;  // without a window, the program would quit
    WsDocumentController::sharedDocumentController()->hideTemplates();
    WsPreferencesController::sharedPreferencesController().showWindow();
}

void WsApplication::openAboutPanel(QObject*) { WsAboutPanel::showAboutPanel(); }

void WsApplication::openURLItem(QObject* sender)
{
    const auto* item = qobject_cast<const QAction*>(sender);
    // A sender that is no action, or an invalid address, is passed over silently. Only a valid
    // address that could not be opened is logged.
    if (const auto url = item ? item->data().toUrl() : QUrl(); url.isValid() && !QDesktopServices::openUrl(url))
        logMessage("Nothing opens %s.", qUtf8Printable(url.toString()));
}

void WsApplication::openHelpBookItem(QObject* sender)
{
    const auto* controller = mainWindowController();
    if (const auto* item = qobject_cast<const QAction*>(sender))
        HelpViewer::sharedInstance().showPage(item->data().toUrl(), controller ? controller->window() : nullptr);
}

void WsApplication::openLoopBrowser(QObject*)
{
    const auto* controller = mainWindowController();
    PnLoopBrowserOpen(controller ? controller->window() : nullptr);
}

void WsApplication::terminate(QObject*) { quit(); }

// All requests to quit arrive here, including signals and the closing of the last window.
bool WsApplication::event(QEvent* event)
{
    if (event->type() == QEvent::Quit) {
        auto* documents = WsDocumentController::sharedDocumentController();
        // An active Rewire connection refuses first, so the concerts are not asked to close in
        // vain. Ignoring the event and returning without the base class keeps the program running.
        if (PnApplicationRewireIsActive() || (documents && !documents->closeAllDocuments())) {
            event->ignore();
            return true;
        }
        // From here on nothing in this function refuses, so preferences are saved and willQuit is
        // emitted only when the program really goes on to quit.
        PnApplicationSavePreferences();
        PnLoopBrowserDelete();  // its pending work shows a panel, which would keep the program from quitting
        emit willQuit();
    }
    return QApplication::event(event);
}

// ---- The remote control --------------------------------------------------------------------------------------------

void WsApplication::setFullScreen(bool isFullScreen)
{
    auto& remote = KorvanRemote::sharedInstance();
    // Set before listening starts, so that the first button already finds its receiver.
    remote.setDelegate([this](int button, bool isPressed) { korvanRemoteButtonPressedDown(button, isPressed); });
    isFullScreen ? remote.startListening() : remote.stopListening();
}

void WsApplication::korvanRemoteButtonPressedDown(int button, bool isPressed)
{
    constexpr int32_t volumeStep = 0x10000000;
    constexpr int32_t loudest = 0x7F000000;
    auto* document = currentDocument();
    auto* controller = mainWindowController();
    const auto master = document && document->mixerModel() ? document->mixerModel()->masterChannel() : nullptr;
    // Other buttons send one burst for press and release together.
    const bool comesTwice = button <= 1 || button >= 6;
    // Buttons 0, 1, 6 and 7 report press and release, and acting on both would take two steps.
    // Buttons 2 to 5 report once, so they act whatever isPressed says.
    if (!controller || !master || (comesTwice && !isPressed))
        return;
    const int32_t volume = master->longVolume();
    switch (button) {
    // Limits before adding, because 0x7F000000 + 0x10000000 does not fit into int32_t. From
    // 0x78000000, min gives 0x6F000000 and the sum is exactly 0x7F000000.
    case 0: return master->setLongVolume(std::min(volume, loudest - volumeStep) + volumeStep);
    // Near the bottom the difference turns negative and is raised to 0: 0x08000000 becomes 0, not
    // -0x08000000.
    case 1: return master->setLongVolume(std::max(volume - volumeStep, 0));
    case 2: return controller->setWindowMode(WsWindowMode::Edit);
    case 3: return controller->toggleTunerMode(this);
    case 4: return document->nextPatch(this);
    case 5: return document->previousPatch(this);
    case 6: return document->nextSet(this);
    case 7: return document->previousSet(this);
    default: return;
    }
}

// ---- Finding a patch -----------------------------------------------------------------------------------------------

void WsApplication::performBeginFindPatch(QObject*)
{
    // An empty text is not the same as no text: it starts the search, and from now on notify()
    // passes keys to typeFindText().
    setFindText({});
    announce(tr("Find Patch"));
}

void WsApplication::performEndFindPatch(QObject*)
{
    // Both calls are cancelled before the text goes, since a late findPatch() would read a value
    // that no longer exists. Harmless when no search is running.
    m_delayed.cancel("findPatch");
    m_delayed.cancel("performEndFindPatch");
    m_findText.reset();
}

// Searches when typing pauses: on the way to "9A", patch 9 must not play.
void WsApplication::setFindText(const QString& text)
{
    // Drops the old text and both delayed calls, so each key starts the waiting anew. As
    // m_findText is reset before `text` is read, `text` must not refer to it; the callers pass
    // temporary strings.
    performEndFindPatch(nullptr);
    m_findText = text;
    const auto* document = currentDocument();
    const auto chosen = document ? document->corvinaEngine()->chosenNode() : nullptr;
    m_delayed.perform("findPatch", 1, [this, chosen] {
        // A pedal or a program change may have chosen another patch meanwhile.
        if (const auto* current = currentDocument(); current && current->corvinaEngine()->chosenNode() == chosen)
            findPatch();
    });
    // Later than the search, so the text outlives it for a while: after "9" has been found, a
    // quick "A" still makes "9A".
    m_delayed.perform("performEndFindPatch", 2, [this] { performEndFindPatch(nullptr); });
}

void WsApplication::findPatch()
{
    // Requires a running search. Empty text looks for nothing and leaves the patch as it is.
    if (const auto* controller = mainWindowController(); controller && !m_findText->isEmpty())
        controller->outlineController()->processQuickSearchWithStringRestrictToPatches(*m_findText, true);
}

// Returns true if the key was for the search.
bool WsApplication::typeFindText(const QKeyEvent& event)
{
    const auto key = event.key();
    // Without a main window, with a dialog open or with the focus in a text field, the key belongs
    // to someone else: the search ends and the key is passed on.
    const bool isElsewhere = !mainWindowController() || activeModalWidget() || takesTyping(focusWidget());
    const bool isReturn = key == Qt::Key_Return || key == Qt::Key_Enter;
    if (isElsewhere || isReturn || key == Qt::Key_Escape) {
        // Return searches at once instead of waiting for the pause. This must precede the end of
        // the search, which clears the text.
        if (isReturn && !isElsewhere)
            findPatch();
        performEndFindPatch(nullptr);
        return !isElsewhere;
    }
    // Space works like Play and Stop unless a name is being typed.
    if (key == Qt::Key_Space && (m_findText->isEmpty() || !m_delayed.cancel("findPatch"))) {
        // Reached if nothing has been typed or the search has already run. While a search is still
        // pending, the space is added to the text below, as in a name of two words, and
        // setFindText() schedules the search again.
        performEndFindPatch(nullptr);
        return false;
    }
    if (key == Qt::Key_Backspace) {
        // chopped() must not be asked for more characters than there are, so on empty text it
        // removes 0. The waiting starts anew even then.
        setFindText(m_findText->chopped(std::min<qsizetype>(m_findText->size(), 1)));
        return true;
    }
    // Keys without printable text, such as arrows or Shift alone, go on to the window and do not
    // prolong the search.
    if (event.text().isEmpty() || !event.text().front().isPrint())
        return false;
    setFindText(*m_findText + event.text());
    return true;
}

// Qt offers a key to shortcuts before the focused window gets it, and sends key events to the window before its
// widgets.
bool WsApplication::notify(QObject* receiver, QEvent* event)
{
    const auto type = event->type();
    if (event->isInputEvent()) {
        activity::note();
        activity::endRest();
    }
    if (const auto repeat = receiver->isWindowType() ? m_keyRepeats.correctionOf(*event) : nullptr) {
        // The corrected event takes the whole path through this function in place of the original.
        // Qt looks at the original afterwards, so the accepted state is copied back.
        // correctionOf() must return null for its own corrections, or this would never end.
        const bool isHandled = notify(receiver, repeat.get());
        event->setAccepted(repeat->isAccepted());
        return isHandled;
    }
    // Looking only at windows counts a gesture once, not again for each widget it is passed to.
    // The event still goes on to Qt.
    if (type == QEvent::NativeGesture && receiver->isWindowType())
        handleGesture(*static_cast<QNativeGestureEvent*>(event));
    if (!m_findText || (type != QEvent::KeyPress && type != QEvent::ShortcutOverride) || !receiver->isWindowType())
        return QApplication::notify(receiver, event);
    const auto& key = *static_cast<QKeyEvent*>(event);
    const auto* controller = mainWindowController();
    // Read before the search handles the key, so that one Escape can end both the search and
    // learning.
    const bool endsLearning = key.key() == Qt::Key_Escape && controller && controller->learnController().learnModeEnabled();
    // Combinations with these modifiers stay available as commands and leave the search running.
    // Shift is not among them, because capital letters are typed with it.
    if (key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))
        return QApplication::notify(receiver, event);
    if (type == QEvent::ShortcutOverride) {
        event->accept();  // accepting makes Qt send a KeyPress
        return true;
    }
    // typeFindText() comes first because it must run even when learning is to end. Its result is
    // then overruled and Escape also travels on to the window.
    return (typeFindText(key) && !endsLearning) || QApplication::notify(receiver, event);
}

void WsApplication::handleGesture(const QNativeGestureEvent& event)
{
    // A step of 0 means that there is nothing to do yet. Sending a command instead of calling the
    // handler keeps the rules for the window mode in force.
    if (const int step = m_swipe.stepAfter(event))
        Commands::send(step > 0 ? "performNextPatch" : "performPreviousPatch", this);
}

// ---- The keyboard window -------------------------------------------------------------------------------------------

void WsApplication::openKeyboardPanel(QObject*) { toggleKeyboardWindow(WsKeyboardViewMode::Piano); }
void WsApplication::openCapsLockKeyboardPanel(QObject*) { toggleKeyboardWindow(WsKeyboardViewMode::ComputerKeyboard); }

void WsApplication::toggleKeyboardWindow(WsKeyboardViewMode mode)
{
    // A closed window counts as None, so the command opens it. If the piano is showing, the
    // command for the computer keyboard switches the same window over; the same command again
    // closes it.
    currentViewMode() == mode ? closeKeyboardWindow() : openKeyboardWindowForModeAndCenter(mode, false);
}

void WsApplication::openKeyboardWindowForModeAndCenter(WsKeyboardViewMode mode, bool center)
{
    if (mode == WsKeyboardViewMode::Piano)
        sharedKeyboardWindowController().openKeyboardAndCenter(center);
    else if (mode == WsKeyboardViewMode::ComputerKeyboard)
        sharedKeyboardWindowController().openCapsLockKeyboardAndCenter(center);
}

void WsApplication::closeKeyboardWindow()
{
    // The handler of the closed signal gives up the controller, so the pointer must not be used
    // after this call.
    if (isKeyboardWindowOpen())
        m_combinedKeyboardController->window()->close();
}

void WsApplication::moveKeyboardWindowAbove(QWidget* mainWindow)
{
    // Does not create the keyboard window. One created later takes the main window of that moment.
    if (m_combinedKeyboardController)
        m_combinedKeyboardController->setMainWindow(mainWindow);
}

bool WsApplication::isKeyboardWindowOpen() const
{
    // The controller exists shortly before its window is shown, so both have to be tested.
    return m_combinedKeyboardController && m_combinedKeyboardController->window()->isVisible();
}

WsKeyboardViewMode WsApplication::currentViewMode() const
{
    return isKeyboardWindowOpen() ? m_combinedKeyboardController->currentViewMode() : WsKeyboardViewMode::None;
}

WsNewKeyboardWindowController& WsApplication::sharedKeyboardWindowController()
{
    if (m_combinedKeyboardController)
        return *m_combinedKeyboardController;
    m_combinedKeyboardController = std::make_unique<WsNewKeyboardWindowController>();
    const auto* mainController = mainWindowController();
    m_combinedKeyboardController->setMainWindow(mainController ? mainController->window() : nullptr);
    // Restores what the last keyboard window left behind when it closed.
    m_combinedKeyboardController->setStates(m_keyboardStates);
    // The handler runs once only: a second run would find the pointer already null. The states are
    // saved before the controller is released, and deleteLater() waits until the signal has
    // returned.
    connect(
        m_combinedKeyboardController.get(), &WsNewKeyboardWindowController::closed, this,
        [this] {
            removeEventFilter(this);
            m_keyboardStates = m_combinedKeyboardController->states();
            m_combinedKeyboardController.release()->deleteLater();  // its window is just closing
        },
        Qt::SingleShotConnection);
    // A filter on the application sees the events of all its objects, so it is installed only
    // while there is a keyboard window.
    installEventFilter(this);
    return *m_combinedKeyboardController;
}

// A key event reaches its window first, and only once; then it is passed from widget to widget.
bool WsApplication::eventFilter(QObject* receiver, QEvent* event)
{
    const auto type = event->type();
    const bool isKey = type == QEvent::KeyPress || type == QEvent::KeyRelease || type == QEvent::ShortcutOverride;
    // True keeps the event from the window. ShortcutOverride is included so that the keyboard gets
    // a key before any shortcut does. Keys that the patch search has used up never arrive here,
    // since notify() does not pass them on.
    return isKey && receiver->isWindowType() && m_combinedKeyboardController
        && m_combinedKeyboardController->handleKeyEvent(*static_cast<QKeyEvent*>(event));
}

bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys)
{
    // Asks for the state at this moment, not that of the last event. All of `keys` must be down
    // and others may be: with Shift and Alt wanted, Shift alone gives false.
    return (QGuiApplication::queryKeyboardModifiers() & keys) == keys;
}
