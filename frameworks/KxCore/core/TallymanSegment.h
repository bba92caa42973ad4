// The System V shared memory between Tallyman, which shows progress bars, and its client. The client writes commands
// into one ring buffer, Tallyman writes events into another; two of the commands have a reply. Numbers have native byte
// order.
//
//     auto segment = tallyman::Segment::create();           // the client, which starts Tallyman with segment->key()
//     segment->writeCommand({.code = Command::SetProgress, .object = bar, .number = 0.5});
//
// Each side writes only its own part, on one thread. Data from the other side are validated here.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace tallyman {

enum class Command : uint8_t {
    None = 0,
    StartWatchdog = 1,      // integer: process id of the client
    CreateProgressBar = 2,  // integer: CreateFlags; object: parent. Reply: object is the new bar; 0: failed
    RemoveProgressBar = 3,
    SetProgress = 4,        // number; the bar becomes determinate
    SetIndeterminate = 5,   // integer: on or off
    SetMaxValue = 6,        // number; 0: the bar becomes indeterminate; otherwise determinate
    SetMinValue = 7,        // number
    SetLabel = 8,           // text; also makes the bar visible
    SetProgressInfo = 9,    // text
    DoesBarExist = 10,      // reply: object is the bar, integer is 1 or 0
    CheckAbort = 32,        // enables the abort button
    ActivateWindow = 48,
    SuppressWindow = 49,    // integer: whether
    HoldWindow = 50,        // integer: on or off; calls are counted
    SetWindowX = 51,        // number: the left edge
    SetWindowY = 52,        // number: lower edge, measured upwards from the bottom
    ShutDown = 255
};
enum CreateFlags : int32_t { IsTimeFiltered = 1, HasParent = 4 };

enum class Event : uint8_t {
    Ready = 1,
    AbortRequested = 4,  // object and integer: the bar
    WindowShown = 16,
    WindowHidden = 17,   // object and integer: the frontmost process, or -1
    WindowMovedX = 19,   // number: the left edge
    WindowMovedY = 20    // number: upper edge, measured upwards from the bottom
};

struct CommandRecord {
    static constexpr size_t kMaxTextSize = 255;  // in bytes

    Command code = Command::None;
    uint32_t object = 0;  // usually a progress bar
    std::string text;     // UTF-8; truncated without splitting characters
    float number = 0;     // always finite
    int32_t integer = 0;
};

struct EventRecord {
    Event code = Event::Ready;
    uint32_t object = 0;
    double number = 0;
    int32_t integer = 0;
};

struct Reply {
    uint32_t object = 0;
    double number = 0;
    int32_t integer = 0;
};

class Segment {
public:
    static constexpr size_t kSize = 13828;

    // Creates a segment that only this user can open. Returns nullopt on failure.
    static std::optional<Segment> create();
    // Opens the segment of a client of the same user. Returns nullopt if there is none (`error` is ENOENT) or it cannot
    // be used (other errors).
    static std::optional<Segment> open(key_t key, int& error);
    Segment(Segment&& other) noexcept;
    Segment& operator=(Segment&&) = delete;
    ~Segment();

    key_t key() const { return m_key; }
    // Marks the segment for deletion: no other process can open it, and it is freed when the last process detaches. Can
    // be called repeatedly.
    void remove() const;

    // ---- The client ----

    // Returns false if the ring is full or the last reply is still pending; try again later.
    bool writeCommand(const CommandRecord& command);
    std::optional<EventRecord> readEvent();
    // Returns nullopt until the reply has arrived. Take it before writing another command that has a reply.
    std::optional<Reply> takeReply();

    // ---- Tallyman ----

    std::optional<CommandRecord> readCommand();
    // Returns false if the ring is full.
    bool writeEvent(const EventRecord& event);
    void writeReply(const Reply& reply);
    // If the client has taken the reply, clears it and returns true.
    bool withdrawTakenReply();

private:
    struct Ring;
    static const Ring commands;
    static const Ring events;

    Segment(key_t key, int id, uint8_t* bytes) : m_key(key), m_id(id), m_bytes(bytes) {}
    static std::optional<Segment> attach(key_t key, int id, int& error);

    bool isReplySlotFree();
    uint8_t load(size_t offset) const;
    void store(size_t offset, uint8_t value);
    uint8_t* slotToWrite(const Ring& ring);
    const uint8_t* slotToRead(const Ring& ring) const;
    void advance(const Ring& ring, size_t index);

    key_t m_key;
    int m_id;
    uint8_t* m_bytes;
    bool m_hasTakenReply = false;  // the reply was taken, but not yet cleared by Tallyman
};

}  // namespace tallyman
