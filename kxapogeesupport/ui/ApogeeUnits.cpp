/*
 * Keeps one dictionary with the settings of the connected units in step with the hardware and the
 * observers. A request passes from setValueForKey() through accepted() to change(), which stores
 * the number and then sends it. A change made on a unit arrives in hear(), which compares it with
 * the dictionary to recognise the panel's own changes; that is why values are stored before they
 * are sent. Reading a unit fills the dictionary silently, so showUnit() or announceAll() must
 * follow before observers see the result.
 */
#include "kxapogeesupport/ui/ApogeeUnits.h"

#include "platform/audio/AudioDevices.h"

ApogeeUnits::ApogeeUnits(apogee::Model model, const QString& prefix)
    : m_model(model, [this](const AudioEvent& event) { hear(event); }), m_prefix(prefix)
{
    for (int unit = 0; unit < numberOfConnectedUnits(); ++unit)
        readHardwareStates(unit);
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

ApogeeUnits::Setting ApogeeUnits::settingOf(const QString& key) const
{
    const auto name = key.toStdString();
    // A property with several channels is not a setting under its bare name; the key needs the
    // channel digit.
    if (const auto* property = apogee::find(m_model.model(), name))
        return property->numChannels == 0 ? Setting {property} : Setting();
    // Cuts off the last character and takes it as the channel: "InputsAnalogGainOnChannel3" gives
    // the property "InputsAnalogGainOnChannel" and channel 3. A single digit is read, so channels
    // above 9 cannot be addressed this way.
    const auto* property = apogee::find(m_model.model(), std::string_view(name).substr(0, name.size() - !name.empty()));
    const int channel = key.isEmpty() ? -1 : key.back().digitValue();
    return property && channel >= 0 && channel < property->numChannels ? Setting {property, channel} : Setting();
}

std::vector<ApogeeUnits::Setting> ApogeeUnits::settings() const
{
    std::vector<Setting> all;
    for (const auto& property : apogee::properties(m_model.model())) {
        for (int channel = 0; channel < std::max(property.numChannels, 1); ++channel)
            all.push_back({&property, channel});
    }
    return all;
}

QString ApogeeUnits::keyOf(const Setting& setting)
{
    const auto name = QString::fromUtf8(setting.property->name.data(), qsizetype(setting.property->name.size()));
    return setting.property->numChannels > 0 ? name + QString::number(setting.channel) : name;
}

QString ApogeeUnits::storedKey(const QString& key, int unit) const
{
    return m_prefix + QString::number(unit) + '_' + key;
}

bool ApogeeUnits::hasKey(const QString& key) const { return settingOf(key) || derivedKeys().contains(key); }

QVariant ApogeeUnits::valueForKey(const QString& key) const
{
    // Settings come first: a key that is also in derivedKeys(), as the Duet's gains are, still
    // yields its stored value.
    return settingOf(key) ? stored(key, m_activeUnit) : derivedValue(key);
}

bool ApogeeUnits::setValueForKey(const QVariant& value, const QString& key)
{
    const auto setting = settingOf(key);
    // Without a unit nothing is stored or sent, yet the result still tells whether the key is
    // known. Fractions are rounded before they are limited, 2.6 to 3.
    if (setting && m_activeUnit < numberOfConnectedUnits())
        change(key, accepted(setting, qRound(value.toDouble())));
    return bool(setting);
}

QVariant ApogeeUnits::derivedValue(const QString& key) const
{
    return key == "hasUnits" ? QVariant(numberOfConnectedUnits() > 0) : QVariant();
}

// ---- Changes -------------------------------------------------------------------------------------------------------

void ApogeeUnits::store(const QString& key, int value, int unit)
{
    m_prefs[storedKey(key, unit)] = value;
    // Keys refer to the displayed unit, so a change on another one gives observers nothing to
    // update.
    if (unit != m_activeUnit)
        return;
    didChange(key);
    announceDerived();
}

void ApogeeUnits::send(const QString& key, int value, int unit)
{
    const auto setting = settingOf(key);
    m_model.setValue(setting.property->name, value, unit, setting.channel);
}

void ApogeeUnits::change(const QString& key, int value)
{
    store(key, value, m_activeUnit);
    send(key, value, m_activeUnit);
}

void ApogeeUnits::showUnit(int unit)
{
    m_activeUnit = unit;
    m_prefs[storedKey("UnitSelect", unit)] = unit;
    announceAll();
}

void ApogeeUnits::announceAll()
{
    for (const auto& setting : settings())
        didChange(keyOf(setting));
    announceDerived();
}

void ApogeeUnits::announceDerived()
{
    for (const auto& key : derivedKeys())
        didChange(key);
}

// ---- The hardware --------------------------------------------------------------------------------------------------

void ApogeeUnits::readHardwareStates(int unit)
{
    for (const auto& setting : settings()) {
        const auto value = m_model.value(setting.property->name, unit, setting.channel);
        const auto key = storedKey(keyOf(setting), unit);
        // A setting that the unit does not report loses its old entry, so that no outdated value
        // is shown. Commands keep theirs.
        if (value)
            m_prefs[key] = *value;
        else if (!setting.property->isCommand)
            m_prefs.remove(key);
    }
}

void ApogeeUnits::hear(const AudioEvent& event)
{
    if (event.property == AudioProperty::Devices)
        return hardwareChangedCallback();
    const int unit = m_model.unitOfDevice(event.device);
    const auto device = m_model.device(unit);
    const auto* property = apogee::find(m_model.model(), event);
    // Reports are dropped while a setup is being applied, as everything is read again afterwards.
    if (m_isLoading || !device || !property)
        return;
    const Setting setting {property, property->numChannels > 0 ? int(event.channel.value_or(0)) : 0};
    const auto value = apogee::readChange(*device, *property, event);
    const auto key = keyOf(setting);
    // Changes that were made here are reported as well: ignore them.
    if (!value || stored(key, unit) == *value)
        return;
    // Switch first: store() notifies observers for the displayed unit alone.
    if (unit != m_activeUnit)
        showUnit(unit);
    store(key, *value, unit);
}

void ApogeeUnits::hardwareChangedCallback()
{
    const auto before = m_model.deviceList();
    // Without this check, a notification that leaves the list as it was would switch the panel
    // back to the first unit.
    if (m_model.updateDeviceList() == before)
        return;
    for (int unit = 0; unit < numberOfConnectedUnits(); ++unit)
        readHardwareStates(unit);
    showUnit(0);
}
