// The program's value transformers. Both throw std::invalid_argument for a value that is neither a number nor a text.
// Thread-safe.
#pragma once

#include "platform/model/values/ValueTransformer.h"

// Converts a tuning in cents to the frequency of the A above middle C, truncated to tenths of a hertz. The reverse is
// truncated to whole cents, so 100 cents become 466.1 Hz, and 466.1 Hz become 99 cents.
class WsCentToHertzTransformer : public ValueTransformer {
public:
    QVariant transformedValue(const QVariant& value) const override;
    // Returns an invalid value for a frequency that is not positive.
    QVariant reverseTransformedValue(const QVariant& value) const override;
};

// Rounds a number down to a whole number.
class WsFloorTransformer : public ValueTransformer {
public:
    QVariant transformedValue(const QVariant& value) const override;
    QVariant reverseTransformedValue(const QVariant& value) const override;
};

// Registers each transformer under the name of its class.
void registerValueTransformers();
