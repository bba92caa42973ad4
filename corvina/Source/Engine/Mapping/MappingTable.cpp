/*
 * Derives from mappings where their values go, computes what a record sends at a given position,
 * and builds the indexes for finding controls. Target::of() settles the destination in advance, so
 * that Target::event() has only to fill in the value that Record::output() has computed from curve
 * and range. The constructor of Table fills and sorts all indexes, and the searches depend on that
 * order. The places it gives out point into its controls, so they must not outlive these.
 */
#include "corvina/Source/Engine/Mapping/MappingTable.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "pelionpro/core/PnTypes.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/midi/MidiMessage.h"

namespace mapping {

namespace {

Target messageOf(const WsController& message, Target::Kind kind)
{
    // The channel has to be from 1 to 16, because Target::event() subtracts 1 to form the status
    // byte.
    return {.kind = kind,
        .destination = {.channel = std::clamp(message.channelID(), 1, midi::channelCount)},
        .status = message.midiStatus(),
        .index = message.midiByte1()};
}

Target messageToChannel(const WsController& message, int32_t strip)
{
    auto target = messageOf(message, Target::Kind::Channel);
    if (WsDirectToChannelMIDIParameterMapping::setsStrip(message, strip))
        target.kind = Target::Kind::Parameter;
    // An external instrument is reached through the port of its controller, which must be hardware
    // with an assigned channel. Without any destination, the result is an empty target.
    if (PnTypeOfInstance(strip) != kPnExtInstStrip || target.status == midi::SetParameter)
        target.destination.strip = strip;
    else if (message.port().type == WsMIDIPortReference::Hardware && !message.isUnassignedChannel())
        target.destination.port = message.port();
    return target.destination.exists() ? target : Target();
}

int32_t controllerIDOf(const std::shared_ptr<const Control>& control) { return control->controller->controllerID(); }

}  // namespace

Target Target::of(const WsParameterMapping& mapping)
{
    if (mapping.filterMapping() || mapping.readOnly())
        return {};
    const auto message = mapping.controller();
    const int32_t strip = mapping.destination();
    // What index() means depends on the kind: a parameter, a keyboard or an action.
    switch (mapping.kind()) {
    case WsMapping::Kind::Baseplate:
    case WsMapping::Kind::Bypass:
    case WsMapping::Kind::PlugInParameter:
        if (strip < 0 || mapping.maxLongValue() <= 0)
            return {};
        return {.kind = Kind::Parameter,
            .destination = {.strip = strip},
            .status = midi::SetParameter,
            .slot = mapping.slot(),
            .index = mapping.index()};
    case WsMapping::Kind::DirectToChannelMIDI:
        return message && strip >= 0 ? messageToChannel(*message, strip) : Target();
    case WsMapping::Kind::TranslatingMIDI: {
        auto target = message ? messageOf(*message, Kind::Parts) : Target();
        target.keyboardIndex = mapping.index();
        return target;
    }
    case WsMapping::Kind::PassThrough:
    case WsMapping::Kind::AutoAssociate: return message ? messageOf(*message, Kind::PassThrough) : Target();
    case WsMapping::Kind::Keyboard: return {.kind = Kind::Transposition, .keyboardIndex = mapping.index()};
    case WsMapping::Kind::Action: return {.kind = Kind::Action, .index = mapping.index()};
    case WsMapping::Kind::PlugInPresetNumber: return {.kind = strip < 0 ? Kind::None : Kind::Preset};
    default: return {};
    }
}

// A slot of 0 or more would mean a plug-in's parameter that merely has the same index.
bool Target::isExpressionOfStrip() const { return kind == Kind::Parameter && slot < 0 && index == kPnExpression; }

CEv Target::event(int32_t value) const
{
    if (status == midi::SetParameter)
        return {.status = status, .data1 = index, .value = value};
    // Such messages carry no value, which is why send() drops their release.
    if (!midi::isChannelStatus(status))
        return eventFromMessage(status);
    const auto onChannel = midi::statusOf(midi::kindOf(status), destination.channel - 1);
    switch (midi::kindOf(status)) {
    // The lower seven bits come first: 8192 is sent as 0 and 64.
    case midi::PitchBend: return eventFromMessage(onChannel, midi::dataByte(value), midi::dataByte(value >> 7));
    case midi::ProgramChange:
    case midi::ChannelPressure: return eventFromMessage(onChannel, midi::dataByte(value));
    default: return eventFromMessage(onChannel, midi::dataByte(index), midi::dataByte(value));
    }
}

int32_t Record::output(Position position) const
{
    // Regardless of the range, position 0 has to end a note.
    if (position <= 0 && midi::kindOf(target.status) == midi::NoteOn)
        return 0;
    double place = std::clamp(position, 0.0F, top);
    // Converting positions leaves tiny errors. Snapping to whole places makes the test for the
    // center below work and hits the points of the curve exactly.
    if (std::abs(place - std::round(place)) < 1e-4)
        place = std::round(place);
    // A range of 0 to 16383 has its center at 16384 / 2 = 8192, whereas a straight curve of 128
    // points would give 8256 at place 64, and a centered wheel would be out of tune.
    if (hasCenter && place == midi::middleValue)
        return int32_t((int64_t(rangeLow) + rangeHigh + 1) / 2);
    // At the very end of the curve this stays one point back, so that before + 1 still exists; the
    // interpolation then yields the last point. The curve needs at least two points.
    const auto before = std::min(size_t(place), curve->size() - 2);
    const double part = std::lerp((*curve)[before], (*curve)[before + 1], place - double(before));
    // Computed in double, as the difference of two 32-bit limits may overflow. A reversed range
    // works, too.
    return int32_t(rangeLow + std::llround(part * (double(rangeHigh) - rangeLow)));
}

bool Record::drivesUpperHalf(Position position) const
{
    // All outputs are equal here, so the position has to decide.
    if (rangeHigh == rangeLow)
        return isUpperHalf(position);
    // Doubling avoids rounding: in a range of 0 to 127, 64 is in the upper half (128 >= 127) and
    // 63 is not (126). If the range is reversed, 127 still counts as upper.
    return (2 * (int64_t(output(position)) - rangeLow) >= int64_t(rangeHigh) - rangeLow) != isFlipped;
}

void Record::setInput(const std::optional<WsController>& controller, Position position) const
{
    if (!parameter->shouldSetInputValue())
        return;
    auto input = controller.value_or(WsController());
    input.setObjectValue(position / top);
    parameter->setInputController(input);
}

void Record::rememberSentValue(int32_t value) const
{
    if (auto message = parameter->controller()) {
        message->setValue(value);
        parameter->setController(message);
    }
}

// The first rule that applies decides, so their order matters. The result is empty if the move
// does not concern the record.
std::optional<Position> Control::positionOf(const Record& record, const Move& move, std::optional<bool> isFirstUp) const
{
    if (record.target.kind == Target::Kind::None)
        return {};
    // Pads switch regardless of how hard they are hit.
    if (record.isMomentary && move.held)
        return (record.isBinary() || record.choosesPatch) && *move.held > 0 ? top : *move.held;
    // Releases without a position end here; only the momentary records above respond to them.
    if (!move.position)
        return {};
    if (record.isTrigger && move.isPress)
        return top;
    // Takes the state of the first record, so that several switches on one control do not drift
    // apart.
    if (record.followsFirst && isFirstUp)
        return *isFirstUp ? top : 0;
    return move.position;
}

Table::Table(Controls controls) : m_controls(std::move(controls))
{
    for (const auto& control : m_controls) {
        m_byIdentity.insert(control->identity, control.get());
        // Controls without a controller are left out, since controllerIDOf() dereferences it.
        if (control->controller)
            m_byControllerID.push_back(control);
        for (const auto& record : control->records) {
            if (!record.parameter) {
                m_lists.push_back(record.link.mapping());
                continue;
            }
            // The pointers stay valid because m_controls shares ownership of the controls.
            m_byHash.emplace_back(record.parameter->hash(), Place {control.get(), &record});
            if (record.parameter->kind() != WsMapping::Kind::Action)
                continue;
            // Copies of an action share one object, which must receive each event only once.
            auto& places = m_placesOfActions[record.parameter.get()];
            if (places.empty())
                m_actions.push_back(record.parameter);
            places.emplace_back(control.get(), &record);
        }
    }
    // Stable, so that controls with the same ID keep their order: in MappingPlayer::play(), the
    // last match counts.
    std::ranges::stable_sort(m_byControllerID, {}, controllerIDOf);
    std::ranges::sort(m_byHash, {}, &std::pair<size_t, Place>::first);
}

bool moveTogether(const WsMapping& one, const WsMapping& other)
{
    // The wheels of two keyboards compare equal, but are separate controls, and so are controls without a mapping.
    return &one == &other
        || (!one.isAutoAssociate() && one.kind() != WsMapping::Kind::PassThrough && one.kind() != WsMapping::Kind::None
            && other.isEqual(one));
}

std::vector<Place> Table::placesOf(const WsMapping& mapping) const
{
    std::vector<Place> places;
    // An equal hash only makes a candidate; moveTogether() then decides.
    const auto candidates = std::ranges::equal_range(m_byHash, mapping.hash(), {}, &std::pair<size_t, Place>::first);
    for (const auto& [hash, place] : candidates) {
        if (moveTogether(mapping, *place.record->parameter))
            places.push_back(place);
    }
    return places;
}

std::span<const Place> Table::placesOfAction(const WsMapping& action) const
{
    // Found by address, not by equality, since copies of an action share one object. An unknown
    // action yields an empty span.
    const auto found = m_placesOfActions.find(&action);
    return found == m_placesOfActions.end() ? std::span<const Place>() : found->second;
}

std::span<const std::shared_ptr<const Control>> Table::controlsForControllerID(int32_t controllerID) const
{
    // Needs the list sorted by ID. The span refers to the table's own list and is empty if no
    // control has this ID.
    return std::ranges::equal_range(m_byControllerID, controllerID, {}, controllerIDOf);
}

}  // namespace mapping
