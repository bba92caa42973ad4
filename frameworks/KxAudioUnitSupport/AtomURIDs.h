// Replaces the URIDs (numbers that stand for URIs) inside atoms. They are only valid while the program is running, so
// saved atoms must be converted.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace lv2 {

enum class NumbersAre : uint8_t { Ours, Stored };

// Replaces each URID within the body of an atom by the result of `replace`. `type` is a URID of this program; `now`
// says which URIDs the body currently contains. Returns false if the body is damaged; part of it may then have been
// replaced.
bool replaceURIDs(uint32_t type, std::span<uint8_t> body, NumbersAre now,
    const std::function<uint32_t(uint32_t)>& replace);

}  // namespace lv2
