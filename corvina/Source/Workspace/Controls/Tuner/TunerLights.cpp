/*
 * Computes the brightness of the lights from a deviation in cents: old light fades, the new
 * deviation adds its own, and a jump fills the lights it passed.
 */
#include "corvina/Source/Workspace/Controls/Tuner/TunerLights.h"

#include <algorithm>

namespace {

// In cents, with a neighbour beyond either end.
constexpr std::array<float, TunerLights::count + 2> centers {-55, -50, -45, -40, -36, -33, -30, -27, -24, -21, -18, -15,
    -12, -9, -6, -3, 0, 3, 6, 9, 12, 15, 18, 21, 24, 27, 30, 33, 36, 40, 45, 50, 55};

constexpr float fadingPerSecond = 2;

}  // namespace

// It is fully lit half the way to its neighbours, and dark where they are.
float TunerLights::intensityForCent(size_t light, float cents)
{
    // The table starts with a neighbour, so light 15 has its center in entry 16, which is 0. At 2
    // cents it gets the smaller of 3.33 and 0.67.
    const float left = centers[light], center = centers[light + 1], right = centers[light + 2];
    const float rising = 2 * (cents - left) / (center - left), falling = 2 * (right - cents) / (right - center);
    return std::clamp(std::min(rising, falling), 0.0F, 1.0F);
}

void TunerLights::advance(float seconds, std::optional<float> cents)
{
    for (float& light : m_brightness)
        light = std::max(light - fadingPerSecond * seconds, 0.0F);
    if (!cents)
        return;
    std::array<float, count> now {};
    for (size_t light = 0; light < count; ++light) {
        now[light] = intensityForCent(light, *cents);
        m_brightness[light] = std::max(m_brightness[light], now[light]);
    }
    const auto brightest = size_t(std::ranges::max_element(now) - now.begin());
    // From 55 cents on either side no light is lit, and m_last stays where it was.
    if (now[brightest] <= 0)
        return;
    // Moving from light 15 to 18 sets 15, 16 and 17 to full; 18 keeps its computed brightness.
    while (m_last != brightest) {
        m_brightness[m_last] = 1;
        m_last < brightest ? ++m_last : --m_last;
    }
}
