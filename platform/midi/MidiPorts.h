// The MIDI ports of this machine: hardware and other programs. Ports can appear and disappear at any time. Each keeps
// its number until the program exits, and its unique id across runs. Every source is connected as soon as it appears.
//
// Equal devices ("Keys", "Keys 2") are told apart by what HardwareId.h knows of them. Concerts store that, and add()
// brings each device back to its port. Where nothing is known, they get their ports in the order of their names.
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
    int number = 0;         // from 0; a port that returns keeps its number
    int32_t uniqueId = 0;   // constant across runs, never 0; differs between the source and the destination of a device
    bool isSource = false;  // true: input to the program; false: output
    bool isOnline = false;
    int numConnections = 0;  // how often it has come online since the program started
    bool isHardware = false;  // the device that was online last; false: another program
    std::string name;
    std::string manufacturer {};  // this and the following are empty if unknown
    std::string model {};
    // See HardwareId.h. Of the device that is online, else of the one that the port waits for.
    std::string serialNumber {};
    std::string location {};
    // The device that was online last, without the number that tells equal ones apart.
    std::string device {};
    // Online, and known to be the device that add() has asked for, or that was there before it was switched off.
    bool isRecognized = false;

    bool operator==(const MidiPort&) const = default;
};

// Whether `other` is kept for another device with the same name as the one that is online at `port`.
bool areEqualDevices(const MidiPort& port, const MidiPort& other);

// Raw bytes from a source. A long system exclusive message may arrive in several packets.
struct MidiPacket {
    int port = 0;       // MidiPort::number
    uint64_t time = 0;  // arrival time on the clock of microsecondsNow()
    std::span<const uint8_t> bytes;
    uint32_t frame = 0;  // arrival time as a frame offset in the current period
    // If true, there are no bytes: the source was disconnected for a moment, and messages may have been lost.
    bool isInterruption = false;
};

class MidiPorts {
public:
    // Called on a real-time thread: no locks, no allocation, no system calls. `bytes` are valid only during the call.
    using Receiver = std::function<void(const MidiPacket&)>;

    // `jack` must outlive this object. `system`: see hardwareId().
    explicit MidiPorts(JackClient& jack, std::string system = "/sys");
    ~MidiPorts();
    MidiPorts(const MidiPorts&) = delete;
    MidiPorts& operator=(const MidiPorts&) = delete;

    // All ports seen since the program started, by number. This and the next six functions are thread-safe, but not
    // real-time safe.
    std::vector<MidiPort> ports() const;
    std::optional<MidiPort> port(int number) const;

    // Adds a port that is known from an earlier run, as offline until it appears, and returns its number. If a port
    // with this name and direction is already listed, only its device can change: the one with this serial number or
    // location gets the port, and another one that has it moves.
    int add(const MidiPort& port);

    // Which device each port belongs to now. With assign(), all devices go back to the ports that they had then:
    // another concert may have asked for others with add().
    struct Assignment;
    std::shared_ptr<const Assignment> assignment() const;
    void assign(const Assignment& assignment);

    // Calls `hear` with all ports after any change, on the notification thread or the thread that calls add(), until
    // the returned token is destroyed. Destroying it waits for a running call.
    [[nodiscard]] std::shared_ptr<void> listen(std::function<void(const std::vector<MidiPort>&)> hear);

    // Replaces the function that receives everything that sources send, in order of time. Blocks until the previous
    // receiver has returned.
    void setReceiver(Receiver receiver);

    // Sends one complete message to a destination at `time` (clock of microsecondsNow(); 0 or past: at once). A packet
    // that is forwarded with its own time keeps its frame offset. Messages with the same time stay in order. Messages
    // to offline ports are dropped. Returns false if the queue is full or nothing can be sent at all. Thread-safe;
    // real-time safe for messages of up to 3 bytes, as longer ones allocate.
    bool send(int port, std::span<const uint8_t> message, uint64_t time = 0);

private:
    class Implementation;
    std::unique_ptr<Implementation> m_implementation;
};
