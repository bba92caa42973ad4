/*
 * Opens, switches, reverts and closes concerts. A concert is read into a fresh document by read(),
 * and only if that succeeds does add() put it into m_documents, which owns the open ones. From
 * then on its closed signal leads to removeDocument(), which takes it out again. One of them at
 * most is current, and setCurrentDocument() makes the former one resign before the next becomes
 * main. Reverting reads the saved concert into a second document and closes the first one only
 * afterwards.
 */
#include "corvina/Source/Controllers/Document/WsDocumentController.h"

#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QScopedValueRollback>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Help/WsSplashPanel.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"
#include "platform/base/Folders.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Commands.h"
#include "platform/ui/FilePanels.h"

namespace {

// Set for as long as the controller lives, and null before and after.
WsDocumentController* g_shared = nullptr;

// The folder of patches for a template. It is named after the template's folder: "Keyboards.patches" for "Keyboards".
// Empty if there is none.
QString patchesForTemplate(const QString& templatePath)
{
    const QDir patches(WsPreferences::localApplicationSupportFolder() + "/Corvina Patches/01 Pre-Mapped");
    // Only the part before the first dot counts: a template in the folder "Keyboards.x" gives
    // "Keyboards". An empty name must end the search here, as each folder name contains the empty
    // string.
    const auto kind = QFileInfo(templatePath).dir().dirName().section('.', 0, 0);
    if (!patches.exists() || kind.isEmpty())
        return {};
    // The name need only occur somewhere in the folder's name. If several folders match, the first
    // in the order of names is taken.
    for (const auto& folder : patches.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
        if (folder.fileName().contains(kind))
            return folder.filePath();
    return {};
}

void show(WsDocument& document, QWidget* templatePicker)
{
    document.showWindows();
    if (templatePicker)
        templatePicker->close();  // only now, as the program quits when its last window closes
}

// Selects the patch that the former version plays.
void goOnFrom(const WsDocument& former, WsDocument& document)
{
    const auto current = former.currentNode();
    const auto isNamed = [&](const auto& patch) {
        return patch && titleOf(*patch->engineNode()) == titleOf(*current->engineNode());
    };
    const auto patches = document.concert()->patches();
    // By position first, so that a patch is still found if only its name differs. value() gives
    // null if the position is -1 or past the end.
    auto same = patches.value(former.concert()->patches().indexOf(current));
    const auto named = std::ranges::find_if(patches, isNamed);
    // The patch at the same position wins if its name fits, which matters when several patches
    // share a name. Otherwise the first one with the name is taken: if C was played third in A, B,
    // C, and A, C was saved, position 2 is empty, and C is found at position 1. If the name is not
    // found either, the position decides.
    if (!isNamed(same) && named != patches.end())  // patches have been added, deleted or moved
        same = *named;
    if (same)
        document.setCurrentNode(same);
}

}  // namespace

WsDocumentController::WsDocumentController()
{
    g_shared = this;
    Commands::setOwner(qApp, this);
    // While a concert is read, pictures and scripts inside it are found, too.
    WsPreferences::setConcertFolder([this] {
        // During loading, the document being read is not in m_documents yet, so its path must come
        // from documentBeingRead(). Without a document the folder is empty.
        const auto* document = isLoading() ? documentBeingRead() : currentDocument();
        return document ? document->filePath() : QString();
    });
}

WsDocumentController::~WsDocumentController()
{
    // The current document resigns while it and this controller are still complete.
    setCurrentDocument(nullptr);
    for (auto* document : documents())
        document->disconnect(this);  // documents are closed while this object's members are destroyed
    // The function set in the constructor uses this object, so it must not outlive it.
    WsPreferences::setConcertFolder({});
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

// Takes over a document that has been read. The signals are connected before the window is shown,
// so that closing or renaming it from then on is noticed.
WsDocument* WsDocumentController::add(std::unique_ptr<WsDocument> made, bool display)
{
    auto* document = m_documents.emplace_back(std::move(made)).get();
    connect(document, &Document::closed, this, [this, document] { removeDocument(document); });
    connect(document, &Document::displayNameChanged, this, [document] { addRecentConcert(document->filePath()); });
    addRecentConcert(document->filePath());
    document->setAutosavingDelay(UserSettings::standard().doubleForKey("autosavingDelay"));
    if (display)
        show(*document, m_templatePicker.get());
    concertDidOpen();
    return document;
}

void WsDocumentController::removeDocument(WsDocument* document)
{
    endTrial();
    // Must come before the document is released, as it still has to be told that it resigns.
    if (document == m_currentDocument)
        setCurrentDocument(nullptr);
    const auto found = std::ranges::find(m_documents, document, &std::unique_ptr<WsDocument>::get);
    if (found == m_documents.end())
        return;
    found->release()->deleteLater();  // deferred, as the document is just closing
    m_documents.erase(found);
    if (m_documents.empty())
        lastDocumentDidClose();
}

WsDocument* WsDocumentController::currentDocument() const { return m_currentDocument; }

void WsDocumentController::setCurrentDocument(WsDocument* document)
{
    if (document == m_currentDocument)
        return;
    // A nested call, made while a document resigns or becomes main, only leaves this mark and
    // returns. The outer call then sorts out which document is to be current.
    m_recursionOccurred = m_insideSetCurrentDocument;
    if (m_insideSetCurrentDocument)
        return;
    if (document && !isLoading())  // until it is read, it may be a template or a backup copy
        addRecentConcert(document->filePath());
    {
        const QScopedValueRollback inside(m_insideSetCurrentDocument, true);
        // The member changes before the old document resigns, so code that runs meanwhile already
        // sees the new one as current.
        if (const auto old = std::exchange(m_currentDocument, document))
            old->documentDidResignMain();
        if (document)
            document->documentDidBecomeMain();
    }
    if (!std::exchange(m_recursionOccurred, false))
        return;
    // The document of the nested call was not remembered, so the active window decides. If its
    // document is current already, the call below returns at once.
    const auto isInFront = [](const WsDocument* open) {
        return open->mainWindowController() && open->mainWindowController()->window()->isActiveWindow();
    };
    const auto all = documents();
    if (const auto front = std::ranges::find_if(all, isInFront); front != all.end())
        setCurrentDocument(*front);
}

WsDocument* WsDocumentController::documentAt(const QString& path) const
{
    const auto found = std::ranges::find_if(m_documents, [&](const auto& document) { return document->isAt(path); });
    return found == m_documents.end() ? nullptr : found->get();
}

WsDocument* WsDocumentController::openDocumentWithContentsOfURLDisplay(
    const QString& path, bool display, DocumentError* error)
{
    // A concert that is already open is shown, not read a second time.
    if (auto* open = documentAt(path)) {
        open->followMove(path);
        if (display) {
            show(*open, m_templatePicker.get());
            if (open->offerOtherVersion())
                revertDocument(open);
        }
        // Looked up again, because reverting replaces the document, and `open` is then no longer
        // the one in the list.
        return documentAt(path);
    }
    if (!waitForDiskOf(path, nullptr, DiskUse::Reads))
        return nullptr;
    // A package without a layout is treated like a template: the result is an untitled copy.
    const bool hasLayout = QFileInfo(path + "/workspace.layout").exists();
    return read(path, hasLayout ? Purpose::Open : Purpose::Copy, display, error);
}

WsDocument* WsDocumentController::openUntitledDocumentAndDisplay(bool display, DocumentError* error)
{
    return read(templatePath(), Purpose::Copy, display, error);
}

QString WsDocumentController::templatePath() const
{
    // A template that has been set takes precedence over the first one of the catalog. Empty if
    // neither exists.
    if (!m_templatePath.isEmpty())
        return m_templatePath;
    const auto first = WsFanshowTemplateCatalog().templateAtIndex(0);
    return first && first->isTemplate() ? first->path() : QString();
}

// If `read` returns false, the unfinished document is deleted here, and the result is null.
std::unique_ptr<WsDocument> WsDocumentController::makeDocument(const std::function<bool(WsDocument&)>& read)
{
    WsSplashPanel::sharedInstance().hideStartUpWindow();
    auto document = std::make_unique<WsDocument>();
    return read(*document) ? std::move(document) : nullptr;
}

WsDocument* WsDocumentController::read(const QString& path, Purpose purpose, bool display, DocumentError* error)
{
    auto document = makeDocument([&](WsDocument& made) { return made.readFromURL(path, error); });
    if (!document)
        return nullptr;
    // A folder that the document got while it was read is kept.
    if (document->templatePatchesPath().isEmpty())
        document->setTemplatePatchesPath(patchesForTemplate(path));
    if (purpose == Purpose::Open) {
        WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(path).absolutePath(), "concert");
    } else {
        document->setupProjectFlags();
        document->resetFileReference();
        document->mixerModel()->renewUUIDs();
        // Last, so that the new concert starts without unsaved changes, whatever the steps above
        // have marked.
        document->updateChangeCount(Document::ChangeKind::Cleared);
    }
    return add(std::move(document), display);
}

void WsDocumentController::revertDocument(WsDocument* document)
{
    const auto path = document->filePath();
    if (!waitForDiskOf(path, nullptr, DiskUse::Reads))
        return;
    // Before the saved concert plays: a later patch change would start the song of the patch.
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::willLoadNotification, [&] { goOnFrom(*document, *documentBeingRead()); });
    // What was saved can be damaged, so this concert is closed last.
    DocumentError error;
    // Calls read() directly, as opening by path would find the document that is still open. Since
    // that one stays in the list until the new one is added, the list does not become empty, and
    // lastDocumentDidClose() is not called.
    if (auto* saved = read(path, Purpose::Open, true, &error)) {
        const auto* window = document->mainWindowController();
        // Only a mode for performing is carried over, so that a revert on stage does not leave it.
        if (window && isPerforming(window->windowMode()))
            saved->mainWindowController()->setWindowMode(window->windowMode());
        if (auto* mixer = document->mixerModelController(); mixer->isRecording()) {  // goes on in a new file
            mixer->stopRecordingOutErrorFromMapping(&error, nullptr);
            saved->mixerModelController()->startRecordingOutErrorFromMapping(&error, nullptr);
            if (error)
                presentError(error);
        }
        // An error from the recording is shown, but does not stop the revert.
        document->close();
    } else if (error) {
        const bool isThere = QFileInfo::exists(path);
        presentError({tr("“%1” cannot be reverted.").arg(nameInText(document->displayName())),
            isThere ? tr("What was saved is damaged. Save the concert again to keep it.")
                    : tr("What was saved is no longer there. Save the concert again to keep it.")});
    }
}

bool WsDocumentController::closeAllDocuments()
{
    // A copy of the list, as closing a document removes it from m_documents. All are asked before
    // the first is closed, so one cancelled question leaves all of them open.
    const auto all = documents();
    if (!std::ranges::all_of(all, &WsDocument::canClose))
        return false;
    std::ranges::for_each(all, &WsDocument::close);
    return true;
}

void WsDocumentController::openDocument(QObject*)
{
    const auto path = askForPackage(tr("Open"), concertPackage::panelFolder(), concertPackage::panelType());
    DocumentError error;
    if (!path.isEmpty() && !openChosen(path, &error))
        presentError(error);
}

bool WsDocumentController::openChosen(const QString& path, DocumentError* error)
{
    const auto* document = openDocumentWithContentsOfURLDisplay(path, true, error);
    // Checks the path of the document, not the chosen one: a template was opened as an untitled
    // copy, which no longer belongs to that folder.
    if (document && isEmptiedLater(document->filePath().toStdString()))
        showStageMessage(
            Alert(Alert::Warning, tr("The concert is in a temporary folder."),
                tr("The folder of \"%1\" is emptied later. To keep the concert and your changes, save it elsewhere.")
                    .arg(fileNameInText(path))),
            {});
    return document;
}
