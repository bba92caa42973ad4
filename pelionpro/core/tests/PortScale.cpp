/*
 * Checks how the control of a plug-in becomes whole positions from 0 to a limit, and how values
 * and typed texts find their way back. The table's cases pass through the same conversions in both
 * directions.
 */
#include "pelionpro/core/PlugIns/PortScale.h"

#include <gtest/gtest.h>

using lv2::Port;
using pelion::PortScale;

namespace {

struct Case {
    const char* name;
    Port port;
    int32_t limit;
    int32_t position;
    float value;
    const char* text;
};

Port port(uint32_t flags, float minimum, float maximum, std::vector<Port::Point> points = {})
{
    return {.kind = Port::Kind::Control,
        .flags = flags,
        .minimum = minimum,
        .maximum = maximum,
        .points = std::move(points)};
}

}  // namespace

TEST(PortScale, readsThousands)
{
    auto frequency = port(0, 0, 20'000);
    for (const char* typed : {"2000", "2k", "2 kHz", "2,0 K", "2000 Hz"})
        EXPECT_EQ(PortScale(frequency, 48'000).positionOfText(typed), 1000) << typed;
    // The maximum is now 20 kHz, so "2 kHz" means a value of 2. It still has to give position 1000
    // of 10,000.
    frequency.unit = "kHz";
    frequency.maximum = 20;
    EXPECT_EQ(PortScale(frequency, 48'000).positionOfText("2 kHz"), 1000);
}

TEST(PortScale, showsEachKindOfControlAsWholeNumbers)
{
    // Positions follow the kind: the logarithmic one gives 20 * 1000^0.3333 = 199.954, and half of
    // 0.5 times 48,000 is 12,000.
    const Case cases[] = {
        {"switch", port(Port::Toggled, 0, 1), 1, 1, 1, "On"},
        {"list", port(Port::Enumeration, 0, 9, {{0, "Sine"}, {4, "Saw"}, {9, "Square"}}), 2, 1, 4, "Saw"},
        {"whole numbers", port(Port::Integer, -12, 12), 24, 5, -7, "-7"},
        {"linear", port(0, -1, 1), 10'000, 7500, 0.5F, "0.500"},
        {"logarithmic", port(Port::Logarithmic, 20, 20'000), 10'000, 3333, 199.954F, "200.0"},
        {"share of the sample rate", port(Port::SampleRate, 0, 0.5F), 10'000, 5000, 12'000, "12000"},
    };
    for (const auto& [name, port, limit, position, value, text] : cases) {
        SCOPED_TRACE(name);
        const PortScale scale(port, 48'000);
        EXPECT_EQ(scale.limit(), limit);
        EXPECT_NEAR(scale.valueAt(position), value, 1e-3);
        EXPECT_EQ(scale.positionOf(value), position);
        EXPECT_EQ(scale.textOf(value), text);
        // The text is rounded, so reading it may miss the position by one.
        EXPECT_NEAR(scale.positionOfText(text).value_or(-1), position, 1);
        // Values outside the range stop at its ends.
        EXPECT_EQ(scale.positionOf(-1e9), 0);
        EXPECT_EQ(scale.positionOf(1e9), limit);
        for (const char* mistyped : {"loud", "1-2", "--1", "-", ""})
            EXPECT_EQ(scale.positionOfText(mistyped), std::nullopt) << mistyped;
    }
}
