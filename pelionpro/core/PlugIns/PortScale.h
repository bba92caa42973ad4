// The values of an LV2 control port as whole numbers from 0 to limit(), as the engine and its menus use them. A switch
// has 2 positions, a list one for each entry, a port with whole numbers one for each of them, and any other 10,001.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"

namespace pelion {

class PortScale {
public:
    // `port` outlives the scale. Some ports have their limits in multiples of the sample rate.
    PortScale(const lv2::Port& port, double sampleRate);

    int32_t limit() const { return m_limit; }
    bool isChoice() const;
    bool isStepped() const;
    bool isCentred() const { return !isStepped() && m_minimum == -m_maximum; }

    float valueAt(int32_t position) const;
    // The nearest one.
    int32_t positionOf(double value) const;

    std::string textOf(double value) const;
    // Takes what textOf() returns, or a number. Empty for any other text.
    std::optional<int32_t> positionOfText(const std::string& text) const;

private:
    bool isSwitch() const { return m_port.flags & (lv2::Port::Toggled | lv2::Port::Trigger); }
    bool isLogarithmic() const { return m_port.has(lv2::Port::Logarithmic) && m_minimum > 0; }

    const lv2::Port& m_port;
    const double m_minimum;
    const double m_maximum;
    int32_t m_limit = 0;
};

}  // namespace pelion
