/*
 * Each conversion passes invalid values through first, then reads a number with numberOf,
 * calculates, and limits whole results with wholeNumber. No state is shared.
 */
#include "corvina/Source/UI/Formatters/WsValueTransformers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "platform/model/values/Formatter.h"

namespace {

constexpr float referenceHertz = 440;
constexpr float centsInOctave = 1200;

double numberOf(const QVariant& value)
{
    if (value.typeId() == QMetaType::QString)
        return leadingNumber(value.toString());
    bool isNumber = false;
    const double number = value.toDouble(&isNumber);
    if (!isNumber)
        throw std::invalid_argument(std::string("Value (") + value.typeName() + ") does not respond to -floatValue.");
    return number;
}

// Truncates towards zero, and clamps to the range of int.
int wholeNumber(double number)
{
    using Limits = std::numeric_limits<int>;
    // NaN needs its own case, because clamp would let it through and converting it to int is
    // undefined.
    return std::isnan(number) ? 0 : int(std::clamp<double>(number, Limits::min(), Limits::max()));
}

}  // namespace

QVariant WsCentToHertzTransformer::transformedValue(const QVariant& value)
{
    if (!value.isValid())
        return {};
    // Cents lose their fraction before the calculation: 99.9 counts as 99.
    const float ratio = std::exp2(float(wholeNumber(numberOf(value))) / centsInOctave);
    return std::trunc(double(ratio) * referenceHertz * 10) / 10;
}

QVariant WsCentToHertzTransformer::reverseTransformedValue(const QVariant& value)
{
    const auto hertz = value.isValid() ? float(numberOf(value)) : 0;
    // The logarithm needs a positive frequency. Truncation is towards zero on both sides of 440
    // Hz: 415.3 Hz gives about -100.02, so -100.
    return hertz > 0 ? wholeNumber(centsInOctave * std::log2(hertz / referenceHertz)) : QVariant();
}

QVariant WsFloorTransformer::transformedValue(const QVariant& value)
{
    // Rounding down must come first: -2.5 becomes -3, where wholeNumber alone would give -2.
    return value.isValid() ? wholeNumber(std::floor(numberOf(value))) : QVariant();
}

QVariant WsFloorTransformer::reverseTransformedValue(const QVariant& value)
{
    return value.isValid() ? double(wholeNumber(numberOf(value))) : QVariant();
}
