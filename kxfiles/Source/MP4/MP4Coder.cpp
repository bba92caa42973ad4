/*
 * Holds the parts of the coder that are not templates, and the entry points of records. A record's
 * code() runs unchanged in three modes: reading from a stream, measuring without output, and
 * writing to a buffer. Writing depends on the size found by measuring, so computeSize() comes
 * before serialise() into a span.
 */
#include "kxfiles/Source/MP4/MP4Coder.h"

void MP4Coder::field24(uint32_t& value, const char* label)
{
    // 0x012345 is stored as 0x01 and then 0x2345. Bits above the 24th are cleared in the variable
    // too, even when writing.
    uint8_t high = uint8_t(value >> 16);
    auto low = uint16_t(value);
    field(high);
    field(low);
    value = uint32_t(high) << 16 | low;
    if (m_stream && label)
        m_stream->message("%s = %u", label, value);
}

void MP4Coder::field(uint64_t& value, bool isWide, const char* label)
{
    if (isWide)
        return field(value, label);
    auto low = uint32_t(value);
    field(low, label);
    // Only reading assigns back; otherwise measuring or writing would cut the caller's value to 32
    // bits.
    if (m_stream)
        value = low;
}

void MP4Coder::data(std::span<uint8_t> value, const char* label)
{
    if (m_stream)
        m_stream->readData(value, label);
    else if (auto* to = take(value.size()))
        std::ranges::copy(value, to);
}

void MP4Coder::data(MP4Handle& value, uint64_t size, const char* label)
{
    if (m_stream) {
        // Checked before resizing, so that a false size in a file cannot cause a huge allocation.
        if (!holds(size, 1))
            return;
        value.resize(size_t(size));
    }
    data(std::span(value), label);
}

void MP4Coder::shortData(MP4Handle& value, const char* label)
{
    if (value.size() > UINT8_MAX)
        fail(MP4ErrSizeTooLarge);
    auto length = uint8_t(value.size());
    field(length);
    data(value, length, label);
}

void MP4Coder::text(std::string& value, const char* label)
{
    MP4Handle stored(value.begin(), value.end());
    // When reading, rest() replaces this content, and the text may lack a final zero; find() then
    // returns the end and all bytes are kept.
    stored.push_back(0);
    rest(stored, label);
    if (m_stream)
        value.assign(stored.begin(), std::ranges::find(stored, 0));
}

void MP4Coder::record(MP4Record& record)
{
    // Measuring sets the nested record's size, and the later writing pass relies on it. The
    // position advances here because serialise() writes through a coder of its own.
    if (!m_isWriting)
        fail(record.computeSize());
    else if (m_status == MP4ErrNone)
        fail(m_position > m_output.size() ? MP4ErrShortData : record.serialise(m_output.subspan(size_t(m_position))));
    m_position += record.size;
}

MP4Err MP4Record::parse(MP4InputStream& stream)
{
    MP4Coder coder(stream);
    code(coder);
    return stream.status();
}

MP4Err MP4Record::computeSize()
{
    prepare();
    MP4Coder coder;
    if (isWritten()) {
        codeHeader(coder);
        code(coder);
    }
    if (coder.position() > UINT32_MAX)
        return MP4ErrSizeTooLarge;
    size = uint32_t(coder.position());
    return coder.status();
}

MP4Err MP4Record::serialise(std::span<uint8_t> buffer)
{
    if (!isWritten())
        return MP4ErrNone;
    if (size > buffer.size())
        return MP4ErrShortData;
    MP4Coder coder(buffer.first(size));
    codeHeader(coder);
    code(coder);
    // Catches a record that wrote fewer bytes than were measured; writing more already fails in
    // take().
    return coder.status() == MP4ErrNone && coder.position() != size ? MP4ErrMalformed : coder.status();
}

MP4Err MP4Record::serialise(MP4Handle& handle)
{
    if (const MP4Err error = computeSize())
        return error;
    handle.resize(size);
    return serialise(std::span(handle));
}
