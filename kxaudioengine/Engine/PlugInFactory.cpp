/*
 * Creates the plug-in for an id from 0 to 2 with new and leaves its ownership to the caller; other
 * ids give null, as do all ids with kFeatureDSPHost32.
 */
#include "kxaudioengine/Engine/PlugInFactory.h"

#include "kxaudioengine/Engine/CMDConfiguration.h"
#include "kxaudioengine/Engine/MDExternalInstrumentPlug.h"
#include "kxaudioengine/Engine/MDGainerPlug.h"
#include "kxaudioengine/Engine/MDIOPlug.h"

MDPlug* makePlugIn(short id, MD&)
{
    // Hosts of that kind bring these themselves.
    if (id <= 3 && CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        return nullptr;
    switch (id) {
    case 0: return new MDGainerPlug;
    case 1: return new MDIOPlug;
    case 2: return new MDExternalInstrumentPlug;
    default: return nullptr;
    }
}
