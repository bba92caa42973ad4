// Decides what is open when the program starts and after the last concert has closed, and whether open concerts are
// closed before another one opens.
#include <QAction>
#include <QApplication>
#include <QEventLoopLocker>
#include <QFileInfo>
#include <QLocale>
#include <QScopeGuard>
#include <QScopedValueRollback>
#include <QThread>
#include <algorithm>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/EndOfPerformance.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Help/WsSplashPanel.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

// The preference "StartupAction". 2 and 3 also reopen the concert, in perform mode or full screen.
enum StartupAction { ShowTemplates = 0, ReopenConcert = 1, ReopenToPerform = 2, ReopenFullScreen = 3 };

// Set while the program reopens a concert, until any concert has opened. If opening fails or crashes the program, the
// next start does not reopen a concert.
constexpr const char* recoveringKey = "RecoveringFromCrash";
// Counts such starts, until a concert has been open for a minute or is closed. A concert that freezes the program or
// crashes it when it is drawn or played would otherwise do so again at later starts. A single one can be a power cut.
constexpr const char* untriedKey = "ReopenedConcertIsUntried";
constexpr int mostUntriedStarts = 2;
constexpr double secondsOfTrial = 60;
constexpr const char* closeBehaviorKey = "DefaultCloseDocumentBehavior";

UserSettings& settings() { return UserSettings::standard(); }
int startupAction() { return settings().intForKey("StartupAction"); }

void showInStartupMode(WsDocument& document)
{
    if (const int action = startupAction(); action == ReopenToPerform || action == ReopenFullScreen)
        document.mainWindowController()->setWindowMode(
            action == ReopenFullScreen ? WsWindowMode::FullScreen : WsWindowMode::Perform);
}

}  // namespace

// ---- Start ---------------------------------------------------------------------------------------------------------

void WsDocumentController::applicationDidFinishLaunching()
{
    if (WsModifierKeysAreDown(Qt::AltModifier))
        return showTemplates();
    // Messages about the concert wait until it is played, as nobody may be there to answer them.
    PnAlertCollector::sharedInstance().startCollecting();
    const auto endCollecting = qScopeGuard([] { PnAlertCollector::sharedInstance().finishCollecting(); });
    const int action = startupAction();
    const bool isRecovering = settings().boolForKey(recoveringKey);
    const bool hasFailed = isRecovering || settings().intForKey(untriedKey) >= mostUntriedStarts;
    if (!isRecovering)
        offerAutosavedConcerts();
    if (m_documents.empty() && !hasFailed && action >= ReopenConcert && action <= ReopenFullScreen)
        reopenLastConcert();
    if (!m_documents.empty())
        return;
    if (isRecovering)
        settings().setValue(false, recoveringKey);
    showTemplates();  // regardless of the preference, as there is no menu without a window
}

void WsDocumentController::reopenLastConcert()
{
    const auto recent = recentConcerts();
    if (recent.isEmpty())
        return;
    settings().setValue(true, recoveringKey);
    settings().setValue(settings().intForKey(untriedKey) + 1, untriedKey);
    settings().synchronize();
    DocumentError error;
    if (auto* document = openDocumentWithContentsOfURLDisplay(recent.first(), true, &error))
        showInStartupMode(*document);
    else
        presentError(error);
}

void WsDocumentController::endTrial()
{
    if (settings().intForKey(untriedKey) != 0)
        settings().remove(untriedKey);
}

// Offers backup copies from a crash. If their disk does not answer, the next start does.
void WsDocumentController::offerAutosavedConcerts()
{
    if (!obstacleToAutosavedConcerts(diskStart).isEmpty())
        return;
    auto copies = autosavedConcerts();
    copies.removeIf([](const auto& found) { return found.isOpenElsewhere; });
    QStringList paths;
    for (const auto& found : copies)
        paths.append(found.concertPath);
    const auto titles = titlesOfConcerts(paths);
    for (qsizetype i = 0; i < copies.size(); ++i) {
        const auto& found = copies[i];
        const auto hasNewerChanges = [&](const WsDocument* document) {
            return !found.concertPath.isEmpty() && document->filePath() == found.concertPath && document->isDirty();
        };
        if (std::ranges::any_of(documents(), hasNewerChanges))
            continue;  // offer it again at the next start
        const auto name = found.concertPath.isEmpty() ? tr("Untitled Concert") : nameInText(titles[i]);
        const bool isOlder = wasSavedSince(found);
        const auto written = QFileInfo(found.copy + "/concert.plist").lastModified();
        Alert question(Alert::Warning,
            isOlder ? tr("The concert \"%1\" was saved after the copy that Corvina kept of its changes.").arg(name)
                    : tr("Corvina ended while the concert \"%1\" had changes that were not saved.").arg(name),
            isOlder ? tr("Do you want to reopen the older copy? What was saved since is not in it, and is lost if you "
                         "save it.")
                    : tr("Do you want to reopen it as it was on %1? If you delete these changes, they are lost.")
                          .arg(QLocale().toString(written, QLocale::ShortFormat)));
        question.setButtons(tr("Reopen"), tr("Not Now"), tr("Delete"));
        switch (question.runModal()) {
        case Alert::Default: reopenAutosavedConcert(found, isOlder); break;
        case Alert::Other: removeAutosavedConcert(found); break;
        default: break;
        }
    }
}

void WsDocumentController::reopenAutosavedConcert(const FoundConcert& found, bool isOutdated)
{
    settings().setValue(true, recoveringKey);
    settings().synchronize();
    DocumentError error;
    auto document =
        makeDocument([&](WsDocument& made) { return made.readFromAutosavedConcert(found, isOutdated, &error); });
    if (document) {
        // The user may just have opened the saved version.
        const auto others = documents();
        auto* opened = add(std::move(document), true);
        // An empty stage opens in layout mode, where the keys are silent. After a crash, somebody may want to play on.
        if (auto* window = opened->mainWindowController(); window->windowMode() == WsWindowMode::Layout)
            window->setWindowMode(WsWindowMode::Edit);
        showInStartupMode(*opened);
        for (auto* other : others) {
            if (!found.concertPath.isEmpty() && other->filePath() == found.concertPath)
                other->close();
        }
    }
    settings().setValue(false, recoveringKey);
    if (error)
        presentError(error);
}

void WsDocumentController::lastDocumentDidClose()
{
    // Keeps the program running without a window, as a concert may be about to reopen.
    const auto keepsRunning = std::make_shared<QEventLoopLocker>();
    m_delayed.perform("lastDocumentDidClose", 0.5, [this, keepsRunning] {
        if (QApplication::activeModalWidget() || isLoading())
            lastDocumentDidClose();  // try again later: a concert may be about to open
        else if (m_documents.empty() && startupAction() >= ShowTemplates)
            showTemplates();
    });
}

void WsDocumentController::concertDidOpen()
{
    if (settings().boolForKey(recoveringKey))
        settings().setValue(false, recoveringKey);
    if (settings().intForKey(untriedKey) != 0)
        m_delayed.perform("endTrial", secondsOfTrial, [this] { endTrial(); });
}

void WsDocumentController::hideTemplates()
{
    if (m_templatePicker)
        m_templatePicker->close();
}

// ---- New concerts --------------------------------------------------------------------------------------------------

void WsDocumentController::newDocument(QObject*) { showTemplates(); }

void WsDocumentController::showTemplates()
{
    if (!m_templatePicker) {
        m_templatePicker = std::make_unique<WsFanshowWindowController>();
        m_templatePicker->didSelectTemplate =
            std::bind_front(&WsDocumentController::templatePickerDidSelectTemplateAtPathNewDocument, this);
    }
    WsSplashPanel::sharedInstance().hideStartUpWindow();
    using Offer = WsFanshowWindowController::Offer;
    m_templatePicker->show(m_documents.empty() ? Offer::RecentConcerts : Offer::Templates);
    m_delayed.cancel("lastDocumentDidClose");  // not earlier: without a window, the program would quit
}

void WsDocumentController::templatePickerDidSelectTemplateAtPathNewDocument(const QString& path, bool newDocument)
{
    if (path.isEmpty())
        return openDocument();
    DocumentError error;
    if (newDocument)
        setTemplatePath(path);
    if (newDocument ? openUntitledDocumentAndDisplay(true, &error) : openDocumentWithContentsOfURLDisplay(path, true, &error))
        return;
    presentError(error);
    if (m_documents.empty())
        showTemplates();
}

void WsDocumentController::openRecentDocument(QObject* sender)
{
    const auto* item = qobject_cast<QAction*>(sender);
    DocumentError error;
    if (item && !openDocumentWithContentsOfURLDisplay(item->data().toString(), true, &error))
        presentError(error);
}

void WsDocumentController::clearRecentDocuments(QObject*)
{
    clearRecentConcerts();
    if (m_templatePicker)
        m_templatePicker->updateRecentItems();
}

// ---- Before another concert opens ----------------------------------------------------------------------------------

bool WsDocumentController::isBusy() const
{
    const auto* dialog = QApplication::activeModalWidget();
    return isLoading() || (dialog && dialog != m_templatePicker.get()) || QApplication::activePopupWidget()
        || QThread::currentThread()->loopLevel() > 1;
}

bool WsDocumentController::checkToCloseCurrentDocument(const QStringList& paths)
{
    const bool isOffering = m_templatePicker && m_templatePicker->isShown();
    const auto isOpen = [this](const QString& path) { return documentAt(path) != nullptr; };
    const bool areOpen = !paths.isEmpty() && std::ranges::all_of(paths, isOpen);
    if (m_documents.empty() || isOffering || areOpen || m_isAskingToClose)
        return true;
    // A wrong file must not end what is played. Opening it tells the problem.
    if (!paths.isEmpty() && std::ranges::none_of(paths, concertPackage::mayOpen))
        return true;
    const QScopedValueRollback isAsking(m_isAskingToClose, true);
    const bool isOne = m_documents.size() == 1;
    QString advice = isOne ? tr("Closing it is recommended, unless you wish to copy data between concerts.")
                           : tr("Closing them is recommended, unless you wish to copy data between concerts.");
    const bool isHeard = currentDocument() && isHeardByAudience(*currentDocument());
    if (isHeard)
        advice += ' ' + tr("What is playing now falls silent in any case.");
    Alert alert(Alert::Warning,
        isOne ? tr("Do you want to close the current concert before opening a new concert?")
              : tr("Do you want to close the current concerts before opening a new concert?"),
        advice);
    alert.setButtons(tr("Close"), tr("Don't Close"), tr("Cancel"));
    if (!isHeard)  // an audience is never left to a former answer
        alert.setDontWarnDefaultsKey(
            "dontWarnAgain_closeDocumentBeforeOpen", Alert::Answer(settings().intForKey(closeBehaviorKey)));
    const auto answer = alert.runModal();
    if (answer != Alert::Other)
        settings().setValue(int(answer), closeBehaviorKey);
    if (answer == Alert::Default) {
        const QEventLoopLocker keepsRunning;  // without a window, the program would quit
        const EndOfPerformanceIsConfirmed isConfirmed;
        const auto open = documents();
        if (!std::ranges::all_of(open, &WsDocument::canClose)) {
            concertPackage::forgetWhatMayOpen();
            return false;  // the user keeps the open concerts
        }
        for (auto* document : open)
            document->close();
    }
    if (answer == Alert::Other)
        concertPackage::forgetWhatMayOpen();
    return answer != Alert::Other;
}
