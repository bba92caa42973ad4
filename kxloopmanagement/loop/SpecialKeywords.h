// Group keywords: loops do not contain them; each stands for several real keywords.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace loop {

struct SpecialKeyword {
    std::string_view name;
    int indexNumber;  // for DfLocalizedKeyword
    std::span<const std::string_view> members;

    bool hasMember(std::string_view keyword) const { return std::ranges::count(members, keyword) != 0; }
};

// In the order in which the user sees them.
std::span<const SpecialKeyword> specialKeywords();
// Null for an ordinary keyword.
const SpecialKeyword* findSpecialKeyword(std::string_view name);

}  // namespace loop
