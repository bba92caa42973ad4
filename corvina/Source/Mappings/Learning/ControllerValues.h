// The values that a hardware control has sent. They reveal its type: a button has two values, a knob goes through many,
// and a relative encoder repeats a few.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

class ControllerValues {
public:
    // Adds a value from 0 to 127. Only the last 512 are kept.
    void add(int32_t value);
    bool isEmpty() const { return m_values.empty(); }

    // Returns the WsController::Type that fits the values best. Each call adds to the weight of the existing values, so
    // that early movements count more than later ones.
    int32_t controllerType();
    // Returns the type of an encoder that was turned both ways, else nullopt. Weighs the values in the same way.
    std::optional<int32_t> encoderType();
    // Whether the values are those of a button that is pressed and released.
    bool arePresses() const;
    // Whether they are those of a button that sends nothing when it is released. One press does not tell: another
    // button may send 0 at the next one.
    bool arePressesWithoutRelease() const;

private:
    // The quarters of the range that contain most values: at most two, one bit each.
    unsigned mainQuarters() const;

    std::vector<int32_t> m_values;
    size_t m_position = 0;                // where the next value goes once the list is full
    std::array<int32_t, 4> m_buckets {};  // the weight of each quarter of the range
};
