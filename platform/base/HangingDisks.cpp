#include "platform/base/HangingDisks.h"

#include <sys/vfs.h>

#include <algorithm>
#include <condition_variable>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

namespace fs = std::filesystem;

namespace {

using Clock = std::chrono::steady_clock;

struct Question {
    std::optional<Clock::time_point> deadline;  // while there is no answer
    std::optional<Clock::time_point> answered;
};

// Never destroyed, as threads may still use them when the program ends.
struct Questions {
    std::mutex mutex;
    std::condition_variable answers;
    std::map<fs::path, Question> byFile;
};
Questions& questions()
{
    static auto& all = *new Questions;
    return all;
}

void ask(const fs::path& file, Question& question)
{
    std::thread([file, &question] {
        struct statfs ignored {};
        ::statfs(file.c_str(), &ignored);  // unlike stat(), it is never answered from memory
        auto& all = questions();
        const std::scoped_lock lock(all.mutex);
        question = {std::nullopt, Clock::now()};
        all.answers.notify_all();
    }).detach();
}

}  // namespace

std::vector<fs::path> filesThatHang(const std::vector<fs::path>& files, std::chrono::milliseconds most)
{
    auto& all = questions();
    std::unique_lock lock(all.mutex);
    const auto start = Clock::now();
    for (const auto& file : files) {
        auto& question = all.byFile[file];
        if (question.deadline || (question.answered && start - *question.answered <= diskPause))
            continue;
        question.deadline = start + most;
        ask(file, question);
    }
    std::vector<fs::path> hanging;
    for (const auto& file : files) {
        const auto& question = all.byFile[file];
        while (question.deadline && all.answers.wait_until(lock, *question.deadline) == std::cv_status::no_timeout) {}
        if (question.deadline)
            hanging.push_back(file);
    }
    return hanging;
}

bool doesDiskAnswer(const fs::path& file) { return filesThatHang({file}).empty(); }

bool isThere(const fs::path& file)
{
    std::error_code error;
    return doesDiskAnswer(file.parent_path()) && fs::exists(file, error);
}
