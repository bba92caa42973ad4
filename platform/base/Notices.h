// What engine code announces to whoever wants to know. The application listens and passes it on to its own notification
// centres. From any thread but those that play; listeners are called on the thread that posts.
//
//     notices::post("DeviceListChanged", this, {{"count", 3}});
//
//     notices::Listener listener([](const Notice& notice) { ... });      // listens for as long as it lives
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/base/Setting.h"

struct Notice {
    std::string name;
    const void* sender = nullptr;  // only to be compared
    Setting::Dictionary details;
};

namespace notices {

// Calls every listener, in the order in which they began to listen.
void post(std::string name, const void* sender = nullptr, Setting::Dictionary details = {});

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
