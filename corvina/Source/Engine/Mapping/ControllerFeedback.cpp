#include "corvina/Source/Engine/Mapping/ControllerFeedback.h"

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"

namespace mapping {

namespace {

// A button that transposes is lit while the keyboard is transposed in its direction, like the control on the screen. A
// pass-through mapping shows the last message that it has passed on, as its text does.
Position shownPosition(const Control& control)
{
    if (control.records.empty())
        return 0;
    const auto& first = control.records.front();
    if (first.target.kind == Target::Kind::Transposition || first.target.kind == Target::Kind::PassThrough)
        return top * first.parameter->inputFloatValue();
    if (first.isMomentary && control.tellsRelease())
        return control.state->held;
    // Each press turns the position over, but an action such as Next Patch is never on.
    const auto* leader = control.leader < control.records.size() ? &control.records[control.leader] : nullptr;
    if (control.isButton() && leader && leader->target.kind == Target::Kind::Action)
        return leader->parameter->boolValue() ? top : 0;
    return control.state->position;
}

}  // namespace

bool isBeingMoved(const Control& control, uint64_t now)
{
    constexpr uint64_t handStays = 300'000;
    const uint64_t movedAt = control.state->movedAt;
    return movedAt != 0 && now < movedAt + handStays;
}

void sendFeedback(const WsCorvinaEngine& engine, const Control& control, uint64_t now)
{
    auto& state = *control.state;
    if (!control.outputController || !control.outputController->isValid() || WsMIDIIsInBackground(engine))
        return;
    // A button's light answers the press at once, and is sent again later, as the release may have put it out.
    state.isFeedbackDue = isBeingMoved(control, now);
    if (state.isFeedbackDue && !control.isButton())
        return;
    auto output = *control.outputController;
    output.setObjectValue(shownPosition(control) / top);
    if (!midi::isChannelStatus(output.midiStatus()))
        return;
    const Target target {.destination = {.channel = std::max(output.channelID(), 1)},
        .status = output.midiStatus(),
        .index = output.midiByte1()};
    const auto message = target.event(output.value());
    // Update displays even if the value is unchanged, as its text may differ.
    const bool isOnDisplay = WsMIDIShowValue(control, output, message);
    // If the controller has moved since the last feedback, its display is unknown.
    const bool isShown = state.feedback == output.value() && state.feedbackAt > state.movedAt;
    if (isShown)
        return;
    state.feedback = output.value();
    state.feedbackAt = now;
    state.echoes.willSend(output, now);
    if (!isOnDisplay)
        WsMIDISendEvent(output.port(), message);
}

}  // namespace mapping
