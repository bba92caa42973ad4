// Runs what comes in through the mappings of the current node, ahead of its parts. Parameters are set and messages sent
// at once; actions, and showing what has moved, are left to the process thread.
//
// A note, pedal or wheel that a mapping has sent comes to rest with the control that has sent it, also when that is
// mapped to something else by then. So does all that a momentary mapping holds.
#pragma once

#include <functional>

#include "corvina/Source/Engine/Mapping/MappingTable.h"
#include "platform/base/HandoffQueue.h"

class PartPlayer;

namespace mapping {

// A press or release that an action or preset has to hear of.
struct Flip {
    std::shared_ptr<const Control> control;
    Move move;
};

// A value on its way to a target, from a controller or, without one, from the screen.
struct Message {
    Target target;
    int32_t value = 0;
    std::optional<WsController> source;
    uint32_t frame = 0;
    std::optional<int32_t> rest {};  // the value that ends it, for a target that does not say so itself
};

}  // namespace mapping

class MappingPlayer {
public:
    // Called on the MIDI thread, and so neither lock nor allocate.
    struct Outputs {
        std::function<void(const PartDestination& destination, const CEv& event, int32_t slot)> send;
        // The process thread has work.
        std::function<void()> report;
    };
    // Takes its place ahead of the parts, which outlive it.
    MappingPlayer(PartPlayer& parts, Outputs outputs);

    // ---- Any thread but the MIDI thread

    // Has that thread send a message of a mapping, as though `source` had asked for it.
    void sendSoon(const mapping::Target& target, int32_t value, const std::optional<WsController>& source);

    // ---- The process thread

    // In the order in which they have come.
    std::optional<mapping::Flip> takeFlip() { return m_flips.take(); }
    // Whether controls have moved since the last call.
    bool takeReport() { return m_hasReport.exchange(false); }

    // ---- The MIDI thread

    // Returns the event to pass on, or nullopt if a mapping consumed it.
    std::optional<CEv> play(const Performance& performance, WsMIDIPortReference port, const CEv& event);
    void attend(const Performance* performance);
    // Releases notes, pedals and wheels that mappings hold for this port (default: all ports).
    void end(std::optional<WsMIDIPortReference> port = {});

private:
    struct Held {
        mapping::Target target;
        std::optional<WsController> source;
        int32_t rest = 0;
    };

    void run(const std::shared_ptr<const mapping::Control>& control, const mapping::Move& move,
        const WsController& message, uint32_t frame);
    std::optional<CEv> passThrough(const mapping::Record& record, const WsController& message, CEv event);
    void endWhatIsMappedNoMore(const mapping::Table& table, const WsController& message);
    void sendAndHold(const mapping::Message& message);
    void send(const mapping::Message& message);
    void setInParts(const mapping::Target& target, const CEv& event);
    bool isKeyboard(const WsController& source) const;
    bool isHolding(const mapping::Target& target) const;
    template <typename Which>
    void endWhere(Which which);

    PartPlayer& m_parts;
    const Outputs m_outputs;
    HandoffQueue<mapping::Message> m_messages {64};
    HandoffQueue<mapping::Flip> m_flips {1024};
    std::atomic<bool> m_hasReport = false;

    // Of the MIDI thread. The list never grows.
    const Performance* m_performance = nullptr;
    std::vector<Held> m_held;
};
