/*
 * Reduces the routing to nodes and places, then answers questions about it by spreading through
 * them until nothing new is found. Nodes don't point at each other: two are connected when one
 * leads to a place, which is a bit, that the other hears. Only the link from an instrument to a
 * strip on its extra output is a direct index. The constructor copies the routing, so a routing
 * change needs a new object, while solos are read from the live strips at each apply(). A node's
 * index in m_nodes is also its bit in Nodes.
 */
#include "pelionpro/core/Project/Solo.h"

#include <algorithm>

namespace pelion {

namespace {

// Places where strips meet, as bits of SoloRouting::Places.
constexpr size_t kMostBuses = 64;
constexpr size_t kMostOutputPairs = 256;
constexpr size_t kMostInputChannels = 512;
constexpr size_t kBuses = 0;
constexpr size_t kOutputPairs = kBuses + kMostBuses;
constexpr size_t kInputChannels = kOutputPairs + kMostOutputPairs;
// The groups take 64 + 256 + 512 = 832 bits, so this is bit 832 and fits into the 1024 of Places.
// Check this again when raising a limit, as bitset::set() throws beyond the end.
constexpr size_t kMaster = kInputChannels + kMostInputChannels;

}  // namespace

SoloRouting::SoloRouting(const Strips& strips)
{
    // A negative or too large index gives an empty set, which connects to nothing.
    const auto place = [](size_t first, int32_t index, size_t count) {
        return index >= 0 && size_t(index) < count ? Places().set(first + size_t(index)) : Places();
    };
    const auto bus = [=](int32_t index) { return place(kBuses, index, kMostBuses); };
    const auto outputPair = [=](int32_t index) { return place(kOutputPairs, index, kMostOutputPairs); };
    // With two channels the index counts pairs: 3 means channels 6 and 7. A mono strip on channel
    // 7 therefore meets a stereo strip on pair 3.
    const auto inputChannels = [=](int32_t index, int32_t width) {
        const auto channel = [=](int32_t number) { return place(kInputChannels, number, kMostInputChannels); };
        return width < 2 ? channel(index) : channel(2 * index) | channel(2 * index + 1);
    };
    for (const auto& [instance, strip] : strips) {
        const auto& settings = strip->settings;
        Node node { .strip = &strip->live, .canBeSilenced = strip->isSource() && strip->type() != kPnTunerStrip };
        switch (strip->type()) {
        // A bus strip has its bus on both sides, so the search passes through it from the senders
        // to the listeners and back.
        case kPnBusStrip: node.hears = node.leadsTo = bus(strip->index()); break;
        case kPnOutputStrip: node.hears = outputPair(strip->index()); break;
        case kPnMasterStrip: node.hears.set(kMaster); break;
        case kPnInputStrip:
        case kPnOtherInputStrip: node.leadsTo = inputChannels(strip->index(), settings.numChannels); break;
        default: break;
        }
        // Added with |= because a bus strip already leads to its own bus. Whatever goes to device
        // outputs is also marked as reaching the master, whether or not there is an output strip
        // for that pair.
        if (settings.output.kind == PnStripOutput::Bus)
            node.leadsTo |= bus(settings.output.index);
        else if (settings.output.kind == PnStripOutput::Outputs)
            node.leadsTo |= outputPair(settings.output.index).set(kMaster);
        for (const auto& send : settings.sends)
            node.leadsTo |= bus(send.bus);

        if (strip->hearsSource() && settings.input.kind == PnStripInput::Bus) {
            node.hears = bus(settings.input.index);
        } else if (strip->hearsSource() && settings.input.kind == PnStripInput::DeviceInputs) {
            node.hears = inputChannels(settings.input.index, settings.numChannels);
        } else if (strip->hearsSource() && settings.input.kind == PnStripInput::Instrument) {
            // The position in the map equals the node's index, as this loop adds one node for each
            // strip in map order. It stays -1 if the instrument is gone.
            if (const auto instrument = strips.find(settings.input.index); instrument != strips.end())
                node.instrument = int32_t(std::distance(strips.begin(), instrument));
        }
        m_nodes.push_back(node);
    }
}

SoloRouting::Nodes SoloRouting::soloed() const
{
    Nodes nodes;
    for (size_t i = 0; i < m_nodes.size(); ++i)
        nodes[i] = m_nodes[i].strip->isSoloing();
    return nodes;
}

// Adds all nodes that these feed (`downstream`), or all that feed them.
SoloRouting::Nodes SoloRouting::follow(Nodes found, bool downstream) const
{
    Places places;
    // Bits are only ever added, so this ends even if the routing has loops. If a bus strip comes
    // before the track that feeds it, the first pass marks the bus as a place and the second one
    // finds the strip.
    for (bool hasGrown = true; hasGrown;) {
        const auto before = std::pair(found, places);
        for (size_t i = 0; i < m_nodes.size(); ++i) {
            const Node& node = m_nodes[i];
            const Places& in = downstream ? node.hears : node.leadsTo;
            const Places& out = downstream ? node.leadsTo : node.hears;
            const bool hasInstrument = node.instrument >= 0;
            if ((in & places).any() || (downstream && hasInstrument && found[size_t(node.instrument)]))
                found[i] = true;
            if (found[i])
                places |= out;
            if (found[i] && hasInstrument && !downstream)
                found[size_t(node.instrument)] = true;
        }
        hasGrown = before != std::pair(found, places);
    }
    return found;
}

void SoloRouting::apply(CDriver* engine) const
{
    Nodes solos;
    do {
        solos = soloed();
        // Two separate searches, not one in both directions: if tracks A and B go to bus C and A
        // is soloed, C is heard, but the way back from C to B isn't taken. Without a solo, all are
        // heard.
        const Nodes heard = solos.any() ? follow(solos, true) | follow(solos, false) : ~Nodes();
        for (size_t i = 0; i < m_nodes.size(); ++i)
            m_nodes[i].strip->setSilencedBySolo(m_nodes[i].canBeSilenced && !heard[i], engine);
        // Repeat if another thread has changed a solo meanwhile.
    } while (solos != soloed());
}

bool SoloRouting::leads(const std::set<const LiveStrip*>& sources, const LiveStrip& fed) const
{
    Nodes nodes;
    for (size_t i = 0; i < m_nodes.size(); ++i)
        nodes[i] = sources.contains(m_nodes[i].strip);
    // The sources are part of the result, so a strip in `sources` also leads to itself.
    const auto reached = follow(nodes, true);
    const auto found = std::ranges::find(m_nodes, &fed, &Node::strip);
    return found != m_nodes.end() && reached[size_t(found - m_nodes.begin())];
}

}  // namespace pelion
