#include "corvina/Source/Controllers/WsApplication.h"

#include <QEvent>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "frameworks/PelionPro/core/PnApplication.h"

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

void WsApplication::terminate(QObject*) { quit(); }

// Every request to quit comes by here, also that of a signal or of the last window that closes.
bool WsApplication::event(QEvent* event)
{
    if (event->type() == QEvent::Quit) {
        if (PnApplicationRewireIsActive()) {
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
