// Says where the sound goes: to which device, or that nobody can hear it. It follows the audio device. Main thread only.
#pragma once

#include <QLabel>
#include <memory>

#include "platform/model/observing/Observation.h"

class SoundOutputLabel : public QLabel {
    Q_OBJECT
public:
    explicit SoundOutputLabel(QWidget* parent = nullptr);

private:
    void updateText();

    Observation m_driverObservation;
    std::shared_ptr<void> m_deviceObservation;  // a server that ends or returns
};
