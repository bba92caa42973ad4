/*
 * Keeps a running total of bytes for each kind and derives from it how large the next picture may
 * be. Asking reserves nothing; only setSize() changes the total.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/PictureMemory.h"

#include <algorithm>
#include <utility>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"

std::atomic<qint64> PictureMemory::s_used[2];

// Adds just the difference: going from 100 to 40 bytes adds -60.
void PictureMemory::setSize(qint64 bytes) { s_used[m_kind] += bytes - std::exchange(m_bytes, bytes); }

// Each new picture gets a part of the room that is left.
int PictureMemory::longestSide(Kind kind)
{
    // With nothing used, the room is 128 MiB: a side of 8192 needs 256 MiB and is halved to 4096,
    // which needs 64.
    constexpr qint64 memory = 1 << 30;
    constexpr int part = 8, shortest = 64, bytesOfPixel = 4;
    const qint64 room = std::max<qint64>(0, memory - s_used[kind]) / part;
    int side = WsLargestPictureSide();
    while (side > shortest && qint64(bytesOfPixel) * side * side > room)
        side /= 2;
    return side;
}
