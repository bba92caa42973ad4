// Panes of the preferences window that only edit preferences. The code that uses these preferences reads or observes
// them.
#pragma once

#include "corvina/Source/Controllers/Preferences/PreferencesPane.h"

// The appearance of the window and of its stage.
class WsPreferencesDisplay : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesDisplay();
};

// For troubleshooting; visible only with the preference "debugMenu".
class WsPreferencesDebug : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesDebug();
};
