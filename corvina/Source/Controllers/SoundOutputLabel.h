// Shows which device plays the sound, or that there is no audible output. Updated when the audio device changes. Main
// thread only.
#pragma once

#include <QLabel>
#include <memory>
#include <vector>

#include "platform/model/observing/Observation.h"

class SoundOutputLabel : public QLabel {
    Q_OBJECT
public:
    explicit SoundOutputLabel(QWidget* parent = nullptr);
    QSize sizeHint() const override;

private:
    void updateText();
    void showOutput();

    std::vector<Observation> m_driverObservations;
    std::shared_ptr<void> m_deviceObservation;  // notified when the audio server ends or returns
};
