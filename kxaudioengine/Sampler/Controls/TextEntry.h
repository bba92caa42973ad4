// Finds the value that a user means with a text.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"

// Compares the entry with the texts of the positions 0 to `limit`. The same text wins; else the nearest number, or the
// shortest text that contains the entry.
std::optional<Long> positionOfText(const std::string& entry, Long limit,
                                   const std::function<std::string(Long)>& textOf);
