// The host program's handle for a loop browser: either a window, or a view to embed in the host's own window. Forwards
// the host's notifications (LoopBrowserNotifications.h) to the browser. Main thread only.
//
//     m_browser = LoopBrowserController::createLoopBrowserWindowController(host);
//     m_browser->setSettingsWithDict(storedSettings);
//     m_browser->showWindow(mainWindow);
#pragma once

#include <QPointer>
#include <QVariantMap>
#include <vector>

#include "pelionloopbrowser/LoopBrowserController.h"
#include "platform/model/observing/Observation.h"

class LBLoopBrowserController;
class LoopBrowserView;
class QWidget;

class LoopBrowserWindowController {
public:
    LoopBrowserWindowController(LoopBrowserController::ViewMode viewMode, bool showsNoLoopsInstalledWarning);
    ~LoopBrowserWindowController();
    LoopBrowserWindowController(const LoopBrowserWindowController&) = delete;
    LoopBrowserWindowController& operator=(const LoopBrowserWindowController&) = delete;

    // Shows the browser's window above `programWindow`, whose menu shortcuts keep working in it. Closing the window
    // stops the current loop; it can be shown again.
    void showWindow(QWidget* programWindow = nullptr);
    QWidget* window() const;

    // Settings for the host to save: the selected view and the height of the keyword buttons. Values that are missing
    // in the dictionary are not changed.
    QVariantMap getSettingsDict() const;
    void setSettingsWithDict(const QVariantMap& settings);

    // Call it when the project's tempo or key has changed, to update how well loops match.
    void updateMatchColumn();

    // The browser itself, or null when the program has deleted its view.
    LBLoopBrowserController* controller() const;

    // ---- Offered: Corvina does not call these ----

    // Adds a loop that the program has created to the library, and shows it.
    void startImportSheetForCreatedLoop(const QString& path, bool movesFile);
    // Returns the browser's view for embedding in the caller's window; always the same one. The browser then has no
    // window.
    QWidget* getLBViewAndSwitchToViewMode();

private:
    void didShow();

    QPointer<QWidget> m_window;  // none in view mode
    QPointer<LoopBrowserView> m_view;
    bool m_showsNoLoopsInstalledWarning;  // alert when the browser is first shown
    std::vector<Observation> m_observations;
};
