#include "corvina/Source/Controllers/WsApplication.h"

#include <QKeyEvent>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/ui/PnAudioUnitManager.h"

namespace {

WsWindowMode currentWindowMode()
{
    const auto* controller = WsApplication::mainWindowController();
    return controller ? controller->windowMode() : WsWindowMode::None;
}

bool opensConcert(const QString& command)
{
    return command == "newDocument" || command == "openDocument" || command == "openRecentDocument";
}

}  // namespace

WsApplication::WsApplication(int& argc, char** argv) : QApplication(argc, argv)
{
    Commands::setGate([](const QString& command, QObject*) {
        return hasCommandInMode(command, currentWindowMode())
            && (!opensConcert(command)
                || WsDocumentController::sharedDocumentController()->checkToCloseCurrentDocument());
    });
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
    if (command.startsWith("perform") && command != "performClose")
        return isFullScreen || (windowMode == WsWindowMode::Perform && !activeModalWidget());
    if (command.startsWith("fullScreen"))
        return isFullScreen;
    return !isFullScreen || command.startsWith("all") || command == "setWindowViewMode";
}

bool WsApplication::validate(const QString& command, QAction&)
{
    if ((command == "openKeyboardPanel" || command == "openCapsLockKeyboardPanel")
        && currentWindowMode() < WsWindowMode::Edit)
        return false;
    return hasCommandInMode(command, currentWindowMode())
        && !WsDocumentController::sharedDocumentController()->isLoading();
}

void WsApplication::performPreviousPatch(QObject*) { currentDocument()->previousPatch(this); }
void WsApplication::performNextPatch(QObject*) { currentDocument()->nextPatch(this); }
void WsApplication::performPreviousSet(QObject*) { currentDocument()->previousSet(this); }
void WsApplication::performNextSet(QObject*) { currentDocument()->nextSet(this); }

void WsApplication::openAUManager(QObject*) { PnAudioUnitManager(); }

void WsApplication::terminate(QObject*) { quit(); }

// Every request to quit comes by here, also that of a signal or of the last window that closes.
bool WsApplication::event(QEvent* event)
{
    if (event->type() == QEvent::Quit) {
        auto* documents = WsDocumentController::sharedDocumentController();
        if (PnApplicationRewireIsActive() || (documents && !documents->closeAllDocuments())) {
            event->ignore();
            return true;
        }
        PnApplicationSavePreferences();
    }
    return QApplication::event(event);
}

// ---- The keyboard window -------------------------------------------------------------------------------------------

void WsApplication::openKeyboardPanel(QObject*) { toggleKeyboardWindow(WsKeyboardViewMode::Piano); }
void WsApplication::openCapsLockKeyboardPanel(QObject*) { toggleKeyboardWindow(WsKeyboardViewMode::ComputerKeyboard); }

void WsApplication::toggleKeyboardWindow(WsKeyboardViewMode mode)
{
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
    if (isKeyboardWindowOpen())
        m_combinedKeyboardController->window()->close();
}

bool WsApplication::isKeyboardWindowOpen() const
{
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
    connect(
        m_combinedKeyboardController.get(), &WsNewKeyboardWindowController::closed, this,
        [this] {
            removeEventFilter(this);
            m_combinedKeyboardController.release()->deleteLater();  // its window is handling the closing just now
        },
        Qt::SingleShotConnection);
    installEventFilter(this);
    return *m_combinedKeyboardController;
}

// A key event comes to its window first, and only once; after that it is handed from widget to widget.
bool WsApplication::eventFilter(QObject* receiver, QEvent* event)
{
    const auto type = event->type();
    const bool isKey = type == QEvent::KeyPress || type == QEvent::KeyRelease || type == QEvent::ShortcutOverride;
    return isKey && receiver->isWindowType() && m_combinedKeyboardController
        && m_combinedKeyboardController->handleKeyEvent(*static_cast<QKeyEvent*>(event));
}

bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys)
{
    return (QGuiApplication::queryKeyboardModifiers() & keys) == keys;
}
