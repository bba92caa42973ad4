// Posted without a sender, before and after the audio device or its channels change.
#pragma once

#include "platform/base/NotificationName.h"

inline constexpr NotificationName<> audioDriverWillChangeNotification {"EventAudioDriverWillChange Notification"};
inline constexpr NotificationName<> audioDriverChangeNotification {"EventAudioDriverChange Notification"};
// Posted after the running engine has moved to other devices. All streams and plug-ins are still there, but the devices
// may have other numbers of channels.
inline constexpr NotificationName<> audioDevicesMovedNotification {"EventAudioDevicesMoved Notification"};
