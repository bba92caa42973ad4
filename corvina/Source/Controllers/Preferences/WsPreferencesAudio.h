// The pane "Audio" of the preferences: devices, sample rate, buffers, and the settings for recordings.
//
// Changes to devices interrupt the sound. So they are applied together: with the button, or when the user leaves the
// pane. The fields show the engine's current settings.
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

    // True if there are choices that were not applied yet. They are kept even when the pane is closed.
    static bool driverNeedsUpdate();
    static void resetDriverChangeStatus();

    // The next larger I/O buffer size in frames; 0 if the largest one is in use.
    static int largerBufferSize();
    // Restarts the devices with that buffer size, and stores it.
    static void setBufferSize(int frames);

private:
    void addDeviceRows(QFormLayout& form);
    void addRecordingRows(QFormLayout& form);
    // Shows the engine's current settings and discards other choices. If drivers were just applied, they are stored as
    // the user's choice.
    void updateAudioPrefsInterface(bool hasChosenOutput = false, bool hasChosenInput = false);
    // The same, but keeps choices that were not applied yet, if they still exist. The engine also restarts by itself,
    // for example in the first silence after a new buffer size.
    void devicesDidChange();
    void updateBufferSizes();
    void updateSampleRates();
    void setupLatencyDisplay();
    float calcLatencyForRoundtrip(bool isRoundtrip) const;

    void driverSelectionChange(AudioDriverPopUp& drivers);
    void sampleRateChanged();
    void ioBufferSizeChanged();
    void noteChange(bool& flag, bool isPending);

    // Has no effect while this program processes the audio of another program.
    void applyChanges();
    void setUpdatedDriverSettings();

    void selectAudioRecordingsFolder();
    void showRecordingsFolder();

    AudioDriverPopUp* m_outputDrivers;
    AudioDriverPopUp* m_inputDrivers;
    QComboBox* m_IOBufferSize;
    QComboBox* m_sampleRate;
    QCheckBox* m_safetyBuffer;
    QPushButton* m_latencyDisplay;  // if checked, shows the latency of the output, else the roundtrip
    QPushButton* m_applyChanges;
    QCheckBox* m_showsOverload;
    QLabel* m_recordingsFolder;
    std::vector<Observation> m_observations;
};
