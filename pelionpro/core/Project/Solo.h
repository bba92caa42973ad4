// Determines which strips are silenced by solo. Soloed strips stay audible, and so do all strips that feed them or are
// fed by them.
//
// Built from the routing on the main thread, and applied on any thread, so that a foot switch takes effect within the
// same period.
#pragma once

#include <bitset>
#include <cstdint>
#include <set>
#include <vector>

#include "pelionpro/core/Project/ProjectSound.h"

namespace pelion {

class SoloRouting {
public:
    explicit SoloRouting(const Strips& strips);

    // Silences or unsilences strips according to the current solos. Real-time safe. `engine` may be null.
    void apply(CDriver* engine) const;
    // Whether one of the strips in `sources` feeds `fed`, directly or through others.
    bool leads(const std::set<const LiveStrip*>& sources, const LiveStrip& fed) const;

private:
    using Places = std::bitset<1024>;  // buses, the device's inputs and outputs, and the master
    struct Node {
        LiveStrip* strip = nullptr;
        Places leadsTo;
        Places hears;
        int32_t instrument = -1;  // the instrument node that feeds this one from an extra output
        bool canBeSilenced = false;
    };
    static constexpr size_t kMostNodes = 4096;
    using Nodes = std::bitset<kMostNodes>;

    Nodes soloed() const;
    Nodes follow(Nodes found, bool downstream) const;

    std::vector<Node> m_nodes;
};

}  // namespace pelion
