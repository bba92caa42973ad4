// For files that are too long to keep all samples in memory: blocks of 32 KB are converted on demand. All such files
// share 1000 buffers, so only one thread at a time may read samples from any of them.
#pragma once

#include <memory>
#include <vector>

#include "kxloopmanagement/loop/Files/CUnixFileData.h"

namespace loop {

class CPartialFileData;
class SampleConverter;

class CDiskFileData : public CUnixFileData {
public:
    CDiskFileData(const std::string& path, ByteOrder order);
    ~CDiskFileData() override;

    void setSampleConversion(const SampleConversion& conversion) override;
    std::optional<SampleConversion> getSampleConversion() const override { return m_conversion; }

    // Returns silence past the end. If a range is larger than the buffers, only loads its beginning.
    std::span<const uint8_t> readSamples(int64_t first, int64_t last, bool load) override;
    bool areSamplesLoaded(int64_t first, int64_t last) override;

private:
    std::span<CPartialFileData> partialsOf(int64_t first, int64_t last);
    void load(CPartialFileData& partial);

    std::optional<SampleConversion> m_conversion;
    std::unique_ptr<SampleConverter> m_converter;
    int64_t m_sampleCount = 0;
    int64_t m_samplesPerPartial = 1;
    std::vector<CPartialFileData> m_partials;
    std::vector<uint8_t> m_silence;
};

}  // namespace loop
