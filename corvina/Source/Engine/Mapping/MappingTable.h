// The mappings that are active while a node is current, grouped by screen control. The process thread builds the table
// and publishes it with the node's Performance. Afterwards only its atomics change.
//
// Mappings have locks. So the MIDI thread reads only the values that were copied into the records, and never follows
// their links.
#pragma once

#include <QColor>
#include <QHash>
#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "corvina/Source/Engine/Mapping/EchoGuard.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Mappings/WsParameterMappingLink.h"

class WsParameterMapping;

namespace mapping {

// The position of a control: from 0 to 127 like a controller's value, with fractions for the mouse and the pitch wheel.
using Position = float;
constexpr Position top = 127;
constexpr bool isUpperHalf(Position position) { return position >= top / 2; }

// These numbers are stored in the settings of screen controls and in the preferences.
enum class ControllerBehavior { Preference = 0, Jump = 1, PickUp = 2, Relative = 3 };
enum class PatchChangeBehavior { Preference = 0, Keep = 1, SavedValue = 2, MatchHardware = 3 };

// The destination of a mapping's values.
struct Target {
    enum class Kind {
        None,           // unmapped, display only, or deleted
        Parameter,      // of a strip or plug-in
        Channel,        // a message to a strip or an external instrument
        Parts,          // a message to the parts of a keyboard; with index -1 to all parts
        PassThrough,    // the incoming message itself
        Transposition,  // of a keyboard
        Action,
        Preset,
    };
    Kind kind = Kind::None;
    PartDestination destination {};
    int32_t keyboardIndex = -1;
    uint8_t status = 0;
    int32_t slot = -1;
    int32_t index = 0;  // of the parameter, controller, note or action

    static Target of(const WsParameterMapping& mapping);
    bool isMessage() const { return kind == Kind::Channel || kind == Kind::Parts; }
    bool isExpressionOfStrip() const;
    // The MIDI message that carries this value.
    CEv event(int32_t value) const;
    bool operator==(const Target&) const = default;
    struct Hash {
        size_t operator()(const Target& target) const
        {
            return qHashMulti(0, target.destination.strip, target.slot, target.index);
        }
    };
};

// The output of a mapping, from 0 to 1 of its range, for each whole position.
using Curve = std::array<double, 128>;

// One mapping of a screen control.
struct Record {
    WsParameterMappingLink link;
    std::shared_ptr<WsParameterMapping> parameter;  // null for lists and displays of data

    Target target {};
    std::shared_ptr<const Curve> curve {};  // null without a target
    int32_t rangeLow = 0;
    int32_t rangeHigh = 0;
    int32_t maxLongValue = 0;
    bool isFlipped = false;
    bool hasCenter = false;     // position 64 leads to the middle of the range: controllers with 7 bits have no other
    bool isMomentary = false;   // held while its button is pressed; other mappings toggle
    bool isTrigger = false;     // has no state to toggle: each press sends the maximum
    bool isCommand = false;     // an action that is run, such as Play, not switched on and off or set to a value
    bool choosesPatch = false;  // an action that selects a patch or set by its number
    bool followsFirst = false;  // on/off only: switches when the group's first mapping that toggles crosses its middle

    bool isBinary() const { return int64_t(rangeHigh) - rangeLow == 1; }
    int32_t output(Position position) const;
    // Whether the position drives the target to the upper half of its travel. If the range is flipped, these are its
    // low values.
    bool drivesUpperHalf(Position position) const;

    // Store in the mapping, not on the MIDI thread: the position of the controller that drives it, or of the mouse
    // without one; and the last value that was sent, if the target is a message.
    void setInput(const std::optional<WsController>& controller, Position position) const;
    void rememberSentValue(int32_t value) const;
};

// What a message or the mouse has done to a screen control.
struct Move {
    std::optional<Position> position;  // empty when a button is released
    std::optional<Position> held;      // how hard a button is pressed, if it reports its release
    bool isPress = false;              // a button has gone down
    bool isFlipped = false;            // a press, or the middle was crossed

    // For targets that move in steps, such as a transposition: true at every press, and when a knob enters its upper
    // half.
    bool isStep() const { return isPress || (isFlipped && position && isUpperHalf(*position)); }
};

// State of a screen control that survives when a new table is built.
struct ControlState {
    std::atomic<Position> position = 0;
    std::atomic<Position> held = 0;
    std::atomic<bool> holdsActions = false;  // a held press has triggered actions; the process thread needs its release
    std::atomic<Position> hardware = -1;     // below 0: it has not moved yet
    std::atomic<WsMIDIPortReference> port = WsMIDIPortReference::none();  // of the hardware that has moved last
    std::atomic<bool> hasMoved = false;                                   // by hardware or on the screen
    std::atomic<bool> isPickedUp = false;
    std::atomic<bool> wasPressed = false;      // as a button, not turned
    std::atomic<bool> reportsRelease = false;  // it has been in its lower half
    std::atomic<uint64_t> movedAt = 0;         // by the hardware, in microseconds

    // What kind of hardware it is, as far as its messages tell.
    std::atomic<LearnedType> learnedType = LearnedType {};
    std::atomic<int32_t> lastValue = -1;  // of its last message; -1 if there was none
    std::atomic<uint64_t> lastMessageAt = 0;
    std::atomic<uint64_t> lastGap = 0;  // between that message and the one before

    // The last value that was sent back to the hardware.
    std::atomic<int32_t> feedback = -1;
    std::atomic<uint64_t> feedbackAt = 0;
    std::atomic<bool> isFeedbackDue = false;
    EchoGuard echoes;

    // Call when the hardware may move without being heard. A fader then picks up its value anew.
    void forgetHardware()
    {
        hardware = -1;
        held = 0;
        isPickedUp = false;
    }
    // The hardware must follow now, also from where it has been moved since the last feedback.
    void leaveHardware()
    {
        if (movedAt > feedbackAt)
            feedback = -1;
        movedAt = 0;
    }
    // `now`: when hardware has moved the control; 0 for a move on the screen.
    void take(const Move& move, uint64_t now)
    {
        hasMoved = true;
        if (now == 0)
            leaveHardware();
        else
            movedAt = now;
        held = move.held.value_or(0);
        if (!move.position)
            return;
        position = *move.position;
        wasPressed = move.isPress;
    }
};

// A screen control with its group of mappings.
struct Control {
    Key identity;
    std::optional<WsController> controller;
    std::optional<WsController> outputController;  // empty while it is disabled
    QColor color;                                  // for displays; invalid if the control has no colour of its own
    ControllerBehavior behavior = ControllerBehavior::Jump;
    bool passesWithoutMappings = false;
    std::vector<Record> records;
    size_t indexOf(const Record& record) const { return size_t(&record - records.data()); }
    // Whether the parts hear the controller itself.
    bool passesToParts() const
    {
        return passesWithoutMappings || std::ranges::any_of(records, [](const Record& record) {
            return record.target.kind == Target::Kind::PassThrough;
        });
    }
    std::shared_ptr<WsNodeEngine> owner;  // the node that the mappings are inherited from, or the current node
    // Index of the record that the position stands for: the first one with a value to keep. Past the end for none.
    size_t leader = 0;

    // Whether the controller is a button that reports its release. Momentary records then follow the button.
    bool tellsRelease() const { return type() == WsController::ButtonMomentary || type() == WsController::Note; }
    bool isButton() const { return type() >= WsController::ButtonSingle && type() <= WsController::Note; }

    // The controller's type is uncertain, so its messages may correct it. Not in the layout, where it is learned.
    bool findsType = false;
    LearnedType learnedType() const { return findsType ? state->learnedType.load() : controller->learnedType(); }
    bool hasNewType() const { return findsType && learnedType() != controller->learnedType(); }
    // Invalid without a controller.
    int32_t type() const { return controller ? learnedType().type : int32_t(WsController::Invalid); }

    std::shared_ptr<ControlState> state;
    // Work that the MIDI thread leaves to the process thread.
    mutable std::atomic<bool> hasMoved = false;
    mutable std::atomic<bool> hasLateValue = false;         // a value for an action or preset
    mutable std::atomic<uint32_t> lateFlips = 0;            // presses and releases for which the queue had no room
    mutable std::vector<std::atomic<int32_t>> shownValues;  // one per record

    // Calls `take(record, position)` for each record that the move affects, in list order.
    template <typename Take>
    void eachRecord(const Move& move, Take take) const
    {
        std::optional<bool> isFirstUp;
        for (const auto& record : records) {
            const auto position = positionOf(record, move, isFirstUp);
            if (!position)
                continue;
            // A trigger sends its maximum at each press, so other mappings cannot follow it to switch off.
            const bool toggles = !record.isTrigger && !(record.isMomentary && move.held);
            if (!isFirstUp && toggles)
                isFirstUp = record.drivesUpperHalf(*position);
            take(record, *position);
        }
    }

private:
    std::optional<Position> positionOf(const Record& record, const Move& move, std::optional<bool> isFirstUp) const;
};

struct Place {
    const Control* control = nullptr;
    const Record* record = nullptr;
};

// Whether controls of the two mappings always show the same value.
bool moveTogether(const WsMapping& one, const WsMapping& other);

class Table {
public:
    using Controls = std::vector<std::shared_ptr<const Control>>;
    explicit Table(Controls controls = {});

    const Controls& controls() const { return m_controls; }
    // Null when there is none.
    const Control* controlWithIdentity(const Key& identity) const { return m_byIdentity.value(identity); }
    // Finds this mapping and all equal ones. Not on the MIDI thread.
    std::vector<Place> placesOf(const WsMapping& mapping) const;
    // Finds this action only, not the equal ones.
    std::span<const Place> placesOfAction(const WsMapping& action) const;
    const std::vector<std::shared_ptr<WsParameterMapping>>& actions() const { return m_actions; }
    const std::vector<std::shared_ptr<WsMapping>>& lists() const { return m_lists; }

    // The controls that this controller number drives, on any port and channel.
    std::span<const std::shared_ptr<const Control>> controlsForControllerID(int32_t controllerID) const;

private:
    Controls m_controls;
    Controls m_byControllerID;
    QHash<Key, const Control*> m_byIdentity;
    std::vector<std::pair<size_t, Place>> m_byHash;
    std::vector<std::shared_ptr<WsParameterMapping>> m_actions;
    std::unordered_map<const WsMapping*, std::vector<Place>> m_placesOfActions;
    std::vector<std::shared_ptr<WsMapping>> m_lists;
};

}  // namespace mapping
