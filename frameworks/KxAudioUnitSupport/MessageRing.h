// Single-producer, single-consumer ring buffer for messages of any size. Real-time safe on both sides.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace lv2 {

class MessageRing {
public:
    explicit MessageRing(size_t capacity) : m_bytes(std::bit_ceil(capacity)) {}

    // `tag` is user data. Returns false if there is no room.
    bool write(uint32_t tag, std::span<const uint8_t> message)
    {
        const Header header {tag, uint32_t(message.size())};
        const size_t end = m_end.load(std::memory_order_relaxed);
        const size_t used = end - m_begin.load(std::memory_order_acquire);
        if (message.size() > m_bytes.size() || used + sizeof header + message.size() > m_bytes.size())
            return false;
        copyIn(end, &header, sizeof header);
        copyIn(end + sizeof header, message.data(), message.size());
        m_end.store(end + sizeof header + message.size(), std::memory_order_release);
        return true;
    }

    // Returns the tag and size of the oldest message without removing it; -1 if there is none.
    int64_t peek(uint32_t& tag) const
    {
        if (isEmpty())
            return -1;
        Header header;
        copyOut(m_begin.load(std::memory_order_relaxed), &header, sizeof header);
        tag = header.tag;
        return header.size;
    }

    // Copies the oldest message into `room`, removes it, and returns its size; -1 if there is none. A message that does
    // not fit is dropped, and 0 is returned.
    int64_t read(uint32_t& tag, std::span<uint8_t> room)
    {
        const size_t begin = m_begin.load(std::memory_order_relaxed);
        if (begin == m_end.load(std::memory_order_acquire))
            return -1;
        Header header;
        copyOut(begin, &header, sizeof header);
        const size_t size = header.size <= room.size() ? header.size : 0;
        copyOut(begin + sizeof header, room.data(), size);
        m_begin.store(begin + sizeof header + header.size, std::memory_order_release);
        tag = header.tag;
        return int64_t(size);
    }

    bool isEmpty() const { return m_begin.load(std::memory_order_relaxed) == m_end.load(std::memory_order_acquire); }

private:
    struct Header {
        uint32_t tag = 0;
        uint32_t size = 0;
    };

    void copyIn(size_t at, const void* from, size_t size)
    {
        const size_t start = at & (m_bytes.size() - 1);
        const size_t first = std::min(size, m_bytes.size() - start);
        if (size > 0) {
            std::memcpy(&m_bytes[start], from, first);
            std::memcpy(m_bytes.data(), static_cast<const uint8_t*>(from) + first, size - first);
        }
    }
    void copyOut(size_t at, void* to, size_t size) const
    {
        const size_t start = at & (m_bytes.size() - 1);
        const size_t first = std::min(size, m_bytes.size() - start);
        if (size > 0) {
            std::memcpy(to, &m_bytes[start], first);
            std::memcpy(static_cast<uint8_t*>(to) + first, m_bytes.data(), size - first);
        }
    }

    std::vector<uint8_t> m_bytes;
    std::atomic<size_t> m_begin = 0;
    std::atomic<size_t> m_end = 0;
};

}  // namespace lv2
