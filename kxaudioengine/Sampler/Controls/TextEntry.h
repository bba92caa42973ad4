// Parses text that the user has typed for a value.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"

// Finds the position from 0 to `limit` whose text matches the entry: an equal text, otherwise the nearest number,
// otherwise the shortest text that contains the entry.
std::optional<Long> positionOfText(const std::string& entry, Long limit,
                                   const std::function<std::string(Long)>& textOf);
