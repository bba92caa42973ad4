// Where the expression pedals of the hardware stand that have moved. It does not matter what a pedal has driven
// meanwhile, or whether its cable is loose.
//
// Written by the MIDI thread. Any thread may ask for positions, and forget all.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>

#include "platform/midi/MidiMessage.h"
#include "platform/midi/WsMIDIPortReference.h"

class WsController;

class ExpressionPedals {
public:
    // The position, from 0 to 127, of the pedal that is assigned as `controller`. If that stands for several, it is the
    // one that has moved last. Empty for a pedal that has not moved, and for other controllers.
    std::optional<int32_t> positionOf(const WsController& controller) const;

    // Calls `run(port, event)` with the last message of each pedal. The one that has moved last comes last, as it
    // counts where a keyboard follows several.
    template <typename Run>
    void each(Run run) const
    {
        std::array<Pedal, mostPedals> pedals;
        std::ranges::copy(m_pedals, pedals.begin());
        std::ranges::sort(
            pedals, std::greater(), [turn = m_turn.load()](const Pedal& pedal) { return pedal.age(turn); });
        for (const auto& pedal : pedals)
            if (pedal.channel > 0)
                run(pedal.port(),
                    eventFromMessage(midi::ControlChange, midi::Expression, pedal.position).onChannel(pedal.channel));
    }

    void forgetAll();

    // ---- The MIDI thread

    void move(WsMIDIPortReference port, int32_t channel, int32_t position);
    // Call when the pedals at this port will not come back.
    void forget(WsMIDIPortReference port);

private:
    struct Pedal {
        int16_t portType = 0;
        int16_t portIndex = 0;
        uint8_t channel = 0;  // 0: no pedal
        uint8_t position = 0;
        uint16_t turn = 0;  // see m_turn

        WsMIDIPortReference port() const { return {portType, portIndex}; }
        uint16_t age(uint16_t turnNow) const { return uint16_t(turnNow - turn); }
    };
    static_assert(std::atomic<Pedal>::is_always_lock_free);
    template <typename Which>
    void forgetWhere(Which which);

    static constexpr size_t mostPedals = 64;
    std::array<std::atomic<Pedal>, mostPedals> m_pedals {};
    std::atomic<uint16_t> m_turn = 0;  // incremented when another pedal than the last one moves; wraps around
    size_t m_last = 0;                 // the pedal that has moved last
};
