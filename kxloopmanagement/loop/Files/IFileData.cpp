/*
 * Fills what readAt() could not supply with zeros, and advances the position by the full length
 * regardless.
 */
#include "kxloopmanagement/loop/Files/IFileData.h"

#include <algorithm>

namespace loop {

void IFileData::read(std::span<uint8_t> to)
{
    const size_t count = readAt(m_position, to);
    std::ranges::fill(to.subspan(count), uint8_t(0));
    m_position += int64_t(to.size());
}

}  // namespace loop
