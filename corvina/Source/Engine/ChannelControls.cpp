/*
 * Sorts events by the kind of control they come from, and works out what a channel's filters and
 * transform do to them. The functions keep no state: they read the event and the settings of the
 * channel. The transform rests on isTransformed(), on which outputOf() and changes() build, and
 * transformOf() tabulates outputOf(). outputOf() does not look at the filters, so ask isFiltered()
 * first, with the event as it came in.
 */
#include "corvina/Source/Engine/ChannelControls.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/WsChannelEngine.h"

using enum midi::Kind;
using enum midi::Controller;

inline namespace performance_engine {

bool canBeHeld(const CEv& event)
{
    const auto kind = event.kind();
    return kind == PitchBend || kind == ChannelPressure || (kind == ControlChange && midi::isPedal(event.data1));
}

bool isBreathOrPressure(const CEv& event) { return event.isController(Breath) || event.kind() == ChannelPressure; }

// The middle value itself already counts as down.
bool isSustainDown(const CEv& event) { return event.isController(Sustain) && event.value7() >= midi::middleValue; }

int32_t controllerOf(const CEv& event)
{
    // Kinds without a number of their own, such as pitch bend and channel pressure, all give -1,
    // so the kind is needed as well to tell them apart.
    return event.kind() == ControlChange || event.kind() == KeyPressure ? event.data1 : -1;
}

// A pitch wheel rests in the middle of its range, everything else at 0.
int32_t restOf(midi::Kind kind) { return kind == PitchBend ? CEv::fromValue7(midi::middleValue) : 0; }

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

CEv outputOf(const WsChannelEngine& channel, const CEv& event)
{
    if (!isTransformed(channel, event))
        return event;
    auto output = event;
    output.data1 = channel.controllerTransformOut;
    if (const auto* graph = channel.transformGraphData()) {
        // The graph is indexed by the incoming value and its result scaled to 127: 0.5 gives 63.5,
        // rounded to 64. Results outside 0 to 1 are clamped. Without a graph only the controller
        // number changes.
        const auto value = std::lround(127 * (*graph)[event.value7()]);
        output.setValue7(int32_t(std::clamp(value, 0L, 127L)));
    }
    return output;
}

bool changes(const WsChannelEngine& channel, const CEv& event)
{
    // A transform from a controller to itself without a graph changes nothing and does not count.
    return isTransformed(channel, event)
        && (channel.controllerTransformOut != event.data1 || channel.transformGraphData());
}

bool takes(const WsChannelEngine& channel, midi::Controller controller)
{
    // The value 0 is arbitrary, as neither test looks at it.
    const auto event = eventFromMessage(ControlChange, controller, 0);
    return !changes(channel, event) && !isFiltered(channel, event);
}

ControllerTransform transformOf(const WsChannelEngine& channel, CEv event)
{
    // Expects an event that isTransformed() accepts. Its own value does not matter, as the loop
    // sets each value in turn.
    ControllerTransform copy {.in = event.data1, .out = channel.controllerTransformOut};
    for (size_t value = 0; value < copy.values.size(); ++value) {
        event.setValue7(int32_t(value));
        copy.values[value] = uint8_t(outputOf(channel, event).value7());
    }
    return copy;
}

bool isFootPedal(const CEv& event, int32_t output) { return event.isController(Foot) && output == Foot; }

bool takesPosition(const CEv& event, int32_t output)
{
    // Either side is enough for expression and modulation: a foot pedal turned into expression
    // takes its position. A foot pedal counts by itself only if it stays one.
    return event.kind() == ControlChange
        && (staysWhereLeft(event) || staysWhereLeft(output) || isFootPedal(event, output));
}

}  // namespace performance_engine
