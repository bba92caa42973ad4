// The pane "MIDI" of the preferences: connected devices, names of notes, and the handling of MIDI without a mapping.
#pragma once

#include <vector>

#include "corvina/Source/Controllers/Preferences/PreferencesPane.h"
#include "platform/model/observing/Observation.h"

class QLabel;

class WsPreferencesMIDI : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesMIDI();

    void awakeFromNib() override;
    void removeFromWindow() override { m_observations.clear(); }

private:
    void updateMIDIInputs();
    static void middleCChanged();

    QLabel* m_midiDevices;
    std::vector<Observation> m_observations;
};
