#include "corvina/Source/Controllers/WsApplication.h"

#include <QEvent>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"
#include "pelionpro/core/PnApplication.h"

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
    if (command == "openKeyboardPanel" && currentWindowMode() < WsWindowMode::Edit)
        return false;
    return hasCommandInMode(command, currentWindowMode())
        && !WsDocumentController::sharedDocumentController()->isLoading();
}

void WsApplication::performPreviousPatch(QObject*) { currentDocument()->previousPatch(this); }
void WsApplication::performNextPatch(QObject*) { currentDocument()->nextPatch(this); }
void WsApplication::performPreviousSet(QObject*) { currentDocument()->previousSet(this); }
void WsApplication::performNextSet(QObject*) { currentDocument()->nextSet(this); }

void WsApplication::openKeyboardPanel(QObject*)
{
    if (!m_combinedKeyboardController)
        m_combinedKeyboardController = std::make_unique<WsNewKeyboardWindowController>();
    if (m_combinedKeyboardController->isKeyboardOpen())
        m_combinedKeyboardController->closeKeyboard();
    else if (const auto* controller = mainWindowController())
        m_combinedKeyboardController->openKeyboard(controller->window());
}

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

bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys)
{
    return (QGuiApplication::queryKeyboardModifiers() & keys) == keys;
}
