#include "pelionpro/ui/PnLoopBrowser.h"

#include <QApplication>
#include <QDirIterator>
#include <QFileInfo>
#include <QMouseEvent>
#include <QTimer>
#include <QToolTip>
#include <chrono>
#include <cmath>
#include <memory>

#include "pelionloopbrowser/Browser/LoopBrowserWindowController.h"
#include "pelionloopbrowser/LBPelionFunctions.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/Library/AddLoops.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionpro/core/Audition/PnAudition.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/ui/AudioFileProblem.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/InOneLine.h"

namespace {

constexpr char settingsKey[] = "loopBrowser", volumeKey[] = "volume";

std::unique_ptr<LoopBrowserWindowController> browser;

void showVolume(const QMouseEvent* event, double volume)
{
    if (!event)
        return QToolTip::hideText();
    // The gain is the square of the volume, as in PnAuditionSetVolume().
    const auto text =
        volume > 0 ? QStringLiteral("%1 dB").arg(40 * std::log10(volume), 0, 'f', 1) : QStringLiteral("-∞ dB");
    QToolTip::showText(event->globalPosition().toPoint(), text);
}

// Tool tips close when the mouse button is released, so show it afterwards.
void showToolTip(const QString& text)
{
    constexpr std::chrono::milliseconds pause(50);
    if (QGuiApplication::mouseButtons() == Qt::NoButton)
        QToolTip::showText(QCursor::pos(), text);
    else
        QTimer::singleShot(pause, qApp, [text] { showToolTip(text); });
}

// Shows errors in a tool tip beside the loop, as an alert would block the next click.
bool startAudition(const QString& path, int key)
{
    if (PnAuditionStart(enginePath(path), key))
        return true;
    const auto problem = PnAuditionWasTooSlow()
        ? QCoreApplication::translate("PnLoopBrowser", "Its disk takes too long to read it.")
        : audioFileProblem(path);
    showToolTip(fileNameInText(path) + ": " + problem);
    return false;
}

// These functions outlive all concerts, so each looks up the active one when it is called.
LBPelionFunctions functionsForBrowsers()
{
    return {
        .globalKey = [] { return kPnProjectKey; },
        .startPrelisten = startAudition,
        .stopPrelisten = [] { PnAuditionStop(); },
        .setPrelistenVolume = [](float volume) { PnAuditionSetVolume(volume); },
        .prelistenVolume = [] { return PnAuditionGetVolume(); },
        .fileMatch = [](int rootNote, int tempo) { return PnAuditionMatch(rootNote, tempo / 10000.0); },
        .isPlaying = [] { return PnTransportIsPlaying(PnDocumentGetActiveDocument()); },
        .volumeTooltip = showVolume,
    };
}

// Also true if it only has very many folders: others may have filled one that they share, and the window waits.
bool hasFiles(const QString& folder)
{
    QDirIterator item(
        folder, QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories | QDirIterator::FollowSymlinks);
    for (int left = 1000; left > 0; --left) {
        if (!item.hasNext())
            return false;
        if (item.nextFileInfo().isFile())
            return true;
    }
    return true;
}

// The library can contain loops that were never indexed: from a package, from another machine, or if an earlier run was
// interrupted.
void indexLibraryOnce()
{
    const auto& preferences = LBPreferences::sharedPreferences();
    if (!LoopBrowserController::indexFilesDictionaries().empty())
        looplibrary::indexUnfinished();
    else if (hasFiles(preferences.factoryLoopLibraryFolder()) || hasFiles(preferences.userLoopLibraryFolder()))
        looplibrary::searchEngineReIndexAll(browser->window());
}

void storeSettings()
{
    auto settings = browser->getSettingsDict();
    if (settings.isEmpty())
        return;
    settings[volumeKey] = double(PnAuditionGetVolume());
    UserSettings::standard().setValue(settings, settingsKey);
}

// Saves the browser's settings before it is destroyed together with the main window.
class SettingsKeeper : public QObject {
    using QObject::QObject;
    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() == QEvent::Hide && browser)
            storeSettings();
        return false;
    }
};

void makeBrowser()
{
    // The browser itself shows what to do if the library is empty.
    constexpr bool warnsOfNoLoops = false;
    browser = LoopBrowserController::createLoopBrowserWindowController(
        functionsForBrowsers(), LoopBrowserController::ViewMode::OwnWindow, warnsOfNoLoops);
    const auto settings = UserSettings::standard().value(settingsKey).toMap();
    if (settings.contains(volumeKey))
        PnAuditionSetVolume(settings[volumeKey].toFloat());
    browser->setSettingsWithDict(settings);
    PnAuditionRegisterCallbacks({
        .ended = LoopBrowserController::sendPelionDidStopPrelisteningToRegisteredLoopBrowsers,
        .transportChanged = LoopBrowserController::sendPelionDidChangeTransportStatusToRegisteredLoopBrowsers,
        .matchesChanged = [] { browser->updateMatchColumn(); },
    });
    browser->window()->installEventFilter(new SettingsKeeper(browser->window()));
    // The browser is destroyed together with the main window.
    QObject::connect(browser->window(), &QObject::destroyed, [] { PnAuditionStop(); });
}

}  // namespace

void PnLoopBrowserOpen(QWidget* programWindow)
{
    const bool isFirst = !browser;
    if (!browser || !browser->window())
        makeBrowser();
    browser->showWindow(programWindow);
    if (isFirst)
        indexLibraryOnce();
}

void PnLoopBrowserDelete()
{
    if (!browser)
        return;
    PnAuditionStop();
    PnAuditionRegisterCallbacks({});
    storeSettings();
    browser = nullptr;
    LoopBrowserController::deleteSharedObjects();
}
