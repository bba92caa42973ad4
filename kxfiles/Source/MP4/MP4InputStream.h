// The input for parsing atoms and descriptors: a file or memory.
//
// Errors are sticky: after a failure all reads return zeros, so that a whole record can be read before checking
// status() once.
#pragma once

#include <span>

#include "kxfiles/Source/MP4/MP4Err.h"
#include "platform/base/Bytes.h"

class XStreamDataSource;

class MP4InputStream {
public:
    // The bytes must outlive the stream.
    explicit MP4InputStream(std::span<const uint8_t> data);
    // The first `size` bytes of the source.
    MP4InputStream(XStreamDataSource& source, uint64_t size);
    MP4InputStream(const MP4InputStream&) = delete;

    MP4Err status() const { return m_status; }
    void fail(MP4Err error);

    uint64_t size() const { return m_size; }
    // Up to the end of the innermost section.
    uint64_t available() const { return m_end - m_position; }
    // Counts from the start of the stream.
    uint64_t tell() const { return m_position; }

    // A big-endian number.
    template <Number T>
    T read(const char* label = nullptr)
    {
        uint8_t stored[sizeof(T)];
        readBytes(stored);
        const auto value = bytes::loadBig<T>(stored);
        if (label)
            message("%s = %lld", label, static_cast<long long>(value));
        return value;
    }
    void readData(std::span<uint8_t> data, const char* label = nullptr);
    void skip(uint64_t count);

    // Reads at any offset without changing the stream's position and status.
    MP4Err readAt(uint64_t offset, std::span<uint8_t> data);

    // Limits memory usage for what records contain. Returns whether so many more bytes may be kept.
    bool keep(uint64_t bytes);
    // Limits memory usage for items that a record declares without storing at least one byte for each: their total must
    // not exceed the stream's size. Returns whether they may be allocated.
    bool claim(uint64_t items);

    // Scope guard that restricts the stream to one record: reads cannot go beyond it, and at the end the stream is
    // positioned after it. Fails if there are too many sections or they are nested too deeply.
    class Section {
    public:
        Section(MP4InputStream& stream, uint64_t size);
        ~Section();
        Section(const Section&) = delete;

    private:
        MP4InputStream& m_stream;
        const uint64_t m_outerEnd;
    };

    // Prints a line to standard output while debugging is on.
    [[gnu::format(printf, 2, 3)]] void message(const char* format, ...) const;
    void setDebug(bool debug) { m_debug = debug; }

    // Whether unknown and unsupported atoms are skipped instead of rejected.
    bool isForgiving() const { return m_isForgiving; }
    void setForgiving(bool isForgiving) { m_isForgiving = isForgiving; }

private:
    void readBytes(std::span<uint8_t> data);

    XStreamDataSource* const m_source = nullptr;
    const uint64_t m_size;
    // The part of the data that is in memory.
    std::span<const uint8_t> m_window;
    uint64_t m_windowStart = 0;
    std::vector<uint8_t> m_buffer;

    uint64_t m_position = 0;
    uint64_t m_end;
    uint64_t m_kept = 0;
    uint64_t m_claimed = 0;
    int m_depth = 0;
    int m_numSections = 0;
    MP4Err m_status = MP4ErrNone;
    bool m_debug = false;
    bool m_isForgiving = false;
};
