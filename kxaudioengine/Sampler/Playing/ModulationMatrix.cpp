/*
 * Calculates how far sources such as velocity, LFOs and controllers move the sampler's
 * destinations. take() writes the route of each node, has CompileModNodes() rebuild the lists if a
 * route differs, and then sets all amounts. From then on, set() and setController() find nodes
 * through m_inputs and store scaled source values, while the sums find them through m_destinations
 * and multiply these values by the amounts. A slot's second source, its via, is a node of its own
 * that is not summed but shifts the slot's amount.
 */
#include "kxaudioengine/Sampler/Playing/ModulationMatrix.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"
#include "platform/midi/Midi.h"

namespace {

constexpr Long kMost = 127;
constexpr Long kWhole = 128;  // the amount with which a source covers its whole destination: sums are shifted by 7 bits
constexpr Long kMostDecibels = 48;

bool isLFO(Long source) { return source == kSourceLFO1 || source == kSourceLFO2 || source == kSourceLFO3; }

// Some destinations are fixed when a note starts, others can change while it is playing; the remaining ones are read at
// both times.
bool isFixedAtNoteOn(Long destination)
{
    switch (destination) {
    case kDestSampleStart:
    case kDestGlideTime:
    case kDestRelativeVolume:
    case kDestRelativeVolumeAdjusted:
    case kDestLFO1Delay:
    case kDestLFO2Speed:
    case kDestLFO3Speed:
    case kDestEnv1Attack:
    case kDestEnv1Decay:
    case kDestTime:
    case kDestEnv2Attack:
    case kDestEnv2Decay:
    case kDestHold:
    case kDestPitcher: return true;
    default: return false;
    }
}
// A destination may be in one of these two lists or in neither, but not in both: addToInputs()
// would then connect it to neither of the two inputs for keys or velocities.
bool isContinuous(Long destination)
{
    switch (destination) {
    case kDestPitch:
    case kDestDrive:
    case kDestCutoff:
    case kDestResonance:
    case kDestVolume:
    case kDestPan:
    case kDestLFO1Speed: return true;
    default: return false;
    }
}

}  // namespace

void ModulationMatrix::take(const SamplerValues& values, double sampleRate)
{
    // Only the routes of this copy are used. Its via pointers still refer to m_nodes, not to the
    // copy.
    const auto before = m_nodes;
    const auto route = [&](int node, Long destination, Long source, bool isInverted = false, bool isBypassed = false) {
        m_nodes[size_t(node)].route = { destination, source, isInverted, isBypassed };
    };
    bool isSelectTaken = false;
    for (int slot = 0; slot < kNumSlots; ++slot) {
        const Long destination = values.ofSlot(slot, kSlotDestination);
        isSelectTaken = isSelectTaken || destination == kDestSampleSelect;
        route(kNodeFirstSlot + slot, destination, values.ofSlot(slot, kSlotSource), values.ofSlot(slot, kSlotInvert),
              values.ofSlot(slot, kSlotBypass));
        route(kNodeFirstVia + slot, kDestFirstAmount + slot, values.ofSlot(slot, kSlotVia),
              values.ofSlot(slot, kSlotInvertVia));
    }
    // Velocity selects samples by default. As soon as a slot has this destination, even a bypassed
    // one, the built-in node gives way.
    route(kNodeSelect, isSelectTaken ? kDestNone : kDestSampleSelect, kSourceVelocity);
    route(kNodePitcher, kDestPitcher, kSourceVelocity);
    route(kNodeKeyToCutoff, kDestCutoff, kSourceKey);
    route(kNodeLevel, kDestLevel, kSourceVelocity);
    route(kNodeAttack1, kDestEnv1Attack, kSourceVelocity, true);
    route(kNodeTime, kDestTime, kSourceKey);
    route(kNodeAttack2, kDestEnv2Attack, kSourceVelocity, true);
    route(kNodeHold, kDestHold, values[kControlHoldVia]);
    for (size_t node = 0; node < m_nodes.size(); ++node) {
        if (m_nodes[node].route != before[node].route) {
            CompileModNodes();
            break;
        }
    }

    // The difference between two times, not the time of a difference, since the curves need not be
    // linear. The attack nodes are inverted, so it applies fully at velocity 0 and not at all at
    // 127.
    const auto later = [&](SamplerControl control, SamplerControl viaVelocity, auto time) {
        return time(values[viaVelocity]) - time(values[control]);
    };
    const auto frames = [&](Long position) { return CalcFilterADRFrames(position, kMost, sampleRate); };
    const auto milliseconds = [](Long position) { return CalcVolumeADRFrames(position, kMost); };
    // Complements PlayedControls::pitcherBase: base and amount add up to the other end of the
    // range. With -12 and a velocity value of -5, the base is -5 and the amount -7; with 3 and 10,
    // they are 3 and 7.
    const Long pitcher = values[kControlPitcher];
    const Long viaVelocity = values[kControlPitcherVelocity];
    m_nodes[kNodeSelect].amount = kWhole;
    m_nodes[kNodePitcher].amount
        = pitcher == 0 ? viaVelocity : pitcher < 0 && viaVelocity <= 0 ? pitcher - viaVelocity : viaVelocity - pitcher;
    m_nodes[kNodeKeyToCutoff].amount = 2 * values[kControlFilterKey];
    m_nodes[kNodeLevel].amount = kWhole;
    m_nodes[kNodeAttack1].amount = later(kControlEnv1Attack, kControlEnv1AttackVelocity, frames);
    m_nodes[kNodeTime].amount = values[kControlTimeKey];
    m_nodes[kNodeAttack2].amount = later(kControlEnv2Attack, kControlEnv2AttackVelocity, milliseconds);
    m_nodes[kNodeHold].amount = kWhole;
    for (int slot = 0; slot < kNumSlots; ++slot) {
        auto& node = m_nodes[size_t(kNodeFirstSlot + slot)];
        CalcModDestAmount(node, node, values.ofSlot(slot, kSlotAmount), sampleRate);
        // The via's amount is converted for the slot's destination, not for its own, because
        // effectiveAmount() blends the two amounts and needs them in the same unit.
        CalcModDestAmount(m_nodes[size_t(kNodeFirstVia + slot)], node, values.ofSlot(slot, kSlotAmountVia), sampleRate);
    }
}

void ModulationMatrix::CompileModNodes()
{
    m_inputs = {};
    m_destinations = {};
    for (int i = 0; i < kNumNodes; ++i) {
        auto& node = m_nodes[size_t(i)];
        const auto [destination, source, isInverted, isBypassed] = node.route;
        node.via = nullptr;
        node.scale = 1;
        node.offset = 0;
        if (destination == kDestCutoff && source == kSourceKey) {
            // Key 60 is the neutral key: it yields 0 here and for the time below, where higher
            // keys give negative values, such as -12 for key 72.
            node.offset = -60;
        } else if ((destination == kDestCutoff || destination == kDestPitch) && isLFO(source)) {
            // Makes the LFO bipolar: 0 to 127 becomes -127 to 127.
            node.scale = 2;
            node.offset = -kMost;
        } else if (destination == kDestPan && source != kSourcePitchBend) {
            node.offset = -64;
        } else if (destination == kDestTime && source == kSourceKey) {
            node.scale = -1;
            node.offset = 60;
        }
        if (isInverted) {
            // A source without an offset then runs from 127 down to 0, so that an input of 100
            // gives 27.
            node.scale = -node.scale;
            if (node.offset == 0)
                node.offset = kMost;
        }
        // Scale and offset must be final here, as set() applies them at once. The lists below
        // leave out unused and bypassed nodes, so these neither receive values nor contribute to a
        // sum.
        node.set(source == kSourceMaximum ? kMost : 0);
        if (source == kSourceNone || destination == kDestNone || isBypassed)
            continue;
        addToInputs(i);
        m_destinations[size_t(destination)].add(i);
        // Listed twice, so that the sum for kDestRelativeVolume includes it, while amountOf() can
        // still tell how much of the volume PlayedControls has to take off.
        if (destination == kDestRelativeVolumeAdjusted)
            m_destinations[kDestRelativeVolume].add(i);
    }

    const auto isKnownAtNoteOn = [](Long source) {
        return source == kSourceVelocity || source == kSourceKey || source == kSourceMaximum;
    };
    m_isSampleSelectedAtNoteOn = true;
    for (int slot = 0; slot < kNumSlots; ++slot) {
        // This has to wait until all nodes are in the lists, as the vias come after the slots. A
        // via without a source is in no list, which leaves the pointer null and the slot's amount
        // fixed.
        const auto& via = m_destinations[size_t(kDestFirstAmount + slot)];
        m_nodes[size_t(kNodeFirstSlot + slot)].via = via.count > 0 ? &m_nodes[via.nodes[0]] : nullptr;
    }
    for (const int i : m_destinations[kDestSampleSelect]) {
        const auto& node = m_nodes[size_t(i)];
        // One source that can change during a note is enough, be it the slot's own or its via.
        if (!isKnownAtNoteOn(node.route.source) || (node.via && !isKnownAtNoteOn(node.via->route.source)))
            m_isSampleSelectedAtNoteOn = false;
    }
}

void ModulationMatrix::addToInputs(int node)
{
    const Long destination = m_nodes[size_t(node)].route.destination;
    const auto addToBoth = [&](Input ofNote, Input continuous) {
        // The conditions are negated so that a destination in neither list, such as
        // kDestSampleSelect, gets both inputs. kDestSampleStart is only set at the start of a
        // note, and kDestPitch only while it plays.
        if (!isContinuous(destination))
            m_inputs[ofNote].add(node);
        if (!isFixedAtNoteOn(destination))
            m_inputs[continuous].add(node);
    };
    switch (const Long source = m_nodes[size_t(node)].route.source; source) {
    case kSourceSideChain: return m_inputs[kInputSideChain].add(node);
    case kSourceEnv1: return m_inputs[kInputEnv1].add(node);
    case kSourceEnv2: return m_inputs[kInputEnv2].add(node);
    case kSourceLFO1: return m_inputs[kInputLFO1].add(node);
    case kSourceLFO2: return m_inputs[kInputLFO2].add(node);
    case kSourceLFO3: return m_inputs[kInputLFO3].add(node);
    case kSourceReleaseVelocity: return m_inputs[kInputRelease].add(node);
    case kSourcePressure: return m_inputs[kInputPressure].add(node);
    case kSourcePitchBend:
        return m_inputs[destination == kDestHold || destination == kDestLevel ? kInputBendSize : kInputBend].add(node);
    case kSourceKey: return addToBoth(kInputKeyOfNote, kInputKey);
    case kSourceVelocity: return addToBoth(kInputVelocityOfNote, kInputVelocity);
    default:
        // Sources without an input of their own share this one; setController() tells them apart
        // by comparing the source with the controller's number.
        if (source >= 1)
            m_inputs[kInputControllers].add(node);
    }
}

void ModulationMatrix::setController(Long controller, Long value)
{
    // A continuous pedal may rest a little above 0.
    const bool isPedalUp = midi::isPedal(controller) && value < midi::middleValue;
    for (const int node : m_inputs[kInputControllers]) {
        const auto& route = m_nodes[size_t(node)].route;
        // Only the hold treats a pedal as a switch. Other destinations of the same pedal get the
        // value as it is.
        if (route.source == controller)
            m_nodes[size_t(node)].set(isPedalUp && route.destination == kDestHold ? 0 : value);
    }
}

void ModulationMatrix::reset()
{
    for (auto& node : m_nodes)
        node.set(node.route.source == kSourceMaximum ? kMost : 0);
}

Long ModulationMatrix::effectiveAmount(const Node& node) const
{
    if (!node.via)
        return node.amount;
    // Blends from the slot's amount at a via value of 0 to the via's amount at 127. With amounts
    // of 100 and 300, a value of 64 results in 200. The product has 64 bits because amounts can be
    // numbers of frames.
    return node.amount + Long((int64_t(node.via->amount) - node.amount) * node.via->value / kMost);
}

int64_t ModulationMatrix::sumOfNodes(Long destination) const
{
    int64_t total = 0;
    // The products are not scaled: an amount of 128 and a value of 127 add 16256, which is 127
    // after a shift by 7 bits.
    for (const int node : m_destinations[size_t(destination)])
        total += int64_t(effectiveAmount(m_nodes[size_t(node)])) * m_nodes[size_t(node)].value;
    return total;
}

Long ModulationMatrix::amountOf(Long destination) const
{
    Long total = 0;
    for (const int node : m_destinations[size_t(destination)])
        total += effectiveAmount(m_nodes[size_t(node)]);
    return total;
}

double ModulationMatrix::startSum() const
{
    double total = 0;
    for (const int i : m_destinations[kDestSampleStart]) {
        const auto& node = m_nodes[size_t(i)];
        // These amounts are fractions, which integer amounts would round to 0. Unlike sum(), the
        // result is already divided by the range of the source.
        double amount = node.startAmount;
        if (node.via)
            amount += (node.via->startAmount - amount) * node.via->value / kMost;
        total += amount * node.value / kMost;
    }
    return total;
}

// Reads the source value of the built-in node directly; its amount plays no part.
Long ModulationMatrix::level() const { return std::clamp(m_nodes[kNodeLevel].value, 0, kMost); }

// Converts a slot's amount from thousandths to the unit of its destination.
void ModulationMatrix::CalcModDestAmount(Node& node, const Node& slot, Long amount, double sampleRate)
{
    const Long destination = slot.route.destination;
    const int control = ModDest2ControlIndex(destination);
    const Long range = control >= 0 ? gSamplerControl[size_t(control)].maximum
        : destination == kDestSampleStart ? kMost
                                          : 1000;
    const auto scaled = Long(int64_t(range) * amount / 1000);
    const Long sign = amount < 0 ? -1 : 1;
    node.startAmount = 0;
    switch (destination) {
    case kDestSampleSelect: node.amount = amount * kWhole / 1000; break;
    case kDestSampleStart:
        node.amount = 0;
        // The cube gives fine control near the start of the sample: an amount of 500 is scaled to
        // 63, and (63 / 127)^3 is about 0.12. The sign is applied separately, here and for the
        // times below, so the curves only see magnitudes.
        node.startAmount = sign * std::pow(std::abs(scaled) / double(range), 3);
        break;
    case kDestGlideTime: node.amount = sign * Long(glideTime(std::abs(scaled), range) * sampleRate * 0.001); break;
    case kDestPitch: node.amount = CalcPitchMod(amount, 1000); break;
    // Doubled like the built-in node for the key, so both follow the keyboard in the same unit.
    case kDestCutoff: node.amount = slot.route.source == kSourceKey ? 2 * amount : amount; break;
    case kDestRelativeVolume:
    case kDestRelativeVolumeAdjusted: node.amount = amount * kMostDecibels / 1000; break;
    case kDestLFO1Delay: node.amount = Long((scaled < 0 ? -scaled - range - 1 : scaled) * sampleRate * 0.001); break;
    case kDestLFO1Speed:
    case kDestLFO2Speed:
    case kDestLFO3Speed:  // from -50, half the speed, to 200, four times the speed
        node.amount = amount < 0 ? (amount / 10) >> 1 : amount / 10 * 2;
        break;
    case kDestEnv1Attack:
    case kDestEnv1Decay:
    case kDestEnv1Release: node.amount = sign * CalcFilterADRFrames(std::abs(scaled), kMost, sampleRate); break;
    case kDestTime: node.amount = scaled; break;
    case kDestEnv2Attack:
    case kDestEnv2Decay:
    case kDestEnv2Release: node.amount = sign * CalcVolumeADRFrames(std::abs(scaled), kMost); break;
    // The sign is dropped, so a negative amount holds just like a positive one: -500 and 500 both
    // give 64.
    case kDestHold: node.amount = std::abs(amount * kWhole / 1000); break;
    default: node.amount = amount;
    }
}
