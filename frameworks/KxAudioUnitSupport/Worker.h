// Implements the LV2 worker extension: runs a plug-in's non-real-time work on a background thread. Each instance has
// its own thread, so that a plug-in that hangs does not block others.
#pragma once

#include <lv2/worker/worker.h>

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "frameworks/KxAudioUnitSupport/MessageRing.h"
#include "platform/base/Semaphore.h"

namespace lv2 {

class Worker {
public:
    Worker();
    // Blocks until the thread has finished with the instance; call end() first to avoid that.
    ~Worker();
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;

    // The LV2 feature to pass to the plug-in when it is instantiated. Work that is scheduled during instantiation
    // starts after begin().
    LV2_Worker_Schedule* feature() { return &m_feature; }
    // Starts in the paused state. Does nothing if `interface` is null.
    void begin(LV2_Handle instance, const LV2_Worker_Interface* interface);
    // Starts no further work. Returns true once the thread has finished with the instance.
    bool end();

    // ---- For the main thread, as the instance must not be changed while its work is running

    // Waits until all scheduled work is done; returns false on timeout.
    bool finish(std::chrono::milliseconds longest);
    // Starts no further work until resume() has been called the same number of times. Returns false, without pausing,
    // if the thread is still busy after the timeout.
    bool pause(std::chrono::milliseconds longest);
    void resume();

    class Pause {
    public:
        Pause(Worker& worker, std::chrono::milliseconds longest) : m_worker(worker.pause(longest) ? &worker : nullptr) {}
        ~Pause()
        {
            if (m_worker)
                m_worker->resume();
        }
        Pause(const Pause&) = delete;
        Pause& operator=(const Pause&) = delete;
        explicit operator bool() const { return m_worker; }

    private:
        Worker* const m_worker;
    };

    // Delivers responses to the plug-in. Call it on the real-time thread after each run().
    void deliver();

private:
    // Allocated on demand, as most plug-ins do not use the worker.
    struct Messages {
        MessageRing requests;
        MessageRing answers;
        std::vector<uint8_t> request;  // only used on the worker thread
        std::vector<uint8_t> answer;   // only used on the real-time thread
        Messages();
    };
    Messages& messages();

    static LV2_Worker_Status schedule(void* worker, uint32_t size, const void* data);
    static LV2_Worker_Status respond(void* worker, uint32_t size, const void* data);
    void run();
    void work();

    LV2_Worker_Schedule m_feature;
    LV2_Handle m_instance = nullptr;
    const LV2_Worker_Interface* m_interface = nullptr;
    bool m_hasBegun = false;
    std::unique_ptr<Messages> m_messages;

    Semaphore m_wake;
    std::mutex m_mutex;
    std::condition_variable m_isDone;
    int m_numPauses = 1;
    bool m_isAtWork = false;
    bool m_ends = false;
    std::thread m_thread;
};

}  // namespace lv2
