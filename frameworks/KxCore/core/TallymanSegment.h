// The System V shared memory through which a client has Tallyman show progress bars. The client writes commands into one
// ring and Tallyman events into another; two commands get a reply. Numbers have the machine's byte order.
//
//     auto segment = tallyman::Segment::create();           // the client, which starts Tallyman with segment->key()
//     segment->writeCommand({.code = Command::SetProgress, .object = bar, .number = 0.5});
//
// Each side writes only what is its own, and one thread of it does. What the other side has written is checked here.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace tallyman {

enum class Command : uint8_t {
    None = 0,
    StartWatchdog = 1,      // integer: the client's process
    CreateProgressBar = 2,  // integer: CreateFlags; object: the parent. The reply's object is the new bar, 0 if there is none
    RemoveProgressBar = 3,
    SetProgress = 4,        // number; the bar becomes determinate
    SetIndeterminate = 5,   // integer: whether
    SetMaxValue = 6,        // number; 0 makes the bar indeterminate, any other determinate
    SetMinValue = 7,        // number
    SetLabel = 8,           // text; this shows the bar
    SetProgressInfo = 9,    // text
    DoesBarExist = 10,      // the reply's object is the bar, its integer 1 or 0
    CheckAbort = 32,        // enables the abort button
    ActivateWindow = 48,
    SuppressWindow = 49,    // integer: whether
    HoldWindow = 50,        // integer: whether; these are counted
    SetWindowX = 51,        // number: the left edge
    SetWindowY = 52,        // number: the lower edge, counted upwards
    ShutDown = 255
};
enum CreateFlags : int32_t { IsTimeFiltered = 1, HasParent = 4 };

enum class Event : uint8_t {
    Ready = 1,
    AbortRequested = 4,  // object and integer: the bar
    WindowShown = 16,
    WindowHidden = 17,   // object and integer: the process in front, or -1
    WindowMovedX = 19,   // number: the left edge
    WindowMovedY = 20    // number: the upper edge, counted upwards
};

struct CommandRecord {
    static constexpr size_t kMaxTextSize = 255;  // bytes

    Command code = Command::None;
    uint32_t object = 0;  // a progress bar, as a rule
    std::string text;     // UTF-8; what is too long is cut off behind a whole character
    float number = 0;     // never infinite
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

    // A new one, which only this user can open. None when the system refuses.
    static std::optional<Segment> create();
    // That of a client of the same user. None when there is none, with ENOENT, or when it cannot be used, with another
    // `error`.
    static std::optional<Segment> open(key_t key, int& error);
    Segment(Segment&& other) noexcept;
    Segment& operator=(Segment&&) = delete;
    ~Segment();

    key_t key() const { return m_key; }
    // From now on nobody else finds it, and it ends with the last process that still has it. Can be called twice.
    void remove() const;

    // ---- The client ----

    // False while it has to wait: for a free slot, or for the end of the last reply.
    bool writeCommand(const CommandRecord& command);
    std::optional<EventRecord> readEvent();
    // None while it is not there. Before it is taken, no other command that gets one may be written.
    std::optional<Reply> takeReply();

    // ---- Tallyman ----

    std::optional<CommandRecord> readCommand();
    // False while the ring is full.
    bool writeEvent(const EventRecord& event);
    void writeReply(const Reply& reply);
    // Whether the client has taken the reply, which then is withdrawn.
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
    bool m_hasTakenReply = false;  // and Tallyman has not withdrawn it yet
};

}  // namespace tallyman
