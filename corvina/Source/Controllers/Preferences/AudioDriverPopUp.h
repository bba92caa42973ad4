// A menu of the audio drivers for input or output. Main thread only.
#pragma once

#include <QComboBox>

#include "platform/audio/AudioEvents.h"

class AudioDriverPopUp : public QComboBox {
public:
    explicit AudioDriverPopUp(AudioSide side, QWidget* parent = nullptr);

    AudioSide side() const { return m_side; }
    // Lists the drivers, selects the active one, and stores its name as the user's choice. A driver that only replaces
    // a missing one is not stored, unless `isChosenByUser`.
    void setupDriverMenu(bool isChosenByUser);
    // The number for PnAudioSetActiveDrivers().
    int selectedDriver() const;
    // Whether the selected driver is not the active one.
    bool differsFromActiveDriver() const;

private:
    void selectActiveDriver(bool isChosenByUser);
    void add(const QString& title, int driver, const QString& name);
    // The names as they are stored in the preferences.
    QString selectedName() const;
    QString storedName() const;

    const AudioSide m_side;
};
