// What engine code announces to whoever wants to know. The application listens and passes it on to its own notification
// centres. From any thread but those that play; listeners are called on the thread that posts.
//
//     notices::post(deviceListChangedNotification, this, {.count = 3});   // declared as NotificationName.h shows
//
//     notices::Listener listener([](const Notice& notice) { ... });      // listens for as long as it lives
#pragma once

#include <any>
#include <functional>
#include <memory>

#include "platform/base/NotificationName.h"

struct Notice {
    AnyNotificationName name;
    const void* sender = nullptr;  // only to be compared
    std::any details;
};

namespace notices {

// Calls every listener, in the order in which they began to listen.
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
    // Waits for a call that runs on another thread; afterwards none comes.
    ~Listener();
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

private:
    std::shared_ptr<void> m_token;
};

}  // namespace notices
