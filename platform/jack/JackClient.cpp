#include "platform/jack/JackClient.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string_view>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/RealTimeThread.h"
#include "platform/jack/JackLibrary.h"

namespace {

constexpr uint64_t retryInterval = 250'000;
constexpr uint64_t orderInterval = 1'000'000;
// Port changes come in bursts, so they are handled after this time (in microseconds) without further changes, but at
// the latest after ten times as long.
constexpr uint64_t settlingTime = 50'000;

constexpr uint64_t longestGreeting = 5'000'000;
constexpr uint64_t longestGoodbye = 5'000'000;
constexpr uint64_t longestCycle = 10'000'000;  // longer only when a plug-in hangs
constexpr uint64_t usualPause = 500'000, longestPause = 5'000'000;  // between two cycles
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

// JACK's library shares its state of a server among all clients in the process. A client that is opened while another
// one still holds a dead server would use that server's stale state for the new one, or free memory that the other
// client uses.
class SharedServer {
public:
    // Returns false while a client still holds another or dead server.
    static bool begin(uint64_t instance)
    {
        std::lock_guard lock(mutex);
        if (clients > 0 && (isDead || held != instance))
            return false;
        ++clients;
        held = instance;
        isDead = false;
        return true;
    }
    static void lose()
    {
        std::lock_guard lock(mutex);
        isDead = true;
    }
    static void end()
    {
        std::lock_guard lock(mutex);
        --clients;
    }

private:
    static inline std::mutex mutex;
    static inline int clients = 0;
    static inline uint64_t held = 0;
    static inline bool isDead = false;
};

bool isForgotten(const std::optional<uint64_t>& takenOff, uint64_t now)
{
    return takenOff && *takenOff + 300'000 < now;
}

}  // namespace

// jack_client_open() waits forever for a server that has stopped responding, so it runs on a thread of its own. The
// last owner closes a client that nobody has taken.
struct JackClient::Opening {
    explicit Opening(const JackLibrary& library) : library(library) {}
    ~Opening()
    {
        if (client)
            library.client_close(client);
        if (library.isJack2 && !isTaken)
            SharedServer::end();
    }
    jack_client_t* take()
    {
        isTaken = client != nullptr;
        return std::exchange(client, nullptr);
    }

    const JackLibrary& library;
    jack_client_t* client = nullptr;
    jack_status_t status {};
    bool isTaken = false;
    Semaphore isDone;
};

JackClient::JackClient(std::string name, std::string server) : m_name(std::move(name)), m_server(std::move(server))
{
    // A server that is there can refuse a client while others come and go.
    for (int i = 0; i < 5 && !open(longestGreeting) && m_isRefused; ++i)
        sleepMicroseconds(50'000);
    m_watcher = std::thread([this] { watch(); });
}

JackClient::~JackClient()
{
    m_ends = true;
    m_wake.post();
    m_watcher.join();
    close();
}

void JackClient::watch()
{
    while (!m_ends) {
        if (m_isServerGone)
            close();
        if (hasOnlyStandIn()) {
            const auto* preferred = JackLibrary::forRunningServer(m_server);
            if (preferred && preferred != m_library)
                close();
        }
        if (!m_isOnline && !open(retryInterval)) {
            m_wake.waitFor(retryInterval);
            continue;
        }
        waitForChanges();
        if (!m_isServerGone && !m_ends)
            lookAtPorts();
    }
}

// jack_client_close() cancels JACK's threads at any point. If the process thread were cancelled in the middle of a
// cycle, the engine would later continue with half a cycle and crash or wait forever. The notification thread could
// hold a lock that blocks all later JACK calls; it ends by itself soon after its server.
void JackClient::waitForThreads()
{
    m_isClosing = true;
    (void)m_cycles.waitFor(longestCycle);
    if (!m_library->isJack2 || (!m_isServerGone && JackLibrary::forRunningServer(m_server) == m_library))
        return;
    SharedServer::lose();
    const uint64_t start = microsecondsNow();
    while (m_notifier != 0 && tgkill(getpid(), m_notifier, 0) == 0 && microsecondsNow() - start < longestGoodbye)
        sleepMicroseconds(5'000);
}

void JackClient::waitForChanges()
{
    // Such a connection is dropped at the next check if the other port still exists.
    const auto remembersTakenOff = [](const JackPort* port) {
        return std::ranges::any_of(port->m_connections, [](const auto& one) { return one.takenOff.has_value(); });
    };
    const uint64_t now = microsecondsNow();
    const auto hasJustReturned = [now](const auto& peer) { return peer.second.mayConnectItself(now); };
    bool hasToRetry = false;
    {
        std::lock_guard lock(m_mutex);
        hasToRetry = m_isConnectionRefused || isServerNew() || std::ranges::any_of(m_ports, remembersTakenOff)
            || std::ranges::any_of(m_formerPeers, hasJustReturned);
    }
    if (hasToRetry || hasOnlyStandIn())
        m_wake.waitFor(retryInterval);
    else if (m_library->isJack2)
        m_wake.wait();
    else
        while (!m_wake.waitFor(orderInterval) && hardwareInOrder() == m_hardwareSeen) {}
    // The output in use may have gone: then another one has to take over at once.
    for (int i = 0; i < 10 && !m_hasLostPorts && !m_isServerGone && !m_ends && m_wake.waitFor(settlingTime); ++i)
        while (m_wake.tryWait()) {}
}

// PipeWire lists the default devices first, but does not notify JACK clients when the user chooses others.
std::vector<std::string> JackClient::hardwareInOrder() const
{
    std::lock_guard lock(m_mutex);
    return m_client
        ? takeNames(*m_library, m_library->get_ports(m_client, nullptr, JACK_DEFAULT_AUDIO_TYPE, JackPortIsPhysical))
        : std::vector<std::string>();
}

// PipeWire also runs on desktops where it plays no sound. There the client goes on looking for JACK's own server.
bool JackClient::hasOnlyStandIn() const
{
    const auto plays = [](const JackPeer& peer) { return peer.isAudio && peer.isPhysical && !peer.isSource; };
    return m_isOnline && !m_library->isJack2 && std::ranges::none_of(peers(), plays);
}

bool JackClient::open(uint64_t timeout)
{
    m_isRefused = false;
    if (!m_opening) {
        const auto* library = JackLibrary::forRunningServer(m_server);
        if (!library)
            return false;
        m_library = library;
        if (m_library->isJack2 && !SharedServer::begin(m_library->instanceOfServer(m_server)))
            return false;
        m_opening = std::make_shared<Opening>(*m_library);
        std::thread([opening = m_opening, name = m_name, server = m_server] {
            const auto options = JackNoStartServer | (server.empty() ? 0 : JackServerName);
            opening->client = opening->library.client_open(
                name.c_str(), static_cast<jack_options_t>(options), &opening->status, server.c_str());
            opening->isDone.post();
        }).detach();
    }
    if (!m_opening->isDone.waitFor(timeout))
        return false;
    const auto opening = std::exchange(m_opening, nullptr);
    auto* client = opening->take();
    m_isRefused = !client && (opening->status & JackServerFailed) == 0;
    if (!client)
        return false;

    setCallbacks(client);
    m_rate = m_library->get_sample_rate(client);
    m_period = m_library->get_buffer_size(client);
    m_clockOffset = static_cast<int64_t>(microsecondsNow()) - static_cast<int64_t>(m_library->get_time());
    m_playingClient = client;
    m_reader.emplace(m_cycles);
    {
        std::lock_guard lock(m_mutex);
        m_client = client;
        for (auto* port : m_ports)
            registerPort(*port);
        publishPorts();
    }
    {
        std::lock_guard telling(m_telling);
        m_onlineSince = microsecondsNow();
        m_isOnline = true;
        for (auto* part : m_parts)
            part->serverComes();
    }
    if (m_library->activate(client) != 0) {
        close();
        return false;
    }
    lookAtPorts();
    return true;
}

void JackClient::setCallbacks(_jack_client* client)
{
    m_library->set_process_callback(
        client,
        [](jack_nframes_t frames, void* self) {
            static_cast<JackClient*>(self)->runCycle(frames);
            return 0;
        },
        this);
    m_library->on_shutdown(
        client,
        [](void* self) {
            static_cast<JackClient*>(self)->m_isServerGone = true;
            wake(self);
        },
        this);
    m_library->set_sample_rate_callback(
        client,
        [](jack_nframes_t rate, void* self) {
            static_cast<JackClient*>(self)->m_rate = rate;
            wake(self);
            return 0;
        },
        this);
    m_library->set_buffer_size_callback(
        client,
        [](jack_nframes_t frames, void* self) {
            static_cast<JackClient*>(self)->m_period = frames;
            wake(self);
            return 0;
        },
        this);
    m_library->set_xrun_callback(
        client,
        [](void* self) {
            static_cast<JackClient*>(self)->m_lastLoss = microsecondsNow();
            return 0;
        },
        this);
    m_isFreewheeling = false;
    m_library->set_freewheel_callback(
        client,
        [](int isStarting, void* self) {
            static_cast<JackClient*>(self)->m_isFreewheeling = isStarting != 0;
            wake(self);
        },
        this);
    m_notifier = 0;
    m_library->set_graph_order_callback(
        client,
        [](void* self) {
            static_cast<JackClient*>(self)->m_notifier = gettid();
            return 0;
        },
        this);
    m_library->set_port_registration_callback(
        client,
        [](jack_port_id_t port, int isNew, void* self) {
            if (isNew)
                static_cast<JackClient*>(self)->m_newPorts.add(port);
            else
                static_cast<JackClient*>(self)->m_hasLostPorts = true;
            wake(self);
        },
        this);
    m_library->set_port_connect_callback(
        client,
        [](jack_port_id_t one, jack_port_id_t other, int isMade, void* self) {
            if (!isMade) {
                static_cast<JackClient*>(self)->m_disconnectedPorts.add(one);
                static_cast<JackClient*>(self)->m_disconnectedPorts.add(other);
            }
            wake(self);
        },
        this);
    m_library->set_port_rename_callback(
        client,
        [](jack_port_id_t, const char* before, const char* after, void* self) {
            if (before && after && std::strcmp(before, after) != 0)
                static_cast<JackClient*>(self)->m_renamedPorts.add({before, after});
            static_cast<JackClient*>(self)->waitWhileUnregistering();
            wake(self);
        },
        this);
}

void JackClient::close()
{
    jack_client_t* client = nullptr;
    {
        std::lock_guard lock(m_mutex);
        client = std::exchange(m_client, nullptr);
    }
    if (!client)
        return;
    waitForThreads();
    m_library->client_close(client);
    m_isClosing = false;
    if (m_library->isJack2)
        SharedServer::end();
    m_isServerGone = false;  // may have been reported twice
    m_reader.reset();
    {
        std::lock_guard lock(m_mutex);
        for (auto* port : m_ports) {
            port->m_port = nullptr;
            port->m_buffer = nullptr;
            // Connections that ended with the server were not removed by the user, however late this is noticed.
            std::erase_if(port->m_connections,
                [this](const auto& connection) { return isForgotten(connection.takenOff, m_lastCycle); });
            for (auto& connection : port->m_connections)
                connection = {.other = connection.other, .isRequested = connection.isRequested};
        }
        for (auto& [name, peer] : m_formerPeers)
            peer.leave();
    }
    std::lock_guard telling(m_telling);
    m_isOnline = false;
    for (auto* part : m_parts)
        part->serverIsGone();
}

// While the client closes, the thread can be cancelled in here: nothing has a destructor.
void JackClient::runCycle(uint32_t frames)
{
    m_reader->begin();
    if (!m_isClosing)
        process(frames);
    m_reader->end();
}

// The rest of the period is for other programs and the device.
bool JackClient::takesTooLong(uint64_t nanoseconds, uint32_t frames) const
{
    return nanoseconds * m_rate / 1'000'000'000 > frames * uint64_t(3) / 4;
}

bool JackClient::takeOverload()
{
    constexpr uint64_t sameMoment = 200'000, burst = 500'000;
    const uint64_t slow = m_lastSlowCycle, loss = m_lastLoss;
    if (slow == 0 || loss == 0 || std::max(slow, loss) - std::min(slow, loss) > sameMoment)
        return false;
    m_lastSlowCycle = m_lastLoss = 0;
    const uint64_t now = microsecondsNow();
    const bool isNew = now - m_lastOverload > burst;
    if (isNew)
        m_lastOverload = now;
    return isNew;
}

void JackClient::process(uint32_t frames)
{
    if (const auto* ports = m_playingPorts.get()) {
        for (auto* port : *ports) {
            port->m_buffer = m_library->port_get_buffer(port->m_port, frames);
            if (!port->m_buffer)
                continue;
            if (port->m_kind == JackPortKind::AudioOutput)
                std::memset(port->m_buffer, 0, frames * sizeof(float));
            else if (port->m_kind == JackPortKind::MidiOutput)
                m_library->midi_clear_buffer(port->m_buffer);
        }
    }
    jack_nframes_t firstFrame;
    jack_time_t start, next;
    float period;
    if (m_library->get_cycle_times(m_playingClient, &firstFrame, &start, &next, &period) != 0)
        start = m_library->get_time();
    const JackCycle cycle {frames, m_rate, start + static_cast<uint64_t>(m_clockOffset), m_library};
    m_lastCycle = cycle.time;
    const auto* parts = m_playingParts.get();
    if (!parts)
        return;
    const DenormalsOff denormalsOff;
    const uint64_t begin = threadNanoseconds();
    for (auto* part : *parts)
        part->hear(cycle);
    for (auto* part : *parts)
        part->play(cycle);
    for (auto* part : *parts)
        part->send(cycle);
    if (takesTooLong(threadNanoseconds() - begin, frames))
        m_lastSlowCycle = microsecondsNow();
}

bool JackClient::isServerNew() const { return m_isOnline && microsecondsNow() - m_onlineSince < 5'000'000; }

bool JackClient::isServerHanging() const
{
    // While a program exports, a cycle may take as long as that program wants.
    while (m_isOnline && !m_isFreewheeling) {
        const uint64_t last = std::max<uint64_t>(m_lastCycle, m_onlineSince);
        const uint64_t now = microsecondsNow();
        if (now < last + usualPause)
            return false;
        if (now > last + longestPause)
            return true;
        sleepMicroseconds(5'000);
    }
    return false;
}

bool JackClient::requestPeriod(uint32_t frames)
{
    std::lock_guard lock(m_mutex);
    return m_client && m_library->set_buffer_size(m_client, frames) == 0;
}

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
        const bool isPhysical = (flags & JackPortIsPhysical) != 0;
        result.push_back({name, aliases(*m_library, port), isAudio, isSource, isPhysical, latency.max});
    }
    return result;
}

void JackClient::add(JackPart& part)
{
    std::lock_guard telling(m_telling);
    if (m_isOnline)
        part.serverComes();
    m_parts.push_back(&part);
    m_playingParts.publish(std::make_unique<const std::vector<JackPart*>>(m_parts));
    if (m_isOnline)
        part.portsChanged();
}

void JackClient::remove(JackPart& part)
{
    std::lock_guard telling(m_telling);
    std::erase(m_parts, &part);
    m_playingParts.publish(std::make_unique<const std::vector<JackPart*>>(m_parts));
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

void JackClient::lookAtPorts()
{
    const bool hasLostPorts = m_hasLostPorts.exchange(false);
    noteInterruptions();
    updateConnections(hasLostPorts);
    m_hardwareSeen = hardwareInOrder();
    std::lock_guard telling(m_telling);
    for (auto* part : m_parts)
        part->portsChanged();
}

void JackClient::noteInterruptions()
{
    std::lock_guard lock(m_mutex);
    while (const auto id = m_disconnectedPorts.take()) {
        const auto* disconnected = m_client ? m_library->port_by_id(m_client, *id) : nullptr;
        for (auto* port : m_ports) {
            if (disconnected && port->m_port == disconnected)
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

void JackClient::updateFormerPeers(
    const std::set<std::string>& peers, const std::set<std::string>& newPeers, bool hasLostPorts)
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
        peer.update({connections.begin(), connections.end()}, ownPorts, hasLostPorts, now);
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

void JackClient::updateConnections(bool hasLostPorts)
{
    std::lock_guard lock(m_mutex);
    m_isConnectionRefused = false;
    // While a program exports faster than real time, the server removes all connections to the hardware.
    if (!m_client || m_isFreewheeling)
        return;
    const auto names = takeNames(*m_library, m_library->get_ports(m_client, nullptr, nullptr, 0));
    const std::set<std::string> peers(names.begin(), names.end());
    std::set<std::string> newPeers;
    while (const auto id = m_newPorts.take()) {
        if (const auto* port = m_library->port_by_id(m_client, *id))
            newPeers.insert(m_library->port_name(port));
    }
    followRenamedPorts();
    updateFormerPeers(peers, newPeers, hasLostPorts);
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
    const char* own = m_library->port_name(port.m_port);
    if (isOutput(port.m_kind))
        m_library->disconnect(m_client, own, other.c_str());
    else
        m_library->disconnect(m_client, other.c_str(), own);
}

void JackClient::publishPorts()
{
    auto playing = std::make_unique<std::vector<JackPort*>>();
    std::copy_if(m_ports.begin(), m_ports.end(), std::back_inserter(*playing), [](auto* port) { return port->m_port; });
    m_playingPorts.publish(std::move(playing));
}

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
    for (const auto& connection : before) {
        if (isOnline && std::ranges::find(others, connection.other) == others.end())
            m_client.disconnect(*this, connection.other);
    }
}
