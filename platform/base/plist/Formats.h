// The readers and writers behind PropertyList.h. They are our own because libplist has no limits: deep nesting
// overflows its stack, and a hundred bytes with repeated references can expand to gigabytes. Its XML also uses the
// locale's decimal comma and loses carriage returns.
#pragma once

#include <stdexcept>

#include "platform/base/LargestSizes.h"
#include "platform/base/plist/PropertyList.h"

namespace plist::detail {

struct Error : std::runtime_error {
    using runtime_error::runtime_error;
};

inline void require(bool condition, const char* problem)
{
    if (!condition)
        throw Error(problem);
}

inline void checkDepth(size_t depth) { require(depth <= largest::nestedValues, "The property list nests too deep."); }

// What a value takes in memory, with all that is in it.
struct Extent {
    uint64_t values = 0;
    uint64_t bytes = 0;  // of texts and data

    // Throws if that is more than a property list may have.
    void add(const Extent& other)
    {
        values += other.values;
        bytes += other.bytes;
        require(values <= largest::valuesInArchive && bytes <= largest::archive, "The property list is too large.");
    }
};

inline Uid uidOf(uint64_t index)
{
    require(index <= UINT32_MAX, "The archive refers to an object that it does not hold.");
    return {uint32_t(index)};
}

[[noreturn]] inline void refuseNone() { throw Error("A property list cannot hold a value of type \"none\"."); }

// All of these throw Error.
Value readBinary(std::span<const uint8_t> bytes);
Value readXml(std::span<const uint8_t> bytes);
Data writeBinary(const Value& value);
Data writeXml(const Value& value);

// Removes and returns the first character. Invalid sequences and unpaired surrogates become U+FFFD.
char32_t takeCharacter(std::string_view& utf8);
void appendCharacter(std::string& utf8, char32_t character);

}  // namespace plist::detail
