// Which strips are left out while some are soloed. Heard are those, all that leads to them, and all that they lead to.
//
// The main thread makes this of the routing, and any thread applies it, so that a foot switch acts in its own period.
#pragma once

#include <bitset>
#include <cstdint>
#include <vector>

#include "pelionpro/core/Project/ProjectSound.h"

namespace pelion {

class SoloRouting {
public:
    explicit SoloRouting(const Strips& strips);

    // Silences strips and lets them be heard as their solos say now. Neither locks nor allocates; `engine` may be null.
    void apply(CDriver* engine) const;

private:
    using Buses = uint64_t;  // a bit for each
    struct Node {
        LiveStrip* strip = nullptr;
        Buses leadsTo = 0;
        Buses hears = 0;
        int32_t instrument = -1;  // the node whose further output it hears
        bool canBeSilenced = false;
    };
    static constexpr size_t kMostNodes = 4096;
    using Nodes = std::bitset<kMostNodes>;

    Nodes soloed() const;
    Nodes follow(Nodes found, bool downstream) const;

    std::vector<Node> m_nodes;
};

}  // namespace pelion
