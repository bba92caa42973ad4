// Convert a value of the model to the one that a view shows, and back. An invalid value gives an invalid one. All throw
// std::invalid_argument for a value that is neither a number nor a text. Thread-safe.
#pragma once

#include <QVariant>

// Converts a tuning in cents to the frequency of the A above middle C, truncated to tenths of a hertz. The reverse is
// truncated to whole cents, so 100 cents become 466.1 Hz, and 466.1 Hz become 99 cents.
struct WsCentToHertzTransformer {
    static QVariant transformedValue(const QVariant& value);

    // ---- Offered: Corvina does not call these ----

    // Returns an invalid value for a frequency that is not positive.
    static QVariant reverseTransformedValue(const QVariant& value);
};

// ---- Offered: Corvina does not call these ----

// Rounds a number down to a whole number.
struct WsFloorTransformer {
    static QVariant transformedValue(const QVariant& value);
    static QVariant reverseTransformedValue(const QVariant& value);
};
