/*
 * Carries a plug-in's requests to a background thread and its answers back, through two rings.
 * schedule() writes a request and posts m_wake; run() takes one at a time and calls the plug-in,
 * whose answers go through respond() into the other ring, which deliver() empties. m_mutex guards
 * m_isAtWork, m_numPauses and m_ends, and is released while the plug-in works. The count of pauses
 * starts at 1, so begin() needs a resume() before work starts.
 */
#include "frameworks/KxAudioUnitSupport/Worker.h"

#include "platform/base/FileWait.h"
#include "platform/base/ForeignCode.h"
#include "platform/base/Log.h"

namespace lv2 {

namespace {

constexpr size_t kRingSize = 1 << 16;

std::span<const uint8_t> bytesOf(const void* data, uint32_t size)
{
    return {static_cast<const uint8_t*>(data), data ? size : 0};
}

}  // namespace

Worker::Messages::Messages() : requests(kRingSize), answers(kRingSize), request(kRingSize), answer(kRingSize) {}

Worker::Worker() : m_feature {this, &schedule} {}

Worker::~Worker()
{
    end();
    if (m_thread.joinable())
        m_thread.join();
}

void Worker::begin(LV2_Handle instance, const LV2_Worker_Interface* interface)
{
    // Set even without an interface, so that schedule() refuses requests from now on. Before, it
    // cannot know and lets them wait in the ring.
    m_hasBegun = true;
    if (!interface || !interface->work)
        return;
    // The thread uses m_messages without a check, so they must exist before it starts.
    messages();
    m_instance = instance;
    m_interface = interface;
    m_thread = std::thread([this] { run(); });
}

// Only real-time safe if they are already allocated.
Worker::Messages& Worker::messages()
{
    if (!m_messages)
        m_messages = std::make_unique<Messages>();
    return *m_messages;
}

bool Worker::end()
{
    const std::lock_guard lock(m_mutex);
    m_ends = true;
    m_wake.post();
    return !m_isAtWork;
}

bool Worker::finish(std::chrono::milliseconds longest)
{
    std::unique_lock lock(m_mutex);
    return m_isDone.wait_for(lock, longest, [this] {
        // Requests left in a paused worker do not count, or else this would wait until the
        // timeout.
        return !m_isAtWork && (!m_interface || m_numPauses > 0 || m_messages->requests.isEmpty());
    });
}

bool Worker::pause(std::chrono::milliseconds longest)
{
    std::unique_lock lock(m_mutex);
    ++m_numPauses;
    if (m_isDone.wait_for(lock, longest, [this] { return !m_isAtWork; }))
        return true;
    // The raised count may have sent the thread to sleep with requests left, so it has to look
    // again.
    --m_numPauses;
    m_wake.post();
    return false;
}

void Worker::resume()
{
    const std::lock_guard lock(m_mutex);
    --m_numPauses;
    m_wake.post();
}

LV2_Worker_Status Worker::schedule(void* worker, uint32_t size, const void* data)
{
    auto& self = *static_cast<Worker*>(worker);
    if (self.m_hasBegun && !self.m_interface)
        return LV2_WORKER_ERR_UNKNOWN;
    if (!self.messages().requests.write(0, bytesOf(data, size)))
        return LV2_WORKER_ERR_NO_SPACE;
    self.m_wake.post();
    return LV2_WORKER_SUCCESS;
}

LV2_Worker_Status Worker::respond(void* worker, uint32_t size, const void* data)
{
    return static_cast<Worker*>(worker)->m_messages->answers.write(0, bytesOf(data, size)) ? LV2_WORKER_SUCCESS
                                                                                           : LV2_WORKER_ERR_NO_SPACE;
}

void Worker::run()
{
    std::unique_lock lock(m_mutex);
    while (!m_ends) {
        // Set under the lock: either pause() sees the work, or the thread sees the pause.
        m_isAtWork = m_numPauses == 0 && !m_messages->requests.isEmpty();
        const bool works = m_isAtWork;
        lock.unlock();
        // The semaphore keeps a post that comes between unlocking and waiting.
        works ? work() : m_wake.wait();
        lock.lock();
        m_isAtWork = false;
        m_isDone.notify_all();
    }
}

void Worker::work()
{
    uint32_t tag = 0;
    auto& request = m_messages->request;
    const int64_t size = m_messages->requests.read(tag, request);
    const auto work = [&] {
        const FileWait wait;
        m_interface->work(m_instance, &respond, this, uint32_t(size), size > 0 ? request.data() : nullptr);
    };
    if (size >= 0 && !returnsNormally(work))
        logText("A plug-in has failed to load what it was asked for.");
}

void Worker::deliver()
{
    if (!m_interface)
        return;
    uint32_t tag = 0;
    auto& answer = m_messages->answer;
    // A size of 0 is an answer without data; a negative one means that the ring is empty.
    for (int64_t size = 0; (size = m_messages->answers.read(tag, answer)) >= 0;) {
        if (m_interface->work_response)
            m_interface->work_response(m_instance, uint32_t(size), size > 0 ? answer.data() : nullptr);
    }
    if (m_interface->end_run)
        m_interface->end_run(m_instance);
}

}  // namespace lv2
