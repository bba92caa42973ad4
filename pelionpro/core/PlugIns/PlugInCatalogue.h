// The plug-ins that the engine can make. Main thread.
#pragma once

#include <deque>
#include <vector>

#include "pelionpro/core/PlugIns/PnPlugIn.h"

class CDriver;

namespace pelion {

struct PlugInData;

class PlugInCatalogue {
public:
    // Asks the engine about all its plug-ins. Records that are there already keep their places.
    void update(CDriver& engine);

    int32_t count() const { return int32_t(m_records.size()); }
    const PnPlugInRecord* at(int32_t index) const;
    // The engine's number for making one.
    short prototype(int32_t index) const { return m_prototypes[size_t(index)]; }

    // The place of a stored plug-in, or -1.
    int32_t find(const PlugInData& plugIn) const;

private:
    std::deque<PnPlugInRecord> m_records;
    std::vector<short> m_prototypes;
};

}  // namespace pelion
