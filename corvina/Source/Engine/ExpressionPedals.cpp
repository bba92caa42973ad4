/*
 * Keeps pedal positions in a fixed array of atomics, so that other threads can read them without a
 * lock. Each entry is loaded and stored as a whole. It carries the turn of its last move, and the
 * distance from m_turn tells which pedal moved last, also after the counter has wrapped.
 */
#include "corvina/Source/Engine/ExpressionPedals.h"

#include "corvina/Source/Mappings/WsController.h"
#include "platform/midi/Midi.h"

std::optional<int32_t> ExpressionPedals::positionOf(const WsController& controller) const
{
    if (controller.controllerID() != midi::Expression)
        return {};
    const uint16_t turn = m_turn;
    // Larger than any 16-bit age, so the first match is accepted even at age 65535.
    uint32_t leastAge = UINT32_MAX;
    std::optional<int32_t> position;
    for (const auto& each : m_pedals) {
        const Pedal pedal = each;
        const uint32_t age = pedal.age(turn);
        if (pedal.channel == 0 || age >= leastAge
            || !controller.matchesController(
                WsController(pedal.port(), pedal.channel, midi::Expression, WsController::Absolute)))
            continue;
        leastAge = age;
        position = pedal.position;
    }
    return position;
}

// With more pedals than there is room for, the last one replaces another.
void ExpressionPedals::move(WsMIDIPortReference port, int32_t channel, int32_t position)
{
    size_t place = m_pedals.size() - 1;
    for (size_t i = m_pedals.size(); i-- > 0;) {
        const Pedal pedal = m_pedals[i];
        if (pedal.channel == channel && pedal.port() == port) {
            place = i;
            break;
        }
        // The search goes on, as the pedal itself may have a lower place. If it has none, the
        // lowest free place is used.
        if (pedal.channel == 0)
            place = i;
    }
    // A pedal that moves alone uses up no turns, however many messages it sends.
    if (place != m_last)
        ++m_turn;
    m_last = place;
    m_pedals[place] = {int16_t(port.type), int16_t(port.index), uint8_t(channel), uint8_t(position), m_turn};
}

void ExpressionPedals::forget(WsMIDIPortReference port)
{
    forgetWhere([=](const Pedal& pedal) { return pedal.port() == port; });
}

void ExpressionPedals::forgetAll()
{
    forgetWhere([](const Pedal&) { return true; });
}

// A default Pedal has channel 0, which frees the place for move().
template <typename Which>
void ExpressionPedals::forgetWhere(Which which)
{
    for (auto& pedal : m_pedals)
        if (which(pedal.load()))
            pedal = Pedal();
}
