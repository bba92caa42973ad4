// The values that a control has sent, from which its kind shows: a button has two of them, a knob goes through many,
// and an encoder that only tells how far it was turned repeats a few.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

class ControllerValues {
public:
    // A value from 0 to 127. Only the last 512 are kept.
    void add(int32_t value);
    bool isEmpty() const { return m_values.empty(); }

    // The WsController::Type that fits the values best. Each call adds to the weight of the values that are there: what
    // a control did at first counts more than what follows.
    int32_t controllerType();
    // The type of an encoder that was turned both ways, or none. Weighs the values in the same way.
    std::optional<int32_t> encoderType();
    // Whether they are those of a button that is pressed and let go.
    bool arePresses() const;

private:
    // The quarters of the range in which most values are, at most two, as a bit for each.
    unsigned mainQuarters() const;

    std::vector<int32_t> m_values;
    size_t m_position = 0;                // where the next value goes when the room is full
    std::array<int32_t, 4> m_buckets {};  // how much each quarter of the range weighs
};
