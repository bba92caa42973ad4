/*
 * Turns a prototype id into a plug-in by testing ranges of ids in turn. initDSPLibrary comes
 * first, as its result is the numDSPPlugIns that bounds the library's ids in makePlugIn. The
 * sampler, hybrid and library ranges are shifted to start at zero before their makers are called.
 */
#include "kxaudioengine/Engine/PlugIns/PlugInFactory.h"

#include "frameworks/KxDSP/CDSPLibLoader.h"
#include "frameworks/KxDSP/KxDSPPlugIn.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/PlugIns/MDExternalInstrumentPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDGainerPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDIOPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "kxaudioengine/Sampler/MDHybridSampler.h"

Long initDSPLibrary(bool isHost32)
{
    const auto has = &CMDConfiguration::IsFeatureEnabled;
    // The first match wins: with both kFeatureDSPHost32 and kFeatureReducedEngine on, the library
    // is set up as Host32.
    return CDSPLibLoader::InitPlugInsForHost(isHost32 || has(kFeatureDSPHost32) ? TDSPLibType::Host32
            : has(kFeatureReducedEngine)                                        ? TDSPLibType::Reduced
            : has(kFeatureDSPHost4)                                             ? TDSPLibType::Host4
                                                                                : TDSPLibType::Standard);
}

MDPlug* makePlugIn(short id, Long numDSPPlugIns)
{
    constexpr short kFirstSampler = 3;
    constexpr short kLastSampler = 13;
    // Hosts with kFeatureDSPHost32 provide these plug-ins themselves.
    if (id <= kFirstSampler && CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        return nullptr;
    if (id >= kFirstSampler && id <= kLastSampler)
        return NewSampler(0, id - kFirstSampler);
    if (id > kLastSampler && id < kNumOwnPlugIns)
        return NewHybridSampler(id - kLastSampler - 1);
    // Id 17 gives index 0. With 40 library plug-ins, id 56 is the last one accepted, and 57 falls
    // through to null.
    if (const Long index = id - kNumOwnPlugIns; index >= 0 && index < numDSPPlugIns)
        return new MDPlugTovel(CDSPLibLoader::GetPlugInIDByIndex(index), CDSPLibLoader::NewPlugInByIndex(index));
    switch (id) {
    case 0: return new MDGainerPlug;
    case 1: return new MDIOPlug;
    case 2: return new MDExternalInstrumentPlug;
    default: return nullptr;
    }
}
