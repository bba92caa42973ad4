// A file whose samples are all converted at once, and kept in memory.
#pragma once

#include <vector>

#include "kxloopmanagement/loop/Files/CUnixFileData.h"

namespace loop {

class CMemoryFileData : public CUnixFileData {
public:
    using CUnixFileData::CUnixFileData;

    void setSampleConversion(const SampleConversion& conversion) override;
    std::optional<SampleConversion> getSampleConversion() const override { return m_conversion; }
    std::span<const uint8_t> readSamples(int64_t first, int64_t last, bool load) override;
    bool areSamplesLoaded(int64_t, int64_t) override { return true; }

private:
    std::optional<SampleConversion> m_conversion;
    std::vector<uint8_t> m_samples;
    size_t m_bytesPerSample = 1;
};

}  // namespace loop
