// Names for copies.
#pragma once

#include <string>
#include <vector>

// The name, when no other has it; else the name of a copy: "Zone copy", "Zone copy 1" and so on. At most `maxBytes`
// long.
std::string uniqueNameForCopy(const std::string& name, const std::vector<std::string>& others, size_t maxBytes);
