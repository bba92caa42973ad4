// The client's ports and their connections. These are restored when the server or the other program returns.
#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <set>
#include <string_view>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/jack/JackClient.h"
#include "platform/jack/JackLibrary.h"
#include "platform/jack/TakenOff.h"

namespace {

constexpr uint64_t longestNotification = 100'000;
constexpr size_t longestPortName = 200;  // leaves room for the client's name

bool isOutput(JackPortKind kind) { return kind == JackPortKind::AudioOutput || kind == JackPortKind::MidiOutput; }
bool isMidi(JackPortKind kind) { return kind == JackPortKind::MidiInput || kind == JackPortKind::MidiOutput; }

// "Corvina-01" is what JACK calls a second "Corvina".
bool isCopyOf(std::string_view client, std::string_view name)
{
    if (!client.starts_with(name))
        return false;
    const auto rest = client.substr(name.size());
    return rest.empty()
        || (rest.size() == 3 && rest[0] == '-' && std::isdigit(static_cast<unsigned char>(rest[1]))
            && std::isdigit(static_cast<unsigned char>(rest[2])));
}

// A list of names that JACK has allocated.
std::vector<std::string> takeNames(const JackLibrary& library, const char** names)
{
    std::vector<std::string> result;
    for (const char** name = names; name && *name; ++name)
        result.emplace_back(*name);
    library.free(names);
    return result;
}

std::vector<std::string> aliases(const JackLibrary& library, const jack_port_t* port)
{
    const auto size = static_cast<size_t>(library.port_name_size());
    std::array texts {std::string(size, '\0'), std::string(size, '\0')};
    std::array<char*, 2> buffers {texts[0].data(), texts[1].data()};
    (void)library.port_get_aliases(port, buffers.data());
    std::vector<std::string> result;
    // PipeWire can leave the first one empty, and does not count it.
    for (const char* alias : buffers)
        if (*alias)
            result.emplace_back(alias);
    return result;
}

// PipeWire names the ports of all devices alike. Since version 0.3.80 it marks only those of hardware as physical;
// before, it also marked the inputs of a virtual microphone, into which other programs play. "auto_null" is what it
// offers while there is no output.
bool isOfDevice(const JackLibrary& library, std::string_view name, const std::vector<std::string>& aliases, int flags)
{
    const bool isPhysical = (flags & JackPortIsPhysical) != 0;
    if (library.isJack2)
        return isPhysical;
    if (std::ranges::any_of(aliases, [](const auto& alias) { return alias.starts_with("auto_null:"); }))
        return false;
    const auto port = name.substr(name.find(':') + 1);
    return port.starts_with((flags & JackPortIsOutput) != 0 ? "capture_" : "playback_")
        || (isPhysical && !port.starts_with("input_"));
}

}  // namespace

// ---- Ports ----

std::vector<JackPeer> JackClient::peers() const
{
    std::lock_guard lock(m_mutex);
    std::vector<JackPeer> result;
    if (!m_client)
        return result;
    for (const auto& name : takeNames(*m_library, m_library->get_ports(m_client, nullptr, nullptr, 0))) {
        auto* port = m_library->port_by_name(m_client, name.c_str());
        if (!port || isCopyOf(name.substr(0, name.find(':')), m_name))
            continue;
        const int flags = m_library->port_flags(port);
        const bool isSource = (flags & JackPortIsOutput) != 0;
        jack_latency_range_t latency {};
        m_library->port_get_latency_range(port, isSource ? JackCaptureLatency : JackPlaybackLatency, &latency);
        const bool isAudio = std::strcmp(m_library->port_type(port), JACK_DEFAULT_AUDIO_TYPE) == 0;
        auto names = aliases(*m_library, port);
        const bool isPhysical = isOfDevice(*m_library, name, names, flags);
        result.push_back({name, std::move(names), isAudio, isSource, isPhysical, latency.max});
    }
    return result;
}

bool JackClient::hasPeer(const std::string& name) const
{
    std::lock_guard lock(m_mutex);
    return m_client && m_library->port_by_name(m_client, name.c_str());
}

// PipeWire lists the default devices first, but does not notify JACK clients when the user chooses others.
std::vector<std::string> JackClient::hardwareInOrder() const
{
    std::vector<std::string> names;
    for (const auto& peer : peers()) {
        if (peer.isAudio && peer.isPhysical)
            names.push_back(peer.name);
    }
    return names;
}

std::shared_ptr<JackPort> JackClient::addPort(
    const std::string& name, JackPortKind kind, const std::vector<std::string>& connections)
{
    std::lock_guard lock(m_mutex);
    const auto isTaken = [this](const std::string& wanted) {
        return std::any_of(m_ports.begin(), m_ports.end(), [&](const auto* port) { return port->name() == wanted; });
    };
    const auto shortName = name.substr(0, longestPortName);
    auto unique = shortName;
    for (int i = 2; isTaken(unique); ++i)
        unique = shortName + " " + std::to_string(i);
    std::shared_ptr<JackPort> port(new JackPort(*this, unique, kind, connections));
    m_ports.push_back(port.get());
    if (m_client) {
        registerPort(*port);
        publishPorts();
        for (auto& connection : port->m_connections)
            connection.isMade = connect(*port, connection.other);
    }
    return port;
}

void JackClient::remove(JackPort& port)
{
    std::lock_guard lock(m_mutex);
    std::erase(m_ports, &port);
    publishPorts();
    if (m_client && port.m_port)
        unregisterPort(port);
}

void JackClient::registerPort(JackPort& port)
{
    port.m_port = m_library->port_register(m_client, port.m_name.c_str(),
        isMidi(port.m_kind) ? JACK_DEFAULT_MIDI_TYPE : JACK_DEFAULT_AUDIO_TYPE,
        isOutput(port.m_kind) ? JackPortIsOutput : JackPortIsInput, 0);
}

// Whenever any program changes the graph, JACK's notification thread walks through the client's list of ports. It takes
// no lock, and crashes if a port leaves the list meanwhile. So that thread is kept in a callback until the port has
// gone. Renaming a port causes one, even to the name that it already has.
void JackClient::unregisterPort(const JackPort& port)
{
    std::unique_lock unregistering(m_unregistering, std::defer_lock);
    if (m_library->isJack2) {
        unregistering.lock();
        while (m_notifierWaits.tryWait()) {}
        if (m_library->port_rename(m_client, port.m_port, port.m_name.c_str()) == 0)
            (void)m_notifierWaits.waitFor(longestNotification);
    }
    m_library->port_unregister(m_client, port.m_port);
}

// Called on JACK's notification thread. The port leaves the list as soon as port_unregister() begins. Later the server
// may need this thread before it can answer, so there is a timeout.
void JackClient::waitWhileUnregistering()
{
    m_notifierWaits.post();
    if (m_unregistering.try_lock_for(std::chrono::milliseconds(3)))
        m_unregistering.unlock();
}

void JackClient::publishPorts()
{
    auto playing = std::make_unique<std::vector<JackPort*>>();
    std::copy_if(m_ports.begin(), m_ports.end(), std::back_inserter(*playing), [](auto* port) { return port->m_port; });
    m_playingPorts.publish(std::move(playing));
}

// ---- Connections ----

void JackClient::lookAtPorts()
{
    if (m_hasLostPorts.exchange(false)) {
        std::lock_guard telling(m_telling);
        for (auto* part : m_parts)
            part->portsAreLost();
    }
    noteInterruptions();
    updateConnections();
    restoreChosenPeriod();
    m_hardwareSeen = hardwareInOrder();
    std::lock_guard telling(m_telling);
    for (auto* part : m_parts)
        part->portsChanged();
}

// Whether the output has a connection of its own, and this was another one, such as to a monitor.
bool JackClient::isOfListener(const JackPort& output, const _jack_port* other) const
{
    const std::string name = isOutput(output.m_kind) && other ? m_library->port_name(other) : "";
    const auto& connections = output.m_connections;
    const auto isOwn = [&](const JackPort::Connection& connection) { return connection.isRequested; };
    return !name.empty() && std::ranges::any_of(connections, isOwn)
        && std::ranges::none_of(connections, [&](const auto& each) { return isOwn(each) && each.other == name; });
}

void JackClient::noteInterruptions()
{
    std::lock_guard lock(m_mutex);
    const auto portWithId = [&](uint32_t id) { return m_client ? m_library->port_by_id(m_client, id) : nullptr; };
    while (const auto ended = m_endedConnections.take()) {
        const auto* one = portWithId(ended->first);
        const auto* other = portWithId(ended->second);
        for (auto* port : m_ports) {
            const bool isThis = port->m_port && (port->m_port == one || port->m_port == other);
            if (isThis && !isOfListener(*port, port->m_port == one ? other : one))
                port->m_wasInterrupted = true;
        }
    }
}

void JackClient::followRenamedPorts()
{
    while (const auto renaming = m_renamedPorts.take()) {
        const auto& [before, after] = *renaming;
        for (auto* port : m_ports) {
            auto& connections = port->m_connections;
            const auto renamed = std::ranges::find(connections, before, &JackPort::Connection::other);
            if (renamed == connections.end())
                continue;
            if (std::ranges::find(connections, after, &JackPort::Connection::other) == connections.end())
                renamed->other = after;
            else
                connections.erase(renamed);
        }
        if (auto peer = m_formerPeers.extract(before)) {
            m_formerPeers.erase(after);
            peer.key() = after;
            m_formerPeers.insert(std::move(peer));
        }
    }
}

void JackClient::updateFormerPeers(const std::set<std::string>& peers, const std::set<std::string>& newPeers)
{
    // Connections that this program has requested say nothing about what the other one wants.
    std::set<std::string> ownPorts;
    std::set<std::pair<std::string, std::string>> requested;
    for (const auto* port : m_ports) {
        if (!port->m_port)
            continue;
        const std::string name = m_library->port_name(port->m_port);
        ownPorts.insert(name);
        for (const auto& connection : port->m_connections) {
            if (connection.isRequested)
                requested.emplace(connection.other, name);
        }
    }
    const uint64_t now = microsecondsNow();
    for (auto& [name, peer] : m_formerPeers) {
        const auto* port = peers.contains(name) ? m_library->port_by_name(m_client, name.c_str()) : nullptr;
        if (!port) {
            peer.leave();
            continue;
        }
        if (newPeers.contains(name))
            peer.leave();
        auto connections = takeNames(*m_library, m_library->port_get_all_connections(m_client, port));
        std::erase_if(connections, [&](const auto& other) { return requested.contains({name, other}); });
        peer.update({connections.begin(), connections.end()}, ownPorts, now);
    }
}

// Not the hardware, which is connected again at once.
void JackClient::addFormerPeers()
{
    const auto hardware = takeNames(*m_library, m_library->get_ports(m_client, nullptr, nullptr, JackPortIsPhysical));
    const std::set<std::string> ignored(hardware.begin(), hardware.end());
    for (const auto* port : m_ports) {
        for (const auto& connection : port->m_connections) {
            const auto& other = connection.other;
            if (!connection.isMade || ignored.contains(other) || m_formerPeers.contains(other))
                continue;
            const auto* peer = m_library->port_by_name(m_client, other.c_str());
            if (!peer)
                continue;
            const auto connections = takeNames(*m_library, m_library->port_get_all_connections(m_client, peer));
            m_formerPeers.emplace(other, FormerPeer({connections.begin(), connections.end()}));
        }
    }
}

void JackClient::updateConnections()
{
    std::lock_guard lock(m_mutex);
    m_isConnectionRefused = false;
    if (!m_client)
        return;
    // While a program exports faster than real time, the server removes all connections to the hardware. They can be
    // seen to go a moment before it says why.
    if (m_isFreewheeling) {
        for (auto* port : m_ports) {
            for (auto& connection : port->m_connections)
                connection.isMade = std::exchange(connection.takenOff, {}).has_value() || connection.isMade;
        }
        return;
    }
    const auto names = takeNames(*m_library, m_library->get_ports(m_client, nullptr, nullptr, 0));
    const std::set<std::string> peers(names.begin(), names.end());
    std::set<std::string> newPeers;
    while (const auto id = m_newPorts.take()) {
        if (const auto* port = m_library->port_by_id(m_client, *id))
            newPeers.insert(m_library->port_name(port));
    }
    followRenamedPorts();
    updateFormerPeers(peers, newPeers);
    for (auto* port : m_ports) {
        if (port->m_port)
            updateConnections(*port, peers, newPeers);
    }
    addFormerPeers();
}

void JackClient::updateConnections(
    JackPort& port, const std::set<std::string>& peers, const std::set<std::string>& newPeers)
{
    const auto made = takeNames(*m_library, m_library->port_get_all_connections(m_client, port.m_port));
    std::vector<JackPort::Connection> connections;
    for (const auto& other : made) {
        const auto known = std::ranges::find(port.m_connections, other, &JackPort::Connection::other);
        auto connection = known == port.m_connections.end() ? JackPort::Connection {other} : *known;
        connection.isMade = true;
        connection.isRestored = connection.isRestored && !newPeers.contains(other);
        connection.takenOff.reset();
        // Connected again too early: the other program has now chosen another output. Inputs may have several sources,
        // and on the stage silence is worse than an unwanted source.
        if (connection.isRestored && port.m_kind == JackPortKind::AudioOutput && isObsolete(connection))
            disconnect(port, other);
        else
            connections.push_back(std::move(connection));
    }
    for (auto& connection : port.m_connections) {
        if (std::ranges::find(made, connection.other) != made.end())
            continue;
        // On a busy machine this comes late, and the other port may have gone long ago.
        const bool isThere = peers.contains(connection.other);
        const bool wasMade = std::exchange(connection.isMade, false);
        connection.isRestored = false;
        if (!isThere || newPeers.contains(connection.other))
            connection.takenOff.reset();
        else if (wasMade)
            connection.takenOff = microsecondsNow();
        else if (isForgotten(connection.takenOff, microsecondsNow()))
            continue;
        if (isObsolete(connection))
            continue;
        if (isThere && !connection.takenOff && !isEarly(connection))
            connection.isMade = connection.isRestored = connect(port, connection.other);
        connections.push_back(std::move(connection));
    }
    port.m_connections = std::move(connections);
}

bool JackClient::isObsolete(const JackPort::Connection& connection) const
{
    const auto peer = m_formerPeers.find(connection.other);
    return !connection.isRequested && peer != m_formerPeers.end() && peer->second.hasOtherConnections();
}

bool JackClient::isEarly(const JackPort::Connection& connection) const
{
    const auto peer = m_formerPeers.find(connection.other);
    return !connection.isRequested && peer != m_formerPeers.end() && peer->second.mayConnectItself(microsecondsNow());
}

bool JackClient::connect(const JackPort& port, const std::string& other)
{
    if (!port.m_port)
        return false;
    const char* own = m_library->port_name(port.m_port);
    const int result = isOutput(port.m_kind) ? m_library->connect(m_client, own, other.c_str())
                                             : m_library->connect(m_client, other.c_str(), own);
    // Ports of a program that has just come can be seen a little before they can be connected.
    const bool isMade = result == 0 || result == EEXIST;
    m_isConnectionRefused = m_isConnectionRefused || !isMade;
    return isMade;
}

void JackClient::disconnect(const JackPort& port, const std::string& other)
{
    if (!m_library->port_by_name(m_client, other.c_str()))
        return;
    const char* own = m_library->port_name(port.m_port);
    if (isOutput(port.m_kind))
        m_library->disconnect(m_client, own, other.c_str());
    else
        m_library->disconnect(m_client, other.c_str(), own);
}

// ---- JackPort ----

JackPort::JackPort(JackClient& client, std::string name, JackPortKind kind, const std::vector<std::string>& connections)
    : m_client(client), m_name(std::move(name)), m_kind(kind)
{
    for (const auto& other : connections)
        m_connections.push_back({other});
}

JackPort::~JackPort() { m_client.remove(*this); }

std::vector<std::string> JackPort::connections() const
{
    std::lock_guard lock(m_client.m_mutex);
    std::vector<std::string> names;
    for (const auto& connection : m_connections) {
        if (!connection.takenOff)
            names.push_back(connection.other);
    }
    return names;
}

std::vector<std::string> JackPort::recentConnections() const
{
    std::lock_guard lock(m_client.m_mutex);
    std::vector<std::string> names;
    for (const auto& connection : m_connections) {
        if (!isForgotten(connection.takenOff, microsecondsNow()))
            names.push_back(connection.other);
    }
    return names;
}

bool JackPort::isConnected() const
{
    std::lock_guard lock(m_client.m_mutex);
    return std::ranges::any_of(m_connections, &Connection::isMade);
}

void JackPort::connect(const std::vector<std::string>& others)
{
    std::lock_guard lock(m_client.m_mutex);
    const bool isOnline = m_client.m_client && m_port;
    const auto before = std::exchange(m_connections, {});
    for (const auto& other : others) {
        const auto known = std::ranges::find(before, other, &Connection::other);
        auto& connection = m_connections.emplace_back(
            known == before.end() ? Connection {.other = other, .isRequested = true} : *known);
        connection.takenOff.reset();
        connection.isMade = connection.isMade || (isOnline && m_client.connect(*this, other));
    }
    // What was taken off may have been connected again by its own program a moment ago.
    for (const auto& connection : before) {
        if (isOnline && connection.isMade && std::ranges::find(others, connection.other) == others.end())
            m_client.disconnect(*this, connection.other);
    }
}
