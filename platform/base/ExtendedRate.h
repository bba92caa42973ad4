// Sample rates of AIFF files, which are 80-bit big-endian floating-point numbers (10 bytes). Only the exponent and the
// top 16 bits of the mantissa are used; these hold every usual rate exactly.
#pragma once

#include <cstdint>
#include <optional>

void storeExtendedRate(uint8_t to[10], int32_t rate);

// Returns nullopt if the number is not a valid rate.
std::optional<int32_t> loadExtendedRate(const uint8_t from[10]);

// Stores the full precision of a double, for fractional rates. Anything but a positive number is stored as 0.
void storeExactExtendedRate(uint8_t to[10], double rate);
double loadExactExtendedRate(const uint8_t from[10]);
