/*
 * Hands the tuner's settings to the project and reads the frequency back from an atomic. Without a
 * project, it reads 0.
 */
#include "pelionpro/core/Listening/PnTuner.h"

#include "pelionpro/core/Project/PnProject.h"

void PnTunerSet(PNDOCUMENT document, bool isOn, int32_t numChannels, const PnStripInput& input)
{
    if (document)
        document->setTuner({isOn, numChannels, input});
}

float PnTunerRead(PNDOCUMENT document) { return document ? document->tunedFrequency.load() : 0; }
