// Turns the audio engine's messages and questions into alerts.
#pragma once

#include <string>

#include "kxaudioengine/Engine/Host/HostMessages.h"

namespace pelion {

// Our own message for disk errors: the engine only returns error codes for them.
constexpr auto kMsgDiskFails = EMsgID(-1);

// Shows the message and returns the number of the chosen button, or 0. On other threads than the main thread, queues
// the message and returns 0 at once.
int answerEngineMessage(EMsgID message, const MessageArgument& first, const MessageArgument& second);
// Shows queued messages from other threads. Main thread only.
void showWaitingMessages();
// Shows the alert unless it was shown since another concert was opened. Main thread only.
void showAlertOnce(const std::string& text);
// A missing audio file is reported once for each opened concert, although each start of the engine looks for it again.
// So is a recorded loop that cannot be stored, as each autosave tries again. Call this when another concert is opened.
void forgetShownMessages();

}  // namespace pelion
