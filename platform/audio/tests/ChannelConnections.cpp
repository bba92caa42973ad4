/*
 * Checks which ports ChannelConnections gives to each channel as a device comes back with other
 * numbers or names of ports. The tests call connect() with the ports present and then
 * keepChanges() with the connections the user left. Both calls go to one object, so an expectation
 * depends on the steps before it.
 */
#include "platform/audio/ChannelConnections.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

using Names = ChannelConnections::Names;

Names portsOf(int number)
{
    Names ports;
    for (int i = 1; i <= number; ++i)
        ports.push_back(std::to_string(i));
    return ports;
}

// "1 2 - 3+4": the ports of each channel.
std::vector<Names> connectionsOf(const std::string& text)
{
    std::vector<Names> result(1);
    for (const char c : text) {
        // A space starts the next channel, while - and + add nothing, so "1 - 3+4" becomes {1},
        // {}, {3, 4}. Any other character is a port of its own, which limits the table to ports of
        // one digit.
        if (c == ' ')
            result.emplace_back();
        else if (c != '-' && c != '+')
            result.back().push_back({c});
    }
    return result;
}

// The device has this number of ports, to which four channels are connected like this; then the user changes it.
struct Step {
    int numPorts;
    std::string connections;
    // What the user makes of the connections in this step; empty if they stay as expected.
    std::string changed {};
};

}  // namespace

TEST(ChannelConnections, followOneRuleWhateverTheDeviceReturnsWith)
{
    const struct {
        const char* what;
        AudioSide side;
        std::vector<Step> steps;
    } cases[] = {
        {"outputs", AudioSide::Output,
            {{2, "1 2 - -"}, {1, "1 1 - -"}, {4, "1 2 3 4"}, {3, "1 2 3 3"}, {1, "1 1 - -"}, {2, "1 2 - -"}}},
        {"inputs", AudioSide::Input, {{1, "1 1 - -"}, {2, "1 2 - -"}, {3, "1 2 3 -"}, {1, "1 1 - -"}}},
        {"the second input hears another program", AudioSide::Input,
            {{1, "1 1 - -", "1 - - -"}, {1, "1 - - -"}, {2, "1 2 - -"}, {1, "1 - - -"}}},
        {"the right side is disconnected", AudioSide::Output,
            {{2, "1 2 - -", "1 - - -"}, {2, "1 - - -"}, {1, "1 1 - -"}, {4, "1 - 3 4"}, {2, "1 - - -", "1 2 - -"},
                {4, "1 2 3 4"}}},
        {"the left side is disconnected", AudioSide::Output,
            {{2, "1 2 - -", "- 2 - -"}, {1, "- 1 - -"}, {4, "- 2 3 4"}}},
        {"one side is disconnected from a single speaker", AudioSide::Output,
            {{1, "1 1 - -", "1 - - -"}, {1, "1 - - -"}, {2, "1 2 - -"}, {1, "1 - - -"}}},
        {"a pair plays through another program", AudioSide::Output,
            {{4, "1 2 3 4", "- - 3 4"}, {2, "- - - -"}, {1, "- - - -"}, {3, "- - 3 3"}, {4, "- - 3 4"}}},
        {"sides are swapped", AudioSide::Output, {{2, "1 2 - -", "2 1 - -"}, {1, "1 1 - -"}, {4, "2 1 3 4"}}},
        {"a channel plays twice", AudioSide::Output, {{4, "1 2 3 4", "1+3 2 3 4"}, {2, "1 2 - -"}, {4, "1+3 2 3 4"}}},
        {"pairs are swapped", AudioSide::Output, {{4, "1 2 3 4", "3 4 1 2"}, {2, "1 2 1 2"}, {4, "3 4 1 2"}}},
    };
    for (const auto& [what, side, steps] : cases) {
        // One object goes through all steps of a case, as what it remembers decides the later
        // ones: a second input disconnected from a single port still gets port 2 once there are
        // two.
        ChannelConnections connections(side);
        for (size_t i = 0; i < steps.size(); ++i) {
            const auto& [numPorts, expected, changed] = steps[i];
            EXPECT_EQ(connections.connect(portsOf(numPorts), 4), connectionsOf(expected)) << what << ", step " << i + 1;
            connections.keepChanges(connectionsOf(changed.empty() ? expected : changed));
        }
    }
}

TEST(ChannelConnections, ofAProfileWithOtherPortsSoundUnlessTheyPlayElsewhere)
{
    ChannelConnections connections(AudioSide::Output);
    (void)connections.connect({"FL", "FR"}, 2);
    // The second channel is disconnected here, yet it gets AUX1 below, where the ports have other
    // names.
    connections.keepChanges({{"FL"}, {}});
    EXPECT_EQ(connections.connect({"AUX0", "AUX1"}, 2), (std::vector<Names> {{"AUX0"}, {"AUX1"}}));
    // Now no channel is left with a port, and then even a device with other ports leaves them
    // silent.
    connections.keepChanges({{}, {}});
    EXPECT_EQ(connections.connect({"MONO"}, 2), (std::vector<Names> {{}, {}}));
}
