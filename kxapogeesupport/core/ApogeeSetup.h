// The connected Apogee interfaces of one model. Units are numbered from 0 in the system's order; the numbers are valid
// until updateDeviceList().
//
//     ApogeeSetup duets(apogee::Model::Duet, [](const AudioEvent& event) { ... });
//     if (duets.numberOfApogees() > 0)
//         duets.setValue("Mute", 1, 0);
//
// For disconnected units, reads return nullopt or an empty value, and writes fail. Main thread only.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "kxapogeesupport/core/ApogeeProperties.h"

class ApogeeSetup {
public:
    // Calls `hear` on the main thread, shortly after each change of a device (including changes made through this
    // object) and of the device list. Never calls it after the object is destroyed.
    explicit ApogeeSetup(apogee::Model model, std::function<void(const AudioEvent&)> hear = {});

    // Whether the device is one of that model.
    static bool apogeeIsValid(const AudioDevice& device, apogee::Model model);

    apogee::Model model() const { return m_model; }
    const std::vector<AudioDeviceId>& updateDeviceList();
    const std::vector<AudioDeviceId>& deviceList() const { return m_devices; }
    int numberOfApogees() const { return int(m_devices.size()); }
    int unitOfDevice(AudioDeviceId id) const;  // -1 for none
    // Null if the unit was disconnected.
    std::shared_ptr<AudioDevice> device(int unit) const;
    std::string nameOfUnit(int unit) const;

    // For the names of settings see ApogeeProperties.h.
    std::optional<int32_t> value(std::string_view setting, int unit, int channel = 0) const;
    bool setValue(std::string_view setting, int32_t value, int unit, int channel = 0);
    std::vector<std::string> clockSourcesOfUnit(int unit) const;

private:
    const apogee::Model m_model;
    std::vector<AudioDeviceId> m_devices;
    std::shared_ptr<const std::function<void(const AudioEvent&)>> m_hear;  // pending calls only have weak references
    std::shared_ptr<void> m_listener;
};
