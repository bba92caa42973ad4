// What can be set on an Apogee interface: a table for each model, with a row for each setting. The row says which
// property of the driver has it, on which side and for how many channels, and how the driver's numbers are meant.
// Panels and files know settings only by their names:
//
//     const auto* gain = apogee::find(apogee::Model::Ensemble, "InputsAnalogGainOnChannel");
//     apogee::write(device, *gain, 40, 2);                        // 40 dB for the third input
//
// A new setting is a new row. Any thread but those that play.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "platform/audio/AudioDevice.h"

namespace apogee {

// With the numbers that the audio engine has for them. The Symphony has no settings here.
enum class Model : int8_t { None, Ensemble, Duet, Symphony, One, GiO };

// How the driver's number is meant.
enum class Number : uint8_t {
    Plain,
    Flag,      // whatever is not 0 is 1
    Opposite,  // 1 for 0
    Level,     // decibels up to 0, of which the driver has the attenuation
    Position   // one of a list, below
};

// A position in a list that the user chooses from. What is not in the list is position 0.
struct Position {
    int32_t index;
    int32_t value;
    AudioSide side = AudioSide::Output;  // where it is written
};

struct Property {
    std::string_view name;  // of the setting; those of channels end in "OnChannel", which the channel's number follows
    uint32_t code = 0;
    uint32_t codeForNone = 0;  // where another property takes the number 0
    AudioSide written = AudioSide::Input;
    AudioSide read = written;
    AudioSide heard = AudioSide::Input;  // where the driver tells of changes
    int32_t numChannels = 0;             // 0: the whole unit has one
    Number number = Number::Plain;
    int32_t minimum = 0;  // what panels and files may ask for
    int32_t maximum = 1;
    std::span<const Position> positions = {};
    // For settings that are not one number of the maker's own.
    std::optional<int32_t> (*readOther)(const AudioDevice&) = nullptr;
    bool (*writeOther)(AudioDevice&, int32_t) = nullptr;
    bool isCommand = false;    // can only be written
    bool hasTwoSides = false;  // a change is read on the side that tells of it

    bool accepts(int32_t value) const { return value >= minimum && value <= maximum; }
    int32_t clamp(int32_t value) const { return std::clamp(value, minimum, maximum); }
};

std::span<const Property> properties(Model model);
// Null when there is none of that name.
const Property* find(Model model, std::string_view name);
// The setting that an event is about, or null. All settings of channels give their row.
const Property* find(Model model, const AudioEvent& event);

// Channels count from 0. None when the driver does not say.
std::optional<int32_t> read(const AudioDevice& device, const Property& property, int channel = 0);
// After an event that is about the property.
std::optional<int32_t> readChange(const AudioDevice& device, const Property& property, const AudioEvent& event);
bool write(AudioDevice& device, const Property& property, int32_t value, int channel = 0);

// A property of the driver as a number.
std::optional<int32_t> readNumber(
    const AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel = {});
bool writeNumber(AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel, int32_t value);

// The least and the most gain of a preamp, in decibels.
std::optional<AudioRange<double>> gainRange(const AudioDevice& device, int channel);

}  // namespace apogee
