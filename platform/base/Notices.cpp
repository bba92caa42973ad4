#include "platform/base/Notices.h"

#include <mutex>
#include <utility>
#include <vector>

namespace notices {

struct Listener::Entry {
    // Held during a call. A listener may post, and may take itself away, while it is called.
    std::recursive_mutex mutex;
    std::shared_ptr<const std::function<void(const Notice&)>> hear;

    static inline std::mutex allMutex;
    static inline std::vector<std::shared_ptr<Entry>> all;
};

void post(std::string name, const void* sender, Setting::Dictionary details)
{
    const Notice notice {std::move(name), sender, std::move(details)};
    std::vector<std::shared_ptr<Listener::Entry>> listeners;
    {
        std::lock_guard lock(Listener::Entry::allMutex);
        listeners = Listener::Entry::all;
    }
    for (const auto& listener : listeners) {
        std::lock_guard lock(listener->mutex);
        if (const auto hear = listener->hear)
            (*hear)(notice);
    }
}

Listener::Listener(std::function<void(const Notice&)> hear) : m_entry(std::make_shared<Entry>())
{
    m_entry->hear = std::make_shared<const std::function<void(const Notice&)>>(std::move(hear));
    std::lock_guard lock(Entry::allMutex);
    Entry::all.push_back(m_entry);
}

Listener::~Listener()
{
    {
        std::lock_guard lock(Entry::allMutex);
        std::erase(Entry::all, m_entry);
    }
    std::lock_guard lock(m_entry->mutex);
    m_entry->hear.reset();
}

}  // namespace notices
