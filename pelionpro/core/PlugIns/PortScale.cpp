/*
 * Converts between a port's real values, whole positions from 0 to m_limit, and display text. The
 * constructor fixes the number of positions; the conversions then test for a switch, a choice,
 * steps and a continuous range. valueAt() and positionOf() must keep the same order, or they would
 * no longer undo each other.
 */
#include "pelionpro/core/PlugIns/PortScale.h"

#include <algorithm>
#include <charconv>
#include <cmath>

using lv2::Port;

namespace pelion {

namespace {

constexpr int32_t kFine = 10'000;

}  // namespace

PortScale::PortScale(const Port& port, double sampleRate)
    : m_port(port),
      m_minimum(port.minimum * (port.has(Port::SampleRate) ? sampleRate : 1)),
      m_maximum(port.maximum * (port.has(Port::SampleRate) ? sampleRate : 1))
{
    const double range = m_maximum - m_minimum;
    // An integer port from 0 to 127 gets limit 127. Integer ranges below 1 or above 1,048,576 fall
    // back to kFine.
    constexpr double mostSteps = 1 << 20;
    if (isSwitch())
        m_limit = 1;
    else if (isChoice())
        m_limit = int32_t(port.points.size()) - 1;
    else if (port.flags & (Port::Integer | Port::Enumeration) && range >= 1 && range <= mostSteps)
        m_limit = int32_t(range);
    else
        m_limit = kFine;
}

bool PortScale::isChoice() const { return m_port.has(Port::Enumeration) && m_port.points.size() > 1; }

// A choice with 10,001 entries also has the limit kFine, hence the second test.
bool PortScale::isStepped() const { return m_limit != kFine || isChoice(); }

float PortScale::valueAt(int32_t position) const
{
    position = std::clamp(position, 0, m_limit);
    if (isSwitch())
        return float(position > 0 ? m_maximum : m_minimum);
    if (isChoice())
        return m_port.points[size_t(position)].value;
    if (isStepped())
        return float(m_minimum + position);
    // On a logarithmic port from 20 to 20,000, position 5,000 is share 0.5, which gives 20 *
    // 1000^0.5, about 632.
    const double share = double(position) / m_limit;
    return float(isLogarithmic() ? m_minimum * std::pow(m_maximum / m_minimum, share)
                                 : m_minimum + (m_maximum - m_minimum) * share);
}

int32_t PortScale::positionOf(double value) const
{
    if (isSwitch())
        return value > m_minimum;
    if (isChoice()) {
        const auto distance = [=](const Port::Point& point) { return std::abs(point.value - value); };
        return int32_t(std::ranges::min_element(m_port.points, {}, distance) - m_port.points.begin());
    }
    // Clamping keeps the result within 0 to m_limit and the logarithm's argument positive.
    value = std::clamp(value, m_minimum, m_maximum);
    if (isStepped())
        return int32_t(std::lround(value - m_minimum));
    const double share = isLogarithmic() ? std::log(value / m_minimum) / std::log(m_maximum / m_minimum)
                                         : (value - m_minimum) / (m_maximum - m_minimum);
    return int32_t(std::lround(share * m_limit));
}

std::string PortScale::textOf(double value) const
{
    for (const auto& point : m_port.points) {
        // Port values are floats, so an exact comparison with a double could miss a label.
        if (std::abs(point.value - value) < 1e-6 * std::max(1.0, std::abs(value)))
            return point.label;
    }
    if (isSwitch())
        return value > m_minimum ? "On" : "Off";
    const double size = std::abs(value);
    const int decimals = isStepped() ? 0 : size < 1 ? 3 : size < 20 ? 2 : size < 1000 ? 1 : 0;
    char digits[64];
    return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, decimals).ptr};
}

std::optional<int32_t> PortScale::positionOfText(const std::string& text) const
{
    // At most 1,001 positions are tried, which bounds the cost for ports with many steps.
    for (int32_t position = 0; isStepped() && position <= std::min(m_limit, 1000); ++position) {
        if (textOf(valueAt(position)) == text)
            return position;
    }
    std::string number = text;
    std::ranges::replace(number, ',', '.');
    // std::from_chars() accepts neither leading spaces nor a plus sign.
    number.erase(0, number.find_first_not_of(" +"));
    double value = 0;
    const char* const end = number.data() + number.size();
    const auto [rest, error] = std::from_chars(number.data(), end, value);
    const std::string_view unit(rest, end);
    // Refuses text such as "1.2.3", where parsing stops after 1.2.
    const bool isWhole = unit.find_first_of("+-.0123456789") == std::string_view::npos;
    // "2.5 kHz" becomes 2500 for a port in Hz, but stays 2.5 if the port's own unit starts with k.
    if (const auto first = unit.find_first_not_of(' ');
        first != std::string_view::npos && std::tolower(unit[first]) == 'k' && !m_port.unit.starts_with('k'))
        value *= 1000;
    // std::from_chars() also reads "inf" and "nan", which have no position.
    return error == std::errc() && isWhole && std::isfinite(value) ? std::optional(positionOf(value)) : std::nullopt;
}

}  // namespace pelion
