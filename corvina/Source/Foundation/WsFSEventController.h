// Watches folders, with everything below them, and reports the path of every folder in which something has changed to
// its delegate.
//
//     m_watcher = WsFSEventController::eventStreamControllerWithPathsLatencyDelegate({folder}, 2.0, this);
//
// Watching ends when the last pointer to the controller is released. A folder that does not exist yet is reported when
// it appears. Main thread only; the delegate is called there, even while a dialog is open.
#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <QSocketNotifier>
#include <QStringList>
#include <QTimer>
#include <memory>

class WsFSEventController;

// The delegate must outlive the controllers that it holds.
class WsFSEventDelegate {
public:
    virtual ~WsFSEventDelegate() = default;
    // Called for each path. Thousands can change at once, as when somebody copies a library of patches.
    virtual void fsPathUpdatedPath(WsFSEventController* /*controller*/, const QString& /*path*/) {}
    // Called once after them: reload here what takes time.
    virtual void fsPathsWereUpdated() {}
};

class WsFSEventController : public QObject {
    Q_OBJECT
public:
    // Changes are collected for `latency` seconds and reported in the order in which they were first seen. A delegate
    // that asks again for the same paths gets the same controller.
    static std::shared_ptr<WsFSEventController> eventStreamControllerWithPathsLatencyDelegate(
        const QStringList& paths, float latency, WsFSEventDelegate* delegate);

    // Without paths or a delegate nothing is ever reported.
    WsFSEventController(const QStringList& paths, float latency, WsFSEventDelegate* delegate);
    ~WsFSEventController() override;

private:
    void readEvents();
    void changed(const QString& path);
    void startLatency();
    void endLatency();
    void tellChanges();
    void watchFolders();
    QStringList watchTree(const QString& path);
    void watchForCreation(const QString& path);

    const QStringList m_paths;
    WsFSEventDelegate* const m_delegate;
    const int m_shortestLatency = 0;  // in milliseconds
    int m_events = -1;  // the system's queue of events
    std::unique_ptr<QSocketNotifier> m_notifier;
    QTimer m_latency;
    // The watched folders by the watch descriptors of the system (inotify). An entry without a path is watched only to
    // see what is created in that folder.
    QHash<int, QString> m_watched;
    QSet<QString> m_present;  // those of m_paths that exist
    QStringList m_changed;
    bool m_foldersCameOrWent = false;
};
