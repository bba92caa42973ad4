// Finds the numbers of URIDs inside atoms, to replace them: they hold only as long as the program runs.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace lv2 {

enum class NumbersAre : uint8_t { Ours, Stored };

// Calls `replace` for each number within the body of an atom of the type (a number of ours), and puts the result in its
// place. `now` tells which numbers stand in the body before. False for a body that is damaged, part of which may have
// been replaced.
bool replaceURIDs(uint32_t type, std::span<uint8_t> body, NumbersAre now,
    const std::function<uint32_t(uint32_t)>& replace);

}  // namespace lv2
