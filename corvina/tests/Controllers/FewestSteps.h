// Plays random steps, and finds those that a failure needs.
#pragma once

#include <gtest/gtest.h>

#include <QString>
#include <cstddef>
#include <functional>
#include <random>
#include <string>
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

// Plays a new list of steps in each round, and reports each failure with as few of them as possible. `play` returns
// what is wrong, or "". CORVINA_ROUNDS asks for another number of rounds. Round N begins with the seed CORVINA_SEED +
// N.
template <typename Step>
void playRounds(int usualRounds, const std::function<std::vector<Step>(std::mt19937& random)>& makeSteps,
    const std::function<std::string(unsigned seed, const std::vector<Step>&)>& play)
{
    const auto first = qEnvironmentVariable("CORVINA_SEED", "1").toUInt();
    const auto rounds = qEnvironmentVariable("CORVINA_ROUNDS", QString::number(usualRounds)).toUInt();
    for (auto seed = first; seed < first + rounds; ++seed) {
        std::mt19937 random(seed);
        const auto steps = makeSteps(random);
        const auto fault = play(seed, steps);
        if (fault.empty())
            continue;
        const auto fewest = fewestSteps<Step>(steps, [&](const auto& fewer) { return !play(seed, fewer).empty(); });
        const auto again = play(seed, fewest);
        ADD_FAILURE() << "seed " << seed << '\n' << (again.empty() ? "Only once:\n" + fault : again);
    }
}

// The same, with steps that are all made alike.
template <typename Step>
void playRounds(
    int usualRounds, size_t numSteps, const std::function<std::string(unsigned seed, const std::vector<Step>&)>& play)
{
    const auto makeSteps = [=](std::mt19937& random) {
        std::vector<Step> steps;
        while (steps.size() < numSteps)
            steps.emplace_back(random);
        return steps;
    };
    playRounds<Step>(usualRounds, makeSteps, play);
}

}  // namespace corvina_tests
