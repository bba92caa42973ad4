/*
 * Turns a node's mappings and the setup's controller assignments into the table that the MIDI
 * thread reads. Assigned controls come first, then mapped identities without a controller. For
 * each, makeControl finds the state, then adds records, settles the type and chooses the leader,
 * and later steps read what earlier ones have set. State objects are shared with the table before,
 * so positions survive a rebuild. Counts of records that send to parts build up in the builder,
 * and a second table would go on from them.
 */
#include "corvina/Source/Engine/Mapping/MappingTableBuilder.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/ChannelControls.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mappings/Actions/ActionTable.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "platform/model/application/UserSettings.h"

namespace mapping {

namespace {

std::shared_ptr<const Curve> makeCurve(const TransformGraph& graph, bool isFlipped, int64_t width)
{
    auto curve = std::make_shared<Curve>();
    // One level per value of the range, but at least 2: width 127 gives 128, and width 0 gives 2.
    // The widest int32 range would need 2^32 levels and is cut to UINT32_MAX.
    const auto levels = uint32_t(std::clamp<int64_t>(width + 1, 2, UINT32_MAX));
    const auto outputs = convertGraph(isFlipped ? yInvert(graph) : graph, uint32_t(curve->size()), levels);
    std::ranges::transform(outputs, curve->begin(), [](double output) {
        // Graphs have single precision; round, so that a fader reaches exactly 0 dB.
        const double step = std::round(output * top) / top;
        // Only outputs within 2e-7 of a step are moved onto it: 0.5 stays, as its nearest step is
        // 64/127, about 0.504. NaN needs its own case because clamp would let it through.
        return std::isnan(output) ? 0 : std::clamp(std::abs(output - step) < 2e-7 ? step : output, 0.0, 1.0);
    });
    return curve;
}

// Connects a SameAsInput mapping to the layout's mapping that it refers to.
void resolveProxy(WsMapping& mapping, const WsNodeEngine& node)
{
    const auto layout = mapping.kind() == WsMapping::Kind::SameAsInput ? node.defaultsNode() : nullptr;
    if (!layout)
        return;
    auto& proxy = static_cast<WsSameAsInputMIDIParameterMapping&>(mapping);
    if (const auto first = objectIn<WsMapping>(layout->parameterMappingMap()->objectsForKey(proxy.identity()).value(0)))
        proxy.setProxiedMapping(first->parameterMapping());
}

// A pedal that sets values is a fader. If it runs or switches an action, or chooses a certain patch, it is a button, as
// a fader would do so again when it is released.
bool isPressedPedal(
    const std::optional<WsController>& controller, const std::vector<std::shared_ptr<WsMapping>>& mappings)
{
    const auto isPressed = [](const auto& mapping) {
        const auto action = mapping->kind() == WsMapping::Kind::Action ? mapping->parameterMapping() : nullptr;
        return action && (action->needsMomentaryFeedback() || action->rangeLow() == action->rangeHigh());
    };
    // One such mapping makes the pedal a button for the whole group. An action with the range 5 to
    // 5 is enough; one from 0 to 127 must need momentary feedback.
    return controller && midi::isPedal(controller->controllerID()) && controller->type() == WsController::Absolute
        && std::ranges::any_of(mappings, isPressed);
}

// Whether the control's position can stand for this record's value. Triggers, notes and
// transpositions leave none, nor does a momentary record whose button reports its release. Without
// that report, the momentary record counts.
bool keepsValue(const Control& control, const Record& record)
{
    using enum Target::Kind;
    const auto kind = record.target.kind;
    const bool isHeldOnly = record.isMomentary && control.tellsRelease();
    return kind != None && kind != PassThrough && kind != Transposition && !isHeldOnly && !record.isTrigger
        && record.target.status != midi::NoteOn;
}

// A command leads only if the control does nothing else, and a record that always gets the same value only before that.
// Only buttons tap the tempo: knobs and faders set it.
size_t leaderOf(const Control& control)
{
    const auto& records = control.records;
    const auto rank = [&](const Record& record) {
        // The index is an action's number only for actions. A parameter's index may equal TapTempo
        // by chance, but that has no effect, because isCommand is false for it.
        const bool isTempo = WsAction(record.target.index) == WsAction::TapTempo && !control.isButton();
        if (!keepsValue(control, record))
            return 0;
        return record.isCommand && !isTempo ? 1 : record.rangeLow == record.rangeHigh ? 2 : 3;
    };
    // max_element returns the first of equal ranks, so ranks 1, 3, 3 give index 1. If all ranks
    // are 0, or there are no records, the result is records.size(), meaning no leader.
    const auto leader = std::ranges::max_element(records, {}, rank);
    return leader == records.end() || rank(*leader) == 0 ? records.size() : size_t(leader - records.begin());
}

// How many parts the mappings of one controller may ask, all together, whether they take a message: the MIDI thread
// does so for each move. A stranger's concert can have thousands of parts, and as many mappings.
constexpr size_t mostVisits = 50'000;

}  // namespace

// With 1,000 parts, each controller number may have 50 records that send to parts. 100,000 parts
// would give 0, so the outer maximum leaves one. The inner one avoids dividing by the default of
// 0.
TableBuilder::TableBuilder(WsNodeEngine& node, const WsHardwareSetup* setup, const Table& before, size_t numParts)
    : m_node(node),
      m_setup(setup),
      m_before(before),
      m_preferredBehavior(ControllerBehavior(UserSettings::standard().intForKey("ControllerBehavior"))),
      m_mostToParts(std::max<size_t>(1, mostVisits / std::max<size_t>(1, numParts)))
{
}

std::shared_ptr<const Table> TableBuilder::updateMappingsByController()
{
    const auto assignments = m_setup ? m_setup->effectiveAssignments() : QHash<Key, WsController>();
    Table::Controls controls;
    for (const auto& [identity, controller] : assignments.asKeyValueRange()) {
        // Keys of a keyboard are played by its parts, not by mappings.
        const bool isKeyboard = controller.type() == WsController::KeyboardRange;
        const auto group = uint32_t(controls.size());
        controls.push_back(makeControl(identity, isKeyboard ? std::nullopt : std::optional(controller), group));
    }
    // Identities with an assignment are skipped below, as the first loop has made their controls.
    // Without a setup, all other mapped identities are kept.
    for (const auto& identity : m_node.parameterMappingMap()->effectiveMappedKeys()) {
        // Mappings outlast their screen control, which undo may bring back.
        const bool isOnStage = !m_setup || m_setup->pluginIdentityExists(identity);
        if (isOnStage && !assignments.contains(identity))
            controls.push_back(makeControl(identity, {}, uint32_t(controls.size())));
    }
    return std::make_shared<Table>(std::move(controls));
}

std::shared_ptr<const Control> TableBuilder::makeControl(
    const Key& identity, const std::optional<WsController>& controller, uint32_t group)
{
    auto control = std::make_shared<Control>();
    control->identity = identity;
    control->controller = controller;
    control->state = stateFor(*control);
    addRecords(*control, group);
    findTypeFurther(*control);
    // Must follow both steps above: it ranks the records and asks for the type, which may now come
    // from the state.
    control->leader = leaderOf(*control);
    control->shownValues = std::vector<std::atomic<int32_t>>(control->records.size());
    std::ranges::fill(control->shownValues, -1);  // each value is shown at the next tick

    if (controller && control->records.empty())
        control->passesWithoutMappings = WsMIDIControllerPassesThrough(controller->port(), *controller);
    // Other controls keep Jump, including a pedal that addRecords has just made a button. A type
    // of Absolute also implies that there is a controller, so it can be dereferenced here.
    if (control->type() == WsController::Absolute
        && (control->leader < control->records.size() || staysWhereLeft(controller->controllerID()))) {
        const auto own = m_node.dictForIdentity(identity)->effectiveObjectForKey("controllerBehavior").toInt();
        control->behavior = own == int(ControllerBehavior::Preference) ? m_preferredBehavior : ControllerBehavior(own);
    }
    if (m_setup
        && m_setup->globalSettingValueForKeyAndIdentity(WsHardwareSetup::outputEnabledSetting, identity).toBool())
        control->outputController = m_setup->uncheckedOutputControllerForPluginIdentity(identity);
    if (control->outputController)
        control->color =
            WsColorSource::objectColorFrom(m_node.dictForIdentity(identity)->effectiveObjectForKey("objectColor"));
    return control;
}

void TableBuilder::addRecords(Control& control, uint32_t group)
{
    const auto map = m_node.parameterMappingMap();
    std::shared_ptr<WsNodeEngine> owner;
    auto mappings = map->effectiveObjectsForKeyReturnedOwner(control.identity, owner);
    if (mappings.isEmpty()) {
        mappings = map->effectiveObjectsForKey(control.identity);
        owner = m_node.defaultsNode();
    }
    const auto targets = objectsIn<WsMapping>(mappings);
    const bool isPedal = isPressedPedal(control.controller, targets);
    // Comes before the loop, because the controller is passed on when the records' curves are
    // made.
    if (isPedal)
        control.controller->setType(WsController::ButtonMomentary);
    control.records.reserve(size_t(targets.size()));
    size_t onScreenOnly = 0;
    // Controls with the same controller number share one count, whatever their port, since one
    // message may drive them all. A control without a controller counts from 0 by itself.
    auto& numToParts = control.controller ? m_numToParts[control.controller->controllerID()] : onScreenOnly;
    bool hasFirst = false;
    for (const auto& mapping : targets) {
        resolveProxy(*mapping, m_node);
        // Each mapping adds a record, even one that drives nothing, so this sub index is also the
        // record's index in the control.
        const auto link = m_node.parameterMappingLinkForPluginIdentityParameterMappingGroupSubIndex(
            control.identity, mapping, group, uint32_t(control.records.size()));
        auto record = createCorvinaMappingForMappingLinkController(link, control.controller, m_defaultCurves);
        // If 50 are allowed, the 51st loses its target, range and curve but keeps its place in the
        // list.
        if (record.target.kind == Target::Kind::Parts && ++numToParts > m_mostToParts)
            record = {link, record.parameter};  // drives nothing
        // A mapping with its own graph defines where it switches.
        record.followsFirst = hasFirst && record.target.kind == Target::Kind::Parameter && record.isBinary()
            && record.parameter->scalingGraph().isEmpty();
        // The pedal's other mappings are held while it is down.
        record.isMomentary = record.isMomentary || (isPedal && record.target.kind != Target::Kind::Action);
        // Updated only after followsFirst is set, so the first record with a target never follows
        // itself. Records without a target are passed over.
        hasFirst = hasFirst || record.target.kind != Target::Kind::None;
        control.records.push_back(std::move(record));
    }
    control.owner = owner;
}

std::shared_ptr<ControlState> TableBuilder::stateFor(const Control& control) const
{
    const auto* before = m_before.controlWithIdentity(control.identity);
    // Both tables then hold the same object, so moves that the MIDI thread stores while this table
    // is built are not lost.
    if (before && before->controller == control.controller)
        return before->state;
    auto state = std::make_shared<ControlState>();
    const auto engine = m_node.corvinaEngine();
    if (const auto seen =
            engine && control.controller ? engine->seenControllerOfController(*control.controller) : std::nullopt) {
        state->hardware = top * seen->objectValue();
        state->lastValue = seen->value();
    }
    return state;
}

void TableBuilder::findTypeFurther(Control& control) const
{
    const auto& controller = control.controller;
    control.findsType = controller && !controller->learnedType().isCertain() && &m_node != m_node.defaultsNode().get();
    if (!control.findsType)
        return;
    const auto* before = m_before.controlWithIdentity(control.identity);
    // What messages have told about the type is kept only while the state and the type it started
    // from are the same. Otherwise the search starts again from the controller's own type.
    const bool continues = before && before->state == control.state && before->findsType
        && before->controller->learnedType() == controller->learnedType();
    if (!continues)
        control.state->learnedType = controller->learnedType();
}

// Uses no controller and a curve cache of its own, and the limit on records for parts does not
// apply.
Record TableBuilder::createCorvinaMappingForMappingLink(const WsParameterMappingLink& link)
{
    Curves curves;
    return createCorvinaMappingForMappingLinkController(link, {}, curves);
}

Record TableBuilder::createCorvinaMappingForMappingLinkController(
    const WsParameterMappingLink& link, const std::optional<WsController>& controller, Curves& defaultCurves)
{
    Record record {link, link.parameterMapping()};
    if (!record.parameter)
        return record;
    const auto& mapping = *record.parameter;
    record.target = Target::of(mapping);
    // Like the return above, this leaves the curve null and the range 0 to 0, so check the target
    // before using the curve.
    if (record.target.kind == Target::Kind::None)
        return record;
    record.rangeLow = mapping.rangeLow();
    record.rangeHigh = mapping.rangeHigh();
    record.maxLongValue = mapping.maxLongValue();
    // The range may be outside of what the target allows.
    record.rangeLow = std::min(record.rangeLow, record.rangeHigh);
    record.isFlipped = mapping.rangeIsFlipped();
    record.hasCenter = mapping.controlFlags() & ControlFlag::Centred && mapping.scalingGraph().isEmpty();
    record.isMomentary = mapping.momentaryType();
    record.isTrigger = record.target.kind == Target::Kind::Parameter && mapping.needsMomentaryFeedback();
    record.isCommand = record.target.kind == Target::Kind::Action && mapping.needsMomentaryFeedback()
        && !isSwitch(WsAction(record.target.index));
    // Must come after isCommand is set, since a command is excluded even if its row selects.
    record.choosesPatch = record.target.kind == Target::Kind::Action && !record.isCommand
        && rowOf(WsAction(record.target.index)).done.select;

    // Never negative, because the low end was lowered to the high one: 10 to 5 became 5 to 5, with
    // width 0. The widest int32 range needs the 64 bits.
    const int64_t width = int64_t(record.rangeHigh) - record.rangeLow;
    std::shared_ptr<const Curve> own;
    // Mappings without their own graph share a curve by width and direction: 0 to 127 and 1 to 128
    // use the same one. The reference leads into the map, so a curve made below is stored for the
    // next mapping. With its own graph, a mapping gets a new curve.
    auto& curve = mapping.scalingGraph().isEmpty() ? defaultCurves[{width, record.isFlipped}] : own;
    if (!curve) {
        const auto graph = WsCorvinaConfiguration::scalingGraphForMappingAndAssignment(mapping, controller);
        curve = makeCurve(graph, record.isFlipped, width);
    }
    record.curve = curve;
    return record;
}

}  // namespace mapping
