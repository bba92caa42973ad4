/*
 * Latches product features: the first SelectFeature call fixes a feature as On or Off, and later
 * calls change nothing until reset.
 */
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"

std::array<uint32_t, 8> CMDConfiguration::s_au32Feature {};

void CMDConfiguration::SelectFeature(EFeatureFlag feature, bool on)
{
    // NotChosen is 0, the table's initial value, and counts as disabled. The cast turns negative
    // features into huge indexes, which the range check drops.
    if (size_t(feature) < s_au32Feature.size() && s_au32Feature[size_t(feature)] == NotChosen)
        s_au32Feature[size_t(feature)] = on ? On : Off;
}

bool CMDConfiguration::IsFeatureEnabled(EFeatureFlag feature)
{
    return size_t(feature) < s_au32Feature.size() && s_au32Feature[size_t(feature)] == On;
}

void CMDConfiguration::reset()
{
    s_au32Feature.fill(NotChosen);
    SetGetIntPreferenceCB(nullptr);
    SetGetFloatPreferenceCB(nullptr);
    SetGetStringPreferenceCB(nullptr);
    SetGetMDPreferenceCB(nullptr);
    SetStoreDeviceNameCB(nullptr);
}
