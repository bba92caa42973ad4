// The row of lights that shows how far a note is off: the middle one for a note that is in tune, and 15 on either side
// up to half a semitone. A light fades when the note moves on, and where it has jumped it leaves a trail.
#pragma once

#include <array>
#include <optional>

class TunerLights {
public:
    static constexpr size_t count = 31;
    static constexpr size_t middle = count / 2;

    // Takes the seconds since the last call, and the deviation in cents; nullopt while no note sounds.
    void advance(float seconds, std::optional<float> cents);
    // Call this before a note that is to leave no trail from the previous one.
    void startFromMiddle() { m_last = middle; }

    // From 0 to 1, from the flat side to the sharp one.
    const std::array<float, count>& brightness() const { return m_brightness; }

    // The brightness of one light at that deviation, without the trail.
    static float intensityForCent(size_t light, float cents);

private:
    std::array<float, count> m_brightness {};
    size_t m_last = middle;  // the brightest light
};
