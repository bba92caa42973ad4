/*
 * Wraps each operation of WsQueue in the same mutex, so that calls from several threads run one
 * after another.
 */
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "corvina/Offered/UI/WsQueue.h"

// A thread-safe WsQueue. Not real-time safe, as each operation locks a mutex.
template <typename T>
class WsLockingQueue : public WsQueue<T> {
public:
    void addObject(T object) override
    {
        std::lock_guard lock(m_lock);
        WsQueue<T>::addObject(std::move(object));
    }

    std::optional<T> dequeueObject() override
    {
        std::lock_guard lock(m_lock);
        return WsQueue<T>::dequeueObject();
    }

    std::string description() const override
    {
        std::lock_guard lock(m_lock);
        return WsQueue<T>::description();
    }

private:
    // Mutable, as description() is const but must lock. Not recursive: an operation that called
    // another of these would deadlock.
    mutable std::mutex m_lock;
};
