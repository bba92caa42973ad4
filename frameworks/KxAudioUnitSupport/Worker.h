// Does for one instance of a plug-in what would take too long while it plays, on a thread of its own: work that never
// ends holds up no other plug-in.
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
    // Waits until the thread is done with the instance, so let it end() before.
    ~Worker();
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;

    // To be given to the plug-in before it is made. What it asks for while it is made waits for begin().
    LV2_Worker_Schedule* feature() { return &m_feature; }
    // Begins with a pause. Without an interface there is nothing to do.
    void begin(LV2_Handle instance, const LV2_Worker_Interface* interface);
    // Begins nothing more. True once the thread is done with the instance.
    bool end();

    // ---- What the main thread does with the instance must not overlap its work

    // Returns when all that the plug-in has asked for is done; false when that takes longer.
    bool finish(std::chrono::milliseconds longest);
    // From now on nothing is begun until resume() has been called as often. False, with no pause, when the thread is
    // still at work after so long.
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

    // After each run, on the real-time thread.
    void deliver();

private:
    // Most plug-ins have no work, and need none of these.
    struct Messages {
        MessageRing requests;
        MessageRing answers;
        std::vector<uint8_t> request;  // the thread's
        std::vector<uint8_t> answer;   // the real-time thread's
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
