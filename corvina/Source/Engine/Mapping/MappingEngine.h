// Keeps mappings, screen controls and hardware in sync. Owns the table of active mappings, which MappingPlayer executes
// on the MIDI thread, and does the follow-up work that is not real-time safe.
//
// The rest of the program calls WsCorvinaEngine, WsCorvinaConfiguration and WsCorvinaController, which forward to this
// class.
#pragma once

#include <set>
#include <unordered_map>
#include <unordered_set>

#include "corvina/Source/Engine/Mapping/MappingPlayer.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "platform/model/values/Guarded.h"

class Deliveries;
class WsCorvinaEngine;
class WsHardwareSetup;
namespace mapping {
class Drivers;
}

class MappingEngine {
public:
    // `engine`, `deliveries` and `parts` must outlive this object.
    MappingEngine(WsCorvinaEngine& engine, Deliveries& deliveries, PartPlayer& parts, MappingPlayer::Outputs outputs);

    // Call before the process thread starts. The node is already current, and its mappings keep their present values.
    void keepValuesOf(const std::shared_ptr<WsNodeEngine>& node);
    // The value that this mapping of a set or the concert has in other patches, if the current patch has its own. Any
    // thread.
    std::optional<int32_t> lentValueOf(const WsParameterMapping& mapping);
    // Changes that value after the user has edited it for all patches, or for the current one if that no longer has its
    // own. Returns false if the current patch has its own: then this mapping keeps its value. Any thread.
    bool changeLentValue(const WsParameterMapping& mapping, int32_t value, bool isForAll);
    // Call before the played patch gets a mapping to a value that the user has just moved to teach its control. The
    // other patches that share the value keep this one, which it had before. Any thread.
    void keepForOthers(const WsParameterMapping& mapping, int32_t value);
    // Whether the expression of the strip is where a pedal of the hardware has set it through a mapping. Any thread.
    bool isExpressionSetByPedal(int32_t strip) const;

    // ---- The process thread

    // Builds the table for a node, which may be null; the caller publishes it with `performance`, which has the node's
    // parts. With `isPatchChange`, mappings of newly entered nodes get their saved values, and all controllers must
    // pick up their values again. Types of controllers that playing has corrected are stored in the setup.
    std::shared_ptr<const mapping::Table> update(const std::shared_ptr<WsNodeEngine>& node, WsHardwareSetup* setup,
        bool isPatchChange, const Performance* performance = nullptr);
    // Call when the table of a patch change is published. Sends the restored messages, which have to follow the program
    // changes to external instruments.
    void sendRestoredMessages();
    // Resends all feedback, for controllers that were just connected.
    void repeatFeedback() const;
    // Releases all mappings and nodes. Call when the process thread has ended.
    void clear();
    // Runs the actions that controllers have triggered, and updates the screen controls that they have moved.
    void handleReports();
    void activateMappingEvents(const QString& event, const MappingEventInfo& info) const;

    // ---- The main thread, at each tick

    // Polls for values and targets that have changed without a notification (undo, presets), and sends feedback that
    // was delayed.
    void lookForChanges();

    // ---- Any thread, not real-time safe

    // Never null.
    std::shared_ptr<const mapping::Table> table() const { return m_table.get(); }

    // The screen control with its mappings, with the same effect as hardware. Keep the pointer from press to release,
    // so that the release reaches the mappings that were pressed. Null for a control without mappings.
    std::shared_ptr<const mapping::Control> controlOnScreen(const Key& identity) const;
    // Whether the screen control still has these mappings.
    bool isInForce(const mapping::Control& control) const;
    // `move` comes from mapping::moveTo(), mapping::press() or mapping::release.
    void moveOnScreen(const mapping::Control& control, const mapping::Move& move);
    // Sends the mapping's output for an input from 0 to 1, even if its graph is newer than the table.
    void sendThroughMapping(const std::shared_ptr<WsParameterMapping>& mapping, float input);
    // Gives a strip or plug-in back a value that it has had before. Messages, notes and actions are not repeated.
    // Controls follow at the next tick, when undo has also restored their graphs.
    void sendValue(const std::shared_ptr<WsParameterMapping>& mapping, int32_t value);

    enum class Cause {
        Program,  // a controller that is being moved takes precedence
        User,     // the new value takes precedence
    };
    // Call when the value has changed: updates the controls of all equal mappings, except `mover`.
    void follow(const WsParameterMapping& mapping, Cause cause, const mapping::Control* mover = nullptr);
    // Updates the controls of this action only. All actions are told of a change, and a concert can have thousands of
    // equal ones.
    void followAction(const WsParameterMapping& action);

private:
    void takeMoves(const mapping::Table& table);
    void takeFlip(const mapping::Flip& flip);
    // Runs the actions and presets that a moved control drives.
    void midiActivityMappingWithDictionary(const mapping::Control& control, const mapping::Move& move);
    void execute(const mapping::Record& record, mapping::Position position, bool isFlipped,
        const std::optional<WsController>& controller);
    // What controls have moved together: the controls of all equal mappings then follow once.
    class Moved;
    void didMove(
        const mapping::Control* control, const mapping::Record& record, mapping::Position position, Moved& moved);
    void follow(const Moved& moved);

    void restoreValues(const mapping::Table& table, const mapping::Table& former,
        const std::shared_ptr<WsNodeEngine>& node, const Performance* performance);
    // When a node is left, a value that its controls have moved on a strip returns to the saved one, as soon as a node
    // plays the strip without a control for the value. Otherwise a strip that was faded out would stay silent there.
    void leaveMovedValues(WsNodeEngine& left) const;
    void returnMovedValues(const mapping::Table& table, const mapping::Drivers& drivers, const WsNodeEngine& node,
        const Performance* performance);
    // A patch can also drive a value of a strip that it only shares, such as one of the concert. Then the strip keeps
    // its own one for the patches without such a control: see PnStripLend().
    void lendFromStrip(const mapping::Target& target, const mapping::Drivers& drivers, std::optional<int32_t> own = {});
    void endLoansOfStrips(const mapping::Drivers& drivers);
    // A patch can have a control of its own for a value that its set drives as well, on a strip that they share. When
    // it restores that value, the former one is kept for the next patch that leaves it to the set.
    using Nodes = std::vector<std::shared_ptr<WsNodeEngine>>;
    struct LentValue {
        std::weak_ptr<WsNodeEngine> owner;  // the set or concert whose control drives the target
        int32_t value = 0;
    };
    // What the node of this mapping has lent; without an owner if it has not.
    LentValue lentBy(const WsParameterMapping& mapping);
    void lend(const std::shared_ptr<WsNodeEngine>& owner, const mapping::Target& target, int32_t value);
    void returnLentValues(const mapping::Drivers& drivers, const Nodes& staying);
    // A patch that uses a control of its set for something else still has the set's value.
    void restoreOverridden(const mapping::Table& table, const mapping::Drivers& drivers, const Nodes& entered);
    // Lends also for a patch that gets such a control while it is played. `isReopened`: the patch goes on after a crash
    // as it was heard last, so the other patches get the set's saved value.
    void lendToNewMappings(const mapping::Table& table, const mapping::Table& former, bool isReopened);
    // Where an expression pedal gets another mapping while its patch is played, the strip that it has moved returns to
    // its saved expression, as nothing else could open it again.
    void returnExpressions(const mapping::Table& table, const mapping::Table& former);
    // Calls `send`, which brings an earlier value of the target back. This decides for all of these functions when the
    // expression of a strip follows its pedal instead.
    void giveBack(const mapping::Target& target, const std::function<void()>& send);
    // For each record, the mapping whose saved value it gets, or null if it keeps its value.
    using SavedIn = std::vector<std::shared_ptr<WsParameterMapping>>;
    void matchHardware(const mapping::Control& control, const SavedIn& savedIn);
    void restoreSavedValues(const mapping::Control& control, const SavedIn& savedIn);
    void restoreValue(const mapping::Control& control, const mapping::Record& record, int32_t value);
    // `rest`: of a value that is held for the moment; see MappingPlayer::sendSoon().
    void send(const mapping::Record& record, int32_t value, const std::optional<WsController>& source,
        std::optional<int32_t> rest = {});

    // Brings a control of a new table in line with its values and its hardware. `before` is the same control in the
    // former table, or null.
    void takeOver(const mapping::Control& control, const mapping::Control* before, bool isPatchChange);
    // Has the instruments get the value again that a message had when the concert was saved.
    void reopenMessage(const mapping::Control& control, const mapping::Record& record);
    // A strip that comes back, as by an undo, has forgotten what the control had sent.
    void repeatMessage(const mapping::Control& control, const mapping::Control* before, const mapping::Record& record);
    void takeOverHardware(const mapping::Control& control, const mapping::Record& record, mapping::Position position);
    void takeOverValue(const mapping::Control& control, const mapping::Record& record, bool isNew);
    // Has the controls of messages show what the node's instruments have received last.
    void showInstruments(const mapping::Table& table, const Performance& performance);
    void followRecord(const mapping::Control& control, const mapping::Record& record, Cause cause);
    void show(const mapping::Control& control, const mapping::Record& record);

    WsCorvinaEngine& m_engine;
    Deliveries& m_deliveries;
    PartPlayer& m_parts;
    const MappingPlayer::Outputs m_outputs;
    MappingPlayer m_player;
    Guarded<std::shared_ptr<const mapping::Table>> m_table;
    using LentValues = std::unordered_map<mapping::Target, std::vector<LentValue>, mapping::Target::Hash>;
    Guarded<LentValues> m_lentValues;
    using KeptValues = std::unordered_map<mapping::Target, int32_t, mapping::Target::Hash>;
    Guarded<KeptValues> m_keptValues;  // see keepForOthers(); until the mapping is in the table, or the patch changes

    // Process thread only.
    std::vector<std::pair<mapping::Place, int32_t>> m_restoredMessages;  // in the current table
    std::vector<mapping::Place> m_heldSwitches;                          // the same
    std::shared_ptr<const mapping::Table> m_formerTable;      // the MIDI thread may have used it until now
    std::vector<std::weak_ptr<WsNodeEngine>> m_enteredNodes;  // the current one and the folders around it
    std::set<int32_t> m_formerStrips;  // of the last patch, and of the concert or set that was looked at since
    std::unordered_set<mapping::Target, mapping::Target::Hash> m_loansOfStrips;
    std::vector<std::shared_ptr<const mapping::Control>> m_pressedControls;  // whose buttons hold actions
};
