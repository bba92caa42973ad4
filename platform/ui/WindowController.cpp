#include "platform/ui/WindowController.h"

#include <QEvent>
#include <QEventLoopLocker>

#include "platform/model/undo/Document.h"
#include "platform/ui/Commands.h"

WindowController::WindowController(std::unique_ptr<QWidget> window) : m_window(std::move(window))
{
    m_window->installEventFilter(this);
    Commands::setOwner(m_window.get(), this);
}

WindowController::~WindowController() = default;

Document* WindowController::document() const
{
    return m_document;
}

void WindowController::setDocument(Document* document)
{
    if (m_document)
        m_document->disconnect(this);
    m_document = document;
    Commands::setOwner(this, document);
    if (!document)
        return;
    connect(document, &Document::displayNameChanged, this, &WindowController::synchronizeWindowTitleWithDocumentName);
    connect(document, &Document::editedChanged, this,
        [this] { m_window->setWindowModified(m_document->isDocumentEdited()); });
    synchronizeWindowTitleWithDocumentName();
    m_window->setWindowModified(document->isDocumentEdited());
}

QString WindowController::title() const { return m_document->displayName(); }

void WindowController::synchronizeWindowTitleWithDocumentName()
{
    // Qt replaces [*] by the mark for unsaved changes, and [*][*] by a literal [*].
    m_window->setWindowTitle(title().replace("[*]", "[*][*]") + "[*]");
}

void WindowController::showWindow()
{
    m_window->show();
    m_window->raise();
    m_window->activateWindow();
}

void WindowController::closeAndDelete()
{
    m_window->removeEventFilter(this);
    m_window->close();
    deleteLater();  // the window may be handling its close button just now
}

bool WindowController::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver != m_window.get() || event->type() != QEvent::Close || !m_document || !shouldCloseDocument())
        return false;
    if (m_document->canClose()) {
        // Otherwise the program quits with its last window before closed() tells others, who may open another one.
        const QEventLoopLocker keepsRunning;
        m_document->close();
        return false;
    }
    event->ignore();
    return true;
}
