#include "kxaudioengine/Engine/PlugInFactory.h"

#include "kxaudioengine/Engine/CMDConfiguration.h"

MDPlug* makePlugIn(short id, MD&)
{
    // Hosts of that kind bring these themselves.
    if (id <= 3 && CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        return nullptr;
    return nullptr;
}
