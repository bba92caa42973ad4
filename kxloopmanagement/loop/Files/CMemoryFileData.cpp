/*
 * Converts the whole file in setSampleConversion, after which readSamples hands out everything
 * from the first sample asked for to the end.
 */
#include "kxloopmanagement/loop/Files/CMemoryFileData.h"

#include <algorithm>

#include "kxloopmanagement/loop/Files/SampleConverter.h"

namespace loop {

void CMemoryFileData::setSampleConversion(const SampleConversion& conversion)
{
    if (m_conversion == conversion)
        return;
    SampleConverter converter(*this, conversion);
    std::vector<uint8_t> samples(size_t(converter.frameCount()) * converter.bytesPerFrame());
    converter.read(0, samples);
    // Stored only after the conversion, so a failure leaves the former samples in place.
    m_samples = std::move(samples);
    m_bytesPerSample = converter.bytesPerSample();
    m_conversion = conversion;
}

std::span<const uint8_t> CMemoryFileData::readSamples(int64_t first, int64_t, bool)
{
    const size_t numSamples = m_samples.size() / m_bytesPerSample;
    // A start past the end gives an empty span.
    return std::span(m_samples).subspan(std::min(size_t(first), numSamples) * m_bytesPerSample);
}

}  // namespace loop
