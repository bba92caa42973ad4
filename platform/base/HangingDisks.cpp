#include "platform/base/HangingDisks.h"

#include <sys/vfs.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/base/MountTable.h"

namespace fs = std::filesystem;

namespace {

using Clock = std::chrono::steady_clock;

struct Question {
    std::optional<Clock::time_point> deadline;  // while there is no answer
    std::optional<Clock::time_point> answered;
};

// A network folder, or a disk that a program serves. If it hangs in one folder, it does so in most others. So the next
// ones only have a moment to answer.
struct Server {
    std::deque<fs::path> waiting;  // files that no thread has asked for yet
    size_t numThreads = 0;
    std::optional<Clock::time_point> deadline;  // since its last answer: after that it hangs
};

// Never destroyed, as threads may still use them when the program ends.
struct Questions {
    std::mutex mutex;
    std::condition_variable answers;
    std::map<fs::path, Question> byFile;
    std::deque<fs::path> waiting;  // files of which it is not known yet on which disk they are
    size_t numThreads = 0;         // without those of servers
    uint64_t numAnswers = 0;
    std::map<fs::path, Server> servers;  // by their roots
};
Questions& questions()
{
    static auto& all = *new Questions;
    return all;
}

constexpr std::chrono::milliseconds answerTime(20);  // most disks take less

fs::path takeFirst(std::deque<fs::path>& files)
{
    auto file = std::move(files.front());
    files.pop_front();
    return file;
}

void ask(Questions& all, const fs::path& file, std::unique_lock<std::mutex>& lock)
{
    lock.unlock();
    struct statfs ignored {};
    ::statfs(file.c_str(), &ignored);  // unlike stat(), it is never answered from memory
    lock.lock();
    all.byFile[file] = {std::nullopt, Clock::now()};
    ++all.numAnswers;
    all.answers.notify_all();
}

// Other disks must still be asked while all threads of this one are waiting, so they are few.
void askServer(Questions& all, Server& server, const fs::path& file, std::unique_lock<std::mutex>& lock)
{
    constexpr size_t mostThreads = 8;
    const bool isBusy = server.numThreads == mostThreads;
    const auto now = Clock::now();
    auto& deadline = all.byFile[file].deadline;
    if (server.deadline && deadline) {
        if (*server.deadline <= now)
            deadline = std::min(*deadline, isBusy ? now : now + answerTime);
        server.deadline = std::min(*server.deadline, *deadline);
        all.answers.notify_all();
    }
    server.waiting.push_back(file);
    if (isBusy)
        return;
    --all.numThreads;
    ++server.numThreads;
    while (!server.waiting.empty()) {
        const auto next = takeFirst(server.waiting);
        if (!server.deadline)
            server.deadline = all.byFile[next].deadline;
        ask(all, next, lock);
        server.deadline.reset();
    }
    --server.numThreads;
    ++all.numThreads;
}

void askAll()
{
    auto& all = questions();
    std::unique_lock lock(all.mutex);
    while (!all.waiting.empty()) {
        const auto file = takeFirst(all.waiting);
        lock.unlock();
        const auto root = serverOn(file);
        lock.lock();
        if (root.empty())
            ask(all, file, lock);
        else
            askServer(all, all.servers[root], file, lock);
    }
    --all.numThreads;
}

// Under the lock. A concert of strangers can name any number of folders, so the threads are limited.
void startThreads(Questions& all, size_t count)
{
    constexpr size_t most = 128;
    try {
        for (; count > 0 && all.numThreads < most; --count) {
            std::thread(askAll).detach();
            ++all.numThreads;
        }
    } catch (const std::system_error&) {
        // What no thread asks for does not answer.
    }
}

}  // namespace

std::vector<fs::path> filesThatHang(const std::vector<fs::path>& files, std::chrono::milliseconds most)
{
    constexpr size_t usualThreads = 4;
    auto& all = questions();
    std::unique_lock lock(all.mutex);
    const auto start = Clock::now();
    for (const auto& file : files) {
        auto& question = all.byFile[file];
        if (question.deadline || (question.answered && start - *question.answered <= diskTimeout))
            continue;
        question.deadline = start + most;
        all.waiting.push_back(file);
    }
    startThreads(all, std::min(all.waiting.size(), usualThreads));
    std::vector<fs::path> hanging;
    for (const auto& file : files) {
        const auto& question = all.byFile[file];
        while (question.deadline && Clock::now() < *question.deadline) {
            const uint64_t before = all.numAnswers;
            all.answers.wait_until(lock, std::min(*question.deadline, Clock::now() + answerTime));
            // All threads may be waiting for disks that hang.
            if (all.numAnswers == before && !all.waiting.empty())
                startThreads(all, std::max(all.numThreads, usualThreads));
        }
        if (question.deadline)
            hanging.push_back(file);
    }
    return hanging;
}

bool doesDiskAnswer(const fs::path& file, std::chrono::milliseconds most)
{
    return filesThatHang({file}, most).empty();
}

// A link and the top folder of a disk can be on another disk than the folder around them.
static bool canBeOnOtherDisk(const fs::path& item)
{
    std::error_code error;
    return std::ranges::any_of(*presentMounts(), [&](const Mount& mount) { return mount.root == item.native(); })
        || fs::is_symlink(item, error);
}

bool isThere(const fs::path& file)
{
    std::error_code error;
    return doesDiskAnswer(file.parent_path()) && (!canBeOnOtherDisk(file) || doesDiskAnswer(file))
        && fs::exists(file, error);
}
