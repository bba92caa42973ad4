#include "frameworks/KxDSP/Loops/Press.h"

#include <atomic>

namespace {

std::atomic<uint32_t> s_numBegun = 0;
std::atomic<uint32_t> s_numEnded = 0;
// The position of the latest block, and in the lower half the last press that is obeyed in it.
std::atomic<uint64_t> s_block = 0;

thread_local uint32_t s_frameOfValues = 0;

}  // namespace

Press::Press() { ++s_numBegun; }

Press::~Press() { ++s_numEnded; }

uint32_t Press::latest() { return s_numBegun; }

uint32_t Press::lastWholeOne(int32_t position)
{
    uint64_t block = s_block;
    while (int32_t(block >> 32) != position) {
        const uint32_t ended = s_numEnded;  // read first, so that equal numbers mean that none is being sent
        const uint32_t begun = s_numBegun;
        const uint32_t whole = ended == begun ? begun : uint32_t(block);
        if (s_block.compare_exchange_weak(block, uint64_t(uint32_t(position)) << 32 | whole))
            return whole;
    }
    return uint32_t(block);
}

FrameOfValues::FrameOfValues(uint32_t frame) { s_frameOfValues = frame; }

FrameOfValues::~FrameOfValues() { s_frameOfValues = 0; }

uint32_t FrameOfValues::current() { return s_frameOfValues; }
