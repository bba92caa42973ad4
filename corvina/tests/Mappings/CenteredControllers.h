// The program reads only once which controllers rest in their middle, so all tests have to agree on them.
#pragma once

#include "platform/model/application/UserSettings.h"

inline namespace corvina_tests {

// As in BasePreferences.plist.
inline void registerCenteredControllers()
{
    UserSettings::standard().registerDefaults({{"AutoCenterMIDIControllers", QVariantList {-1, 8, 10}}});
}

}  // namespace corvina_tests
