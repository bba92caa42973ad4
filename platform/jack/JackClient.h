// The program's one client of the JACK server, which serves audio and MIDI together: with two, MIDI could come a whole
// period late. It finds the server by itself, also one that starts later or starts anew, and never starts one.
// The server may be PipeWire: see JackLibrary.h.
//
// Its parts take turns in each cycle: first all hear, then all play, then all send. Unless said otherwise, operations
// are called from any thread but those that play.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "platform/base/GracePeriod.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Published.h"
#include "platform/base/Semaphore.h"
#include "platform/jack/JackPort.h"

struct _jack_client;
struct JackLibrary;

// One call of JACK.
struct JackCycle {
    uint32_t frames = 0;
    uint32_t rate = 0;
    uint64_t time = 0;  // of the first frame, on the clock of microsecondsNow()
    const JackLibrary* library = nullptr;  // which reads and writes MIDI buffers

    uint64_t timeOf(uint32_t frame) const { return time + frame * uint64_t(1'000'000) / rate; }
    // The nearest one of this cycle.
    uint32_t frameAt(uint64_t when) const
    {
        const uint64_t frame = when <= time ? 0 : ((when - time) * rate + 500'000) / 1'000'000;
        return static_cast<uint32_t>(std::min<uint64_t>(frame, frames - 1));
    }
};

// A part of the program that plays through the client.
class JackPart {
public:
    virtual ~JackPart() = default;

    // On JACK's thread, which plays: no locks, no allocation, no system calls.
    virtual void hear(const JackCycle&) {}
    virtual void play(const JackCycle&) {}
    virtual void send(const JackCycle&) {}

    // On the client's own thread, one at a time.
    virtual void serverComes() {}   // the first cycle follows
    virtual void serverIsGone() {}  // no cycle runs any more
    virtual void portsChanged() {}  // ports came, went or changed, the period too; also after serverComes()
};

// A port of another program or of the hardware.
struct JackPeer {
    std::string name;  // "client:port"
    std::vector<std::string> aliases {};
    bool isAudio = false;    // else MIDI
    bool isSource = false;   // else it takes what the program sends
    bool isPhysical = false;
    uint32_t latency = 0;  // frames between the port and the wire
};

class JackClient {
public:
    // Takes the server that is there when the constructor runs, before it returns. An empty `server` is the default
    // one.
    explicit JackClient(std::string name = "Corvina", std::string server = {});
    // All parts and ports are gone by then.
    ~JackClient();
    JackClient(const JackClient&) = delete;
    JackClient& operator=(const JackClient&) = delete;

    bool isOnline() const { return m_isOnline; }
    // The server came so lately that ports which were on the one before may still be missing.
    bool isServerNew() const;
    // Those of the last server while none is there, and 0 before the first.
    uint32_t rate() const { return m_rate; }
    uint32_t period() const { return m_period; }
    // For every program on the server. False when it refuses.
    bool requestPeriod(uint32_t frames);

    // All ports but those of this program and of other copies of it.
    std::vector<JackPeer> peers() const;

    // Tells `part` at once, on the calling thread, about the server that is there.
    void add(JackPart& part);
    // When it returns, nothing of `part` runs and nothing of it will be called.
    void remove(JackPart& part);

    // `name` is made unique. Never null: without a server the port waits for one.
    std::shared_ptr<JackPort> addPort(const std::string& name, JackPortKind kind,
        const std::vector<std::string>& connections = {});

    // Every cycle is a pass of it: see GracePeriod.h.
    GracePeriod& cycles() { return m_cycles; }

private:
    friend class JackPort;

    static void wake(void* self) { static_cast<JackClient*>(self)->m_wake.post(); }
    void watch();
    void waitForChanges();
    void waitForThreads();
    bool hasOnlyStandIn() const;
    bool open();
    void setCallbacks(_jack_client* client);
    void close();
    void lookAtPorts();
    void noteInterruptions();
    void updateConnections();
    void updateConnections(JackPort& port, const std::set<std::string>& peers, const std::set<std::string>& newPeers);
    void remove(JackPort& port);
    void runCycle(uint32_t frames);
    void process(uint32_t frames);

    // With m_mutex.
    void registerPort(JackPort& port);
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
    bool m_isRefused = false;  // at the last attempt to open, by a server that is there

    GracePeriod m_cycles;
    std::optional<Reader> m_reader;  // a new one for each server, as JACK can stop its thread anywhere
    Published<std::vector<JackPart*>> m_playingParts {m_cycles};
    Published<std::vector<JackPort*>> m_playingPorts {m_cycles};
    _jack_client* m_playingClient = nullptr;
    std::atomic<uint64_t> m_lastCycle = 0;  // when it began, in microseconds

    // Held while the parts are told something. Taken before m_mutex, and never by a part.
    std::mutex m_telling;
    std::vector<JackPart*> m_parts;

    mutable std::mutex m_mutex;
    const JackLibrary* m_library = nullptr;  // changes only while there is no client
    _jack_client* m_client = nullptr;
    std::vector<JackPort*> m_ports;
    bool m_isConnectionRefused = false;  // since ports were last looked at

    HandoffQueue<uint32_t> m_newPorts {64};  // by JACK's numbers, since ports were last looked at
    HandoffQueue<uint32_t> m_disconnectedPorts {64};
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;
    std::atomic<bool> m_isServerGone = false;
    std::atomic<bool> m_isClosing = false;  // no part plays any more
    std::atomic<pid_t> m_notifier = 0;  // JACK's thread that tells about changes; 0 before it told the first
    std::thread m_watcher;
};
