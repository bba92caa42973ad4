// Protection from feedback: the inputs of protected strips are listened to, and a whistle that grows is announced. What
// was found stays with the input strip until it is cleared. Main thread.
#pragma once

#include <cstdint>
#include <functional>

#include "pelionpro/core/PnTypes.h"

// Not stored.
bool PnStripSetFeedbackProtected(PNDOCUMENT document, int32_t instance, bool isProtected);

// Of input strips; false for others.
bool PnInputGetFeedback(PNDOCUMENT document, int32_t instance);
void PnInputClearFeedback(PNDOCUMENT document, int32_t instance);
// As though there were some.
void PnInputSimulateFeedback(PNDOCUMENT document, int32_t instance);

// Called when an input has got feedback, from within PnApplicationIdle.
void PnApplicationRegisterFeedbackDetectedCallback(PNDOCUMENT document, std::function<void()> detected);
