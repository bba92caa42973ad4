#include "corvina/Source/Controllers/WsDocumentController.h"

#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "frameworks/PelionPro/core/PnDocument.h"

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

WsDocumentController::WsDocumentController() { g_shared = this; }

WsDocumentController::~WsDocumentController()
{
    setCurrentDocument(nullptr);
    g_shared = nullptr;
}

WsDocumentController* WsDocumentController::sharedDocumentController() { return g_shared; }

std::vector<WsDocument*> WsDocumentController::documents() const
{
    std::vector<WsDocument*> documents;
    for (const auto& document : m_documents)
        documents.push_back(document.get());
    return documents;
}

void WsDocumentController::addDocument(std::unique_ptr<WsDocument> document)
{
    connect(document.get(), &Document::closed, this, [this, closed = document.get()] { removeDocument(closed); });
    m_documents.push_back(std::move(document));
}

void WsDocumentController::removeDocument(WsDocument* document)
{
    if (document == m_currentDocument)
        setCurrentDocument(nullptr);
    const auto found = std::ranges::find(m_documents, document, &std::unique_ptr<WsDocument>::get);
    if (found == m_documents.end())
        return;
    found->release()->deleteLater();  // it is closing just now
    m_documents.erase(found);
}

void WsDocumentController::setCurrentDocument(WsDocument* document)
{
    if (document == m_currentDocument)
        return;
    if (auto* old = std::exchange(m_currentDocument, document))
        old->documentDidResignMain();
    if (document)
        document->documentDidBecomeMain();
}

void WsDocumentController::newDocument()
{
    auto made = std::make_unique<WsDocument>();
    auto* document = made.get();
    document->openPelionDocument(emptyProject(), {});
    document->mixerModel()->concertDidChange();
    addDocument(std::move(made));
    setCurrentDocument(document);
    document->corvinaEngine()->setCurrentNode(document->concert()->engineNode());
    document->corvinaEngine()->beginProcessing();
    document->updateChangeCount(Document::ChangeKind::Cleared);
    if (auto* delegate = WsAppDelegate::sharedDelegate())
        delegate->startIdleTimer();
    document->showWindows();
}

void WsDocumentController::applicationDidFinishLaunching()
{
    if (m_documents.empty())
        newDocument();
}
