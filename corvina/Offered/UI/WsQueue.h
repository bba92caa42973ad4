#pragma once

#include <cstdio>
#include <deque>
#include <optional>
#include <string>
#include <utility>

// A first-in, first-out queue. Not thread-safe.
template <typename T>
class WsQueue {
public:
    virtual ~WsQueue() = default;

    virtual void addObject(T object) { m_objects.push_back(std::move(object)); }

    // Removes and returns the oldest object; nullopt if the queue is empty.
    virtual std::optional<T> dequeueObject()
    {
        if (m_objects.empty())
            return std::nullopt;
        std::optional<T> first(std::move(m_objects.front()));
        m_objects.pop_front();
        return first;
    }

    // The addresses of the objects, oldest first, for the log.
    virtual std::string description() const
    {
        std::string text;
        for (const auto& object : m_objects) {
            char link[48];
            std::snprintf(link, sizeof link, "<WsQueueObject: %p>", static_cast<const void*>(&object));
            text += (text.empty() ? "" : " -> ") + std::string(link);
        }
        return text.empty() ? "(null)" : text;
    }

private:
    std::deque<T> m_objects;
};
