#include "kxaudioengine/Engine/Disk/DiskThread.h"

#include <pthread.h>

#include "kxaudioengine/Engine/Playing/KxAEProfile.h"

// Never destroyed, as work can be posted until the program exits. The first call creates the threads with the caller's
// priority, so it must be made on the host thread before real-time threads post work.
DiskThread& DiskThread::forRecording()
{
    // While one waits for a disk that hangs, the recording can go on elsewhere.
    static auto& instance = *new DiskThread("record to disk", 2);
    return instance;
}

DiskThread& DiskThread::forPlaying()
{
    static auto& instance = *new DiskThread("play from disk", 1);
    return instance;
}

DiskThread& DiskThread::forSamples()
{
    static auto& instance = *new DiskThread("read samples", 4);
    return instance;
}

DiskThread::DiskThread(const std::string& name, int count)
{
    for (int i = 0; i < count; ++i) {
        m_threads.emplace_back([this] { run(); });
        pthread_setname_np(m_threads.back().native_handle(), name.substr(0, 15).c_str());
    }
}

void DiskThread::post(const std::shared_ptr<DiskJob>& work)
{
    auto state = work->m_state.load();
    DiskJob::State next = DiskJob::Posted;
    // Writes the state even if it is unchanged, so that the thread that takes the work sees all data written before
    // (release and acquire).
    do
        next = state == DiskJob::Resting || state == DiskJob::Posted ? DiskJob::Posted : DiskJob::WorkingAndPosted;
    while (!work->m_state.compare_exchange_weak(state, next));
    if (state != DiskJob::Resting)
        return;
    if (m_work.tryAdd(work))
        m_wake.post();
    else
        work->m_state = DiskJob::Resting;  // the next post tries again
}

void DiskThread::run()
{
    // All disk threads share one load measurement.
    static std::mutex measuring;
    const auto measure = [](bool begins) {
        const std::lock_guard lock(measuring);
        begins ? gDiskLoad.open(0) : gDiskLoad.close(0);
    };
    while (true) {
        m_wake.wait();
        std::shared_ptr<DiskJob> work;
        {
            const std::lock_guard lock(m_taking);
            if (auto taken = m_work.take())
                work = std::move(*taken);
        }
        if (!work)
            continue;
        work->m_state.exchange(DiskJob::Working);
        measure(true);
        work->work();
        measure(false);
        auto state = DiskJob::Working;
        if (work->m_state.compare_exchange_strong(state, DiskJob::Resting))
            continue;
        work->m_state.exchange(DiskJob::Posted);  // acquires the data of the last post
        m_work.add(std::move(work));
        m_wake.post();
    }
}
