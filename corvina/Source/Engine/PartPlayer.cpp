#include "corvina/Source/Engine/PartPlayer.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "platform/midi/MidiMessage.h"

using enum midi::Kind;
using enum midi::Controller;

namespace {

constexpr size_t mostNotes = 8192;
constexpr size_t mostControls = 1024;

// Pedals, wheels and pressure, which come to rest when they are let go.
bool canBeHeld(const CEv& event)
{
    const auto kind = event.kind();
    return kind == PitchBend || kind == ChannelPressure || (kind == ControlChange && midi::isPedal(event.data1));
}

int32_t restOf(midi::Kind kind) { return kind == PitchBend ? CEv::fromValue7(midi::middleValue) : 0; }

bool isSustainDown(const CEv& event) { return event.isController(Sustain) && event.value7() >= midi::middleValue; }

bool isFiltered(const WsChannelEngine& channel, const CEv& event)
{
    switch (event.kind()) {
    case ChannelPressure: return channel.shouldFilterAftertouch;
    case PitchBend: return channel.shouldFilterPitchBend;
    case ControlChange:
        return (event.data1 == Sustain && channel.shouldFilterSustain)
            || (event.data1 == Modulation && channel.shouldFilterModulation)
            || (event.data1 == Expression && channel.shouldFilterExpression);
    default: return false;
    }
}

bool isTransformed(const WsChannelEngine& channel, const CEv& event)
{
    return event.isController(channel.controllerTransformIn);
}

CEv transform(const WsChannelEngine& channel, CEv event)
{
    event.data1 = channel.controllerTransformOut;
    if (const auto* graph = channel.transformGraphData()) {
        const auto output = std::lround(127 * (*graph)[event.value7()]);
        event.setValue7(int32_t(std::clamp(output, 0L, 127L)));
    }
    return event;
}

}  // namespace

PartPlayer::PartPlayer(Outputs outputs) : m_outputs(std::move(outputs)), m_performance(WsMIDIEvents())
{
    m_notes.reserve(mostNotes);
    m_controls.reserve(mostControls);
}

void PartPlayer::perform(std::unique_ptr<const Performance> performance, bool endsOthers)
{
    m_performance.publish(std::move(performance));
    if (!endsOthers)
        return;
    m_endsOthers = true;
    m_outputs.wake();
}

void PartPlayer::endAll()
{
    m_endsAll = true;
    m_outputs.wake();
}

int32_t PartPlayer::transposition(int32_t keyboardIndex) const
{
    const auto place = static_cast<size_t>(keyboardIndex);
    return place < m_transpositions.size() ? m_transpositions[place].load() : 0;
}

void PartPlayer::setTransposition(int32_t keyboardIndex, int32_t semitones)
{
    const auto place = static_cast<size_t>(keyboardIndex);
    if (place < m_transpositions.size())
        m_transpositions[place] = semitones;
}

void PartPlayer::play(WsMIDIPortReference port, const CEv& event)
{
    if (!event.isChannelMessage())
        return;
    const MIDIInput input {port, event.channel()};
    const auto* performance = m_performance.get();
    if (event.kind() == ProgramChange && performance && performance->programChanges.includes(input)) {
        m_outputs.selectPatch(event.value7());
        return;
    }
    if (event.isNoteOn())
        press(input, event);
    else if (event.isNoteOff())
        release(input, event);
    else if (event.kind() == KeyPressure)
        pressHeldKey(input, event);
    else if (!runsModeMessage(input, event))
        control(input, event);
    updateHolding();
}

void PartPlayer::press(const MIDIInput& input, const CEv& event)
{
    const auto* performance = m_performance.get();
    if (!performance)
        return;
    for (const auto& part : performance->parts) {
        if (!part.keyboard.includes(input))
            continue;
        const int32_t velocity = part.velocityOfNote(event.data1, event.value7());
        const int32_t key = event.data1 + part.transposition + transposition(part.keyboardIndex);
        const auto destination = part.destination(input.channel);
        // A note that cannot be remembered would never end.
        if (velocity == 0 || key < 0 || key > 127 || !destination.exists() || m_notes.size() == mostNotes)
            continue;
        m_notes.push_back({input, event.data1, destination, key, !part.channel->shouldFilterAftertouch});
        auto note = event;
        note.data1 = key;
        note.setValue7(velocity);
        send(destination, note);
    }
}

void PartPlayer::release(const MIDIInput& input, const CEv& event)
{
    std::erase_if(m_notes, [&](const HeldNote& note) {
        if (note.key != event.data1 || note.input != input)
            return false;
        auto end = event;
        end.data1 = note.soundingKey;
        send(note.destination, end);
        return true;
    });
}

void PartPlayer::pressHeldKey(const MIDIInput& input, const CEv& event)
{
    for (const auto& note : m_notes) {
        if (note.key != event.data1 || note.input != input || !note.takesPressure)
            continue;
        auto pressure = event;
        pressure.data1 = note.soundingKey;
        send(note.destination, pressure);
    }
}

void PartPlayer::control(const MIDIInput& input, const CEv& event)
{
    const bool isHeld = canBeHeld(event);
    const auto* performance = m_performance.get();
    for (size_t i = 0; performance && i < performance->parts.size(); ++i) {
        const auto& part = performance->parts[i];
        const auto destination = part.destination(input.channel);
        if (!part.keyboard.includes(input) || isFiltered(*part.channel, event) || !destination.exists())
            continue;
        auto output = event;
        if (isTransformed(*part.channel, event)) {
            output = transform(*part.channel, event);
            const auto controller = [&](const CEv& change) {
                return WsController(input.port, input.channel, change.data1, WsController::Absolute, change.value7());
            };
            m_outputs.transformed(controller(event), controller(output));
        }
        if (isHeld)
            hold({input, event.kind(), event.data1, destination, output.data1, isSustainDown(event), true});
        send(destination, output);
    }
    if (!isHeld)
        return;
    const auto isHere = [&](const HeldControl& held) {
        const bool isMessage = held.message == event.kind();
        return isMessage && held.input == input && (held.message != ControlChange || held.controller == event.data1);
    };
    for (auto& held : m_controls) {
        if (!isHere(held) || std::exchange(held.isTold, false))
            continue;
        held.isDown = isSustainDown(event);
        auto output = event;
        output.data1 = held.soundingController;
        send(held.destination, output);
    }
    if (event.value == restOf(event.kind()))
        std::erase_if(m_controls, isHere);
}

// Remembers a control whose destination is told of it just now.
void PartPlayer::hold(const HeldControl& control)
{
    const auto known = std::ranges::find_if(m_controls, [&](const HeldControl& held) {
        return held.message == control.message && held.controller == control.controller && held.input == control.input
            && held.destination == control.destination;
    });
    if (known != m_controls.end())
        *known = control;
    else if (m_controls.size() < mostControls)
        m_controls.push_back(control);
}

// Ends what the sender holds. Notes of other keyboards go on, so "all notes off" itself is not passed on.
bool PartPlayer::runsModeMessage(const MIDIInput& input, const CEv& event)
{
    if (event.kind() != ControlChange || !midi::isModeMessage(event.data1))
        return false;
    const auto isHere = [&](const auto& held) { return held.input == input; };
    if (event.data1 == ResetAllControllers)
        endControlsWhere(isHere);
    if (event.data1 == AllSoundOff || event.data1 >= AllNotesOff)
        endNotesWhere(isHere);
    return event.data1 == AllNotesOff;
}

void PartPlayer::endPort(WsMIDIPortReference port)
{
    const auto isHere = [&](const auto& held) { return held.input.port == port; };
    endNotesWhere(isHere);
    endControlsWhere(isHere);
    updateHolding();
}

void PartPlayer::attend()
{
    if (m_endsOthers.load() && m_endsOthers.exchange(false)) {
        const auto* performance = m_performance.get();
        const auto isElsewhere = [&](const auto& held) {
            return !performance || std::ranges::none_of(performance->parts, [&](const Part& part) {
                return part.destination(held.input.channel) == held.destination;
            });
        };
        endNotesWhere(isElsewhere);
        endControlsWhere(isElsewhere);
    }
    if (m_endsAll.load() && m_endsAll.exchange(false)) {
        endNotesWhere([](const auto&) { return true; });
        endControlsWhere([](const auto&) { return true; });
    }
    updateHolding();
}

template <typename Which>
void PartPlayer::endNotesWhere(Which which)
{
    std::erase_if(m_notes, [&](const HeldNote& note) {
        if (!which(note))
            return false;
        send(note.destination, eventFromMessage(NoteOff, uint8_t(note.soundingKey), 64));
        return true;
    });
}

template <typename Which>
void PartPlayer::endControlsWhere(Which which)
{
    std::erase_if(m_controls, [&](const HeldControl& held) {
        if (!which(held))
            return false;
        auto rest = eventFromMessage(held.message);
        rest.data1 = held.soundingController;
        rest.value = restOf(held.message);
        send(held.destination, rest);
        return true;
    });
}

void PartPlayer::send(const PartDestination& destination, CEv event) const
{
    m_outputs.send(destination, event.onChannel(destination.channel));
}

void PartPlayer::updateHolding()
{
    const bool isHolding =
        !m_notes.empty() || std::ranges::any_of(m_controls, [](const HeldControl& held) { return held.isDown; });
    if (isHolding == m_isHolding)
        return;
    m_isHolding = isHolding;
    if (!isHolding)
        m_outputs.released();
}
