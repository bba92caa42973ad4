// The panes of the preferences window that only show preferences. Others read or observe those.
#pragma once

#include "corvina/Source/Controllers/Preferences/PreferencesPane.h"

// How the window and its stage look.
class WsPreferencesDisplay : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesDisplay();
};

// For whoever looks for a fault; only with the preference "debugMenu".
class WsPreferencesDebug : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesDebug();
};
