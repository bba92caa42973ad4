// Applies the current node's mappings to incoming events before its parts play them. Parameters are set and messages
// sent at once; actions and updates of the screen are left to the process thread.
//
// A note, pedal or wheel that a mapping has sent is released together with the control that sent it, even if that
// control has another mapping by then. The same holds for momentary mappings.
#pragma once

#include <functional>

#include "corvina/Source/Engine/Mapping/MappingTable.h"
#include "platform/base/HandoffQueue.h"

class PartPlayer;

namespace mapping {

// A press or release for the process thread, which runs actions and loads presets.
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
    std::optional<int32_t> rest {};  // the value that releases it, if the target defines none

    enum class Purpose { Send, CatchUp, ExpressionWasRestored, Forget };
    Purpose purpose = Purpose::Send;  // others: see the functions of PartPlayer
};

}  // namespace mapping

class MappingPlayer {
public:
    // Called on the MIDI thread: must neither lock nor allocate.
    struct Outputs {
        // `returnsTo`: see PnSendCorvinaEvent().
        std::function<void(
            const PartDestination& destination, const CEv& event, int32_t slot, std::optional<int32_t> returnsTo)>
            send;
        // Whether the parameter still has a value that was sent with `returnsTo`.
        std::function<bool(const mapping::Target& parameter)> isHeld;
        // Wakes the process thread.
        std::function<void()> report;
    };
    // Where the parts hear a message that is passed on: as if it came from all keyboards, unless the source is one.
    static MIDIInput inputOf(const WsController& source, const Performance* performance);
    // Registers itself with `parts`, which must outlive it.
    MappingPlayer(PartPlayer& parts, Outputs outputs);

    // ---- Any thread except the MIDI thread

    // Has the MIDI thread send a mapping's message, as if `source` had triggered it. With `rest`, the value is held,
    // and `rest` is sent when the source is released.
    void sendSoon(const mapping::Target& target, int32_t value, const std::optional<WsController>& source,
        std::optional<int32_t> rest = {});
    // Have the MIDI thread call PartPlayer::catchUp() with a message to parts, and expressionWasRestored().
    void catchUpSoon(const mapping::Target& target, int32_t value);
    void expressionWasRestored(const mapping::Target& target, int32_t former);
    // Call when no screen control has this controller any more. No effect on a keyboard's own pedals, which need none.
    void forgetSoon(const WsController& controller);

    // ---- The process thread

    // Oldest first.
    std::optional<mapping::Flip> takeFlip() { return m_flips.take(); }
    // Whether controls have moved, or the type of one was corrected, since the last call.
    bool takeReport() { return m_hasReport.exchange(false); }

    // ---- The MIDI thread

    // Whether an event from there could reach the parts; mappings may use the control otherwise. For the input of
    // mappings: whether a control still sends this event.
    static bool drivesParts(const Performance& performance, const MIDIInput& input, const CEv& event);
    // Whether a mapping lets the control that sends this event move the expression of a strip.
    static bool mapsExpressionTo(
        int32_t strip, const Performance& performance, const MIDIInput& input, const CEv& event);
    // Returns the event to pass on, or nullopt if a mapping consumed it. Then it has told the parts.
    std::optional<CEv> play(const Performance& performance, WsMIDIPortReference port, const CEv& event);
    void runRequests(const Performance* performance);
    // Releases notes, pedals and wheels that mappings hold for this port (default: all ports), and moves the screen
    // controls of pass-through mappings to rest: also those of modulation wheels and foot pedals, or of expression
    // pedals as well, if the caller resets these in the strips.
    enum class Reset { None, Wheels, All };
    void end(std::optional<WsMIDIPortReference> port, Reset reset);

private:
    struct Held {
        mapping::Target target;
        std::optional<WsController> source;
        int32_t rest = 0;
    };

    void run(const std::shared_ptr<const mapping::Control>& control, const mapping::Move& move,
        const WsController& message, uint32_t frame);
    void pressPads(const mapping::Table& table, const WsController& note, const CEv& pressure);
    void bringToRest(const mapping::Control& control, Reset reset);
    void forgetOnScreen(const WsController& controller);
    void followPanic(const mapping::Control& control);
    void reportMove(const mapping::Control& control);
    void report();
    std::optional<CEv> passThrough(
        const mapping::Record& record, mapping::Position position, const WsController& message, CEv event);
    void endWhatIsMappedNoMore(const mapping::Table& table, const WsController& message);
    void sendAndHold(const mapping::Message& message);
    void send(const mapping::Message& message);
    void setInParts(const mapping::Target& target, const CEv& event);
    MIDIInput inputOf(const WsController& source) const { return inputOf(source, m_performance); }
    // Whether the control's release leaves the target alone: its button was pressed under another mapping, or another
    // button has pressed the target since.
    bool isPressedOtherwise(const mapping::Control& control, const mapping::Target& target) const;
    // Whether it was sent by a button that stays on when it comes up, and so also without its hardware.
    bool isLatched(const Held& held) const;
    template <typename Which>
    void endWhere(Which which);

    PartPlayer& m_parts;
    const Outputs m_outputs;
    HandoffQueue<mapping::Message> m_messages {64};
    HandoffQueue<mapping::Flip> m_flips {1024};
    std::atomic<bool> m_hasReport = false;

    // MIDI thread only. The list never grows.
    const Performance* m_performance = nullptr;
    std::vector<Held> m_held;
};
