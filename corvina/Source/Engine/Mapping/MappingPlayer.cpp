/*
 * Applies incoming controller events, and requests queued by other threads, to the targets of
 * mappings, and keeps a list of what has to be released later. Hardware events enter through
 * play(), which moves the matching controls, runs their records and returns what is left for the
 * parts; requests wait in m_messages until runRequests() takes them. Values from both ways go
 * through sendAndHold(), which updates m_held, and then send(), which picks the way out by the
 * kind of target. Actions and presets are handed to the process thread as flips or as a flag on
 * the control. Routing depends on m_performance, so play(), runRequests() and end() set it before
 * they send.
 */
#include "corvina/Source/Engine/Mapping/MappingPlayer.h"

#include <algorithm>

#include "corvina/Source/Engine/ChannelControls.h"
#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Clock.h"
#include "platform/midi/MidiMessage.h"

using namespace mapping;

namespace {

// Upper limit of m_held. The constructor reserves this much, so adding an entry on the MIDI thread
// does not allocate.
constexpr size_t mostHeldMessages = 1024;

bool hears(const WsController& assigned, const WsController& message)
{
    return assigned.controllerID() == message.controllerID() && assigned.matchesController(message);
}

// A control that hears all ports stands where the last one has moved it.
bool standsForPort(const Control& control, WsMIDIPortReference port)
{
    const auto assigned = control.controller->port();
    return port == (assigned == WsMIDIPortReference::all() ? control.state->port.load() : assigned);
}

// The value at which a message is released; empty for messages that are never held.
std::optional<int32_t> restingValue(const Target& target)
{
    switch (midi::kindOf(target.status)) {
    case midi::NoteOn:
    case midi::KeyPressure:
    case midi::ChannelPressure: return 0;
    // The middle of the seven-bit range becomes the center of the 14-bit one: 64 << 7 = 8192.
    case midi::PitchBend: return midi::middleValue << 7;
    // Other controllers have no resting value of their own, so they are held only if the message
    // brings one in `rest`.
    case midi::ControlChange: return midi::isPedal(target.index) ? std::optional(0) : std::nullopt;
    default: return {};
    }
}

bool isResetByPanic(int32_t controller) { return std::ranges::count(PartPlayer::resetByPanic, controller) > 0; }

// The value to which a panic resets what this mapping sends; empty if it leaves that alone. External instruments keep
// the last value of what is not held.
std::optional<int32_t> valueAfterPanic(const Target& target)
{
    if (!target.isMessage())
        return {};
    if (const auto rest = restingValue(target))
        return rest;
    // messageToChannel() leaves the strip unset for messages to external instruments, so a
    // destination without a strip is not reset here.
    const bool isForStrips = target.kind == Target::Kind::Parts || target.destination.strip >= 0;
    const bool isReset = midi::kindOf(target.status) == midi::ControlChange && isResetByPanic(target.index);
    return isForStrips && isReset ? std::optional(0) : std::nullopt;
}

bool isKeyPressure(const Target& target) { return midi::kindOf(target.status) == midi::KeyPressure; }

// Converts a controller value to the strip's own unit.
int32_t valueInStrip(int32_t index, int32_t value)
{
    if (index == kPnVolume || (index >= kPnSendVolume && index < kPnSendVolume + kPnNumSends))
        return CEv::fromValue7(value);
    // What is neither a level nor pan or expression is a switch that is on from the middle: 63
    // gives 0, 64 gives 1.
    return index == kPnPan || index == kPnExpression ? value : value >= midi::middleValue;
}

// Builds a target that repeats the message itself. The value is not part of it, so the release
// yields the same target as the press and finds its entry in m_held. Channels below 1 become 1, as
// in inputOf().
Target passingOn(const WsController& message)
{
    return {.kind = Target::Kind::PassThrough,
        .destination = {.channel = std::max(message.channelID(), 1)},
        .status = message.midiStatus(),
        .index = message.midiByte1()};
}

}  // namespace

MappingPlayer::MappingPlayer(PartPlayer& parts, Outputs outputs) : m_parts(parts), m_outputs(std::move(outputs))
{
    m_held.reserve(mostHeldMessages);
    // From here on the parts know this object, so its list must already have its memory.
    m_parts.setMappingPlayer(this);
}

void MappingPlayer::sendSoon(
    const Target& target, int32_t value, const std::optional<WsController>& source, std::optional<int32_t> rest)
{
    // A pass-through target is replaced by the message of the source, since the mapping may have
    // been made for another one. Without a source, the target is used as it stands.
    const bool passesSource = target.kind == Target::Kind::PassThrough && source;
    m_messages.add(
        {.target = passesSource ? passingOn(*source) : target, .value = value, .source = source, .rest = rest});
    // Wakes after adding; the other way round, the MIDI thread could find the queue still empty.
    m_parts.wake();
}

void MappingPlayer::catchUpSoon(const Target& target, int32_t value)
{
    // Shares the queue with the values, so a catch-up keeps its place among them.
    m_messages.add({.target = target, .value = value, .purpose = Message::Purpose::CatchUp});
    m_parts.wake();
}

void MappingPlayer::expressionWasRestored(const Target& target, int32_t former)
{
    // `value` carries the former expression here, not one to be sent.
    m_messages.add({.target = target, .value = former, .purpose = Message::Purpose::ExpressionWasRestored});
    m_parts.wake();
}

void MappingPlayer::forgetSoon(const WsController& controller)
{
    // Only the source is read when this request is run.
    m_messages.add({.target = passingOn(controller), .source = controller, .purpose = Message::Purpose::Forget});
    m_parts.wake();
}

void MappingPlayer::runRequests(const Performance* performance)
{
    // Set before the first request is taken, since inputOf() and setInParts() read it. With null,
    // no source counts as a keyboard and setInParts() reaches no part.
    m_performance = performance;
    while (const auto message = m_messages.take()) {
        const auto& target = message->target;
        switch (message->purpose) {
        // From here on, a value from the screen is held and released by the same rules as one from
        // the hardware.
        case Message::Purpose::Send: sendAndHold(*message); break;
        case Message::Purpose::CatchUp:
            m_parts.catchUp(
                MIDIInput::forKeyboard(target.keyboardIndex, target.destination.channel), target.event(message->value));
            break;
        case Message::Purpose::ExpressionWasRestored:
            m_parts.expressionWasRestored(target.destination.strip, message->value);
            break;
        // The source can be dereferenced because forgetSoon(), which alone makes this request,
        // fills it in.
        case Message::Purpose::Forget: forgetOnScreen(*message->source); break;
        }
    }
}

// Lets each control that hears the event take it and run its records, then decides what the parts
// get: the event unchanged if no control hears it, the event as shaped by a pass-through record,
// or nothing.
std::optional<CEv> MappingPlayer::play(const Performance& performance, WsMIDIPortReference port, const CEv& event)
{
    m_performance = &performance;
    // Pads are mapped by their notes, so the pressure is looked up as if it were a note. The event
    // then goes on through the steps below like others.
    if (event.kind() == midi::KeyPressure && performance.mappings)
        pressPads(
            *performance.mappings, WsController::controllerWithNote(port, event.channel(), event.data1, 0), event);
    const auto message = WsController::controllerWithPortMidiEvent(port, event);
    if (!message || !performance.mappings)
        return event;
    // Has to come before the controls take the message: what was pressed under a former mapping
    // must end before the present one can press the same target.
    endWhatIsMappedNoMore(*performance.mappings, *message);

    std::optional<MIDIInput> onScreen;  // where the parts hear the control when the mouse moves it
    bool passes = false;
    const Record* passing = nullptr;
    // Brings messages of different resolution to one scale from 0 to top. With a maximum of 16383,
    // a value of 8192 lands just above half of top.
    std::optional<Position> position = Position(double(top) * message->value() / message->maxValue());
    for (const auto& control : performance.mappings->controlsForControllerID(message->controllerID())) {
        if (!hears(*control->controller, *message))
            continue;
        onScreen = inputOf(*control->controller);
        passes = passes || control->passesWithoutMappings;
        const auto move = takeMessage(*control, *message, microsecondsNow());
        if (move)
            run(control, *move, *message, event.frame);
        for (const auto& record : control->records) {
            if (record.target.kind != Target::Kind::PassThrough)
                continue;
            // The event can be passed on only once, so of several pass-through records the last
            // one shapes it.
            passing = &record;
            // Unless the control jumps, the position it has reached replaces that of the hardware.
            // If it has made no move, the position becomes empty and the event is dropped below.
            if (control->behavior != ControllerBehavior::Jump && staysWhereLeft(event))
                position = move ? move->position : std::nullopt;
        }
        if (control->hasNewType())
            report();
    }
    // No control has heard the message, so the mappings have no say in it.
    if (!onScreen)
        return event;
    if (!position)  // a pedal that has yet to reach the value
        return {};
    // A pass-through record takes precedence over a control that passes events without mappings.
    // With neither, the event is consumed.
    const auto passed = passing ? passThrough(*passing, *position, *message, event)
        : passes                ? std::optional(event)
                                : std::nullopt;
    // What the mouse holds in another patch follows the hardware from now on. Only the parts of a keyboard follow its
    // pedals.
    if (const auto input = inputOf(*message); *onScreen != input)
        m_parts.letGo(*onScreen, passed.value_or(event), !input.isFromMapping());
    // The parts do not get a consumed event, so they are told here to let go of what they hold for
    // this input.
    if (!passed && event.isChannelMessage())
        m_parts.letGo(inputOf(*message), event);
    return passed;
}

bool MappingPlayer::drivesParts(const Performance& performance, const MIDIInput& input, const CEv& event)
{
    if (!performance.mappings)
        return true;
    if (!input.isFromMapping()) {
        const auto message = WsController::controllerWithPortMidiEvent(input.port, event);
        if (!message)
            return true;
        // One control that passes the event on is enough. Otherwise the parts get it only if no
        // control hears it, which matches what play() returns.
        bool isHeard = false;
        for (const auto& control : performance.mappings->controlsForControllerID(message->controllerID())) {
            if (!hears(*control->controller, *message))
                continue;
            if (control->passesToParts())
                return true;
            isHeard = true;
        }
        return !isHeard;
    }
    // Searches all controls, not just those with this controller ID, because a record may send
    // another controller number than the one that moves its control. This list also has controls
    // without a controller, hence the check for null.
    return std::ranges::any_of(performance.mappings->controls(), [&](const auto& control) {
        const auto& controller = control->controller;
        if (controller && controller->controllerID() == event.data1 && inputOf(*controller, &performance) == input
            && control->passesToParts())
            return true;
        return std::ranges::any_of(control->records, [&](const Record& record) {
            const auto& target = record.target;
            return target.kind == Target::Kind::Parts && target.status == midi::ControlChange
                && event.isController(target.index)
                && MIDIInput::forKeyboard(target.keyboardIndex, target.destination.channel) == input;
        });
    });
}

// Hardware events are matched with the assigned controllers directly. For the input of mappings
// there is no original message to match, so the inputs are compared instead.
bool MappingPlayer::mapsExpressionTo(
    int32_t strip, const Performance& performance, const MIDIInput& input, const CEv& event)
{
    if (!performance.mappings || strip < 0)
        return false;
    const auto message =
        input.isFromMapping() ? std::nullopt : WsController::controllerWithPortMidiEvent(input.port, event);
    const auto isMoved = [&](const WsController& controller) {
        return message ? hears(controller, *message) : inputOf(controller, &performance) == input;
    };
    const auto moves = [strip](const Record& record) {
        return record.target.isExpressionOfStrip() && record.target.destination.strip == strip;
    };
    // The first data byte serves as controller ID here, so the event is expected to be a control
    // change.
    return std::ranges::any_of(performance.mappings->controlsForControllerID(event.data1), [&](const auto& control) {
        return std::ranges::any_of(control->records, moves) && isMoved(*control->controller);
    });
}

// Sends the values of one move at once, except for actions and presets, which are only noted and
// then handed to the process thread as a whole.
void MappingPlayer::run(
    const std::shared_ptr<const Control>& control, const Move& move, const WsController& message, uint32_t frame)
{
    bool concernsProcessThread = false;
    control->eachRecord(move, [&](const Record& record, Position position) {
        const auto& target = record.target;
        if (target.kind == Target::Kind::Action || target.kind == Target::Kind::Preset) {
            concernsProcessThread = true;
            return;
        }
        // A move without a position is a release. If pads A and B play the same note and are hit
        // in this order, the entry in m_held names B, so the release of A must not end the note.
        const bool endsNothing = !move.position && isPressedOtherwise(*control, target);
        // Transposition is relative: each message let through here would shift the keyboard
        // further.
        const bool takesNoStep = target.kind == Target::Kind::Transposition && !move.isStep();
        // A momentary record returns to its output at position 0. Others give no `rest`, and are
        // held only if their target has a resting value of its own.
        if (target.kind != Target::Kind::PassThrough && !endsNothing && !takesNoStep)
            sendAndHold({target, record.output(position), message, frame,
                record.isMomentary && move.held ? std::optional(record.output(0)) : std::nullopt});
    });
    // Remembers that a press has reached an action. On release, exchange() returns the old true,
    // so the process thread learns of it even if the control has no action any more.
    if (move.held)
        concernsProcessThread |= control->state->holdsActions.exchange(concernsProcessThread && *move.held > 0);
    if (concernsProcessThread) {
        // For knobs only the last value counts, so they can never displace a press from the queue.
        const bool isFlip = move.isFlipped || !move.position;
        // Written for flips, too, which clears what an earlier turn of the knob has left.
        control->hasLateValue = !isFlip;
        // If the queue is full, a flip is counted on the control instead. A release that flips
        // nothing is not counted.
        if (isFlip && !m_flips.tryAdd({control, move}) && move.isFlipped)
            ++control->lateFlips;
    }
    reportMove(*control);
}

// Drum pads choke a cymbal with the pressure of its key, which ends where it began.
void MappingPlayer::pressPads(const Table& table, const WsController& note, const CEv& pressure)
{
    // Searches the held messages instead of the table, so the pressure also ends if the pad has
    // got another mapping meanwhile.
    if (pressure.value7() == 0)
        return endWhere([&](const Held& held) { return isKeyPressure(held.target) && hears(*held.source, note); });
    for (const auto& control : table.controlsForControllerID(note.controllerID())) {
        if (!hears(*control->controller, note))
            continue;
        for (const auto& record : control->records) {
            auto target = record.target;
            if (!target.isMessage() || midi::kindOf(target.status) != midi::NoteOn)
                continue;
            // The copied target keeps its key and destination: if a pad with note 38 plays note
            // 49, pressure on 38 becomes pressure on 49. The bare kind will do as status, since
            // Target::event() adds the channel.
            target.status = midi::KeyPressure;
            sendAndHold({target, pressure.value7(), note, pressure.frame});
        }
    }
}

std::optional<CEv> MappingPlayer::passThrough(
    const Record& record, Position position, const WsController& message, CEv event)
{
    if (!event.isChannelMessage())
        return {};
    int32_t value = message.value();
    // The layout's mapping may have been created for another message than the current one.
    if (message.type() != WsController::Note && record.maxLongValue == message.maxValue()) {
        // Only a record with the same maximum as the message may shape its value. A range of 0 to
        // 127 would squeeze a wheel with 16384 steps into the lowest 128. Notes keep their
        // velocity.
        value = record.output(position);
        // The newly built event has no time of its own, so the frame is carried over.
        const auto frame = event.frame;
        event = passingOn(message).event(value);
        event.frame = frame;
    }
    // An event from a keyboard goes back to the caller. Anything else is sent to the parts as the
    // input of mappings, which also holds it, and the original is consumed so that it is not heard
    // twice.
    if (!inputOf(message).isFromMapping())
        return event;
    sendAndHold({passingOn(message), value, message, event.frame});
    return {};
}

MIDIInput MappingPlayer::inputOf(const WsController& source, const Performance* performance)
{
    const MIDIInput input {source.port(), std::max(source.channelID(), 1)};
    // Without a performance, no source counts as a keyboard.
    const bool isOfKeyboard = performance
        && std::ranges::any_of(performance->keyboards, [&](const auto& keyboard) { return keyboard.includes(input); });
    return isOfKeyboard ? input : MIDIInput::forKeyboard(-1, input.channel);
}

// Ends what this control still holds although none of its present records leads to the same
// target. What is still mapped is left to the usual release in run().
void MappingPlayer::endWhatIsMappedNoMore(const Table& table, const WsController& message)
{
    const auto isStillMapped = [&](const Held& held) {
        const auto leadsThere = [&](const Record& record) {
            // The screen may have sent it for all ports or channels.
            if (held.target.kind == Target::Kind::PassThrough)
                return record.target.kind == held.target.kind && inputOf(*held.source) == inputOf(message);
            // A parameter needs a momentary record to be released later. If the same target now
            // belongs to a switch that stays on, the held value has to end here.
            return record.target == held.target && (held.target.kind != Target::Kind::Parameter || record.isMomentary);
        };
        return std::ranges::any_of(table.controlsForControllerID(message.controllerID()), [&](const auto& control) {
            return hears(*control->controller, message) && std::ranges::any_of(control->records, leadsThere);
        });
    };
    const auto isLow = [](const WsController& at) {
        // Even the softest note is a press, so only 0 is low. Elsewhere the middle counts as low:
        // (16383 + 1) / 2 = 8192, which is a wheel at its center.
        return at.type() == WsController::Note ? at.value() == 0 : at.value() <= (at.maxValue() + 1) / 2;
    };
    // A pedal that works the other way round holds with its low value.
    endWhere([&](const Held& held) {
        // Key pressure is left to pressPads(), which ends it when the pressure falls to 0.
        return held.source && !isKeyPressure(held.target) && (isLow(message) || isLow(*held.source))
            && hears(*held.source, message) && !isStillMapped(held);
    });
}

// Works in two steps: first it releases the held messages, then it moves the controls of the
// current performance to match. Without mappings, the first step is all there is to do.
void MappingPlayer::end(std::optional<WsMIDIPortReference> port, Reset reset)
{
    m_performance = m_parts.performance();
    endWhere([&](const Held& held) {
        // Releasing everything does not affect parameters, such as the mute of a strip while its button is held.
        return port ? held.source && held.source->port() == *port && !isLatched(held)
                    : held.target.kind != Target::Kind::Parameter;
    });
    if (!m_performance || !m_performance->mappings)
        return;
    for (const auto& control : m_performance->mappings->controls()) {
        // Stands before the check for a controller, because the targets of controls without one
        // are reset by a panic as well.
        if (reset != Reset::None)
            followPanic(*control);
        if (!control->controller || (port && !standsForPort(*control, *port)))
            continue;
        // An expression pedal that was pulled out has sent 0, which must not keep any patch silent.
        const bool isMovedPedal = reset == Reset::All && m_parts.expressionPedals().positionOf(*control->controller);
        if (port || isMovedPedal)
            control->state->forgetHardware();
        // The release of a lost port will not arrive, so one is queued in its place for an action
        // that is still held. `port` is tested first, so that a panic for all ports leaves the
        // flag alone.
        if (port && control->state->holdsActions.exchange(false) && m_flips.tryAdd({control, release}))
            report();
        for (const auto& record : control->records) {
            // Uses send() directly, since this value is meant to last and no release should take
            // it back.
            if (isMovedPedal && record.target.isExpressionOfStrip())
                send({record.target, record.rangeHigh, control->controller});
        }
        bringToRest(*control, reset);
        // The screen control has followed the hardware, and the parts remember its position separately.
        if (port && reset == Reset::All)
            forgetOnScreen(*control->controller);
    }
}

void MappingPlayer::forgetOnScreen(const WsController& controller)
{
    const auto port = inputOf(controller).port;
    // inputOf() keeps a hardware port only for sources that belong to a keyboard, and their pedals
    // stay remembered.
    if (passingOn(controller).status == midi::ControlChange && port.type != WsMIDIPortReference::Hardware)
        m_parts.forgetPedals(port, controller.controllerID());
}

// The parts release what the hardware has held, so its screen control goes back, too, and with it what the mouse holds.
void MappingPlayer::bringToRest(const Control& control, Reset reset)
{
    const auto& controller = *control.controller;
    auto rest = restingValue(passingOn(controller));
    if (rest)
        m_parts.letGo(inputOf(controller), passingOn(controller).event(*rest));
    // Strips only: external instruments keep the last value.
    if (reset != Reset::None && isResetByPanic(controller.controllerID()))
        rest = 0;
    else if (reset == Reset::All && controller.controllerID() == midi::Expression)
        rest = midi::highestValue;
    const auto passes = [](const Record& record) { return record.target.kind == Target::Kind::PassThrough; };
    // With any other record, the screen control has to agree with that target, which followPanic()
    // sees to. The check for an empty list is needed because all_of() is true for one.
    if (!rest || control.records.empty() || !std::ranges::all_of(control.records, passes))
        return;
    const Position position = top * float(*rest) / float(controller.maxValue());
    // Moves just the screen control: the resulting move is not passed to run(), so no target gets
    // a value.
    control.state->take(control.tellsRelease() ? release : Move {.position = position}, 0);
    reportMove(control);
}

// Moves a screen control to the value that the panic has sent to its targets. It stays if a target has got none.
void MappingPlayer::followPanic(const Control& control)
{
    std::optional<Position> position;
    for (const auto& record : control.records) {
        const auto value = valueAfterPanic(record.target);
        if (!value)
            return;
        // Tries three positions instead of inverting the curve. With a straight curve, a range of
        // 0 to 127 gives 0 at position 0, and a reversed one gives it at top. A range of 20 to 127
        // never gives 0, so the control stays.
        constexpr Position positions[] = {0, midi::middleValue, top};
        const auto* place = std::ranges::find_if(positions, [&](auto each) { return record.output(each) == value; });
        if (place == std::end(positions))
            return;
        position = *place;
    }
    if (!position)
        return;
    control.state->take({.position = position, .held = control.tellsRelease() ? position : std::nullopt}, 0);
    reportMove(control);
}

void MappingPlayer::reportMove(const Control& control)
{
    // Set before the report, so that the process thread finds the flag when it wakes.
    control.hasMoved = true;
    report();
}

void MappingPlayer::report()
{
    // Wakes the process thread once, however many moves follow before takeReport() clears the
    // flag.
    if (!m_hasReport.exchange(true))
        m_outputs.report();
}

bool MappingPlayer::isPressedOtherwise(const Control& control, const Target& target) const
{
    const auto held = std::ranges::find(m_held, target, &Held::target);
    // A parameter that is not held was not pressed by this control, or has been released since,
    // and must keep its value. Other messages are simply released once more.
    if (held == m_held.end())
        return target.kind == Target::Kind::Parameter;
    return !held->source || !hears(*control.controller, *held->source);
}

bool MappingPlayer::isLatched(const Held& held) const
{
    return m_performance && m_performance->mappings
        && std::ranges::any_of(m_performance->mappings->controls(), [&](const auto& control) {
               // The button must also be on now: if its position yields the resting value, nothing
               // keeps the message.
               return std::ranges::any_of(control->records, [&](const Record& record) {
                   return record.target == held.target && control->tellsRelease() && !record.isMomentary
                       && record.output(control->state->position) != held.rest;
               });
           });
}

template <typename Which>
void MappingPlayer::endWhere(Which which)
{
    // Must use send() here, since sendAndHold() would change the list while erase_if() walks
    // through it.
    std::erase_if(m_held, [&](const Held& held) {
        if (!which(held))
            return false;
        // The next patch may have set the parameter since.
        if (held.target.kind != Target::Kind::Parameter || m_outputs.isHeld(held.target))
            send({held.target, held.rest, held.source});
        // The entry goes even if nothing was sent, for the parameter is then no longer this
        // mapping's to restore.
        return true;
    });
}

// Keeps at most one entry for each target. A note at 100 is added with a rest of 0; the same note
// at 80 sends 0, replaces the entry and sends 80; at 0 the entry goes and the release is sent.
// Messages without a resting value go straight to send().
void MappingPlayer::sendAndHold(const Message& message)
{
    const auto ofTarget = restingValue(message.target);
    if (const auto rest = ofTarget ? ofTarget : message.rest) {
        const auto known = std::ranges::find(m_held, message.target, &Held::target);
        if (known != m_held.end()) {
            // A note that is played again is ended first.
            if (message.target.status == midi::NoteOn && message.value != *rest)
                send({known->target, *rest, known->source, message.frame});
            m_held.erase(known);
        }
        if (message.value != *rest) {
            if (m_held.size() == mostHeldMessages)  // no room: it could never be released
                return;
            m_held.push_back({message.target, message.source, *rest});
        }
    }
    send(message);
}

void MappingPlayer::send(const Message& message)
{
    const auto& target = message.target;
    if (target.kind == Target::Kind::Transposition)
        return m_parts.transposeBy(target.keyboardIndex, message.value);
    // Builds both the value and the one it returns to, so that they are in the same unit.
    const auto eventWith = [&](int32_t value) {
        auto event = target.event(value);
        event.frame = message.frame;
        if (event.isInternal() && target.isMessage())
            event.value = valueInStrip(target.index, value);
        return event;
    };
    const auto event = eventWith(message.value);
    // Messages without a value, such as start and stop, are sent on press only.
    if (!event.isInternal() && !event.isChannelMessage() && message.value == 0)
        return;

    // A release equals the resting value, so it goes out as a lasting value with nothing to return
    // to.
    const bool isHeld = message.rest && message.value != *message.rest;
    // The order counts: the first two branches are special cases of the third, and whatever gets
    // past that is meant for the parts.
    if (target.kind == Target::Kind::Channel && event.kind() == midi::NoteOn)
        m_parts.playPastParts(target.destination, event);
    else if (target.kind == Target::Kind::Channel && target.destination.strip < 0 && choosesSound(event))
        m_parts.chooseSound(target.destination, event);
    else if (target.kind == Target::Kind::Parameter || target.kind == Target::Kind::Channel)
        m_outputs.send(target.destination, event, target.slot,
            isHeld ? std::optional(eventWith(*message.rest).value) : std::nullopt);
    else if (!event.isChannelMessage())
        setInParts(target, event);
    else if (target.kind == Target::Kind::PassThrough && message.source)
        m_parts.playInParts(inputOf(*message.source), event);
    else
        m_parts.playInParts(MIDIInput::forKeyboard(target.keyboardIndex, event.channel()), event);
}

// Messages that are not channel messages bypass the filters and ranges of the parts.
void MappingPlayer::setInParts(const Target& target, const CEv& event)
{
    // Without a performance there are no parts, and the message is dropped.
    for (size_t i = 0; m_performance && i < m_performance->parts.size(); ++i) {
        const auto& part = m_performance->parts[i];
        // These messages have no channel of their own, so the parts are asked about channel 1.
        if (!part.hears(MIDIInput::forKeyboard(target.keyboardIndex, 1)))
            continue;
        const auto destination = event.isInternal() ? PartDestination {part.channel->instID} : part.destination(1);
        if (destination.exists())
            m_outputs.send(destination, event, -1, {});
    }
}
