#include "kxaudioengine/Sampler/Instrument/UniqueNames.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <string_view>

#include "platform/base/TextEncoding.h"

namespace {

constexpr std::string_view kCopy = " copy";

// Parses "Zone copy 3" into the original name "Zone" and the copy number 3.
struct CopyName {
    std::string base;
    long number = -1;  // none
    bool isCopy = false;

    explicit CopyName(const std::string& name) : base(name)
    {
        const auto end = name.find_last_not_of("0123456789");
        if (end != std::string::npos && end >= 2 && name[end] == ' ') {
            number = std::strtol(name.c_str() + end + 1, nullptr, 10);
            base.resize(end);
        }
        if (base.ends_with(kCopy)) {
            base.resize(base.size() - kCopy.size());
            isCopy = true;
        }
    }
};

}  // namespace

std::string uniqueNameForCopy(const std::string& name, const std::vector<std::string>& others, size_t maxBytes)
{
    const auto isTaken = [&](const std::string& text) { return std::ranges::find(others, text) != others.end(); };
    const auto base = CopyName(name).base;
    if (!isTaken(name) || base.empty())
        return name;

    std::set<long> numbers;
    bool isAnyCopy = false;
    for (const auto& other : others) {
        const CopyName parts(other);
        isAnyCopy = isAnyCopy || parts.isCopy;
        if (parts.base == base && parts.number >= 0)
            numbers.insert(parts.number);
    }
    const auto copy = [&](const std::string& number) {
        const auto end = std::string(kCopy) + number;
        return std::string(firstCharacters(base, maxBytes - end.size())) + end;
    };
    std::string unique = copy("");
    if (numbers.empty() ? isAnyCopy : isTaken(unique)) {
        long free = 1;
        if (!numbers.empty() && *numbers.begin() <= 1)
            free = *numbers.begin() + 1;
        while (numbers.contains(free))
            ++free;
        // If the name was truncated, it may still be taken.
        do
            unique = copy(" " + std::to_string(free++));
        while (isTaken(unique));
    }
    return unique;
}
