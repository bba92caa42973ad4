/*
 * Converts rates to and from a 2-byte exponent followed by an 8-byte mantissa. One pair of
 * functions works with integers and the top 16 bits of the mantissa, the other with doubles and
 * all 64 bits.
 */
#include "platform/base/ExtendedRate.h"

#include <cmath>
#include <limits>

#include "platform/base/Bytes.h"

namespace {

// The exponent with which the first 16 bits of the mantissa are the rate itself.
constexpr int kExponentOfWholeMantissa = 16398;
// The exponent with which the mantissa is a fraction from 1/2 to 1.
constexpr int kExponentOfFraction = 16382;

}  // namespace

void storeExtendedRate(uint8_t to[10], int32_t rate)
{
    uint32_t mantissa = rate > 0 ? uint32_t(rate) : 0;
    int exponent = kExponentOfWholeMantissa;
    // 96000 is halved once to 48000, which gives exponent 16399. Bits that are shifted out are
    // lost.
    for (; mantissa > 0xFFFF; mantissa >>= 1)
        ++exponent;
    // The top bit must be set: 8000 is doubled three times to 64000, which gives exponent 16395.
    for (; mantissa != 0 && (mantissa & 0x8000) == 0; mantissa <<= 1)
        --exponent;
    bytes::storeBig<uint16_t>(to, uint16_t(exponent));
    bytes::storeBig<uint64_t>(to + 2, uint64_t(mantissa) << 48);
}

std::optional<int32_t> loadExtendedRate(const uint8_t from[10])
{
    const int exponent = bytes::loadBig<uint16_t>(from);
    const uint64_t mantissa = bytes::loadBig<uint16_t>(from + 2);
    // Keeps the shift between -14 and 17. A set sign bit makes the exponent too large, so negative
    // numbers are refused here too.
    if (exponent < 16384 || exponent > 16415)
        return std::nullopt;
    const int shift = exponent - kExponentOfWholeMantissa;
    const uint64_t rate = shift < 0 ? mantissa >> -shift : mantissa << shift;
    if (rate == 0 || rate > uint64_t(std::numeric_limits<int32_t>::max()))
        return std::nullopt;
    return int32_t(rate);
}

void storeExactExtendedRate(uint8_t to[10], double rate)
{
    const bool isRate = rate > 0 && std::isfinite(rate);
    int exponent = 0;
    const double fraction = isRate ? std::frexp(rate, &exponent) : 0;
    bytes::storeBig<uint16_t>(to, isRate ? uint16_t(kExponentOfFraction + exponent) : 0);
    // The fraction is below 1, so the product fits into 64 bits.
    bytes::storeBig<uint64_t>(to + 2, uint64_t(std::ldexp(fraction, 64)));
}

double loadExactExtendedRate(const uint8_t from[10])
{
    // Read as signed, so that a negative number has an exponent below 0 and gives 0.
    const int exponent = bytes::loadBig<int16_t>(from);
    const double rate = std::ldexp(double(bytes::loadBig<uint64_t>(from + 2)), exponent - kExponentOfFraction - 64);
    return exponent >= 0 && std::isfinite(rate) ? rate : 0;
}
