// Feedback protection: monitors the inputs of protected strips and reports acoustic feedback. The input strip keeps its
// feedback flag until it is cleared. Main thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "pelionpro/core/PnTypes.h"

// Not stored.
bool PnStripSetFeedbackProtected(PNDOCUMENT document, int32_t instance, bool isProtected);

// Ends what goes round in feedback loops: through buses and auxes, or through the device to an input at its limit. The
// strips in them hear nothing for a quarter of a second.
void PnInterruptFeedback();

// Whether feedback was detected on an input strip, or on one of its channels; false for other strips.
bool PnInputGetFeedback(PNDOCUMENT document, int32_t instance, std::optional<int32_t> channel = {});
void PnInputClearFeedback(PNDOCUMENT document, int32_t instance);
// Behaves as if feedback had been detected.
void PnInputSimulateFeedback(PNDOCUMENT document, int32_t instance);

// `detected` is called from PnApplicationIdle when feedback is detected on an input.
void PnApplicationRegisterFeedbackDetectedCallback(PNDOCUMENT document, std::function<void()> detected);
