// Posted without a sender, before and after the audio device or its channels change.
#pragma once

#include "platform/base/NotificationName.h"

inline constexpr NotificationName<> audioDriverWillChangeNotification {"EventAudioDriverWillChange Notification"};
inline constexpr NotificationName<> audioDriverChangeNotification {"EventAudioDriverChange Notification"};
