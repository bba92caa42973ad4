// Names for copies.
#pragma once

#include <string>
#include <vector>

// Returns the name if it is unique, otherwise "Zone copy", "Zone copy 1" and so on. At most `maxBytes` long.
std::string uniqueNameForCopy(const std::string& name, const std::vector<std::string>& others, size_t maxBytes);
