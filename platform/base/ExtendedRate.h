// Sample rates as AIFF files store them: ten bytes, big-endian, that are an 80-bit floating-point number. Only its
// exponent and the first 16 bits of its mantissa count, which hold every usual rate exactly.
#pragma once

#include <cstdint>
#include <optional>

void storeExtendedRate(uint8_t to[10], int32_t rate);

// Nothing when the number is not a rate that fits.
std::optional<int32_t> loadExtendedRate(const uint8_t from[10]);

// The same with all the precision of a double, for rates that are not whole. What is no positive number is 0.
void storeExactExtendedRate(uint8_t to[10], double rate);
double loadExactExtendedRate(const uint8_t from[10]);
