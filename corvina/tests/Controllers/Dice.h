// Chance that can be repeated.
#pragma once

#include <array>
#include <random>
#include <type_traits>
#include <vector>

inline namespace corvina_tests {

// The numbers that decide what an edit does, so that it can be done again.
class Dice {
public:
    explicit Dice(std::mt19937& random)
    {
        for (auto& number : m_numbers)
            number = unsigned(random());
    }

    int below(auto count) { return count > 0 ? int(m_numbers[m_next++ % m_numbers.size()] % unsigned(count)) : 0; }
    template <typename List>
    auto anyOf(const List& list) -> std::decay_t<decltype(list[0])>
    {
        return list.empty() ? std::decay_t<decltype(list[0])>() : list[below(list.size())];
    }
    const char* anyOf(std::initializer_list<const char*> names) { return anyOf(std::vector(names)); }

private:
    std::array<unsigned, 8> m_numbers {};
    size_t m_next = 0;
};

}  // namespace corvina_tests
