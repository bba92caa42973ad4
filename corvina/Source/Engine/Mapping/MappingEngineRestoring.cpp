// The values that a patch change restores, and those that it must not lose.
#include <algorithm>
#include <map>
#include <ranges>

#include "corvina/Source/Engine/Mapping/Drivers.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/application/UserSettings.h"

using namespace mapping;

namespace {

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

// The hardware that holds the control. If it is unplugged, it releases what it holds.
std::optional<WsController> holderOf(const Control& control)
{
    auto holder = control.controller;
    if (const auto port = control.state->port.load(); holder && port != WsMIDIPortReference::none())
        holder->setPort(port);
    return holder;
}

bool drives(const Control& control, const Target& target)
{
    return std::ranges::count(control.records, target, &Record::target) > 0;
}

// For a value that is set without its control, which another node may use otherwise.
Record recordOf(const Drivers::Driver& driver, const Target& target)
{
    return {{driver.owner, driver.parameter, driver.identity, 0, 0}, driver.parameter, target};
}

struct Source {
    std::shared_ptr<WsNodeEngine> owner;
    std::shared_ptr<WsParameterMapping> mapping;
};

struct Inherited {
    std::shared_ptr<WsNodeEngine> owner;
    std::vector<std::shared_ptr<WsMapping>> mappings;
};

// The control's mappings in the folders around its owner, the innermost folder first.
std::vector<Inherited> mappingsAround(const Control& control)
{
    std::vector<Inherited> levels;
    for (auto folder = control.owner->parent(); folder; folder = levels.back().owner->parent()) {
        Inherited level;
        level.mappings = objectsIn<WsMapping>(
            folder->parameterMappingMap()->effectiveObjectsForKeyReturnedOwner(control.identity, level.owner));
        if (!level.owner)
            break;
        levels.push_back(std::move(level));
    }
    return levels;
}

// The mapping whose saved value counts. If the set or concert has an equal mapping for the control, it is that one, so
// changing to another patch inside does not restore it.
Source sourceOf(const Control& control, const Record& record, const std::vector<Inherited>& around)
{
    Source source {control.owner, record.parameter};
    for (const auto& [owner, mappings] : around) {
        const auto equal =
            std::ranges::find_if(mappings, [&](const auto& mapping) { return mapping->isEqual(*record.parameter); });
        if (equal == mappings.end())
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

Nodes without(Nodes nodes, const Nodes& others)
{
    std::erase_if(nodes, [&](const auto& node) { return contains(others, node); });
    return nodes;
}

// Without those that have been deleted.
Nodes existing(const std::vector<std::weak_ptr<WsNodeEngine>>& nodes)
{
    Nodes result;
    for (const auto& each : nodes) {
        if (auto node = each.lock())
            result.push_back(std::move(node));
    }
    return result;
}

// Whether the control's button has been held since the former patch, where it switched the same parameter, perhaps of
// another strip. A microphone stays muted until the pedal comes up.
bool isStillHeld(const Table& former, const Control& control, const Record& record,
    const std::function<bool(const Target& parameter)>& isHeld)
{
    const auto isSwitch = [&](const Record& one) {
        return one.isMomentary && !one.isTrigger && one.target.kind == Target::Kind::Parameter
            && one.target.slot == record.target.slot && one.target.index == record.target.index;
    };
    const auto* before = control.tellsRelease() && control.state->held > 0 && isSwitch(record)
        ? former.controlWithIdentity(control.identity)
        : nullptr;
    return before && before->state == control.state
        && std::ranges::any_of(before->records, [&](const Record& one) { return isSwitch(one) && isHeld(one.target); });
}

// Whether this is an expression pedal that has moved. It stays where the foot has left it, whether it drives an
// instrument's expression, a guitar's volume or a wah.
bool isMovedPedal(const Control& control, const ExpressionPedals& pedals)
{
    return control.type() == WsController::Absolute && pedals.positionOf(*control.controller)
        && std::ranges::any_of(control.records,
            [](const Record& record) { return record.target.kind == Target::Kind::Parameter && !record.isBinary(); });
}

// The control's behavior on a patch change, and the node whose settings choose it; null if no node does. By default,
// moved expression pedals match their hardware, and other controls follow the preference.
std::pair<PatchChangeBehavior, std::shared_ptr<WsNodeEngine>> behaviorOf(
    WsNodeEngine& node, const Key& identity, bool isMovedPedal)
{
    std::shared_ptr<WsNodeEngine> chooser;
    const auto settings = node.dictForIdentity(identity);
    const int own = settings->effectiveObjectForKeyReturnedOwner("patchChangeBehavior", chooser).toInt();
    if (own != int(PatchChangeBehavior::Preference))
        return {PatchChangeBehavior(own), chooser};
    if (isMovedPedal)
        return {PatchChangeBehavior::MatchHardware, nullptr};
    return {PatchChangeBehavior(UserSettings::standard().intForKey("PatchChangeBehavior")), nullptr};
}

// Whether what the node's control has moved returns to the saved value when the node is left. So does the expression
// after a moved pedal: the next patch may use the pedal for something else. A patch in which it drives the expression
// sets that to the pedal's position again.
bool returnsToSaved(WsNodeEngine& node, const Key& identity)
{
    const auto behavior = behaviorOf(node, identity, false).first;
    return behavior != PatchChangeBehavior::Keep && behavior != PatchChangeBehavior::MatchHardware;
}

// Whether an expression pedal that plays the strip without a mapping stands at this value.
bool playsOnFromPedal(int32_t strip, int32_t expression, const Table& table, const Performance& performance,
    const ExpressionPedals& pedals)
{
    bool playsOn = false;
    pedals.each([&](WsMIDIPortReference port, const CEv& event) {
        const WsController pedal(port, event.channel(), midi::Expression, WsController::Absolute);
        const auto input = MappingPlayer::inputOf(pedal, &performance);
        const auto isHeard = [&](const Part& part) { return part.channel->instID == strip && part.hears(input); };
        const auto passes = [&](const auto& control) {
            return control->controller && control->controller->matchesController(pedal) && control->passesToParts();
        };
        playsOn |= event.value7() == expression && std::ranges::any_of(performance.parts, isHeard)
            && std::ranges::any_of(table.controls(), passes);
    });
    return playsOn;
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

// The mapping, if this is the Play button of a song.
WsPlugInParameterMapping* playOfSong(const Record& record)
{
    if (!record.parameter || record.parameter->kind() != WsMapping::Kind::PlugInParameter)
        return nullptr;
    auto* mapping = static_cast<WsPlugInParameterMapping*>(record.parameter.get());
    return mapping->isPlayOfSong() ? mapping : nullptr;
}

// Whether this drives a switch of a plug-in that is on, also if its button only holds it.
bool isOn(const Record& record)
{
    const auto* mapping = dynamic_cast<const WsPlugInParameterMapping*>(record.parameter.get());
    return mapping && mapping->actualLongValue() > 0;
}

// A control whose values are set because its node, or the node that has chosen its behavior, is entered.
struct Restoring {
    const Control* control;
    PatchChangeBehavior behavior;
    // The mapping whose saved value each record gets, or null for a record that keeps its value.
    std::vector<std::shared_ptr<WsParameterMapping>> savedIn {};
    // The nodes of these mappings.
    Nodes savedFor {};
};

bool isInside(const std::shared_ptr<WsNodeEngine>& node, const std::shared_ptr<WsNodeEngine>& folder)
{
    std::shared_ptr<WsNodeEngine> around = node ? node->parent() : nullptr;
    while (around && around != folder)
        around = around->parent();
    return around && folder;
}

// Whether this is the Play or Record button of a loop or song.
bool isButtonOfLoop(const WsParameterMapping& parameter) { return parameter.controlFlags() & ControlFlag::NotSaved; }
bool isButtonOfLoop(const Record& record)
{
    return record.target.kind == Target::Kind::Parameter && isButtonOfLoop(*record.parameter);
}

// Controls that belong to the concert or the set keep their values when patches change, unless the patch has its own.
std::optional<Restoring> restoringOf(
    const Control& control, const ExpressionPedals& pedals, WsNodeEngine& node, const Nodes& entered, bool isOpening)
{
    const auto [behavior, chooser] = behaviorOf(node, control.identity, isMovedPedal(control, pedals));
    const bool isChosen = contains(entered, chooser);
    if (behavior == PatchChangeBehavior::Keep || (!isChosen && !contains(entered, control.owner)))
        return {};
    const auto around = isChosen ? std::vector<Inherited>() : mappingsAround(control);
    Restoring restoring {&control, behavior};
    restoring.savedIn.reserve(control.records.size());
    for (const auto& record : control.records) {
        Source source;
        // A song that plays goes on when its patch comes back. No song or loop begins by itself while a concert opens.
        if (canBeRestored(record) && !(isOpening && isButtonOfLoop(record)) && !(playOfSong(record) && isOn(record)))
            source = isChosen ? Source {chooser, record.parameter} : sourceOf(control, record, around);
        restoring.savedIn.push_back(contains(entered, source.owner) ? source.mapping : nullptr);
        restoring.savedFor.push_back(source.owner);
    }
    return restoring;
}

// Whether the hardware may have moved while the former patch had its own mappings for this control of the set or
// concert.
bool wasMovedElsewhere(const Control& control, const Table& former)
{
    const auto* before = former.controlWithIdentity(control.identity);
    return before && before->owner != control.owner && control.state->movedAt > 0;
}

// The control's mappings whose targets no patch or set inside its owner drives; null for the others. Songs and loops of
// the concert go on as they are.
std::vector<std::shared_ptr<WsParameterMapping>> drivenByOwner(const Control& control, const Table& table)
{
    std::vector<std::shared_ptr<WsParameterMapping>> driven;
    for (const auto& record : control.records) {
        const bool isTakenOver = std::ranges::any_of(table.controls(),
            [&](const auto& other) { return isInside(other->owner, control.owner) && drives(*other, record.target); });
        driven.push_back(canBeRestored(record) && !isButtonOfLoop(record) && !isTakenOver ? record.parameter : nullptr);
    }
    return driven;
}

struct Loan {
    std::shared_ptr<WsNodeEngine> owner;
    Target target;
    int32_t value = 0;
};

// A patch can have its own value for what its set drives as well. If both are entered, only the patch restores it, and
// the set lends its saved value until another patch leaves it to the set. The same goes for a set and the concert.
std::vector<Loan> takeLoans(std::vector<Restoring>& restored, const Drivers& drivers, const Nodes& entered)
{
    const auto eachSaved = [&](const auto& call) {
        for (auto& restoring : restored) {
            for (const auto& record : restoring.control->records) {
                const size_t place = restoring.control->indexOf(record);
                if (restoring.savedIn[place])
                    call(restoring, record, place);
            }
        }
    };
    // Controls that match their hardware do nothing until it has moved, so others restore their values, too.
    std::unordered_map<Target, std::shared_ptr<WsNodeEngine>, Target::Hash> innermost, innermostSaved;
    eachSaved([&](const Restoring& restoring, const Record& record, size_t place) {
        const auto takePlace = [&](auto& node) {
            if (!node || isInside(restoring.savedFor[place], node))
                node = restoring.savedFor[place];
        };
        takePlace(innermost[record.target]);
        if (restoring.behavior != PatchChangeBehavior::MatchHardware)
            takePlace(innermostSaved[record.target]);
    });
    const auto keepsOrMatches = [&](const Drivers::Driver& driver) {
        const auto isItsControl = [&](const Restoring& each) {
            return each.behavior == PatchChangeBehavior::MatchHardware && each.control->identity == driver.identity
                && each.control->owner == driver.owner;
        };
        return behaviorOf(*driver.owner, driver.identity, false).first == PatchChangeBehavior::Keep
            || std::ranges::any_of(restored, isItsControl);
    };
    std::vector<Loan> loans;
    for (const auto& [target, node] : innermost) {
        for (const auto& driver : drivers.of(target)) {
            const int32_t saved = driver.parameter->savedValue();
            if (saved >= 0 && contains(entered, driver.owner) && isInside(node, driver.owner)
                && !keepsOrMatches(driver))
                loans.push_back({driver.owner, target, saved});
        }
    }
    eachSaved([&](Restoring& restoring, const Record& record, size_t place) {
        if (restoring.behavior != PatchChangeBehavior::MatchHardware
            && isInside(innermostSaved[record.target], restoring.savedFor[place]))
            restoring.savedIn[place] = nullptr;
    });
    return loans;
}

// Whether the parameter is one of the node's own strip. Its value there is the strip's own.
bool isAtHome(const WsNodeEngine& node, const WsParameterMapping& parameter)
{
    const auto* ofChannel = dynamic_cast<const WsChannelBasedParameterMapping*>(&parameter);
    return ofChannel && node.channelEngineForChannelID(ofChannel->channelID());
}

// Whether these nodes drive a value of a strip that they only share. Outputs lend nothing: a volume of the whole hall
// must not jump.
bool isLentByStrip(const Target& target, const Drivers& drivers)
{
    const auto type = PnTypeOfInstance(target.destination.strip);
    const bool isOutput =
        type != kPnAudioStrip && type != kPnInstStrip && type != kPnAuxStrip && type != kPnExtInstStrip;
    if (target.kind != Target::Kind::Parameter || target.slot >= 0 || isOutput)
        return false;
    const auto& all = drivers.of(target);
    return !all.empty() && std::ranges::none_of(all, [](const Drivers::Driver& driver) {
        return isAtHome(*driver.owner, *driver.parameter);
    });
}

// Whether the record is a Play or Record button of a loop or song that is on, in one of these strips.
bool playsIn(const std::set<int32_t>& strips, const Record& record)
{
    return isButtonOfLoop(record) && strips.contains(record.target.destination.strip) && isOn(record);
}

}  // namespace

void MappingEngine::keepValuesOf(const std::shared_ptr<WsNodeEngine>& node)
{
    m_enteredNodes.clear();
    for (auto each = node; each; each = each->parent())
        m_enteredNodes.push_back(each);
}

void MappingEngine::restoreValues(
    const Table& table, const Table& former, const std::shared_ptr<WsNodeEngine>& node, const Performance* performance)
{
    m_keptValues = KeptValues();
    for (const auto& control : table.controls())
        for (const auto& record : control->records)
            if (isStillHeld(former, *control, record, m_outputs.isHeld))
                m_heldSwitches.push_back({control.get(), &record});
    const auto before = existing(m_enteredNodes);
    keepValuesOf(node);
    const auto now = existing(m_enteredNodes);
    const auto entered = without(now, before), staying = without(now, entered);
    // A look at the concert ends no loop of the patch.
    if (!before.empty() && !dynamic_cast<const WsFolderEngine*>(before.front().get()))
        m_formerStrips.clear();
    for (const auto& each : before) {
        for (const auto& channel : each->effectiveChannelEngines())
            m_formerStrips.insert(channel->instID);
    }
    for (const auto& left : without(before, now))
        leaveMovedValues(*left);
    const Drivers drivers(now);
    endLoansOfStrips(drivers);
    if (node)
        returnMovedValues(table, drivers, *node, performance);
    returnLentValues(drivers, staying);
    if (entered.empty() && former.controls().empty())
        lendToNewMappings(table, former, true);

    std::vector<Restoring> restored;
    for (const auto& control : table.controls()) {
        auto restoring = restoringOf(*control, m_parts.expressionPedals(), *node, entered, before.empty());
        for (const auto& record : control->records) {
            const bool isHeld = std::ranges::count(m_heldSwitches, &record, &Place::record) > 0;
            // A loop that was started in the verse goes on in the chorus, though both have a button for it.
            if (restoring && (isHeld || playsIn(m_formerStrips, record)))
                restoring->savedIn[control->indexOf(record)] = nullptr;
        }
        if (restoring)
            restored.push_back(std::move(*restoring));
    }
    for (const auto& [control, behavior, savedIn, savedFor] : restored) {
        for (const auto& record : control->records) {
            if (!savedIn[control->indexOf(record)])
                continue;
            for (const auto& driver : drivers.of(record.target)) {
                if (contains(staying, driver.owner))
                    lend(driver.owner, record.target, record.parameter->currentValueToSave());
            }
            lendFromStrip(record.target, drivers);
        }
    }
    if (entered.size() > 1) {
        for (const auto& [owner, target, value] : takeLoans(restored, drivers, entered))
            lend(owner, target, value);
    }
    // An organ of the concert gets its drawbars back after a patch that has used them for a registration of its own.
    std::unordered_set<Target, Target::Hash> drivenByLeft;
    for (const auto& control : former.controls()) {
        for (const auto& record : control->records) {
            if (record.target.kind == Target::Kind::Channel && !contains(now, control->owner))
                drivenByLeft.insert(record.target);
        }
    }
    for (const auto& control : table.controls()) {
        if (contains(entered, control->owner))
            continue;
        for (const auto& record : control->records) {
            if (!drivenByLeft.contains(record.target) || !canBeRestored(record))
                continue;
            if (const int32_t value = record.parameter->currentValueToSave(); value >= 0)
                restoreValue(*control, record, value);
        }
    }
    // Controls that match their hardware come last, as other controls have saved values for the same targets.
    std::ranges::stable_partition(
        restored, [](const Restoring& each) { return each.behavior != PatchChangeBehavior::MatchHardware; });
    for (const auto& [control, behavior, savedIn, savedFor] : restored) {
        if (behavior == PatchChangeBehavior::MatchHardware)
            matchHardware(*control, savedIn);
        else
            restoreSavedValues(*control, savedIn);
    }
    restoreOverridden(table, drivers, entered);
    for (const auto& control : table.controls()) {
        if (!contains(entered, control->owner) && wasMovedElsewhere(*control, former)
            && behaviorOf(*node, control->identity, isMovedPedal(*control, m_parts.expressionPedals())).first
                == PatchChangeBehavior::MatchHardware)
            matchHardware(*control, drivenByOwner(*control, table));
    }
    for (const auto& [control, record] : m_heldSwitches)
        send(*record, record->output(control->state->held), control->controller, record->output(0));
}

void MappingEngine::restoreOverridden(const Table& table, const Drivers& drivers, const Nodes& entered)
{
    for (const auto& [target, all] : drivers.all()) {
        const auto& [owner, identity, parameter] = all.front();
        const auto record = recordOf(all.front(), target);
        const auto* control = table.controlWithIdentity(identity);
        const bool isOverridden = control && control->owner != owner;
        if (!isOverridden || !contains(entered, owner) || !canBeRestored(record) || isButtonOfLoop(record)
            || parameter->savedValue() < 0 || !returnsToSaved(*owner, identity))
            continue;
        for (const auto& around : all | std::views::drop(1)) {
            const int32_t saved = contains(entered, around.owner) ? around.parameter->savedValue() : -1;
            lend(around.owner, target, saved < 0 ? around.parameter->currentValueToSave() : saved);
        }
        lendFromStrip(target, drivers);
        giveBack(target, [&] { send(record, parameter->savedValue(), std::nullopt); });
    }
}

void MappingEngine::lend(const std::shared_ptr<WsNodeEngine>& owner, const Target& target, int32_t value)
{
    m_lentValues.update([&](LentValues& values) {
        auto& lent = values[target];
        if (std::ranges::none_of(lent, [&](const auto& each) { return each.owner.lock() == owner; }))
            lent.push_back({owner, value});
    });
}

void MappingEngine::keepForOthers(const WsParameterMapping& mapping, int32_t value)
{
    m_keptValues.update([&](KeptValues& kept) { kept[Target::of(mapping)] = value; });
}

void MappingEngine::lendToNewMappings(const Table& table, const Table& former, bool isReopened)
{
    std::optional<Drivers> drivers;
    if (!m_loansOfStrips.empty())
        endLoansOfStrips(drivers.emplace(existing(m_enteredNodes)));
    for (const auto& control : table.controls()) {
        if (!control->owner)
            continue;
        const auto* before = former.controlWithIdentity(control->identity);
        const bool isSame = before && before->owner == control->owner;
        std::optional<std::vector<Inherited>> around;
        for (const auto& record : control->records) {
            // A song or loop that is stopped here must not start by itself in the next patch.
            if (record.target.kind != Target::Kind::Parameter || !canBeRestored(record) || isButtonOfLoop(record)
                || (isSame && drives(*before, record.target)))
                continue;
            if (behaviorOf(*control->owner, control->identity, false).first == PatchChangeBehavior::Keep)
                break;
            if (!around)
                around = mappingsAround(*control);
            if (sourceOf(*control, record, *around).owner != control->owner)
                continue;
            if (!drivers)
                drivers.emplace(existing(m_enteredNodes));
            const auto kept = m_keptValues.update([&](KeptValues& all) {
                const auto found = all.extract(record.target);
                return found ? std::optional(found.mapped()) : std::nullopt;
            });
            for (const auto& [owner, identity, parameter] : drivers->of(record.target)) {
                if (!isInside(control->owner, owner))
                    continue;
                const int32_t saved = isReopened ? parameter->savedValue() : -1;
                lend(owner, record.target, saved < 0 ? kept.value_or(parameter->currentValueToSave()) : saved);
                if (!isReopened)
                    break;
            }
            lendFromStrip(record.target, *drivers, kept);
        }
    }
}

MappingEngine::LentValue MappingEngine::lentBy(const WsParameterMapping& mapping)
{
    const auto all = m_lentValues.update([target = Target::of(mapping)](const LentValues& values) {
        const auto found = values.find(target);
        return found == values.end() ? std::vector<LentValue>() : found->second;
    });
    const auto isOfOwner = [&](const LentValue& lent) {
        const auto owner = lent.owner.lock();
        const auto mappings = owner ? owner->parameterMappingMap() : nullptr;
        return mappings && std::ranges::any_of(mappings->allKeys(), [&](const Key& identity) {
            const auto ofControl = objectsIn<WsMapping>(mappings->objectsForKey(identity));
            return std::ranges::any_of(
                ofControl, [&](const auto& each) { return each->parameterMapping().get() == &mapping; });
        });
    };
    const auto lent = std::ranges::find_if(all, isOfOwner);
    return lent == all.end() ? LentValue() : *lent;
}

std::optional<int32_t> MappingEngine::lentValueOf(const WsParameterMapping& mapping)
{
    const auto lent = lentBy(mapping);
    return lent.owner.expired() ? std::nullopt : std::optional(lent.value);
}

bool MappingEngine::changeLentValue(const WsParameterMapping& mapping, int32_t value, bool isForAll)
{
    const auto owner = lentBy(mapping).owner.lock();
    if (!owner)
        return true;
    const auto target = Target::of(mapping);
    if (!isForAll) {
        Nodes played;
        for (auto node = m_engine.currentNode(); node; node = node->parent())
            played.push_back(node);
        const Drivers drivers(played);
        const auto& all = drivers.of(target);
        if (!all.empty() && all.front().owner != owner)
            return false;
    }
    m_lentValues.update([&](LentValues& values) {
        for (auto& lent : values[target]) {
            if (lent.owner.lock() == owner)
                lent.value = value;
        }
    });
    return true;
}

bool MappingEngine::isExpressionSetByPedal(int32_t strip) const
{
    const int32_t expression = PnOwnExpression(m_engine.corvinaConfiguration().pelionDocument(), strip);
    const auto current = table();
    return std::ranges::any_of(current->controls(), [&](const auto& control) {
        const auto pedal =
            control->controller ? m_parts.expressionPedals().positionOf(*control->controller) : std::nullopt;
        return pedal && std::ranges::any_of(control->records, [&](const Record& record) {
            return record.target.isExpressionOfStrip() && record.target.destination.strip == strip
                && record.output(Position(*pedal)) == expression;
        });
    });
}

void MappingEngine::returnLentValues(const Drivers& drivers, const Nodes& staying)
{
    std::vector<std::pair<Record, int32_t>> returned;
    m_lentValues.update([&](LentValues& values) {
        for (auto& [target, all] : values) {
            const auto& current = drivers.of(target);
            std::erase_if(all, [&](const LentValue& lent) {
                const auto owner = lent.owner.lock();
                if (!contains(staying, owner))
                    return true;  // the set restores its saved values when it is entered again
                if (current.empty() || current.front().owner != owner)
                    return false;
                // A song or loop that the patch has started or stopped neither ends nor begins with the next one.
                if (!isButtonOfLoop(*current.front().parameter))
                    returned.emplace_back(recordOf(current.front(), target), lent.value);
                return true;
            });
        }
        std::erase_if(values, [](const auto& each) { return each.second.empty(); });
    });
    for (const auto& [record, value] : returned) {
        lendFromStrip(record.target, drivers);
        giveBack(record.target, [&] { send(record, value, std::nullopt); });
    }
}

void MappingEngine::leaveMovedValues(WsNodeEngine& left) const
{
    if (!left.parent())  // the concert, which is closed
        return;
    const auto mappings = left.parameterMappingMap();
    const auto returns = [&](const Key& identity) {
        return returnsToSaved(left, identity) && mappings->ownerForEffectiveObjectForKey(identity).get() == &left;
    };
    for (const auto& identity : mappings->allKeys()) {
        std::optional<bool> isReturned;  // found out only for a control that has moved a value
        for (const auto& mapping : objectsIn<WsMapping>(mappings->objectsForKey(identity))) {
            const auto parameter = mapping->parameterMapping();
            if (!parameter || !parameter->hasSavedValue() || parameter->currentValueToSave() == parameter->savedValue())
                continue;
            const auto target = Target::of(*parameter);
            // Plug-ins go on as they are, such as a looper that plays.
            if (target.kind != Target::Kind::Parameter || target.slot >= 0 || !isAtHome(left, *parameter))
                continue;
            if (!isReturned)
                isReturned = returns(identity);
            if (!*isReturned)
                break;
            const auto event = target.event(parameter->savedValue());
            const bool isExact = event.isInternal() || target.index == kPnVolume;
            PnStripReturnLater(m_engine.corvinaConfiguration().pelionDocument(), target.destination.strip, target.index,
                isExact ? event.value : event.value7());
        }
    }
}

void MappingEngine::returnMovedValues(
    const Table& table, const Drivers& drivers, const WsNodeEngine& node, const Performance* performance)
{
    const auto project = m_engine.corvinaConfiguration().pelionDocument();
    for (const auto& channel : node.effectiveChannelEngines()) {
        const int32_t strip = channel->instID;
        for (const auto& [index, value] : PnStripTakeReturns(project, strip)) {
            const Target target {Target::Kind::Parameter, {.strip = strip}, -1, midi::SetParameter, -1, index};
            const auto& controls = table.controls();
            const bool isDriven =
                std::ranges::any_of(controls, [&](const auto& control) { return drives(*control, target); });
            // Then the value returns where the pedal does something else.
            const bool playsOn = performance && target.isExpressionOfStrip()
                && playsOnFromPedal(strip, PnStripGetParam(project, strip, -1, kPnExpression), table, *performance,
                    m_parts.expressionPedals());
            if (!isDriven && !playsOn) {
                giveBack(target, [&] { m_outputs.send(target.destination, target.event(value), target.slot, {}); });
            } else if (!isDriven || isLentByStrip(target, drivers)) {
                PnStripReturnLater(project, strip, index, value);
                lendFromStrip(target, drivers);
            }
        }
    }
}

void MappingEngine::lendFromStrip(const Target& target, const Drivers& drivers, std::optional<int32_t> own)
{
    if (!isLentByStrip(target, drivers))
        return;
    PnStripLend(m_engine.corvinaConfiguration().pelionDocument(), target.destination.strip, target.index, own);
    m_loansOfStrips.insert(target);
}

void MappingEngine::endLoansOfStrips(const Drivers& drivers)
{
    std::erase_if(m_loansOfStrips, [&](const Target& target) {
        if (isLentByStrip(target, drivers))
            return false;
        PnStripEndLoan(m_engine.corvinaConfiguration().pelionDocument(), target.destination.strip, target.index);
        return true;
    });
}

void MappingEngine::giveBack(const Target& target, const std::function<void()>& send)
{
    if (!target.isExpressionOfStrip())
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

void MappingEngine::returnExpressions(const Table& table, const Table& former)
{
    const auto isMapped = [&](const Target& target) {
        return std::ranges::any_of(table.controls(), [&](const auto& control) { return drives(*control, target); });
    };
    for (const auto& control : former.controls()) {
        const auto* now = table.controlWithIdentity(control->identity);
        const bool hasOtherTask = now && !now->passesToParts();
        if (!hasOtherTask || !control->controller || !isMovedPedal(*control, m_parts.expressionPedals()))
            continue;
        for (const auto& record : control->records) {
            if (!record.target.isExpressionOfStrip() || isMapped(record.target))
                continue;
            const int32_t saved = record.parameter->savedValue();
            giveBack(record.target, [&] {
                m_outputs.send(record.target.destination, record.target.event(saved < 0 ? record.maxLongValue : saved),
                    record.target.slot, {});
            });
        }
    }
}

void MappingEngine::matchHardware(const Control& control, const SavedIn& savedIn)
{
    // A pedal whose cable is loose still stands where it was left.
    const auto pedal = control.controller ? m_parts.expressionPedals().positionOf(*control.controller) : std::nullopt;
    const Position hardware = pedal ? Position(*pedal) : control.state->hardware.load();
    const auto type = control.type();
    if (hardware < 0 || (type != WsController::Absolute && type != WsController::ButtonAlternate))
        return;
    control.state->position = hardware;
    control.eachRecord({.position = hardware}, [&](const Record& record, Position position) {
        if (!savedIn[control.indexOf(record)])
            return;
        record.setInput(control.controller, position);
        giveBack(record.target, [&] { restoreValue(control, record, record.output(position)); });
    });
}

void MappingEngine::restoreSavedValues(const Control& control, const SavedIn& savedIn)
{
    control.state->leaveHardware();
    for (const auto& record : control.records) {
        const auto& source = savedIn[control.indexOf(record)];
        if (!source)
            continue;
        // When its patch comes back, a song is at its beginning, wherever it was stopped before.
        auto* song = playOfSong(record);
        if (song) {
            Target start = record.target;
            start.index = LoopPlugIn::ReturnToStart;
            m_outputs.send(start.destination, start.event(1), start.slot, {});
        }
        int32_t value = source->savedValue();
        if (value > record.maxLongValue)
            value = -1;
        if (value < 0) {
            if (auto* message = dynamic_cast<WsDirectToChannelMIDIParameterMapping*>(record.parameter.get())) {
                message->restoreExpression();
                // Another patch may have sent its own value to the instrument.
                value = message->currentValueToSave();
            }
        }
        if (value < 0)
            continue;
        if (song && value > 0)
            song->setWasSwitchedOff(false);
        giveBack(record.target, [&] { restoreValue(control, record, value); });
    }
}

void MappingEngine::restoreValue(const Control& control, const Record& record, int32_t value)
{
    const auto* ofPlugIn = dynamic_cast<const WsPlugInParameterMapping*>(record.parameter.get());
    if (value > 0 && ofPlugIn && ofPlugIn->isRecordOfLooper())
        return;
    if (!record.target.isMessage()) {
        // Controllers 7 and 10 have 7 bits, and must not round off what a fader has set.
        if (record.target.status != midi::ControlChange || record.parameter->longValue() != value)
            send(record, value, control.controller);
        return;
    }
    const auto held = heldValue(control, record);
    record.rememberSentValue(held.value_or(value));
    // A released button must not undo what a knob has sent as the same message, so the knob's comes last.
    const auto place = held ? m_restoredMessages.begin() : m_restoredMessages.end();
    m_restoredMessages.insert(place, {{&control, &record}, value});
}

void MappingEngine::repeatMessage(const Control& control, const Control* before, const Record& record)
{
    const auto* message = dynamic_cast<WsDirectToChannelMIDIParameterMapping*>(record.parameter.get());
    const bool isNewTarget = !before || !drives(*before, record.target);
    if (message && record.target.isMessage() && isNewTarget && message->currentValueToSave() >= 0)
        m_restoredMessages.push_back({{&control, &record}, message->currentValueToSave()});
}

void MappingEngine::sendRestoredMessages()
{
    std::ranges::stable_sort(
        m_restoredMessages, {}, [](const auto& message) { return setupOrder(message.first.record->target.event(0)); });
    size_t room = mostOutsideValues;
    for (const auto& [place, value] : std::exchange(m_restoredMessages, {})) {
        const auto& [control, record] = place;
        const bool isOutside = record->target.destination.strip < 0;
        if (isOutside && room == 0)
            continue;
        room -= isOutside ? 1 : 0;
        // A pedal may have come up since its patch was entered.
        const auto held = heldValue(*control, *record);
        send(*record, held.value_or(value), held ? holderOf(*control) : control->controller);
    }
    // The MIDI thread switches them back when the button comes up, or at once if it has come up since.
    for (const auto& [control, record] : std::exchange(m_heldSwitches, {}))
        m_player.sendSoon(record->target, record->output(control->state->held), holderOf(*control), record->output(0));
}
