// A list of callbacks. Each stays registered until the token that add() returned is destroyed.
//
//     Listeners<Change> listeners;
//     auto token = listeners.add([](const Change& change) { ... });
//     listeners.call(change);
//     token.reset();                    // waits for a call that runs on another thread; afterwards none comes
//
// Thread-safe, but not real-time safe. During a call, a listener may add listeners, call them, and remove itself.
// Tokens may outlive the list.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

template <typename T>
class Listeners {
public:
    using Function = std::function<void(const T&)>;

    [[nodiscard]] std::shared_ptr<void> add(Function hear)
    {
        auto entry = std::make_shared<Entry>();
        entry->hear = std::make_shared<const Function>(std::move(hear));
        {
            std::lock_guard lock(m_all->mutex);
            m_all->entries.push_back(entry);
        }
        return {entry.get(), [all = m_all, entry](void*) {
                    {
                        std::lock_guard lock(all->mutex);
                        std::erase(all->entries, entry);
                    }
                    std::lock_guard lock(entry->mutex);
                    entry->hear.reset();
                }};
    }

    // Calls every listener, in the order in which they were added.
    void call(const T& value) const
    {
        std::vector<std::shared_ptr<Entry>> entries;
        {
            std::lock_guard lock(m_all->mutex);
            entries = m_all->entries;
        }
        for (const auto& entry : entries) {
            std::lock_guard lock(entry->mutex);
            if (const auto hear = entry->hear)
                (*hear)(value);
        }
    }

private:
    struct Entry {
        std::recursive_mutex mutex;  // held during a call
        std::shared_ptr<const Function> hear;
    };
    struct All {
        std::mutex mutex;
        std::vector<std::shared_ptr<Entry>> entries;
    };
    std::shared_ptr<All> m_all = std::make_shared<All>();
};
