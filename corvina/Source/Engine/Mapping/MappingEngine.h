// Keeps mappings, screen controls and hardware in step. It holds the table of the mappings that are in force, has
// MappingPlayer run it on the MIDI thread, and does all that follows from a value but cannot be done there.
//
// The rest of the program calls WsCorvinaEngine, WsCorvinaConfiguration and WsCorvinaController, which hand on to this.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingPlayer.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "platform/model/values/Guarded.h"

class Deliveries;
class WsCorvinaEngine;
class WsHardwareSetup;

class MappingEngine {
public:
    // All three outlive it.
    MappingEngine(WsCorvinaEngine& engine, Deliveries& deliveries, PartPlayer& parts, MappingPlayer::Outputs outputs);

    // Before the process thread begins: the node is current already, with the values that it is to keep.
    void keepValuesOf(const std::shared_ptr<WsNodeEngine>& node);

    // ---- The process thread

    // Makes the table for a node, which may be null, for the caller to publish. With `isPatchChange` the mappings of
    // the nodes that are entered get their saved values, and all controllers have to pick their values up anew.
    std::shared_ptr<const mapping::Table> update(
        const std::shared_ptr<WsNodeEngine>& node, const WsHardwareSetup* setup, bool isPatchChange);
    // Resends all feedback, for controllers that were just connected.
    void repeatFeedback() const;
    // Lets go of all mappings and nodes, when that thread has ended.
    void clear();
    // Runs the actions that controllers have asked for, and has what they have moved shown.
    void attend();
    void activateMappingEvents(const QString& event, const MappingEventInfo& info) const;

    // ---- The main thread, at each tick

    // Finds values and targets that have changed without a word, as by undo or with a preset, and sends feedback that
    // has had to wait.
    void lookForChanges();

    // ---- Any thread but those that play

    // Never null.
    std::shared_ptr<const mapping::Table> table() const { return m_table.get(); }

    // The stage's controls, with the results that the hardware has. Whoever presses one keeps what controlOnScreen()
    // has returned until the release, so that the press ends with the mappings that it began with. Null for a control
    // without mappings.
    std::shared_ptr<const mapping::Control> controlOnScreen(const Key& identity) const;
    // Whether the screen control still has these mappings.
    bool isInForce(const mapping::Control& control) const;
    // For mapping::moveTo(), press() and release.
    void moveOnScreen(const mapping::Control& control, const mapping::Move& move);
    // Sends what a mapping makes of an input from 0 to 1, also when its graph is newer than the table.
    void sendThroughMapping(const std::shared_ptr<WsParameterMapping>& mapping, float input);

    enum class Cause {
        Program,  // a controller that is being moved keeps the control
        User,     // it loses it
    };
    // The value has changed: the controls of all equal mappings follow, but for `mover`.
    void follow(const WsParameterMapping& mapping, Cause cause, const mapping::Control* mover = nullptr);

private:
    void takeMoves(const mapping::Table& table);
    void takeFlip(const mapping::Flip& flip);
    void midiActivityMappingWithDictionary(const mapping::Control& control, const mapping::Move& move);
    void execute(const mapping::Record& record, mapping::Position position, bool isFlipped,
        const std::optional<WsController>& controller);
    void didMove(const mapping::Control* control, const mapping::Record& record, mapping::Position position);

    void restoreValues(const mapping::Table& table, const std::shared_ptr<WsNodeEngine>& node);
    void restore(const mapping::Control& control, mapping::PatchChangeBehavior behavior);
    void send(const mapping::Record& record, int32_t value, const std::optional<WsController>& source);

    void takeOver(const mapping::Control& control, const mapping::Control* before, bool isPatchChange);
    void followRecord(const mapping::Control& control, const mapping::Record& record, Cause cause);
    void show(const mapping::Control& control, const mapping::Record& record);

    WsCorvinaEngine& m_engine;
    Deliveries& m_deliveries;
    PartPlayer& m_parts;
    const MappingPlayer::Outputs m_outputs;
    MappingPlayer m_player;
    Guarded<std::shared_ptr<const mapping::Table>> m_table;

    // Of the process thread.
    std::shared_ptr<const mapping::Table> m_formerTable;      // the MIDI thread may have moved its controls to the last
    std::vector<std::weak_ptr<WsNodeEngine>> m_enteredNodes;  // the current one and the folders around it
    std::vector<std::shared_ptr<const mapping::Control>> m_pressedControls;  // whose buttons hold actions
};
