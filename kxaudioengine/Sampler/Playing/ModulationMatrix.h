// How a sampler's modulations run: 28 nodes, each of which leads a source to a destination. Eight are built in, ten are
// those of the slots, and ten more move the slots' amounts. Belongs to the real-time thread; nothing in it allocates or
// locks.
//
// Sources are whole numbers, mostly from 0 to 127. Whoever reads a source hands it to set(); whoever needs a
// destination asks for the sum of what leads there. Sources and destinations without nodes cost next to nothing.
#pragma once

#include <array>

#include "kxaudioengine/Sampler/Controls/ModulationNames.h"
#include "kxaudioengine/Sampler/Controls/SamplerValues.h"

inline namespace kxaudioengine {

class ModulationMatrix {
public:
    // The nodes that hear a source. Keys and velocities are read when a note starts, for what is settled then, and
    // again while it sounds.
    enum Input {
        kInputSideChain,
        kInputEnv1,
        kInputEnv2,
        kInputLFO1,
        kInputLFO2,
        kInputLFO3,
        kInputRelease,
        kInputPressure,
        kInputBend,
        kInputBendSize,  // without its sign, for what cannot be less than nothing
        kInputKeyOfNote,
        kInputKey,
        kInputVelocityOfNote,
        kInputVelocity,
        kInputControllers,
        kNumInputs
    };

    ModulationMatrix() = default;
    ModulationMatrix(const ModulationMatrix&) = delete;  // its nodes point at each other
    ModulationMatrix& operator=(const ModulationMatrix&) = delete;

    // Takes over the controls. When one of them leads a modulation another way, all sources begin anew.
    void take(const SamplerValues& values, double sampleRate);

    void set(Input input, Long value)
    {
        for (const int node : m_inputs[input])
            m_nodes[size_t(node)].set(value);
    }
    void setController(Long controller, Long value);
    // All sources as if nothing had been played.
    void reset();

    bool hasInput(Input input) const { return m_inputs[input].count > 0; }
    bool has(Long destination) const { return m_destinations[size_t(destination)].count > 0; }
    // The sum of amount times source. What it is divided by is the caller's to say.
    int64_t sum(Long destination) const { return has(destination) ? sumOfNodes(destination) : 0; }
    // The sum of source / 127 times a part of the sample, from 0 to 1.
    double startSum() const;
    // The sum of the amounts alone.
    Long amountOf(Long destination) const;
    // The source behind the velocity's way to the level.
    Long level() const;
    // True when no sample needs to be selected anew while it plays.
    bool isSampleSelectedAtNoteOn() const { return m_isSampleSelectedAtNoteOn; }

private:
    enum eModNode {
        kNodeSelect,
        kNodePitcher,
        kNodeKeyToCutoff,
        kNodeLevel,
        kNodeAttack1,
        kNodeTime,
        kNodeAttack2,
        kNodeHold,
        kNodeFirstSlot,
        kNodeFirstVia = kNodeFirstSlot + kNumSlots,
        kNumNodes = kNodeFirstVia + kNumSlots
    };
    struct Route {
        Long destination = kDestNone;
        Long source = kSourceNone;
        bool isInverted = false;
        bool isBypassed = false;
        friend bool operator==(const Route&, const Route&) = default;
    };
    struct Node {
        Route route;
        const Node* via = nullptr;
        Long scale = 1;
        Long offset = 0;
        Long value = 0;
        Long amount = 0;
        double startAmount = 0;  // in place of the amount, for where a sample starts
        void set(Long input) { value = input * scale + offset; }
    };
    struct NodeList {
        std::array<uint8_t, kNumNodes> nodes {};
        uint8_t count = 0;
        void add(int node) { nodes[count++] = uint8_t(node); }
        const uint8_t* begin() const { return nodes.data(); }
        const uint8_t* end() const { return nodes.data() + count; }
    };

    int64_t sumOfNodes(Long destination) const;
    void CompileModNodes();
    void addToInputs(int node);
    void CalcModDestAmount(Node& node, const Node& slot, Long amount, double sampleRate);
    Long effectiveAmount(const Node& node) const;

    std::array<Node, kNumNodes> m_nodes;
    std::array<NodeList, kNumInputs> m_inputs;
    std::array<NodeList, kNumModDests> m_destinations;
    bool m_isSampleSelectedAtNoteOn = true;
};

}  // namespace kxaudioengine
