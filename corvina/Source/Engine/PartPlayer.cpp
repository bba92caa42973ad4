/*
 * Plays MIDI events through the parts of the current performance and keeps lists of what sounds
 * where, so that notes and controls can be ended at the place where they began. Other threads
 * publish a performance or set atomic flags and wake the MIDI thread, which acts on them in
 * runRequests(). An event goes from play(), perhaps after waiting for a patch change, to run(),
 * past the mappings and into playInParts(), which sorts it by kind. Notes are stored in m_notes,
 * and controls that need a release in m_controls, before they are sent.
 */
#include "corvina/Source/Engine/PartPlayer.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "corvina/Source/Engine/ChannelControls.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/MappingPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "platform/base/Clock.h"
#include "platform/midi/MidiMessage.h"

using enum midi::Kind;
using enum midi::Controller;

namespace {

// Limits the key pressures within m_controls. hold() drops the oldest one beyond this, so that
// keys whose pressure is never ended cannot crowd out the other controls.
constexpr ptrdiff_t mostPressedKeys = 256;
// These three limits are reserved in the constructor and tested before an entry is added, so that
// the MIDI thread does not allocate.
constexpr size_t mostPedals = 256;
constexpr size_t mostSounds = 1024;
constexpr size_t mostRepeats = 1024;

// Pedals that a new patch takes as they are. The sostenuto pedal only holds keys that were down before it.
bool isForNextPatch(const CEv& event) { return event.isController(Sustain) || event.isController(SoftPedal); }

// A note-off that no keyboard has sent, with a middle release velocity. Its key is 0 until
// endNote() fills in the one that sounds.
CEv noteOffAt(uint32_t frame)
{
    auto event = eventFromMessage(NoteOff, 0, midi::middleValue);
    event.frame = frame;
    return event;
}

// Takes a request of another thread once. The plain load comes first, so that the usual case
// without a request does not write to the flag.
bool take(std::atomic<bool>& flag) { return flag.load() && flag.exchange(false); }

}  // namespace

PartPlayer::PartPlayer(Outputs outputs) : m_outputs(std::move(outputs)), m_published(midiGracePeriod())
{
    m_controls.reserve(mostControls);
    m_pedals.reserve(mostPedals);
    m_positions.reserve(mostControls);
    m_movedChannels.reserve(mostMovedChannels);
    m_lastSounds.reserve(mostSounds);
    m_repeats.reserve(mostRepeats);
    m_outsideInstruments.reserve(mostOutsideInstruments);
    m_greeted.reserve(mostOutsideInstruments);
}

void PartPlayer::perform(std::unique_ptr<const Performance> performance, bool endsOthers)
{
    // Numbers begin at 1, so the initial 0 of m_lastHandedOver matches no performance and the
    // first one is handed over, too.
    m_published.publish(std::make_unique<NumberedPerformance>(std::move(performance), ++m_lastPublished));
    // Set after publishing. The other way round, the MIDI thread could take the flag while it
    // still sees the former performance, and judge by the wrong parts what plays elsewhere.
    if (endsOthers)
        m_endsOthers = true;
    m_outputs.wake();
}

void PartPlayer::didAnswer(const PatchRequest& request)
{
    m_lastAnswered = request.number;
    // Wakes the thread even if no patch was selected, as events of the port may be waiting for
    // this answer.
    m_outputs.wake();
}

void PartPlayer::endAll(bool forgetsExpression)
{
    // Set before m_endsAll, because runRequests() looks at it only after it has taken m_endsAll.
    // In the other order it could be missed now and wrongly apply to a later call.
    if (forgetsExpression)
        m_forgetsExpression = true;
    m_endsAll = true;
    m_outputs.wake();
}

int32_t PartPlayer::transposition(int32_t keyboardIndex) const
{
    // A negative index becomes a huge number here, so the one comparison below catches both ends:
    // -1 and 64 both give 0.
    const auto place = static_cast<size_t>(keyboardIndex);
    return place < m_transpositions.size() ? m_transpositions[place].load() : 0;
}

void PartPlayer::setTransposition(int32_t keyboardIndex, int32_t semitones)
{
    const auto place = static_cast<size_t>(keyboardIndex);
    if (place < m_transpositions.size())
        m_transpositions[place] = semitones;
}

void PartPlayer::transposeBy(int32_t keyboardIndex, int32_t semitones)
{
    // Looks at the keyboard's own shift alone; the transposition of a part is added later, in
    // press().
    if (const int32_t sum = transposition(keyboardIndex) + semitones; std::abs(sum) < midi::keyCount)
        setTransposition(keyboardIndex, sum);
}

void PartPlayer::play(WsMIDIPortReference port, const CEv& event)
{
    // Comes first, so that the event already meets a performance that was published just before
    // it.
    runRequests();
    // Only mappings use machine control and similar messages. These cannot be queued, as their bytes are only valid
    // during this call.
    if (!event.isChannelMessage()) {
        if (m_mappings && m_performance)
            m_mappings->play(*m_performance, port, event);
        return;
    }
    // Without room to wait, the queue is released as if all requests were answered. The earlier
    // events then play in the current parts, but still before this one.
    while (m_waiting.isFull())
        releaseWaitingEvents(PatchChangeQueue::everyRequest);
    // What the queue keeps comes back through releaseWaitingEvents(), so it must not be played
    // here as well.
    if (!m_waiting.keepsBack(port, event))
        run(port, event);
}

const Performance* PartPlayer::runRequests()
{
    // Both are set after their performance is published, so read them before it.
    const uint64_t answered = m_lastAnswered;
    const bool endsOthers = take(m_endsOthers);
    const auto* published = m_published.get();
    m_performance = published ? published->performance.get() : nullptr;
    // Needs the new m_performance, as isInPlay() compares destinations with its parts.
    if (endsOthers)
        endWhatPlaysElsewhere();
    // Done before the handover below, so that the pedals that are forgotten here are not passed on
    // to new parts.
    if (take(m_endsAll))
        endEverything(take(m_forgetsExpression));
    if (take(m_renewsOutside))
        leaveOutsideInstruments();
    if (m_performance && std::exchange(m_lastHandedOver, published->number) != published->number) {
        // The same performance can be handed over again after the outside instruments were left.
        // m_lastSetUp still has its number then, so the saved values are not restored a second
        // time.
        const bool isNew = std::exchange(m_lastSetUp, published->number) != published->number;
        // Comes before the pedals. A program that is sent to an outside instrument makes it expect
        // the positions of its controls again, and handOverPedals() ends by sending missed moves.
        setUpOutsideInstruments(m_performance->restoresValues && isNew);
        handOverPedals();
        m_notes.leavePatch([this](const HeldNote& note) { return isInPlay(note.input, note.destination); });
        updateHolding();
    }
    if (m_mappings)
        m_mappings->runRequests(m_performance);
    // Comes last, so that waiting events find the new parts with their pedals in place. It uses
    // the number read at the start: an answer that has arrived since may belong to a performance
    // that was not picked up yet.
    if (!m_waiting.isEmpty())
        releaseWaitingEvents(answered);
    return m_performance;
}

void PartPlayer::releaseWaitingEvents(uint64_t answered)
{
    // Goes to run() and not to play(), which would offer the events to the queue again. A program
    // change among them can still hold its port anew.
    m_waiting.release(answered, microsecondsNow(), [this](auto port, const CEv& event) { run(port, event); });
}

bool PartPlayer::isSustained(const PartDestination& destination, const std::optional<MIDIInput>& except) const
{
    // Compares the controller that sounds, not the one that was moved, so a foot control that a
    // transform turns into sustain counts as well.
    return std::ranges::any_of(m_controls, [&](const HeldControl& held) {
        return held.isDown && held.soundingController == Sustain && held.destination == destination
            && held.input != except;
    });
}

void PartPlayer::handOverPedals()
{
    followPositions();
    restChangedChannels();
    for (const auto& pedal : m_pedals)
        handOver(pedal.input, pedal.event);
    // Breath and pressure at 0 are at rest, so new parts need not hear of them.
    for (const auto& position : m_positions) {
        if (isBreathOrPressure(position.event) && position.event.value != 0)
            handOver(position.input, position.event);
    }
    sendMissedMoves();
    // hold() has set these marks during the handover. If they stayed, controlWhereHeld() would
    // skip the next real event of the control, perhaps its release.
    for (auto& held : m_controls)
        held.isTold = false;
}

// Sends a held control to the parts that have not received it yet.
void PartPlayer::handOver(const MIDIInput& input, const CEv& event)
{
    if (!drivesParts(input, event))
        return;
    for (const auto& part : m_performance->parts) {
        // Compares the destination, too: if both patches use the same instrument, it already has
        // this control and does not receive it twice.
        const auto hasIt = [&](const HeldControl& held) {
            return held.input == input && held.message == event.kind() && held.controller == controllerOf(event)
                && held.destination == part.destination(input.channel);
        };
        const bool isMissedMove = !canBeHeld(event) && takesPosition(event, outputOf(*part.channel, event).data1);
        if (!isMissedMove && std::ranges::none_of(m_controls, hasIt))
            controlPart(part, input, event);
    }
}

bool PartPlayer::drivesParts(const MIDIInput& input, const CEv& event) const
{
    return !m_mappings || MappingPlayer::drivesParts(*m_performance, input, event);
}

bool PartPlayer::isMappedToExpressionOf(int32_t strip, const MIDIInput& input, const CEv& event) const
{
    return m_mappings && MappingPlayer::mapsExpressionTo(strip, *m_performance, input, event);
}

void PartPlayer::requestPatch(WsMIDIPortReference port, int program)
{
    // A deferred change may come much later, so the port is not held back for it. Its events go on
    // in the current patch.
    const bool isDeferred = m_performance->defersPatchChange && m_isHolding;
    // The queue gets the same number below, and didAnswer() brings it back to release the events.
    m_outputs.selectPatch({program, ++m_lastRequest});
    if (!isDeferred)
        m_waiting.holdPort(port, m_lastRequest, microsecondsNow());
}

void PartPlayer::run(WsMIDIPortReference port, const CEv& event)
{
    const MIDIInput input {port, event.channel()};
    // Tested before the mappings, so a program change that selects a patch reaches neither them
    // nor the parts.
    if (event.kind() == ProgramChange && m_performance && m_performance->programChanges.includes(input)) {
        requestPatch(port, event.value7());
        return;
    }
    if (event.isController(Expression))
        m_expressionPedals.move(port, input.channel, event.value7());
    // Done here as well as in press(), as a mapping may keep the note to itself. Later pressure on
    // the key would otherwise still reach its former sound.
    if (event.isNoteOn())
        forgetSounds(input, event.data1);
    // The mappings may change the event or use it up, in which case the result is empty and the
    // parts hear nothing. Without mappings or a performance it passes unchanged.
    if (const auto passed = m_mappings && m_performance ? m_mappings->play(*m_performance, port, event) : event)
        playInParts(input, *passed);
}

void PartPlayer::letGo(const MIDIInput& input, const CEv& event, bool isHeardOtherwise)
{
    if (event.isNoteOff())
        release(input, event);
    // A pedal that comes up is forgotten even though the parts do not hear it, or the next patch
    // would start with it pressed. forgetPedal() ignores messages that are not controllers.
    if (event.value7() < midi::middleValue)
        forgetPedal(input, event);
    if (!isHeardOtherwise)
        rememberMissedMove(input, event);
    else if (isBreathOrPressure(event))
        forgetPosition(input, event);
    // Controls that parts received before the message was taken from them still get their release
    // here.
    controlWhereHeld(input, event);
    updateHolding();
}

void PartPlayer::playInParts(const MIDIInput& input, const CEv& event)
{
    if (event.isNoteOn())
        press(input, event);
    else if (event.isNoteOff())
        release(input, event);
    else if (event.kind() == KeyPressure)
        pressKey(input, event);
    else if (!runsModeMessage(input, event))
        control(input, event);
    updateHolding();
}

void PartPlayer::playPastParts(const PartDestination& destination, const CEv& note)
{
    // The special input keeps this note apart from those of keyboards: their note-offs do not
    // match it, and isInPlay() lets it outlast a change of patch.
    const HeldNote held {.input = MIDIInput::pastParts(), .destination = destination, .soundingKey = note.data1};
    if (note.isNoteOff()) {
        m_notes.release(
            [&](const HeldNote& other) { return other.input == held.input && other.pressesSameKeyAs(held); },
            [&](const HeldNote& former) { endNote(former, note); });
    } else if (!m_notes.isFull()) {
        // add() runs before send(), so a note-off for a former press goes out first and cannot cut
        // off the new note.
        m_notes.add(held, [&](const HeldNote& former) { endNote(former, noteOffAt(note.frame)); });
        send(destination, note);
    }
}

void PartPlayer::press(const MIDIInput& input, const CEv& event)
{
    if (!m_performance)
        return;
    // Clears the places of the last press before the loop stores new ones. Otherwise pressure on a
    // key that is up would also reach sounds of earlier patches.
    forgetSounds(input, event.data1);
    // Must come before the loop adds the new note, as it asks whether the key was already down.
    countRepeat(input, event.data1);
    // The same for all parts. Asked last, as it may look at all mappings.
    std::optional<bool> drivesExpression, drivesModulation;
    const auto expression = eventFromMessage(ControlChange, Expression).onChannel(input.channel);
    const auto modulation = eventFromMessage(ControlChange, Modulation).onChannel(input.channel);
    const auto drives = [&](std::optional<bool>& known, const CEv& event) {
        if (!known)
            known = drivesParts(input, event);
        return *known;
    };
    for (const auto& part : m_performance->parts) {
        if (!part.hears(input))
            continue;
        const int32_t velocity = part.velocityOfNote(event.data1, event.value7());
        // Key 60 sounds as 70 in a part transposed by 12 on a keyboard transposed by -2. Key 120
        // with 12 alone gives 132, which is dropped below.
        const int32_t key = event.data1 + part.transposition + transposition(part.keyboardIndex);
        const auto destination = part.destination(input.channel);
        // without room in the list, the note could never be released
        if (velocity == 0 || key < 0 || key > 127 || !destination.exists() || m_notes.isFull())
            continue;
        const auto& channel = *part.channel;
        // This and the next flag are kept with the note. After a change of patch they decide
        // whether a pedal or wheel may still move its channel.
        const bool takesExpression = takes(channel, Expression)
            && (drives(drivesExpression, expression) || isMappedToExpressionOf(destination.strip, input, expression));
        const bool takesModulation = takes(channel, Modulation) && drives(drivesModulation, modulation);
        HeldNote held {input, event.data1, destination, key, channel.number, !channel.shouldFilterAftertouch,
            takes(channel, Breath), takesExpression, takesModulation};
        // If the channel turns one controller into another that stays where it is left, or into
        // breath, the note takes the transform along. Its channel may be gone when
        // shapeNotesOfFormerPatches() needs the values.
        const auto changed = eventFromMessage(ControlChange, channel.controllerTransformIn).onChannel(input.channel);
        const int32_t output = channel.controllerTransformOut;
        if ((staysWhereLeft(output) || output == Breath) && changes(channel, changed) && !canBeHeld(changed)
            && !isFiltered(channel, changed) && drivesParts(input, changed))
            held.transform = transformOf(channel, changed);
        m_notes.add(held, [&](const HeldNote& former) { endNote(former, noteOffAt(event.frame)); });
        if (held.takesPressure) {
            // A full list loses its oldest sound. Pressure after the note-off then no longer
            // reaches that one, but the list stays within its reserved room.
            if (m_lastSounds.size() == mostSounds)
                m_lastSounds.erase(m_lastSounds.begin());
            m_lastSounds.push_back({input, event.data1, destination, key});
        }
        auto note = event;
        note.data1 = key;
        note.setValue7(velocity);
        send(destination, note);
    }
}

void PartPlayer::countRepeat(const MIDIInput& input, int32_t key)
{
    // A key can be held in several parts but counts once per press. The first hit finds it up and
    // counts nothing, the second without a note-off makes the count 1, the third 2.
    bool isDown = false;
    m_notes.forEachHeld([&](const HeldNote& note) { isDown |= note.key == key && note.input == input; });
    if (!isDown)
        return;
    const auto isHere = [&](const Repeats& repeats) { return repeats.key == key && repeats.input == input; };
    if (const auto known = std::ranges::find_if(m_repeats, isHere); known != m_repeats.end())
        ++known->count;
    else if (m_repeats.size() < mostRepeats)
        m_repeats.push_back({input, key, 1});
}

bool PartPlayer::sendsNoteOffs(const MIDIInput& input) const
{
    // One key that was repeated often enough speaks for the whole input: updateHolding() then
    // ignores its other held keys, too.
    return std::ranges::none_of(m_repeats,
        [&](const Repeats& repeats) { return repeats.count >= midi::repeatsOfTrigger && repeats.input == input; });
}

void PartPlayer::release(const MIDIInput& input, const CEv& event)
{
    // A single note-off shows that the input does send them, so the counts of all its keys start
    // again.
    std::erase_if(m_repeats, [&](const Repeats& repeats) { return repeats.input == input; });
    // Searches for the key as it was pressed, not as it sounds. Key 60 that was struck at a
    // transposition of 2 still ends as 62, whatever the transposition is now.
    m_notes.release([&](const HeldNote& note) { return note.key == event.data1 && note.input == input; },
        [&](const HeldNote& note) { endNote(note, event); });
}

// Drum pads choke a cymbal with the pressure of its key, often after the note-off. So a key that is up is pressed where
// it has sounded last, but not if another keyboard holds the same key of the instrument.
void PartPlayer::pressKey(const MIDIInput& input, const CEv& event)
{
    // The entry is marked as told, so that controlWhereHeld() at the end does not send the same
    // pressure here again.
    const auto press = [&](const PartDestination& destination, int32_t soundingKey) {
        (void)hold({input, KeyPressure, event.data1, destination, soundingKey, false, true});
        auto pressure = event;
        pressure.data1 = soundingKey;
        send(destination, pressure);
    };
    bool isDown = false;
    m_notes.forEachHeld([&](const HeldNote& note) {
        if (note.key != event.data1 || note.input != input)
            return;
        isDown = true;
        if (note.takesPressure)
            press(note.destination, note.soundingKey);
    });
    for (const auto& sound : m_lastSounds) {
        if (!isDown && sound.key == event.data1 && sound.input == input
            && !m_notes.isHeld(sound.destination, sound.soundingKey))
            press(sound.destination, sound.soundingKey);
    }
    // Serves pressures of this key that are held elsewhere, and erases its entries, including
    // those made above, once the pressure is at rest.
    controlWhereHeld(input, event);
}

void PartPlayer::forgetSounds(const MIDIInput& input, int32_t key)
{
    std::erase_if(m_lastSounds, [&](const LastSound& sound) { return sound.key == key && sound.input == input; });
}

void PartPlayer::control(const MIDIInput& input, const CEv& event)
{
    // Done outside the loop, so that a pedal is remembered even if there is no performance or no
    // part hears it.
    rememberPedal(input, event);
    for (size_t i = 0; m_performance && i < m_performance->parts.size(); ++i)
        controlPart(m_performance->parts[i], input, event);
    // Must follow the loop. hold() has marked the destinations that were served there, and this
    // call serves the others and clears the marks.
    controlWhereHeld(input, event);
}

// Sends to parts of earlier patches in which the control is not at rest yet.
void PartPlayer::controlWhereHeld(const MIDIInput& input, const CEv& event)
{
    // Runs first, as it may add controls of former notes to m_controls, which the loop below then
    // sends.
    shapeNotesOfFormerPatches(input, event);
    const auto isHere = [&](const HeldControl& held) {
        return held.message == event.kind() && held.controller == controllerOf(event) && held.input == input;
    };
    for (auto& held : m_controls) {
        // The mark is read and cleared only for entries of this control; those of other controls
        // keep theirs.
        if (!isHere(held) || std::exchange(held.isTold, false) || staysInTune(held, event))
            continue;
        held.value = event.value;
        auto output = event;
        output.data1 = held.soundingController;
        // Either side may be the sustain pedal: the control that was moved, or what the channel
        // has made of it.
        held.isDown = isSustainDown(event) || isSustainDown(output);
        sendControl(input, held.destination, output);
    }
    // Erased after the loop, when the destinations have received the value of rest. From then on
    // nothing is held there.
    if (event.value == restOf(event.kind()))
        std::erase_if(m_controls, isHere);
}

// The strings of a guitar, and worn wheels, are never quite at rest. What they bend in the next patch must not bend the
// chord that only a pedal still holds in the former one.
bool PartPlayer::staysInTune(const HeldControl& held, const CEv& event) const
{
    constexpr int32_t almostAtRest = CEv::fromValue7(2);
    const auto bend = [](int32_t value) { return std::abs(value - restOf(PitchBend)); };
    // A large bend follows the wheel until it is nearer to the middle than the limit. From there
    // it may only come closer: a wheel that drifts away again, or stays as far off, no longer
    // moves it.
    if (event.kind() != PitchBend || bend(held.value) >= almostAtRest || bend(event.value) < bend(held.value))
        return false;
    // While the input still holds a key at this destination, the bend follows the wheel as usual.
    bool isPlaying = false;
    m_notes.forEachHeld(
        [&](const HeldNote& note) { isPlaying |= note.input == held.input && note.destination == held.destination; });
    return !isPlaying;
}

void PartPlayer::shapeNotesOfFormerPatches(const MIDIInput& input, const CEv& event)
{
    const bool isPressure = event.kind() == ChannelPressure;
    const bool isBreath = event.isController(Breath);
    if (!isPressure && event.kind() != ControlChange)
        return;
    // A pedal with a cable of its own goes on moving the strips that it has moved. One of a second keyboard does not.
    const bool hasOwnCable = event.isController(Expression)
        && (input.isFromMapping() || std::ranges::none_of(m_lastSounds, [&](const LastSound& sound) {
               // A port on which a remembered sound was played counts as that of a keyboard, so
               // its pedal does not reach notes of other inputs.
               return sound.input.port == input.port;
           }));
    // Pressure and breath without a transform are merely entered with hold(), and the loop in
    // controlWhereHeld() sends them. At rest they are not entered, as there would be nothing to
    // release.
    m_notes.forEachHeld([&](const HeldNote& held) {
        if (!held.isOfFormerPatch || (held.input != input && !hasOwnCable))
            return;
        // A copy, as a pedal with its own cable puts its input and the channel that it has moved
        // in place of the note's. The held note must keep its own for the note-off.
        auto note = held;
        if (note.input != input) {
            // m_movedChannels stores the controller as the channel received it, so the search
            // needs the number after the transform.
            const int32_t controller = event.isController(note.transform.in) ? note.transform.out : event.data1;
            const auto moved = std::ranges::find_if(m_movedChannels, [&](const MovedChannel& each) {
                return each.channelNumber == note.channelNumber && each.controller == controller
                    && each.isBy(event, input, each.destination);
            });
            if (moved == m_movedChannels.end())
                return;
            note.input = input;
            note.destination = moved->destination;
        }
        if (event.isController(note.transform.in)) {
            auto output = event;
            output.data1 = note.transform.out;
            output.setValue7(note.transform.values[size_t(event.value7())]);
            // Breath must return to rest later, so it is held as well. The entry is marked as
            // told, or the loop in controlWhereHeld() would send the untransformed value after
            // this one.
            if (output.isController(Breath))
                (void)hold({input, event.kind(), event.data1, note.destination, output.data1, false, true});
            moveChannelOf(note, event, output);
        } else if (staysWhereLeft(event)) {
            if (event.isController(Expression) ? note.takesExpression : note.takesModulation)
                moveChannelOf(note, event, event);
        } else if ((isPressure ? note.takesPressure : isBreath && note.takesBreath)
            && event.value != restOf(event.kind())) {
            (void)hold({input, event.kind(), controllerOf(event), note.destination, event.data1});
        }
    });
}

void PartPlayer::controlPart(const Part& part, const MIDIInput& input, const CEv& event)
{
    const auto destination = part.destination(input.channel);
    if (!part.hears(input) || isFiltered(*part.channel, event) || !destination.exists())
        return;
    auto output = event;
    if (isTransformed(*part.channel, event)) {
        output = outputOf(*part.channel, event);
        const auto controller = [&](const CEv& change) {
            // An input that stands for a mapping belongs to no single port, so it is reported as
            // that of all ports.
            const auto port = input.isFromMapping() ? WsMIDIPortReference::all() : input.port;
            return WsController(port, input.channel, change.data1, WsController::Absolute, change.value7());
        };
        m_outputs.transformed(controller(event), controller(output));
    }
    // Keyboards send a bank with the program change that selects a patch. An instrument outside would use it for its
    // own next program.
    const bool selectsPatches = !input.isFromMapping() && m_performance->programChanges.includes(input);
    // The strip is negative for an instrument outside.
    if (isBank(output) && selectsPatches && destination.strip < 0)
        return;
    // The transform may make a sustain pedal of a foot control or wheel.
    if (canBeHeld(event) || canBeHeld(output) || output.isController(Breath)) {
        const bool isDown = isSustainDown(event) || isSustainDown(output);
        // The entry counts as told, since sendControl() serves the destination below. A value at
        // rest goes out even if the list is full, as it leaves nothing to release.
        const bool isHeld =
            hold({input, event.kind(), controllerOf(event), destination, output.data1, isDown, true, event.value});
        // Without room in the list, the control could never be released.
        if (!isHeld && event.value != restOf(event.kind()))
            return;
    }
    // Such a control has no release that would end it. The channel, its value and the number of
    // the move are stored, so that the channel can be brought up to date later.
    if (takesPosition(event, output.data1)) {
        rememberMovedChannel(
            {input, withoutFrame(event), part.channel->number, destination, output.data1, output.value, m_moves});
    }
    sendControl(input, destination, output);
}

// Stores the position of a pedal, for parts that start to use it later.
void PartPlayer::rememberPedal(const MIDIInput& input, const CEv& event)
{
    if (isForNextPatch(event)) {
        // Removes the former entry first, so that a pedal has at most one per input. At 0 it is at
        // rest and gets none.
        forgetPedal(input, event);
        if (event.value != 0 && m_pedals.size() < mostPedals)
            m_pedals.push_back({input, withoutFrame(event)});
    }
    rememberMissedMove(input, event);
}

void PartPlayer::forgetPedal(const MIDIInput& input, const CEv& event)
{
    std::erase_if(m_pedals,
        [&](const HeldPedal& pedal) { return pedal.input == input && event.isController(pedal.event.data1); });
}

// Stores a control that is being sent to its destination. Returns false if there is no room. Half of the room is
// reserved for sustain pedals, as keyboards with one channel per finger (MPE) fill it with pitch bends. Those of
// former patches make room for new ones.
bool PartPlayer::hold(const HeldControl& control)
{
    // The same control may have several entries, one for each destination, and these are released
    // separately.
    const auto known = std::ranges::find_if(m_controls, [&](const HeldControl& held) {
        return held.message == control.message && held.controller == control.controller && held.input == control.input
            && held.destination == control.destination;
    });
    if (known != m_controls.end()) {
        // The strip's transform was changed meanwhile.
        if (control.message == ControlChange && known->soundingController != control.soundingController)
            restController(known->destination, known->soundingController);
        // The list begins with what has not moved for the longest time.
        std::rotate(known, known + 1, m_controls.end());
        m_controls.back() = control;
        return true;
    }
    // Some keyboards never tell that the pressure has ended.
    if (control.message == KeyPressure
        && std::ranges::count(m_controls, KeyPressure, &HeldControl::message) >= mostPressedKeys)
        m_controls.erase(std::ranges::find(m_controls, KeyPressure, &HeldControl::message));
    if (control.isDown && m_controls.size() >= mostControls)
        return false;
    // Once the list has 768 entries, half of 1536, a control other than a pressed sustain pedal
    // gets in only if an old one makes room. Pressed pedals are added up to 1536.
    if (!control.isDown && m_controls.size() >= mostControls / 2) {
        // Finds the one that has not moved for the longest time, as moved entries go to the end.
        // Pressed pedals and what the current parts still use are passed over.
        const auto oldest = std::ranges::find_if(m_controls,
            [this](const HeldControl& held) { return !held.isDown && !isInPlay(held.input, held.destination); });
        if (oldest == m_controls.end())
            return false;
        // Copied, as erase() ends the life of the entry, and taken out first, as bringToRest() may
        // search m_controls.
        const auto former = *oldest;
        m_controls.erase(oldest);
        bringToRest(former);
    }
    m_controls.push_back(control);
    return true;
}

// Releases what the sender holds. Does not pass on "all notes off", as notes of other keyboards must continue, nor
// "reset all controllers" while another keyboard holds a pedal. Expression pedals and wheels that others have moved
// since the sender did stay where they are.
bool PartPlayer::runsModeMessage(const MIDIInput& input, const CEv& event)
{
    if (event.kind() != ControlChange || !midi::isModeMessage(event.data1))
        return false;
    const auto isHere = [&](const auto& held) { return held.input == input; };
    if (event.data1 == ResetAllControllers) {
        forgetControlsWhere(isHere);
        // The message would also reset what others hold on the same instruments, so it goes out
        // only if no control is held after the sender's own have ended.
        if (m_controls.empty())
            control(input, event);
        // Has one place per controller number. A controller that the sender has not moved stays at
        // 0, so moves by others count as later.
        std::array<uint64_t, 128> lastMoves {};  // of the sender's own controls
        for (const auto& moved : m_movedChannels) {
            auto& last = lastMoves[size_t(moved.event.data1)];
            if (moved.input.port == input.port)
                last = std::max(last, moved.lastMove);
        }
        // If the sender's wheel moved last at 7 and another keyboard's at 9, the channel moved at
        // 9 is marked and gets its position back. Channels moved at 5 or 7 are not marked.
        for (auto& moved : m_movedChannels)
            moved.isBehind |= moved.lastMove > lastMoves[size_t(moved.event.data1)];
        sendMissedMoves();
    }
    if (midi::endsNotes(event.data1))
        endNotesWhere(isHere);
    // Other mode messages return false even if notes were ended here, so playInParts() still hands
    // them to control().
    return event.data1 == AllNotesOff || event.data1 == ResetAllControllers;
}

void PartPlayer::endPort(WsMIDIPortReference port)
{
    if (m_mappings) {
        // m_performance is valid only until the end of the pass in which it was set, so it is
        // renewed before the mappings may use this player.
        runRequests();
        m_mappings->end(port, MappingPlayer::Reset::None);
    }
    // Compares the port alone and so covers its channels together, unlike the test of a mode
    // message, which compares the whole input.
    const auto isHere = [&](const auto& held) { return held.input.port == port; };
    endNotesWhere(isHere);
    forgetControlsWhere(isHere);
    std::erase_if(m_repeats, isHere);
    // Events that still wait for a patch must go, or they would press keys later that nobody
    // releases.
    m_waiting.forget(port);
    updateHolding();
}

bool PartPlayer::isInPlay(const MIDIInput& input, const PartDestination& destination) const
{
    if (input == MIDIInput::pastParts())  // lasts until the mapping ends it
        return true;
    // Asks where the parts play, not which part has played the note. An instrument that both
    // patches use is still in play, even if another part uses it now.
    return m_performance && std::ranges::any_of(m_performance->parts, [&](const Part& part) {
        return part.destination(input.channel) == destination;
    });
}

void PartPlayer::endWhatPlaysElsewhere()
{
    const auto isElsewhere = [this](const auto& held) { return !isInPlay(held.input, held.destination); };
    endNotesWhere(isElsewhere);
    endControlsWhere(isElsewhere);
    updateHolding();
}

void PartPlayer::endEverything(bool forgetsExpression)
{
    // The mappings go first, while the lists still show what they hold through this player. What
    // is left is ended below.
    if (m_mappings)
        m_mappings->end({}, forgetsExpression ? MappingPlayer::Reset::All : MappingPlayer::Reset::Wheels);
    if (forgetsExpression)
        m_expressionPedals.forgetAll();
    endNotesWhere([](const auto&) { return true; });
    endControlsWhere([](const auto&) { return true; });
    m_pedals.clear();
    // Expression pedals keep their position unless they are to be forgotten; the other positions
    // go in either case.
    std::erase_if(m_positions,
        [=](const Position& position) { return forgetsExpression || !position.event.isController(Expression); });
    // The caller resets the strips; external instruments keep the pedal's last value.
    std::erase_if(m_movedChannels, [=](const MovedChannel& moved) {
        return moved.destination.strip >= 0
            && (forgetsExpression || std::ranges::count(resetByPanic, moved.controller));
    });
    m_waiting.clear();
    updateHolding();
}

template <typename Which>
void PartPlayer::endNotesWhere(Which which)
{
    // No incoming event gives a time here, so the note-offs carry frame 0.
    m_notes.release(which, [this](const HeldNote& note) { endNote(note, noteOffAt(0)); });
}

template <typename Which>
void PartPlayer::endControlsWhere(Which which)
{
    // Lifts the pedals in a pass of its own, before anything is sent. If two matching pedals hold
    // one instrument, bringToRest() would otherwise find the other still down for both, and the
    // sustain would not be released.
    for (auto& held : m_controls)
        held.isDown = held.isDown && !which(held);
    std::erase_if(m_controls, [&](const HeldControl& held) {
        if (!which(held))
            return false;
        bringToRest(held);
        return true;
    });
}

// Ends them, so that the next patches do not get them either.
template <typename Which>
void PartPlayer::forgetControlsWhere(Which which)
{
    // Positions of expression pedals and wheels are kept, as these stay where they are left.
    endControlsWhere(which);
    std::erase_if(m_pedals, which);
    std::erase_if(
        m_positions, [&](const Position& position) { return which(position) && isBreathOrPressure(position.event); });
}

void PartPlayer::bringToRest(const HeldControl& held)
{
    if (held.message == ControlChange) {
        // Leaves the sustain on while the pedal of another input holds it there; its own release
        // ends it later.
        if (held.soundingController != Sustain || !isSustained(held.destination, held.input))
            restController(held.destination, held.soundingController);
        return;
    }
    auto rest = eventFromMessage(held.message);
    if (held.message == KeyPressure)
        rest.data1 = held.soundingController;
    rest.value = restOf(held.message);
    send(held.destination, rest);
}

// A strip's fader and pan have no position of rest.
void PartPlayer::restController(const PartDestination& destination, int32_t controller)
{
    // A strip returns to its saved expression. An instrument outside gets the highest value
    // instead, as expression at 0 would silence it. Other controllers go to 0.
    if (controller == Expression && destination.strip >= 0)
        m_outputs.restoreExpression(destination.strip);
    else if (controller != Volume && controller != Pan)
        send(destination,
            eventFromMessage(
                ControlChange, uint8_t(controller), uint8_t(controller == Expression ? midi::highestValue : 0)));
}

void PartPlayer::send(const PartDestination& destination, CEv event)
{
    if (choosesSound(event) && !needsSound(destination, event))
        return;
    m_outputs.send(destination, event.onChannel(destination.channel));
    // Comes after the program has gone out, so that the positions of pedals and wheels follow it
    // and are not lost with the old sound.
    if (destination.strip < 0 && event.kind() == ProgramChange)
        expectMoves(destination);
}

void PartPlayer::endNote(const HeldNote& note, CEv noteOff)
{
    noteOff.data1 = note.soundingKey;
    // An instrument may count how often a key was pressed, so a note with two presses gets two
    // note-offs.
    for (int32_t i = 0; i < note.numPresses; ++i)
        send(note.destination, noteOff);
}

// A sustain pedal that comes up must not end what another keyboard's pedal holds on the same instrument.
void PartPlayer::sendControl(const MIDIInput& input, const PartDestination& destination, const CEv& event)
{
    const bool isSustainUp = event.isController(Sustain) && !isSustainDown(event);
    if (!isSustainUp || !isSustained(destination, input))
        send(destination, event);
}

void PartPlayer::updateHolding()
{
    // Reports changes only, as this runs after nearly every event.
    if (const bool isHolding = holdsFormerPatchOutside(); std::exchange(m_isHoldingOutside, isHolding) != isHolding)
        m_outputs.holdOutside(isHolding);
    bool isHolding = std::ranges::any_of(m_controls, [](const HeldControl& held) { return held.isDown; });
    m_notes.forEachHeld([&](const HeldNote& note) {
        // Notes that mappings play past the parts do not count, nor do those of a trigger without
        // note-offs, which would otherwise seem to be held for good.
        isHolding = isHolding || (note.input != MIDIInput::pastParts() && sendsNoteOffs(note.input));
    });
    if (isHolding == m_isHolding)
        return;
    // Stored before the report, so that a receiver that asks isHolding() already gets the new
    // answer.
    m_isHolding = isHolding;
    if (!isHolding)
        m_outputs.released();
}
