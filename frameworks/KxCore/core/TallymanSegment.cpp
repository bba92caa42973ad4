/*
 * Exchanges commands, events and replies between two processes through one shared block with fixed
 * offsets. In both rings, the writer fills a slot and then advances the write index, and the
 * reader copies the slot and then advances the read index. Only these indexes and the two reply
 * flags are accessed atomically; their release stores and acquire loads make the plain bytes
 * written before them visible to the other side. A reply has a single place, guarded by a pending
 * flag that Tallyman sets and an acknowledged flag that the client sets.
 */
#include "frameworks/KxCore/core/TallymanSegment.h"

#include <sys/ipc.h>
#include <sys/shm.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <random>
#include <utility>

#include "platform/base/TextEncoding.h"

namespace tallyman {

namespace {

constexpr int kOnlyThisUser = 0600;

// These follow the command ring and its two indexes. The last number ends at 13824 + 4 = 13828,
// which is kSize.
enum Offset : size_t {
    kReplyAcknowledged = 13810,
    kReplyPending = 13811,
    kReplyObject = 13812,
    kReplyNumber = 13816,
    kReplyInteger = 13824
};

// The text field has 264 - 8 = 256 bytes: kMaxTextSize and a terminating zero.
enum CommandOffset : size_t { kCommandObject = 4, kCommandText = 8, kCommandNumber = 264, kCommandInteger = 268 };
enum EventOffset : size_t { kEventObject = 4, kEventNumber = 8, kEventInteger = 16 };

// Most numbers are not aligned.
template <typename T>
T get(const uint8_t* from)
{
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <typename T>
void put(uint8_t* to, T value)
{
    std::memcpy(to, &value, sizeof value);
}

// Another user could create a segment with the expected key, and transfer its ownership.
bool isFromThisUser(int id)
{
    shmid_ds about {};
    return shmctl(id, IPC_STAT, &about) == 0 && about.shm_perm.cuid == geteuid() && about.shm_perm.uid == geteuid();
}

}  // namespace

// Empty when both indexes are equal; one slot always stays free.
struct Segment::Ring {
    size_t slots;
    size_t slotSize;
    uint8_t numSlots;
    size_t readIndex;
    size_t writeIndex;
};
// The indexes lie directly behind the slots: 208 + 50 * 272 = 13808, and for events 4 + 10 * 20 =
// 204. As one slot stays free, the rings hold up to 49 commands and 9 events.
constexpr Segment::Ring Segment::commands {208, 272, 50, 13808, 13809};
constexpr Segment::Ring Segment::events {4, 20, 10, 204, 205};

std::optional<Segment> Segment::create()
{
    std::random_device random;
    for (int attempt = 0; attempt < 100; ++attempt) {
        // The shift keeps the key from being negative. IPC_PRIVATE is skipped, as a segment
        // created with it could not be found by its key.
        const auto key = key_t(random() >> 1);
        // IPC_EXCL makes a key that is already in use fail with EEXIST, which leads to another
        // attempt. A new segment is filled with zeros, so both rings start empty and no reply is
        // pending.
        const int id = key == IPC_PRIVATE ? -1 : shmget(key, kSize, IPC_CREAT | IPC_EXCL | kOnlyThisUser);
        if (id == -1 && key != IPC_PRIVATE && errno != EEXIST)
            return std::nullopt;
        int error = 0;
        if (id != -1)
            return attach(key, id, error);
    }
    return std::nullopt;
}

std::optional<Segment> Segment::open(key_t key, int& error)
{
    // Passing kSize makes this fail for a smaller segment, so the fixed offsets stay within the
    // memory.
    const int id = shmget(key, kSize, kOnlyThisUser);
    if (id == -1) {
        error = errno;
        return std::nullopt;
    }
    if (!isFromThisUser(id)) {
        error = EACCES;
        return std::nullopt;
    }
    return attach(key, id, error);
}

std::optional<Segment> Segment::attach(key_t key, int id, int& error)
{
    void* const bytes = shmat(id, nullptr, 0);
    if (bytes != reinterpret_cast<void*>(-1))
        return Segment(key, id, static_cast<uint8_t*>(bytes));
    // Saved first, as shmctl may change errno. The segment is then marked for deletion, because
    // System V segments otherwise outlive their processes.
    error = errno;
    shmctl(id, IPC_RMID, nullptr);
    return std::nullopt;
}

Segment::Segment(Segment&& other) noexcept
    : m_key(other.m_key), m_id(other.m_id), m_bytes(std::exchange(other.m_bytes, nullptr)),
      m_hasTakenReply(other.m_hasTakenReply)
{
}

// Only detaches; the segment itself stays until remove() is called. A moved-from object has no
// bytes and detaches nothing.
Segment::~Segment()
{
    if (m_bytes)
        shmdt(m_bytes);
}

void Segment::remove() const { shmctl(m_id, IPC_RMID, nullptr); }

uint8_t Segment::load(size_t offset) const
{
    return std::atomic_ref(m_bytes[offset]).load(std::memory_order_acquire);
}

void Segment::store(size_t offset, uint8_t value)
{
    std::atomic_ref(m_bytes[offset]).store(value, std::memory_order_release);
}

uint8_t* Segment::slotToWrite(const Ring& ring)
{
    const auto index = load(ring.writeIndex);
    // With 50 slots, write index 49 and read index 0 mean full, since (49 + 1) % 50 is 0. The
    // other side's index is only compared here, never used as an offset.
    const bool isFull = (index + 1) % ring.numSlots == load(ring.readIndex);
    return index < ring.numSlots && !isFull ? m_bytes + ring.slots + index * ring.slotSize : nullptr;
}

const uint8_t* Segment::slotToRead(const Ring& ring) const
{
    const auto index = load(ring.readIndex);
    const auto end = load(ring.writeIndex);
    // Both indexes are in shared memory and may hold any byte, so they are checked before an
    // address is computed from them.
    const bool isThere = index != end && index < ring.numSlots && end < ring.numSlots;
    return isThere ? m_bytes + ring.slots + index * ring.slotSize : nullptr;
}

void Segment::advance(const Ring& ring, size_t index) { store(index, uint8_t((load(index) + 1) % ring.numSlots)); }

bool Segment::writeCommand(const CommandRecord& command)
{
    const bool getsReply = command.code == Command::CreateProgressBar || command.code == Command::DoesBarExist;
    uint8_t* const slot = getsReply && !isReplySlotFree() ? nullptr : slotToWrite(commands);
    if (!slot)
        return false;
    // Clears what an earlier command left in the slot, and thereby also terminates the text.
    std::memset(slot, 0, commands.slotSize);
    slot[0] = uint8_t(command.code);
    put(slot + kCommandObject, command.object);
    const auto text = firstCharacters(command.text, CommandRecord::kMaxTextSize);
    std::memcpy(slot + kCommandText, text.data(), text.size());
    put(slot + kCommandNumber, command.number);
    put(slot + kCommandInteger, command.integer);
    // Must come last: from here on, the reader may use the slot.
    advance(commands, commands.writeIndex);
    return true;
}

std::optional<CommandRecord> Segment::readCommand()
{
    const uint8_t* const slot = slotToRead(commands);
    if (!slot)
        return std::nullopt;
    CommandRecord command {.code = Command(slot[0]), .object = get<uint32_t>(slot + kCommandObject)};
    // Copies a bounded number of bytes before looking for the terminator, so a text without one
    // cannot lead beyond the field.
    command.text.assign(reinterpret_cast<const char*>(slot) + kCommandText, CommandRecord::kMaxTextSize);
    command.text.resize(std::strlen(command.text.c_str()));
    const auto number = get<float>(slot + kCommandNumber);
    command.number = std::isfinite(number) ? number : 0;
    command.integer = get<int32_t>(slot + kCommandInteger);
    // Hands the slot back to the writer, so everything must have been copied by now.
    advance(commands, commands.readIndex);
    return command;
}

bool Segment::writeEvent(const EventRecord& event)
{
    uint8_t* const slot = slotToWrite(events);
    if (!slot)
        return false;
    slot[0] = uint8_t(event.code);
    put(slot + kEventObject, event.object);
    put(slot + kEventNumber, event.number);
    put(slot + kEventInteger, event.integer);
    advance(events, events.writeIndex);
    return true;
}

std::optional<EventRecord> Segment::readEvent()
{
    const uint8_t* const slot = slotToRead(events);
    if (!slot)
        return std::nullopt;
    const EventRecord event {Event(slot[0]), get<uint32_t>(slot + kEventObject), get<double>(slot + kEventNumber),
        get<int32_t>(slot + kEventInteger)};
    advance(events, events.readIndex);
    return event;
}

void Segment::writeReply(const Reply& reply)
{
    put(m_bytes + kReplyInteger, reply.integer);
    put(m_bytes + kReplyNumber, reply.number);
    put(m_bytes + kReplyObject, reply.object);
    // Set after the values, as the client reads them once it sees this flag.
    store(kReplyPending, 1);
}

bool Segment::withdrawTakenReply()
{
    const bool isTaken = load(kReplyAcknowledged) != 0;
    if (isTaken)
        store(kReplyPending, 0);
    return isTaken;
}

std::optional<Reply> Segment::takeReply()
{
    // While a taken reply is still pending, the slot does not count as free, so the same reply is
    // not returned twice.
    if (!isReplySlotFree() || load(kReplyPending) == 0)
        return std::nullopt;
    const Reply reply {get<uint32_t>(m_bytes + kReplyObject), get<double>(m_bytes + kReplyNumber),
        get<int32_t>(m_bytes + kReplyInteger)};
    store(kReplyAcknowledged, 1);
    m_hasTakenReply = true;
    return reply;
}

// Clears the acknowledgement of the previous reply before a new command is sent: otherwise Tallyman would withdraw the
// new reply at once.
bool Segment::isReplySlotFree()
{
    // Tallyman has withdrawn the reply, which completes the exchange: pending, acknowledged, no
    // longer pending, no longer acknowledged.
    if (m_hasTakenReply && load(kReplyPending) == 0) {
        store(kReplyAcknowledged, 0);
        m_hasTakenReply = false;
    }
    return !m_hasTakenReply;
}

}  // namespace tallyman
