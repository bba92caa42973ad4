#pragma once

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

// Names the calling thread and puts it below all other threads of the program. It keeps a fair share beside other
// programs, as the main thread waits for it when the window is resized.
inline void becomeStageThread(const char* name)
{
    constexpr int stepsDown = 10;
    pthread_setname_np(pthread_self(), name);
    const auto thread = id_t(gettid());
    setpriority(PRIO_PROCESS, thread, getpriority(PRIO_PROCESS, thread) + stepsDown);
}
