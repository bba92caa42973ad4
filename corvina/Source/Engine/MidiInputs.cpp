/*
 * Keeps one record per MIDI input slot, guesses from its events whether it is played as keys or
 * controls, and detects packet rates that suggest a loop. Changes to the slots are made under a
 * lock and published as a new list, which played reads without locking. Both lists share the same
 * inputs.
 */
#include "corvina/Source/Engine/MidiInputs.h"

#include <utility>

namespace {

// More packets within this time than a MIDI cable can carry.
constexpr int packetsOfLoop = 2500;
// That is one packet per 250 microseconds on average; a single byte takes 320 on a MIDI cable.
constexpr uint64_t timeOfLoop = 625'000;  // microseconds
constexpr uint64_t lengthOfPacket = 100;  // microseconds

constexpr size_t mostPads = 16;

}  // namespace

void MidiInput::noteUse(const CEv& event)
{
    if (event.isNoteOn())
        m_played.set(size_t(event.data1));
    // Repeated notes count once. The 17th different note makes the input Keys, and it then stays
    // so.
    if (event.isNoteOn() && m_played.count() > mostPads)
        use = MIDIInputUse::Keys;
    else if (use != MIDIInputUse::Keys)
        use = MIDIInputUse::Controls;
}

bool MidiInput::didReceive(uint64_t time, uint32_t numSent)
{
    const bool isSentOn = std::exchange(m_numSent, numSent) != numSent;
    // Packets close together count as one, unless numSent has changed in between. The time runs
    // from the last counted packet: of packets at 0, 60 and 120, only the second is skipped.
    if (m_lastPacket && !isSentOn && time < *m_lastPacket + lengthOfPacket)
        return false;
    m_lastPacket = time;
    if (m_packets == 0)
        m_firstPacket = time;
    if (++m_packets < packetsOfLoop)
        return false;
    m_packets = 0;
    return time - m_firstPacket < timeOfLoop;
}

WsMIDIPortReference MidiInputs::portInSlot(int32_t slot)
{
    return slot == 0 ? WsMIDIPortReference::all() : WsMIDIPortReference {WsMIDIPortReference::Hardware, slot};
}

MidiInput* MidiInputs::played(int32_t slot) const
{
    const auto* inputs = played();
    // A negative slot becomes a huge index and so gives null.
    const auto index = static_cast<size_t>(slot);
    return inputs && index < inputs->size() ? (*inputs)[index].get() : nullptr;
}

std::shared_ptr<MidiInput> MidiInputs::at(int32_t slot) const
{
    std::lock_guard lock(m_lock);
    const auto index = static_cast<size_t>(slot);
    return index < m_slots.size() ? m_slots[index] : nullptr;
}

// Slots are only added, so the order of concurrent calls does not matter.
void MidiInputs::addPorts(size_t ports)
{
    std::lock_guard lock(m_lock);
    if (m_slots.size() > ports)
        return;
    // Slot 0 stands for all ports, so 2 ports need 3 slots.
    while (m_slots.size() <= ports)
        m_slots.push_back(std::make_shared<MidiInput>());
    m_published.publish(std::make_unique<Slots>(m_slots));
}

void MidiInputs::liftSuspensions()
{
    std::lock_guard lock(m_lock);
    for (const auto& each : m_slots)
        each->isSuspended = false;
}
