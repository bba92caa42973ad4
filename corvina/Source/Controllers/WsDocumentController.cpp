/*
 * Owns the open concerts and keeps at most one of them current. A new concert is prepared in
 * openUntitledDocumentAndDisplay(), handed to add(), which takes ownership and connects its
 * signals, and then made current. Its closed signal leads to removeDocument(), which takes it off
 * the list and schedules its deletion. Opening a concert by path returns null and fills in the
 * error, which openDocument() and revertDocument() present.
 */
#include "corvina/Source/Controllers/WsDocumentController.h"

#include <QApplication>
#include <QFileDialog>
#include <QFileInfo>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/RecentConcerts.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "frameworks/PelionPro/core/PnDocument.h"
#include "platform/ui/Commands.h"

namespace {

WsDocumentController* g_shared = nullptr;

QByteArray emptyProject()
{
    const auto project = PnDocumentCreate();
    const auto data = PnDocumentGetData(project);
    PnDocumentClose(project);
    PnDocumentDelete(project);
    return {reinterpret_cast<const char*>(data.data()), qsizetype(data.size())};
}

}  // namespace

WsDocumentController::WsDocumentController()
{
    g_shared = this;
    Commands::setOwner(qApp, this);
}

WsDocumentController::~WsDocumentController()
{
    // The current concert resigns while it still exists and while sharedDocumentController() still
    // answers; the list itself is destroyed after this body.
    setCurrentDocument(nullptr);
    g_shared = nullptr;
}

WsDocumentController* WsDocumentController::sharedDocumentController() { return g_shared; }

// The pointers are borrowed: the list keeps ownership, and a concert that closes is deleted later,
// so callers must not store them.
std::vector<WsDocument*> WsDocumentController::documents() const
{
    std::vector<WsDocument*> documents;
    for (const auto& document : m_documents)
        documents.push_back(document.get());
    return documents;
}

WsDocument* WsDocumentController::add(std::unique_ptr<WsDocument> made, bool display)
{
    // The plain pointer stays valid when the vector grows, because only the unique_ptr moves, not
    // the concert.
    auto* document = m_documents.emplace_back(std::move(made)).get();
    connect(document, &Document::closed, this, [this, document] { removeDocument(document); });
    connect(document, &Document::displayNameChanged, this, [document] { noteRecentConcert(document->filePath()); });
    noteRecentConcert(document->filePath());
    if (display)
        document->showWindows();
    return document;
}

void WsDocumentController::removeDocument(WsDocument* document)
{
    // The concert resigns before it leaves the list, so m_currentDocument never points to one that
    // is no longer owned.
    if (document == m_currentDocument)
        setCurrentDocument(nullptr);
    const auto found = std::ranges::find(m_documents, document, &std::unique_ptr<WsDocument>::get);
    if (found == m_documents.end())
        return;
    // Without release(), erase() would delete the concert in the middle of its own closed signal.
    found->release()->deleteLater();  // it is closing just now
    m_documents.erase(found);
    if (m_documents.empty())
        lastDocumentDidClose();
}

void WsDocumentController::setCurrentDocument(WsDocument* document)
{
    if (document == m_currentDocument)
        return;
    // The member changes before either call, so code reached from documentDidResignMain() already
    // sees the new current concert.
    if (auto* old = std::exchange(m_currentDocument, document))
        old->documentDidResignMain();
    if (document)
        document->documentDidBecomeMain();
}

// Concerts cannot be read yet; new ones have no channels.
WsDocument* WsDocumentController::openDocumentWithContentsOfURLDisplay(
    const QString& path, bool /*display*/, DocumentError* error)
{
    if (error)
        *error = {tr("The document \"%1\" could not be opened.").arg(QFileInfo(path).fileName()), {}};
    return nullptr;
}

WsDocument* WsDocumentController::openUntitledDocumentAndDisplay(bool display, DocumentError*)
{
    auto made = std::make_unique<WsDocument>();
    made->openPelionDocument(emptyProject(), {});
    made->mixerModel()->concertDidChange();
    // Passing false holds the windows back until the engine has its node and is processing.
    auto* document = add(std::move(made), false);
    setCurrentDocument(document);
    document->corvinaEngine()->setCurrentNode(document->concert()->engineNode());
    document->corvinaEngine()->beginProcessing();
    // Setting up is no change by the user, so the new concert starts without unsaved changes.
    document->updateChangeCount(Document::ChangeKind::Cleared);
    if (auto* delegate = WsAppDelegate::sharedDelegate())
        delegate->startIdleTimer();
    if (display)
        document->showWindows();
    return document;
}

QString WsDocumentController::templatePath() const { return m_templatePath; }

void WsDocumentController::revertDocument(WsDocument* document)
{
    // The path is copied first, as closing schedules the document for deletion. The delayed call
    // captures the path, not the document.
    const auto path = document->filePath();
    document->close();
    m_delayed.perform("revertDocument", 0, [this, path] {
        DocumentError error;
        if (!openDocumentWithContentsOfURLDisplay(path, true, &error))
            error.present();
    });
}

void WsDocumentController::openDocument(QObject*)
{
    const auto path = QFileDialog::getExistingDirectory(
        nullptr, tr("Open"), WsPreferences::currentOpenPanelDirectoryForType("concert"));
    DocumentError error;
    // An empty path means that the dialog was cancelled, which is no error.
    if (!path.isEmpty() && !openDocumentWithContentsOfURLDisplay(path, true, &error))
        error.present();
}
