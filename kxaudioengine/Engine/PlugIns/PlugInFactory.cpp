#include "kxaudioengine/Engine/PlugIns/PlugInFactory.h"

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/PlugIns/MDExternalInstrumentPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDGainerPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDIOPlug.h"
#include "kxaudioengine/Sampler/MDSampler.h"

MDPlug* makePlugIn(short id, MD&)
{
    constexpr short kFirstSampler = 3;
    constexpr short kLastSampler = 13;
    // Hosts of that kind bring these themselves.
    if (id <= kFirstSampler && CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        return nullptr;
    if (id >= kFirstSampler && id <= kLastSampler)
        return NewSampler(0, id - kFirstSampler);
    switch (id) {
    case 0: return new MDGainerPlug;
    case 1: return new MDIOPlug;
    case 2: return new MDExternalInstrumentPlug;
    default: return nullptr;
    }
}
