// Finds the steps that a failure needs.
#pragma once

#include <cstddef>
#include <functional>
#include <vector>

inline namespace corvina_tests {

// Leaves out steps, many at first and then single ones, as long as the others still fail.
template <typename Step>
std::vector<Step> fewestSteps(std::vector<Step> steps, const std::function<bool(const std::vector<Step>&)>& fail)
{
    for (size_t size = steps.size(); size > 0; size /= 2) {
        for (size_t i = 0; i + size <= steps.size();) {
            auto fewer = steps;
            fewer.erase(fewer.begin() + ptrdiff_t(i), fewer.begin() + ptrdiff_t(i + size));
            if (fail(fewer))
                steps = fewer;
            else
                i += size;
        }
    }
    return steps;
}

}  // namespace corvina_tests
