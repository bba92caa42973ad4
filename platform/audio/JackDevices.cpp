/*
 * Turns the ports of the JACK server into audio devices and keeps open streams in step with them.
 * portsChanged() groups the physical audio ports by client, updates the known devices, reconnects
 * the streams and reports the list. portsAreLost() moves streams off a vanished output before
 * that, while serverIsGone() and serverComes() switch streams to their timers and back. Streams
 * register in m_streams under m_mutex; publishStreams() hands play() a copy, so the real-time
 * thread takes no lock.
 */
#include "platform/audio/JackDevices.h"

#include <algorithm>
#include <utility>

#include "platform/audio/JackDevice.h"
#include "platform/audio/JackStream.h"
#include "platform/base/Clock.h"

JackDevices::JackDevices(JackClient& jack, std::function<void(const List&)> changed, std::string system)
    : m_jack(jack), m_system(std::move(system)), m_changed(std::move(changed))
{
    // Done in the body, when every member exists: portsChanged() needs m_known, m_order and
    // m_changed.
    m_jack.add(*this);
}

JackDevices::~JackDevices() { m_jack.remove(*this); }

// Null until the first stream is opened, because nothing has been published before that.
void JackDevices::play(const JackCycle& cycle)
{
    if (const auto* streams = m_playing.get()) {
        for (auto* stream : *streams)
            stream->play(cycle);
    }
}

void JackDevices::serverComes()
{
    // updateClock() requires this lock. Ports are not connected here; that waits for
    // portsChanged().
    std::lock_guard lock(m_mutex);
    for (auto* stream : m_streams)
        stream->updateClock(true);
}

void JackDevices::serverIsGone()
{
    {
        // The block releases the mutex before played() below, which locks it again; std::mutex is
        // not recursive.
        std::lock_guard lock(m_mutex);
        for (auto* stream : m_streams)
            stream->updateClock(false);
    }
    // Only isThere changes: the ports, rate and names of the last report stay with the device.
    for (const auto& [client, device] : m_known) {
        auto hardware = device->hardware();
        hardware.isThere = false;
        device->update(std::move(hardware));
    }
    m_changed(played());
}

// Polls while only some of the outputs are left. Of two ports, 2 or 0 left decide at once; with 1
// left it looks again every 200 microseconds, and after 3000 the device counts as still there. A
// device whose last report has no outputs counts as gone.
bool JackDevices::hasOutputGone(const JackDevice& device) const
{
    constexpr uint64_t moment = 3'000;
    const auto ports = device.hardware().of(AudioSide::Output);
    const auto isThere = [this](const JackPeer& port) { return m_jack.hasPeer(port.name); };
    for (const uint64_t start = microsecondsNow();; sleepMicroseconds(200)) {
        const auto numLeft = std::ranges::count_if(ports, isThere);
        if (numLeft == 0 || numLeft == std::ssize(ports) || microsecondsNow() - start > moment)
            return numLeft == 0;
    }
}

// What plays is silent until it has another output. To list the ports takes more than a period after each change.
void JackDevices::portsAreLost()
{
    // Clients without outputs, such as a microphone, are passed over too, since hasOutputGone() is
    // true for them.
    const auto next = std::ranges::find_if(m_order, [this](const std::string& client) {
        const auto& device = *m_known.at(client);
        return !hasOutputGone(device);
    });
    if (next == m_order.end() || m_jack.isServerNew())
        return;
    std::lock_guard lock(m_mutex);
    for (const auto& [client, device] : m_known) {
        for (auto* stream : m_streams) {
            // isOn() comes first, so that only outputs in use are polled: that can take
            // milliseconds.
            if (!stream->isOn(*device, AudioSide::Output) || !hasOutputGone(*device))
                continue;
            stream->replaceLostOutput(m_known.at(*next));
            // It may be back before the ports are listed: listeners have to know that it was away.
            auto hardware = device->hardware();
            hardware.ports[size_t(AudioSide::Output)].clear();
            device->update(std::move(hardware));
        }
    }
}

void JackDevices::portsChanged()
{
    std::vector<std::string> clients;  // in the server's order, which begins with the preferred one
    std::map<std::string, JackHardware> hardware;
    for (const auto& peer : m_jack.peers()) {
        if (!peer.isAudio || !peer.isPhysical)
            continue;
        // "system:playback_1" belongs to the client "system"; JackDevice::hasPort() relies on the
        // same form.
        const auto client = peer.name.substr(0, peer.name.find(':'));
        auto& found = hardware[client];
        // exchange() gives false just for a client's first port, which therefore sets its place in
        // the order, its id and its model.
        if (!std::exchange(found.isThere, true)) {
            clients.push_back(client);
            found.id = hardwareId(peer, m_system);
            found.model = hardwareModel(peer, m_system);
        }
        // A source delivers sound to other ports, so to us it is an input.
        const auto side = peer.isSource ? AudioSide::Input : AudioSide::Output;
        found.ports[static_cast<size_t>(side)].push_back(peer);
    }
    const auto first = std::ranges::find_if(
        clients, [&](const std::string& client) { return !hardware[client].of(AudioSide::Output).empty(); });
    if (first != clients.end())
        hardware[*first].isFirst = true;

    List present;
    for (const auto& client : clients) {
        // A client that returns gets its old device object again, so streams and listeners that
        // hold it stay valid.
        auto& device = m_known[client];
        if (!device)
            device = std::make_shared<JackDevice>(*this, client);
        present.push_back(device);
    }
    for (const auto& [client, device] : m_known) {
        // A client that is no longer listed keeps its last report, apart from the fields set
        // below.
        auto now = hardware.contains(client) ? hardware[client] : device->hardware();
        now.isThere = hardware.contains(client);
        now.isOutputUnconnected = isOutputUnconnected(*device);
        now.rate = m_jack.rate();
        now.period = m_jack.period();
        device->update(std::move(now));
    }
    {
        // Follows the updates, because the streams compare their connections with what the devices
        // report now.
        std::lock_guard lock(m_mutex);
        for (auto* stream : m_streams) {
            // A new server lists some devices a little later.
            if (first != clients.end() && !m_jack.isServerNew() && stream->hasLostOutput())
                stream->replaceLostOutput(m_known[*first]);
            stream->connectChangedPorts();
        }
    }
    m_order = clients;
    // Devices in use that a new server has not listed yet stay in the list, in front of the
    // others.
    for (const auto& device : m_jack.isServerNew() ? played() : List()) {
        if (std::find(present.begin(), present.end(), device) == present.end())
            present.insert(present.begin(), device);
    }
    m_changed(present);
}

JackDevices::List JackDevices::played()
{
    std::lock_guard lock(m_mutex);
    List list;
    for (const auto& [client, device] : m_known) {
        const auto isOnDevice = [&](const JackStream* stream) {
            return stream->isOn(*device, AudioSide::Output) || stream->isOn(*device, AudioSide::Input);
        };
        if (std::any_of(m_streams.begin(), m_streams.end(), isOnDevice))
            list.push_back(device);
    }
    return list;
}

// A device on which nothing plays gives false.
bool JackDevices::isOutputUnconnected(const JackDevice& device)
{
    std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_streams, [&](const JackStream* stream) {
        return stream->isOn(device, AudioSide::Output) && stream->isOutputUnconnected();
    });
}

// The caller holds m_mutex and has just changed m_streams. The copy keeps later changes away from
// the vector that play() walks through.
void JackDevices::publishStreams()
{
    m_playing.publish(std::make_unique<const std::vector<JackStream*>>(m_streams));
}
