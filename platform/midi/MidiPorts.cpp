#include "platform/midi/MidiPorts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Listeners.h"
#include "platform/jack/HardwareId.h"
#include "platform/jack/JackClient.h"
#include "platform/jack/JackLibrary.h"
#include "platform/midi/MidiPortName.h"

namespace {

constexpr size_t mostWaiting = 4096;

// Stays the same for a name and direction, in every run: an FNV-1a hash.
int32_t uniqueIdOf(bool isSource, const std::string& name)
{
    uint32_t hash = 2166136261;
    for (const char letter : (isSource ? "source " : "destination ") + name)
        hash = (hash ^ static_cast<uint8_t>(letter)) * 16777619;
    return std::max(1, static_cast<int32_t>(hash & INT32_MAX));
}

// Whether `name` is this one, or this one with a number as equal devices have it: "Keys 2".
bool isNumbered(const std::string& name, const std::string& device)
{
    return name == device
        || (name.starts_with(device + " ")
            && name.find_first_not_of("0123456789", device.size() + 1) == std::string::npos);
}

// A message that is too long for a queue record. Real-time threads cannot free memory: they push used messages onto a
// stack, and the next thread that allocates one frees them.
struct LongMessage {
    std::vector<uint8_t> bytes;
    LongMessage* next = nullptr;
};

class UsedMessages {
public:
    ~UsedMessages() { free(); }

    void add(LongMessage* message)
    {
        message->next = m_first.load();
        while (!m_first.compare_exchange_weak(message->next, message)) { }
    }

    void free()
    {
        for (auto* message = m_first.exchange(nullptr); message;)
            delete std::exchange(message, message->next);
    }

private:
    std::atomic<LongMessage*> m_first = nullptr;
};

struct Message {
    uint64_t time = 0;
    int port = 0;
    uint8_t length = 0;
    std::array<uint8_t, 3> bytes {};
    LongMessage* longMessage = nullptr;  // in place of `bytes`
    size_t sent = 0;                     // bytes of the long message that are gone already

    std::span<const uint8_t> rest() const
    {
        return longMessage ? std::span<const uint8_t>(longMessage->bytes).subspan(sent)
                           : std::span<const uint8_t>(bytes).first(length);
    }
};

struct Source {
    int number = 0;
    std::shared_ptr<JackPort> port;

    // Iterates over the events of this cycle; only used on the real-time thread.
    mutable std::optional<jack_midi_event_t> event {};
    mutable uint32_t nextIndex = 0;
    void step(const JackLibrary& jack) const
    {
        auto* buffer = port->buffer();
        const bool hasMore = buffer && nextIndex < jack.midi_get_event_count(buffer);
        if (!hasMore || jack.midi_event_get(&event.emplace(), buffer, nextIndex++) != 0)
            event.reset();
    }
};

// The source whose next event is the earliest; null when all have been heard.
const Source* earliest(const std::vector<Source>& sources)
{
    const Source* found = nullptr;
    for (const auto& source : sources) {
        if (source.event && (!found || source.event->time < found->event->time))
            found = &source;
    }
    return found;
}

struct Destination {
    std::shared_ptr<JackPort> port;
    uint64_t readyAt = 0;         // when a new connection carries data; messages wait until then
    mutable bool isFull = false;  // for the rest of this cycle; only used on the real-time thread
};

}  // namespace

// For which device a port is kept; another one may use it meanwhile.
struct Keeping {
    HardwareId owner;
    std::string lastLocation;  // of the device that was online last
    bool isExpected = false;   // the owner was named by add()
    bool hadOwner = false;     // the expected owner has been online
    bool hasReturned = false;  // the owner was away since the program started
};

struct MidiPorts::Assignment {
    struct Place {
        Keeping keeping;
        bool isOnline = false;
    };
    std::vector<Place> places;  // by number
};

class MidiPorts::Implementation : public JackPart {
public:
    Implementation(JackClient& jackClient, std::string system) : m_jack(jackClient), m_system(std::move(system))
    {
        m_waiting.reserve(mostWaiting);
        m_jack.add(*this);
    }

    ~Implementation() override
    {
        m_jack.remove(*this);
        dropMessages();
    }

    std::vector<MidiPort> ports() const
    {
        std::lock_guard lock(m_mutex);
        return m_known;
    }

    std::optional<MidiPort> port(int number) const
    {
        std::lock_guard lock(m_mutex);
        const auto index = static_cast<size_t>(number);
        return index < m_known.size() ? std::optional(m_known[index]) : std::nullopt;
    }

    int add(const MidiPort& known)
    {
        int number = 0;
        change([&] {
            const auto count = m_ports.size();
            auto& port = findOrAdd(known.isSource, known.name);
            number = port.number;
            if (m_ports.size() != count) {
                port.manufacturer = known.manufacturer;
                port.model = known.model;
            }
            if (const HardwareId id {known.serialNumber, known.location}; !id.isEmpty())
                expect(port, id);
        });
        return number;
    }

    std::shared_ptr<const Assignment> assignment()
    {
        std::lock_guard editing(m_editing);
        auto now = std::make_shared<Assignment>();
        for (const auto& port : m_ports)
            now->places.push_back({linkOf(port), port.isOnline});
        return now;
    }

    void assign(const Assignment& assignment)
    {
        change([&] {
            for (const auto& port : m_ports) {
                const auto number = static_cast<size_t>(port.number);
                const auto place = number < assignment.places.size() ? assignment.places[number] : Assignment::Place();
                static_cast<Keeping&>(linkOf(port)) = place.keeping;
                // Where nothing is known of the devices, each goes back to the port that it had.
                if (!place.isOnline)
                    linkOf(port).peer.clear();
            }
            if (m_jack.isOnline())
                update();
        });
    }

    std::shared_ptr<void> listen(std::function<void(const std::vector<MidiPort>&)> hear)
    {
        return m_listeners.add(std::move(hear));
    }

    void setReceiver(Receiver receiver)
    {
        std::lock_guard editing(m_editing);
        m_receiver.publish(receiver ? std::make_unique<Receiver>(std::move(receiver)) : nullptr);
    }

    bool send(int port, std::span<const uint8_t> bytes, uint64_t time)
    {
        if (!m_jack.isOnline())
            return false;
        Message message {.time = time, .port = port};
        if (bytes.size() <= message.bytes.size()) {
            message.length = static_cast<uint8_t>(bytes.size());
            std::copy(bytes.begin(), bytes.end(), message.bytes.begin());
            return m_queue.tryAdd(message);
        }
        m_used.free();
        auto longMessage = std::make_unique<LongMessage>(std::vector(bytes.begin(), bytes.end()));
        message.longMessage = longMessage.get();
        if (!m_queue.tryAdd(message))
            return false;
        longMessage.release();
        return true;
    }

    void hear(const JackCycle& cycle) override
    {
        const auto* sources = m_sources.get();
        const auto* receiver = m_receiver.get();
        if (!sources || !receiver)
            return;
        for (const auto& source : *sources) {
            if (source.port->takeInterruption())
                (*receiver)({.port = source.number, .time = cycle.time, .bytes = {}, .isInterruption = true});
            source.nextIndex = 0;
            source.step(*cycle.library);
        }
        while (const auto* source = earliest(*sources)) {
            const auto& event = *source->event;
            (*receiver)({source->number, cycle.timeOf(event.time), {event.buffer, event.size}, event.time});
            source->step(*cycle.library);
        }
    }

    void send(const JackCycle& cycle) override
    {
        takeMessages(cycle.time);
        const auto* destinations = m_destinations.get();
        if (!destinations)
            return;
        for (const auto& destination : *destinations)
            destination.isFull = false;
        const auto stays = [&](Message& message) {
            return message.time >= cycle.timeOf(cycle.frames) || !write(message, cycle, *destinations);
        };
        // In order, so that messages of one port leave as they came.
        auto kept = m_waiting.begin();
        for (auto& message : m_waiting) {
            if (stays(message))
                *kept++ = message;
            else
                finish(message);
        }
        m_waiting.erase(kept, m_waiting.end());
    }

    void serverComes() override { dropMessages(); }

    void serverIsGone() override
    {
        dropMessages();
        change([this] {
            for (auto& port : m_ports)
                takeOffline(port);
        });
    }

    void portsChanged() override
    {
        change([this] { update(); });
    }

private:
    // The program's own port that is connected to another.
    struct Link : Keeping {
        std::shared_ptr<JackPort> port;
        std::string peer;      // also while it is offline, as long as another device of its name is there
        bool isNew = false;    // and not connected yet
        uint64_t readyAt = 0;  // see Destination
    };
    Link& linkOf(const MidiPort& port) { return m_links[static_cast<size_t>(port.number)]; }
    const Link& linkOf(const MidiPort& port) const { return m_links[static_cast<size_t>(port.number)]; }

    // takeMessages(), write(), finish() and dropMessages() are called on the real-time thread, or while no cycle runs.
    void takeMessages(uint64_t now)
    {
        while (m_waiting.size() < mostWaiting) {
            auto message = m_queue.take();
            if (!message)
                return;
            message->time = std::max(message->time, now);
            const auto isEarlier = [](const Message& one, const Message& other) { return one.time < other.time; };
            m_waiting.insert(std::upper_bound(m_waiting.begin(), m_waiting.end(), *message, isEarlier), *message);
        }
    }

    // False when something is left for the next cycle.
    static bool write(Message& message, const JackCycle& cycle, const std::vector<Destination>& destinations)
    {
        const auto number = static_cast<size_t>(message.port);
        const auto* destination = number < destinations.size() ? &destinations[number] : nullptr;
        if (!destination || !destination->port)
            return true;
        if (cycle.time < destination->readyAt || destination->isFull)
            return false;
        auto* buffer = destination->port->buffer();
        if (!buffer)
            return true;
        auto bytes = message.rest();
        const size_t room = cycle.library->midi_max_event_size(buffer);
        // Messages that are longer than an empty buffer are sent in parts.
        if (cycle.library->midi_get_event_count(buffer) == 0)
            bytes = bytes.first(std::min(bytes.size(), room));
        if (bytes.size() > room) {
            destination->isFull = true;
            return false;
        }
        cycle.library->midi_event_write(buffer, cycle.frameAt(message.time), bytes.data(), bytes.size());
        message.sent += bytes.size();
        destination->isFull = message.longMessage && !message.rest().empty();
        return !destination->isFull;
    }

    void finish(const Message& message)
    {
        if (message.longMessage)
            m_used.add(message.longMessage);
    }

    void dropMessages()
    {
        for (takeMessages(0); !m_waiting.empty(); takeMessages(0)) {
            for (const auto& message : m_waiting)
                finish(message);
            m_waiting.clear();
        }
    }

    void change(const std::function<void()>& edit)
    {
        std::vector<MidiPort> now;
        {
            std::lock_guard editing(m_editing);
            edit();
            std::lock_guard lock(m_mutex);
            if (m_known == m_ports)
                return;
            m_known = now = m_ports;
        }
        m_listeners.call(now);
    }

    // From now on, the port is kept for this device.
    void expect(MidiPort& port, const HardwareId& id)
    {
        auto& link = linkOf(port);
        if (link.isExpected && link.owner == id)
            return;
        // Without this, equal devices would stay where the server's order had put them before the concert was read.
        for (const auto& other : m_ports)
            if (auto& otherLink = linkOf(other); !otherLink.isExpected && other.isSource == port.isSource
                && !other.device.empty() && isNumbered(port.name, other.device))
                otherLink.owner = {};
        link.owner = id;
        link.isExpected = true;
        link.hasReturned = false;
        link.hadOwner = false;
        if (m_jack.isOnline())
            update();
        else
            takeOffline(port);
    }

    void takeOffline(MidiPort& port)
    {
        const auto& owner = linkOf(port).owner;
        port.isOnline = port.isRecognized = false;
        port.serialNumber = owner.serialNumber;
        port.location = owner.location;
    }

    // A device or program that is there now.
    struct Device {
        JackPeer peer;
        MidiPortName name;
        HardwareId id;
        bool hasPort = false;
    };

    std::vector<Device> devices()
    {
        std::vector<Device> found;
        for (const auto& peer : m_jack.peers())
            if (!peer.isAudio)
                found.push_back({peer, midiPortName(peer), hardwareId(peer, m_system)});
        // The server's order can be another one each time. "Keys [4]" comes before "Keys [20]".
        std::ranges::sort(
            found, {}, [](const Device& device) { return std::tuple(device.peer.name.size(), device.peer.name); });
        for (const auto& device : found)
            for (const auto& other : found)
                if (device.id.serialNumber == other.id.serialNumber && device.id.location != other.id.location)
                    m_sharedNumbers.insert(device.id.serialNumber);
        for (auto& device : found)
            if (m_sharedNumbers.contains(device.id.serialNumber))
                device.id.serialNumber.clear();
        return found;
    }

    // Brings the ports, and the program's own port for each of them, up to date with the server.
    void update()
    {
        for (auto& port : m_ports)
            takeOffline(port);
        auto present = devices();
        using FindPort = MidiPort* (Implementation::*)(const Device&, const std::vector<Device>&);
        for (const FindPort find : {&Implementation::portOfLocation, &Implementation::portOfSerialNumber,
                 &Implementation::formerPort, &Implementation::freePort}) {
            for (auto& device : present) {
                auto* port = device.hasPort ? nullptr : (this->*find)(device, present);
                if (port)
                    bringOnline(*port, device);
                device.hasPort |= port != nullptr;
            }
        }
        followMovedDevices();
        forgetAbsentPeers();
        auto sources = std::make_unique<std::vector<Source>>();
        for (const auto& port : m_ports) {
            auto& link = linkOf(port);
            if (!port.isOnline)
                link.port = nullptr;
            else if (port.isSource)
                sources->push_back({port.number, link.port});
        }
        m_sources.publish(std::move(sources));
        publishDestinations();
        // Only now, so that nothing that comes is lost.
        bool isAnyNew = false;
        for (auto& link : m_links) {
            if (!std::exchange(link.isNew, false))
                continue;
            link.port->connect({link.peer});
            constexpr uint64_t startOfProgram = 1'000'000;  // until then, its port can refuse connections
            link.readyAt = microsecondsNow() + (link.port->isConnected() ? timeOfConnection() : startOfProgram);
            isAnyNew = true;
        }
        if (isAnyNew)
            publishDestinations();
    }

    // The server uses a new connection from the next period on, or the one after it.
    uint64_t timeOfConnection() const
    {
        constexpr uint64_t periods = 3;
        return periods * 1'000'000 * m_jack.period() / std::max(m_jack.rate(), 1U);
    }

    void publishDestinations()
    {
        auto destinations = std::make_unique<std::vector<Destination>>(m_ports.size());
        for (const auto& port : m_ports) {
            const auto& link = linkOf(port);
            if (port.isOnline && !port.isSource)
                (*destinations)[static_cast<size_t>(port.number)] = {link.port, link.isNew ? UINT64_MAX : link.readyAt};
        }
        m_destinations.publish(std::move(destinations));
    }

    void bringOnline(MidiPort& port, const Device& device)
    {
        auto& link = linkOf(port);
        link.hasReturned |= !link.port && port.numConnections > 0 && link.owner.isSameAs(device.id);
        if (link.owner.isEmpty())
            link.owner = device.id;
        port.isOnline = true;
        port.isHardware = !device.id.isEmpty() || (device.peer.isPhysical && !isPortOfProgram(device.peer));
        port.model = device.name.model;
        port.device = device.name.name;
        port.isRecognized = (link.isExpected || link.hasReturned) && link.owner.isSameAs(device.id);
        link.hadOwner = link.hadOwner || (link.isExpected && port.isRecognized);
        port.serialNumber = device.id.serialNumber;
        port.location = device.id.location;
        link.isNew = !link.port || link.peer != device.peer.name;
        // An instrument that was gone for too short a time to be seen may also have missed something.
        const bool isBack = !port.isSource && link.port && link.port->isConnected() && link.port->takeInterruption();
        port.numConnections += link.isNew || isBack;
        link.peer = device.peer.name;
        link.lastLocation = device.id.location;
        if (!link.port)
            link.port = port.isSource ? m_jack.addPort("from " + port.name, JackPortKind::MidiInput)
                                      : m_jack.addPort("to " + port.name, JackPortKind::MidiOutput);
    }

    // If one of several equal devices was unplugged, and one comes in another socket, it must be the same one.
    void followMovedDevices()
    {
        for (auto& port : m_ports) {
            auto& link = linkOf(port);
            const auto isEqual = [&](const MidiPort& other) {
                return linkOf(other).isExpected && areEqualDevices(port, other);
            };
            auto others = m_ports | std::views::filter(isEqual);
            if (!link.hadOwner || others.empty() || !std::ranges::all_of(others, &MidiPort::isRecognized))
                continue;
            link.owner = {port.serialNumber, port.location};
            port.isRecognized = true;
        }
    }

    // When all devices of one name are unplugged, the server may give their names out anew.
    void forgetAbsentPeers()
    {
        for (const auto& port : m_ports) {
            const auto isThere = [&](const MidiPort& other) {
                return other.isOnline && other.isSource == port.isSource && other.device == port.device;
            };
            if (std::ranges::none_of(m_ports, isThere))
                linkOf(port).peer.clear();
        }
    }

    // ---- Which port a device gets, best evidence first. Null if there is none.

    template <typename Fits>
    MidiPort* offlinePort(const Device& device, const Fits& fits)
    {
        const auto found = std::ranges::find_if(m_ports, [&](const MidiPort& port) {
            return !port.isOnline && port.isSource == device.peer.isSource && isNumbered(port.name, device.name.name)
                && fits(linkOf(port));
        });
        return found == m_ports.end() ? nullptr : &*found;
    }

    MidiPort* portOfSerialNumber(const Device& device, const std::vector<Device>&)
    {
        const auto& number = device.id.serialNumber;
        return offlinePort(
            device, [&](const Link& link) { return !number.empty() && link.owner.serialNumber == number; });
    }

    MidiPort* portOfLocation(const Device& device, const std::vector<Device>&)
    {
        return offlinePort(device, [&](const Link& link) {
            return !device.id.location.empty() && link.owner.location == device.id.location
                && link.owner.isSameAs(device.id);
        });
    }

    // Whether the expected devices of this name that are missing can be those that nobody expects, in other sockets. If
    // there are more of the latter, some are certainly others, and must not play a missing one's sound.
    bool mayBeMoved(const Device& device, const std::vector<Device>& present) const
    {
        const auto isExpected = [&](const MidiPort& port) {
            return port.isSource == device.peer.isSource && isNumbered(port.name, device.name.name)
                && linkOf(port).isExpected;
        };
        const auto isEqual = [&](const Device& other) {
            return other.peer.isSource == device.peer.isSource && other.name == device.name;
        };
        const auto isOwner = [&](const MidiPort& port, const Device& other) {
            return isExpected(port) && isEqual(other) && linkOf(port).owner.isSameAs(other.id);
        };
        const auto numUnexpected = std::ranges::count_if(present, [&](const Device& other) {
            return isEqual(other)
                && std::ranges::none_of(m_ports, [&](const MidiPort& port) { return isOwner(port, other); });
        });
        const auto numMissing = std::ranges::count_if(m_ports, [&](const MidiPort& port) {
            return isExpected(port)
                && std::ranges::none_of(present, [&](const Device& other) { return isOwner(port, other); });
        });
        return numUnexpected <= numMissing;
    }

    static bool isKeptForOwner(const Link& link) { return link.isExpected && !link.hadOwner; }

    // Another device can have got the same name on the server.
    MidiPort* formerPort(const Device& device, const std::vector<Device>& present)
    {
        const bool isMoved = mayBeMoved(device, present);
        return offlinePort(device, [&](const Link& link) {
            const auto& location = device.id.location;
            const bool wasHere = location.empty() ? link.peer == device.peer.name : link.lastLocation == location;
            return wasHere && (isMoved ? link.isExpected : !isKeptForOwner(link));
        });
    }

    // Further devices of one name are numbered from 2 on.
    MidiPort* freePort(const Device& device, const std::vector<Device>& present)
    {
        const bool isMoved = mayBeMoved(device, present);
        auto* port = &findOrAdd(device.peer.isSource, device.name.name);
        for (int number = 2; port->isOnline || (!isMoved && isKeptForOwner(linkOf(*port))); ++number)
            port = &findOrAdd(device.peer.isSource, device.name.name + " " + std::to_string(number));
        return port;
    }

    MidiPort& findOrAdd(bool isSource, const std::string& name)
    {
        const auto found = std::find_if(m_ports.begin(), m_ports.end(),
            [&](const MidiPort& port) { return port.isSource == isSource && port.name == name; });
        if (found != m_ports.end())
            return *found;
        m_links.emplace_back();
        return m_ports.emplace_back(MidiPort {.number = static_cast<int>(m_ports.size()),
            .uniqueId = uniqueIdOf(isSource, name),
            .isSource = isSource,
            .name = name});
    }

    JackClient& m_jack;
    const std::string m_system;
    Listeners<std::vector<MidiPort>> m_listeners;
    // Held while waiting for the real-time thread, which can be forever if a plug-in hangs.
    std::mutex m_editing;
    std::vector<MidiPort> m_ports;
    std::vector<Link> m_links;  // by number
    std::set<std::string> m_sharedNumbers;  // serial numbers that a maker gives to several devices

    // Copy of m_ports after the last change, for readers, which must not wait for m_editing.
    mutable std::mutex m_mutex;
    std::vector<MidiPort> m_known;

    Published<Receiver> m_receiver {m_jack.cycles()};
    Published<std::vector<Source>> m_sources {m_jack.cycles()};
    Published<std::vector<Destination>> m_destinations {m_jack.cycles()};  // by number

    HandoffQueue<Message> m_queue {mostWaiting};
    std::vector<Message> m_waiting;  // sorted by time
    UsedMessages m_used;
};

bool areEqualDevices(const MidiPort& port, const MidiPort& other)
{
    return port.isOnline && port.isSource == other.isSource && port.name != other.name
        && (other.device.empty() ? isNumbered(other.name, port.device) : other.device == port.device);
}

MidiPorts::MidiPorts(JackClient& jack, std::string system)
    : m_implementation(std::make_unique<Implementation>(jack, std::move(system)))
{
}

MidiPorts::~MidiPorts() = default;

std::vector<MidiPort> MidiPorts::ports() const { return m_implementation->ports(); }

std::optional<MidiPort> MidiPorts::port(int number) const { return m_implementation->port(number); }

int MidiPorts::add(const MidiPort& port) { return m_implementation->add(port); }

std::shared_ptr<const MidiPorts::Assignment> MidiPorts::assignment() const { return m_implementation->assignment(); }

void MidiPorts::assign(const Assignment& assignment) { m_implementation->assign(assignment); }

std::shared_ptr<void> MidiPorts::listen(std::function<void(const std::vector<MidiPort>&)> hear)
{
    return m_implementation->listen(std::move(hear));
}

void MidiPorts::setReceiver(Receiver receiver) { m_implementation->setReceiver(std::move(receiver)); }

bool MidiPorts::send(int port, std::span<const uint8_t> message, uint64_t time)
{
    return m_implementation->send(port, message, time);
}
