// The settings of Apogee interfaces: a table for each model, with a row for each setting. A row specifies the driver's
// property, its side (input or output), its number of channels, and how to convert its values. Panels and files refer
// to settings by name:
//
//     const auto* gain = apogee::find(apogee::Model::Ensemble, "InputsAnalogGainOnChannel");
//     apogee::write(device, *gain, 40, 2);                        // 40 dB for the third input
//
// To add a setting, add a row. Thread-safe, but not real-time safe.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "platform/audio/AudioDevice.h"

namespace apogee {

// The values are those of the audio engine. The Symphony has no settings here.
enum class Model : int8_t { None, Ensemble, Duet, Symphony, One, GiO };

// How to convert the driver's value.
enum class Number : uint8_t {
    Plain,
    Flag,      // 0 or 1; the driver may use any other value for 1
    Opposite,  // inverted: the driver uses 0 for 1
    Level,     // in dB, up to 0; the driver uses the attenuation
    Position   // index in Property::positions
};

// An entry in a list of choices: its index, and the driver's value. Unknown values are read as index 0.
struct Position {
    int32_t index;
    int32_t value;
    AudioSide side = AudioSide::Output;  // side to which it is written
};

struct Property {
    std::string_view name;  // settings with channels end in "OnChannel"; their keys append the channel's number
    uint32_t code = 0;
    uint32_t codeForNone = 0;  // if not 0: the property to write instead when the value is 0
    AudioSide written = AudioSide::Input;
    AudioSide read = written;
    AudioSide heard = AudioSide::Input;  // side on which the driver reports changes
    int32_t numChannels = 0;             // 0: one value for the whole unit
    Number number = Number::Plain;
    int32_t minimum = 0;  // range of valid values
    int32_t maximum = 1;
    std::span<const Position> positions = {};
    // Replace the standard access for settings that are not a single vendor-specific property.
    std::optional<int32_t> (*readOther)(const AudioDevice&) = nullptr;
    bool (*writeOther)(AudioDevice&, int32_t) = nullptr;
    bool isCommand = false;    // can only be written
    bool hasTwoSides = false;  // changes are read on the side that reports them

    bool accepts(int32_t value) const { return value >= minimum && value <= maximum; }
    int32_t clamp(int32_t value) const { return std::clamp(value, minimum, maximum); }
};

std::span<const Property> properties(Model model);
// Returns null if there is no such setting.
const Property* find(Model model, std::string_view name);
// Returns the setting that an event refers to, or null. All channels of a setting share one row.
const Property* find(Model model, const AudioEvent& event);

// Channels count from 0. Returns nullopt if the driver does not report a value.
std::optional<int32_t> read(const AudioDevice& device, const Property& property, int channel = 0);
// Reads the new value after an event for this property.
std::optional<int32_t> readChange(const AudioDevice& device, const Property& property, const AudioEvent& event);
bool write(AudioDevice& device, const Property& property, int32_t value, int channel = 0);

// Access a property of the driver as a number.
std::optional<int32_t> readNumber(
    const AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel = {});
bool writeNumber(AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel, int32_t value);

// The gain range of a preamp in dB.
std::optional<AudioRange<double>> gainRange(const AudioDevice& device, int channel);

}  // namespace apogee
