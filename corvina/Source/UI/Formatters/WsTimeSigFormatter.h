// Either number of a time signature: whatever is typed becomes a whole number from 1 to 99.
//
//     form.number(tr("Beats:"), "numerator", WsTimeSigFormatter::range());
#pragma once

#include <algorithm>

#include "platform/ui/NumberField.h"

class WsTimeSigFormatter final : public Formatter {
public:
    static const WsTimeSigFormatter& sharedFormatter()
    {
        static const WsTimeSigFormatter formatter;
        return formatter;
    }
    static NumberRange range() { return {.minimum = lowest, .maximum = highest, .formatter = &sharedFormatter()}; }

    QString stringForObjectValue(const QVariant& value) const override { return QString::number(value.toInt()); }
    QVariant getObjectValueForString(const QString& string) const override
    {
        return std::clamp(leadingInteger(string), lowest, highest);
    }

private:
    static constexpr int lowest = 1;
    static constexpr int highest = 99;
};
