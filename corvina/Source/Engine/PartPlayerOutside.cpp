// What instruments outside the computer receive before a patch plays them: their sound with its values, and what they
// have missed while their cable was loose.
#include <algorithm>
#include <bitset>
#include <span>
#include <utility>

#include "corvina/Source/Engine/PartPlayer.h"

using enum midi::Kind;
using enum midi::Controller;

// Sent before anything that the new parts play. Instruments that stay in play get nothing, as it could cut off notes.
void PartPlayer::setUpOutsideInstruments(bool restoresValues)
{
    const auto& all = m_performance->outsideInstruments;
    const std::span instruments(all.data(), std::min(all.size(), mostOutsideInstruments));
    size_t room = mostOutsideValues;  // several instruments can share a port and channel, and each gets the values
    for (const auto& each : instruments) {
        if (std::ranges::find(m_outsideInstruments, each) != m_outsideInstruments.end())
            continue;
        greet(each);
        sendOutsideValues(each.destination, true, room);  // an instrument only takes its bank with the next program
        if (each.program >= 0)
            send(each.destination, eventFromMessage(ProgramChange, uint8_t(each.program)));
        if (!restoresValues)
            sendOutsideValues(each.destination, false, room);
    }
    // Those of other patches may still sound, too.
    for (const auto& [port, connection] : m_performance->outsidePorts) {
        for (const auto& known : m_greeted) {
            if (known.destination.port == port)
                greet({.destination = known.destination, .connection = connection});
        }
    }
    m_outsideInstruments.assign(instruments.begin(), instruments.end());
}

// An instrument that comes back may have missed what was let go meanwhile, or have lost its power.
void PartPlayer::greet(const OutsideInstrument& instrument)
{
    const auto& destination = instrument.destination;
    const auto known = std::ranges::find(m_greeted, destination, &Greeted::destination);
    if (known == m_greeted.end()) {
        if (m_greeted.size() < mostOutsideInstruments)
            m_greeted.push_back({destination, instrument.connection});
        return;
    }
    if (std::exchange(known->connection, instrument.connection) == instrument.connection)
        return;
    known->program = -1;
    const bool isPedalDown = isSustained(destination);
    std::bitset<midi::keyCount> held;
    m_notes.forEachHeld([&](const HeldNote& note) {
        if (note.destination == destination)
            held.set(size_t(note.soundingKey));
    });
    send(destination, eventFromMessage(ControlChange, Sustain, isPedalDown ? midi::highestValue : 0));
    const bool isHeld = held.any() || isPedalDown;
    if (!isHeld)
        send(destination, eventFromMessage(ControlChange, AllNotesOff, 0));
    for (size_t key = 0; isHeld && key < held.size(); ++key) {
        if (!held[key])
            send(destination, eventFromMessage(NoteOff, uint8_t(key), 0));
    }
    expectMoves(destination);
}

void PartPlayer::sendOutsideValues(const PartDestination& destination, bool areBanks, size_t& room)
{
    for (const auto& value : m_performance->outsideValues) {
        if (room == 0 || value.destination != destination || isBank(value.event) != areBanks)
            continue;
        send(destination, value.event);
        --room;
    }
}

void PartPlayer::chooseSound(const PartDestination& destination, const CEv& event)
{
    send(destination, event);
    sendMissedMoves();
}

// Remembers the bank or program, which is about to be sent. Returns false if notes are held on an instrument that has
// this program already: many instruments would cut them off.
bool PartPlayer::needsSound(const PartDestination& destination, const CEv& event)
{
    const auto known = std::ranges::find(m_greeted, destination, &Greeted::destination);
    if (known == m_greeted.end())
        return true;
    const int32_t value = event.value7();
    if (isBank(event)) {
        int32_t& bank = event.isController(BankSelect) ? known->bank : known->fineBank;
        if (std::exchange(bank, value) != value)
            known->program = -1;
        return true;
    }
    bool isHeld = isSustained(destination);
    m_notes.forEachHeld([&](const HeldNote& note) { isHeld |= note.destination == destination; });
    return std::exchange(known->program, value) != value || !isHeld;
}

void PartPlayer::renewOutsideInstruments()
{
    m_renewsOutside = true;
    m_outputs.wake();
}

void PartPlayer::leaveOutsideInstruments()
{
    m_outsideInstruments.clear();
    for (auto& known : m_greeted)
        known.program = -1;
    m_lastHandedOver = 0;
}

bool PartPlayer::holdsFormerPatchOutside() const
{
    bool isHolding = std::ranges::any_of(m_controls, [&](const HeldControl& held) {
        return held.isDown && held.destination.strip < 0 && !isInPlay(held.input, held.destination);
    });
    m_notes.forEachHeld([&](const HeldNote& note) { isHolding |= note.isOfFormerPatch && note.destination.strip < 0; });
    return isHolding;
}
