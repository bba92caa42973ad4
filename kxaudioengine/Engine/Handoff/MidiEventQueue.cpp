/*
 * Events pass from push() through a handoff queue into a sorted vector, where first() shows the
 * next one and pop() removes it. The number of waiting events covers both places and limits what
 * push() accepts. Events removed as played update the masks of used channels and sounding notes,
 * from which keepOnlyNoteEnds() decides which note-offs are still needed.
 */
#include "kxaudioengine/Engine/Handoff/MidiEventQueue.h"

#include <algorithm>
#include <vector>

#include "platform/base/HandoffQueue.h"

namespace {

uint16_t channelBit(const MidiRegion& event) { return uint16_t(1U << midi::channelIndexOf(event.status)); }

struct Event {
    MidiEventQueue::Waiting region;
    bool endsNote = false;  // a generated or late note-off, which may be queued out of order
};

}  // namespace

struct MidiEventQueue::Events {
    Events(Long places, Long forAll) : room(places), roomForAll(forAll), incoming(size_t(places))
    {
        sorted.reserve(size_t(places));
    }

    // Sorts newly pushed events in. The host queues events in order of time; only generated note-offs can be out of
    // order.
    void fetch()
    {
        while (auto event = incoming.take()) {
            auto place = sorted.end();
            // Moves only past note ends that are due later: with a note end at 1479 waiting, an
            // event due at 1200 goes before it, one due at 1479 behind it.
            while (place != sorted.begin() + first && std::prev(place)->endsNote
                && std::prev(place)->region.due > event->region.due)
                --place;
            // No more events wait than there are places, so a full vector has removed events at
            // its front. Erasing these makes room without an allocation; the offset is kept
            // because erasing invalidates `place`.
            if (sorted.size() == sorted.capacity()) {
                const auto offset = place - sorted.begin() - first;
                sorted.erase(sorted.begin(), sorted.begin() + first);
                first = 0;
                place = sorted.begin() + offset;
            }
            sorted.insert(place, *event);
        }
    }

    void pop()
    {
        if (++first == std::ptrdiff_t(sorted.size())) {
            sorted.clear();
            first = 0;
        }
        waiting.fetch_sub(1);
    }

    const Long room;
    const Long roomForAll;  // room for all events; the rest is reserved for note-offs
    std::atomic<Long> waiting = 0;
    HandoffQueue<Event> incoming;
    std::vector<Event> sorted;  // never grows beyond its capacity
    std::ptrdiff_t first = 0;
};

MidiEventQueue::MidiEventQueue(Kind kind)
    : m_events(kind == Live ? std::make_unique<Events>(1024, 768) : std::make_unique<Events>(127, 127))
{
}

MidiEventQueue::~MidiEventQueue() = default;

Long MidiEventQueue::push(const MidiRegion& event, Position due)
{
    auto& events = *m_events;
    const Long count = event.length > 0 ? 2 : 1;
    const Long room = event.isNoteOff() ? events.room : events.roomForAll;
    // Claims the room before checking it. With 767 events waiting in a live queue, a note with a
    // length is refused (769 > 768), while a single note-off may still use the reserve up to 1024.
    if (events.waiting.fetch_add(count) + count > room) {
        events.waiting.fetch_sub(count);
        return kQueueFullErr;
    }

    // The incoming queue has as many slots as there is room, so adding cannot fail from here on.
    bool taken = events.incoming.tryAdd({{event, due}, event.isLate});
    // A note-on with velocity 0 ends the note. A note due at 1000 with length 480 gets its end at
    // 1479.
    if (event.length > 0) {
        MidiRegion end = event;
        end.length = 0;
        end.data2 = 0;
        taken = events.incoming.tryAdd({{end, due + event.length - 1}, true}) && taken;
    }
    return taken ? 0 : kQueueFullErr;
}

bool MidiEventQueue::isEmpty() const { return m_events->waiting == 0; }

const MidiEventQueue::Waiting* MidiEventQueue::first()
{
    auto& events = *m_events;
    events.fetch();
    return events.sorted.empty() ? nullptr : &events.sorted[size_t(events.first)].region;
}

void MidiEventQueue::pop(bool played)
{
    // Fetches nothing: an event that was pushed after first() may belong in front of the one to remove.
    auto& events = *m_events;
    if (events.sorted.empty())
        return;
    if (played)
        account(events.sorted[size_t(events.first)].region);
    events.pop();
}

void MidiEventQueue::account(const MidiRegion& event)
{
    usedChannels = usedChannels | channelBit(event);
    auto& sounding = noteChannels[event.data1 & 0x7F];
    // Must come before the masks are set: it clears the sounding bit of a late note, which a new
    // note-on of the same key then sets again.
    if (event.isNoteOn() || event.isNoteOff())
        endLateNote(event);
    if (event.isNoteOn())
        sounding |= channelBit(event);
    else if (event.isNoteOff())
        sounding &= uint16_t(~channelBit(event));
    if (event.isNoteOn() && event.isLate)
        m_lateNotes[event.data1 & 0x7F] |= channelBit(event);
}

bool MidiEventQueue::endLateNote(const MidiRegion& event)
{
    const size_t key = event.data1 & 0x7F;
    const uint16_t channel = channelBit(event);
    if (!(m_lateNotes[key] & channel))
        return false;
    m_lateNotes[key] &= uint16_t(~channel);
    noteChannels[key] &= uint16_t(~channel);
    return true;
}

uint32_t MidiEventQueue::keepOnlyNoteEnds()
{
    auto& events = *m_events;
    events.fetch();
    uint32_t channels = usedChannels;
    usedChannels = 0;

    std::vector<Event> ends;
    // Keeps one note-off per sounding key and channel. Clearing the bit drops further ones, and
    // those of notes that have not begun.
    for (auto event = events.sorted.begin() + events.first; event != events.sorted.end(); ++event) {
        auto& sounding = noteChannels[event->region.data1 & 0x7F];
        if (!event->region.isNoteOff() || !(sounding & channelBit(event->region)))
            continue;
        sounding &= uint16_t(~channelBit(event->region));
        channels |= channelBit(event->region);
        event->region.due = kNow;
        ends.push_back(*event);
    }
    // Subtracts only the dropped events, so that events pushed since fetch() stay counted: of 10
    // entries with 3 already removed and 2 kept, 5 are dropped.
    events.waiting.fetch_sub(Long(events.sorted.size()) - Long(events.first) - Long(ends.size()));
    events.first = 0;
    events.sorted.assign(ends.begin(), ends.end());
    return channels;
}
