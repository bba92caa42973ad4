// A mapping that counts how often its value is read and how often it is compared. Shows work that grows with the square
// of the number of equal mappings.
#pragma once

#include <utility>

#include "platform/model/values/Object.h"

inline namespace corvina_tests {

template <typename Mapping>
struct CountedMapping : Mapping {
    template <typename... Arguments>
    explicit CountedMapping(size_t& work, Arguments&&... arguments)
        : Mapping(std::forward<Arguments>(arguments)...), work(work)
    {
    }
    int32_t longValue() const override
    {
        ++work;
        return Mapping::longValue();
    }
    bool isEqual(const Object& other) const override
    {
        ++work;
        return Mapping::isEqual(other);
    }
    size_t& work;
};

}  // namespace corvina_tests
