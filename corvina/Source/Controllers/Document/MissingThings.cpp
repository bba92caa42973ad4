/*
 * Compares what a concert refers to with what this computer offers, and turns the differences into
 * sentences. Most checks walk through the concert's nodes and collect missing things in a
 * PatchesByThing, where add() joins the patches that share a thing; sentences() then makes one
 * sentence for each. Hints on what to do follow the group of sentences that they belong to, so the
 * order in which the results are put together matters. Nothing is kept between calls.
 */
#include "corvina/Source/Controllers/Document/MissingThings.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <algorithm>
#include <map>
#include <ranges>
#include <set>
#include <utility>
#include <vector>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/ShortList.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "pelionpro/core/PnAlert.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/HangingDisks.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/values/InOneLine.h"

namespace {

QString tr(const char* text) { return QCoreApplication::translate("MissingThings", text); }

QString quoted(const QString& name) { return '"' + nameInText(name) + '"'; }

// The patches that use each missing thing, in the order in which things are named.
using PatchesByThing = std::vector<std::pair<QString, QStringList>>;

// A linear search in a vector, not a map, keeps things in the order in which they were first
// found. An empty list of patches still adds the thing, which is then named alone.
void add(PatchesByThing& things, const QString& thing, const QStringList& patches)
{
    auto found = std::ranges::find(things, thing, &PatchesByThing::value_type::first);
    if (found == things.end())
        found = things.insert(things.end(), {thing, {}});
    found->second += patches;
}

// Sentences such as "Output 5-6 does not exist here: Piano, Organ." `text` has a place for the thing.
QStringList sentences(const PatchesByThing& things, const QString& text)
{
    QStringList result;
    for (const auto& [thing, patches] : things)
        result << text.arg(thing) + (patches.isEmpty() ? "." : ": " + shortListOf(patches) + ".");
    return result;
}

// ---- Outputs and inputs

QStringList missingRoutes(const WsDocument& document)
{
    // One list for each kind, as each has its own wording, and a name could occur as both an
    // output and an input.
    PatchesByThing outputs, inputs, effects, instruments;
    for (const auto& node : document.concert()->allNodes()) {
        for (const auto& channel : node->channels()) {
            if (!deviceRoutes::hasOutput(*channel))
                add(outputs, deviceRoutes::outputName(*channel), {WsPatchListController::titleOf(*node)});
            if (!deviceRoutes::hasInput(*channel))
                add(inputs, deviceRoutes::inputName(*channel), {WsPatchListController::titleOf(*node)});
            for (const auto& route : deviceRoutes::missingOutsideEffects(*channel))
                add(effects, route, {WsPatchListController::titleOf(*node)});
            const auto port = channel->MIDIOutputPort();
            // The MIDI output counts only for external instruments; other strips are not checked
            // for it.
            if (channel->type() == WsChannelType::ExternalInstrument && WsMIDIPortIsOffline(port))
                add(instruments, quoted(WsMIDIPortName(port)), {WsPatchListController::titleOf(*node)});
        }
    }
    auto result = sentences(outputs, tr("%1 does not exist here")) + sentences(inputs, tr("%1 does not exist here"));
    // Tested before the sentences on effects and instruments are added, because Change All is
    // offered for a strip's output or input, and would not help with those.
    if (!result.isEmpty())
        result << tr("To use others, click a channel strip's output or input in one of these patches, and choose "
                     "Change All.");
    result += sentences(effects, tr("The effect I/O needs %1, which does not exist here"));
    return result + sentences(instruments, tr("The MIDI output %1 is not connected"));
}

// ---- MIDI inputs

struct Keyboard {
    // `index` is the keyboard's place in the setup's keyboardIdentities(), by which
    // patchesPlayedFrom() asks for its layers. It is not the number of the port.
    MidiPort port;
    int index = 0;
};

// Empty if there is no controller, if its port is not a hardware port, or if there are no MIDI
// ports at all. References count ports from 1 and WsMIDIPorts() from 0, so the reference with
// index 1 is port 0.
std::optional<MidiPort> portOf(const std::optional<WsController>& controller)
{
    const auto port = controller ? controller->port() : WsMIDIPortReference::none();
    if (port.type != WsMIDIPortReference::Hardware || !WsMIDIPorts())
        return {};
    return WsMIDIPorts()->port(port.index - 1);
}

std::vector<Keyboard> keyboardsOf(const WsHardwareSetup& setup)
{
    std::vector<Keyboard> keyboards;
    const auto identities = setup.keyboardIdentities();
    // Keyboards without a hardware port are skipped, but the others keep their index. If the
    // second of three has none, the result has the indexes 0 and 2.
    for (int index = 0; index < identities.size(); ++index) {
        if (const auto port = portOf(setup.controllerForPluginIdentity(identities[index])))
            keyboards.push_back({*port, index});
    }
    return keyboards;
}

// The names of equal devices that may have changed places. It takes two that are not recognized.
QStringList exchangedDevices(const WsHardwareSetup& setup)
{
    // Several controllers can share a port, such as a keyboard and its pedal. Keyed by number, the
    // port is still held once.
    std::map<int, MidiPort> unknown;  // by number
    for (const auto& controller : setup.controllers()) {
        // Only connected devices can have changed places; those offline are named by
        // missingInputs().
        if (const auto port = portOf(controller); port && port->isOnline && !port->isRecognized)
            unknown.emplace(port->number, *port);
    }
    QStringList names;
    for (const auto& port : unknown | std::views::values) {
        const auto isEqual = [&](const MidiPort& other) { return areEqualDevices(port, other); };
        if (std::ranges::any_of(unknown | std::views::values, isEqual))
            names << quoted(QString::fromStdString(port.name));
    }
    return names;
}

// A patch is named if one of its own strips is played from this keyboard.
QStringList patchesPlayedFrom(int keyboard, WsConcert& concert)
{
    QStringList names;
    for (const auto& node : concert.allNodes()) {
        if (!node->keyboardLayersForIndex(keyboard).isEmpty())
            names << WsPatchListController::titleOf(*node);
    }
    return names;
}

QStringList missingInputs(const WsDocument& document)
{
    // Without a hardware setup, there is nothing to compare, not even the ports for tempo and
    // program changes.
    const auto& setup = document.hardwareSetup();
    if (!setup)
        return {};
    PatchesByThing keyboards, others;
    bool haveControls = false;  // whether the missing keyboards also have assigned pedals or knobs
    const auto nameOf = [](const MidiPort& port) { return quoted(QString::fromStdString(port.name)); };
    // Has to run before addOther() is used, which looks up the keyboards found here.
    for (const auto& [port, index] : keyboardsOf(*setup)) {
        if (!port.isOnline)
            add(keyboards, nameOf(port), patchesPlayedFrom(index, *document.concert()));
    }
    // Names a missing device only if it is not already named as a keyboard. If a keyboard and its
    // pedal share an offline port, the keyboard gets the sentence, and the pedal only sets
    // haveControls, which adds the hint on pedals and knobs.
    const auto addOther = [&](WsMIDIPortReference port, bool isForControls) {
        const auto name = quoted(WsMIDIPortName(port));
        if (port.type != WsMIDIPortReference::Hardware || !WsMIDIPortIsOffline(port))
            return;
        if (std::ranges::find(keyboards, name, &PatchesByThing::value_type::first) == keyboards.end())
            add(others, name, {});
        else
            haveControls = haveControls || isForControls;
    };
    // Keyboards pass through here too, but do not count as controls, so a keyboard alone does not
    // bring up that hint.
    for (const auto& controller : setup->controllers())
        addOther(controller.port(), controller.type() != WsController::KeyboardRange);
    // A missing clock does no harm while the concert keeps its own tempo.
    if (document.concert()->followMIDITempo())
        addOther(document.concert()->midiClockPort(), false);
    addOther(document.concert()->programChangePort(), false);
    auto result = sentences(keyboards, tr("The keyboard %1 is not connected"));
    if (!result.isEmpty())
        result << tr(
            "To play another one, choose Layout, select the keyboard on the stage, click Learn, and press a key.");
    if (haveControls)
        result << tr("For its pedals and knobs, select what they move there, too, and choose another Device.");
    result += sentences(others, tr("The MIDI controller %1 is not connected"));
    // Without a server, all devices look as if they were missing.
    if (const auto* devices = AudioDevices::current(); !result.isEmpty() && devices && !devices->isServerThere())
        return {tr("No sound server was found, so no keyboard is heard. Start JACK or PipeWire.")};
    // Independent of the sentences above: devices can have changed places although none is
    // missing.
    if (const auto exchanged = exchangedDevices(*setup); !exchanged.isEmpty())
        result << tr("Equal MIDI devices may have changed places: %1. If one does what another should, choose Layout, "
                     "select its keyboard or control on the stage, click Learn, and press its lowest key or move it.")
                      .arg(exchanged.join(", "));
    return result;
}

// Patches from another concert can be played from keyboards that this one does not have.
QStringList keyboardsMissingOnStage(const WsDocument& document)
{
    const auto& setup = document.hardwareSetup();
    if (!setup)
        return {};
    const auto onStage = setup->keyboardIdentities();
    PatchesByThing keyboards;
    for (const auto& node : document.concert()->allNodes()) {
        // A set, so that a patch is added once for a keyboard even if several of its strips are
        // played from it.
        std::set<int> missing;
        const auto need = [&](int keyboard) {
            // Keyboard 0 needs no place on the stage if the setup plays from all inputs.
            const bool isForAllInputs = keyboard == 0 && setup->playsFromAllInputs();
            // value() returns an empty Key beyond the end of the list, so a number that is too
            // high and a place without a keyboard are treated alike. With two keyboards on stage,
            // number 2 is missing and is shown as 3. Negative numbers do not stand for a keyboard
            // and are passed over.
            if (keyboard >= 0 && !isForAllInputs && onStage.value(keyboard) == Key())
                missing.insert(keyboard);
        };
        for (const auto& channel : node->channels())
            std::ranges::for_each(channel->keyboards(), need);
        // Keyboards count from 0 here and from 1 for the user. The wider type keeps the addition
        // from overflowing if a file has the highest int.
        for (const int keyboard : missing)
            add(keyboards, QString::number(qint64(keyboard) + 1), {WsPatchListController::titleOf(*node)});
    }
    auto result = sentences(keyboards, tr("The stage has no keyboard %1"));
    if (!result.isEmpty())
        result << tr("To hear these patches, drag a Keyboard onto the stage in Layout mode, or choose another one for "
                     "their channel strips, under MIDI Input.");
    return result;
}

}  // namespace

QStringList missingThings::connectionsOf(const WsDocument& document)
{
    return missingInputs(document) + keyboardsMissingOnStage(document) + missingRoutes(document);
}

QStringList missingThings::metronomeOf(const WsDocument& document, int savedOutput)
{
    // Pair 0 is \"1-2\" and pair 2 is \"5-6\".
    const auto nameOf = [](int pair) { return QStringLiteral("%1-%2").arg(2 * pair + 1).arg(2 * pair + 2); };
    const int output = deviceRoutes::chosenOutput("metronomeOutputIndex");
    auto& mixer = *document.mixerModel();
    // Without an interface every output would seem to be missing, so none is reported. With two
    // pairs, 0 and 1 exist, and a chosen output of 2 is reported as 5-6.
    if (deviceRoutes::isInterfaceThere() && output >= mixer.numOutputs())
        return {
            tr("The metronome's output %1 does not exist here. To hear the click, choose another one in Preferences > "
               "Global.")
                .arg(nameOf(output))};
    // The metronome makes a strip for its output when it plays there.
    const bool wasHeard =
        mixer.getChannelWithTypeIndexCreateIfMissing(WsChannelType::Output, savedOutput, false) != nullptr;
    // A saved output of 0, the first pair, is not reported, wherever the click plays now.
    if (savedOutput > 0 && savedOutput != output && wasHeard)
        return {
            tr("The metronome of this concert had output %1. Here it plays on output %2, unless you choose another one "
               "in Preferences > Global.")
                .arg(nameOf(savedOutput), nameOf(output))};
    return {};
}

QStringList missingThings::scriptsOf(const WsDocument& document)
{
    PatchesByThing scripts;
    for (const auto& node : document.concert()->allNodes()) {
        for (const auto& path : korvanScript::scriptsOfActions(*node)) {
            // The whole path decides whether the script is missing, while the sentence shows only
            // the file's name.
            if (!isThere(path.toStdString()))
                add(scripts, quoted(QFileInfo(path).fileName()), {WsPatchListController::titleOf(*node)});
        }
    }
    return sentences(scripts, tr("The script %1 is missing"));
}

QString missingThings::patchesThatUse(const WsDocument& document, const std::string& subject)
{
    // The engine knows strips and not patches, so its strips are matched with the channels of each
    // node by their instID. The patches come in the order of the concert, not of the strips.
    const auto strips = PnStripsThatUse(document.pelionDocument(), subject);
    QStringList names;
    for (const auto& node : document.concert()->allNodes())
        for (const auto& channel : node->channels())
            if (std::ranges::find(strips, channel->instID()) != strips.end())
                names << WsPatchListController::titleOf(*node);
    return shortListOf(names);
}
