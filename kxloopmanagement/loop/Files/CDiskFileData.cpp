/*
 * Serves the samples of a long file in converted blocks that fit the pool's buffers.
 * setSampleConversion must come first, as it divides the file into parts; readSamples then loads
 * the parts it lacks. A returned span points into a pool buffer, so its contents last only until
 * that buffer is reassigned.
 */
#include "kxloopmanagement/loop/Files/CDiskFileData.h"

#include <algorithm>

#include "kxloopmanagement/loop/Files/CBufferPool.h"
#include "kxloopmanagement/loop/Files/SampleConverter.h"
#include "kxloopmanagement/ztcore/CException.h"

namespace loop {

CDiskFileData::CDiskFileData(const std::string& path, ByteOrder order) : CUnixFileData(path, false, order) {}

CDiskFileData::~CDiskFileData() = default;

void CDiskFileData::setSampleConversion(const SampleConversion& conversion)
{
    if (m_conversion == conversion)
        return;
    auto converter = std::make_unique<SampleConverter>(*this, conversion);
    // A part holds whole frames only: at 6 bytes per frame, 32768 / 6 = 5461 frames. The count
    // below is rounded up, so 10000 frames need 2 parts.
    const int64_t framesPerPartial = int64_t(CBufferPoolEntry::kSize / converter->bytesPerFrame());
    const int64_t partialCount = (converter->frameCount() + framesPerPartial - 1) / framesPerPartial;
    m_partials = std::vector<CPartialFileData>(size_t(partialCount));
    m_samplesPerPartial = framesPerPartial * converter->channels();
    m_sampleCount = converter->frameCount() * converter->channels();
    m_silence.assign(CBufferPoolEntry::kSize, 0);
    m_converter = std::move(converter);
    m_conversion = conversion;
}

std::span<CPartialFileData> CDiskFileData::partialsOf(int64_t first, int64_t last)
{
    const auto begin = size_t(first / m_samplesPerPartial);
    // The last sample is included: with 10922 samples per part, 10000 to 11000 covers parts 0 and
    // 1.
    const auto end = size_t(std::min(last, m_sampleCount - 1) / m_samplesPerPartial) + 1;
    return begin < end ? std::span(m_partials).subspan(begin, end - begin) : std::span<CPartialFileData>();
}

bool CDiskFileData::areSamplesLoaded(int64_t first, int64_t last)
{
    const auto partials = partialsOf(first, last);
    // Marking the loaded parts as just used keeps them from being the first to lose their buffers
    // when readSamples loads the others.
    for (auto& partial : partials)
        CBufferPool::shared().markUsed(partial);
    return std::ranges::all_of(partials, &CPartialFileData::isLoaded);
}

std::span<const uint8_t> CDiskFileData::readSamples(int64_t first, int64_t last, bool load)
{
    if (!m_converter)
        ztcore::CParamException("frame count uninitialized -- call setSampleConversion first").raise();
    if (first >= m_sampleCount)
        return m_silence;
    if (load && !areSamplesLoaded(first, std::max(first, last))) {
        // Blocks that are already loaded keep their buffers. Never load more blocks than there are buffers.
        const auto partials = partialsOf(first, std::max(first, last));
        for (auto& partial : partials.first(std::min(partials.size(), CBufferPool::kMaxEntries))) {
            if (!partial.isLoaded())
                this->load(partial);
        }
    }
    const auto& partial = m_partials[size_t(first / m_samplesPerPartial)];
    if (!partial.isLoaded())
        return {};
    // The span runs from the first sample to the end of its part, whatever the range asked for, so
    // a longer range takes further calls.
    const int64_t start = first - first % m_samplesPerPartial;
    const int64_t end = std::min(start + m_samplesPerPartial, m_sampleCount);
    const auto size = m_converter->bytesPerSample();
    return partial.buffer().subspan(size_t(first - start) * size, size_t(end - first) * size);
}

void CDiskFileData::load(CPartialFileData& partial)
{
    // The index follows from the address, so the part must be an element of m_partials.
    const int64_t firstSample = (&partial - m_partials.data()) * m_samplesPerPartial;
    const int64_t lastSample = std::min(firstSample + m_samplesPerPartial, m_sampleCount);
    // Read first: on failure, no other block loses its buffer.
    std::vector<uint8_t> converted(size_t(lastSample - firstSample) * m_converter->bytesPerSample());
    m_converter->read(firstSample / m_converter->channels(), converted);
    CBufferPool::shared().assignBuffer(partial);
    std::ranges::copy(converted, partial.buffer().begin());
}

}  // namespace loop
