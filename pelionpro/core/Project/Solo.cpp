#include "pelionpro/core/Project/Solo.h"

#include <algorithm>

namespace pelion {

SoloRouting::SoloRouting(const Strips& strips)
{
    const auto bit = [](int32_t bus) { return bus >= 0 && bus < 64 ? Buses(1) << bus : 0; };
    for (const auto& [instance, strip] : strips) {
        const auto& settings = strip->settings;
        Node node { .strip = &strip->live, .canBeSilenced = strip->isSource() && strip->type() != kPnTunerStrip };
        if (settings.output.kind == PnStripOutput::Bus)
            node.leadsTo = bit(settings.output.index);
        for (const auto& send : settings.sends)
            node.leadsTo |= bit(send.bus);
        if (strip->type() == kPnBusStrip) {
            node.hears = bit(strip->index());
            node.leadsTo |= node.hears;
        } else if (strip->hearsSource() && settings.input.kind == PnStripInput::Bus) {
            node.hears = bit(settings.input.index);
        } else if (strip->hearsSource() && settings.input.kind == PnStripInput::Instrument) {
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
    Buses buses = 0;
    for (bool hasGrown = true; hasGrown;) {
        const auto before = std::pair(found, buses);
        for (size_t i = 0; i < m_nodes.size(); ++i) {
            const Node& node = m_nodes[i];
            const auto [in, out] =
                downstream ? std::pair(node.hears, node.leadsTo) : std::pair(node.leadsTo, node.hears);
            const bool hasInstrument = node.instrument >= 0;
            if ((in & buses) || (downstream && hasInstrument && found[size_t(node.instrument)]))
                found[i] = true;
            if (found[i])
                buses |= out;
            if (found[i] && hasInstrument && !downstream)
                found[size_t(node.instrument)] = true;
        }
        hasGrown = before != std::pair(found, buses);
    }
    return found;
}

void SoloRouting::apply(CDriver* engine) const
{
    Nodes solos;
    do {
        solos = soloed();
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
    const auto reached = follow(nodes, true);
    const auto found = std::ranges::find(m_nodes, &fed, &Node::strip);
    return found != m_nodes.end() && reached[size_t(found - m_nodes.begin())];
}

}  // namespace pelion
