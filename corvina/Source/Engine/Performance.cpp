/*
 * Flattens the node, the concert and the hardware setup into tables, so that playing a note takes
 * only array lookups. keyboardsOf() lists the inputs with their sensitivity, and makePerformance()
 * passes each of them with its layers to addParts(), which computes the velocity and key tables of
 * a part. Part::velocityOfNote() and Part::destination() later read the result. A keyboard's
 * position in the list is its index everywhere, so the order of that list must not change on the
 * way.
 */
#include "corvina/Source/Engine/Performance.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

namespace {

constexpr int defaultSensitivity = 64;

struct Keyboard {
    MIDIInput input;
    int sensitivity = defaultSensitivity;
};

std::vector<Keyboard> keyboardsOf(const WsHardwareSetup* setup)
{
    // Without a setup the list is empty, so the loop below never dereferences the null pointer.
    auto identities = setup ? setup->keyboardIdentities() : QList<Key>();
    std::vector<Keyboard> keyboards;
    if (!setup || setup->playsFromAllInputs()) {
        keyboards.push_back({{WsMIDIPortReference::all(), 0}});
        // The entry for all inputs takes the place of the first keyboard. Dropping that one keeps
        // the numbers of the others: the second identity still gets index 1.
        identities = identities.mid(1);
    }
    for (const auto& identity : identities) {
        const auto controller = setup->controllerForPluginIdentity(identity);
        const auto sensitivity = setup->globalSettingValueForKeyAndIdentity("keySensitivity", identity);
        // A keyboard without a controller is added as well, with a port of none. Leaving it out
        // would shift the index of all keyboards after it.
        keyboards.push_back({controller ? MIDIInput {controller->port(), controller->channelID()}
                                        : MIDIInput {WsMIDIPortReference::none(), 0},
            sensitivity.isValid() ? std::clamp(sensitivity.toInt(), 0, 127) : defaultSensitivity});
    }
    return keyboards;
}

// Sensitivity above the default makes soft notes louder, below the default softer.
int feltVelocity(int velocity, int sensitivity)
{
    if (sensitivity == defaultSensitivity)
        return velocity;
    // A sensitivity of 96 gives the exponent 0.5 and raises velocity 32 to 64; a sensitivity of 32
    // gives the exponent 2 and lowers 64 to 32. Velocity 127 stays as it is with every
    // sensitivity.
    const double exponent = std::exp2((defaultSensitivity - sensitivity) / 32.0);
    // Very soft notes could round to 0, which would mean silence and make the index `felt - 1` in
    // setVelocities() wrap around.
    return std::max(1, int(std::lround(127 * std::pow(velocity / 127.0, exponent))));
}

void setVelocities(Part& part, const WsKeyboardLayer& layer, int sensitivity)
{
    const auto range = layer.velocityRange();
    const auto graph = layer.velocityResponseGraphValues();
    // Entry 0 keeps the 0 that Part initializes it with.
    for (int velocity = 1; velocity < 128; ++velocity) {
        const int felt = feltVelocity(velocity, sensitivity);
        // The graph has no entry for velocity 0, which is a note-off.
        const int sounding = graph.empty() ? felt : 1 + int(std::lround(126 * graph[size_t(felt) - 1]));
        // The range is compared with the felt velocity, before the graph. So sensitivity can move
        // a note into another layer, but the graph cannot. A note in range gets at least 1,
        // because 0 stands for silence.
        part.velocities[size_t(velocity)] = uint8_t(range.contains(felt) ? std::clamp(sounding, 1, 127) : 0);
    }
}

void setKeyOffsets(Part& part, const WsKeyboardLayer& layer)
{
    const auto sounding = layer.smartNoteRange();
    const auto graph = layer.keyScalingGraphValues();
    const int low = layer.lowNote();
    // A layer of a single key would otherwise divide by zero.
    const int width = std::max(1, layer.highNote() - low);
    for (int key = 0; key < 128; ++key) {
        int offset = 0;
        if (!graph.empty()) {
            // Stretches the graph over the keys of the layer: from 36 to 96, key 66 reads entry
            // 64. Keys outside take the value at the nearer end.
            const auto place = std::lround(127.0 * std::clamp(key - low, 0, width) / width);
            // A graph value of 0.5 gives no offset, 0 gives -127 and 1 gives 127. The limit of
            // -127 keeps an offset from being mistaken for silentKey, which is -128.
            offset = std::clamp(int(std::lround(254 * graph[size_t(place)])) - 127, -127, 127);
        }
        part.keyOffsets[size_t(key)] = sounding.contains(key) ? int8_t(offset) : Part::silentKey;
    }
}

void addParts(Performance& performance, const WsKeyboardLayer& layer, const Keyboard& keyboard, int keyboardIndex)
{
    Part part {.keyboard = keyboard.input, .keyboardIndex = keyboardIndex, .channel = layer.channelEngine()};
    if (!part.channel)
        return;
    part.transposition = layer.transposition();
    setVelocities(part, layer, keyboard.sensitivity);
    setKeyOffsets(part, layer);
    // A negative index marks a multitimbral layer. Its entries share the tables computed above,
    // and the copies differ only in their channel.
    if (layer.keyboardIndex() >= 0) {
        performance.parts.push_back(part);
        return;
    }
    for (const auto& [index, channel] : layer.multitimbralSettings()) {
        part.multitimbralChannel = channel;
        if (index == keyboardIndex)
            performance.parts.push_back(part);
    }
}

void addOutsideInstrument(Performance& performance, const std::shared_ptr<WsChannelEngine>& channel)
{
    const PartDestination destination {.port = channel->MIDIOutputPort, .channel = channel->MIDIOutputChannel};
    if (WsMIDIPortIsOffline(destination.port))
        return;
    // Comes before the test of the destination: a channel is listed here even if it has no
    // complete destination to send a program to.
    performance.clockedChannels.push_back(channel);
    if (destination.exists())
        performance.outsideInstruments.push_back(
            {channel->number, destination, channel->MIDIOutputProgram, WsMIDIPortNumConnections(destination.port)});
}

std::vector<OutsidePort> outsidePorts()
{
    std::vector<OutsidePort> ports;
    WsMIDIPortReference port;
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot) {
        if (port.type == WsMIDIPortReference::Hardware && !WsMIDIPortIsSource(port) && !WsMIDIPortIsOffline(port))
            ports.push_back({port, WsMIDIPortNumConnections(port)});
    }
    return ports;
}

}  // namespace

// Uses the same list as makePerformance(), so positions here match Performance::keyboards.
std::vector<MIDIInput> keyboardInputs(const WsHardwareSetup* setup)
{
    std::vector<MIDIInput> inputs;
    for (const auto& keyboard : keyboardsOf(setup))
        inputs.push_back(keyboard.input);
    return inputs;
}

// Needs a channel, which addParts() ensures. Port and channel of an external instrument are read
// anew at each call.
PartDestination Part::destination(int32_t inputChannel) const
{
    if (channel->channelID()->type() != WsChannelType::ExternalInstrument)
        return {.strip = channel->instID, .channel = multitimbralChannel > 0 ? multitimbralChannel : inputChannel};
    return {.port = channel->MIDIOutputPort,
        .channel = multitimbralChannel > 0 ? multitimbralChannel : channel->MIDIOutputChannel.load()};
}

// Key and velocity must be from 0 to 127, as they are used as indexes unchecked. An offset cannot
// silence a note: 20 with an offset of -50 gives 1, and 100 with 40 gives 127.
int32_t Part::velocityOfNote(int32_t key, int32_t velocity) const
{
    const int32_t offset = keyOffsets[size_t(key)];
    const int32_t sounding = velocities[size_t(velocity)];
    return offset == silentKey || sounding == 0 ? 0 : std::clamp(sounding + offset, 1, 127);
}

// Leaves mappings, outsideValues and restoresValues at their defaults.
std::unique_ptr<Performance> makePerformance(
    const WsNodeEngine* node, const WsFolderEngine* concert, const WsHardwareSetup* setup)
{
    auto performance = std::make_unique<Performance>();
    if (concert)
        performance->programChanges = {concert->programChangePort(), concert->programChangeChannel()};
    performance->defersPatchChange = node && node->defersPatchChange();
    if (concert && concert->followMIDITempo())
        performance->clockPort = concert->midiClockPort();
    for (const auto& channel : node ? node->effectiveChannelEngines() : QList<std::shared_ptr<WsChannelEngine>>()) {
        if (channel->channelID()->type() == WsChannelType::ExternalInstrument)
            addOutsideInstrument(*performance, channel);
    }
    performance->outsidePorts = outsidePorts();
    const auto keyboards = keyboardsOf(setup);
    for (const auto& keyboard : keyboards)
        performance->keyboards.push_back(keyboard.input);
    // The index that selects the layers is also stored in their parts, where Part::hears()
    // compares it with messages from mappings. Without a node there are keyboards but no parts.
    for (size_t i = 0; node && i < keyboards.size(); ++i)
        for (const auto& layer : node->effectiveKeyboardLayersForIndex(int(i)))
            addParts(*performance, *layer, keyboards[i], int(i));
    return performance;
}
