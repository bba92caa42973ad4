// The values of an LV2 control port as whole numbers from 0 to limit(), as the engine and its menus use them. Toggles
// have 2 positions, enumerations one per entry, integer ports one per value, and all others 10,001.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"

namespace pelion {

class PortScale {
public:
    // `port` must outlive the scale. `sampleRate` is for ports whose limits are multiples of it.
    PortScale(const lv2::Port& port, double sampleRate);

    int32_t limit() const { return m_limit; }
    bool isChoice() const;
    bool isStepped() const;
    bool isCentred() const { return !isStepped() && m_minimum == -m_maximum; }

    float valueAt(int32_t position) const;
    // Returns the nearest position.
    int32_t positionOf(double value) const;

    std::string textOf(double value) const;
    // Parses a result of textOf(), or a number. Returns nullopt for any other text.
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
