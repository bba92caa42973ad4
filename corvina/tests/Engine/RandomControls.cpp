// Moves the faders, knobs and buttons of a stage at random while patches change, and holds what is heard and shown
// against a plain model. A failure prints the steps that it needs.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=10000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomControls.cpp
#include <QString>
#include <map>
#include <random>

#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Engine/RandomShows.h"
#include "corvina/tests/Mixer/SavedConcert.h"

namespace {

using namespace mapping;
using enum WsController::Type;

// A control goes by its index in this table throughout: in Drive::control, in the arrays of the
// model and in m_controls. The number and the type are what the concert learns in findParts() and
// what moveHardware() plays.
constexpr struct {
    const char* name;
    int number;
    int32_t type;
    bool picksUp = false;
} hardware[] = {{"fader", 20, Absolute}, {"pick-up fader", 21, Absolute, true}, {"endless knob", 22, Relative2C},
    {"pedal", 23, ButtonMomentary}, {"foot switch", 24, ButtonSingle}, {"latching switch", 25, ButtonAlternate}};
constexpr int hardwareCount = std::size(hardware);

// ---- The model. Values and positions are from 0 to 1, and nodes are numbered from the concert on.

struct Value {
    int strip = 0;
    bool isMute = false;  // otherwise the volume
    // Orders by strip and then by isMute, so that a value can be the key of a map and be compared
    // with ==.
    auto operator<=>(const Value&) const = default;

    int parameter() const { return isMute ? kPnMute : kPnVolume; }
    // What the program holds at the level 1. A volume of 64 is 64 << 24 there, and 64 / 127 here.
    // 127 << 24 is 2130706432, which still fits into an int.
    int highest() const { return isMute ? 1 : 127 << 24; }
};

// A mapping. Its node has a value of its own while it is entered, and begins with the saved one.
struct Drive {
    int node = 0, control = 0;
    Value value {};
    // Such a drive always mutes, and map() leaves its range at 0 to 1 and its saved value at 0.
    bool isHeld = false;       // while the pedal is down
    double low = 0, high = 1;  // low > high: inverted
    // Both are levels, not positions, so an inverted range does not change what they mean.
    double saved = 0, now = 0;

    // With an inverted range from 100 / 127 to 20 / 127, the position 0.25 gives the level 80 /
    // 127.
    double at(double position) const { return std::lerp(low, high, position); }
    // The way back: for the same range, (80 - 100) / (20 - 100) is 0.25 again. The mixer or
    // another mapping can set a level outside the range, which then stands at the nearer end. low
    // must differ from high, or this divides by zero.
    double positionOf(double level) const { return std::clamp((level - low) / (high - low), 0.0, 1.0); }
};

// Holds no heard or shown value. Both are worked out from the mappings, the entered nodes and the
// pedals that are down whenever they are asked for, so a change has to be made in one place.
struct Model {
    // driving() and drivenBy() return pointers into this vector, so nothing may be added while
    // such a result is in use. Mappings are added while the Show is set up, before any step is
    // played.
    std::vector<Drive> drives;
    // Counts for a value that no entered node drives and that has no mapping at the strip's own
    // node.
    std::map<Value, double> own;  // what the mixer has set
    std::map<Value, int> homes;   // the node of the strip
    std::vector<int> entered;     // the innermost first
    // Empty until the control is first moved, and again after it was unplugged or the concert was
    // opened again.
    std::array<std::optional<double>, hardwareCount> hardwareAt {};
    // isPickedUp matters for controls with picksUp, and isDown becomes true for the pedal alone.
    std::array<bool, hardwareCount> isPickedUp {}, isDown {};

    // The innermost first.
    std::vector<Drive*> driving(const Value& value)
    {
        std::vector<Drive*> found;
        // The nodes are the outer loop, so that the first one found belongs to the innermost node.
        // heard() and set() rely on this. Within a node there is at most one, as map() refuses a
        // second mapping of the same value.
        for (const int node : entered)
            for (auto& drive : drives)
                if (drive.node == node && drive.value == value)
                    found.push_back(&drive);
        return found;
    }
    // The mappings in force.
    std::vector<Drive*> drivenBy(int control)
    {
        std::vector<Drive*> found;
        // The innermost node that maps the control hides the mappings of the nodes around it, but
        // all those of that one node count. If the patch maps the fader to two strips and the
        // concert maps it to a third, the fader moves the two.
        for (const int node : entered)
            for (auto& drive : drives)
                if (drive.control == control && drive.node == node && (found.empty() || found[0]->node == node))
                    found.push_back(&drive);
        return found;
    }
    // Null if the strip's own node does not map the value. That node need not be entered: a patch
    // can play the strip through an alias.
    const Drive* atHome(const Value& value)
    {
        const auto isAtHome = [&](const Drive& drive) { return drive.node == homes[value] && drive.value == value; };
        const auto found = std::ranges::find_if(drives, isAtHome);
        return found == drives.end() ? nullptr : &*found;
    }
    double heard(const Value& value)
    {
        // A pedal that is down comes before all else. Its range is 0 to 1, so at(1) means muted.
        for (int control = 0; control < hardwareCount; ++control)
            for (const auto* drive : drivenBy(control))
                if (isDown[control] && drive->isHeld && drive->value == value)
                    return drive->at(1);
        // Of several entered mappings of a value, the innermost one is heard.
        if (const auto all = driving(value); !all.empty())
            return all[0]->now;
        // Without an entered mapping, the strip stands where its own node has saved it, and only
        // without such a mapping where the mixer has put it.
        const auto* drive = atHome(value);
        return drive ? drive->saved : own[value];
    }
    // Takes the first mapping in force for the whole control. There must be one, so callers look
    // at drivenBy() first.
    double shown(int control) { return drivenBy(control)[0]->positionOf(heard(drivenBy(control)[0]->value)); }

    void set(Drive& drive, double level)
    {
        // The drive must be at an entered node, or driving() may be empty. If an outer node's
        // control moves the value, the innermost drive has to take the level too, because heard()
        // reads that one.
        drive.now = driving(drive.value)[0]->now = level;
        // The value has moved away from under the controls that show it, so they have to pick it
        // up again. This includes the control that is just being turned, which is why turn() sets
        // its own flag afterwards.
        for (int control = 0; control < hardwareCount; ++control)
            if (const auto driven = drivenBy(control); !driven.empty() && driven[0]->value == drive.value)
                isPickedUp[control] = false;
    }
    void moveTo(int control, double position)
    {
        // A held drive goes back to 0 whatever the position is. That it mutes while the pedal is
        // down comes from isDown, in heard().
        for (auto* drive : drivenBy(control))
            set(*drive, drive->at(drive->isHeld ? 0 : position));
    }
    void turn(int control, double position)
    {
        // The position is kept even if the patch does not use the control, so that a later patch
        // knows where it stands. On the first move, before is the position itself, and the way
        // that the control has gone is a single point.
        const double before = std::exchange(hardwareAt[control], position).value_or(position);
        if (drivenBy(control).empty())
            return;
        // Half a step of a control that has 127 steps.
        constexpr double near = 0.5 / 127;
        // True if the way from before to position touches the shown value. With 64 shown, a move
        // from 60 to 63 ends below 63.5 and does not pass, while a move from 60 to 64 does.
        const bool passes =
            std::min(before, position) <= shown(control) + near && shown(control) - near <= std::max(before, position);
        const bool isHeard = !hardware[control].picksUp || isPickedUp[control] || passes;
        if (isHeard)
            moveTo(control, position);
        // Has to come after moveTo(), in which set() clears the flag. Once picked up, the control
        // stays so until the value is moved by something else or a patch is entered.
        isPickedUp[control] = isHeard;
    }
    void press(int control)
    {
        // The other buttons do not stay down in the model: they count with the press, and their
        // release means nothing.
        isDown[control] = hardware[control].type == ButtonMomentary;
        // Flips the position, not the level, so an inverted mute goes the right way too. For a
        // pedal the position does not matter.
        if (!drivenBy(control).empty())
            moveTo(control, shown(control) < 0.5 ? 1 : 0);
    }
    void enter(const std::vector<int>& nodes)
    {
        const auto before = std::exchange(entered, nodes);
        // Nodes that stay entered, such as the concert, keep what is heard now. The others begin
        // with what was saved. Those that are not entered either way are reset as well, which
        // shows nowhere before they are entered.
        for (auto& drive : drives)
            if (std::ranges::count(before, drive.node) == 0)
                drive.now = drive.saved;
        isPickedUp = {};
        for (int control = 0; control < hardwareCount; ++control)
            if (isDown[control])
                moveTo(control, 0);
    }
    void edit(const Value& value, double level)
    {
        // A change in the mixer also goes into the saved value of the innermost mapping, so it is
        // still there when the patch is entered again.
        if (const auto all = driving(value); !all.empty())
            set(*all[0], all[0]->saved = level);
        else
            own[value] = level;
    }
    void save()
    {
        // Mappings of other patches keep their saved values, as what they last had is not heard
        // now.
        for (auto& drive : drives)
            if (std::ranges::count(entered, drive.node) > 0)
                drive.saved = drive.now;
    }
};

// ---- The program

class Show {
public:
    explicit Show(const std::vector<ShowStep>& steps)
    {
        const auto concert = m_program->document.concert();
        const auto set = ::make<WsSet>(&m_program->document);
        set->setName("Set");
        concert->addSet(set);
        for (const char* name : {"Verse", "Chorus"})
            set->addPatch(WsPatch::patchWithNameAndDocument(name, &m_program->document));
        m_program->addPatch("Other");
        // One strip in the concert, one in the set and one in a patch, so that values are shared
        // by all patches, by some, or reached through an alias.
        for (const auto& home : WsNodes {concert, set, set->childAtIndex(0)})
            m_program->add(WsChannelType::Instrument, home);
        // The identities are made once and outlive the concert. After it was opened again,
        // findParts() enters the same ones into the new document.
        for (int control = 0; control < hardwareCount; ++control)
            m_controls.push_back(std::make_shared<WsPluginIdentity>());
        // Fills m_nodes and m_strips, which the model's numbers refer to. The loop below and map()
        // need them.
        findParts();
        for (int strip = 0; strip < m_strips.size(); ++strip) {
            for (const bool isMute : {false, true}) {
                const Value value {strip, isMute};
                // Read before there is any mapping, so this is what the mixer itself has.
                m_model.own[value] = heard(value);
                m_model.homes[value] = int(m_nodes.indexOf(m_strips[strip]->parent()));
            }
        }
        // Copies the dice, so that the steps stay as they are and give the same show when they are
        // played again. Steps that are not for the setup are passed over here.
        for (auto [dice, isSetup] : steps)
            if (isSetup)
                map(dice);
        // Comes after the mappings. No node is entered before, so all mappings begin with their
        // saved values.
        goTo(1);
    }

    void act(Dice dice)
    {
        m_program->pause();
        // Thrown before the action is chosen, and also for actions that have no use for it.
        const int control = dice.below(hardwareCount);
        switch (dice.below(15)) {
        case 0:
        case 1:
        case 2:
        case 3: changePatch(dice); break;
        case 4:
        case 5: moveOnScreen(control, dice); break;
        case 6: editStrip(dice); break;
        case 7: save(); break;
        // Three times in four through the layout, otherwise opened again.
        case 8: dice.below(4) ? goThroughLayout() : reopen(); break;
        case 9: unplug(); break;
        default: moveHardware(control, dice);
        }
        settle();
    }

    // Returns what is not as in the model, or "".
    QString fault()
    {
        QString fault;
        const auto compare = [&](const QString& what, double now, double expected) {
            // 0.02 is about two and a half steps of 127, which leaves room for rounding on both
            // sides. The message counts in steps, so a mute is 0 or 127 there.
            if (std::abs(now - expected) > 0.02)
                fault += QStringLiteral("%1 is %2, not %3\n").arg(what).arg(now * 127).arg(expected * 127);
        };
        if (m_isCarried)  // not before the pedal comes up
            return fault;
        // Strips that the patch does not play are left out.
        for (const auto& [value, home] : m_model.homes)
            if (channelIn(m_node, value.strip))
                compare(describe(value), heard(value), m_model.heard(value));
        for (int control = 0; control < hardwareCount; ++control) {
            const auto driven = m_model.drivenBy(control);
            if (driven.empty())
                continue;
            // The screen is read from the innermost node that maps the control, and there from the
            // first mapping, as in Model::shown().
            const auto mapping = m_nodes[driven[0]->node]->parameterMappingsForPluginIdentity(m_controls[control])[0];
            // A mute is on or off in the model, so a position between is rounded before it is
            // compared.
            const double shown = mapping->parameterMapping()->inputFloatValue();
            compare(QStringLiteral("The %1 on the screen").arg(hardware[control].name),
                driven[0]->value.isMute ? std::round(shown) : shown, m_model.shown(control));
        }
        return fault;
    }

    const QString& log() const { return m_log; }

private:
    static QString describe(const Value& value)
    {
        return QStringLiteral("%1 of strip %2").arg(value.isMute ? "mute" : "volume").arg(value.strip);
    }
    void note(const QString& step) { m_log += step + ", "; }

    // ---- The concert

    // After it was made or opened.
    void findParts()
    {
        // A newly opened concert has new objects. The model keeps numbers alone, so it stays valid
        // as long as nodes and strips come in the same order as before.
        m_nodes = m_program->document.concert()->allNodes();
        m_strips.clear();
        for (const auto& node : m_nodes)
            for (const auto& channel : node->channels())
                if (channel->type() == WsChannelType::Instrument && channel->originalChannel() == channel)
                    m_strips << channel;
        const auto setup = m_program->document.hardwareSetup();
        for (int control = 0; control < hardwareCount; ++control) {
            const auto& [name, number, type, picksUp] = hardware[control];
            setup->addPluginIdentity(m_controls[control]);
            setup->setPluginIdentityForController(
                m_controls[control], WsController(WsMIDIPortReference::all(), 0, number, type));
        }
        m_program->engine->mappingEngine().keepValuesOf(nullptr);
    }
    // The strip or its alias, if the node plays it.
    std::shared_ptr<WsAbstractChannel> channelIn(int node, int strip) const
    {
        // Goes from the node outwards, so the channel of the innermost node is found first.
        for (auto each = m_nodes[node]; each; each = each->parent())
            for (const auto& channel : each->channels())
                if (channel->originalChannel() == m_strips[strip])
                    return channel;
        return nullptr;
    }
    double heard(const Value& value) const
    {
        // Made a double before the division, which would otherwise give 0 for nearly all volumes.
        return double(m_strips[value.strip]->parameter(value.parameter())) / value.highest();
    }
    void map(Dice& dice)
    {
        // Braces are evaluated from left to right, so the node is thrown before the control.
        Drive drive {.node = dice.below(m_nodes.size()), .control = dice.below(hardwareCount)};
        const auto& [name, number, type, picksUp] = hardware[drive.control];
        drive.isHeld = type == ButtonMomentary;
        drive.value = {dice.below(m_strips.size()), drive.isHeld || (type < Absolute && dice.below(3) > 0)};
        // Refuses a second mapping of a value if one of the two is a pedal's, if both are at one
        // node, or if the same control has it at a node around or inside. A fader in the concert
        // and a knob in a patch may share a volume, which is what set() and heard() have to get
        // right.
        const bool isTaken = std::ranges::any_of(m_model.drives, [&](const Drive& other) {
            const bool isAround = m_nodes[drive.node]->isDescendantOfNode(*m_nodes[other.node])
                || m_nodes[other.node]->isDescendantOfNode(*m_nodes[drive.node]);
            return other.value == drive.value
                && (other.isHeld != drive.isHeld || other.node == drive.node
                    || (isAround && other.control == drive.control));  // which would be the same mapping
        });
        // Only a patch is given an alias of a strip that it does not play yet.
        if (isTaken || (!channelIn(drive.node, drive.value.strip) && !m_nodes[drive.node]->isPatch()))
            return;
        if (!channelIn(drive.node, drive.value.strip))
            m_nodes[drive.node]->addChannelInteractively(
                WsChannelAlias::aliasOfChannel(m_strips[drive.value.strip]), false);

        const auto& identity = m_controls[drive.control];
        m_nodes[drive.node]->engineNode()->parameterMappingMap()->setOverrideForKey(true, identity);
        const auto mapping = addMapping(
            *m_nodes[drive.node], identity, valueOf(channelIn(drive.node, drive.value.strip), drive.value.parameter()));
        mapping->setMomentaryType(drive.isHeld);
        if (!drive.value.isMute && dice.below(4) == 0) {
            // The casts below may lose a fraction of the raw value, far less than fault() tells
            // apart.
            std::tie(drive.low, drive.high) = std::pair(20 / 127.0, 100 / 127.0);
            mapping->setRangeLow(int(drive.low * drive.value.highest()));
            mapping->setRangeHigh(int(drive.high * drive.value.highest()));
        }
        if (!drive.isHeld && dice.below(4) == 0) {
            // The program keeps its range and gets a flag. The model has no flag and swaps the
            // ends instead, so 20 to 100 becomes 100 to 20.
            std::swap(drive.low, drive.high);
            mapping->setRangeIsFlipped(true);
        }
        if (picksUp)
            MappedConcert::choose(*m_nodes[drive.node], identity, "controllerBehavior", ControllerBehavior::PickUp);
        // The positions are 3, 14 and so on up to 124, so none is at an end. In a range from 20 to
        // 100, the position 58 gives a level of about 56.5. A pedal's drive keeps 0.
        if (!drive.isHeld)  // no button stands in the middle
            drive.saved = drive.value.isMute ? dice.below(2) : drive.at((3 + 11 * dice.below(12)) / 127.0);
        const auto saved = int32_t(std::lround(drive.saved * drive.value.highest()));
        mapping->setSavedValue(saved);
        // At the strip's own node, the strip itself is set as well, since Model::heard() expects
        // the saved level even where that node is not entered.
        if (m_model.homes[drive.value] == drive.node)
            PnStripSetParam(m_program->document.pelionDocument(), m_strips[drive.value.strip]->instID(), -1,
                drive.value.parameter(), saved);
        m_model.drives.push_back(drive);
        m_log += QStringLiteral("%1 in %2: %3 from %4 to %5, saved at %6\n")
                     .arg(name, m_nodes[drive.node]->name(), describe(drive.value))
                     .arg(drive.low * 127)
                     .arg(drive.high * 127)
                     .arg(drive.saved * 127);
    }

    // ---- What the musician does

    void goTo(int node)
    {
        m_node = node;
        m_program->changeTo(m_nodes[node]);
        std::vector<int> entered;
        // From the node out to the concert, which is the order that Model::entered needs.
        for (auto each = m_nodes[node]; each; each = each->parent())
            entered.push_back(int(m_nodes.indexOf(each)));
        m_model.enter(entered);
        // With a pedal still down, fault() compares nothing until it comes up or is unplugged.
        m_isCarried = std::ranges::count(m_model.isDown, true) > 0;
        settle();
    }
    // Lets the program's threads do what they have to do, some time after the hand has left the controls.
    void settle()
    {
        m_program->deliver();
        m_program->engine->mappingEngine().handleReports();
        // A control that has moved did so long ago from now on, and 0 stays 0. This comes before
        // the document gets its turn below.
        for (const auto& control : m_program->engine->mappingEngine().table()->controls())
            control->state->movedAt = control->state->movedAt > 0 ? 1 : 0;
        m_program->engine->mainThreadDeliverInDocument(&m_program->document);
    }
    void changePatch(Dice& dice)
    {
        const int node = dice.below(m_nodes.size());
        // Such a step does nothing and is not noted.
        if (node == m_node || !m_nodes[node]->isPatch())
            return;
        note("to " + m_nodes[node]->name());
        goTo(node);
    }
    void moveHardware(int control, Dice& dice)
    {
        const auto& [name, number, type, picksUp] = hardware[control];
        const auto driven = m_model.drivenBy(control);
        // Notes the step before it is played. The log shows the step as a person would count it,
        // which for the endless knob is not the byte that is sent.
        const auto turn = [&](int value, int shown) {
            note(QStringLiteral("%1 %2").arg(name).arg(shown));
            m_program->turn(number, value);
        };
        if (type == Relative2C) {
            const int step = dice.below(2) ? 10 : -10;
            // The lower seven bits in two's complement: 10 is sent as 10, and -10 as 118.
            turn(step & 127, step);
            // The knob has no position of its own, so it moves on from what is shown and never has
            // to pick up.
            if (!driven.empty())
                m_model.moveTo(control, std::clamp(m_model.shown(control) + step / 127.0, 0.0, 1.0));
        } else if (type == Absolute || type == ButtonAlternate) {
            // Near its ends, a worn fader picks up early.
            const bool isOn = m_model.hardwareAt[control].value_or(0) > 0;
            const int value = type == Absolute ? 11 + dice.below(106) : isOn ? 0 : 127;
            turn(value, value);
            // The latching switch sets the position that it sends. It does not flip what is shown,
            // as press() does.
            m_model.turn(control, value / 127.0);
        } else if (m_model.isDown[control]) {
            turn(0, 0);
            // The pedal is the one control that is ever down, so nothing is carried any more once
            // it is up.
            m_model.isDown[control] = m_isCarried = false;
        } else {
            // The foot switch gets here each time, as it is never down in the model, and sends no
            // release.
            turn(127, 127);
            m_model.press(control);
        }
    }
    void moveOnScreen(int control, Dice& dice)
    {
        auto& engine = m_program->engine->mappingEngine();
        const auto onScreen = engine.controlOnScreen(m_controls[control]);
        // A pedal under the foot is not clicked on the screen at the same time.
        if (!onScreen || m_model.isDown[control])
            return;
        if (onScreen->isButton()) {
            note(QStringLiteral("click on the %1").arg(hardware[control].name));
            engine.moveOnScreen(*onScreen, press(*onScreen->state, top, onScreen->tellsRelease()));
            if (onScreen->tellsRelease())
                engine.moveOnScreen(*onScreen, release);
            // A click is a press and a release, so a pedal's mute is off again afterwards.
            m_model.press(control);
            m_model.isDown[control] = false;
        } else {
            const int value = dice.below(128);
            note(QStringLiteral("%1 on the screen to %2").arg(hardware[control].name).arg(value));
            engine.moveOnScreen(*onScreen, mapping::moveTo(*onScreen->state, Position(value)));
            // Not turn(): the screen needs no pick-up and does not move the hardware. set() makes
            // the hardware pick up again.
            m_model.moveTo(control, value / 127.0);
        }
    }
    void editStrip(Dice& dice)
    {
        const Value value {dice.below(m_strips.size()), dice.below(2) > 0};
        const auto channel = channelIn(m_node, value.strip);
        const int level = !value.isMute ? dice.below(128) : heard(value) > 0 ? 0 : 127;
        // The home's control would undo it.
        const bool lasts = !m_model.driving(value).empty() || !m_model.atHome(value);
        const bool hasPedal = std::ranges::any_of(
            m_model.drives, [&](const Drive& drive) { return drive.isHeld && drive.value == value; });
        // Also passes over a level that the strip already has, as there would be no change.
        if (!channel || !lasts || hasPedal || std::abs(heard(value) - level / 127.0) < 0.001)
            return;
        note(QStringLiteral("mixer: %1 to %2").arg(describe(value)).arg(level));
        // Ends what came before, and the call below ends the change itself, so that undoing takes
        // back this change alone.
        OpenConcert::endAction();
        value.isMute ? channel->setMuted(level > 0) : channel->setLongVolume(level << 24);
        OpenConcert::endAction();
        m_model.edit(value, level / 127.0);
        if (dice.below(3))
            return;
        note("undone and done again");
        // Undone and then done again, so the model stays as it is.
        for (const auto& change : {&UndoManager::undo, &UndoManager::redo}) {
            (m_program->undo.*change)();
            OpenConcert::endAction();
            m_program->rebuild();
            settle();
        }
    }
    void save()
    {
        note("saved");
        savedValues::saveAll(*m_nodes[m_node]);
        m_model.save();
    }
    void reopen()
    {
        if (std::ranges::count(m_model.isDown, true) > 0)
            return;
        // The model begins with its saved values again, so the file has to hold what is heard now.
        save();
        note("opened again");
        const auto saved = corvina_tests::save(m_program->document);
        m_program = std::make_unique<MappedConcert>();
        open(saved, m_program->document);
        findParts();
        // With no node entered before, Model::enter() sets all mappings to what was saved. goTo()
        // also needs the new nodes from findParts().
        m_model.entered = {};
        m_model.hardwareAt = {};
        goTo(m_node);
    }
    void goThroughLayout()
    {
        note("Layout and back");
        // The model is not told, as the way there and back must not change anything.
        m_program->changeTo(m_program->document.layoutProxyNode());
        settle();
        m_program->changeTo(m_nodes[m_node]);
    }
    void unplug()
    {
        note("unplugged");
        const Pass pass(m_program->reader);
        m_program->engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
        m_model.hardwareAt = {};
        // A pedal that was down no longer mutes, though no release was sent.
        m_model.isPickedUp = m_model.isDown = {};
        m_isCarried = false;
    }

    // A pointer, so that reopen() can put a new program in its place.
    std::unique_ptr<MappedConcert> m_program = std::make_unique<MappedConcert>();
    Model m_model;
    WsNodes m_nodes;
    WsChannels m_strips;
    std::vector<Key> m_controls;
    int m_node = 0;
    bool m_isCarried = false;  // a pedal has been down since the former patch
    QString m_log;
};

}  // namespace

// Each call makes a new program and a new model from the steps, so no play depends on the one
// before.
TEST(RandomControls, areHeardAndShownAsAModelSays)
{
    playShows(50, 60, 20, [](const auto& steps) { return Show(steps); });
}
