#include "corvina/Source/Mappings/Learning/LearnedType.h"

#include <algorithm>

#include "corvina/Source/Mappings/WsController.h"

namespace {

using enum WsController::Type;

constexpr LearnedType certain(int32_t type) { return {type, LearnedType::Certain}; }
constexpr LearnedType uncertain(int32_t type) { return {type, LearnedType::Guessed}; }

// Steps of an encoder that is turned slowly, to the right or to the left:
// - two's complement: low or high;
// - signed magnitude: above or below the center;
// - direction and speed: low or above the center.
constexpr bool isBetween(int32_t value, int32_t lowest, int32_t highest) { return lowest <= value && value <= highest; }
constexpr bool isLow(int32_t value) { return isBetween(value, 1, 7); }
constexpr bool isHigh(int32_t value) { return isBetween(value, 121, 127); }
constexpr bool isBelowCenter(int32_t value) { return isBetween(value, 57, 63); }
constexpr bool isAboveCenter(int32_t value) { return isBetween(value, 65, 71); }
constexpr bool isNearCenter(int32_t value) { return isBelowCenter(value) || isAboveCenter(value); }

constexpr bool isPress(int32_t value) { return value >= 64; }

// In microseconds.
constexpr uint64_t shortTap = 250'000, longestTap = 400'000, shortestPause = 2'000'000;

// Never certain, as people also hold momentary buttons for long. The next short tap shows it.
constexpr LearnedType alternate {ButtonAlternate, 2};

// Tapped several times. Not certain, as a foot controller can be switched to another mode.
constexpr LearnedType momentary {ButtonMomentary, 3};

// The first message of a button was 0.
constexpr LearnedType turnedOff {ButtonAlternate, 0};

// A momentary button comes up soon. One that sends 127 and 0 in turn is pressed again later.
LearnedType typeOfButton(LearnedType known, uint64_t timeDown)
{
    constexpr uint64_t longestTrial = 5'000'000, longestRest = 30'000'000;

    const bool isKnown = known.type == ButtonMomentary || known.type == ButtonAlternate;
    if (!isKnown && timeDown > longestTrial)  // it was taught with one press, and not released
        return alternate;
    if (known == momentary)  // a foot may rest on it
        return timeDown < longestRest ? known : alternate;
    const bool isTap = timeDown < longestTap;
    if (isKnown && !isTap && timeDown < shortestPause)
        return known;
    const int32_t type = isTap ? ButtonMomentary : ButtonAlternate;
    const int32_t evidence = timeDown < shortTap ? 2 : 1;
    if (type == known.type)
        return isTap ? LearnedType {type, std::min(known.evidence + evidence, momentary.evidence)} : alternate;
    return isKnown && known.evidence > evidence ? LearnedType {known.type, known.evidence - evidence}
                                                : LearnedType {type, evidence};
}

// As by somebody who taps a tempo on a button that sends 127 and 0 in turn.
bool isPressedEvenly(const ControllerValue& message)
{
    const auto [shorter, longer] = std::minmax({message.gap, message.gapBefore});
    return (message.value == 0) != (message.before == 0) && shorter > shortTap && longer - shorter < longer / 8;
}

// A fader does not repeat a value. Between the values for an encoder's two directions it also sends others.
LearnedType typeOfKnob(const ControllerValue& message)
{
    const auto [value, before, gap, gapBefore] = message;
    const auto are = [&](auto one, auto other) {
        return (one(value) && other(before)) || (one(before) && other(value));
    };
    if (before < 0)
        return uncertain(Absolute);
    if (value == 0 && before > 7)  // also from a pad that was hit softly
        return typeOfButton({}, gap);
    if (value == before) {
        if (isLow(value) || isHigh(value))
            return uncertain(Relative2C);
        if (isNearCenter(value))
            return uncertain(RelativeSM);
        return uncertain(isPress(value) ? ButtonSingle : Absolute);
    }
    if (are(isLow, isHigh))
        return certain(Relative2C);
    if (are(isLow, isAboveCenter))
        return certain(DirectionAndSpeed);
    const bool mayBeEncoder = are(isLow, isLow) || are(isHigh, isHigh) || are(isNearCenter, isNearCenter);
    return mayBeEncoder ? uncertain(Absolute) : certain(Absolute);
}

}  // namespace

LearnedType typeAfterMessage(LearnedType known, const ControllerValue& message)
{
    const auto [value, before, gap, gapBefore] = message;
    if (known.isCertain())
        return known;
    switch (known.type) {
    case ButtonSingle: {
        constexpr uint64_t latestCopy = 5'000, fastestPresses = 80'000;  // wireless links repeat messages
        if (value == before && isHigh(value) && gap > latestCopy && gap < fastestPresses)
            return uncertain(Relative2C);
        if (value == 0)
            return typeOfButton(known, gap);
        return value == before || (before <= 0 && isPress(value)) ? known : typeOfKnob(message);
    }
    case ButtonMomentary:
    case ButtonAlternate:
        if ((known.type == ButtonAlternate || known.evidence <= LearnedType::Guessed) && isPressedEvenly(message))
            return alternate;
        if (value == 0)
            return before > 0 ? typeOfButton(known, gap) : known;
        if (value == before || known == momentary)  // a message has been lost, or a pedal is on its way
            return known;
        // A foot switch that works the wrong way round has come up. Nobody presses another one twice so soon.
        if (known == turnedOff && before == 0 && isPress(value) && gap < longestTap)
            return certain(ButtonMomentary);
        // Pressed on and off and on.
        if (known.type == ButtonAlternate && before == 0 && gap > longestTap && gap < shortestPause)
            return alternate;
        return before <= 0 && (isPress(value) || known.type == ButtonMomentary) ? known : typeOfKnob(message);
    case Relative2C:  // steps are small in both directions, so a value in between shows another type
        if (value == 0)  // no step: a button whose press came twice
            return typeOfKnob(message);
        if (isBetween(value, 32, 95))
            return certain(isBetween(before, 1, 31) && isPress(value) ? DirectionAndSpeed : Absolute);
        return value > 0 && before > 0 && isPress(value) != isPress(before) ? certain(Relative2C) : known;
    case RelativeSM:
        if (isBetween(value, 1, 31))
            return certain(isBetween(before, 32, 63) ? Absolute : DirectionAndSpeed);
        if (value == 0 || value == 64 || value > 95)
            return certain(Absolute);
        return before > 0 && isPress(value) != isPress(before) ? certain(RelativeSM) : known;
    case Absolute: return typeOfKnob(message);
    default: return value == 0 ? turnedOff : uncertain(value == 127 ? ButtonSingle : Absolute);
    }
}
