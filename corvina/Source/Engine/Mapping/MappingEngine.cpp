#include "corvina/Source/Engine/Mapping/MappingEngine.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvina/Source/Engine/Deliveries.h"
#include "corvina/Source/Engine/Mapping/ControllerFeedback.h"
#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Engine/Mapping/MappingTableBuilder.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Clock.h"
#include "platform/model/application/UserSettings.h"

using namespace mapping;

namespace {

int32_t actionValue(const Record& record, Position position)
{
    if (WsAction(record.target.index) == WsAction::Script)
        return record.output(position);
    const double part =
        record.maxLongValue > 0 ? double(record.output(position)) / record.maxLongValue : position / top;
    return int32_t(part * CEv::fromValue7(midi::highestValue));
}

void setInput(const Record& record, const std::optional<WsController>& controller, Position position)
{
    if (!record.parameter->shouldSetInputValue())
        return;
    auto input = controller.value_or(WsController());
    input.setObjectValue(position / top);
    record.parameter->setInputController(input);
}

// Stores the last value that was sent in the mapping of a message.
std::optional<WsController> rememberSentValue(const Record& record, int32_t value)
{
    auto message = record.parameter->controller();
    if (message) {
        message->setValue(value);
        record.parameter->setController(message);
    }
    return message;
}

// The value of a message whose pedal, wheel or button returns by itself: as the hardware is held now. Empty if the
// control stays where it is put.
std::optional<int32_t> heldValue(const Control& control, const Record& record)
{
    constexpr Position wheelAtRest = top * 0x2000 / 0x3FFF;
    if (!control.controller || !record.target.isMessage())
        return {};
    if (control.tellsRelease())
        return record.isMomentary ? std::optional(record.output(control.state->held)) : std::nullopt;
    const int32_t controllerID = control.controller->controllerID();
    const bool isWheel = controllerID == WsController::PitchBend;
    const bool returns = isWheel || midi::isPedal(controllerID) || controllerID == WsController::ChannelPressure;
    if (!returns || control.type() != WsController::Absolute)
        return {};
    const Position hardware = control.state->hardware;
    return record.output(hardware >= 0 ? hardware : isWheel ? wheelAtRest : 0);
}

// Expression pedals and modulation wheels go on where they were left, perhaps under other mappings.
bool isFollowedInParts(const Control& control, const Target& target)
{
    return control.type() == WsController::Absolute && target.kind == Target::Kind::Parts
        && midi::kindOf(target.status) == midi::ControlChange
        && (target.index == midi::Expression || target.index == midi::Modulation);
}

size_t indexIn(const Control& control, const Record& record) { return size_t(&record - control.records.data()); }

bool haveSameMappings(const Control& a, const Control& b)
{
    return std::ranges::equal(a.records, b.records, [](const Record& one, const Record& other) {
        return one.link.mapping() == other.link.mapping() && one.parameter == other.parameter;
    });
}

struct Source {
    std::shared_ptr<WsNodeEngine> owner;
    std::shared_ptr<WsParameterMapping> mapping;
};

// The mapping whose saved value counts. If the set or concert has an equal mapping for the control, it is that one, so
// changing to another patch inside does not restore it.
Source sourceOf(const Control& control, const Record& record)
{
    Source source {control.owner, record.parameter};
    while (const auto parent = source.owner->parent()) {
        std::shared_ptr<WsNodeEngine> owner;
        const auto inherited = objectsIn<WsMapping>(
            parent->parameterMappingMap()->effectiveObjectsForKeyReturnedOwner(control.identity, owner));
        const auto equal =
            std::ranges::find_if(inherited, [&](const auto& mapping) { return mapping->isEqual(*record.parameter); });
        if (equal == inherited.end() || !owner)
            break;
        source = {owner, (*equal)->parameterMapping()};
    }
    return source;
}

using Nodes = std::vector<std::shared_ptr<WsNodeEngine>>;

bool contains(const Nodes& nodes, const std::shared_ptr<WsNodeEngine>& node)
{
    return std::ranges::count(nodes, node) > 0;
}

// Also without those that have been deleted.
Nodes without(Nodes nodes, const Nodes& others)
{
    std::erase_if(nodes, [&](const auto& node) { return !node || contains(others, node); });
    return nodes;
}

// What the control does on a patch change, and the node that has chosen it; null for the user's preference.
std::pair<PatchChangeBehavior, std::shared_ptr<WsNodeEngine>> behaviorOf(WsNodeEngine& node, const Key& identity)
{
    std::shared_ptr<WsNodeEngine> chooser;
    const auto settings = node.dictForIdentity(identity);
    const int own = settings->effectiveObjectForKeyReturnedOwner("patchChangeBehavior", chooser).toInt();
    if (own != int(PatchChangeBehavior::Preference))
        return {PatchChangeBehavior(own), chooser};
    return {PatchChangeBehavior(UserSettings::standard().intForKey("PatchChangeBehavior")), nullptr};
}

bool canBeRestored(const Record& record)
{
    const auto kind = record.target.kind;
    const bool isOfChannel = kind == Target::Kind::Parameter || kind == Target::Kind::Preset
        || (kind == Target::Kind::Channel && record.target.status != midi::NoteOn);
    // The number of a sampler's instrument, for example, depends on which others are loaded.
    constexpr auto flagsOfOthers = ControlFlag::Momentary | ControlFlag::NotAutomatable;
    return isOfChannel && !(record.parameter->controlFlags() & flagsOfOthers);
}

// Whether this is the Play button of a song.
bool startsSong(const Record& record)
{
    if (record.parameter->kind() != WsMapping::Kind::PlugInParameter || record.target.index != LoopPlugIn::Play)
        return false;
    const auto plugIn = static_cast<const WsPlugInParameterMapping&>(*record.parameter).plugIn();
    return plugIn && plugIn->plugInID() == kPnPlayback;
}

// A control whose values are set because its node, or the node that has chosen its behavior, is entered.
struct Restoring {
    const Control* control;
    PatchChangeBehavior behavior;
    // The mapping whose saved value each record gets, or null for a record that keeps its value.
    std::vector<std::shared_ptr<WsParameterMapping>> savedIn {};
};

// Controls that belong to the concert or the set keep their values when patches change, unless the patch has its own.
std::optional<Restoring> restoringOf(const Control& control, WsNodeEngine& node, const Nodes& entered)
{
    const auto [behavior, chooser] = behaviorOf(node, control.identity);
    const bool isChosen = contains(entered, chooser);
    if (behavior == PatchChangeBehavior::Keep || (!isChosen && !contains(entered, control.owner)))
        return {};
    Restoring restoring {&control, behavior};
    for (const auto& record : control.records) {
        Source source;
        if (canBeRestored(record))
            source = isChosen ? Source {chooser, record.parameter} : sourceOf(control, record);
        restoring.savedIn.push_back(contains(entered, source.owner) ? source.mapping : nullptr);
    }
    return restoring;
}

bool isExpression(const Target& target)
{
    return target.kind == Target::Kind::Parameter && target.slot < 0 && target.index == kPnExpression;
}

bool changesByItself(const Control& control, const Target& target)
{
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
    if (target != record.target || target.kind == Target::Kind::None)
        return target != record.target;
    return mapping.rangeHigh() != record.rangeHigh || mapping.maxLongValue() != record.maxLongValue
        || std::min(mapping.rangeLow(), record.rangeHigh) != record.rangeLow;
}

}  // namespace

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
    handleReports();
    const auto before = table();
    for (const auto& control : before->controls()) {
        if (setup && control->hasNewType())
            setup->correctType(control->identity, *control->controller, control->learnedType());
    }
    const auto now =
        node ? TableBuilder(*node, setup, *before).updateMappingsByController() : std::make_shared<Table>();
    m_table = now;
    m_formerTable = before;
    m_outputs.report();

    // Layout editing is not a patch change: do not restore values.
    const bool isLayout = node && node == m_engine.defaultsNode();
    if (isPatchChange && !isLayout)
        restoreValues(*now, node);
    for (const auto& control : now->controls())
        takeOver(*control, before->controlWithIdentity(control->identity), isPatchChange);
    if (performance && !isLayout && (isPatchChange || before->controls().empty()))
        showInstruments(*now, *performance);
    for (const auto& control : before->controls()) {
        const auto* next = now->controlWithIdentity(control->identity);
        if (!next)
            m_deliveries.mappingsDidChange(control->identity, nullptr);
        // Without a node, as while another layout is read, there are no controls at all.
        const bool hasLost = node && control->controller && (!next || next->controller != control->controller);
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
        state.feedback = -1;
        state.echoes.forget(microsecondsNow());
        sendFeedback(m_engine, *control, microsecondsNow());
    }
}

void MappingEngine::clear()
{
    while (m_player.takeFlip()) {}
    m_pressedControls.clear();
    m_formerTable = nullptr;
    m_table = std::make_shared<const Table>();
}

void MappingEngine::takeOver(const Control& control, const Control* before, bool isPatchChange)
{
    const bool isNew = !before || !haveSameMappings(control, *before);
    // The position in which hardware has left the control, perhaps under other mappings.
    const auto& state = *control.state;
    const Position position = control.tellsRelease() ? state.held : state.position;
    const bool isKnown = control.tellsRelease() || position == state.hardware;
    if (isNew || isPatchChange)
        control.state->isPickedUp = false;
    if (isNew) {
        control.state->leaveHardware();
        m_deliveries.mappingsDidChange(
            control.identity, control.records.empty() ? nullptr : control.records.front().link.mapping());
    }
    if (before && before->outputController != control.outputController)
        control.state->feedback = -1;
    for (const auto& record : control.records) {
        if (auto* message = dynamic_cast<WsTranslatingMIDIParameterMapping*>(record.parameter.get());
            message && message->takeIsUnsent())
            m_restoredMessages.push_back({{&control, &record}, message->longValue()});
        const size_t index = indexIn(control, record);
        if (!isNew)
            control.shownValues[index] = before->shownValues[index].load();
        const bool isFollowed = isFollowedInParts(control, record.target);
        // A message that was never sent has no value to save, and must not get one here.
        const bool isReleased = control.tellsRelease() && position == 0 && record.isMomentary && record.parameter
            && (!record.target.isMessage() || record.parameter->currentValueToSave() >= 0);
        const bool showsHardware = isFollowed || isReleased || record.target.kind == Target::Kind::PassThrough;
        if (before && isNew && isKnown && showsHardware) {
            rememberSentValue(record, record.output(position));
            if (isFollowed)
                m_player.catchUpSoon(record.target, record.output(position));
            setInput(record, control.controller, position);
            show(control, record);
        }
        // Other values are compared at the next tick.
        if (index != control.leader)
            continue;
        if (const auto last = isNew ? lastPosition(record, valueOf(control, record)) : std::nullopt)
            control.state->position = *last;
        const Position former = state.position;
        followRecord(control, record, Cause::Program);
        if (state.position != former)  // as in another range
            m_deliveries.valueDidChange(record.parameter);
    }
    sendFeedback(m_engine, control, microsecondsNow());
}

// Each patch may have an organ of its own, with its own registration.
void MappingEngine::showInstruments(const Table& table, const Performance& performance)
{
    std::map<int32_t, std::vector<std::pair<int32_t, int32_t>>> known;
    const auto valueOfInput = [&](const MIDIInput& input, int32_t controller) -> std::optional<int32_t> {
        for (const auto& part : performance.parts) {
            const int32_t strip = part.destination(1).strip;
            if (strip < 0 || !part.hears(input))
                continue;
            const auto project = m_engine.corvinaConfiguration().pelionDocument();
            if (controller == midi::Expression)
                return PnStripGetParam(project, strip, -1, kPnExpression);
            if (!known.contains(strip))
                known[strip] = PnStripSoundControllers(project, strip);
            const auto& values = known[strip];
            const auto found = std::ranges::find(values, controller, &std::pair<int32_t, int32_t>::first);
            if (found != values.end())
                return found->second;
        }
        return {};
    };
    for (const auto& control : table.controls()) {
        for (const auto& record : control->records) {
            const auto& target = record.target;
            const bool passes = target.kind == Target::Kind::PassThrough && control->controller;
            if ((!passes && target.kind != Target::Kind::Parts) || midi::kindOf(target.status) != midi::ControlChange)
                continue;
            const int32_t number = passes ? control->controller->midiByte1() : target.index;
            // Strips follow a pedal that has moved. Until then, it shows how the concert was saved.
            const bool isFollowed = !passes || control->state->hasMoved || control->state->hardware >= 0;
            if (number == midi::Expression && isFollowed)
                continue;
            const auto input = passes ? MappingPlayer::inputOf(*control->controller, &performance)
                                      : MIDIInput::forKeyboard(target.keyboardIndex, target.destination.channel);
            const auto value = valueOfInput(input, number);
            if (!value || *value == record.parameter->longValue())
                continue;
            rememberSentValue(record, *value);
            control->state->position = positionOfValue(record, *value);
            setInput(record, control->controller, control->state->position);
            show(*control, record);
        }
    }
}

void MappingEngine::keepValuesOf(const std::shared_ptr<WsNodeEngine>& node)
{
    m_enteredNodes.clear();
    for (auto each = node; each; each = each->parent())
        m_enteredNodes.push_back(each);
}

void MappingEngine::restoreValues(const Table& table, const std::shared_ptr<WsNodeEngine>& node)
{
    Nodes before, now;
    for (const auto& each : m_enteredNodes)
        before.push_back(each.lock());
    keepValuesOf(node);
    for (const auto& each : m_enteredNodes)
        now.push_back(each.lock());
    const auto entered = without(now, before), staying = without(now, entered);
    for (const auto& left : without(before, now))
        leaveMovedValues(*left);
    if (node)
        returnMovedValues(table, *node);
    returnLentValues(table, entered, staying);

    std::vector<Restoring> restored;
    for (const auto& control : table.controls()) {
        if (auto restoring = restoringOf(*control, *node, entered))
            restored.push_back(std::move(*restoring));
    }
    for (const auto& [control, behavior, savedIn] : restored) {
        for (const auto& record : control->records) {
            if (savedIn[indexIn(*control, record)])
                lend(table, staying, record);
        }
    }
    // Controls that match their hardware come last, as other controls have saved values for the same targets.
    std::ranges::stable_partition(
        restored, [](const Restoring& each) { return each.behavior != PatchChangeBehavior::MatchHardware; });
    for (const auto& [control, behavior, savedIn] : restored) {
        if (behavior == PatchChangeBehavior::MatchHardware)
            matchHardware(*control, savedIn);
        else
            restoreSavedValues(*control, savedIn);
    }
}

namespace {

// The record of that target in a control of one of these nodes, and the node.
std::pair<const Record*, std::shared_ptr<WsNodeEngine>> findDriver(
    const Table& table, const Nodes& owners, const Target& target)
{
    for (const auto& control : table.controls()) {
        const auto record = std::ranges::find(control->records, target, &Record::target);
        if (record != control->records.end() && contains(owners, control->owner))
            return {&*record, control->owner};
    }
    return {};
}

}  // namespace

void MappingEngine::lend(const Table& table, const Nodes& staying, const Record& record)
{
    if (record.target.kind != Target::Kind::Parameter)
        return;
    auto owner = findDriver(table, staying, record.target).second;
    if (!owner)  // the patch may use the set's control otherwise
        owner = findDriver(*m_formerTable, staying, record.target).second;
    if (!owner)
        return;
    const int32_t value = record.parameter->longValue();
    m_lentValues.update([&](std::vector<LentValue>& values) {
        if (std::ranges::count(values, record.target, &LentValue::target) == 0)
            values.push_back({owner, record.target, value});
    });
}

void MappingEngine::returnLentValues(const Table& table, const Nodes& entered, const Nodes& staying)
{
    std::vector<std::pair<const Record*, int32_t>> returned;
    m_lentValues.update([&](std::vector<LentValue>& values) {
        std::erase_if(values, [&](const LentValue& lent) {
            if (!contains(staying, lent.owner.lock()))
                return true;  // the set restores its saved values when it is entered again
            const Record* record = findDriver(table, staying, lent.target).first;
            if (!record || findDriver(table, entered, lent.target).first)
                return false;
            returned.emplace_back(record, lent.value);
            return true;
        });
    });
    for (const auto& [record, value] : returned)
        giveBack(record->target, [&] { send(*record, value, std::nullopt); });
}

// The strips of the node and the folders around it. The concert's own are never left: a volume of the whole hall must
// not jump.
std::set<int32_t> MappingEngine::changingStripsOf(const WsNodeEngine& node) const
{
    std::set<int32_t> strips;
    for (const auto& channel : node.effectiveChannelEngines())
        strips.insert(channel->instID);
    if (const auto concert = m_engine.concertNode())
        for (const auto& channel : concert->effectiveChannelEngines())
            strips.erase(channel->instID);
    return strips;
}

void MappingEngine::leaveMovedValues(WsNodeEngine& left) const
{
    const auto strips = changingStripsOf(left);
    const auto mappings = left.parameterMappingMap();
    const auto returns = [&](const Key& identity) {
        const auto behavior = behaviorOf(left, identity).first;
        return behavior != PatchChangeBehavior::Keep && behavior != PatchChangeBehavior::MatchHardware
            && mappings->ownerForEffectiveObjectForKey(identity).get() == &left;
    };
    for (const auto& identity : mappings->allKeys()) {
        for (const auto& mapping : objectsIn<WsMapping>(mappings->objectsForKey(identity))) {
            const auto parameter = mapping->parameterMapping();
            if (!parameter || !parameter->hasSavedValue() || parameter->longValue() == parameter->savedValue())
                continue;
            const auto target = Target::of(*parameter);
            // Plug-ins go on as they are, such as a looper that plays.
            if (target.kind != Target::Kind::Parameter || target.slot >= 0 || !strips.contains(target.destination.strip)
                || !returns(identity))
                continue;
            const auto event = target.event(parameter->savedValue());
            const bool isExact = event.isInternal() || target.index == kPnVolume;
            PnStripReturnLater(m_engine.corvinaConfiguration().pelionDocument(), target.destination.strip, target.index,
                isExact ? event.value : event.value7());
        }
    }
}

void MappingEngine::returnMovedValues(const Table& table, const WsNodeEngine& node)
{
    const auto project = m_engine.corvinaConfiguration().pelionDocument();
    for (const int32_t strip : changingStripsOf(node)) {
        for (const auto& [index, value] : PnStripTakeReturns(project, strip)) {
            const Target target {Target::Kind::Parameter, {.strip = strip}, -1, midi::SetParameter, -1, index};
            const bool hasControl = std::ranges::any_of(table.controls(),
                [&](const auto& control) { return std::ranges::count(control->records, target, &Record::target) > 0; });
            if (!hasControl)
                giveBack(target, [&] { m_outputs.send(target.destination, target.event(value), target.slot); });
        }
    }
}

void MappingEngine::giveBack(const Target& target, const std::function<void()>& send)
{
    if (!isExpression(target))
        return send();
    const auto project = m_engine.corvinaConfiguration().pelionDocument();
    const int32_t strip = target.destination.strip;
    // An organ stays where its pedal had it when the concert was saved, until that moves.
    if (PnHasReopenedExpression(project, strip))
        return;
    const int32_t former = PnStripGetParam(project, strip, -1, kPnExpression);
    send();
    // What the pedal has set follows the pedal, not the earlier value.
    m_player.expressionWasRestored(target, former);
}

void MappingEngine::matchHardware(const Control& control, const SavedIn& savedIn)
{
    const Position hardware = control.state->hardware;
    const auto type = control.type();
    if (hardware < 0 || (type != WsController::Absolute && type != WsController::ButtonAlternate))
        return;
    control.state->position = hardware;
    control.eachRecord({.position = hardware}, [&](const Record& record, Position position) {
        if (!savedIn[indexIn(control, record)])
            return;
        setInput(record, control.controller, position);
        restoreValue(control, record, record.output(position));
    });
}

void MappingEngine::restoreSavedValues(const Control& control, const SavedIn& savedIn)
{
    control.state->leaveHardware();
    for (const auto& record : control.records) {
        const auto& source = savedIn[indexIn(control, record)];
        if (!source)
            continue;
        int32_t value = source->savedValue();
        if (value > record.maxLongValue)
            value = -1;
        if (auto* message = dynamic_cast<WsDirectToChannelMIDIParameterMapping*>(record.parameter.get());
            message && value < 0) {
            message->restoreExpression();
            // Another patch may have sent its own value to the instrument.
            value = message->currentValueToSave();
        }
        if (value < 0)
            continue;
        // A song that begins with its patch begins at its beginning, wherever it was stopped before.
        if (value > 0 && record.parameter->longValue() == 0 && startsSong(record)) {
            Target start = record.target;
            start.index = LoopPlugIn::ReturnToStart;
            m_outputs.send(start.destination, start.event(1), start.slot);
        }
        giveBack(record.target, [&] { restoreValue(control, record, value); });
    }
}

void MappingEngine::restoreValue(const Control& control, const Record& record, int32_t value)
{
    if (!record.target.isMessage()) {
        // Controllers 7 and 10 have 7 bits, and must not round off what a fader has set.
        if (record.target.status != midi::ControlChange || record.parameter->longValue() != value)
            send(record, value, control.controller);
        return;
    }
    const auto held = heldValue(control, record);
    rememberSentValue(record, held.value_or(value));
    // A released button must not undo what a knob has sent as the same message, so the knob's comes last.
    const auto place = held ? m_restoredMessages.begin() : m_restoredMessages.end();
    m_restoredMessages.insert(place, {{&control, &record}, value});
}

void MappingEngine::sendRestoredMessages()
{
    for (const auto& [place, value] : std::exchange(m_restoredMessages, {})) {
        const auto& [control, record] = place;
        auto source = control->controller;
        // A pedal may have come up since its patch was entered. If it is still down, unplugging its port releases it.
        const auto held = heldValue(*control, *record);
        if (const auto port = control->state->port.load(); held && port != WsMIDIPortReference::none())
            source->setPort(port);
        send(*record, held.value_or(value), source);
    }
}

void MappingEngine::send(const Record& record, int32_t value, const std::optional<WsController>& source)
{
    const auto& target = record.target;
    rememberSentValue(record, value);
    if (target.kind == Target::Kind::Parameter) {
        m_outputs.send(target.destination, target.event(value), target.slot);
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
    const bool hasReport = m_player.takeReport();
    while (const auto flip = m_player.takeFlip())
        takeFlip(*flip);
    if (const auto former = std::exchange(m_formerTable, nullptr))
        takeMoves(*former);
    if (!hasReport)
        return;
    const auto current = table();
    takeMoves(*current);
    if (std::ranges::any_of(current->controls(), [](const auto& control) { return control->hasNewType(); }))
        m_engine.updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void MappingEngine::takeMoves(const Table& table)
{
    for (const auto& control : table.controls()) {
        if (!control->hasMoved.load() || !control->hasMoved.exchange(false))
            continue;
        Move move {.position = control->state->position};
        if (control->tellsRelease())
            move.held = control->state->held;
        if (control->hasLateValue.exchange(false))
            midiActivityMappingWithDictionary(*control, move);
        move.isFlipped = true;
        for (uint32_t flips = control->lateFlips.exchange(0); flips > 0; --flips)
            midiActivityMappingWithDictionary(*control, move);
        control->eachRecord(move, [&](const Record& record, Position position) {
            rememberSentValue(record, record.output(position));
            didMove(control.get(), record, position);
        });
    }
}

// Releasing a button ends the actions that it has started, even if it has other mappings by then.
void MappingEngine::takeFlip(const Flip& flip)
{
    const auto& [control, move] = flip;
    const auto pressed = std::ranges::find(m_pressedControls, control->state, &Control::state);
    const auto former = pressed == m_pressedControls.end() ? nullptr : *pressed;
    if (former)
        m_pressedControls.erase(pressed);
    if (move.isPress && move.held.value_or(0) > 0)
        m_pressedControls.push_back(control);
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
            if (control.shownValues[indexIn(control, record)].exchange(preset) != preset || move.isFlipped)
                send(record, preset, control.controller);
        }
        if (target.kind != Target::Kind::Action)
            return;
        setInput(record, control.controller, position);
        auto controller = control.controller;
        controller->setLearnedType(control.learnedType());
        controller->setObjectValue(position / top);
        if (move.position || isSwitch(WsAction(target.index)))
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
    m_engine.executeActionTypeValueFlipped(record.target.index, record.output(position), isFlipped);
    record.parameter->executeActionFromControllerWithValue(controller, actionValue(record, position));
}

void MappingEngine::didMove(const Control* control, const Record& record, Position position)
{
    const auto& mapping = record.parameter;
    const auto kind = record.target.kind;
    setInput(record, control ? control->controller : std::nullopt, position);
    if (kind == Target::Kind::Parameter && isUpperHalf(position) && mapping->needsMomentaryFeedback())
        mapping->setMomentaryFeedback(true);
    if (kind == Target::Kind::PassThrough && control && control->controller)
        m_deliveries.addOutputActivity(*mapping->inputController(), control->controller->port());
    else if (const auto message = kind == Target::Kind::Transposition ? std::nullopt : mapping->controller())
        m_deliveries.addOutputActivity(*message, message->port());
    m_deliveries.valueDidChange(mapping);
    if (control) {  // a set's control that is moved has its value again
        m_lentValues.update([&](std::vector<LentValue>& values) {
            std::erase_if(values, [&](const LentValue& lent) {
                return lent.target == record.target && lent.owner.lock() == control->owner;
            });
        });
    }
    // If the value turns out to be another one, as of an action that cannot be run now, the control will follow it.
    if (control && changesByItself(*control, record.target))
        control->shownValues[indexIn(*control, record)] = record.output(position);
    if (control && isInForce(*control))
        show(*control, record);
    // Actions announce their new state themselves.
    if (kind != Target::Kind::Action)
        follow(*mapping, Cause::User, control);
}

// ---- The screen ----

std::shared_ptr<const Control> MappingEngine::controlOnScreen(const Key& identity) const
{
    const auto current = table();
    const auto* control = current->controlWithIdentity(identity);
    return control && !control->records.empty() ? std::shared_ptr<const Control>(current, control) : nullptr;
}

bool MappingEngine::isInForce(const Control& control) const
{
    const auto current = table();
    const auto* now = current->controlWithIdentity(control.identity);
    return now == &control || (now && haveSameMappings(*now, control));
}

void MappingEngine::moveOnScreen(const Control& control, const Move& move)
{
    control.state->take(move, 0);
    control.state->isPickedUp = false;
    control.eachRecord(move, [&](const Record& record, Position position) {
        const auto& target = record.target;
        if (target.kind == Target::Kind::Action) {
            if (move.position || isSwitch(WsAction(target.index)))
                execute(record, position, move.isFlipped, {});
        } else if (target.kind != Target::Kind::Transposition) {
            send(record, record.output(position), control.controller);
        } else if (move.isStep()) {
            m_parts.transposeBy(target.keyboardIndex, record.output(position));
        }
        didMove(&control, record, position);
    });
}

void MappingEngine::sendThroughMapping(const std::shared_ptr<WsParameterMapping>& mapping, float input)
{
    const auto current = table();
    const auto places = current->placesOf(*mapping);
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
    didMove(control, control ? *place->record : record, position);
}

void MappingEngine::sendValue(const std::shared_ptr<WsParameterMapping>& mapping, int32_t value)
{
    const auto record = TableBuilder::createCorvinaMappingForMappingLink({nullptr, mapping, {}, 0, 0});
    if (record.target.kind == Target::Kind::Parameter && mapping->longValue() != value)
        send(record, value, {});
}

// ---- Values that have changed ----

void MappingEngine::follow(const WsParameterMapping& mapping, Cause cause, const Control* mover)
{
    const auto current = table();
    for (const auto& [control, record] : current->placesOf(mapping)) {
        if (mover && control->state == mover->state)
            continue;
        // Each mapping of a message stores the last value that was sent. Notes have none to keep.
        const auto& target = record->target;
        if (target.kind == Target::Kind::Channel && target.status != midi::NoteOn && mapping.currentValueToSave() >= 0)
            rememberSentValue(*record, mapping.controller()->value());
        followRecord(*control, *record, cause);
    }
}

void MappingEngine::followRecord(const Control& control, const Record& record, Cause cause)
{
    auto& state = *control.state;
    const size_t index = indexIn(control, record);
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
            setInput(record, control.controller, state.position);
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
    if (record.link.controllingMapping() || indexIn(control, record) == control.leader)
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
                || valueOf(*control, record) == control->shownValues[indexIn(*control, record)])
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
