#include "corvina/Source/Engine/Mapping/ControllerInput.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"

namespace mapping {

namespace {

int stepsOfEndlessKnob(int32_t type, int value)
{
    const int signedSpeed = value < 64 ? value : 64 - value;
    switch (type) {
    case WsController::Relative2C: return value < 64 ? value : value - 128;
    case WsController::RelativeSM: return value - 64;
    case WsController::DirectionAndSpeed: return signedSpeed;
    default: return -signedSpeed;
    }
}

// Where the controller stood before it came to `hardware`. A motor fader does not tell that it has followed our
// feedback, but then its first step begins near that.
Position placeBefore(const ControlState& state, Position hardware)
{
    constexpr Position longestStep = 5;
    const Position last = state.hardware, position = state.position;
    const Position step = std::abs(hardware - position);
    const bool isNearer = last < 0 || step < std::abs(hardware - last);
    if (state.feedbackAt > state.movedAt && step <= longestStep && isNearer)
        return position;
    return last < 0 ? hardware : last;
}

std::optional<Move> moveAbsolute(const Control& control, Position hardware)
{
    auto& state = *control.state;
    const Position before = placeBefore(state, hardware);
    const Position position = state.position;
    state.hardware = hardware;
    if (control.behavior == ControllerBehavior::Relative)
        return hardware == before ? std::nullopt : std::optional(moveTo(state, position + hardware - before));
    if (control.behavior == ControllerBehavior::PickUp && !state.isPickedUp) {
        // Nothing passes a value at an end, and worn pedals do not even reach it. A fader whose motor has just moved it
        // by a step or two does not pass it either.
        constexpr Position worn = 10;
        const Position near = state.feedbackAt > state.movedAt ? 1 : 0.5F;
        const Position low = std::min(before, hardware), high = std::max(before, hardware);
        const bool isAtEnd = (position <= near && low <= worn) || (position >= top - near && high >= top - worn);
        if (!isAtEnd && (position < low - near || position > high + near))
            return {};
        state.isPickedUp = true;
    }
    return moveTo(state, hardware);
}

// Whether each press toggles the record or runs its action. Such a record must not react to every position that a pedal
// reports; one that is held while the pedal is down may.
bool toggles(const Control& control, const Record& record)
{
    using enum Target::Kind;
    if (record.target.kind == Action)
        return !record.isMomentary || record.isCommand || record.choosesPatch
            || isSwitch(WsAction(record.target.index));
    const bool isHeld = record.isMomentary && control.tellsRelease();
    return !isHeld && record.target.kind != None && record.target.kind != PassThrough;
}

// How hard a button was pressed, 0 when it was released; nullopt for neither. A pedal may also report positions in
// between. If it toggles something, only crossing the middle counts, as fully down or up.
std::optional<Position> strengthOfPress(const Control& control, Position value, bool isCopy)
{
    const bool isPedal = control.type() != WsController::Note && midi::isPedal(control.controller->controllerID());
    auto& state = *control.state;
    const Position before = isPedal ? state.hardware.exchange(value) : value;
    if (std::ranges::none_of(control.records, [&](const Record& record) { return toggles(control, record); }))
        return value;
    if (isCopy)
        return {};
    if (!isPedal)
        return value;
    constexpr Position tremble = 3;  // of a foot that holds the pedal half down
    const bool isDown = isUpperHalf(value), hasCrossed = isDown != isUpperHalf(before);
    if (hasCrossed && std::abs(value - before) <= tremble) {
        state.hardware = before;
        return {};
    }
    const bool isNextPress = value == before && !state.reportsRelease;
    return hasCrossed || isNextPress ? std::optional(isDown ? top : 0) : std::nullopt;
}

// Corrects the type before the message is taken, so that no movement is lost to a wrong one. Returns whether the
// message may be a copy of the one before: keyboards can send on several channels, and wireless links repeat messages.
bool findType(const Control& control, int32_t value, uint64_t now)
{
    constexpr uint64_t longestHold = 2'000'000, usualTap = 300'000, latestCopy = 50'000;

    auto& state = *control.state;
    const int32_t before = state.lastValue.exchange(value);
    const uint64_t gap = now - state.lastMessageAt.exchange(now), gapBefore = state.lastGap.exchange(gap);
    const bool isCopy =
        value == before && gap <= latestCopy && control.controller->controllerID() < WsController::Start;
    if (!control.findsType)
        return isCopy;
    const LearnedType known = state.learnedType;
    const bool hasToggled = known.type == WsController::ButtonAlternate && known.evidence > 1;
    // A button that had been up for much longer was held for a while, and not pressed twice.
    const bool wasHeld = value == 0 && !hasToggled && gap < longestHold && gap < gapBefore / 4;
    state.learnedType = typeAfterMessage(known, {value, before, wasHeld ? std::min(gap, usualTap) : gap, gapBefore});
    return isCopy;
}

std::optional<Move> moveByType(const Control& control, const WsController& message, bool isCopy)
{
    auto& state = *control.state;
    const auto value = Position(double(top) * message.value() / message.maxValue());
    switch (const int32_t type = control.type()) {
    case WsController::ButtonAlternate:
        state.hardware = value;
        if (isCopy)
            return {};
        return Move {.position = value, .isPress = true, .isFlipped = true};
    case WsController::ButtonSingle:
    case WsController::ButtonMomentary:
    case WsController::Note: {
        const auto strength = strengthOfPress(control, value, isCopy);
        if (!strength)
            return {};
        if (*strength > 0)
            return press(state, *strength, control.tellsRelease());
        return control.tellsRelease() ? std::optional(release) : std::nullopt;
    }
    case WsController::Relative2C:
    case WsController::RelativeSM:
    case WsController::DirectionAndSpeed:
    case WsController::DirectionAndSpeedInverse:
        return moveTo(state, state.position + Position(stepsOfEndlessKnob(type, midi::dataByte(message.value()))));
    default: return moveAbsolute(control, value);
    }
}

// The position where the curve reaches `part` of the range, or comes nearest to it. Of several, the one nearest to
// `usual`.
Position positionOnCurve(const Curve& curve, double part, double usual)
{
    std::pair least(std::numeric_limits<double>::max(), 0.0);
    double nearest = 0;
    for (size_t i = 0; i + 1 < curve.size(); ++i) {
        const double from = curve[i], to = curve[i + 1], start = double(i);
        const double reached = std::clamp(part, std::min(from, to), std::max(from, to));
        const double place = from == to ? std::clamp(usual, start, start + 1) : start + (reached - from) / (to - from);
        const std::pair distance(std::abs(reached - part), std::abs(place - usual));
        if (distance < least) {
            least = distance;
            nearest = place;
        }
    }
    return Position(nearest);
}

}  // namespace

Move moveTo(const ControlState& state, Position position)
{
    position = std::clamp(position, 0.0F, top);
    return {.position = position, .isFlipped = isUpperHalf(position) != isUpperHalf(state.position)};
}

Move press(const ControlState& state, Position strength, bool tellsRelease)
{
    return {.position = isUpperHalf(state.position) ? 0 : top,
        .held = tellsRelease ? std::optional(strength) : std::nullopt,
        .isPress = true,
        .isFlipped = true};
}

std::optional<Move> takeMessage(const Control& control, const WsController& message, uint64_t now)
{
    auto& state = *control.state;
    state.port = message.port();
    if (!isUpperHalf(top * message.objectValue()))
        state.reportsRelease = true;
    const bool isFader = control.type() == WsController::Absolute;
    const bool hasMovedSinceFeedback = state.movedAt > state.feedbackAt;
    if (!(isFader && hasMovedSinceFeedback) && state.echoes.takeEcho(message, control.isButton(), now)) {
        state.hardware = top * message.objectValue();
        return {};
    }
    const bool wasUp = state.lastValue <= 0;
    const bool isCopy = findType(control, message.value(), now);
    // Nothing comes up twice, but a controller that was just switched on may send all its values.
    if (wasUp && message.value() == 0 && !isCopy)
        state.echoes.forget(now);
    const auto move = moveByType(control, message, isCopy);
    if (!move)
        return {};
    state.take(*move, now);
    return move;
}

std::optional<Position> lastPosition(const Record& record, int32_t value)
{
    const auto input = record.parameter->inputController();
    const Position position = input ? top * input->objectValue() : 0;
    return input && record.output(position) == value ? std::optional(position) : std::nullopt;
}

Position positionOfValue(const Record& record, int32_t value)
{
    // The current setting is not one of the listed presets.
    if (record.target.kind == Target::Kind::Preset && value > record.maxLongValue)
        return 0;
    if (record.rangeHigh == record.rangeLow)
        return value == record.rangeHigh ? top : 0;
    if (const auto last = lastPosition(record, value))
        return *last;
    const double part =
        std::clamp((double(value) - record.rangeLow) / (double(record.rangeHigh) - record.rangeLow), 0.0, 1.0);
    return positionOnCurve(*record.curve, part, top * (record.isFlipped ? 1 - part : part));
}

}  // namespace mapping
