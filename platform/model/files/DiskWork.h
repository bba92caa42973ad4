// Work that can wait for a disk without end, such as a network folder whose server hangs. It runs on a thread of its
// own, and the main thread waits only as long as it likes. Main thread only.
//
//     const DiskWork work([=] { write(path); });
//     if (!work.hasEnded(std::chrono::seconds(1)))
//         work.then(this, [this] { didWrite(); });
#pragma once

#include <QObject>
#include <QString>
#include <chrono>
#include <functional>
#include <memory>
#include <type_traits>

#include "platform/base/HangingDisks.h"

class DiskWork {
public:
    // `work` must own all that it uses, as it may run longer than its caller exists.
    explicit DiskWork(std::function<void()> work);

    // Waits until the work has ended, but not longer than `most`. Returns whether it has.
    bool hasEnded(std::chrono::milliseconds most = {}) const;
    // Calls `next` on the main thread when the work has ended, unless `context` is destroyed before that.
    void then(QObject* context, std::function<void()> next) const;

    // Create one in main(), before everything that has to be taken down in order. Its destructor waits a few seconds
    // for all disks, also for Qt's thread pool. If one still does not answer, it ends the process: the system would
    // wait for that disk as long as the program exists.
    struct Ending {
        Ending() = default;
        ~Ending();
        Ending(const Ending&) = delete;
        Ending& operator=(const Ending&) = delete;
    };

private:
    struct State;
    std::shared_ptr<State> m_state;
};

// Returns what `read` returns, or an empty value if the disk does not answer within `diskStart`. `read` must own all
// that it uses, as above.
template <typename Read>
auto readInTime(Read read)
{
    const auto result = std::make_shared<std::invoke_result_t<Read>>();
    const DiskWork work([=] { *result = read(); });
    return work.hasEnded(diskStart) ? *result : std::invoke_result_t<Read>();
}

// The same as in platform/base/HangingDisks.h.
bool doesDiskAnswer(const QString& folder);
QStringList foldersThatHang(const QStringList& folders);
QStringList foldersThatAnswer(const QStringList& folders);
// Whether `folder` contains that file; also false if its disk does not answer.
bool isFileIn(const QString& folder, const QString& file);
