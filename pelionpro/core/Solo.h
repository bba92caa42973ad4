// Which strips are left out while some are soloed. Heard are those, all that leads to them, and all that they lead to.
#pragma once

#include <cstdint>
#include <set>

#include "pelionpro/core/ProjectSound.h"

namespace pelion {

// The instance numbers of strips to be silenced; none while no strip is soloed.
std::set<int32_t> silencedBySolo(const Strips& strips);

}  // namespace pelion
