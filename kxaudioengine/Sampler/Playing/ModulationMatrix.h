// The sampler's modulation matrix: 28 nodes, each connecting a source to a destination. Eight are built in, ten belong
// to the slots, and ten modulate the slots' amounts. Only used on the real-time thread; real-time safe.
//
// Sources are integers, usually from 0 to 127. Update sources with set(); sum() returns the modulation of a
// destination. Unused sources and destinations cost almost nothing.
#pragma once

#include <array>

#include "kxaudioengine/Sampler/Controls/ModulationNames.h"
#include "kxaudioengine/Sampler/Controls/SamplerValues.h"

inline namespace kxaudioengine {

class ModulationMatrix {
public:
    // Groups of nodes by source. Keys and velocities are set twice: when a note starts, for values that are fixed then,
    // and again while it is playing.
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
        kInputBendSize,  // absolute value, for destinations that cannot be negative
        kInputKeyOfNote,
        kInputKey,
        kInputVelocityOfNote,
        kInputVelocity,
        kInputControllers,
        kNumInputs
    };

    ModulationMatrix() = default;
    ModulationMatrix(const ModulationMatrix&) = delete;  // its nodes have pointers to each other
    ModulationMatrix& operator=(const ModulationMatrix&) = delete;

    // Applies changed controls. If the routing of a modulation has changed, all sources are reset.
    void take(const SamplerValues& values, double sampleRate);

    void set(Input input, Long value)
    {
        for (const int node : m_inputs[input])
            m_nodes[size_t(node)].set(value);
    }
    void setController(Long controller, Long value);
    // Resets all sources to their initial values.
    void reset();

    bool hasInput(Input input) const { return m_inputs[input].count > 0; }
    bool has(Long destination) const { return m_destinations[size_t(destination)].count > 0; }
    // The sum of amount * source of all nodes for a destination. The caller scales the result.
    int64_t sum(Long destination) const { return has(destination) ? sumOfNodes(destination) : 0; }
    // Modulation of the sample start, as a fraction of the sample from 0 to 1.
    double startSum() const;
    // The sum of the amounts alone.
    Long amountOf(Long destination) const;
    // The value that modulates the level by velocity.
    Long level() const;
    // True if samples are only selected when a note starts, not while it is playing.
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
        double startAmount = 0;  // replaces the amount for the sample start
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
