// Shows the number of the program change that is sent to an external instrument, or "---" for none.
//
//     auto* field = new Scrubber(WsExtProgramChangeFormatter::range());
#pragma once

#include "frameworks/Tessel/Scrubber.h"
#include "platform/midi/Midi.h"

class WsExtProgramChangeFormatter : public ScrubbableNumberFormatter {
public:
    static constexpr int noProgramChange = -1;

    static NumberRange range()
    {
        static const WsExtProgramChangeFormatter formatter;
        return {.minimum = noProgramChange, .maximum = midi::highestValue, .formatter = &formatter};
    }

    QString stringForObjectValue(const QVariant& value) const override
    {
        return value.toInt() == noProgramChange ? none : ScrubbableNumberFormatter::stringForObjectValue(value);
    }

    // An empty text also means none. Any other text without digits is read as 0.
    QVariant getObjectValueForString(const QString& string) const override
    {
        const auto typed = string.trimmed();
        return typed.isEmpty() || typed == none ? noProgramChange : leadingInteger(typed);
    }

    Range substringRangeForSegmentWithTag(int tag, const QVariant& value) const override
    {
        return value.toInt() == noProgramChange
            ? Range {0, 3}
            : ScrubbableNumberFormatter::substringRangeForSegmentWithTag(tag, value);
    }

private:
    static constexpr const char* none = "---";
};
