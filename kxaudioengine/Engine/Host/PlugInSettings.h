// Reads the settings of a plug-in.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "kxaudioengine/Engine/Host/CPlugIn.h"

// Returns what SetSettings takes; empty if the plug-in has no settings.
inline std::vector<uint8_t> settingsOf(CPlugIn& plugIn)
{
    std::vector<uint8_t> settings(size_t(std::max(plugIn.GetSettings(nullptr), 0)));
    if (!settings.empty())
        plugIn.GetSettings(settings.data());
    return settings;
}
