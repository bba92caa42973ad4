// What the audio engine tells and asks the user, in words.
#pragma once

#include "kxaudioengine/Engine/Host/HostMessages.h"

namespace pelion {

// Not of the engine: its operations on files return errors.
constexpr auto kMsgDiskFails = EMsgID(-1);

// The user's answer: 0, or the number of a button. A thread that is not the main one goes on at once with 0.
int answerEngineMessage(EMsgID message, const MessageArgument& first, const MessageArgument& second);
// Shows what other threads had to say meanwhile. Main thread.
void showWaitingMessages();

}  // namespace pelion
