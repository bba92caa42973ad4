/*
 * Finds strips by their instance number and reads or changes what is known of feedback on them.
 * Without a document, or with a strip that does not fit, the functions do nothing, or return
 * false. Each input strip has a mask with one bit per channel. Reading, clearing and simulating
 * feedback all go through findInput(), while protection is for strips that hear a source.
 */
#include "pelionpro/core/Listening/PnFeedback.h"

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/Project/PnProject.h"

namespace {

constexpr uint32_t allChannels = ~0U;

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
    // After the flag is set, as the watches are to follow its new value.
    document->updateFeedbackWatches();
    return true;
}

void PnInterruptFeedback()
{
    const pelion::EnginePass pass;
    if (auto* engine = pass.engine())
        engine->DrvSetInfo(kDrvInterruptLoops, 1);
}

bool PnInputGetFeedback(PNDOCUMENT document, int32_t instance, std::optional<int32_t> channel)
{
    const auto* input = findInput(document, instance);
    // Channel 1 of the mask 0b10 gives 1, and channel 0 gives 0. The channel must be less than the
    // number of bits.
    return input && (channel ? input->feedback >> *channel & 1 : input->feedback != 0);
}

void PnInputClearFeedback(PNDOCUMENT document, int32_t instance)
{
    if (auto* input = findInput(document, instance))
        input->feedback = 0;
}

void PnInputSimulateFeedback(PNDOCUMENT document, int32_t instance)
{
    if (auto* input = findInput(document, instance))
        document->feedbackCame(*input, allChannels);
}

void PnApplicationRegisterFeedbackDetectedCallback(PNDOCUMENT document, std::function<void()> detected)
{
    if (document)
        document->callbacks.feedbackDetected = std::move(detected);
}
