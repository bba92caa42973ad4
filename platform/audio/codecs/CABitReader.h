// Reads bit fields, most significant bit first. Past the end it reads zeros, and never fails.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

class CABitReader {
public:
    static constexpr int kTooManyBits = -50;

    explicit CABitReader(std::span<const uint8_t> data) : CABitReader(data, 8 * data.size()) {}
    // Reads at most the first `totalBits` bits of the data.
    CABitReader(std::span<const uint8_t> data, size_t totalBits)
        : m_data(data), m_totalBits(std::min(totalBits, 8 * data.size()))
    {
    }

    // Returns the next bits, right-aligned. Throws the int kTooManyBits if `count` exceeds 32.
    uint32_t ReadBits(uint32_t count)
    {
        if (count > 32)
            throw int(kTooManyBits);
        uint32_t bits = 0;
        for (const size_t end = m_position + count; m_position < end; ++m_position)
            bits = bits << 1 | (m_position < m_totalBits && (m_data[m_position / 8] << m_position % 8 & 0x80));
        return bits;
    }

    void SkipBits(size_t count) { m_position += count; }
    void AlignToByte() { m_position = (m_position + 7) / 8 * 8; }
    size_t BitsRead() const { return m_position; }

private:
    std::span<const uint8_t> m_data;
    size_t m_totalBits;
    size_t m_position = 0;
};
