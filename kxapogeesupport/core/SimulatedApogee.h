// An Apogee interface that is not there: it keeps what is set, and tells of it, as the real ones do. Tests turn its
// knobs with setMakersProperty() and the like.
//
// The program lists such interfaces when the setting "simulatedInterfaces" names them. To try the setup panels, put
// this into ~/.config/Corvina/Settings.plist while the program does not run:
//
//     <key>simulatedInterfaces</key> <string>Ensemble, Ensemble</string>
//
// There are "Ensemble", "Duet", "ONE" and "GiO". They play as the null device does. From any thread.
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
    // `number` tells several of one model apart, and stands behind the names of all but the first.
    explicit SimulatedDevice(Model model, int number = 1);

    std::string name() const override { return m_name; }
    std::string uniqueId() const override { return "simulated " + m_name; }
    std::optional<std::string> manufacturer() const override { return "Apogee Electronics"; }
    std::optional<uint32_t> transport() const override;

    // The ONE hears one channel or two.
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
    // False for a property that the model does not have.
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

// Lists the interfaces that the setting names.
void addSimulatedDevices(AudioDevices& devices);

}  // namespace apogee
