/*
 * Creates, hands out and removes the one shared manager, with managerMutex guarding the pointer.
 * Callers of Current() share ownership, so a manager can outlive its removal.
 */
#include "kxfiles/Source/XStream/Frames/XStreamManager.h"

#include <pthread.h>

#include <utility>

#include "kxfiles/Source/XStream/Files/XStreamDeviceTable.h"
#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"

namespace {

std::mutex managerMutex;
// Never destroyed: a process that ends without XStreamFinalize() must not wait for the disk.
auto& currentManager = *new std::shared_ptr<XStreamManager>;

int priorityOfThisThread()
{
    int policy = 0;
    sched_param parameters {};
    pthread_getschedparam(pthread_self(), &policy, &parameters);
    return parameters.sched_priority;
}

}  // namespace

OSStatus XStreamManager::Start()
try {
    if (Current())
        return 0;
    xstream::preferences::load();
    auto manager = std::make_shared<XStreamManager>(priorityOfThisThread());
    const std::lock_guard lock(managerMutex);
    // Another thread may have installed a manager since the first check. Then the new one is
    // dropped, and its destructor ends its thread.
    if (!currentManager) {
        xstream::deviceRecords = {};
        currentManager = std::move(manager);
    }
    return 0;
} catch (const std::system_error& error) {
    return error.code().value();
} catch (const std::bad_alloc&) {
    return kFileNoMemory;
}

void XStreamManager::Shutdown()
{
    std::unique_lock lock(managerMutex);
    const auto manager = std::exchange(currentManager, nullptr);
    // Stop() waits for queued reads, and a completion routine that calls Current() would deadlock
    // if the mutex were still held.
    lock.unlock();
    if (!manager)
        return;
    xstream::preferences::load();
    manager->m_feederQueue.Stop();
}

std::shared_ptr<XStreamManager> XStreamManager::Current()
{
    const std::lock_guard lock(managerMutex);
    return currentManager;
}
