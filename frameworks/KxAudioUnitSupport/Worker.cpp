#include "frameworks/KxAudioUnitSupport/Worker.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "platform/base/Semaphore.h"

namespace audiounit {

namespace {

constexpr size_t kRingSize = 1 << 16;

std::span<const uint8_t> bytesOf(const void* data, uint32_t size)
{
    return {static_cast<const uint8_t*>(data), data ? size : 0};
}

}  // namespace

// Begins with the first worker, and lasts as long as the program.
class Worker::Thread {
public:
    static Thread& shared()
    {
        static auto& instance = *new Thread;
        return instance;
    }

    void add(Worker& worker)
    {
        const std::lock_guard lock(m_mutex);
        m_workers.push_back(&worker);
    }
    void remove(Worker& worker)
    {
        std::unique_lock lock(m_mutex);
        std::erase(m_workers, &worker);
        m_isDone.wait(lock, [&] { return m_busy != &worker; });
    }
    void wake() { m_wake.post(); }

private:
    Thread()
    {
        std::thread([this] { run(); }).detach();
    }

    [[noreturn]] void run()
    {
        while (true) {
            m_wake.wait();
            std::unique_lock lock(m_mutex);
            while (Worker* next = nextWithWork()) {
                m_busy = next;
                lock.unlock();
                next->work();
                lock.lock();
                m_busy = nullptr;
                m_isDone.notify_all();
            }
        }
    }
    Worker* nextWithWork() const
    {
        const auto next = std::ranges::find_if(
            m_workers, [](const Worker* worker) { return worker->m_interface && !worker->m_requests.isEmpty(); });
        return next == m_workers.end() ? nullptr : *next;
    }

    Semaphore m_wake;
    std::mutex m_mutex;
    std::condition_variable m_isDone;
    std::vector<Worker*> m_workers;
    Worker* m_busy = nullptr;
};

Worker::Worker()
    : m_feature {this, &schedule}, m_requests(kRingSize), m_answers(kRingSize), m_request(kRingSize), m_answer(kRingSize)
{
}

Worker::~Worker()
{
    if (m_interface)
        Thread::shared().remove(*this);
}

void Worker::begin(LV2_Handle instance, const LV2_Worker_Interface* interface)
{
    if (!interface || !interface->work)
        return;
    m_instance = instance;
    m_interface = interface;
    Thread::shared().add(*this);
    Thread::shared().wake();
}

LV2_Worker_Status Worker::schedule(void* worker, uint32_t size, const void* data)
{
    auto& self = *static_cast<Worker*>(worker);
    if (!self.m_requests.write(0, bytesOf(data, size)))
        return LV2_WORKER_ERR_NO_SPACE;
    if (self.m_interface)
        Thread::shared().wake();
    return LV2_WORKER_SUCCESS;
}

LV2_Worker_Status Worker::respond(void* worker, uint32_t size, const void* data)
{
    return static_cast<Worker*>(worker)->m_answers.write(0, bytesOf(data, size)) ? LV2_WORKER_SUCCESS
                                                                                 : LV2_WORKER_ERR_NO_SPACE;
}

void Worker::work()
{
    uint32_t tag = 0;
    if (const int64_t size = m_requests.read(tag, m_request); size >= 0)
        m_interface.load()->work(m_instance, &respond, this, uint32_t(size), size > 0 ? m_request.data() : nullptr);
}

void Worker::deliver()
{
    const auto* interface = m_interface.load(std::memory_order_relaxed);
    if (!interface)
        return;
    uint32_t tag = 0;
    for (int64_t size = 0; (size = m_answers.read(tag, m_answer)) >= 0;) {
        if (interface->work_response)
            interface->work_response(m_instance, uint32_t(size), size > 0 ? m_answer.data() : nullptr);
    }
    if (interface->end_run)
        interface->end_run(m_instance);
}

}  // namespace audiounit
