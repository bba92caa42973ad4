// Presses pedals, switches and pads at random while patches change, and holds a song, a loop and actions against a
// plain model: each press does once what its patch says, and a release ends only what its press has begun. A failure
// prints the steps that it needs.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=1000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomPresses.cpp
#include <QString>
#include <fstream>
#include <random>
#include <set>

#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Engine/RandomShows.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/AudioChunks.h"

namespace {

using namespace mapping;
using enum WsController::Type;

// The index in this table is the number of a control throughout: in drives, in Model::held, in
// m_controls and in m_isDown.
constexpr struct {
    const char* name;
    uint8_t status;
    int number;
    int32_t type;
} hardware[] = {{"pedal", midi::ControlChange, 20, ButtonMomentary},
    {"sustain pedal", midi::ControlChange, midi::Sustain, ButtonMomentary},
    {"soft pedal", midi::ControlChange, midi::SoftPedal, Absolute},  // a fader, unless it runs an action
    {"foot switch", midi::ControlChange, 21, ButtonSingle},
    {"latching switch", midi::ControlChange, 22, ButtonAlternate}, {"pad", midi::NoteOn, 60, WsController::Note}};
constexpr int hardwareCount = std::size(hardware);

// What a press can do.
enum What { Play, NextMarker, Return, Record, Loop, MasterMute, NextPatch, PreviousPatch, OnePatch, Tap };
// Must keep the order of What, whose values serve as indexes here. Switches have a state to set;
// the other things just happen once at a press.
constexpr struct {
    const char* name;
    int32_t index;
    int slot = -1;  // of the plug-in; -1 for actions
    bool isSwitch = false;
} things[] = {{"Play", Playback::Play, 0, true}, {"Next Marker", Playback::NextMarker, 0},
    {"Return to Start", Playback::ReturnToStart, 0}, {"Record", Loopback::Record, 1, true},
    {"Play of the loop", Loopback::Play, 1, true}, {"Master Mute", int32_t(WsAction::MasterMute), -1, true},
    {"Next Patch", int32_t(WsAction::NextPatch)}, {"Previous Patch", int32_t(WsAction::PreviousPatch)},
    {"Patch", int32_t(WsAction::CurrentProgramNumber)}, {"Tap Tempo", int32_t(WsAction::TapTempo)}};

// One mapping from a control to a thing. An ordinary switch has low off and high on, an inverted
// one the reverse, and one that is always on has both on.
struct Drive {
    int node = 0, control = 0;
    What what {};
    bool isHeld = false;            // while the button is down
    bool low = false, high = true;  // of a switch
    int patch = 0;                  // for OnePatch
    bool isSwitch() const { return things[what].isSwitch; }
    // Relies on NextPatch, PreviousPatch and OnePatch standing side by side in What.
    bool changesPatch() const { return what >= NextPatch && what <= OnePatch; }
};
using Drives = std::vector<Drive>;

// ---- The model

struct Model {
    // Nodes are numbers here, namely their index in Show::m_nodes, and controls are their index in
    // hardware.
    Drives drives;
    std::vector<int> parents;  // of each node; -1 for the concert
    std::vector<int> patches;
    std::set<std::pair<int, int>> overrides;  // node and control
    int node = 0;
    std::array<bool, std::size(things)> isOn {};
    bool hasLoop = false;
    int part = 0, taps = 0;
    std::array<Drives, hardwareCount> held {};

    // The outermost node with drives for the control counts, unless one inside overrides it.
    Drives drivenBy(int control) const
    {
        Drives found;
        // Climbs outwards and lets each node with drives replace what was found further in. If a
        // patch and the concert both drive the pedal, the concert wins; with an override in the
        // patch the climb stops there and the patch wins.
        for (int at = node; at >= 0; at = parents[size_t(at)]) {
            Drives own;
            std::ranges::copy_if(drives, std::back_inserter(own),
                [&](const Drive& drive) { return drive.node == at && drive.control == control; });
            if (own.empty())
                continue;
            found = own;
            if (overrides.contains({at, control}))
                break;
        }
        return found;
    }
    // Record and Loop pull on each other. Record on begins the first take; Loop on then ends it,
    // which makes the loop and plays it. Record on again records over the playing loop, and Loop
    // off now stops both.
    void set(What what, bool on)
    {
        const bool isFirstTake = isOn[Record] && !hasLoop;
        if (what == Record && on != isOn[Record]) {
            // Ending a take makes the loop and starts it. Beginning one starts the loop only if
            // there is one already.
            hasLoop = hasLoop || !on;
            isOn[Loop] = hasLoop;
        } else if (what == Loop && on && isFirstTake) {
            return set(Record, false);
        } else if (what == Loop) {
            // Loop off leaves a first take running, since there is no loop yet that could be
            // stopped, and Loop on without a loop stays off.
            isOn[Record] = isOn[Record] && (on || isFirstTake);
            on = on && hasLoop;
        }
        isOn[what] = on;
    }
    // `latched`: where a latching switch stands now. Returns the patch that follows.
    int press(int control, std::optional<bool> latched)
    {
        const auto driven = drivenBy(control);
        // One switch decides for all on the control, so that they move together. One that is held
        // or always on cannot decide, as its state does not tell which way to go.
        const auto first = std::ranges::find_if(
            driven, [](const Drive& drive) { return drive.isSwitch() && !drive.isHeld && drive.low != drive.high; });
        // If Play is on and is the first such switch, the press goes down, and a Master Mute on
        // the same control goes to its low value too, even if it was off. With no switch to
        // decide, the press counts as up.
        const bool isUp = latched.value_or(first == driven.end() || isOn[first->what] != first->high);
        auto patch = std::ranges::find(patches, node);
        for (const auto& drive : driven) {
            if (drive.isSwitch())
                set(drive.what, drive.isHeld || isUp ? drive.high : drive.low);
            // Keeps a copy for release, which must find it even if the patch has changed while the
            // button was down.
            if (drive.isHeld)
                held[size_t(control)].push_back(drive);
            switch (drive.what) {
            case NextMarker: ++part; break;
            case Tap: ++taps; break;
            // Both directions wrap around: after the last patch comes the first, and before the
            // first the last.
            case NextPatch: patch = patch + 1 == patches.end() ? patches.begin() : patch + 1; break;
            case PreviousPatch: patch = (patch == patches.begin() ? patches.end() : patch) - 1; break;
            case OnePatch: patch = std::ranges::find(patches, drive.patch); break;
            default: break;
            }
        }
        // Comes after the loop so that Return wins over a Next Marker of the same press, in
        // whichever order they were mapped.
        if (std::ranges::count(driven, Return, &Drive::what) > 0)
            part = 0;
        return *patch;
    }
    void release(int control)
    {
        // Taking the list leaves it empty, so a second release, as after unplugging, does nothing.
        for (const auto& drive : std::exchange(held[size_t(control)], {}))
            set(drive.what, drive.low);
    }
    void enter(int patch)
    {
        std::set<int> before;
        // Collects the old node and those around it, and moves to the new one in the same step,
        // since drivenBy starts from node. Play in the concert was in force before and keeps its
        // part, but Play in Chorus counts as new when coming from Verse.
        for (int at = std::exchange(node, patch); at >= 0; at = parents[size_t(at)])
            before.insert(at);
        for (int control = 0; control < hardwareCount; ++control)
            for (const auto& drive : drivenBy(control))
                if (drive.what == Play && !isOn[Play] && !before.contains(drive.node))
                    part = 0;  // a song that does not play begins anew with its patch
    }
};

// ---- The program

struct NotedAction : WsActionParameterMapping {
    using WsActionParameterMapping::WsActionParameterMapping;
    // Stands in for the real actions: taps are counted and the mute is set in the configuration.
    // Changes of patch do nothing here, as follow reads them from the engine.
    void executeActionFromControllerWithValue(const std::optional<WsController>&, int32_t value) override
    {
        if (action() == WsAction::TapTempo)
            ++taps;
        else if (action() == WsAction::MasterMute)
            corvinaEngine()->corvinaConfiguration().setIsMasterMutedFromMapping(value > 0, self(this));
    }
    // Shared by all mappings, so each Show must set it back to 0 before it begins.
    static inline int taps = 0;
};

// A silent song with a marker at the beginning of each part.
constexpr double secondsOfPart = 40;
std::string songWithParts(const TemporaryFolder& folder)
{
    // At 4000 frames a second a part has 160000 frames. Thirty parts with two bytes a frame come
    // to 9.6 million bytes.
    constexpr uint32_t partCount = 30, rate = 4000, length = uint32_t(secondsOfPart) * rate;
    std::string cues;
    // Markers count from 1: the first is at frame 0, the second at 160000.
    for (uint32_t number = 0; number < partCount; ++number)
        cues += little(number + 1, number * length, "data", uint32_t(0), uint32_t(0), number * length);
    const auto path = (folder.path() / "Song.wav").string();
    // The stream lives only for this statement, so the file is written and closed before its path
    // is returned.
    std::ofstream(path) << waveFile(waveFormat(1, 1, 16, rate) + waveChunk("data", zeros(2 * length * partCount))
        + waveChunk("cue ", little(partCount) + cues));
    return path;
}

class Show {
public:
    Show(const std::vector<ShowStep>& steps, const std::string& song)
    {
        NotedAction::taps = 0;
        PnDocumentSetActiveDocument(m_program.document.pelionDocument());
        const auto concert = m_program.document.concert();
        const auto set = ::make<WsSet>(&m_program.document);
        set->setName("Set");
        concert->addSet(set);
        for (const char* name : {"Verse", "Chorus"})
            set->addPatch(WsPatch::patchWithNameAndDocument(name, &m_program.document));
        m_program.addPatch("Other");
        // Must wait until all patches are added, as the index in this list is what the model calls
        // a node.
        m_nodes = concert->allNodes();
        for (int i = 0; i < m_nodes.size(); ++i) {
            m_model.parents.push_back(m_nodes[i]->parent() ? int(m_nodes.indexOf(m_nodes[i]->parent())) : -1);
            if (const auto patch = std::dynamic_pointer_cast<WsPatch>(m_nodes[i])) {
                // The number for program changes is the index of the node, so that a mapping to
                // Patch can send Drive::patch as its value.
                patch->setPatchChangeNumber(i);
                patch->setHasProgramChange(true);
                m_model.patches.push_back(i);
            }
        }
        m_strip = m_program.add(WsChannelType::Instrument, concert);
        // The slots must be those named in things: the song in 0, the loop in 1.
        for (const auto& [slot, plugIn] : {std::pair {0, kPnPlayback}, {1, kPnLoopback}})
            EXPECT_TRUE(m_strip->setCurrentPlugInIndexForSlot(plugInWithID(plugIn), slot));
        EXPECT_EQ(PnPlugInLoadFile(m_program.document.pelionDocument(), m_strip->instID(), 0, song), 0);
        // Notes are handed over as their number less 256, so the pad's key 60 becomes -196.
        for (const auto& [name, status, number, type] : hardware)
            m_controls.push_back(m_program.addControl(type == WsController::Note ? number - 256 : number, type));
        for (auto [dice, isSetup] : steps)
            if (isSetup)
                map(dice);
        // The model starts at node 0, so the concert must be first in m_nodes for both sides to
        // set out from the same place.
        m_program.changeTo(concert);
        goTo(m_model.patches[0]);
    }

    void act(Dice dice)
    {
        m_program.pause();
        const int control = dice.below(hardwareCount);
        const auto& [name, status, number, type] = hardware[control];
        const bool isDown = m_isDown[size_t(control)];
        const int kind = dice.below(12);
        if (kind < 2) {
            const int patch = dice.anyOf(m_model.patches);
            // If the second draw hits the concert or the set, the way leads through it. The step
            // still ends at a patch, which Model::press needs.
            if (const int look = dice.below(m_nodes.size()); std::ranges::count(m_model.patches, look) == 0) {
                m_log += "look at " + m_nodes[look]->name() + ", ";
                goTo(look);
            }
            m_log += "to " + m_nodes[patch]->name() + ", ";
            goTo(patch);
        } else if (kind == 2) {
            unplug();
        } else if (kind < 5 && !isDown) {
            // Clicks only while the control itself is up, so that hand and mouse do not hold it at
            // once.
            click(control);
        } else if (isDown && type != ButtonSingle) {
            // A foot switch of type ButtonSingle does not come here: it sends no release, and its
            // next step is simply another press.
            m_log += QStringLiteral("%1 up, ").arg(name);
            m_isDown[size_t(control)] = false;
            m_program.play(status, number, 0);
            // A latching switch acts in both directions, so its way up is a press too, with the
            // state that it now has. For the others it ends what they held.
            type == ButtonAlternate ? follow(m_model.press(control, false)) : m_model.release(control);
        } else {
            m_log += QStringLiteral("%1 down, ").arg(name);
            m_isDown[size_t(control)] = true;
            m_program.play(status, number, 127);
            follow(m_model.press(control, type == ButtonAlternate ? std::optional(true) : std::nullopt));
        }
        settle();
    }

    // Returns what is not as in the model, or "".
    QString fault()
    {
        QString fault;
        const auto project = m_program.document.pelionDocument();
        // Starts with an empty fault at every try, so what is returned comes from the last
        // comparison alone.
        const auto isAsInModel = [&] {
            fault.clear();
            const auto compare = [&](const char* what, int now, int expected) {
                if (now != expected)
                    fault += QStringLiteral("%1 is %2, not %3\n").arg(what).arg(now).arg(expected);
            };
            for (const auto what : {Play, Record, Loop}) {
                const auto& thing = things[what];
                compare(thing.name, PnStripGetParam(project, m_strip->instID(), thing.slot, thing.index),
                    m_model.isOn[what]);
            }
            const auto source = PnPlugInDataSource(project, m_strip->instID(), 0, KxDSPDataSourceType::Waveform);
            const auto& waveform = dynamic_cast<const KxDSPWaveformDataSource&>(*source);
            // The small addition helps a position just short of a marker: 79.99 seconds make
            // 1.99975 parts, which would be cut to 1, but with 0.001 more they give 2.
            compare("the part", int(waveform.currentPlaybackPosition() / secondsOfPart + 0.001), m_model.part);
            compare("Master Mute", m_program.configuration.isMasterMuted(), m_model.isOn[MasterMute]);
            compare("Tap Tempo", NotedAction::taps, m_model.taps);
            compare("the patch", numberOf(m_program.engine->currentNode()), m_model.node);
            return fault.isEmpty();
        };
        // Gives the sound up to 60 times 0.01 seconds to catch up and stops as soon as everything
        // agrees.
        for (int tries = 0; tries < 60 && !isAsInModel(); ++tries)
            m_stage.pass(0.01);
        return fault;
    }
    const QString& log() const { return m_log; }

private:
    // An unknown node gives the size of the list, which equals no node of the model and must not
    // be used as an index.
    int numberOf(const std::shared_ptr<WsNodeEngine>& node) const
    {
        const auto found = std::ranges::find(m_nodes, node, [](const auto& each) { return each->engineNode(); });
        return int(found - m_nodes.begin());
    }

    void map(Dice& dice)
    {
        Drive drive {.node = dice.below(m_nodes.size()), .control = dice.below(hardwareCount)};
        const auto& [name, status, number, type] = hardware[drive.control];
        drive.what = What(dice.below(std::size(things)));
        // Only buttons that report their release can hold something, and only Play and Master Mute
        // are ever held.
        drive.isHeld = (drive.what == Play || drive.what == MasterMute)
            && (type == ButtonMomentary || type == WsController::Note) && dice.below(3) == 0;
        drive.patch = drive.what == OnePatch ? dice.anyOf(m_model.patches) : 0;
        const auto& thing = things[drive.what];
        // Leaves out what would contradict itself.
        const bool isTaken = std::ranges::any_of(m_model.drives, [&](const Drive& other) {
            // Two controls may share a thing as long as neither holds it; otherwise one would let
            // go what the other still holds.
            const bool isSame = other.what == drive.what;
            if (other.control != drive.control)
                return isSame && (other.isHeld || drive.isHeld);
            // On one control the same thing may not be driven twice in a node, nor held in one
            // place and switched in another. Two changes of patch, or Record and Play of the loop,
            // in one node are left out too, since the result would hang on their order.
            return (isSame && (other.node == drive.node || drive.what == Play || other.isHeld != drive.isHeld))
                || (other.node == drive.node
                    && ((other.changesPatch() && drive.changesPatch())
                        || (things[other.what].slot == 1 && thing.slot == 1)));
        });
        // The soft pedal moves plug-in parameters as a fader would, which the model does not
        // follow, so it gets actions only.
        if (isTaken || (type == Absolute && thing.slot >= 0))
            return;
        std::shared_ptr<WsMapping> mapping;
        if (thing.slot >= 0)
            mapping = WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(
                m_strip, thing.slot, thing.index);
        else
            mapping = ::make<NotedAction>(thing.index, QString(), &m_program.document);
        const auto& identity = m_controls[size_t(drive.control)];
        const auto& node = m_nodes[drive.node];
        // An override belongs to the node and the control, so once set it stays for later drives
        // there, whatever they draw. Hence the set is asked below and not the dice.
        if (dice.below(3) > 0)
            m_model.overrides.insert({drive.node, drive.control});
        node->engineNode()->parameterMappingMap()->setOverrideForKey(
            m_model.overrides.contains({drive.node, drive.control}), identity);
        const auto made = addMapping(*node, identity, mapping);
        if (drive.isHeld)
            made->setMomentaryType(true);
        // Only plug-in switches that are not held get a range: one in six is inverted, one in six
        // is always on, and the rest stay plain. -1 means no draw.
        const int range = thing.slot >= 0 && drive.isSwitch() && !drive.isHeld ? dice.below(6) : -1;
        if (range == 0) {
            std::swap(drive.low, drive.high);
            made->setRangeIsFlipped(true);
        } else if (range == 1) {
            drive.low = true;
            made->setRangeLow(1);
        } else if (drive.what == OnePatch) {
            // With both ends at the same number, every press sends that patch's number.
            made->setRangeLow(drive.patch);
            made->setRangeHigh(drive.patch);
        }
        // Copied only now, when the range has been settled in drive as well as in the mapping.
        m_model.drives.push_back(drive);
        m_log += QStringLiteral("%1 in %2: %3%4%5\n")
                     .arg(name, node->name(), drive.isHeld ? "holds " : "", thing.name,
                         drive.what == OnePatch ? " " + m_nodes[drive.patch]->name()
                             : !drive.high      ? " inverted"
                             : drive.low        ? " always on"
                                                : "");
    }

    // As the process thread does after a press.
    void follow(int patch)
    {
        // Program and model change separately, each by its own result, so a wrong choice by the
        // engine shows up in fault. Choosing the current patch again enters nothing.
        if (const auto& next = m_nodes[numberOf(m_program.engine->chosenNode())];
            next->engineNode() != m_program.engine->currentNode())
            m_program.changeTo(next);
        if (patch != m_model.node)
            m_model.enter(patch);
    }
    void goTo(int patch)
    {
        m_program.changeTo(m_nodes[patch]);
        m_model.enter(patch);
        settle();
    }
    void click(int control)
    {
        auto& engine = m_program.engine->mappingEngine();
        const auto onScreen = engine.controlOnScreen(m_controls[size_t(control)]);
        // A control that is no button on the screen in this patch is left alone, and so is the
        // model.
        if (!onScreen || !onScreen->isButton())
            return;
        m_log += QStringLiteral("click on the %1, ").arg(hardware[control].name);
        engine.moveOnScreen(*onScreen, press(*onScreen->state, top, onScreen->tellsRelease()));
        follow(m_model.press(control, {}));
        settle();
        // The release follows a settle, so that press and release fall into different blocks.
        if (onScreen->tellsRelease())
            engine.moveOnScreen(*onScreen, release);
        m_model.release(control);
    }
    void unplug()
    {
        m_log += "unplugged, ";
        {
            const Pass pass(m_program.reader);
            m_program.engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
        }
        m_program.engine->mappingEngine().handleReports();
        // The program must let go of everything held from this port. m_isDown stays, so a control
        // may still send its release later, which then finds nothing held.
        for (int control = 0; control < hardwareCount; ++control)
            m_model.release(control);
    }
    // Some time after the hand has left the controls. Two presses must not meet in one block, and a loop that is
    // shorter counts as a mistake.
    void settle()
    {
        m_program.deliver();
        m_program.engine->mappingEngine().handleReports();
        m_stage.pass(m_model.isOn[Record] ? 0.3 : 0.02);
        // Makes the last move look long past, at time 1, but keeps 0 for a control that has not
        // moved at all.
        for (const auto& control : m_program.engine->mappingEngine().table()->controls())
            control->state->movedAt = control->state->movedAt > 0 ? 1 : 0;
        m_program.engine->mainThreadDeliverInDocument(&m_program.document);
    }

    // Stands before the program, so that it is there first and goes last.
    Stage m_stage;
    MappedConcert m_program;
    Model m_model;
    WsNodes m_nodes;
    std::shared_ptr<WsAbstractChannel> m_strip;
    std::vector<Key> m_controls;
    std::array<bool, hardwareCount> m_isDown {};
    QString m_log;
};

}  // namespace

TEST(RandomPresses, doOnceWhatTheirPatchSays)
{
    // The folder must outlive all shows, as they load the one song that is written into it here.
    const TemporaryFolder folder;
    const auto song = songWithParts(folder);
    playShows(18, 40, 15, [&](const auto& steps) { return Show(steps, song); });
}
