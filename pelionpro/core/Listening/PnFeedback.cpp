#include "pelionpro/core/Listening/PnFeedback.h"

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/Project/PnProject.h"

namespace {

pelion::Strip* findInput(PNDOCUMENT document, int32_t instance)
{
    pelion::Strip* strip = document ? document->find(instance) : nullptr;
    return strip && strip->isInput() ? strip : nullptr;
}

}  // namespace

bool PnStripSetFeedbackProtected(PNDOCUMENT document, int32_t instance, bool isProtected)
{
    pelion::Strip* strip = document ? document->find(instance) : nullptr;
    if (!strip || !strip->hearsSource())
        return false;
    strip->isFeedbackProtected = isProtected;
    document->updateFeedbackWatches();
    return true;
}

void PnInterruptFeedback()
{
    const pelion::EnginePass pass;
    if (auto* engine = pass.engine())
        engine->DrvSetInfo(kDrvInterruptLoops, 1);
}

bool PnInputGetFeedback(PNDOCUMENT document, int32_t instance)
{
    const auto* input = findInput(document, instance);
    return input && input->hasFeedback;
}

void PnInputClearFeedback(PNDOCUMENT document, int32_t instance)
{
    if (auto* input = findInput(document, instance))
        input->hasFeedback = false;
}

void PnInputSimulateFeedback(PNDOCUMENT document, int32_t instance)
{
    if (auto* input = findInput(document, instance))
        document->feedbackCame(*input);
}

void PnApplicationRegisterFeedbackDetectedCallback(PNDOCUMENT document, std::function<void()> detected)
{
    if (document)
        document->callbacks.feedbackDetected = std::move(detected);
}
