// Lets the user choose one of the device's pairs of outputs, and keeps it as the preference of that key. Main thread
// only.
#pragma once

#include <QComboBox>

#include "platform/model/observing/Observation.h"

class OutputPopUp : public QComboBox {
public:
    explicit OutputPopUp(const QString& key, QWidget* parent = nullptr);

private:
    void updateMenu();

    const QString m_key;
    Observation m_observation;
};
