// A file too long to keep all its samples in memory: pieces of 32 KB are converted when they are read. All such files
// share 1000 buffers, so one thread at a time reads samples of any of them.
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

    // Behind the end there is silence. Of a range that is longer than the buffers, the beginning is loaded.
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
