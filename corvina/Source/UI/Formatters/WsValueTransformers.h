// The program's value transformers. Both throw std::invalid_argument for a value that is no number and no text. From
// any thread.
#pragma once

#include "platform/model/values/ValueTransformer.h"

// A tuning in cents as the frequency of the A above middle C, cut to tenths of a hertz. The way back is cut to whole
// cents, so 100 cents are 466.1 Hz, and those are 99 cents.
class WsCentToHertzTransformer : public ValueTransformer {
public:
    QVariant transformedValue(const QVariant& value) const override;
    // None for a frequency that is not positive.
    QVariant reverseTransformedValue(const QVariant& value) const override;
};

// A number as the whole number at or below it.
class WsFloorTransformer : public ValueTransformer {
public:
    QVariant transformedValue(const QVariant& value) const override;
    QVariant reverseTransformedValue(const QVariant& value) const override;
};

// Each under the name of its class.
void registerValueTransformers();
