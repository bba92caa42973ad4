/*
 * Simulates Apogee interfaces in memory. fill() gives each device its starting gains, sources,
 * clock and driver properties, the latter mostly from the same table that the settings are read
 * through. An entry's presence in these maps also says that the device has that control, so
 * getters return nullopt and setters fail where there is none. Setters check the request first,
 * change the state under m_mutex, and announce the change after releasing it.
 * addSimulatedDevices() creates the devices from a comma-separated setting.
 */
#include "kxapogeesupport/core/SimulatedApogee.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <sstream>

#include "platform/audio/AudioDevices.h"
#include "platform/base/Bytes.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace apogee {

using bytes::fourCC;

namespace {

constexpr std::array<std::pair<Model, const char*>, 4> kNames {
    {{Model::Ensemble, "Ensemble"}, {Model::Duet, "Duet"}, {Model::One, "ONE"}, {Model::GiO, "GiO"}}};

// The model must be in kNames, because the search result is used unchecked. The first unit has the
// plain name and later ones a number: Duet with 1 gives "Duet", with 2 gives "Duet 2". Both forms
// pass ApogeeSetup::apogeeIsValid().
std::string nameOf(Model model, int number)
{
    const auto* name = std::ranges::find(kNames, model, &std::pair<Model, const char*>::first);
    return std::string(name->second) + (number > 1 ? " " + std::to_string(number) : "");
}

}  // namespace

SimulatedDevice::SimulatedDevice(Model model, int number) : m_model(model), m_name(nameOf(model, number)) { fill(); }

// Sets factory defaults, with safe gains.
void SimulatedDevice::fill()
{
    m_inputChannels = m_model == Model::One ? 1 : 2;
    // These keys decide which gain controls exist, since setGain() refuses a key that is not here.
    // One has a gain for the whole input and one for each of two channels, GiO just the whole
    // input, Duet just the output. Ensemble has none here; its gains are driver properties.
    if (m_model == Model::One || m_model == Model::GiO) {
        m_gains = {{{AudioSide::Input, {}}, 20.0F}, {{AudioSide::Output, {}}, -20.0F}};
        if (m_model == Model::One) {
            m_gains[{AudioSide::Input, 0}] = 20;
            m_gains[{AudioSide::Input, 1}] = 20;
        }
    }
    if (m_model == Model::Duet)
        m_gains[{AudioSide::Output, {}}] = -20;
    // The first source offered is the selected one, so the order in dataSources() sets the
    // default. A model without sources gets no entry, and dataSource() then returns nullopt.
    for (const auto side : {AudioSide::Input, AudioSide::Output}) {
        if (const auto sources = dataSources(side); !sources.empty())
            m_sources[side] = sources.front().code;
    }
    if (const auto clocks = clockSources(); !clocks.empty())
        m_clock = clocks.front().code;

    // Stores the raw bytes of the value. Their number matters, as setMakersProperty() accepts only
    // data of the same size: 4 bytes for an int32_t, 16 for two doubles.
    const auto set = [this](uint32_t code, AudioSide side, std::optional<uint32_t> channel, auto value) {
        const auto* first = reinterpret_cast<const uint8_t*>(&value);
        m_properties[placeOf(code, side, channel)] = {first, first + sizeof value};
    };
    for (const auto& property : properties(m_model)) {
        // A row with 0 channels still needs one pass, which stores a single value without a
        // channel.
        for (int channel = 0; channel < std::max(property.numChannels, 1); ++channel) {
            const auto element = property.numChannels > 0 ? std::optional(uint32_t(channel)) : std::nullopt;
            // These are the driver's values, not those a panel sees. A Level of 20 is an
            // attenuation and reads as -20 dB; an Opposite row holds 1, which reads as 0.
            // Everything else but the gain starts at 0.
            const int value = property.number == Number::Level ? 20
                : property.code == fourCC("AEmg")              ? 30  // gain
                                                               : property.number == Number::Opposite;
            for (const auto side : {property.written, property.read})
                set(property.code, side, element, int32_t(value));
            // Writing 0 to such a setting goes to this second property, which would fail if it had
            // no entry.
            if (property.codeForNone != 0)
                set(property.codeForNone, property.written, element, int32_t(0));
        }
    }
    // Settings that are not one number: see their functions in ApogeeProperties.cpp.
    if (m_model == Model::Ensemble) {
        set(fourCC("AEme"), AudioSide::Input, {}, int32_t(0));  // whether the meters are on
        set(fourCC("AEmi"), AudioSide::Input, {}, int32_t(0));  // whether they show the inputs
        set(fourCC("AEck"), AudioSide::Input, {}, int32_t(0));  // clock
    }
    // These follow the loop, so they replace whatever a table row has stored in the same place,
    // including its size.
    if (m_model == Model::Duet) {
        set(fourCC("AEmc"), AudioSide::Output, {}, std::array<int32_t, 4> {1, 0, 0, 0});  // mute behaviour
        set(fourCC("AErl"), AudioSide::Output, {}, int32_t(1));                           // type of the outputs
        for (uint32_t channel = 0; channel < 2; ++channel) {
            set(fourCC("AEgp"), AudioSide::Input, channel, int32_t(0));                      // group
            set(fourCC("AEhi"), AudioSide::Input, channel, int32_t(2));                      // XLR or instrument
            set(fourCC("AEml"), AudioSide::Input, channel, int32_t(1));                      // microphone or line
            set(fourCC("AEgr"), AudioSide::Input, channel, std::array<double, 2> {10, 75});  // range of the gain, in dB
        }
    }
}

std::optional<uint32_t> SimulatedDevice::transport() const { return fourCC("1394"); }

// ---- Formats -------------------------------------------------------------------------------------------------------

std::vector<AudioFormat> SimulatedDevice::formats(AudioSide side) const
{
    auto formats = NullDevice::formats(side);
    if (side == AudioSide::Output || (m_model != Model::One && m_model != Model::GiO))
        return formats;
    // The mono formats are copies of the base formats with one channel. GiO offers only these for
    // input, while One offers them ahead of the base formats, so setFormat() accepts both there.
    auto mono = formats;
    for (auto& format : mono)
        format.channels = 1;
    if (m_model == Model::GiO)
        return mono;
    formats.insert(formats.begin(), mono.begin(), mono.end());
    return formats;
}

std::optional<AudioFormat> SimulatedDevice::format(AudioSide side) const
{
    auto format = NullDevice::format(side);
    const std::lock_guard lock(m_mutex);
    // GiO is always mono here, whatever m_inputChannels holds; fill() sets that to 2 for it.
    if (format && side == AudioSide::Input)
        format->channels = m_model == Model::GiO ? 1 : m_inputChannels;
    return format;
}

bool SimulatedDevice::setFormat(AudioSide side, const AudioFormat& format)
{
    const auto all = formats(side);
    if (std::ranges::find(all, format) == all.end())
        return false;
    // The lock covers just the channel count and is released before setRate() and announce() run.
    // Output formats change nothing but the rate.
    if (side == AudioSide::Input) {
        const std::lock_guard lock(m_mutex);
        m_inputChannels = format.channels;
    }
    if (format.rate != rate())
        setRate(format.rate);
    announce(AudioProperty::Format, side);
    return true;
}

// ---- Levels and sources --------------------------------------------------------------------------------------------

std::optional<AudioRange<double>> SimulatedDevice::decibels(AudioSide side, std::optional<uint32_t> channel) const
{
    // gain() serves as the test for whether the control exists. It locks m_mutex itself, which is
    // why setGain() asks for the range before taking the lock.
    if (!gain(side, channel))
        return std::nullopt;
    return side == AudioSide::Output ? AudioRange<double> {-64, 0} : AudioRange<double> {0, 63};
}

std::optional<float> SimulatedDevice::gain(AudioSide side, std::optional<uint32_t> channel) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_gains.find({side, channel});
    return found == m_gains.end() ? std::nullopt : std::optional(found->second);
}

bool SimulatedDevice::setGain(AudioSide side, std::optional<uint32_t> channel, float decibels)
{
    const auto range = this->decibels(side, channel);
    if (!range)
        return false;
    {
        const std::lock_guard lock(m_mutex);
        // Values out of range are clamped and still count as success: -80 for an output is stored
        // as -64, and 70 for an input as 63.
        m_gains[{side, channel}] = float(range->clamp(decibels));
    }
    announce(AudioProperty::Gain, side, channel);
    return true;
}

std::optional<bool> SimulatedDevice::isMuted(AudioSide side) const
{
    const std::lock_guard lock(m_mutex);
    return side == AudioSide::Output && m_model != Model::Ensemble ? std::optional(m_isMuted) : std::nullopt;
}

bool SimulatedDevice::setMuted(AudioSide side, bool isMuted)
{
    // This tests whether there is a mute control, not whether it is on: an optional holding false
    // passes. Inputs, and both sides of an Ensemble, have none.
    if (!this->isMuted(side))
        return false;
    {
        const std::lock_guard lock(m_mutex);
        m_isMuted = isMuted;
    }
    announce(AudioProperty::Mute, side);
    return true;
}

std::vector<AudioSource> SimulatedDevice::dataSources(AudioSide side) const
{
    if (m_model != Model::One && m_model != Model::GiO)
        return {};
    if (side == AudioSide::Output)
        return {{fourCC("hdpn"), "Headphones"}, {fourCC("line"), "Line Output"}};
    if (m_model == Model::GiO)
        return {{fourCC("inst"), "Instrument"}};
    return {{fourCC("imic"), "Internal Microphone"}, {fourCC("emic"), "External Microphone"},
        {fourCC("inst"), "Instrument"}};
}

std::optional<uint32_t> SimulatedDevice::dataSource(AudioSide side) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_sources.find(side);
    return found == m_sources.end() ? std::nullopt : std::optional(found->second);
}

bool SimulatedDevice::setDataSource(AudioSide side, uint32_t code)
{
    const auto all = dataSources(side);
    // Only a code offered for this side is accepted, so "imic" works for the input of One but not
    // for GiO.
    if (std::ranges::find(all, code, &AudioSource::code) == all.end())
        return false;
    {
        const std::lock_guard lock(m_mutex);
        m_sources[side] = code;
    }
    announce(AudioProperty::DataSource, side);
    return true;
}

std::vector<AudioSource> SimulatedDevice::clockSources() const
{
    if (m_model != Model::Ensemble)
        return {};
    return {{1, "Internal"}, {2, "Word Clock"}, {3, "Optical"}, {4, "S/PDIF Coaxial"}};
}

std::optional<uint32_t> SimulatedDevice::clockSource() const
{
    const std::lock_guard lock(m_mutex);
    return m_model == Model::Ensemble ? std::optional(m_clock) : std::nullopt;
}

// ---- The maker's properties ----------------------------------------------------------------------------------------

// Properties of the whole unit are the same on both sides. All outputs of a Duet have the same type.
SimulatedDevice::Place SimulatedDevice::placeOf(uint32_t code, AudioSide side, std::optional<uint32_t> channel) const
{
    // Reading, writing and fill() all look up entries through here, so they agree on one key. For
    // "AErl" on a Duet's output, channels 0 and 1 both lead to the entry without a channel.
    // Otherwise, a property without a channel is filed under Input, so asking for "AEck" on the
    // output finds the input's entry. "AEbb" keeps a separate value for each side.
    if (m_model == Model::Duet && code == fourCC("AErl") && side == AudioSide::Output)
        channel.reset();
    else if (!channel && code != fourCC("AEbb"))
        side = AudioSide::Input;
    return {code, side, channel};
}

std::optional<std::vector<uint8_t>> SimulatedDevice::makersProperty(
    uint32_t code, AudioSide side, std::optional<uint32_t> channel) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_properties.find(placeOf(code, side, channel));
    return found == m_properties.end() ? std::nullopt : std::optional(found->second);
}

bool SimulatedDevice::setMakersProperty(
    uint32_t code, AudioSide side, std::optional<uint32_t> channel, std::span<const uint8_t> data)
{
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_properties.find(placeOf(code, side, channel));
        // A write never creates an entry or changes its size; unknown properties and data of
        // another length are refused before anything changes.
        if (found == m_properties.end() || found->second.size() != data.size())
            return false;
        found->second.assign(data.begin(), data.end());
        // A write to this property also changes what clockSource() returns for an Ensemble, hence
        // the additional ClockSource event below.
        if (code == fourCC("AEck"))
            std::memcpy(&m_clock, data.data(), sizeof m_clock);
    }
    if (code == fourCC("AEck"))
        announce(AudioProperty::ClockSource);
    announce(AudioProperty(code), side, channel);
    // A write without a channel is announced on both sides, beginning with the side named by the
    // caller, so listeners get two events for it.
    if (!channel)
        announce(AudioProperty(code), side == AudioSide::Input ? AudioSide::Output : AudioSide::Input);
    return true;
}

void addSimulatedDevices(AudioDevices& devices)
{
    std::istringstream names(settings::value("simulatedInterfaces").toString());
    std::map<Model, int> numbers;
    // Blanks before a name are skipped, but those after it belong to it, and case counts. "Duet,
    // Duet,GiO" yields "Duet", "Duet 2" and "GiO", while "One" is logged as unknown and the loop
    // goes on. An empty setting adds nothing.
    for (std::string name; std::getline(names >> std::ws, name, ',');) {
        const auto* known = std::ranges::find(kNames, name, &std::pair<Model, const char*>::second);
        if (known == kNames.end()) {
            logMessage("There is no simulated interface \"%s\".", name.c_str());
            continue;
        }
        // Each model counts separately from 1. The number is used up even if a device with that
        // unique id is already present and the new one is dropped.
        const auto device = std::make_shared<SimulatedDevice>(known->first, ++numbers[known->first]);
        if (!devices.findUniqueId(device->uniqueId()))
            devices.add(device);
    }
}

}  // namespace apogee
