// Does for one instance of a plug-in what would take too long while it plays. One thread does it for all instances, one
// after the other.
#pragma once

#include <lv2/worker/worker.h>

#include <atomic>
#include <vector>

#include "frameworks/KxAudioUnitSupport/MessageRing.h"

namespace audiounit {

class Worker {
public:
    Worker();
    // Waits until the thread is done with the instance.
    ~Worker();
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;

    // To be given to the plug-in before it is made.
    LV2_Worker_Schedule* feature() { return &m_feature; }
    // Before that nothing is done. Without an interface there is nothing to do.
    void begin(LV2_Handle instance, const LV2_Worker_Interface* interface);
    // After each run, on the playing thread.
    void deliver();

private:
    class Thread;
    static LV2_Worker_Status schedule(void* worker, uint32_t size, const void* data);
    static LV2_Worker_Status respond(void* worker, uint32_t size, const void* data);
    void work();

    LV2_Worker_Schedule m_feature;
    LV2_Handle m_instance = nullptr;
    std::atomic<const LV2_Worker_Interface*> m_interface = nullptr;
    MessageRing m_requests;
    MessageRing m_answers;
    std::vector<uint8_t> m_request;  // the thread's
    std::vector<uint8_t> m_answer;   // the playing thread's
};

}  // namespace audiounit
