// Long work on the library of loops: one job after the other, on a thread of its own, while the program goes on. A
// panel tells the user how far it has come and lets him cancel it. The browser that began a job may close meanwhile.
//
//     LibraryJobs::shared().add(window, [folder](LibraryJob& job) {
//         job.setLowerText("Adding Loops to the Loop Browser");
//         job.indexFolder(folder, true);
//     });
#pragma once

#include <QObject>
#include <QPointer>
#include <atomic>
#include <functional>
#include <mutex>
#include <queue>
#include <thread>

#include "frameworks/KxCore/ui/DfProgressPanelController.h"
#include "pelionloopbrowser/Library/DfCopyFilesController.h"

class LibraryJobs;

// What a job may do, from its thread.
class LibraryJob {
public:
    LibraryJob(LibraryJobs& jobs, bool hasPanel) : m_jobs(jobs), m_hasPanel(hasPanel) {}

    // Calls `work` on the main thread and returns when it is done. Ends the job when the program ends.
    void onMainThread(const std::function<void()>& work);
    Alert::Answer ask(const DfCopyFilesController::Question& question);

    bool isCanceled() const;
    void setLowerText(const QString& text);
    void showProgress(int percent);
    void setAnimated(bool isAnimated);
    // The copier's way to the user.
    DfCopyFilesController::Panel panel();

    // Indexes the folder from scratch. When that is cancelled or fails, the index has of the folder what it had before.
    // A folder without loops is not in the index afterwards. The user is told of a failure.
    enum class Indexed { Loops, NoLoops, Failed };
    Indexed indexFolder(const QString& folder, bool toUserDirectory);

private:
    LibraryJobs& m_jobs;
    const bool m_hasPanel;
};

// Main thread only.
class LibraryJobs : public QObject {
    Q_OBJECT
public:
    using Work = std::function<void(LibraryJob& job)>;

    static LibraryJobs& shared();

    // The panel stands in front of the window, which can go on being used, or go. A job without a window has no panel.
    void add(QWidget* window, Work work);
    bool isBusy() const { return m_thread.joinable(); }
    // Returns when all jobs have ended. The event loop runs meanwhile.
    void waitForEnd();
    // Cancels all jobs and returns when none runs any more. For the end of the program, which calls it by itself, and
    // not from within something that a job has the main thread do.
    void stop();

signals:
    void finished();  // after the last job

private:
    friend class LibraryJob;
    LibraryJobs();
    void startNext();
    void handToMainThread(std::function<void()> work);
    Q_INVOKABLE void doHandedOver();

    struct Job {
        QPointer<QWidget> window;
        bool hasPanel;  // also when the window has gone meanwhile
        Work work;
    };
    std::queue<Job> m_waiting;
    std::thread m_thread;
    int m_jobNumber = 0;
    std::atomic<bool> m_isStopping = false;
    std::mutex m_mutex;
    std::queue<std::function<void()>> m_handedOver;  // under the mutex
    DfProgressPanelController m_panel;
};
