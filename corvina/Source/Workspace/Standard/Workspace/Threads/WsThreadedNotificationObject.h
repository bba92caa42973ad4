// Delivers notifications of the default centre on one thread, whichever thread posts them. Notifications that are
// posted on that thread arrive at once; the others wait, in order, for its next deliver().
//
//     m_panic = workspace.calculateThreadNotifier().addObserver(panicNotification, document, [this] { ... });
#pragma once

#include <map>
#include <mutex>

#include "platform/model/observing/NotificationCenter.h"

class WsThreadedNotificationObject {
public:
    ~WsThreadedNotificationObject();

    // Like NotificationCenter::addObserver(). Thread-safe, but not real-time safe.
    template <typename Details, typename Hear>
    Observation addObserver(NotificationName<Details> name, const NotificationSender& sender, Hear hear)
    {
        const std::lock_guard lock(m_lock);
        if (!m_forwardings.contains(name.text())) {
            m_forwardings[name.text()] = NotificationCenter::defaultCenter().addObserver(
                name, [this, name](const Details& details, const NotificationSender& from) {
                    m_center.post(name, from, details);
                });
        }
        return m_center.addObserver(name, sender, std::move(hear));
    }

    // To be called on the receiving thread: when it begins, regularly, and when it ends.
    void register_();
    void deliver() { m_center.deliver(); }
    void unregister();

private:
    ThreadNotificationCenter m_center;
    bool m_isRegistered = false;
    std::mutex m_lock;
    std::map<std::string_view, Observation> m_forwardings;  // one for each name, so that nothing is delivered twice
};
