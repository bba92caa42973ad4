// One loop browser, as the program that opens it gets it: a window, or a view for a window of the program's own. It
// tells the browser what the program announces through LoopBrowserNotifications.h. Main thread only.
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

    // Shows the browser's window in front of the program's, whose menu keys go on working in it. Closing it stops the
    // loop that plays; it can be shown again.
    void showWindow(QWidget* programWindow = nullptr);
    QWidget* window() const;

    // The browser as a view, which the caller puts into a window of its own; always the same one. There is no other
    // window then.
    QWidget* getLBViewAndSwitchToViewMode();

    // The selected view and the height of the keyword buttons, for the program to store. What a dictionary lacks stays
    // as it is.
    QVariantMap getSettingsDict() const;
    void setSettingsWithDict(const QVariantMap& settings);

    // To be called when loops match the project otherwise than before: with another tempo or key.
    void updateMatchColumn();
    // Adds a loop that the program has made to the library, and shows it.
    void startImportSheetForCreatedLoop(const QString& path, bool movesFile);

    // The browser itself, or null when the program has deleted its view.
    LBLoopBrowserController* controller() const;

private:
    void didShow();

    QPointer<QWidget> m_window;  // none in view mode
    QPointer<LoopBrowserView> m_view;
    bool m_showsNoLoopsInstalledWarning;  // when it is shown first
    std::vector<Observation> m_observations;
};
