// For tests that set up a stage at random, and then play on it.
#pragma once

#include <QString>
#include <random>
#include <string>
#include <vector>

#include "corvina/tests/Controllers/Dice.h"
#include "corvina/tests/Controllers/FewestSteps.h"

inline namespace corvina_tests {

struct ShowStep {
    Dice dice;
    bool isSetup = false;  // these come first
};

// Plays shows of `numSteps` steps, with the first `numSetup` of which `begin` sets up the stage. It returns an object
// with act(), which does one of the others, fault() and log(). See playRounds().
void playShows(int usualRounds, size_t numSteps, size_t numSetup, const auto& begin)
{
    const auto makeSteps = [=](std::mt19937& random) {
        std::vector<ShowStep> steps;
        while (steps.size() < numSteps)
            steps.push_back({Dice(random), steps.size() < numSetup});
        return steps;
    };
    playRounds<ShowStep>(usualRounds, makeSteps, [&](unsigned, const auto& steps) -> std::string {
        auto show = begin(steps);
        auto fault = show.fault();
        for (const auto& step : steps) {
            if (!fault.isEmpty())
                break;
            if (!step.isSetup)
                show.act(step.dice);
            fault = show.fault();
        }
        return fault.isEmpty() ? "" : (show.log() + '\n' + fault).toStdString();
    });
}

}  // namespace corvina_tests
