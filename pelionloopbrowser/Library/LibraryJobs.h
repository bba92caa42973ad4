// Runs long operations on the loop library one after another on a background thread. A panel shows the progress and
// lets the user cancel. The browser that has started a job may be closed meanwhile.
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

// Functions that a job can call on its thread.
class LibraryJob {
public:
    LibraryJob(LibraryJobs& jobs, bool hasPanel) : m_jobs(jobs), m_hasPanel(hasPanel) {}

    // Runs `work` on the main thread and waits for it. Aborts the job if the program is exiting.
    void onMainThread(const std::function<void()>& work);
    // Waits for the answer. Escape cancels the job.
    Alert::Answer ask(const DfCopyFilesController::Question& question);

    bool isCanceled() const;
    void setLowerText(const QString& text);
    void showProgress(int percent);
    void setAnimated(bool isAnimated);
    // The interface that the copy controller uses to ask the user.
    DfCopyFilesController::Panel panel();

    // Indexes the folder from scratch. If that is cancelled or fails, the old index is kept. Folders without loops are
    // removed from the index. Alerts the user on failure.
    enum class Indexed { Loops, NoLoops, Failed };
    Indexed indexFolder(const QString& folder, bool toUserDirectory);

private:
    LibraryJobs& m_jobs;
    const bool m_hasPanel;
    bool m_isCancelledByAnswer = false;
};

// Main thread only.
class LibraryJobs : public QObject {
    Q_OBJECT
public:
    using Work = std::function<void(LibraryJob& job)>;

    static LibraryJobs& shared();

    // The panel is shown in front of the window, which stays usable and may be closed. Without a window, no panel is
    // shown.
    void add(QWidget* window, Work work);
    bool isBusy() const { return m_thread.joinable(); }
    // Waits until all jobs have ended, while running the event loop.
    void waitForEnd();
    // Cancels all jobs and waits until they have ended. Called automatically at exit. Never call it from work that a
    // job runs on the main thread.
    void stop();

    // Shows messages and questions of jobs, and calls `end` with the answer, perhaps later. Default: modal.
    using ShowMessage = std::function<void(Alert message, const std::function<void(Alert::Answer)>& end)>;
    static ShowMessage showMessage;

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
        bool hasPanel;  // even if the window was closed in the meantime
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
