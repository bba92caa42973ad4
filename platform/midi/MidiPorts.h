// The MIDI ports of this machine: hardware and other programs. Ports come and go while the program plays; each keeps
// its number for the whole run and its unique id for good. Every source is listened to from the moment it appears.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

class JackClient;

struct MidiPort {
    int number = 0;         // counts from 0; a port that comes back gets its old one
    int32_t uniqueId = 0;   // the same in every run, never 0; the source and the destination of a device differ
    bool isSource = false;  // true: the program hears it; false: the program sends to it
    bool isOnline = false;
    bool wasOnline = false;  // at any time of this run
    std::string name;
    std::string manufacturer {};  // this and the following are empty when the system does not tell
    std::string model {};
    std::string serialNumber {};

    bool operator==(const MidiPort&) const = default;
};

// What a source sent, byte for byte. A long system exclusive message may arrive in several packets.
struct MidiPacket {
    int port = 0;       // MidiPort::number
    uint64_t time = 0;  // when it arrived, on the clock of microsecondsNow()
    std::span<const uint8_t> bytes;
    uint32_t frame = 0;  // that time in the period
    // In place of bytes: the source was cut off for a moment, and what it sent meanwhile is lost.
    bool isInterruption = false;
};

class MidiPorts {
public:
    // Called on the thread that plays: no locks, no allocation, no system calls. `bytes` are gone when it returns.
    using Receiver = std::function<void(const MidiPacket&)>;

    // `jack` outlives the object.
    explicit MidiPorts(JackClient& jack);
    ~MidiPorts();
    MidiPorts(const MidiPorts&) = delete;
    MidiPorts& operator=(const MidiPorts&) = delete;

    // All ports that were seen in this run, by number. From any thread but those that play, as the next four.
    std::vector<MidiPort> ports() const;
    std::optional<MidiPort> port(int number) const;

    // Lists a port that is known from an earlier run, offline until it comes, and answers its number. A port of that
    // name and direction that is listed already stays as it is.
    int add(const MidiPort& port);

    // Calls `hear` with all ports after some came or went, on a thread of its own or the one that adds a port. When the
    // returned object goes, no call runs afterwards.
    [[nodiscard]] std::shared_ptr<void> listen(std::function<void(const std::vector<MidiPort>&)> hear);

    // From now on `receiver` gets everything that sources send, in order of time. The one before is not running any
    // more when this returns.
    void setReceiver(Receiver receiver);

    // Sends one whole message to a destination at `time` (on the clock of microsecondsNow(); 0 or past: at once). A
    // packet that is sent on with its own time keeps its place. Messages of the same time keep their order. What goes
    // to a port that is not there is dropped. False when nothing can be sent at all, or too much is waiting. From any
    // thread; only messages of more than 3 bytes allocate.
    bool send(int port, std::span<const uint8_t> message, uint64_t time = 0);

private:
    class Implementation;
    std::unique_ptr<Implementation> m_implementation;
};
