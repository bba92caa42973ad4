// The pane "Audio" of the preferences: devices, sample rate and buffers, and where recordings come from and go to.
//
// What concerns the devices interrupts the sound, so all of it is applied together: with the button, or when the user
// leaves the pane. The fields show what the engine has.
#pragma once

#include <vector>

#include "corvina/Source/Controllers/Preferences/PreferencesPane.h"
#include "platform/model/observing/Observation.h"

class AudioDriverPopUp;
class QCheckBox;
class QComboBox;
class QFormLayout;
class QLabel;
class QPushButton;

class WsPreferencesAudio : public PreferencesPane {
    Q_OBJECT
public:
    WsPreferencesAudio();

    void awakeFromNib() override;
    void removeFromWindow() override;

    // Something was chosen that is not applied yet. It waits also after the pane has gone.
    static bool driverNeedsUpdate();
    static void resetDriverChangeStatus();

    // The next larger I/O buffer in frames; 0 while the largest one is in use.
    static int largerBufferSize();
    // Starts the devices again with that buffer, and keeps it.
    static void setBufferSize(int frames);

private:
    void addDeviceRows(QFormLayout& form);
    void addRecordingRows(QFormLayout& form);
    // Shows what the engine has. What else was chosen is forgotten, unless it has just been applied: then the drivers
    // are kept as the user's choice.
    void updateAudioPrefsInterface(bool hasChosenOutput = false, bool hasChosenInput = false);
    void updateBufferSizes();
    void updateSampleRates();
    void setupLatencyDisplay();
    float calcLatencyForRoundtrip(bool isRoundtrip) const;

    void driverSelectionChange(AudioDriverPopUp& drivers);
    void sampleRateChanged();
    void ioBufferSizeChanged();
    void noteChange(bool& flag, bool isPending);

    // Not while another program's sound runs through this one.
    void applyChanges();
    void setUpdatedDriverSettings();

    void selectAudioRecordingsFolder();
    void showRecordingsFolder();

    AudioDriverPopUp* m_outputDrivers;
    AudioDriverPopUp* m_inputDrivers;
    QComboBox* m_IOBufferSize;
    QComboBox* m_sampleRate;
    QCheckBox* m_safetyBuffer;
    QPushButton* m_latencyDisplay;  // down: that of the output, else the roundtrip
    QPushButton* m_applyChanges;
    QCheckBox* m_showsOverload;
    QLabel* m_recordingsFolder;
    std::vector<Observation> m_observations;
};
