// The bytes that atoms and descriptors are parsed from: those of a file, or bytes in memory.
//
// A failure stays: from then on all reads give zeros, so that a record can be read whole and status() asked once.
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

    // Reads anywhere in the stream, and leaves its position and status alone.
    MP4Err readAt(uint64_t offset, std::span<uint8_t> data);

    // Counts items that a record announces without a byte for each. All such items of a stream together can be no more
    // than it has bytes: otherwise a small file could ask for any amount of memory. Returns whether they may be made.
    bool claim(uint64_t items);

    // The part of a stream that one record has. No read goes beyond it, and afterwards the stream stands at its end.
    // Too many sections, and too many within each other, fail.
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

    // Whether atoms that a record does not know, or that this library has no use for, are passed over where they would
    // else be refused.
    bool isForgiving() const { return m_isForgiving; }
    void setForgiving(bool isForgiving) { m_isForgiving = isForgiving; }

private:
    void readBytes(std::span<uint8_t> data);

    XStreamDataSource* const m_source = nullptr;
    const uint64_t m_size;
    // What is in memory: all of the data, or a piece of the file.
    std::span<const uint8_t> m_window;
    uint64_t m_windowStart = 0;
    std::vector<uint8_t> m_buffer;

    uint64_t m_position = 0;
    uint64_t m_end;
    uint64_t m_claimed = 0;
    int m_depth = 0;
    int m_numSections = 0;
    MP4Err m_status = MP4ErrNone;
    bool m_debug = false;
    bool m_isForgiving = false;
};
