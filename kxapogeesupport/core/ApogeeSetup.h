// The connected Apogee interfaces of one model. A unit is the place of one among them, in the system's order; it is
// valid until updateDeviceList().
//
//     ApogeeSetup duets(apogee::Model::Duet, [](const AudioEvent& event) { ... });
//     if (duets.numberOfApogees() > 0)
//         duets.setValue("Mute", 1, 0);
//
// Units that have been pulled out read as none, and nothing is written to them. Main thread.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "kxapogeesupport/core/ApogeeProperties.h"

class ApogeeSetup {
public:
    // Calls `hear` on the main thread, some time after each change of a device, also for changes that were made here,
    // and after each change of the system's list; no call comes after the object's end.
    explicit ApogeeSetup(apogee::Model model, std::function<void(const AudioEvent&)> hear = {});

    // Whether the device is one of that model.
    static bool apogeeIsValid(const AudioDevice& device, apogee::Model model);

    apogee::Model model() const { return m_model; }
    const std::vector<AudioDeviceId>& updateDeviceList();
    const std::vector<AudioDeviceId>& deviceList() const { return m_devices; }
    int numberOfApogees() const { return int(m_devices.size()); }
    int unitOfDevice(AudioDeviceId id) const;  // -1 for none
    // Null when it has gone.
    std::shared_ptr<AudioDevice> device(int unit) const;
    std::string nameOfUnit(int unit) const;

    // Settings by the names of ApogeeProperties.h.
    std::optional<int32_t> value(std::string_view setting, int unit, int channel = 0) const;
    bool setValue(std::string_view setting, int32_t value, int unit, int channel = 0);
    std::vector<std::string> clockSourcesOfUnit(int unit) const;

private:
    const apogee::Model m_model;
    std::vector<AudioDeviceId> m_devices;
    std::shared_ptr<const std::function<void(const AudioEvent&)>> m_hear;  // calls that are under way hold it weakly
    std::shared_ptr<void> m_listener;
};
