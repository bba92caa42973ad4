/*
 * Keeps the devices in two lists that can change, the server's and the added ones, and puts the
 * null device behind them. Lookups search a copy of the whole in that order, so the first match
 * wins. Changes to either list go through replace(), which gives new devices an id, swaps the list
 * and then posts what differs. m_editing is held for a whole change, m_mutex just while the lists
 * are copied or swapped.
 */
#include "platform/audio/AudioDevices.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "platform/audio/JackDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/jack/JackClient.h"

namespace {

std::atomic<AudioDevices*> g_current = nullptr;
// Shared by all instances, and incremented before use: the first device gets 1, as 0 means no
// device.
std::atomic<AudioDeviceId> g_lastId = 0;

}  // namespace

AudioDevices::AudioDevices(JackClient* jack, const std::string& system)
    : m_jack(jack), m_null(std::make_shared<NullDevice>())
{
    // The null device needs its id before m_defaults can name it, and both must be set before
    // JackDevices receives a callback that compares with them.
    introduce(*m_null);
    m_defaults = {m_null->id(), m_null->id()};
    if (jack) {
        const auto changed = [this](const List& list) {
            std::lock_guard editing(m_editing);
            replace(m_serverDevices, list);
        };
        m_jackDevices = std::make_unique<JackDevices>(*jack, changed, system);
    }
    g_current = this;
}

AudioDevices::~AudioDevices()
{
    AudioDevices* self = this;
    // Clears the pointer if it still names this object; an instance created later stays current.
    g_current.compare_exchange_strong(self, nullptr);
    // The callback of JackDevices uses the lists and m_events, so it has to go before the events
    // end.
    m_jackDevices.reset();
    m_events->end();
}

AudioDevices* AudioDevices::current() { return g_current; }

std::vector<std::shared_ptr<AudioDevice>> AudioDevices::devices() const
{
    std::lock_guard lock(m_mutex);
    auto all = m_serverDevices;
    all.insert(all.end(), m_addedDevices.begin(), m_addedDevices.end());
    all.push_back(m_null);
    return all;
}

std::shared_ptr<AudioDevice> AudioDevices::find(AudioDeviceId id) const
{
    return findIf([id](const AudioDevice& device) { return device.id() == id; });
}

std::shared_ptr<AudioDevice> AudioDevices::findUniqueId(const std::string& uniqueId) const
{
    return findIf([&uniqueId](const AudioDevice& device) { return device.uniqueId() == uniqueId; });
}

bool AudioDevices::has(AudioDeviceId id, AudioSide side) const
{
    const auto device = find(id);
    return device && !device->formats(side).empty();
}

std::shared_ptr<AudioDevice> AudioDevices::defaultDevice(AudioSide side) const
{
    // replace() dereferences the result unchecked. It relies on the null device, last in the list,
    // having a format on both sides.
    return findIf([side](const AudioDevice& device) { return device.format(side).has_value(); });
}

NullDevice& AudioDevices::nullDevice() const { return *m_null; }

bool AudioDevices::isServerThere() const { return m_jack && m_jack->isOnline(); }

bool AudioDevices::isServerHanging() const { return m_jack && m_jack->isServerHanging(); }

std::shared_ptr<void> AudioDevices::listen(std::function<void(const AudioEvent&)> hear)
{
    return m_events->listen(std::move(hear));
}

void AudioDevices::post(const AudioEvent& event) { m_events->post(event); }

void AudioDevices::add(std::shared_ptr<AudioDevice> device)
{
    std::lock_guard editing(m_editing);
    auto next = m_addedDevices;
    next.push_back(std::move(device));
    replace(m_addedDevices, std::move(next));
}

void AudioDevices::remove(AudioDeviceId id)
{
    std::lock_guard editing(m_editing);
    auto next = m_addedDevices;
    std::erase_if(next, [id](const auto& device) { return device->id() == id; });
    replace(m_addedDevices, std::move(next));
}

std::shared_ptr<AudioDevice> AudioDevices::findIf(const std::function<bool(const AudioDevice&)>& isMeant) const
{
    const auto all = devices();
    const auto found = std::find_if(all.begin(), all.end(), [&](const auto& device) { return isMeant(*device); });
    return found == all.end() ? nullptr : *found;
}

void AudioDevices::replace(List& list, List next)
{
    for (const auto& device : next)
        introduce(*device);
    // Compares pointers, not the state of the devices, and has to do so before `next` is moved
    // from.
    const bool isSame = list == next;
    {
        std::lock_guard lock(m_mutex);
        list = std::move(next);
    }
    if (!isSame)
        post({0, AudioProperty::Devices});
    // defaultDevice() locks m_mutex itself, so the lock above must have been released. The
    // defaults are compared even if the list is the same: a device that stays but loses its inputs
    // is no longer the default input.
    const auto output = defaultDevice(AudioSide::Output)->id();
    const auto input = defaultDevice(AudioSide::Input)->id();
    const auto before = std::exchange(m_defaults, {output, input});
    if (before.output != output)
        post({0, AudioProperty::DefaultOutput});
    if (before.input != input)
        post({0, AudioProperty::DefaultInput});
}

void AudioDevices::introduce(AudioDevice& device)
{
    // A device that is removed and added again keeps its id.
    if (device.m_id == 0) {
        device.m_events = m_events;
        device.m_id = ++g_lastId;
    }
}
