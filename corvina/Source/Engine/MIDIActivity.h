// What comes in at the MIDI ports, for inspectors that learn and displays that blink.
#pragma once

#include "platform/base/NotificationName.h"
#include "platform/midi/CEv.h"
#include "platform/midi/WsMIDIPortReference.h"

struct MIDIActivity {
    WsMIDIPortReference port;
    CEv event;  // without the bytes of a system exclusive message
};

// On the main thread, with the document's performance engine as sender.
// TODO(WsControllerEventManager): post it for the events that come in
inline constexpr NotificationName<MIDIActivity> MIDIActivityNotification {"MIDI Activity Notification"};
