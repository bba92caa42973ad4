/*
 * Collects values in a ring and guesses the type of control from them. controllerType() first
 * separates buttons, with at most two different values, from the rest, and leaves the rest to
 * encoderType(), which looks at repeats and at the quarters of the range used most. What is no
 * encoder counts as absolute.
 */
#include "corvina/Source/Mappings/Learning/ControllerValues.h"

#include <algorithm>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/midi/Midi.h"

void ControllerValues::add(int32_t value)
{
    constexpr size_t mostValues = 512;
    if (m_values.size() < mostValues)
        m_values.push_back(value);
    else
        m_values[m_position++ % mostValues] = value;
}

int32_t ControllerValues::controllerType()
{
    if (isEmpty())
        return WsController::Absolute;
    const auto [lowest, highest] = std::ranges::minmax(m_values);
    const bool hasTwoValues = std::ranges::all_of(m_values, [&](int32_t v) { return v == lowest || v == highest; });
    // An encoder turned slowly both ways may send just 1 and 65, which looks like a button.
    const bool isSlowEncoder = lowest == 1 && highest == 65;
    // Called for buttons too, as each call adds to the weights.
    const auto type = encoderType();
    if (!hasTwoValues || isSlowEncoder)
        return type.value_or(WsController::Absolute);
    if (lowest == highest)
        return WsController::ButtonSingle;
    // Three presses of an alternating button send 127, 0, 127, an odd number. A momentary one
    // sends a pair for each press.
    return m_values.size() % 2 ? WsController::ButtonAlternate : WsController::ButtonMomentary;
}

std::optional<int32_t> ControllerValues::encoderType()
{
    for (const int32_t value : m_values)
        ++m_buckets[size_t(std::clamp(value, 0, 127) / 32)];

    size_t repeats = 0;
    for (size_t index = 1; index < m_values.size(); ++index)
        repeats += m_values[index] == m_values[index - 1];
    const auto occurs = [&](int32_t value) { return std::ranges::count(m_values, value) > 0; };
    // An encoder repeats itself: of 40 values, at least 10 must equal the one before.
    if (m_values.size() / 4 > repeats)
        return {};
    const unsigned quarters = mainQuarters();
    // Steps such as 1 and 127 fill the lowest and the highest quarter.
    if (!occurs(0) && quarters == 0b1001)
        return WsController::Relative2C;  // its fastest turn sends 64
    if (occurs(64))
        return {};
    // Steps such as 1 and 65, in the first and third quarter.
    if (!occurs(0) && quarters == 0b0101)
        return WsController::DirectionAndSpeed;
    // Steps such as 63 and 65, on both sides of the center.
    return quarters == 0b0110 ? std::optional<int32_t>(WsController::RelativeSM) : std::nullopt;
}

// Needs a 0 and a single other value of at least 64, so a pad with varying strength does not pass.
bool ControllerValues::arePresses() const
{
    const auto pressed = std::ranges::find_if(m_values, [](int32_t value) { return value != 0; });
    constexpr int32_t least = 64;
    return pressed != m_values.end() && *pressed >= least && std::ranges::count(m_values, 0) > 0
        && std::ranges::all_of(m_values, [&](int32_t value) { return value == 0 || value == *pressed; });
}

bool ControllerValues::arePressesWithoutRelease() const
{
    return m_values.size() > 1
        && std::ranges::all_of(m_values, [](int32_t value) { return value == midi::highestValue; });
}

unsigned ControllerValues::mainQuarters() const
{
    std::array<unsigned, 4> order {0, 1, 2, 3};
    // Being stable, the sort prefers the lower quarter when weights are equal.
    std::ranges::stable_sort(order, std::greater(), [&](unsigned quarter) { return m_buckets[quarter]; });
    unsigned quarters = 0;
    // Weights of 20, 0, 0 and 18 give 0b1001. An empty quarter adds no bit, so values within one
    // quarter match no encoder.
    for (const unsigned quarter : {order[0], order[1]})
        quarters |= m_buckets[quarter] > 0 ? 1U << quarter : 0;
    return quarters;
}
