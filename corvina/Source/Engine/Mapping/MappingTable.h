// The mappings that are in force while a node is current, screen control by screen control. The process thread makes
// the table and publishes it with the node's Performance. Only its atomics change afterwards.
//
// Mappings have locks. So the MIDI thread reads what has been copied into the records, and never follows their links.
#pragma once

#include <QColor>
#include <QHash>
#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "corvina/Source/Engine/Mapping/EchoGuard.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Mappings/WsParameterMappingLink.h"

class WsParameterMapping;

namespace mapping {

// Where a control stands: from 0 to 127 like a controller's value, and in between for the mouse and the pitch wheel.
using Position = float;
constexpr Position top = 127;
constexpr bool isUpperHalf(Position position) { return position >= top / 2; }

// The numbers are stored, in the settings of screen controls and in the preferences.
enum class ControllerBehavior { Preference = 0, Jump = 1, PickUp = 2, Relative = 3 };
enum class PatchChangeBehavior { Preference = 0, Keep = 1, SavedValue = 2, MatchHardware = 3 };

// Where the values of a mapping go.
struct Target {
    enum class Kind {
        None,           // unmapped, only shown, or gone
        Parameter,      // of a strip or plug-in
        Channel,        // a message to a strip or an external instrument
        Parts,          // a message to the parts of a keyboard, or with index -1 to all
        PassThrough,    // the message that has come in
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
    // The message with that value.
    CEv event(int32_t value) const;
    bool operator==(const Target&) const = default;
};

// The part of a mapping's range, from 0 to 1, at each whole position.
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
    bool isMomentary = false;   // follows a button that tells of its release, where others toggle
    bool isTrigger = false;     // has no state to toggle: each press sends the top
    bool followsFirst = false;  // it only switches, and does so when the group's first mapping passes its middle

    bool isBinary() const { return int64_t(rangeHigh) - rangeLow == 1; }
    int32_t output(Position position) const;
    // Whether the value is in the upper half of the way, whichever end of the range that leads to.
    bool drivesUpperHalf(Position position) const;
};

// What a message or the mouse has done to a screen control.
struct Move {
    std::optional<Position> position;  // none when a button is released
    std::optional<Position> held;      // how hard a button is pressed, if it tells of its release
    bool isPress = false;              // a button has gone down
    bool isFlipped = false;            // that, or the middle was crossed

    // For what takes steps, such as a transposition: every press, and a knob that comes to its upper half.
    bool isStep() const { return isPress || (isFlipped && position && isUpperHalf(*position)); }
};

// What a screen control keeps from one table to the next.
struct ControlState {
    std::atomic<Position> position = 0;
    std::atomic<Position> held = 0;
    std::atomic<bool> holdsActions = false;  // by the press that is held, whose release the process thread awaits
    std::atomic<Position> hardware = -1;     // below 0: it has not moved yet
    std::atomic<bool> isPickedUp = false;
    std::atomic<uint64_t> movedAt = 0;  // by the hardware, in microseconds

    // The last value that has gone back to the hardware.
    std::atomic<int32_t> feedback = -1;
    std::atomic<uint64_t> feedbackAt = 0;
    std::atomic<bool> isFeedbackDue = false;
    EchoGuard echoes;

    // Moved by hardware at `now`, or at 0 on the screen: then the hardware has to follow.
    void take(const Move& move, uint64_t now)
    {
        movedAt = now;
        held = move.held.value_or(0);
        if (move.position)
            position = *move.position;
    }
};

// A screen control with its group of mappings.
struct Control {
    Key identity;
    std::optional<WsController> controller;
    std::optional<WsController> outputController;  // while that is enabled
    QColor color;                                  // for displays; invalid when it has none of its own
    ControllerBehavior behavior = ControllerBehavior::Jump;
    bool passesWithoutMappings = false;
    std::vector<Record> records;
    std::shared_ptr<WsNodeEngine> owner;  // the node that they are inherited from, or the current one
    // The record whose value the position stands for: the first that has one to keep. Past the last for none.
    size_t leader = 0;

    // Whether its controller is a button that says when it is released. Momentary records then follow it.
    bool tellsRelease() const { return controller && controller->isMomentaryType(); }

    std::shared_ptr<ControlState> state;
    // What the MIDI thread leaves to the process thread.
    mutable std::atomic<bool> hasMoved = false;
    mutable std::atomic<bool> hasLateValue = false;         // for actions and presets
    mutable std::atomic<uint32_t> lateFlips = 0;            // for which the queue had no room
    mutable std::vector<std::atomic<int32_t>> shownValues;  // by record

    // Calls `take` with each record that the move concerns, and its position, in list order.
    template <typename Take>
    void eachRecord(const Move& move, Take take) const
    {
        std::optional<bool> isFirstUp;
        for (const auto& record : records) {
            const auto position = positionOf(record, move, isFirstUp);
            if (!position)
                continue;
            if (!isFirstUp)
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

class Table {
public:
    using Controls = std::vector<std::shared_ptr<const Control>>;
    explicit Table(Controls controls = {});

    const Controls& controls() const { return m_controls; }
    // Null when there is none.
    const Control* controlWithIdentity(const Key& identity) const { return m_byIdentity.value(identity); }
    // Where this mapping and equal ones stand. Not on the MIDI thread.
    std::vector<Place> placesOf(const WsMapping& mapping) const;
    const std::vector<std::shared_ptr<WsParameterMapping>>& actions() const { return m_actions; }
    const std::vector<std::shared_ptr<WsMapping>>& lists() const { return m_lists; }

    // The controls that listen to this number of a controller, at whatever port and channel.
    std::span<const std::shared_ptr<const Control>> controlsForControllerID(int32_t controllerID) const;

private:
    Controls m_controls;
    Controls m_byControllerID;
    QHash<Key, const Control*> m_byIdentity;
    std::vector<std::pair<size_t, Place>> m_byHash;
    std::vector<std::shared_ptr<WsParameterMapping>> m_actions;
    std::vector<std::shared_ptr<WsMapping>> m_lists;
};

}  // namespace mapping
