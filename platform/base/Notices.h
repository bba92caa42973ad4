// Notifications of engine code. The application listens and forwards them to its own notification centres. Thread-safe,
// but not real-time safe. Listeners are called on the posting thread.
//
//     notices::post(deviceListChangedNotification, this, {.count = 3});   // declared as NotificationName.h shows
//
//     notices::Listener listener([](const Notice& notice) { ... });      // listens until destroyed
#pragma once

#include <any>
#include <functional>
#include <memory>

#include "platform/base/NotificationName.h"

struct Notice {
    AnyNotificationName name;
    const void* sender = nullptr;  // only for comparison, never dereferenced
    std::any details;
};

namespace notices {

// Calls every listener, in order of registration.
void passOn(const Notice& notice);
template <typename Details>
void post(
    NotificationName<Details> name, const void* sender = nullptr, NotificationDetails<Details> details = NoDetails())
{
    passOn({name, sender, std::move(details)});
}

class Listener {
public:
    explicit Listener(std::function<void(const Notice&)> hear);
    // Waits for a call that is running on another thread; no call follows.
    ~Listener();
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

private:
    std::shared_ptr<void> m_token;
};

}  // namespace notices
