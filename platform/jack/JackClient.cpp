#include "platform/jack/JackClient.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/RealTimeThread.h"
#include "platform/jack/JackLibrary.h"
#include "platform/jack/TakenOff.h"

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

// For JACK's threads, which jack_client_close() cancels by default at any instruction. In the middle of an allocation,
// that would block all threads that allocate later.
void beCancelledOnlyWhileWaiting() { (void)pthread_setcanceltype(PTHREAD_CANCEL_DEFERRED, nullptr); }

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

JackClient::~JackClient() { stop(); }

// A server can go on playing, but answer no requests. Another user of the machine can see to that: all JACK servers
// and clients on it share one lock.
bool JackClient::end()
{
    const auto hasStopped = std::make_shared<Semaphore>();
    std::thread([this, hasStopped] {
        stop();
        hasStopped->post();
    }).detach();
    return hasStopped->waitFor(2 * longestGoodbye);
}

void JackClient::stop()
{
    if (!m_watcher.joinable())
        return;
    m_ends = true;
    m_wake.post();
    m_watcher.join();
    close();
}

void JackClient::watch()
{
    while (!m_ends) {
        if (m_isServerGone && !isFalseAlarm())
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

// PipeWire's library also reports that the server has gone when the server refuses one of its requests, such as one for
// a port that has just disappeared. Only a request that the library waits for shows which of the two it was.
bool JackClient::isFalseAlarm()
{
    if (m_library->isJack2)
        return false;
    m_isServerGone = false;  // it can still go
    std::lock_guard lock(m_mutex);
    for (int i = 0; i < 20; ++i) {
        if (auto* port =
                m_library->port_register(m_client, "connection test", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0)) {
            m_library->port_unregister(m_client, port);
            return true;
        }
        if (!JackLibrary::forRunningServer(m_server))
            return false;
        sleepMicroseconds(5'000);  // another refusal ends this request, too
    }
    return false;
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
    outliveOverloads();  // here, as PipeWire's library may set its limit a little later than it connects
    // Such a connection is dropped at the next check if the other port still exists.
    const auto remembersTakenOff = [](const JackPort* port) {
        return std::ranges::any_of(port->m_connections, [](const auto& one) { return one.takenOff.has_value(); });
    };
    const uint64_t now = microsecondsNow();
    const auto isUnsettled = [now](const auto& peer) {
        return peer.second.mayConnectItself(now) || peer.second.remembersTakenOff();
    };
    bool hasToRetry = false;
    {
        std::lock_guard lock(m_mutex);
        hasToRetry = m_isConnectionRefused || isServerNew() || restoresPeriod()
            || std::ranges::any_of(m_ports, remembersTakenOff) || std::ranges::any_of(m_formerPeers, isUnsettled);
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
        std::thread([opening = m_opening, name = m_library->possibleClientName(m_name, m_server), server = m_server] {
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
    m_lastStart = microsecondsNow();
    if (m_library->activate(client) != 0) {
        close();
        return false;
    }
    m_connectedSince = 0;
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
            beCancelledOnlyWhileWaiting();  // the thread now ends by itself, with locks of the dynamic linker
            static_cast<JackClient*>(self)->m_isServerGone = true;
            wake(self);
        },
        this);
    m_library->set_sample_rate_callback(
        client,
        [](jack_nframes_t rate, void* self) {
            static_cast<JackClient*>(self)->m_rate = rate;
            static_cast<JackClient*>(self)->m_lastStart = microsecondsNow();
            wake(self);
            return 0;
        },
        this);
    m_library->set_buffer_size_callback(
        client,
        [](jack_nframes_t frames, void* self) {
            static_cast<JackClient*>(self)->m_period = frames;
            static_cast<JackClient*>(self)->m_lastStart = microsecondsNow();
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
    // The first callback of the notification thread.
    m_library->set_graph_order_callback(
        client,
        [](void* self) {
            beCancelledOnlyWhileWaiting();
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
            if (!isMade)
                static_cast<JackClient*>(self)->m_endedConnections.add({one, other});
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
    // PipeWire's library would free memory twice for a client whose server has gone: such a client is never closed.
    if (m_library->isJack2 || m_library->deactivate(client) == 0)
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
    constexpr uint64_t sameMoment = 200'000, burst = 500'000, start = 1'000'000;
    const uint64_t slow = m_lastSlowCycle, loss = m_lastLoss;
    if (std::min(slow, loss) < m_lastStart + start)
        return false;
    if (std::max(slow, loss) - std::min(slow, loss) > sameMoment)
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
    m_chosenPeriod = frames;
    return m_client && setPeriod(frames);
}

void JackClient::restorePeriod(uint32_t frames)
{
    std::lock_guard lock(m_mutex);
    m_chosenPeriod = frames;
}

// PipeWire does nothing if the client has requested the same before, even if the period is another one now.
bool JackClient::setPeriod(uint32_t frames)
{
    if (!m_library->isJack2 && m_period != frames)
        (void)m_library->set_buffer_size(m_client, m_period);
    return m_library->set_buffer_size(m_client, frames) == 0;
}

// PipeWire can pass over a request that it gets while the client is being connected to its first device.
void JackClient::restoreChosenPeriod()
{
    std::lock_guard lock(m_mutex);
    const auto plays = [](const JackPort* port) {
        return port->m_kind == JackPortKind::AudioOutput
            && std::ranges::any_of(port->m_connections, &JackPort::Connection::isMade);
    };
    if (!m_client || m_library->isJack2 || m_chosenPeriod == 0 || std::ranges::none_of(m_ports, plays))
        return;
    if (m_connectedSince == 0)
        m_connectedSince = microsecondsNow();
    if (restoresPeriod() && m_period != m_chosenPeriod)
        (void)setPeriod(m_chosenPeriod);
}

bool JackClient::restoresPeriod() const { return microsecondsNow() - m_connectedSince < 3'000'000; }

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
