/*
 * Writers reserve a place by advancing the write index and then fill it; the host empties the
 * places in order.
 */
#include "kxaudioengine/Engine/Handoff/ErrorRing.h"

Long ErrorRing::write(Long code)
{
    if (code == 0)
        return 0;
    uint32_t place = m_write.load();
    do {
        if (place - m_read.load() >= kSize - 1)
            return code;
    } while (!m_write.compare_exchange_weak(place, place + 1));
    m_codes[place % kSize].store(int16_t(code));
    return code;
}

std::optional<Long> ErrorRing::peek() const
{
    const Long code = m_codes[m_read.load() % kSize].load();
    return code ? std::optional(code) : std::nullopt;
}

std::optional<Long> ErrorRing::take()
{
    const uint32_t place = m_read.load();
    // A place that is reserved but not yet filled also reads 0; the codes behind it wait until it
    // is filled.
    const Long code = m_codes[place % kSize].exchange(0);
    if (!code)
        return std::nullopt;
    m_read.store(place + 1);
    return code;
}

void ErrorRing::clear()
{
    while (take()) {
    }
}
