// Reads and writes numbers in files and messages with an explicit byte order, independent of the machine's. Readers and
// writers check bounds: nothing is read or written past the end.
#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

enum class ByteOrder : uint8_t { Big, Little };

template <typename T>
concept Number = std::integral<T> || std::floating_point<T>;

namespace bytes {

// The unsigned integer that has the size of T.
template <Number T>
using Bits = std::conditional_t<sizeof(T) == 1, uint8_t,
    std::conditional_t<sizeof(T) == 2, uint16_t, std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>>>;

// Reads a number from sizeof(T) bytes; the caller has made sure that they are there.
template <Number T>
T load(const void* from, ByteOrder order)
{
    const auto* p = static_cast<const uint8_t*>(from);
    Bits<T> bits = 0;
    for (size_t i = 0; i < sizeof(T); ++i) {
        const size_t place = order == ByteOrder::Big ? sizeof(T) - 1 - i : i;
        bits = static_cast<Bits<T>>(bits | static_cast<Bits<T>>(Bits<T>(p[i]) << (8 * place)));
    }
    return std::bit_cast<T>(bits);
}

// Writes a number into sizeof(T) bytes; the caller has made sure that they are there.
template <Number T>
void store(void* to, T value, ByteOrder order)
{
    auto* p = static_cast<uint8_t*>(to);
    const auto bits = std::bit_cast<Bits<T>>(value);
    for (size_t i = 0; i < sizeof(T); ++i) {
        const size_t place = order == ByteOrder::Big ? sizeof(T) - 1 - i : i;
        p[i] = static_cast<uint8_t>(bits >> (8 * place));
    }
}

template <Number T> T loadBig(const void* from) { return load<T>(from, ByteOrder::Big); }
template <Number T> T loadLittle(const void* from) { return load<T>(from, ByteOrder::Little); }
template <Number T> void storeBig(void* to, T value) { store(to, value, ByteOrder::Big); }
template <Number T> void storeLittle(void* to, T value) { store(to, value, ByteOrder::Little); }

// 'abcd' as the number that files store big-endian: fourCC("RIFF") == 0x52494646.
constexpr uint32_t fourCC(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8
        | uint32_t(uint8_t(text[3]));
}

}  // namespace bytes

// Reads numbers one after another. A read past the end returns 0 and sets failed() permanently, so that callers can
// read a whole record and check once.
class ByteReader {
public:
    explicit ByteReader(std::span<const uint8_t> data, ByteOrder order = ByteOrder::Big) : m_data(data), m_order(order)
    {
    }

    template <Number T>
    T read()
    {
        const auto* from = take(sizeof(T));
        return from ? bytes::load<T>(from, m_order) : T {};
    }

    // Returns the next `count` bytes, or an empty span if fewer are left.
    std::span<const uint8_t> readBytes(size_t count)
    {
        const auto* from = take(count);
        return from ? std::span(from, count) : std::span<const uint8_t>();
    }

    void skip(size_t count) { take(count); }
    void seek(size_t position)
    {
        if (position > m_data.size())
            m_failed = true;
        else
            m_position = position;
    }

    bool failed() const { return m_failed; }
    size_t position() const { return m_position; }
    size_t left() const { return m_data.size() - m_position; }
    ByteOrder order() const { return m_order; }

private:
    const uint8_t* take(size_t count)
    {
        if (m_failed || count > left()) {
            m_failed = true;
            return nullptr;
        }
        const auto* from = m_data.data() + m_position;
        m_position += count;
        return from;
    }

    std::span<const uint8_t> m_data;
    size_t m_position = 0;
    ByteOrder m_order;
    bool m_failed = false;
};

// Appends numbers to a growing buffer.
class ByteWriter {
public:
    explicit ByteWriter(ByteOrder order = ByteOrder::Big) : m_order(order) {}

    template <Number T>
    void write(std::type_identity_t<T> value)
    {
        const auto at = m_data.size();
        m_data.resize(at + sizeof(T));
        bytes::store<T>(m_data.data() + at, value, m_order);
    }

    void writeBytes(std::span<const uint8_t> data) { m_data.insert(m_data.end(), data.begin(), data.end()); }
    void writeText(std::string_view text) { m_data.insert(m_data.end(), text.begin(), text.end()); }
    void writeZeros(size_t count) { m_data.resize(m_data.size() + count); }

    // Overwrites an earlier number, such as a chunk's size. `position` must lie before the end.
    template <Number T>
    void overwrite(size_t position, std::type_identity_t<T> value)
    {
        if (position + sizeof(T) <= m_data.size())
            bytes::store<T>(m_data.data() + position, value, m_order);
    }

    size_t size() const { return m_data.size(); }
    const std::vector<uint8_t>& data() const { return m_data; }
    std::vector<uint8_t> takeData() { return std::move(m_data); }

private:
    std::vector<uint8_t> m_data;
    ByteOrder m_order;
};
