// A menu of the device's pairs of outputs. The choice is stored in the preference with the given key. Main thread only.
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
