/*
 * Resolves a unit number to a device id in a stored list, then the id to a device, and a setting's
 * name to a row of the model's table, before handing both to apogee::read() or apogee::write(). No
 * device is kept between calls, so one that has gone is noticed at the next access. Events do not
 * refresh the list; a listener that wants new units must call updateDeviceList().
 */
#include "kxapogeesupport/core/ApogeeSetup.h"

#include <algorithm>

#include "platform/audio/AudioDevices.h"
#include "platform/base/MainThread.h"

ApogeeSetup::ApogeeSetup(apogee::Model model, std::function<void(const AudioEvent&)> hear)
    : m_model(model), m_hear(std::make_shared<const std::function<void(const AudioEvent&)>>(std::move(hear)))
{
    updateDeviceList();
    auto* devices = AudioDevices::current();
    if (!devices || !*m_hear)
        return;
    // Do not block the notifying thread: the end of listening may wait for it.
    m_listener = devices->listen([weak = std::weak_ptr(m_hear)](const AudioEvent& event) {
        // The weak reference is locked when the call runs, not when it is queued, so an event
        // still pending when the object is destroyed finds null and is dropped.
        callOnMainThread([weak, event] {
            if (const auto hear = weak.lock())
                (*hear)(event);
        });
    });
}

bool ApogeeSetup::apogeeIsValid(const AudioDevice& device, apogee::Model model)
{
    // A device that reports no manufacturer counts as an empty string and is rejected. The name
    // tests below are case-sensitive, and "Duet 2" still matches Duet.
    if (device.manufacturer().value_or("").find("Apogee") == std::string::npos)
        return false;
    const auto name = device.name();
    switch (model) {
    case apogee::Model::Ensemble: return name.starts_with("Ensemble");
    case apogee::Model::Duet: return name.starts_with("Duet");
    case apogee::Model::One: return name.find("ONE") != std::string::npos;
    case apogee::Model::GiO: return name.find("GiO") != std::string::npos;
    case apogee::Model::None:
    case apogee::Model::Symphony: break;
    }
    return false;
}

const std::vector<AudioDeviceId>& ApogeeSetup::updateDeviceList()
{
    // Without a current AudioDevices the list stays empty, so all units disappear.
    m_devices.clear();
    if (const auto* devices = AudioDevices::current()) {
        for (const auto& device : devices->devices()) {
            if (apogeeIsValid(*device, m_model))
                m_devices.push_back(device->id());
        }
    }
    return m_devices;
}

int ApogeeSetup::unitOfDevice(AudioDeviceId id) const
{
    const auto found = std::ranges::find(m_devices, id);
    return found == m_devices.end() ? -1 : int(found - m_devices.begin());
}

std::shared_ptr<AudioDevice> ApogeeSetup::device(int unit) const
{
    const auto* devices = AudioDevices::current();
    // The range check comes before the cast, as -1 from unitOfDevice() would become a huge index.
    return devices && unit >= 0 && unit < numberOfApogees() ? devices->find(m_devices[size_t(unit)]) : nullptr;
}

std::string ApogeeSetup::nameOfUnit(int unit) const
{
    const auto found = device(unit);
    return found ? found->name() : std::string();
}

std::optional<int32_t> ApogeeSetup::value(std::string_view setting, int unit, int channel) const
{
    const auto found = device(unit);
    const auto* property = apogee::find(m_model, setting);
    return found && property ? apogee::read(*found, *property, channel) : std::nullopt;
}

bool ApogeeSetup::setValue(std::string_view setting, int32_t value, int unit, int channel)
{
    const auto found = device(unit);
    const auto* property = apogee::find(m_model, setting);
    return found && property && apogee::write(*found, *property, value, channel);
}

std::vector<std::string> ApogeeSetup::clockSourcesOfUnit(int unit) const
{
    std::vector<std::string> names;
    if (const auto found = device(unit)) {
        for (const auto& source : found->clockSources())
            names.push_back(source.name);
    }
    return names;
}
