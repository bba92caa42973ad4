// Formats volumes, which are automation values: see pelionpro/core/Strips/PnEvent.h. They are shown and typed in dB.
// Silence is shown as -∞, and can be typed as "-inf". A text without a number is invalid.
#pragma once

#include <optional>

#include "platform/model/values/Formatter.h"

class WsVolumeFormatter : public Formatter {
public:
    static const WsVolumeFormatter& sharedFormatter();

    // Converts the volume to dB, and back.
    float valueTransform(qint32 volume) const;
    qint32 inverseValueTransform(float dB) const;

    virtual QString stringForDBValue(float dB) const;
    virtual std::optional<float> dbValueForString(const QString& string) const;

    QString stringForObjectValue(const QVariant& volume) const override;
    QVariant getObjectValueForString(const QString& string) const override;
};

// For volumes in lists of parameters: adds the unit.
class WsVolumeParameterFormatter : public WsVolumeFormatter {
public:
    static const WsVolumeParameterFormatter& sharedFormatter();

    QString stringForDBValue(float dB) const override;
    std::optional<float> dbValueForString(const QString& string) const override;
};

// For the narrow knob of a fader: omits the sign between -10 and -30 dB, and understands such numbers without it. No
// fader goes up that far.
class WsChannelStripVolumeFormatter : public WsVolumeFormatter {
public:
    static const WsChannelStripVolumeFormatter& sharedFormatter();

    QString stringForDBValue(float dB) const override;
    std::optional<float> dbValueForString(const QString& string) const override;
    QString editingStringForObjectValue(const QVariant& volume) const override;
};
