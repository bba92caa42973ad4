// The catalogue of plug-ins that the engine can create. Main thread only.
#pragma once

#include <deque>
#include <vector>

#include "pelionpro/core/PlugIns/PnPlugIn.h"

class CDriver;

namespace pelion {

struct PlugInData;

class PlugInCatalogue {
public:
    // Updates the list from the engine. Existing records keep their indices.
    void update(CDriver& engine);

    int32_t count() const { return int32_t(m_records.size()); }
    const PnPlugInRecord* at(int32_t index) const;
    // The number by which the engine creates this plug-in.
    short prototype(int32_t index) const { return m_prototypes[size_t(index)]; }

    // The index of a stored plug-in, or -1.
    int32_t find(const PlugInData& plugIn) const;

private:
    std::deque<PnPlugInRecord> m_records;
    std::vector<short> m_prototypes;
};

}  // namespace pelion
