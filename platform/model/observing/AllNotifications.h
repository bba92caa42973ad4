// For tracing: an observer of this name hears every notification of a centre, each before its own observers do.
//
//     m_observation = NotificationCenter::defaultCenter().addObserver(allNotifications, [](const Notification& posted) {
//         logText(posted.name.text());
//     });
//
// It is called on whatever thread posts.
#pragma once

#include "platform/model/observing/NotificationCenter.h"

inline constexpr NotificationName<Notification> allNotifications {"All Notifications"};
