// The pane "Global" of the preferences: start-up, tuning, metronome, and the behaviour of controls.
#pragma once

#include <vector>

#include "corvina/Source/Controllers/Preferences/PreferencesPane.h"
#include "platform/model/observing/Observation.h"

class Form;

class WsPreferencesGlobal : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesGlobal();

    void awakeFromNib() override;
    void removeFromWindow() override { m_observations.clear(); }

    // Enables all alerts that the user has silenced.
    static void showAlerts();

private:
    void addTuning(Form& form);
    static void tuningChanged();
    static void controllerBehaviorChanged();

    std::vector<Observation> m_observations;
};
