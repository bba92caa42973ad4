/*
 * Keeps the current mapping table and carries values between controllers, targets and the screen.
 * update() builds a new table from a node, then settles for each control whether the hardware, the
 * saved value or the instrument decides its position. Moves come in through handleReports() for
 * hardware and moveOnScreen() for the mouse; both end in didMove(), which gathers what has moved,
 * and in follow(), which brings other controls of the same target along. Values that change
 * without a control are found by lookForChanges(). Methods hold their own pointer to the table
 * while they work, since it can be replaced meanwhile.
 */
#include "corvina/Source/Engine/Mapping/MappingEngine.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "corvina/Source/Engine/ChannelControls.h"
#include "corvina/Source/Engine/Deliveries.h"
#include "corvina/Source/Engine/Mapping/ControllerFeedback.h"
#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Engine/Mapping/MappingTableBuilder.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/ActionTable.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "frameworks/KxDSP/Loops/Press.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Clock.h"

using namespace mapping;

namespace {

int32_t actionValue(const Record& record, Position position)
{
    if (WsAction(record.target.index) == WsAction::Script)
        return record.output(position);
    // The output is scaled by the highest value of the mapping: with a maxLongValue of 4, an
    // output of 1 becomes a quarter of the full range. If there is no such value, the position
    // itself is scaled, which also avoids a division by zero.
    const double part =
        record.maxLongValue > 0 ? double(record.output(position)) / record.maxLongValue : position / top;
    return int32_t(part * CEv::fromValue7(midi::highestValue));
}

bool passes(const Record& record) { return record.target.kind == Target::Kind::PassThrough; }

// Such a control goes on where it was left, perhaps under other mappings.
bool isFollowedInParts(const Control& control, const Target& target)
{
    return control.type() == WsController::Absolute && target.kind == Target::Kind::Parts
        && midi::kindOf(target.status) == midi::ControlChange && staysWhereLeft(target.index);
}

// Whether this is an expression pedal of the hardware that drives the expression of a keyboard's instruments.
bool isSwellOfParts(const Control& control, const Target& target)
{
    return target.index == midi::Expression && isFollowedInParts(control, target) && control.controller
        && control.controller->controllerID() == midi::Expression;
}

// Where the hardware has left the control, perhaps under other mappings. Returns nullopt if it has not moved yet, or if
// the program has moved the control since.
std::optional<Position> positionOfHardware(const Control& control)
{
    const auto& state = *control.state;
    // A button that reports its release always has a known position, 0 while it is up, so this
    // branch never returns nullopt.
    if (control.tellsRelease())
        return state.held.load();
    // Read only once, so that the position that is compared is also the one that is returned if
    // the state changes in between.
    const Position position = state.position;
    return position == state.hardware ? std::optional(position) : std::nullopt;
}

// Whether a new record gets its value from the hardware, which is at `position`, and not the one that is saved.
bool followsHardware(const Control& control, const Record& record, Position position)
{
    // A message that was never sent has no value to save, and must not get one here.
    const bool isReleased = control.tellsRelease() && position == 0 && record.isMomentary && record.parameter
        && (!record.target.isMessage() || record.parameter->currentValueToSave() >= 0);
    return isReleased || isFollowedInParts(control, record.target) || passes(record);
}

// Whether a momentary action gets its lower value when the button comes up, as a mute or a tuning does. A command has
// none, and the patch that the button has chosen may have been left since.
bool endsWithButton(const Record& record)
{
    const auto* action = dynamic_cast<const WsActionParameterMapping*>(record.parameter.get());
    const auto engine = action ? action->corvinaEngine() : nullptr;
    // An action that chooses no patch is decided by isCommand alone, and so is one whose engine is
    // gone. For a patch, the comparison below asks whether the one that a full press has chosen is
    // still shown; only then may the release act.
    if (!record.choosesPatch || !engine)
        return !record.isCommand;
    const auto& row = rowOf(WsAction(record.target.index));
    return row.shown.value({*action, engine, engine->chosenNode()}) == record.output(top);
}

bool haveSameMappings(const Control& a, const Control& b)
{
    // The order counts, and both the link's mapping and the parameter must be the same objects. A
    // changed range of the same mapping does not make the control a new one.
    return std::ranges::equal(a.records, b.records, [](const Record& one, const Record& other) {
        return one.link.mapping() == other.link.mapping() && one.parameter == other.parameter;
    });
}

bool changesByItself(const Control& control, const Target& target)
{
    // lookForChanges() polls the records that are accepted here, and didMove() notes their
    // expected value in shownValues, so both must use this same test.
    if (target.kind != Target::Kind::Action)
        return target.kind == Target::Kind::Parameter;
    const auto action = WsAction(target.index);
    // A knob must stay where it is, or it would run the action again at its next step.
    return isSwitch(action) || (isRadioButton(action) && control.state->wasPressed);
}

// longValue() of a momentary plug-in parameter is always that at rest. But a button that does not report its release
// toggles the parameter, so its actual value counts.
int32_t valueOf(const Control& control, const Record& record)
{
    const bool toggles = record.isMomentary && !record.isTrigger && !control.tellsRelease();
    const auto* ofPlugIn = toggles && record.parameter->kind() == WsMapping::Kind::PlugInParameter
        ? dynamic_cast<const WsPlugInParameterMapping*>(record.parameter.get())
        : nullptr;
    return ofPlugIn ? ofPlugIn->actualLongValue() : record.parameter->longValue();
}

bool isOutOfDate(const Record& record)
{
    using enum WsMapping::Kind;
    const auto& mapping = *record.parameter;
    constexpr std::array canChange {
        Baseplate, Bypass, PlugInParameter, PlugInPresetNumber, DirectToChannelMIDI, Action};
    if (std::ranges::count(canChange, mapping.kind()) == 0)
        return false;
    const auto target = Target::of(mapping);
    // Without a target on either side there is no range to compare, so the record counts as
    // current. A different target always makes it out of date.
    if (target != record.target || target.kind == Target::Kind::None)
        return target != record.target;
    // A low end above the high end is compared as if it were the high end: for a mapping from 90
    // to 60, the record is current if its rangeLow is 60.
    return mapping.rangeHigh() != record.rangeHigh || mapping.maxLongValue() != record.maxLongValue
        || std::min(mapping.rangeLow(), record.rangeHigh) != record.rangeLow;
}

}  // namespace

// Collects the mappings that have moved in one pass, so that those that move together are followed
// once, with the last of them. It holds plain pointers and must not outlive the table or the
// records they belong to.
class MappingEngine::Moved {
public:
    struct Mapping {
        const WsParameterMapping* last = nullptr;
        const Control* mover = nullptr;  // null if there were several
    };
    void add(const WsParameterMapping& mapping, const Control* mover)
    {
        auto& known = m_byHash[mapping.hash()];
        const auto equal = std::ranges::find_if(
            known, [&](const Mapping& other) { return moveTogether(mapping, *other.last); });
        // Equal hashes only narrow the search; moveTogether() decides. If control A and then
        // control B move the same target, the mover becomes null and stays null even if B moves
        // again. follow() then skips no control, so A also gets the value that B has set.
        if (equal == known.end())
            known.push_back({&mapping, mover});
        else
            *equal = {&mapping, equal->mover == mover ? mover : nullptr};
    }
    const std::unordered_map<size_t, std::vector<Mapping>>& byHash() const { return m_byHash; }

private:
    std::unordered_map<size_t, std::vector<Mapping>> m_byHash;
};

// Members are initialised in the order of their declaration, so m_outputs must be declared before
// m_player, which gets the argument moved into it. The table starts empty rather than null,
// because the methods use it without a check.
MappingEngine::MappingEngine(
    WsCorvinaEngine& engine, Deliveries& deliveries, PartPlayer& parts, MappingPlayer::Outputs outputs)
    : m_engine(engine),
      m_deliveries(deliveries),
      m_parts(parts),
      m_outputs(outputs),
      m_player(parts, std::move(outputs)),
      m_table(std::make_shared<const Table>())
{
}

// ---- A new table ----

std::shared_ptr<const Table> MappingEngine::update(const std::shared_ptr<WsNodeEngine>& node, WsHardwareSetup* setup,
    bool isPatchChange, const Performance* performance)
{
    // Must come first: it takes the last moves of m_formerTable, which is overwritten below, and
    // those of the present table while that is still in force.
    handleReports();
    const auto before = table();
    for (const auto& control : before->controls()) {
        // The learned type has to be in the setup before the TableBuilder gets it, or the new
        // table would be built with the old type.
        if (setup && control->hasNewType())
            setup->correctType(control->identity, *control->controller, control->learnedType());
    }
    const auto now = node
        ? TableBuilder(*node, setup, *before, performance ? performance->parts.size() : 0).updateMappingsByController()
        : std::make_shared<Table>();
    m_table = now;
    // A message that is being handled during the exchange may still mark a control of the old
    // table as moved. The next handleReports() looks there once more, so that this move is not
    // lost.
    m_formerTable = before;
    m_outputs.report();

    // Layout editing is not a patch change: do not restore values.
    const bool isLayout = node && node == m_engine.defaultsNode();
    if (isPatchChange && !isLayout) {
        restoreValues(*now, *before, node, performance);
    } else if (node && !isLayout) {
        lendToNewMappings(*now, *before, false);
        returnExpressions(*now, *before);
    }
    // This has to follow the restoring and lending above, since takeOver() sets the controls by
    // the values that the parameters have by now. A control that the old table did not have gets
    // null as its predecessor.
    for (const auto& control : now->controls())
        takeOver(*control, before->controlWithIdentity(control->identity), isPatchChange);
    // Comes after takeOver(), as the values of the instruments replace the positions that were set
    // there. Besides a patch change, this is done for the first table after an empty one.
    if (performance && !isLayout && (isPatchChange || before->controls().empty()))
        showInstruments(*now, *performance);
    for (const auto& control : before->controls()) {
        const auto* next = now->controlWithIdentity(control->identity);
        if (!next)
            m_deliveries.mappingsDidChange(control->identity, nullptr);
        // Without a node, as while another layout is read, there are no controls at all.
        const bool hasLost = node && control->controller && (!next || next->controller != control->controller);
        // A controller is only forgotten if no control of the new table has it. If it has merely
        // gone from one screen control to another, the player keeps what it knows.
        if (hasLost && std::ranges::none_of(now->controls(), [&](const auto& other) {
                return other->controller == control->controller;
            }))
            m_player.forgetSoon(*control->controller);
    }
    // Inactive lists do not receive events, so they have to be updated now.
    if (now->lists() != before->lists())
        m_engine.listEvent(ListEvent::updated);
    return now;
}

void MappingEngine::repeatFeedback() const
{
    const auto current = table();
    for (const auto& control : current->controls()) {
        auto& state = *control->state;
        // With -1, no value counts as sent already, so the feedback goes out even if it is the
        // same as before.
        state.feedback = -1;
        state.echoes.forget(microsecondsNow());
        sendFeedback(m_engine, *control, microsecondsNow());
    }
}

void MappingEngine::clear()
{
    // Presses that are still queued are dropped without being run. No former table is kept either,
    // so moves that have not been handled yet are lost, unlike in update().
    while (m_player.takeFlip()) {}
    m_pressedControls.clear();
    m_formerTable = nullptr;
    m_table = std::make_shared<const Table>();
}

// Prepares the state of a control for its records in a new table. A control is new if it had no
// predecessor or had other mappings. Only a new one takes a position from the hardware or from its
// mapping; otherwise the values shown so far go on. A patch change resets the pickup in both
// cases, as the same mapping may now have another value.
void MappingEngine::takeOver(const Control& control, const Control* before, bool isPatchChange)
{
    auto& state = *control.state;
    const bool isNew = !before || !haveSameMappings(control, *before);
    // Must be read before leaveHardware() changes the state that is compared here.
    const auto hardware = before && isNew ? positionOfHardware(control) : std::nullopt;
    if (isNew || isPatchChange)
        state.isPickedUp = false;
    if (isNew) {
        state.leaveHardware();
        m_deliveries.mappingsDidChange(
            control.identity, control.records.empty() ? nullptr : control.records.front().link.mapping());
    }
    // What the former output controller has received says nothing about the new one, so the next
    // feedback must not be held back.
    if (before && before->outputController != control.outputController)
        state.feedback = -1;
    for (const auto& record : control.records) {
        const size_t index = control.indexOf(record);
        auto* message = record.target.kind == Target::Kind::Parts
            ? dynamic_cast<WsTranslatingMIDIParameterMapping*>(record.parameter.get())
            : nullptr;
        // takeIsUnsent() also clears the mark, so ask only once for each message.
        if (message && message->takeIsUnsent())
            reopenMessage(control, record);
        if (isNew && !isPatchChange)
            repeatMessage(control, before, record);
        // The records are the same in the same order, so the index fits both tables. Without the
        // copy, lookForChanges() would compare with a value that was never shown.
        if (!isNew)
            control.shownValues[index] = before->shownValues[index].load();
        // Has to be done before takeOverValue(), which compares the leader's value with the
        // position. A record that takes its value from the hardware here leaves the saved one
        // behind.
        if (hardware && followsHardware(control, record, *hardware))
            takeOverHardware(control, record, *hardware);
        else if (isNew && control.behavior != ControllerBehavior::Jump && passes(record))
            state.position = positionOfValue(record, record.parameter->longValue());
        // The values of other records are compared at the next tick.
        if (index == control.leader)
            takeOverValue(control, record, isNew);
    }
    sendFeedback(m_engine, control, microsecondsNow());
}

void MappingEngine::reopenMessage(const Control& control, const Record& record)
{
    // The pedal may stand elsewhere by now, or be missing: the keyboard must not stay as silent as it has left it.
    if (isSwellOfParts(control, record.target)) {
        const auto pedal = m_parts.expressionPedals().positionOf(*control.controller);
        const int32_t value = pedal ? record.output(Position(*pedal)) : record.parameter->defaultLongValue();
        // If the position of the pedal is unknown, the default is stored but not queued in
        // m_restoredMessages. With a known position, the value stored here is the one that is read
        // and queued at the end.
        record.rememberSentValue(value);
        record.setInput(control.controller, positionOfValue(record, value));
        if (!pedal)
            return;
    }
    // The entry points into the new table and is valid only as long as that table exists.
    m_restoredMessages.push_back({{&control, &record}, record.parameter->longValue()});
}

void MappingEngine::takeOverHardware(const Control& control, const Record& record, Position position)
{
    record.rememberSentValue(record.output(position));
    // Only a message to the parts is sent after them here. For the other records, the value is
    // just stored and shown.
    if (isFollowedInParts(control, record.target))
        m_player.catchUpSoon(record.target, record.output(position));
    record.setInput(control.controller, position);
    show(control, record);
}

void MappingEngine::takeOverValue(const Control& control, const Record& record, bool isNew)
{
    auto& position = control.state->position;
    // A fader may stay where its former mapping had it, if that gives the same value. A button must not stay half lit.
    if (isNew && (control.isButton() || lastPosition(record, valueOf(control, record))))
        position = positionOfValue(record, valueOf(control, record));
    // followRecord() moves the position only if it leads to another value than the parameter has,
    // and leaves it alone while the controller is being moved. So a difference afterwards means
    // that the mapping could not keep the position.
    const Position former = position;
    followRecord(control, record, Cause::Program);
    if (position != former)  // as in another range
        m_deliveries.valueDidChange(record.parameter);
}

// Each patch may have an organ of its own, with its own registration.
void MappingEngine::showInstruments(const Table& table, const Performance& performance)
{
    // The controller events of each strip are read once and kept for this call, as many records
    // can ask for the same strip.
    std::map<int32_t, std::vector<CEv>> known;
    // `sender`: the channel on which the control sends, or 0 for any.
    const auto valueOfInput = [&](const MIDIInput& input, int32_t sender,
                                  int32_t controller) -> std::optional<int32_t> {
        for (const auto& part : performance.parts) {
            const int32_t strip = part.destination(1).strip;
            if (strip < 0 || !part.hears(input))
                continue;
            const auto project = m_engine.corvinaConfiguration().pelionDocument();
            // Expression is read from the strip's own parameter, so the first part that hears the
            // input decides. For other controllers, the search goes on to the next part if this
            // strip has no matching event.
            if (controller == midi::Expression)
                return PnStripGetParam(project, strip, -1, kPnExpression);
            if (!known.contains(strip))
                known[strip] = PnStripSoundControllers(project, strip);
            const int32_t channel = part.multitimbralChannel > 0 ? part.multitimbralChannel : sender;
            // The latest event counts: if the strip has received 20 and then 90 for a controller,
            // 90 is shown.
            const auto lastFirst = known[strip] | std::views::reverse;
            const auto found = std::ranges::find_if(lastFirst, [&](const CEv& event) {
                return event.isController(controller) && (channel == 0 || event.channel() == channel);
            });
            if (found != lastFirst.end())
                return found->value7();
        }
        return {};
    };
    for (const auto& control : table.controls()) {
        for (const auto& record : control->records) {
            const auto& target = record.target;
            const bool isPassing = passes(record) && control->controller;
            if ((!isPassing && target.kind != Target::Kind::Parts)
                || midi::kindOf(target.status) != midi::ControlChange)
                continue;
            // A passing control has no number in its target, so the first data byte of its
            // controller tells which message it sends.
            const int32_t number = isPassing ? control->controller->midiByte1() : target.index;
            // Strips follow a pedal that has moved. Until then, it shows how the concert was saved.
            const bool isSwell = isSwellOfParts(*control, target) && control->indexOf(record) == control->leader;
            const bool hasMoved = (isPassing || isSwell)
                && (control->state->hasMoved
                    || ((isSwell || control->behavior == ControllerBehavior::Jump)
                        && m_parts.expressionPedals().positionOf(*control->controller)));
            // Expression is shown only for a passing control or a leading pedal, and only until it
            // has moved. Other controls of expression keep their own value.
            if (number == midi::Expression && (!(isPassing || isSwell) || hasMoved))
                continue;
            const auto input = isPassing ? MappingPlayer::inputOf(*control->controller, &performance)
                                         : MIDIInput::forKeyboard(target.keyboardIndex, target.destination.channel);
            const auto value = valueOfInput(input, isPassing ? control->controller->channelID() : 0, number);
            if (!value || *value == record.parameter->longValue())
                continue;
            // The instrument already has this value, so it is stored and shown but not sent.
            record.rememberSentValue(*value);
            control->state->position = positionOfValue(record, *value);
            record.setInput(control->controller, control->state->position);
            show(*control, record);
        }
    }
}

void MappingEngine::send(
    const Record& record, int32_t value, const std::optional<WsController>& source, std::optional<int32_t> rest)
{
    const auto& target = record.target;
    // Stored before the value goes out, for every kind of target, so that the record agrees with
    // what is on its way.
    record.rememberSentValue(value);
    if (target.kind == Target::Kind::Parameter) {
        // `rest` is the value of the released position and is passed on while a momentary control
        // is held. Without it, the output gets no second value.
        m_outputs.send(target.destination, target.event(value), target.slot,
            rest ? std::optional(target.event(*rest).value) : std::nullopt);
    } else if (target.kind == Target::Kind::Preset) {
        if (value != record.parameter->longValue())
            record.parameter->loadPlugInSettingFromControllerWithIndex(source, value);
    } else {
        m_player.sendSoon(target, value, source);
    }
}

// ---- Controllers that have moved ----

void MappingEngine::handleReports()
{
    // Taken before the queue is emptied and the moves are read, so a report that arrives during
    // this work stays for the next call. Queued presses and the former table are handled even if
    // there is no report.
    const bool hasReport = m_player.takeReport();
    while (const auto flip = m_player.takeFlip())
        takeFlip(*flip);
    if (const auto former = std::exchange(m_formerTable, nullptr))
        takeMoves(*former);
    if (!hasReport)
        return;
    const auto current = table();
    takeMoves(*current);
    // Learning a type is not enough: update() is what writes it to the setup and builds a table
    // with it.
    if (std::ranges::any_of(current->controls(), [](const auto& control) { return control->hasNewType(); }))
        m_engine.updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void MappingEngine::takeMoves(const Table& table)
{
    Moved moved;
    for (const auto& control : table.controls()) {
        // The flag is cleared before the position is read. If the control moves in between, the
        // flag is set again and the next pass takes the newer position, so nothing is lost. The
        // plain load first spares a write for each control that has not moved.
        if (!control->hasMoved.load() || !control->hasMoved.exchange(false))
            continue;
        Move move {.position = control->state->position};
        if (control->tellsRelease())
            move.held = control->state->held;
        if (control->hasLateValue.exchange(false))
            midiActivityMappingWithDictionary(*control, move);
        move.isFlipped = true;
        // Flips are counted and run one by one, since the result of a toggle depends on their
        // number: after three flips a switch has changed, after two it has not.
        for (uint32_t flips = control->lateFlips.exchange(0); flips > 0; --flips)
            midiActivityMappingWithDictionary(*control, move);
        control->eachRecord(move, [&](const Record& record, Position position) {
            record.rememberSentValue(record.output(position));
            didMove(control.get(), record, position, moved);
        });
    }
    // Only after all controls have been visited, so that a target with several moved controls is
    // followed once, with its last value.
    follow(moved);
}

// Releasing a button ends the actions that it has started, even if it has other mappings by then.
void MappingEngine::takeFlip(const Flip& flip)
{
    const auto& [control, move] = flip;
    // The state is compared because a new table can have another Control object for the same
    // button. Removing the old entry first keeps at most one press for each state.
    const auto pressed = std::ranges::find(m_pressedControls, control->state, &Control::state);
    const auto former = pressed == m_pressedControls.end() ? nullptr : *pressed;
    if (former)
        m_pressedControls.erase(pressed);
    if (move.isPress && move.held.value_or(0) > 0)
        m_pressedControls.push_back(control);
    // A press or a knob acts on the control it came with, a release on the one that was pressed.
    // If a button starts a mute and the mapping then changes, its release ends the mute and not
    // the new action. A release without a known press does nothing.
    if (const auto& concerned = move.isPress || move.position ? control : former)
        midiActivityMappingWithDictionary(*concerned, move);
}

void MappingEngine::midiActivityMappingWithDictionary(const Control& control, const Move& move)
{
    control.eachRecord(move, [&](const Record& record, Position position) {
        const auto& target = record.target;
        if (target.kind == Target::Kind::Preset) {
            // Many positions lead to each preset, and loading takes time: load only if the preset changes.
            const int32_t preset = record.output(position);
            // Compares with the preset that was chosen last, so a knob that moves within the range
            // of one preset loads nothing. A flip passes this test, but send() still skips a
            // preset that is already the current one.
            if (control.shownValues[control.indexOf(record)].exchange(preset) != preset || move.isFlipped)
                send(record, preset, control.controller);
        }
        if (target.kind != Target::Kind::Action)
            return;
        record.setInput(control.controller, position);
        // Works on a copy, as the action gets the controller with its learned type and present
        // value. The control must have a controller here.
        auto controller = control.controller;
        controller->setLearnedType(control.learnedType());
        controller->setObjectValue(position / top);
        // A move without a position is the release of a button, which runs only those actions that
        // end with it.
        if (move.position || endsWithButton(record))
            execute(record, position, move.isFlipped, controller);
    });
}

void MappingEngine::execute(
    const Record& record, Position position, bool isFlipped, const std::optional<WsController>& controller)
{
    if (m_engine.windowMode() == WsWindowMode::Layout)
        return;
    // Commands without a value are run by a press, or by a knob that crosses its middle.
    if (record.isCommand && record.maxLongValue <= 1 && !isFlipped)
        return;
    // The engine gets the output in the mapping's own range, whereas the parameter gets it scaled
    // by actionValue().
    m_engine.executeActionTypeValueFlipped(record.target.index, record.output(position), isFlipped);
    record.parameter->executeActionFromControllerWithValue(controller, actionValue(record, position));
}

// Everything that has to happen after a value was sent, whoever moved it: activity, lent values,
// the screen and the list of moved mappings. The value itself must have been sent or stored
// before. `control` is null if the mapping was moved without one.
void MappingEngine::didMove(const Control* control, const Record& record, Position position, Moved& moved)
{
    const auto& mapping = record.parameter;
    const auto kind = record.target.kind;
    record.setInput(control ? control->controller : std::nullopt, position);
    if (kind == Target::Kind::Parameter && isUpperHalf(position) && mapping->needsMomentaryFeedback())
        mapping->setMomentaryFeedback(true);
    if (mapping->kind() == WsMapping::Kind::PlugInParameter)
        static_cast<WsPlugInParameterMapping&>(*mapping).setWasSwitchedOff(record.output(position) == 0);
    if (kind == Target::Kind::PassThrough && control && control->controller)
        m_deliveries.addOutputActivity(*mapping->inputController(), control->controller->port());
    else if (const auto message = kind == Target::Kind::Transposition ? std::nullopt : mapping->controller())
        m_deliveries.addOutputActivity(*message, message->port());
    m_deliveries.valueDidChange(mapping);
    // The other patches will have it, too, even if this one changes it again. What a button holds is not kept.
    if (control) {
        // For a held momentary button, the value at position 0 is lent, so another patch does not
        // start with the button seemingly pressed. Only values lent by the control's own node are
        // changed.
        const bool isHeld = record.isMomentary && control->tellsRelease();
        m_lentValues.update([&](LentValues& values) {
            const auto all = values.find(record.target);
            if (all == values.end())
                return;
            for (auto& lent : all->second) {
                if (lent.owner.lock() == control->owner)
                    lent.value = record.output(isHeld ? 0 : position);
            }
        });
    }
    // If the value turns out to be another one, as of an action that cannot be run now, the control will follow it.
    if (control && changesByItself(*control, record.target))
        control->shownValues[control->indexOf(record)] = record.output(position);
    // The control may belong to a former table, as after a late release. Its value must not be
    // drawn over a control that has other mappings by now.
    if (control && isInForce(*control))
        show(*control, record);
    // Actions announce their new state themselves.
    if (kind != Target::Kind::Action)
        moved.add(*mapping, control);
}

// ---- The screen ----

std::shared_ptr<const Control> MappingEngine::controlOnScreen(const Key& identity) const
{
    const auto current = table();
    const auto* control = current->controlWithIdentity(identity);
    // The returned pointer shares the ownership of the whole table, so the control and its records
    // stay valid even if the table is replaced while the mouse is down.
    return control && !control->records.empty() ? std::shared_ptr<const Control>(current, control) : nullptr;
}

bool MappingEngine::isInForce(const Control& control) const
{
    const auto current = table();
    const auto* now = current->controlWithIdentity(control.identity);
    // A control of an older table also counts as long as its successor has the same mappings.
    return now == &control || (now && haveSameMappings(*now, control));
}

void MappingEngine::moveOnScreen(const Control& control, const Move& move)
{
    control.state->take(move, 0);
    // The screen has moved the value away from the hardware, which has to pick it up again.
    control.state->isPickedUp = false;
    std::optional<Press> press;
    Moved moved;
    control.eachRecord(move, [&](const Record& record, Position position) {
        // Neighbouring records share one Press. It ends before an action or a preset and is
        // started anew for the next record of another kind.
        const auto& target = record.target;
        if (target.kind == Target::Kind::Action || target.kind == Target::Kind::Preset)
            press.reset();  // they can take long
        else if (!press)
            press.emplace();
        if (target.kind == Target::Kind::Action) {
            if (move.position || endsWithButton(record))
                execute(record, position, move.isFlipped, {});
        } else if (target.kind != Target::Kind::Transposition) {
            const bool isHeld = record.isMomentary && move.held.value_or(0) > 0;
            send(record, record.output(position), control.controller,
                isHeld ? std::optional(record.output(0)) : std::nullopt);
        } else if (move.isStep()) {
            // A transposition is relative, so it only reacts to steps; a move to a position would
            // have no amount to add.
            m_parts.transposeBy(target.keyboardIndex, record.output(position));
        }
        didMove(&control, record, position, moved);
    });
    follow(moved);
}

void MappingEngine::sendThroughMapping(const std::shared_ptr<WsParameterMapping>& mapping, float input)
{
    const auto current = table();
    const auto places = current->placesOf(*mapping);
    // Several mappings can have the same target, so look for the place with this very object. If
    // there is none, the value is sent all the same, just without a controller.
    const auto place = std::ranges::find(places, mapping, [](const Place& each) { return each.record->parameter; });
    const auto* control = place == places.end() ? nullptr : place->control;
    const auto record = TableBuilder::createCorvinaMappingForMappingLink({nullptr, mapping, {}, 0, 0});
    const Position position = top * input;
    if (record.target.kind == Target::Kind::None || record.target.kind == Target::Kind::Transposition)
        return;
    if (record.target.kind == Target::Kind::Action)
        execute(record, position, false, {});
    else
        send(record, record.output(position), control ? control->controller : std::nullopt);
    Moved moved;
    // didMove() asks the control for the index of the record, so it must get the record from the
    // table and not the temporary one.
    didMove(control, control ? *place->record : record, position, moved);
    follow(moved);
}

void MappingEngine::sendValue(const std::shared_ptr<WsParameterMapping>& mapping, int32_t value)
{
    const auto record = TableBuilder::createCorvinaMappingForMappingLink({nullptr, mapping, {}, 0, 0});
    // Nothing is followed here: the controls of the parameter notice the change at the next
    // lookForChanges().
    if (record.target.kind == Target::Kind::Parameter && mapping->longValue() != value)
        send(record, value, {});
}

// ---- Values that have changed ----

void MappingEngine::follow(const WsParameterMapping& mapping, Cause cause, const Control* mover)
{
    const auto current = table();
    for (const auto& [control, record] : current->placesOf(mapping)) {
        // didMove() has already shown the value at the mover. The states are compared, as the
        // mover may come from an older table than the places.
        if (mover && control->state == mover->state)
            continue;
        // Each mapping of a message stores the last value that was sent. Notes have none to keep.
        const auto& target = record->target;
        if (target.kind == Target::Kind::Channel && target.status != midi::NoteOn && mapping.currentValueToSave() >= 0)
            record->rememberSentValue(mapping.controller()->value());
        followRecord(*control, *record, cause);
    }
}

void MappingEngine::follow(const Moved& moved)
{
    for (const auto& [hash, mappings] : moved.byHash())
        for (const auto& [last, mover] : mappings)
            follow(*last, Cause::User, mover);
}

void MappingEngine::followAction(const WsParameterMapping& action)
{
    const auto current = table();
    for (const auto& [control, record] : current->placesOfAction(action))
        followRecord(*control, *record, Cause::Program);
}

void MappingEngine::followRecord(const Control& control, const Record& record, Cause cause)
{
    auto& state = *control.state;
    const size_t index = control.indexOf(record);
    // Read the position first: a controller that starts to move after this keeps its new position.
    Position position = state.position;
    // While a controller is being moved, the value may lag behind it, and must not pull it back.
    if (cause == Cause::User || !isBeingMoved(control, microsecondsNow())) {
        const int32_t value = record.target.kind == Target::Kind::None ? 0 : valueOf(control, record);
        control.shownValues[index] = value;
        if (index == control.leader) {
            if (record.output(position) != value
                && state.position.compare_exchange_strong(position, positionOfValue(record, value)))
                state.isPickedUp = false;
            record.setInput(control.controller, state.position);
        } else if (record.target.kind == Target::Kind::Parameter) {
            record.parameter->resetInputController();
        }
    }
    show(control, record);
}

void MappingEngine::show(const Control& control, const Record& record)
{
    if (record.link.controllingMapping())
        m_deliveries.showValue(control.identity, record.link.mapping());
    if (record.link.controllingMapping() || control.indexOf(record) == control.leader)
        sendFeedback(m_engine, control, microsecondsNow());
}

void MappingEngine::lookForChanges()
{
    const auto current = table();
    const uint64_t now = microsecondsNow();
    bool needsUpdate = false;
    for (const auto& control : current->controls()) {
        if (isBeingMoved(*control, now))
            continue;
        for (const auto& record : control->records) {
            needsUpdate = needsUpdate || (record.parameter && isOutOfDate(record));
            if (!changesByItself(*control, record.target)
                || valueOf(*control, record) == control->shownValues[control->indexOf(record)])
                continue;
            followRecord(*control, record, Cause::Program);
            m_deliveries.valueDidChange(record.parameter);
        }
        if (control->state->isFeedbackDue)
            sendFeedback(m_engine, *control, now);
    }
    if (needsUpdate)
        m_engine.updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void MappingEngine::activateMappingEvents(const QString& event, const MappingEventInfo& info) const
{
    const auto current = table();
    for (const auto& action : current->actions())
        action->activateMappingWithInfo(event, info);
}
