/*
 * Runs jobs one at a time, each on a thread of its own, and passes their work on the panel, alerts
 * and search engine to the main thread. A job puts such work into a queue and blocks until the
 * main thread has done it. While blocked, it looks every 50 ms whether the program is stopping,
 * since stop() makes the main thread wait for the job and both would otherwise wait for each
 * other. A job that ends normally queues a last function, which joins its thread and starts the
 * next job.
 */
#include "pelionloopbrowser/Library/LibraryJobs.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QWidget>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <semaphore>

#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "platform/base/Notices.h"

using namespace std::chrono_literals;

namespace {

constexpr auto lookInterval = 50ms;  // how often to check whether the user has cancelled

// Thrown in a job that waits for the main thread while the program exits.
struct Stopped {};

// Work that one thread passes to another. It waits for the result, unless it gives up first.
struct Call {
    std::function<void()> work;
    std::mutex mutex;  // held while the work is done
    bool isGivenUp = false;
    std::binary_semaphore isDone {0};

    void run()
    {
        // giveUp() takes the same mutex, so it returns either after the work has ended or before
        // it could begin. The job may then unwind its stack, to which the work can hold
        // references.
        const std::lock_guard lock(mutex);
        if (!isGivenUp)
            work();
        isDone.release();
    }
    void giveUp()
    {
        const std::lock_guard lock(mutex);
        isGivenUp = true;
    }
};

}  // namespace

void LibraryJob::onMainThread(const std::function<void()>& work)
{
    // Shared with the queued function, which may run after the job has given up and left. It then
    // finds isGivenUp set and skips the work.
    const auto call = std::make_shared<Call>();
    call->work = work;
    m_jobs.handToMainThread([call] { call->run(); });
    while (!call->isDone.try_acquire_for(lookInterval)) {
        if (!m_jobs.m_isStopping)
            continue;
        call->giveUp();
        throw Stopped();
    }
}

Alert::Answer LibraryJob::ask(const DfCopyFilesController::Question& question)
{
    struct Asked {
        Alert::Answer answer = Alert::Alternate;
        std::binary_semaphore isAnswered {0};
    };
    const auto asked = std::make_shared<Asked>();  // the alert can outlive the job
    // Returns once the alert has been passed to showMessage, which may answer later, hence the
    // second wait below. The question can be captured by reference, as it is used just until then.
    onMainThread([&] {
        Alert alert(question.isCritical ? Alert::Critical : Alert::Informational, question.title, question.message);
        if (!question.defaultButton.isEmpty()) {
            alert.setButtons(question.defaultButton, question.alternateButton, question.otherButton);
            alert.setEscapeAnswer(Alert::Escape);
        }
        LibraryJobs::showMessage(alert, [asked](Alert::Answer answer) {
            asked->answer = answer;
            asked->isAnswered.release();
        });
    });
    while (!asked->isAnswered.try_acquire_for(lookInterval))
        if (m_jobs.m_isStopping)
            throw Stopped();
    // Stays set for the rest of the job, so that later checks of isCanceled() also see the Escape.
    m_isCancelledByAnswer |= asked->answer == Alert::Escape;
    return asked->answer;
}

bool LibraryJob::isCanceled() const
{
    // Successive jobs share the panel, so a job without one does not look at its cancel button.
    return m_jobs.m_isStopping || m_isCancelledByAnswer || (m_hasPanel && m_jobs.m_panel.canceled());
}

void LibraryJob::setLowerText(const QString& text)
{
    onMainThread([&] { m_jobs.m_panel.setLowerText(text); });
}

void LibraryJob::showProgress(int percent)
{
    onMainThread([&] { m_jobs.m_panel.setIncreasedValueForNumber(percent); });
}

void LibraryJob::setAnimated(bool isAnimated)
{
    onMainThread([&] { isAnimated ? m_jobs.m_panel.startAnimation() : m_jobs.m_panel.stopAnimation(); });
}

DfCopyFilesController::Panel LibraryJob::panel()
{
    return {.isCanceled = [this] { return isCanceled(); },
        .showProgress = [this](int percent) { showProgress(percent); },
        .ask = [this](const auto& question) { return ask(question); }};
}

LibraryJob::Indexed LibraryJob::indexFolder(const QString& folder, bool toUserDirectory)
{
    const auto path = enginePath(folder);
    std::binary_semaphore isFinished {0};
    // Registered before indexing starts, so that a quick end is not missed, and declared after the
    // semaphore, so that it is destroyed first. Notices about other folders are ignored.
    const notices::Listener listener([&](const Notice& notice) {
        if (notice.name == DfSearchEngineWrapper::indexingFinishedNotification
            && std::any_cast<const DfFinishedIndexing&>(notice.details).directory == path)
            isFinished.release();
    });
    bool isStarted = false;
    onMainThread([&] {
        auto& engine = sharedSEWrapper();
        engine.setDeleteNotIndexableFiles(false);
        engine.setIndexToUserDirectoryEnabled(toUserDirectory);
        isStarted = engine.startNewIndexForDirectory(path);
    });
    // If indexing did not start, there is no notice to wait for. After cancelling, the index is
    // still finished and its loops are counted below, so the result comes from the index in that
    // case too.
    while (isStarted && !isFinished.try_acquire_for(lookInterval)) {
        if (!isCanceled())
            continue;
        onMainThread([] { sharedSEWrapper().cancelIndexing(); });
        break;
    }
    bool hasFailed = !isStarted;
    bool hasLoops = false;
    onMainThread([&] {
        auto& engine = sharedSEWrapper();
        hasFailed |= engine.finishIndexingForDirectory(path) < 0;
        hasLoops = engine.numberOfIndexFilesForDirectory(path) > 0;
        if (!hasLoops)
            engine.deleteDirectory(path);
    });
    if (hasFailed)
        ask({.title = LBResourceProvider::localizedString("The loops could not be added"),
            .message =
                LBResourceProvider::localizedString("The index of loops could not be written. Check that there is room "
                                                    "on the disk, and that you are allowed to write to it.")});
    return hasFailed ? Indexed::Failed : hasLoops ? Indexed::Loops : Indexed::NoLoops;
}

// ---- One after the other -------------------------------------------------------------------------------------------

LibraryJobs::ShowMessage LibraryJobs::showMessage = [](Alert alert, const auto& end) { end(alert.runModal()); };

LibraryJobs::LibraryJobs() : m_panel(LBResourceProvider::localizedString("Loop Browser"))
{
    connect(qApp, &QCoreApplication::aboutToQuit, this, &LibraryJobs::stop);
}

LibraryJobs& LibraryJobs::shared()
{
    static auto* const jobs = new LibraryJobs;  // never destroyed: its panel could not outlive the application
    return *jobs;
}

void LibraryJobs::add(QWidget* window, Work work)
{
    // Whether there was a window is stored separately, as the QPointer becomes null if the window
    // is destroyed while the job waits.
    m_waiting.push({window, window != nullptr, std::move(work)});
    if (!isBusy())
        startNext();
}

void LibraryJobs::startNext()
{
    const auto job = std::move(m_waiting.front());
    m_waiting.pop();
    if (job.hasPanel) {
        m_panel.setCancelButtonDisabled(false);
        m_panel.openProgressPanel(job.window);
    }
    // Assigning to a joinable std::thread would end the program, so the previous thread must have
    // been joined: add() checks isBusy(), and the end function joins before it calls startNext().
    m_thread = std::thread([this, work = job.work, hasPanel = job.hasPanel, number = ++m_jobNumber] {
        LibraryJob thisJob(*this, hasPanel);
        try {
            // The inner handler asks the user, which can itself throw Stopped, so the outer one
            // encloses it. Work must not throw other types, as they would leave the thread and end
            // the program.
            try {
                work(thisJob);
            } catch (const std::filesystem::filesystem_error& error) {  // such as a disk that is pulled out
                thisJob.ask({.title = LBResourceProvider::localizedString("The loops could not be added"),
                    .message = QString::fromStdString(error.code().message())});
            }
        } catch (const Stopped&) {
            // No end function is queued here, because stop() is already joining the thread and
            // closes the panel itself.
            return;
        }
        // Runs on the main thread, perhaps late. If job 1 has queued it, stop() has joined job 1
        // and add() has started job 2, then number is 1 but m_jobNumber is 2. Without the check,
        // it would join job 2 and block the main thread that job 2 may need.
        const auto end = [this, number] {
            if (!isBusy() || number != m_jobNumber)
                return;  // it was stopped meanwhile
            m_thread.join();
            m_panel.closeProgressSheet();
            if (m_waiting.empty())
                emit finished();
            else
                startNext();
        };
        handToMainThread(end);
    });
}

// The work is protected by our own mutex, as the thread sanitizer does not recognise Qt's synchronisation.
void LibraryJobs::handToMainThread(std::function<void()> work)
{
    {
        const std::lock_guard lock(m_mutex);
        m_handedOver.push(std::move(work));
    }
    // There is one queued call for each entry, so doHandedOver() can take the oldest entry without
    // checking for an empty queue.
    QMetaObject::invokeMethod(this, "doHandedOver", Qt::QueuedConnection);
}

void LibraryJobs::doHandedOver()
{
    std::unique_lock lock(m_mutex);
    const auto next = std::move(m_handedOver.front());
    m_handedOver.pop();
    // The work can open a modal alert, whose event loop may call this function again. With the
    // mutex still held, that would lock up.
    lock.unlock();
    next();
}

void LibraryJobs::waitForEnd()
{
    // The signal comes from the main thread, so it cannot slip in between isBusy() and exec().
    QEventLoop wait;
    connect(this, &LibraryJobs::finished, &wait, &QEventLoop::quit);
    if (isBusy())
        wait.exec();
}

void LibraryJobs::stop()
{
    // Emptied first, so that no other job follows the one that is ended here.
    m_waiting = {};
    if (!isBusy())
        return;
    m_isStopping = true;
    // A job that is blocked notices the flag within about 50 ms. One that is computing goes on
    // until it checks isCanceled() or has to wait for the main thread. The flag is reset
    // afterwards, so that new jobs can run.
    m_thread.join();
    m_isStopping = false;
    m_panel.closeProgressSheet();
    emit finished();
}
