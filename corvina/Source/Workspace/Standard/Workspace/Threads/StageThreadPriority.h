#pragma once

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// Names the calling thread and gives it a lower priority than all other threads of the program. It keeps a fair share
// beside other programs, because the main thread waits for it when the window is resized.
inline void becomeStageThread(const char* name)
{
    constexpr int stepsDown = 5;
    pthread_setname_np(pthread_self(), name);
    const auto thread = id_t(gettid());
    setpriority(PRIO_PROCESS, thread, getpriority(PRIO_PROCESS, thread) + stepsDown);
}

// Gives the threads of Mesa's software renderer the same low priority as the calling thread. They do most of the
// drawing if there is no graphics card. They exist as soon as there is a context.
inline void lowerRendererThreads()
{
    const int priority = getpriority(PRIO_PROCESS, id_t(gettid()));
    std::error_code error;
    for (std::filesystem::directory_iterator task("/proc/self/task", error), end; !error && task != end;
         task.increment(error)) {
        std::string name;
        std::ifstream(task->path() / "comm") >> name;
        if (name.starts_with("llvmpipe"))
            setpriority(PRIO_PROCESS, id_t(std::atoi(task->path().filename().c_str())), priority);
    }
}
