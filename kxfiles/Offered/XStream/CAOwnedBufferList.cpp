/*
 * Keeps the buffers of a list in one shared block of memory, and prints such lists for debugging.
 * Growing moves the contents to a new block, so pointers taken from the list earlier are then
 * invalid. A view filled by AllocateCopy only borrows this memory and must be set again after the
 * owner grows or is deallocated.
 */
#include "kxfiles/Offered/XStream/CAOwnedBufferList.h"

#include <algorithm>
#include <cstdio>

namespace {

void printSample(const uint8_t* sample, int wordFormat)
{
    constexpr auto kNative = std::endian::native == std::endian::big ? ByteOrder::Big : ByteOrder::Little;
    constexpr auto kSwapped = kNative == ByteOrder::Big ? ByteOrder::Little : ByteOrder::Big;
    const auto order = wordFormat < 0 ? kSwapped : kNative;
    switch (wordFormat) {
    case 0: std::printf(" %6.3f", bytes::load<float>(sample, order)); break;
    case 1:
    case -1: std::printf(" %02X", *sample); break;
    case 2:
    case -2: std::printf(" %04X", bytes::load<uint16_t>(sample, order)); break;
    case 3: std::printf(" %06X", sample[0] << 16 | sample[1] << 8 | sample[2]); break;
    case -3: std::printf(" %06X", sample[2] << 16 | sample[1] << 8 | sample[0]); break;
    case 4:
    case -4: std::printf(" %08lX", static_cast<unsigned long>(bytes::load<uint32_t>(sample, order))); break;
    }
}

}  // namespace

void CAOwnedBufferList::Allocate(uint32_t bytes)
{
    if (m_buffers.empty() || m_buffers[0].byteSize >= bytes)
        return;
    // Several buffers start an odd number of 16 bytes apart, so that they do not compete for the same lines of a cache.
    const uint32_t size = m_buffers.size() == 1 ? bytes : ((bytes & ~15U) + 16) | 16;
    // For two buffers and 100 bytes the size is 96 + 16 = 112, seven times 16; for 112 bytes it is
    // 128 | 16 = 144, nine times 16.
    std::vector<uint8_t> memory(size * m_buffers.size());
    uint8_t* slice = memory.data();
    for (auto& buffer : m_buffers) {
        if (buffer.data)
            std::copy_n(static_cast<const uint8_t*>(buffer.data), std::min(buffer.byteSize, size), slice);
        buffer.data = slice;
        buffer.byteSize = size;
        slice += size;
    }
    // The slices stay valid, since moving a vector hands over its block. The old block, from which
    // the loop copied, is freed only here.
    m_memory = std::move(memory);
}

void CAOwnedBufferList::AllocateCopy(uint32_t bytes, CAOwnedBufferList& source, CAOwnedBufferList& view)
{
    if (m_buffers.empty() || source.m_buffers.size() != m_buffers.size() || view.m_buffers.size() != m_buffers.size())
        return;
    const uint32_t step = source.m_buffers[0].byteSize;
    Allocate(std::max(bytes, std::ranges::max(source.m_buffers, {}, &AudioBuffer::byteSize).byteSize));
    for (size_t i = 0; i < m_buffers.size(); ++i) {
        auto& from = source.m_buffers[i];
        // The copy comes before the view is redirected, because view and source may be the same
        // list.
        std::copy_n(static_cast<const uint8_t*>(from.data), from.byteSize, static_cast<uint8_t*>(m_buffers[i].data));
        view.m_buffers[i].byteSize = from.byteSize;
        view.m_buffers[i].data = m_buffers[i].data;
        if (&source != &view) {
            // The first buffer sets the step, and a shorter one is used up without wrapping below
            // zero: with a step of 512, 300 bytes leave 0 and 600 leave 88.
            from.data = static_cast<uint8_t*>(from.data) + std::min(step, from.byteSize);
            from.byteSize -= std::min(step, from.byteSize);
        }
    }
}

void CAOwnedBufferList::Deallocate()
{
    for (auto& buffer : m_buffers)
        buffer = {.numChannels = buffer.numChannels};
    // Assigning an empty vector releases the memory, which clear() would keep as capacity.
    m_memory = std::vector<uint8_t>();
}

void CAPrintBufferList(std::span<const AudioBuffer> buffers, uint32_t framesToPrint, int wordFormat)
{
    const size_t width = wordFormat == 0 ? sizeof(float) : size_t(std::abs(wordFormat));
    std::printf("AudioBufferList @ %p:\n", static_cast<const void*>(buffers.data()));
    long index = 0;
    for (const auto& buffer : buffers) {
        std::printf("  [%2ld]: %2ldch, %5ld bytes @ %8p", index++, long(buffer.numChannels), long(buffer.byteSize),
            buffer.data);
        if (framesToPrint > 0)
            std::printf(":");
        // Stops at the end of a short buffer: 2 channels and 4 frames ask for 8 samples, but 12
        // bytes of 2-byte samples hold 6.
        const size_t count = std::min(size_t(buffer.numChannels) * framesToPrint, buffer.byteSize / width);
        for (size_t i = 0; i < count; ++i)
            printSample(static_cast<const uint8_t*>(buffer.data) + i * width, wordFormat);
        std::printf("\n");
    }
}
