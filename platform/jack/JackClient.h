// The program's one client of the JACK server, which serves audio and MIDI together: with two clients, MIDI could
// arrive a whole period late. It finds the server by itself, also one that starts later or restarts, but never starts
// one. The server may be PipeWire: see JackLibrary.h.
//
// In each cycle its parts take turns: all read their inputs (hear), then all process (play), then all send. Unless
// noted, functions are thread-safe but not real-time safe.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/GracePeriod.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Published.h"
#include "platform/base/Semaphore.h"
#include "platform/jack/FormerPeer.h"
#include "platform/jack/JackPort.h"

struct _jack_client;
struct JackLibrary;

// One process callback of JACK.
struct JackCycle {
    uint32_t frames = 0;
    uint32_t rate = 0;
    uint64_t time = 0;  // of the first frame, on the clock of microsecondsNow()
    const JackLibrary* library = nullptr;  // for access to MIDI buffers

    uint64_t timeOf(uint32_t frame) const { return time + frame * uint64_t(1'000'000) / rate; }
    // Returns the frame of this cycle that is closest to `when`.
    uint32_t frameAt(uint64_t when) const
    {
        const uint64_t frame = when <= time ? 0 : ((when - time) * rate + 500'000) / 1'000'000;
        return static_cast<uint32_t>(std::min<uint64_t>(frame, frames - 1));
    }
};

// A part of the program that processes audio or MIDI through the client.
class JackPart {
public:
    virtual ~JackPart() = default;

    // Called on JACK's real-time thread: no locks, no allocation, no system calls.
    virtual void hear(const JackCycle&) {}
    virtual void play(const JackCycle&) {}
    virtual void send(const JackCycle&) {}

    // Called on the client's notification thread, one at a time.
    virtual void serverComes() {}   // before the first cycle
    virtual void serverIsGone() {}  // after the last cycle
    // Some ports have gone. For what cannot wait until the server has finished the change: then portsChanged() is
    // called.
    virtual void portsAreLost() {}
    virtual void portsChanged() {}  // ports, their order or the period have changed; also called after serverComes()
};

// A port of another program or of the hardware.
struct JackPeer {
    std::string name;  // "client:port"
    std::vector<std::string> aliases {};
    bool isAudio = false;    // else MIDI
    bool isSource = false;   // false: receives data from the program
    bool isPhysical = false;  // belongs to a device: the hardware, or a virtual one of PipeWire
    uint32_t latency = 0;  // frames between the port and the wire
};

class JackClient {
public:
    // Connects before it returns, if a server is running and responds. An empty `server` means the default one.
    explicit JackClient(std::string name = "Corvina", std::string server = {});
    // All parts must have been removed and all ports destroyed.
    ~JackClient();
    // Call it before the program ends, without parts and ports. Returns false if the server does not answer: the
    // destructor would then wait for it, and this object must stay until the process has ended.
    bool end();
    JackClient(const JackClient&) = delete;
    JackClient& operator=(const JackClient&) = delete;

    bool isOnline() const { return m_isOnline; }
    // True for a short time after the server has started, when some of its ports may not be there yet.
    bool isServerNew() const;
    // True if the server has called the client for no cycle in the last five seconds. Any call that changes ports or
    // connections could then block forever, and so could the destructors. Waits until that is certain; usually it
    // returns at once.
    bool isServerHanging() const;
    // Sample rate and period. Without a server: the last known values, or 0.
    uint32_t rate() const { return m_rate; }
    uint32_t period() const { return m_period; }
    // True once after sound was lost because this program needed too much time for a cycle. Several losses within half
    // a second count as one. False for losses that other programs or the hardware have caused, and for those of the
    // first second after the server has started or changed its rate or period.
    bool takeOverload();
    // Changes the period for all programs on the server. Returns false if the server refuses.
    bool requestPeriod(uint32_t frames);
    // For the period that the user has chosen earlier. PipeWire forgets it when the client ends, so it is requested
    // each time that the client is connected there. A JACK server keeps its own.
    void restorePeriod(uint32_t frames);

    // All ports except those of this program and of other running copies of it. The system's default output and input
    // come first.
    std::vector<JackPeer> peers() const;
    // Unlike peers(), does not wait for the server while connections change.
    bool hasPeer(const std::string& name) const;

    // Adds a part. If a server is running, calls serverComes() of `part` on the calling thread before it returns.
    void add(JackPart& part);
    // Blocks until no callback of `part` is running; none is called afterwards.
    void remove(JackPart& part);

    // `name` is made unique. Never returns null: without a server, the port is registered when one appears.
    std::shared_ptr<JackPort> addPort(const std::string& name, JackPortKind kind,
        const std::vector<std::string>& connections = {});

    // Every cycle is a pass of this grace period: see GracePeriod.h.
    GracePeriod& cycles() { return m_cycles; }

private:
    friend class JackPort;
    struct Opening;

    static void wake(void* self) { static_cast<JackClient*>(self)->m_wake.post(); }
    void watch();
    void stop();
    void waitForChanges();
    bool isFalseAlarm();
    void waitForThreads();
    bool hasOnlyStandIn() const;
    std::vector<std::string> hardwareInOrder() const;
    bool open(uint64_t timeout);
    void setCallbacks(_jack_client* client);
    void waitWhileUnregistering();
    void close();
    void lookAtPorts();
    void noteInterruptions();
    bool isOfListener(const JackPort& output, const _jack_port* other) const;
    void updateConnections();
    void restoreChosenPeriod();
    void remove(JackPort& port);
    void runCycle(uint32_t frames);
    bool takesTooLong(uint64_t nanoseconds, uint32_t frames) const;
    void process(uint32_t frames);

    // The caller holds m_mutex.
    bool setPeriod(uint32_t frames);
    bool restoresPeriod() const;
    void registerPort(JackPort& port);
    void unregisterPort(const JackPort& port);
    void followRenamedPorts();
    void updateFormerPeers(const std::set<std::string>& peers, const std::set<std::string>& newPeers);
    void addFormerPeers();
    void updateConnections(JackPort& port, const std::set<std::string>& peers, const std::set<std::string>& newPeers);
    bool isObsolete(const JackPort::Connection& connection) const;
    bool isEarly(const JackPort::Connection& connection) const;
    bool connect(const JackPort& port, const std::string& other);
    void disconnect(const JackPort& port, const std::string& other);
    void publishPorts();

    const std::string m_name;
    const std::string m_server;

    std::atomic<bool> m_isOnline = false;
    std::atomic<uint64_t> m_onlineSince = 0;
    std::atomic<uint32_t> m_rate = 0;
    std::atomic<uint32_t> m_period = 0;
    int64_t m_clockOffset = 0;
    std::shared_ptr<Opening> m_opening;  // set while the server has not responded yet
    bool m_isRefused = false;            // a running server has refused the last attempt to connect

    GracePeriod m_cycles;
    std::optional<Reader> m_reader;  // recreated for each server, as JACK can kill its thread at any point
    Published<std::vector<JackPart*>> m_playingParts {m_cycles};
    Published<std::vector<JackPort*>> m_playingPorts {m_cycles};
    _jack_client* m_playingClient = nullptr;
    std::atomic<uint64_t> m_lastCycle = 0;  // its start time in microseconds
    // Times in microseconds; 0: not since the last overload.
    std::atomic<uint64_t> m_lastSlowCycle = 0;  // a cycle took almost all of its period
    std::atomic<uint64_t> m_lastLoss = 0;       // the server reported lost sound
    std::atomic<uint64_t> m_lastStart = 0;      // the server started or took another rate or period
    uint64_t m_lastOverload = 0;  // thread that calls takeOverload()

    // Held while callbacks of the parts run on the notification thread. Locked before m_mutex, and never by a part.
    std::mutex m_telling;
    std::vector<JackPart*> m_parts;

    mutable std::mutex m_mutex;
    const JackLibrary* m_library = nullptr;  // changes only while there is no client
    _jack_client* m_client = nullptr;
    std::vector<JackPort*> m_ports;
    uint32_t m_chosenPeriod = 0;         // 0: none
    uint64_t m_connectedSince = 0;       // time of the first connection to a device; 0: none yet
    bool m_isConnectionRefused = false;  // a connection has failed since the ports were last checked

    std::map<std::string, FormerPeer> m_formerPeers;

    std::vector<std::string> m_hardwareSeen;  // hardwareInOrder() at the last check; watcher thread
    HandoffQueue<uint32_t> m_newPorts {64};   // JACK port ids, collected since the ports were last checked
    HandoffQueue<std::pair<uint32_t, uint32_t>> m_endedConnections {64};
    HandoffQueue<std::pair<std::string, std::string>> m_renamedPorts {64};  // former and new name
    Semaphore m_wake;
    std::atomic<bool> m_hasLostPorts = false;  // since the ports were last checked
    std::atomic<bool> m_ends = false;
    std::atomic<bool> m_isServerGone = false;
    std::atomic<bool> m_isFreewheeling = false;
    std::atomic<bool> m_isClosing = false;  // set when parts must no longer process
    std::atomic<pid_t> m_notifier = 0;      // thread id of JACK's notification thread; 0 until its first callback
    std::timed_mutex m_unregistering;       // keeps the notification thread in a callback: see unregisterPort()
    Semaphore m_notifierWaits;
    std::thread m_watcher;
};
