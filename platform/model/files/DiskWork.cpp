/*
 * Runs file work on detached threads, so that a disk that does not respond cannot block the
 * caller, and tells which folders answer. A DiskWork and its thread share a State, through which
 * hasEnded() waits and then() leaves a function for the main thread. One mutex and one condition
 * variable serve all works, together with a count of those still running. DiskWork::Ending waits
 * for that count to reach zero, and ends the process if it takes too long.
 */
#include "platform/model/files/DiskWork.h"

#include <unistd.h>

#include <QCoreApplication>
#include <QFileInfo>
#include <QPointer>
#include <QThreadPool>
#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <iterator>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"

namespace fs = std::filesystem;

namespace {

// Never destroyed, as threads may still use them when the program ends.
struct Running {
    std::mutex mutex;
    std::condition_variable ends;
    int count = 0;
};
Running& running()
{
    static auto& all = *new Running;
    return all;
}

}  // namespace

// Owned by the DiskWork and its thread together, so either may go first.
struct DiskWork::State {
    bool hasEnded = false;  // guarded by Running::mutex
    QPointer<QObject> context;
    std::function<void()> next;
};

DiskWork::DiskWork(std::function<void()> work) : m_state(std::make_shared<State>())
{
    auto& all = running();
    const std::scoped_lock lock(all.mutex);
    // Counted before the thread starts, so that Ending cannot miss work that has yet to begin.
    ++all.count;
    std::thread([state = m_state, work = std::move(work), &all]() mutable {
        work();
        work = nullptr;  // before the program may end
        const std::scoped_lock lock(all.mutex);
        state->hasEnded = true;
        // The main thread cannot end before the lock is released, so the application still exists.
        if (state->next)
            QMetaObject::invokeMethod(
                qApp, [state] { state->context ? state->next() : void(); }, Qt::QueuedConnection);
        --all.count;
        // Wakes all waiters, because they wait for different things: the end of one work, or a
        // count of zero.
        all.ends.notify_all();
    }).detach();
}

bool DiskWork::hasEnded(std::chrono::milliseconds most) const
{
    auto& all = running();
    std::unique_lock lock(all.mutex);
    // False means that the work is still running after `most`; a time of zero just asks.
    return all.ends.wait_for(lock, most, [this] { return m_state->hasEnded; });
}

void DiskWork::then(QObject* context, std::function<void()> next) const
{
    // Under the lock, either the thread finds `next` when it ends, or this call finds that it has
    // ended, so the function is neither lost nor queued twice. It is skipped if `context` is gone
    // by the time it would run.
    const std::scoped_lock lock(running().mutex);
    m_state->context = context;
    m_state->next = std::move(next);
    if (m_state->hasEnded)
        QMetaObject::invokeMethod(
            qApp, [state = m_state] { state->context ? state->next() : void(); }, Qt::QueuedConnection);
}

DiskWork::Ending::~Ending()
{
    constexpr std::chrono::seconds patience(5);
    auto& all = running();
    std::unique_lock lock(all.mutex);
    const bool haveEnded = all.ends.wait_for(lock, patience, [&] { return all.count == 0; });
    lock.unlock();
    // The pool gets its own five seconds, so the program can take up to ten to end.
    if (haveEnded && QThreadPool::globalInstance()->waitForDone(std::chrono::milliseconds(patience).count()))
        return;
    logMessage("A disk does not answer. What was still to be written there may be missing.");
    // _exit() runs no destructors or exit handlers, which might wait for the disk, but it does not
    // flush open streams either.
    std::fflush(nullptr);
    _exit(EXIT_SUCCESS);
}

bool doesDiskAnswer(const QString& folder) { return doesDiskAnswer(fs::path(folder.toStdString())); }

QStringList foldersThatHang(const QStringList& folders)
{
    std::vector<fs::path> paths;
    std::ranges::transform(folders, std::back_inserter(paths), &QString::toStdString);
    QStringList hanging;
    for (const auto& path : filesThatHang(paths))
        hanging.append(QString::fromStdString(path));
    return hanging;
}

QStringList foldersThatAnswer(const QStringList& folders)
{
    auto answering = folders;
    // The capture asks the disks once for the whole list, not once per folder.
    answering.removeIf(
        [hanging = foldersThatHang(folders)](const QString& folder) { return hanging.contains(folder); });
    return answering;
}

bool isFileIn(const QString& folder, const QString& file)
{
    // The order matters: QFileInfo would block on a disk that hangs. False can therefore also mean
    // that the disk does not answer.
    return doesDiskAnswer(folder) && QFileInfo(folder + '/' + file).isFile();
}
