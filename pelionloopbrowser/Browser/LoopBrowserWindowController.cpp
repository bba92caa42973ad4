/*
 * Creates a view with its controller, puts the view in a panel if the host wants a window of its
 * own, and passes host calls and notifications on to the controller. The view holds the
 * controller, so controller() reaches it through the view and gives null once the view is gone.
 * Both ways of showing the browser, showWindow() and getLBViewAndSwitchToViewMode(), end in
 * didShow().
 */
#include "pelionloopbrowser/Browser/LoopBrowserWindowController.h"

#include <QVBoxLayout>

#include "pelionloopbrowser/Browser/DfProSETableView.h"
#include "pelionloopbrowser/Browser/LBLoopBrowserController.h"
#include "pelionloopbrowser/Browser/LBProPanel.h"
#include "pelionloopbrowser/Browser/LoopBrowserView.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/stayAbove.h"

LoopBrowserWindowController::LoopBrowserWindowController(
    LoopBrowserController::ViewMode viewMode, bool showsNoLoopsInstalledWarning)
    : m_view(new LoopBrowserView), m_showsNoLoopsInstalledWarning(showsNoLoopsInstalledWarning)
{
    m_view->setLoopBrowserController(std::make_unique<LBLoopBrowserController>(*m_view));
    if (viewMode == LoopBrowserController::ViewMode::OwnWindow) {
        constexpr int height = 680;
        auto* window = new LBProPanel;
        window->setWindowTitle(LBResourceProvider::localizedString("Loop Browser"));
        closeByKey(*window);
        auto* layout = new QVBoxLayout(window);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(m_view);
        window->resize(m_view->minimumWidth(), height);
        // The view is the context object, so Qt drops this connection when the view is destroyed,
        // and the handler does not run without a controller.
        QObject::connect(window, &LBProPanel::closed, m_view, [this] { controller()->searchEngineClosed(); });
        m_window = window;
    }
    m_view->loopBrowserController()->setupSearchEngineController();

    // The callback asks for the controller at each notification instead of keeping a pointer,
    // because a host that embeds the view may delete it first.
    const auto tell = [this](auto name, void (LBLoopBrowserController::*message)()) {
        m_observations.push_back(NotificationCenter::defaultCenter().addObserver(name, [this, message](const auto&) {
            if (auto* browser = controller())
                (browser->*message)();
        }));
    };
    tell(loopbrowser::pelionDidStopPrelistening, &LBLoopBrowserController::pelionDidStopPrelistening);
    tell(loopbrowser::pelionDidChangeTransportStatus, &LBLoopBrowserController::pelionDidChangeTransportStatus);
    // There is one volume for all documents.
    tell(loopbrowser::previewVolumeChanged, &LBLoopBrowserController::updatePrelistenVolumeSlider);
    tell(loopbrowser::currentDocumentDidChange, &LBLoopBrowserController::updatePrelistenVolumeSlider);
}

LoopBrowserWindowController::~LoopBrowserWindowController()
{
    // The callbacks capture this, so the observations go before the view and window they lead to.
    m_observations.clear();
    if (auto* browser = controller())
        browser->searchEngineClosed();
    delete m_view;
    delete m_window;
}

LBLoopBrowserController* LoopBrowserWindowController::controller() const
{
    return m_view ? m_view->loopBrowserController() : nullptr;
}

QWidget* LoopBrowserWindowController::window() const { return m_window; }

void LoopBrowserWindowController::showWindow(QWidget* programWindow)
{
    if (!m_window)
        return;
    // The flags are passed again because setParent() with a parent alone resets them, which would
    // turn the panel into a child inside the program's window.
    if (programWindow && m_window->parentWidget() != programWindow)
        m_window->setParent(programWindow, m_window->windowFlags());
    openAbove(*m_window, programWindow);
    m_view->table->setFocus();
    didShow();
}

QWidget* LoopBrowserWindowController::getLBViewAndSwitchToViewMode()
{
    if (m_window && m_view) {
        // A widget deletes its children, so the view must leave the window first. Deleting the
        // window clears m_window; later calls then skip this block, and showWindow() returns
        // early.
        m_view->setParent(nullptr);
        delete m_window;
    }
    const auto view = m_view;
    if (view)
        didShow();
    return view;
}

void LoopBrowserWindowController::didShow()
{
    controller()->windowDidShow();
    // The exchange clears the flag as it reads it, so the warning appears at the first showing
    // only, in either mode.
    if (std::exchange(m_showsNoLoopsInstalledWarning, false))
        controller()->showNoLoopsInstalledWarning();
}

QVariantMap LoopBrowserWindowController::getSettingsDict() const
{
    return m_view ? controller()->settingsDict() : QVariantMap();
}

void LoopBrowserWindowController::setSettingsWithDict(const QVariantMap& settings)
{
    if (m_view)
        controller()->setSettingsWithDict(settings);
}

void LoopBrowserWindowController::updateMatchColumn()
{
    if (m_view)
        controller()->updateMatchColumn();
}

void LoopBrowserWindowController::startImportSheetForCreatedLoop(const QString& path, bool movesFile)
{
    if (m_view)
        controller()->startImportSheetForCreatedLoop(path, movesFile);
}
