/*
 * Stores per-sample sizes, sync marks and padding, looks them up by sample number and appends
 * those of new batches. Sizes have two forms: a common sampleSize without a table, or sampleSize 0
 * with one item of entrySizes for each sample. addSizes() switches from the first form to the
 * second when sizes begin to differ, and prepare() derives the atom type from the form and the
 * field size. The sync list must stay ascending, because lookups search it by bisection.
 */
#include "kxfiles/Source/MP4/Atoms/MP4SampleProperties.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kFullFieldSize = 32;

// Packs two values into each byte: the first shifted up by `highShift` bits, the second in the low bits.
template <typename T>
void codePairs(MP4Coder& coder, std::vector<T>& values, uint64_t count, int highShift, uint8_t mask)
{
    // Half a byte for each value, rounded up: 3 values take 2 bytes. With a shift of 4, the values
    // 5 and 9 become 0x59.
    MP4Handle packed(values.size() / 2 + values.size() % 2);
    for (size_t i = 0; i < values.size(); ++i)
        packed[i / 2] |= uint8_t((values[i] & mask) << (i % 2 == 0 ? highShift : 0));
    // The count has 64 bits so that adding 1 to the largest 32-bit count does not wrap to 0.
    coder.data(packed, (count + 1) / 2);
    // Values are allocated only after the packed bytes were read without an error.
    if (!coder.isReading() || coder.status() != MP4ErrNone)
        return;
    values.resize(size_t(count));
    // The shift binds tighter than the mask: 0x59 >> 4 & 0x0F gives 5.
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = packed[i / 2] >> (i % 2 == 0 ? highShift : 0) & mask;
}

template <typename T>
void codeNarrow(MP4Coder& coder, std::vector<uint32_t>& values, uint32_t count)
{
    // Writing keeps only the low bits that fit T, so the field size must suffice for the largest
    // size.
    std::vector<T> stored(values.begin(), values.end());
    coder.table(stored, count);
    if (coder.isReading())
        values.assign(stored.begin(), stored.end());
}

}  // namespace

// ---- Sizes

void MP4SampleSizeAtom::prepare()
{
    // The compact form has no place for a common size, so it is used only if sizes differ.
    type = m_fieldSize != kFullFieldSize && sampleSize == 0 ? fourCC("stz2") : fourCC("stsz");
}

void MP4SampleSizeAtom::setFieldSize(uint32_t bits)
{
    m_fieldSize = bits;
    prepare();
}

void MP4SampleSizeAtom::codeFields(MP4Coder& coder)
{
    // The type decides, not m_fieldSize, which on reading is unknown until the next line has
    // filled it.
    const bool isCompact = type == fourCC("stz2");
    // Both operands are uint32_t variables, so the coder gets a reference to the chosen one and
    // can fill it.
    coder.field(isCompact ? m_fieldSize : sampleSize, isCompact ? "fieldsize" : "sampleSize");
    coder.field(sampleCount, "sampleCount");
    if (isCompact)
        codeCompactSizes(coder, sampleCount);
    else if (sampleSize == 0)
        coder.table(entrySizes, sampleCount);
    else if (coder.isReading())
        m_canGrow = coder.stream().claim(sampleCount);
}

void MP4SampleSizeAtom::codeCompactSizes(MP4Coder& coder, uint32_t count)
{
    constexpr uint8_t kNibble = 0x0F;
    switch (m_fieldSize) {
    case 4: return codePairs(coder, entrySizes, count, 4, kNibble);
    case 8: return codeNarrow<uint8_t>(coder, entrySizes, count);
    case 16: return codeNarrow<uint16_t>(coder, entrySizes, count);
    default:  // no sizes are there, and all samples are empty
        if (!coder.isReading())
            return;
        // A count without a table behind it must be claimed before memory is allocated for it. The
        // zeros keep entrySizes as long as sampleCount, which getSampleSize() relies on.
        if (coder.stream().claim(count))
            entrySizes.resize(count);
        else
            coder.fail(MP4ErrMalformed);
    }
}

MP4Err MP4SampleSizeAtom::getSampleSize(uint32_t sample, uint32_t& size) const
{
    if (sample == 0 || sample > sampleCount)
        return MP4ErrBadArgument;
    size = sampleSize != 0 ? sampleSize : entrySizes[sample - 1];
    return MP4ErrNone;
}

MP4Err MP4SampleSizeAtom::getSampleSizeAndOffset(
    uint32_t sample, uint32_t firstInChunk, uint32_t& size, uint64_t& offset) const
{
    if (firstInChunk == 0 || firstInChunk > sample)
        return MP4ErrBadArgument;
    if (const MP4Err error = getSampleSize(sample, size))
        return error;
    if (sampleSize != 0) {
        // For samples of 1000 bytes in a chunk that starts at sample 5, sample 8 is at 3 * 1000 =
        // 3000.
        offset = uint64_t(sample - firstInChunk) * sampleSize;
        return MP4ErrNone;
    }
    // The cache holds the offset at which its sample starts. It can only move forward within one
    // chunk; another chunk or an earlier sample starts again at offset 0.
    if (m_cache.firstInChunk != firstInChunk || m_cache.sample > sample)
        m_cache = {firstInChunk, firstInChunk, 0};
    // With sizes 10, 20 and 30 from sample 1, sample 3 is at 30. A following request for sample 4
    // adds just the 30 of sample 3 and gives 60.
    for (; m_cache.sample < sample; ++m_cache.sample)
        m_cache.offset += entrySizes[m_cache.sample - 1];
    offset = m_cache.offset;
    return MP4ErrNone;
}

MP4Err MP4SampleSizeAtom::addSizes(uint32_t count, std::span<const uint32_t> sizes)
{
    if (count == 0)
        return MP4ErrNone;
    if (sizes.size() != 1 && sizes.size() != count)
        return MP4ErrBadArgument;
    // Checked before anything changes, so a refused batch leaves the sizes as they were.
    if (count > UINT32_MAX - sampleCount)
        return MP4ErrSizeTooLarge;
    // A size of 0 cannot be the common one, since sampleSize 0 means that there is a table.
    const bool hasOneSize = sizes.size() == 1 && sizes[0] != 0 && (sampleCount == 0 || sizes[0] == sampleSize);
    if (hasOneSize) {
        sampleSize = sizes[0];
    } else {
        // The common size is spread over the earlier samples before it is cleared. Three samples
        // of 100 followed by two of 50 give 100, 100, 100, 50, 50.
        if (sampleSize != 0)
            entrySizes.assign(sampleCount, sampleSize);
        sampleSize = 0;
        if (sizes.size() == 1)
            entrySizes.resize(entrySizes.size() + count, sizes[0]);
        else
            entrySizes.insert(entrySizes.end(), sizes.begin(), sizes.end());
    }
    sampleCount += count;
    return MP4ErrNone;
}

// ---- Sync samples

void MP4SyncSampleAtom::codeFields(MP4Coder& coder)
{
    const uint32_t count = coder.count(sampleNumbers);
    coder.table(sampleNumbers, count);
}

bool MP4SyncSampleAtom::isSyncSample(uint32_t sample) const
{
    return std::ranges::binary_search(sampleNumbers, sample);
}

MP4Err MP4SyncSampleAtom::addSyncSamples(uint32_t firstSample, uint32_t count, std::span<const uint32_t> positions)
{
    if (firstSample == 0
        || std::ranges::any_of(positions, [count](uint32_t position) { return position == 0 || position > count; }))
        return MP4ErrBadArgument;
    // Until now every sample was a sync sample, so the earlier ones are listed. With firstSample 4
    // and positions 1 and 3, the list becomes 1, 2, 3, 4, 6.
    if (sampleNumbers.empty() && !m_earlierSamplesListed)
        for (uint32_t sample = 1; sample < firstSample; ++sample)
            sampleNumbers.push_back(sample);
    // Set even if the batch has no sync samples. Otherwise the list would still be empty at the
    // next batch, which would then list this one's samples.
    m_earlierSamplesListed = true;
    for (const uint32_t position : positions)
        sampleNumbers.push_back(firstSample + position - 1);
    return MP4ErrNone;
}

void MP4ShadowSyncAtom::codeFields(MP4Coder& coder)
{
    const uint32_t count = coder.count(entries);
    coder.list(entries, count, sizeof(Entry), [&](Entry& entry) {
        coder.field(entry.shadowedSampleNumber, "shadowedSampleNumber");
        coder.field(entry.syncSampleNumber, "syncSampleNumber");
    });
}

// ---- Padding

void MP4PaddingBitsAtom::codeFields(MP4Coder& coder)
{
    constexpr uint8_t kThreeBits = 7;
    const uint32_t count = coder.count(paddingValues, "sampleCount");
    // Each half byte holds 3 bits of padding, and the mask drops its top bit.
    codePairs(coder, paddingValues, count, 4, kThreeBits);
}

MP4Err MP4PaddingBitsAtom::getPaddingBits(uint32_t sample, uint8_t& bits) const
{
    if (sample == 0 || sample > paddingValues.size())
        return MP4ErrBadArgument;
    bits = paddingValues[sample - 1];
    return MP4ErrNone;
}

MP4Err MP4PaddingBitsAtom::addPaddingBits(uint32_t count, std::span<const uint8_t> values)
{
    if (values.size() > 1 && values.size() != count)
        return MP4ErrBadArgument;
    // One value for a batch of one sample takes the other branch, with the same result.
    if (values.size() > 1)
        paddingValues.insert(paddingValues.end(), values.begin(), values.end());
    else
        paddingValues.resize(paddingValues.size() + count, values.empty() ? 0 : values[0]);
    return MP4ErrNone;
}
