/*
 * Passes the values of the panel straight to and from the device, without a stored copy. Each
 * getter asks the device anew and falls back to 0, false, -1 or an empty list if there is none or
 * it has no answer. Setters do not notify observers themselves, except for the delayed update
 * after a change of source; otherwise the panel updates when the device reports an event to
 * hear(), which announces all properties together.
 */
#include "kxapogeesupport/ui/OneSettings.h"

#include <QMetaProperty>
#include <algorithm>

OneSettings::OneSettings(apogee::Model model) : m_model(model, [this](const AudioEvent& event) { hear(event); }) {}

void OneSettings::hear(const AudioEvent& event)
{
    if (event.property == AudioProperty::Devices)
        m_model.updateDeviceList();
    else if (m_model.unitOfDevice(event.device) != 0)
        return;
    announceAll();
}

void OneSettings::announceAll()
{
    // Starts at the offset to skip properties inherited from a base class.
    for (int i = staticMetaObject.propertyOffset(); i < staticMetaObject.propertyCount(); ++i)
        didChange(staticMetaObject.property(i).name());
}

// ---- Levels --------------------------------------------------------------------------------------------------------

int OneSettings::gain(AudioSide side, std::optional<uint32_t> channel) const
{
    const auto found = device();
    // The conversion cuts off fractions: 12.7 dB is shown as 12.
    return found ? int(found->gain(side, channel).value_or(0)) : 0;
}

void OneSettings::setGain(AudioSide side, std::optional<uint32_t> channel, int decibels)
{
    // If the device reports 0 to 62, a request for 70 sets 62. Without a known range the limits
    // are 0 and 0, so the request becomes 0.
    const auto [least, most] = range(side, channel);
    if (const auto found = device())
        found->setGain(side, channel, float(std::clamp(decibels, least, most)));
}

std::pair<int, int> OneSettings::range(AudioSide side, std::optional<uint32_t> channel) const
{
    const auto found = device();
    const auto range = found ? found->decibels(side, channel) : std::nullopt;
    // Reversed limits count as no range, because std::clamp() requires the lower one to come
    // first.
    return range && range->minimum <= range->maximum ? std::pair(int(range->minimum), int(range->maximum))
                                                     : std::pair(0, 0);
}

std::pair<int, int> OneSettings::inputRange(int input) const
{
    // The second input is always channel 1, while the channel of the first one is left to
    // firstInput().
    return range(AudioSide::Input, input == 0 ? firstInput() : std::optional(1U));
}

bool OneSettings::isMuted() const
{
    const auto found = device();
    return found && found->isMuted(AudioSide::Output).value_or(false);
}

void OneSettings::setMuted(bool isMuted)
{
    if (const auto found = device())
        found->setMuted(AudioSide::Output, isMuted);
}

// ---- Sources -------------------------------------------------------------------------------------------------------

QStringList OneSettings::sources(AudioSide side) const
{
    QStringList names;
    if (const auto found = device()) {
        for (const auto& source : found->dataSources(side))
            names.append(QString::fromStdString(source.name));
    }
    return names;
}

int OneSettings::source(AudioSide side) const
{
    const auto found = device();
    if (!found)
        return -1;
    const auto all = found->dataSources(side);
    const auto current = std::ranges::find(all, found->dataSource(side), &AudioSource::code);
    // The position in the list that sources() returns, or -1 if the current source is not in it.
    return current == all.end() ? -1 : int(current - all.begin());
}

void OneSettings::setSource(AudioSide side, int index)
{
    const auto found = device();
    // Without a device the list is empty, so the next check refuses every index.
    const auto all = found ? found->dataSources(side) : std::vector<AudioSource>();
    if (index < 0 || size_t(index) >= all.size())
        return;
    found->setDataSource(side, all[size_t(index)].code);
    // Each source has its own levels, which the unit reports after a short delay.
    m_delayed.perform("read", 0.01, [this] { announceAll(); });
}

// ---- One channel or two --------------------------------------------------------------------------------------------

bool OneSettings::isStereoAvailable() const
{
    const auto found = device();
    return found && m_model.model() == apogee::Model::One
        && std::ranges::any_of(
            found->formats(AudioSide::Input), [](const AudioFormat& format) { return format.channels == 2; });
}

bool OneSettings::isStereo() const
{
    const auto found = device();
    // Other models count as not stereo, whatever their format is.
    const auto format = found && m_model.model() == apogee::Model::One ? found->format(AudioSide::Input) : std::nullopt;
    return format && format->channels == 2;
}

// Keeps the current sample rate.
void OneSettings::setStereo(bool isStereo)
{
    const auto found = device();
    const auto current = found ? found->format(AudioSide::Input) : std::nullopt;
    if (!current)
        return;
    const AudioFormat wanted {current->rate, isStereo ? 2U : 1U};
    const auto all = found->formats(AudioSide::Input);
    // Changes nothing if the device does not offer this exact combination: with a current rate of
    // 96000 and two channels offered only up to 48000, the input stays as it is.
    if (std::ranges::find(all, wanted) != all.end())
        found->setFormat(AudioSide::Input, wanted);
}
