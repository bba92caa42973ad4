// The audio drivers of one side, for the user to choose. Main thread only.
#pragma once

#include <QComboBox>

#include "platform/audio/AudioEvents.h"

class AudioDriverPopUp : public QComboBox {
public:
    explicit AudioDriverPopUp(AudioSide side, QWidget* parent = nullptr);

    AudioSide side() const { return m_side; }
    // Lists the drivers anew, selects the active one, and keeps its name as the user's choice. Not that of a driver
    // that only stands in for one that is away, unless the user has chosen it just now.
    void setupDriverMenu(bool isChosenByUser);
    // The number that PnAudioSetActiveDrivers() takes.
    int selectedDriver() const;
    // Whether the user has selected another driver than the one that plays or hears.
    bool differsFromActiveDriver() const;

private:
    void selectActiveDriver(bool isChosenByUser);
    void add(const QString& title, int driver, const QString& name);
    // As the preferences know it.
    QString selectedName() const;
    QString storedName() const;

    const AudioSide m_side;
};
