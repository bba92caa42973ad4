// Defines the fields of a record once, for reading, measuring and writing:
//
//     void MP4SoundMediaHeaderAtom::codeFields(MP4Coder& coder)
//     {
//         coder.field(balance, "balance");
//         coder.field(reserved, "reserved");
//     }
//
// Numbers are big-endian, with the width of their variable. Errors are sticky, as in MP4InputStream. Labels are for
// debug output.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>

#include "kxfiles/Source/MP4/MP4InputStream.h"

class MP4Record;

class MP4Coder {
public:
    explicit MP4Coder(MP4InputStream& stream) : m_stream(&stream) {}
    explicit MP4Coder(std::span<uint8_t> output) : m_output(output), m_isWriting(true) {}
    // A coder that only measures.
    MP4Coder() = default;

    bool isReading() const { return m_stream != nullptr; }
    MP4InputStream& stream() const { return *m_stream; }
    // Reading: the number of bytes left in the record.
    uint64_t left() const { return m_stream->available(); }
    // Writing and measuring: the number of bytes so far.
    uint64_t position() const { return m_position; }

    MP4Err status() const { return m_stream ? m_stream->status() : m_status; }
    void fail(MP4Err error)
    {
        if (m_stream)
            m_stream->fail(error);
        else if (m_status == MP4ErrNone)
            m_status = error;
    }

    template <Number T>
    void field(T& value, const char* label = nullptr)
    {
        if (m_stream)
            value = m_stream->read<T>(label);
        else if (auto* to = take(sizeof(T)))
            bytes::storeBig(to, value);
    }
    // The low 24 bits.
    void field24(uint32_t& value, const char* label = nullptr);
    // Stored with 64 bits if `isWide`, else with 32.
    void field(uint64_t& value, bool isWide, const char* label);
    void data(std::span<uint8_t> value, const char* label = nullptr);
    // Reading: `size` bytes; fails if there are fewer. Writing: the whole value.
    void data(MP4Handle& value, uint64_t size, const char* label = nullptr);
    // The rest of the record.
    void rest(MP4Handle& value, const char* label = nullptr) { data(value, m_stream ? left() : 0, label); }

    // The same for bytes of no use here. Very many are left out: free space can have any size.
    void unusedRest(MP4Handle& value, const char* label)
    {
        constexpr uint64_t kMostToKeep = 1 << 24;
        if (!m_stream || left() <= kMostToKeep)
            rest(value, label);
    }

    // Up to 255 bytes, preceded by a byte with their number.
    void shortData(MP4Handle& value, const char* label = nullptr);
    // Reading: the rest of the record, up to the first zero. It is written with a zero at its end.
    void text(std::string& value, const char* label);

    // A 32-bit field with the number of items in a list. Returns the number in the file.
    template <typename T>
    uint32_t count(const std::vector<T>& list, const char* label = "entryCount")
    {
        auto number = uint32_t(list.size());
        field(number, label);
        return number;
    }
    template <Number T>
    void table(std::vector<T>& numbers, uint64_t count);
    // `codeItem` codes one item, which has `itemSize` bytes.
    template <typename T>
    void list(std::vector<T>& items, uint64_t count, size_t itemSize, auto codeItem);

    // A list of records up to the end of this one, preceded by their number. `parse` reads one from the stream.
    template <typename Record>
    void records(std::vector<std::unique_ptr<Record>>& list, auto parse);

    // Writing and measuring: `size` bytes, which `write` produces.
    void produce(uint64_t size, auto write)
    {
        if (auto* to = take(size))
            fail(write(std::span(to, size_t(size))));
    }
    // Writing and measuring: a record within this one.
    void record(MP4Record& record);
    // Reading: fails if there are unexpected bytes at the end of the record, unless the stream is forgiving.
    void expectEnd()
    {
        if (m_stream && left() > 0 && !m_stream->isForgiving())
            fail(MP4ErrMalformed);
    }

private:
    // Returns room for `count` bytes; null while measuring, and if there is not enough room.
    uint8_t* take(uint64_t count)
    {
        const uint64_t start = m_position;
        m_position += count;
        if (!m_isWriting || m_status != MP4ErrNone)
            return nullptr;
        if (m_position > m_output.size()) {
            m_status = MP4ErrShortData;
            return nullptr;
        }
        return m_output.data() + start;
    }
    // Whether the record is large enough for the number of items that it declares, and they can be kept in memory.
    bool holds(uint64_t count, size_t itemSize)
    {
        if (count > left() / itemSize)
            fail(MP4ErrShortData);
        else if (!m_stream->keep(count * itemSize))
            fail(MP4ErrSizeTooLarge);
        return status() == MP4ErrNone;
    }

    MP4InputStream* m_stream = nullptr;
    std::span<uint8_t> m_output;
    uint64_t m_position = 0;
    MP4Err m_status = MP4ErrNone;
    bool m_isWriting = false;
};

// A block of bytes in a file: an atom or a descriptor.
class MP4Record {
public:
    MP4Record() = default;
    virtual ~MP4Record() = default;
    MP4Record(const MP4Record&) = delete;

    // Includes the header. As read, or as last computed.
    uint32_t size = 0;

    // Parses the fields after the header, up to the end of the stream's section.
    MP4Err parse(MP4InputStream& stream);
    MP4Err computeSize();
    // Writes exactly `size` bytes.
    MP4Err serialise(std::span<uint8_t> buffer);
    // Also computes the size.
    MP4Err serialise(MP4Handle& handle);

protected:
    virtual void codeHeader(MP4Coder& coder) = 0;  // only for writing and measuring
    virtual void code(MP4Coder& coder) = 0;
    // Called before measuring.
    virtual void prepare() {}
    // False for records that are left out; their size is 0.
    virtual bool isWritten() const { return true; }
};

template <Number T>
void MP4Coder::table(std::vector<T>& numbers, uint64_t count)
{
    if (m_stream) {
        if (!holds(count, sizeof(T)))
            return;
        numbers.resize(size_t(count));
        m_stream->readData({reinterpret_cast<uint8_t*>(numbers.data()), numbers.size() * sizeof(T)});
        for (auto& number : numbers)
            number = bytes::loadBig<T>(&number);
    } else if (auto* to = take(numbers.size() * sizeof(T))) {
        for (size_t i = 0; i < numbers.size(); ++i)
            bytes::storeBig(to + i * sizeof(T), numbers[i]);
    }
}

template <typename T>
void MP4Coder::list(std::vector<T>& items, uint64_t count, size_t itemSize, auto codeItem)
{
    if (m_stream) {
        if (!holds(count, itemSize))
            return;
        items.resize(size_t(count));
    }
    for (auto& item : items)
        codeItem(item);
}

template <typename Record>
void MP4Coder::records(std::vector<std::unique_ptr<Record>>& list, auto parse)
{
    const uint32_t number = count(list);
    if (!isReading()) {
        for (auto& each : list)
            record(*each);
        return;
    }
    for (std::unique_ptr<Record> next; list.size() < number; list.push_back(std::move(next)))
        if (parse(stream(), next) != MP4ErrNone)
            return;
    expectEnd();
}
