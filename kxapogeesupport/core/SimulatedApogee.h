// A simulated Apogee interface: stores settings and reports changes like a real one. Tests operate its controls with
// setMakersProperty() and similar functions.
//
// The program lists the simulated interfaces that the setting "simulatedInterfaces" names. To try the setup panels, add
// this to ~/.config/Corvina/Settings.plist while the program is not running:
//
//     <key>simulatedInterfaces</key> <string>Ensemble, Ensemble</string>
//
// Available are "Ensemble", "Duet", "ONE" and "GiO". They process audio like the null device. Thread-safe.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <tuple>
#include <vector>

#include "kxapogeesupport/core/ApogeeProperties.h"
#include "platform/audio/NullDevice.h"

class AudioDevices;

namespace apogee {

class SimulatedDevice : public NullDevice {
public:
    // `number` distinguishes several interfaces of one model; it is appended to the names of all but the first.
    explicit SimulatedDevice(Model model, int number = 1);

    std::string name() const override { return m_name; }
    std::string uniqueId() const override { return "simulated " + m_name; }
    std::optional<std::string> manufacturer() const override { return "Apogee Electronics"; }
    std::optional<uint32_t> transport() const override;

    // The ONE supports one or two input channels.
    std::vector<AudioFormat> formats(AudioSide side) const override;
    std::optional<AudioFormat> format(AudioSide side) const override;
    bool setFormat(AudioSide side, const AudioFormat& format) override;

    std::optional<AudioRange<double>> decibels(AudioSide side, std::optional<uint32_t> channel) const override;
    std::optional<float> gain(AudioSide side, std::optional<uint32_t> channel) const override;
    bool setGain(AudioSide side, std::optional<uint32_t> channel, float decibels) override;
    std::optional<bool> isMuted(AudioSide side) const override;
    bool setMuted(AudioSide side, bool isMuted) override;
    std::optional<uint32_t> dataSource(AudioSide side) const override;
    std::vector<AudioSource> dataSources(AudioSide side) const override;
    bool setDataSource(AudioSide side, uint32_t code) override;
    std::optional<uint32_t> clockSource() const override;
    std::vector<AudioSource> clockSources() const override;

    std::optional<std::vector<uint8_t>> makersProperty(
        uint32_t code, AudioSide side, std::optional<uint32_t> channel) const override;
    // Returns false if the model does not have this property.
    bool setMakersProperty(
        uint32_t code, AudioSide side, std::optional<uint32_t> channel, std::span<const uint8_t> data) override;

private:
    using Place = std::tuple<uint32_t, AudioSide, std::optional<uint32_t>>;
    Place placeOf(uint32_t code, AudioSide side, std::optional<uint32_t> channel) const;
    void fill();

    const Model m_model;
    const std::string m_name;
    mutable std::mutex m_mutex;
    std::map<Place, std::vector<uint8_t>> m_properties;
    std::map<std::pair<AudioSide, std::optional<uint32_t>>, float> m_gains;
    std::map<AudioSide, uint32_t> m_sources;
    uint32_t m_clock = 0;
    uint32_t m_inputChannels = 2;
    bool m_isMuted = false;
};

// Adds the interfaces that the setting names to the list.
void addSimulatedDevices(AudioDevices& devices);

}  // namespace apogee
