/*
 * Translates between named settings of two audio interfaces and the numbers that their driver
 * keeps under four-letter codes. A table for each model says where a setting is read, written and
 * reported, and how its number is converted; settings that need more have functions of their own.
 * read() and write() go by such an entry, which find() gets from a name or from an event of the
 * device. Raw data passes through readData() and writeData(), while gain, mute and the list of
 * clock sources come from AudioDevice itself.
 */
#include "kxapogeesupport/core/ApogeeProperties.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/base/Bytes.h"

namespace apogee {

using bytes::fourCC;

namespace {

constexpr auto kInput = AudioSide::Input;
constexpr auto kOutput = AudioSide::Output;

// Takes the first bytes of the property as a T in the machine's own byte order. Null if there is
// no data or less than a T; further bytes are ignored. T must be trivially copyable for memcpy.
template <typename T>
std::optional<T> readData(const AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel)
{
    const auto data = device.makersProperty(code, side, channel);
    if (!data || data->size() < sizeof(T))
        return std::nullopt;
    T value;
    std::memcpy(&value, data->data(), sizeof value);
    return value;
}

// The counterpart of readData(). The type decides how many bytes are sent: four for int32_t, but
// only one for a bool, which is why flags go through writeNumber().
template <typename T>
bool writeData(AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel, const T& value)
{
    std::array<uint8_t, sizeof value> data;
    std::memcpy(data.data(), &value, sizeof value);
    return device.setMakersProperty(code, side, channel, data);
}

// ---- Positions in lists --------------------------------------------------------------------------------------------

constexpr Position kDither[] {{2, 1, kInput}, {3, 3, kInput}, {4, 5, kInput}, {5, 7, kInput}, {7, 9, kInput},
    {8, 11, kInput}, {9, 13, kInput}, {10, 15, kInput}, {11, 17}, {12, 19}, {13, 21}, {14, 23}, {16, 25, kInput},
    {17, 27}};
// An entry holds the setting's index, the driver's number and the side that write() uses. The
// indexes have gaps, here 6 and 11, so an index must be looked up and not used as a place in the
// list. Index 7, for instance, stands for the driver's 11, and 12 for its 9.
constexpr Position kHeadphoneSource[] {{2, 1}, {3, 3}, {4, 5}, {5, 7}, {7, 11}, {8, 13}, {9, 15}, {10, 17}, {12, 9}};
constexpr Position kMainFormat[] {{1, 2}, {2, 6}, {3, 8}};
constexpr Position kRateConverter[] {{2, 9, kInput}, {3, 11, kInput}, {4, 27}, {5, 29}};
constexpr Position kRate[] {{0, 44100}, {1, 48000}, {2, 88200}, {3, 96000}, {4, 176400}, {5, 192000}};

// ---- Settings that are not one number ------------------------------------------------------------------------------

// What the front panel's meters show: 0: nothing; 2 and 3: one of the two sides.
std::optional<int32_t> readMeters(const AudioDevice& device)
{
    // Two properties make one setting: AEme says whether the meters are on, AEmi what they show.
    // When they are off, the 0 is returned and AEmi is not asked.
    const auto isOn = readNumber(device, fourCC("AEme"), kInput);
    if (!isOn || *isOn == 0)
        return isOn;
    const auto content = readNumber(device, fourCC("AEmi"), kInput);
    return content ? std::optional(*content != 0 ? 2 : 3) : std::nullopt;
}

// Accepts 0, 2 and 3, and refuses others without writing. The switch is written first, and AEmi
// only if that succeeds and the meters are on: 3 writes 1 to AEme and then 0 to AEmi, while 0
// leaves AEmi as it was.
bool writeMeters(AudioDevice& device, int32_t index)
{
    const bool isOn = index == 2 || index == 3;
    return (isOn || index == 0) && writeNumber(device, fourCC("AEme"), kInput, {}, isOn)
        && (!isOn || writeNumber(device, fourCC("AEmi"), kInput, {}, index == 2));
}

// The setting is a place in the device's list of clock sources, so it means the same only while
// that list stays the same. Null without sources; 0 if the current source is not listed.
std::optional<int32_t> readClock(const AudioDevice& device)
{
    const auto sources = device.clockSources();
    if (sources.empty())
        return std::nullopt;
    const auto current = std::ranges::find(sources, device.clockSource(), &AudioSource::code);
    return current == sources.end() ? 0 : int32_t(current - sources.begin());
}

// Sends the code of the source at that place, not the index. False for an index outside the list.
bool writeClock(AudioDevice& device, int32_t index)
{
    const auto sources = device.clockSources();
    return index >= 0 && size_t(index) < sources.size()
        && writeNumber(device, fourCC("AEck"), kInput, {}, int32_t(sources[size_t(index)].code));
}

// The Duet's main level is the device's ordinary output gain in decibels, without the change of
// sign that Number::Level makes.
bool writeMainLevel(AudioDevice& device, int32_t decibels) { return device.setGain(kOutput, {}, float(decibels)); }

std::optional<int32_t> readMainLevel(const AudioDevice& device)
{
    const auto gain = device.gain(kOutput, {});
    // The conversion cuts off the fraction towards zero, so -12.5 reads as -12.
    return gain ? std::optional(int32_t(*gain)) : std::nullopt;
}

bool writeMute(AudioDevice& device, int32_t isMuted) { return device.setMuted(kOutput, isMuted != 0); }

std::optional<int32_t> readMute(const AudioDevice& device)
{
    const auto isMuted = device.isMuted(kOutput);
    return isMuted ? std::optional<int32_t>(*isMuted) : std::nullopt;
}

// What a press of the encoder mutes: the main output, the headphones, both, or one after the other.
using MutePattern = std::array<int32_t, 4>;
// The place in this list is the setting's value, so {1, 0, 0, 1} is 3, and the order must stay.
// The four numbers are sent and read as one block of 16 bytes.
constexpr std::array<MutePattern, 4> kMutePatterns {{{1, 0, 0, 0}, {0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 1}}};

std::optional<int32_t> readMuteBehavior(const AudioDevice& device)
{
    const auto pattern = readData<MutePattern>(device, fourCC("AEmc"), kOutput, {});
    if (!pattern)
        return std::nullopt;
    const auto known = std::ranges::find(kMutePatterns, *pattern);
    // -1 tells a pattern that is not in the list from a failed read, which gives null.
    // writeMuteBehavior() refuses it.
    return known == kMutePatterns.end() ? -1 : int32_t(known - kMutePatterns.begin());
}

bool writeMuteBehavior(AudioDevice& device, int32_t index)
{
    return index >= 0 && size_t(index) < kMutePatterns.size()
        && writeData(device, fourCC("AEmc"), kOutput, {}, kMutePatterns[size_t(index)]);
}

// Whether the gains of a Duet's two preamps are linked. The driver has a flag for each preamp.
std::optional<int32_t> readGroup(const AudioDevice& device)
{
    const auto first = readNumber(device, fourCC("AEgp"), kInput, 0);
    const auto second = readNumber(device, fourCC("AEgp"), kInput, 1);
    if (!first || !second)
        return std::nullopt;
    // Linked only if both flags are set; if either is 0, so is the result.
    return *second != 0 ? *first : 0;
}

bool writeGroup(AudioDevice& device, int32_t isGrouped)
{
    // The second flag is written even if the first fails, so the first result stands at the end,
    // where it cannot cut the second write short.
    const bool first = writeNumber(device, fourCC("AEgp"), kInput, 0, isGrouped != 0);
    return writeNumber(device, fourCC("AEgp"), kInput, 1, isGrouped != 0) && first;
}

// Written for the whole output, but read from its first channel.
std::optional<int32_t> readOutputType(const AudioDevice& device)
{
    return readNumber(device, fourCC("AErl"), kOutput, 0);
}

bool writeOutputType(AudioDevice& device, int32_t type)
{
    return writeNumber(device, fourCC("AErl"), kOutput, {}, type);
}

// ---- The tables ----------------------------------------------------------------------------------------------------

constexpr Property kEnsemble[] {
    {.name = "UnitIdentify", .code = fourCC("AEbb")},
    {.name = "Identification", .code = fourCC("AEbb"), .written = kOutput, .isCommand = true},
    {.name = "Reset", .code = fourCC("AErs"), .written = kOutput, .isCommand = true},
    {.name = "GeneralCDMode", .code = fourCC("AEcd")},
    {.name = "GeneralHoldOverloads", .code = fourCC("AEoe"), .number = Number::Flag},
    {.name = "GeneralClearOvers", .code = fourCC("AEoc"), .isCommand = true},
    {.name = "GeneralMeterDisplaySelect",
        .code = fourCC("AEmi"),
        .maximum = 3,
        .readOther = readMeters,
        .writeOther = writeMeters},
    {.name = "GeneralClockSelect",
        .code = fourCC("csrc"),
        .heard = kOutput,
        .maximum = 255,
        .readOther = readClock,
        .writeOther = writeClock},
    {.name = "GeneralDitherUV22HRSelect",
        .code = fourCC("AEua"),
        .read = kOutput,
        .number = Number::Position,
        .maximum = 17,
        .positions = kDither,
        .hasTwoSides = true},
    {.name = "GeneralOpticalInFormatSelect", .code = fourCC("AEoi"), .maximum = 7},
    {.name = "GeneralOpticalOutFormatSelect", .code = fourCC("AEoo"), .written = kOutput, .maximum = 7},
    {.name = "GeneralSampleRateConversionSelect",
        .code = fourCC("AEca"),
        .read = kOutput,
        .number = Number::Position,
        .maximum = 5,
        .positions = kRateConverter},
    {.name = "GeneralSampleRateSelect",
        .code = fourCC("AEco"),
        .written = kOutput,
        .number = Number::Position,
        .maximum = 5,
        .positions = kRate},
    {.name = "LoopSyncDisable", .code = fourCC("AEle"), .number = Number::Opposite},
    {.name = "LoopSyncMasterSelect", .code = fourCC("AElm"), .written = kOutput, .maximum = 255, .isCommand = true},
    {.name = "InputsAnalogSoftLimitOnChannel", .code = fourCC("AEsl"), .numChannels = 8},
    {.name = "InputsAnalogGainSelectOnChannel", .code = fourCC("AErl"), .numChannels = 8, .number = Number::Flag},
    {.name = "InputsAnalogGainOnChannel", .code = fourCC("AEmg"), .numChannels = 4, .maximum = 75},
    {.name = "InputsAnalogMicLineSelectOnChannel", .code = fourCC("AEml"), .numChannels = 4, .number = Number::Flag},
    {.name = "InputsAnalogGroupSelectOnChannel", .code = fourCC("AEgp"), .numChannels = 4, .maximum = 4},
    {.name = "InputsAnalogPhaseInvertOnChannel", .code = fourCC("AEre"), .numChannels = 4},
    {.name = "InputsAnalogPhantomPowerOnChannel", .code = fourCC("AEph"), .numChannels = 4},
    {.name = "OutputsAnalogLineGainSelectOnChannel",
        .code = fourCC("AErl"),
        .written = kOutput,
        .heard = kOutput,
        .numChannels = 8,
        .maximum = 7},
    {.name = "OutputsAnalogGroupSelectOnChannel",
        .code = fourCC("AEgp"),
        .codeForNone = fourCC("AEgm"),
        .written = kOutput,
        .numChannels = 8,
        .maximum = 4,
        .isCommand = true},
    {.name = "OutputsHeadphone0Level", .code = fourCC("AEl1"), .number = Number::Level, .minimum = -128, .maximum = 0},
    {.name = "OutputsHeadphone0SourceSelect",
        .code = fourCC("AEh1"),
        .written = kOutput,
        .number = Number::Position,
        .maximum = 12,
        .positions = kHeadphoneSource},
    {.name = "OutputsHeadphone1Level", .code = fourCC("AEl2"), .number = Number::Level, .minimum = -128, .maximum = 0},
    {.name = "OutputsHeadphone1SourceSelect",
        .code = fourCC("AEh2"),
        .written = kOutput,
        .number = Number::Position,
        .maximum = 12,
        .positions = kHeadphoneSource},
    {.name = "OutputsMainFormatSelect",
        .code = fourCC("AEog"),
        .written = kOutput,
        .number = Number::Position,
        .maximum = 3,
        .positions = kMainFormat},
    {.name = "OutputsMainLevel",
        .code = fourCC("AEl3"),
        .read = kOutput,
        .number = Number::Level,
        .minimum = -128,
        .maximum = 0},
};

// Names shared with the Ensemble may work differently: here GeneralMeterDisplaySelect is one plain
// number. Two entries use the code AErl, and only the side in "heard" tells them apart when an
// event comes.
constexpr Property kDuet[] {
    {.name = "GeneralHoldOverloads", .code = fourCC("AEoe"), .heard = kOutput, .number = Number::Flag},
    {.name = "LimitedGainRange", .code = fourCC("AElg")},
    {.name = "GeneralMeterDisplaySelect", .code = fourCC("AEmi")},
    {.name = "InputsAnalogPreAmpsGroupInputs",
        .code = fourCC("AEgp"),
        .readOther = readGroup,
        .writeOther = writeGroup},
    {.name = "InputsAnalogGainSelectOnChannel", .code = fourCC("AErl"), .numChannels = 2, .maximum = 2},
    {.name = "InputsAnalogGainOnChannel", .code = fourCC("AEmg"), .numChannels = 2, .maximum = 75},
    {.name = "InputsAnalogMicLineSelectOnChannel", .code = fourCC("AEml"), .numChannels = 2, .number = Number::Flag},
    {.name = "InputsAnalogXLRInstrumentSelectOnChannel", .code = fourCC("AEhi"), .numChannels = 2, .maximum = 2},
    {.name = "InputsAnalogPhaseInvertOnChannel", .code = fourCC("AEre"), .numChannels = 2},
    {.name = "InputsAnalogPhantomPowerOnChannel", .code = fourCC("AEph"), .numChannels = 2},
    {.name = "OutputsMainLevel",
        .code = fourCC("vold"),
        .heard = kOutput,
        .minimum = -60,
        .maximum = 0,
        .readOther = readMainLevel,
        .writeOther = writeMainLevel},
    {.name = "OutputsAnalogLineGainSelectOnMainChannel",
        .code = fourCC("AErl"),
        .heard = kOutput,
        .maximum = 2,
        .readOther = readOutputType,
        .writeOther = writeOutputType},
    {.name = "Mute", .code = fourCC("mute"), .heard = kOutput, .readOther = readMute, .writeOther = writeMute},
    {.name = "MuteBehavior",
        .code = fourCC("AEmc"),
        .heard = kOutput,
        .maximum = 3,
        .readOther = readMuteBehavior,
        .writeOther = writeMuteBehavior},
};

// Turns the driver's number into the setting; write() does the reverse and has to match. A Level
// of 20 in the driver is -20 here, and an Opposite of 1 is 0. A number that is missing from the
// positions reads as 0.
int32_t settingOf(const Property& property, int32_t value)
{
    switch (property.number) {
    case Number::Plain: return value;
    case Number::Flag: return value != 0;
    case Number::Opposite: return value == 0;
    case Number::Level: return -value;
    case Number::Position: break;
    }
    const auto position = std::ranges::find(property.positions, value, &Position::value);
    return position == property.positions.end() ? 0 : position->index;
}

}  // namespace

// A model without a table gives an empty span, so both find() return null for it.
std::span<const Property> properties(Model model)
{
    return model == Model::Ensemble ? std::span<const Property>(kEnsemble)
        : model == Model::Duet      ? std::span<const Property>(kDuet)
                                    : std::span<const Property>();
}

const Property* find(Model model, std::string_view name)
{
    const auto all = properties(model);
    const auto found = std::ranges::find(all, name, &Property::name);
    return found == all.end() ? nullptr : &*found;
}

const Property* find(Model model, const AudioEvent& event)
{
    // Changes of the meters are reported through two properties.
    const auto code = event.property == AudioProperty(fourCC("AEme")) ? fourCC("AEmi") : uint32_t(event.property);
    const auto all = properties(model);
    // Commands are left out, since they have no value to read and may share a code: on the
    // Ensemble, AEbb belongs to both UnitIdentify and Identification.
    const auto found = std::ranges::find_if(
        all, [&](const Property& each) { return each.code == code && each.heard == event.side && !each.isCommand; });
    if (found == all.end())
        return nullptr;
    const bool isForUnit = found->numChannels == 0;
    // A setting with channels needs an event that names one of them: with 4 channels, 0 to 3 pass,
    // while 4 or no channel gives null.
    return isForUnit || (event.channel && *event.channel < uint32_t(found->numChannels)) ? &*found : nullptr;
}

// Gives the new value after an event. For a setting with two sides, read() would look only at the
// side in its entry and miss a change on the other, so the number comes from the side that the
// event names.
std::optional<int32_t> readChange(const AudioDevice& device, const Property& property, const AudioEvent& event)
{
    if (!property.hasTwoSides)
        return read(device, property, int(event.channel.value_or(0)));
    const auto value = readNumber(device, property.code, event.side);
    return value ? std::optional(settingOf(property, *value)) : std::nullopt;
}

// Null for a command and for a failed read. The channel counts only for entries with channels;
// functions in readOther never get it.
std::optional<int32_t> read(const AudioDevice& device, const Property& property, int channel)
{
    if (property.isCommand)
        return std::nullopt;
    if (property.readOther)
        return property.readOther(device);
    const auto element = property.numChannels > 0 ? std::optional(uint32_t(channel)) : std::nullopt;
    const auto value = readNumber(device, property.code, property.read, element);
    return value ? std::optional(settingOf(property, *value)) : std::nullopt;
}

// The counterpart of read(), with the conversions of settingOf() turned round. The value is not
// compared with the entry's minimum and maximum here.
bool write(AudioDevice& device, const Property& property, int32_t value, int channel)
{
    if (property.writeOther)
        return property.writeOther(device, value);
    auto side = property.written;
    switch (property.number) {
    case Number::Plain:
    case Number::Flag: break;
    case Number::Opposite: value = value == 0; break;
    case Number::Level: value = -value; break;
    // The entry gives the side as well as the number and so overrides "written". In kDither, 2
    // becomes 1 on the input side; an index without an entry, such as 6, becomes 0 on the output
    // side.
    case Number::Position: {
        const auto position = std::ranges::find(property.positions, value, &Position::index);
        value = position == property.positions.end() ? 0 : position->value;
        side = position == property.positions.end() ? AudioSide::Output : position->side;
    }
    }
    const auto element = property.numChannels > 0 ? std::optional(uint32_t(channel)) : std::nullopt;
    // A setting can have another property for "none": OutputsAnalogGroupSelectOnChannel sends 1 to
    // 4 to AEgp, but 0 to AEgm. The check follows the conversion, so it sees the number as the
    // driver gets it.
    const bool isOther = value == 0 && property.codeForNone != 0;
    return writeNumber(device, isOther ? property.codeForNone : property.code, side, element, value);
}

std::optional<int32_t> readNumber(
    const AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel)
{
    return readData<int32_t>(device, code, side, channel);
}

bool writeNumber(AudioDevice& device, uint32_t code, AudioSide side, std::optional<uint32_t> channel, int32_t value)
{
    return writeData(device, code, side, channel, value);
}

// Reads the range as one block, so AudioRange<double> must have the same layout as the driver's
// data.
std::optional<AudioRange<double>> gainRange(const AudioDevice& device, int channel)
{
    return readData<AudioRange<double>>(device, fourCC("AEgr"), kInput, uint32_t(channel));
}

}  // namespace apogee
