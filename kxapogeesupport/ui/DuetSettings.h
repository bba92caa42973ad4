// The settings in the Duet's setup panel. Main thread only.
#pragma once

#include "kxapogeesupport/ui/ApogeeUnits.h"

class DuetSettings : public ApogeeUnits {
public:
    DuetSettings();

    // The type of an input: a single choice in the panel, but three settings of the unit.
    enum InputType { NoType = -1, LineType, SensitiveLineType, MicrophoneType, InstrumentType };

    // The current gain range of the input in dB.
    std::pair<int, int> gainRange(int channel) const;

    bool setValueForKey(const QVariant& value, const QString& key) override;

protected:
    QStringList derivedKeys() const override;
    QVariant derivedValue(const QString& key) const override;
    int accepted(const Setting& setting, int value) const override;

private:
    InputType inputType(int channel) const;
    void setInputToMicLineLevel(int channel, int type);
    QString informativeText() const;
};
