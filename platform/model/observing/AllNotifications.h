// For tracing: an observer of this name receives every notification of a centre, before the regular observers.
//
//     m_observation = NotificationCenter::defaultCenter().addObserver(allNotifications, [](const Notification& posted) {
//         logText(posted.name.text());
//     });
//
// It is called on the posting thread.
#pragma once

#include "platform/model/observing/NotificationCenter.h"

inline constexpr NotificationName<Notification> allNotifications {"All Notifications"};
