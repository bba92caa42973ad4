// The controls that stay where they are put, such as expression pedals, modulation wheels and knobs: the channels that
// they move, and what each of these receives when its patch begins.
#include <algorithm>
#include <optional>

#include "corvina/Source/Engine/ChannelControls.h"
#include "corvina/Source/Engine/Mapping/MappingPlayer.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"

using enum midi::Kind;
using enum midi::Controller;

// Has channels that a pedal has not moved yet follow it from now on, if it can move them.
void PartPlayer::followPositions()
{
    for (const auto& position : m_positions) {
        std::optional<bool> isDriving;  // asked last, as it may look at all mappings
        for (const auto& part : m_performance->parts) {
            if (!isNewTo(part, position))
                continue;
            if (!isDriving)
                isDriving = drivesParts(position.input, position.event);
            if (!*isDriving)
                break;
            followPosition(part, position);
        }
    }
}

// Whether the part's channel would follow the control, but has not heard of it yet.
bool PartPlayer::isNewTo(const Part& part, const Position& position) const
{
    const auto& [input, event, lastMove] = position;
    const auto& channel = *part.channel;
    if (!takesPosition(event, outputOf(channel, event).data1))
        return false;
    const auto destination = part.destination(input.channel);
    return part.hears(input) && destination.exists() && !isFiltered(channel, event)
        && std::ranges::none_of(
            m_movedChannels, [&](const MovedChannel& moved) { return moved.isBy(event, input, destination); });
}

void PartPlayer::followPosition(const Part& part, const Position& position)
{
    const auto& [input, event, lastMove] = position;
    const auto destination = part.destination(input.channel);
    const auto output = outputOf(*part.channel, event);
    rememberMovedChannel({input, event, part.channel->number, destination, output.data1, output.value, lastMove, true});
}

// When the user filters out or transforms a control, gives it another mapping, or plays a channel from another keyboard
// or port, the pedal may no longer bring the channel back from its last position. The channel comes to rest, and then
// takes the position of all that still moves its expression or modulation. With a new graph, it only takes these
// positions. Anything else, such as its volume, waits until the control moves.
void PartPlayer::restChangedChannels()
{
    for (auto& moved : m_movedChannels) {
        int32_t controller = moved.controller;
        bool hasNewGraph = false;
        for (const auto& part : m_performance->parts) {
            if (!moved.isOf(part))
                continue;
            // Then the pedal still moves the expression, in the range of the mapping.
            if (moved.controller == Expression
                && isMappedToExpressionOf(moved.destination.strip, moved.input, moved.event)) {
                moved.isBehind = true;
                break;
            }
            controller = MovedChannel::atRest;
            if (!moved.isForgotten && part.hears(moved.input) && !isFiltered(*part.channel, moved.event)
                && drivesParts(moved.input, moved.event)) {
                const auto output = outputOf(*part.channel, moved.event);
                controller = output.data1;
                hasNewGraph = output.value != moved.value && staysWhereLeft(controller) && !canBeHeld(moved.event);
                break;
            }
        }
        if (controller != moved.controller) {
            restMovedChannel(moved);
            moved.controller = controller;
            moved.isBehind = false;
        } else if (!hasNewGraph || moved.isBehind) {
            continue;
        }
        for (auto& other : m_movedChannels)
            other.isBehind |= staysWhereLeft(other.controller) && other.destination.strip == moved.destination.strip
                && other.destination.port == moved.destination.port;  // a strip has one expression for all channels
    }
}

void PartPlayer::restMovedChannel(const MovedChannel& moved)
{
    std::erase_if(m_controls, [&](const HeldControl& held) {
        return held.message == ControlChange && held.input == moved.input && moved.event.isController(held.controller)
            && held.destination == moved.destination;
    });
    const bool isStillDown = std::ranges::any_of(m_controls, [&](const HeldControl& held) {
        return held.isDown && held.soundingController == moved.controller && held.destination == moved.destination;
    });
    if (staysWhereLeft(moved.controller) || isFootPedal(moved.event, moved.controller)
        || (midi::isPedal(moved.controller) && !isStillDown))
        restController(moved.destination, moved.controller);
}

// The control that was moved last comes last, so that its position holds. Where a control has another task, its
// channels wait for a patch in which it drives them again.
void PartPlayer::sendMissedMoves()
{
    std::ranges::sort(m_movedChannels, {}, &MovedChannel::lastMove);
    for (auto& each : m_movedChannels) {
        const auto moved = each;
        for (size_t i = 0; moved.isBehind && m_performance && i < m_performance->parts.size(); ++i) {
            if (const auto& part = m_performance->parts[i]; moved.isOf(part)) {
                if (!drivesParts(moved.input, moved.event) || hasMappingMovedSince(moved))
                    break;
                each.isBehind = false;
                // Pedals have been released where they were held.
                if (canBeHeld(moved.event) || !takesPosition(moved.event, moved.controller))
                    continue;
                controlPart(part, moved.input, moved.event);
                for (auto& later : m_movedChannels)
                    later.isBehind |= later.lastMove > moved.lastMove && later.sharesControllerWith(moved);
            }
        }
    }
}

bool PartPlayer::hasMappingMovedSince(const MovedChannel& moved) const
{
    return moved.controller == Expression && std::ranges::any_of(m_positions, [&](const Position& position) {
        return position.lastMove > moved.lastMove
            && isMappedToExpressionOf(moved.destination.strip, position.input, position.event);
    });
}

void PartPlayer::catchUp(const MIDIInput& input, const CEv& event)
{
    rememberPedal(input, event);
    if (m_performance)
        followPositions();
    sendMissedMoves();
}

void PartPlayer::expressionWasRestored(int32_t strip, int32_t former)
{
    for (auto& moved : m_movedChannels)
        moved.isBehind |= moved.controller == Expression && moved.destination.strip == strip
            && moved.value == CEv::fromValue7(former);
    sendMissedMoves();
}

void PartPlayer::expectMoves(const PartDestination& destination)
{
    for (auto& moved : m_movedChannels)
        moved.isBehind |= moved.destination == destination;
}

void PartPlayer::forgetPedals(WsMIDIPortReference port, std::optional<int32_t> controller)
{
    if (m_mappings && !controller)
        m_mappings->end(port, MappingPlayer::Reset::All);
    if (!controller)
        m_expressionPedals.forget(port);
    std::erase_if(m_positions, [&](const Position& position) {
        return position.input.port == port && position.event.isController(controller.value_or(position.event.data1));
    });
    for (auto& moved : m_movedChannels)
        moved.isForgotten |=
            moved.input.port == port && moved.event.isController(controller.value_or(moved.event.data1));
    if (m_performance)
        restChangedChannels();
    sendMissedMoves();
}

void PartPlayer::rememberMissedMove(const MIDIInput& input, const CEv& event)
{
    ++m_moves;
    rememberPosition(input, event);
    for (auto& moved : m_movedChannels) {
        if (moved.input == input && event.isController(moved.event.data1)) {
            moved.event.value = event.value;
            moved.lastMove = m_moves;
            moved.isBehind = true;
            moved.isForgotten = false;
        }
    }
}

// Also of knobs that no strip follows here, as another patch may turn them into an expression pedal.
void PartPlayer::rememberPosition(const MIDIInput& input, const CEv& event)
{
    if (!isBreathOrPressure(event)
        && (event.kind() != ControlChange || canBeHeld(event) || midi::isModeMessage(event.data1)))
        return;
    const auto isHere = [&](const MIDIInput& keyboard) { return keyboard.includes(input); };
    if (!input.isFromMapping() && (!m_performance || std::ranges::none_of(m_performance->keyboards, isHere)))
        return;
    const auto known = std::ranges::find_if(m_positions, [&](const Position& position) {
        return position.input == input && controllerOf(position.event) == controllerOf(event);
    });
    if (known != m_positions.end())
        *known = {input, withoutFrame(event), m_moves};
    else if (m_positions.size() < mostControls)
        m_positions.push_back({input, withoutFrame(event), m_moves});
}

void PartPlayer::forgetPosition(const MIDIInput& input, const CEv& event)
{
    std::erase_if(m_positions, [&](const Position& position) {
        return position.input == input && controllerOf(position.event) == controllerOf(event);
    });
}

// A channel has one expression and modulation for all notes. When its patch comes back, it takes the positions of the
// pedal and the wheel as others do.
void PartPlayer::moveChannelOf(const HeldNote& note, const CEv& event, const CEv& output)
{
    const bool isTold = std::ranges::any_of(m_movedChannels, [&](const MovedChannel& moved) {
        return moved.isBy(event, note.input, note.destination) && moved.lastMove == m_moves && !moved.isBehind;
    });
    if (isTold)
        return;
    rememberMovedChannel(
        {note.input, withoutFrame(event), note.channelNumber, note.destination, output.data1, output.value, m_moves});
    sendControl(note.input, note.destination, output);
}

void PartPlayer::rememberMovedChannel(const MovedChannel& channel)
{
    const auto known = std::ranges::find_if(m_movedChannels,
        [&](const MovedChannel& moved) { return moved.isBy(channel.event, channel.input, channel.destination); });
    if (known != m_movedChannels.end()) {
        const auto lastMove = known->lastMove;  // this may be an earlier one that is sent again
        *known = channel;
        known->lastMove = lastMove;
    } else if (m_movedChannels.size() < mostMovedChannels)
        m_movedChannels.push_back(channel);
}

bool PartPlayer::MovedChannel::isOf(const Part& part) const
{
    // Patches have channels of their own for the same instrument outside.
    const bool isSameChannel = destination.strip < 0 || channelNumber == part.channel->number;
    return isSameChannel && destination == part.destination(input.channel);
}
