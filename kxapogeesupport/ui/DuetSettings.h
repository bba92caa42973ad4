// What a Duet's panel shows and changes. Main thread.
#pragma once

#include "kxapogeesupport/ui/ApogeeUnits.h"

class DuetSettings : public ApogeeUnits {
public:
    DuetSettings();

    // What stands in an input: the panel's one choice is three settings of the unit.
    enum InputType { NoType = -1, LineType, SensitiveLineType, MicrophoneType, InstrumentType };

    // The gains that the input can have just now, in decibels.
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
