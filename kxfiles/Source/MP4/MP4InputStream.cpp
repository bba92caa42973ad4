/*
 * Reads bytes from memory or a data source, within nested sections that limit how far a read may
 * go. Small reads are served from a window that is refilled at the current position; large ones go
 * directly to their destination. The first error sticks, and later reads then yield zeros without
 * moving, so callers can check the status once after many fields. Two budgets, for kept bytes and
 * claimed items, cover the whole stream.
 */
#include "kxfiles/Source/MP4/MP4InputStream.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"
#include "platform/base/LargestSizes.h"

namespace {

constexpr size_t kWindowSize = 16384;
constexpr int kDeepest = 32;
constexpr int kMostSections = 1 << 20;

}  // namespace

// The window spans all the data from the start, so it never needs a refill.
MP4InputStream::MP4InputStream(std::span<const uint8_t> data) : m_size(data.size()), m_window(data), m_end(data.size())
{
}

MP4InputStream::MP4InputStream(XStreamDataSource& source, uint64_t size) : m_source(&source), m_size(size), m_end(size)
{
}

void MP4InputStream::fail(MP4Err error)
{
    if (m_status == MP4ErrNone)
        m_status = error;
}

MP4Err MP4InputStream::readAt(uint64_t offset, std::span<uint8_t> data)
{
    // Compared by subtraction, since offset + size could overflow.
    if (data.size() > m_size || offset > m_size - data.size())
        return MP4ErrShortData;
    if (!m_source) {
        std::ranges::copy(m_window.subspan(size_t(offset), data.size()), data.begin());
        return MP4ErrNone;
    }
    uint32_t actual = 0;
    const MP4Err status = m_source->ReadBytes({.flags = kXStreamReadDirectly}, int64_t(offset), data, actual);
    return status == 0 && actual < data.size() ? MP4ErrShortData : status;
}

void MP4InputStream::readBytes(std::span<uint8_t> data)
{
    if (data.size() > available())
        fail(MP4ErrShortData);
    if (m_status == MP4ErrNone && data.size() >= kWindowSize) {
        fail(readAt(m_position, data));
    } else if (m_status == MP4ErrNone) {
        // With a window of 16384 bytes from 0, a read of 4 bytes at 16382 would end at 16386, so a
        // new window starts at 16382.
        const bool isInWindow =
            m_position >= m_windowStart && m_position + data.size() <= m_windowStart + m_window.size();
        if (!isInWindow) {
            // Limited by the whole data and not by the section, so the window can also serve reads
            // after the section ends.
            m_buffer.resize(size_t(std::min<uint64_t>(kWindowSize, m_size - m_position)));
            m_window = m_buffer;
            m_windowStart = m_position;
            fail(readAt(m_position, m_buffer));
        }
        std::ranges::copy(m_window.subspan(size_t(m_position - m_windowStart), data.size()), data.begin());
    }
    if (m_status == MP4ErrNone)
        m_position += data.size();
    else
        std::ranges::fill(data, 0);
}

void MP4InputStream::readData(std::span<uint8_t> data, const char* label)
{
    readBytes(data);
    if (label)
        message("%s = [%zu bytes of data]", label, data.size());
}

void MP4InputStream::skip(uint64_t count)
{
    if (count > available())
        fail(MP4ErrShortData);
    else
        m_position += count;
}

bool MP4InputStream::keep(uint64_t bytes)
{
    // m_kept never exceeds the limit, so the subtraction cannot wrap, whereas adding a huge
    // `bytes` to it could.
    const bool isGranted = bytes <= largest::tablesInMovie - m_kept;
    m_kept += isGranted ? bytes : 0;
    return isGranted;
}

bool MP4InputStream::claim(uint64_t items)
{
    const bool isGranted = items <= std::min<uint64_t>(m_size, largest::emptySamplesInMovie) - m_claimed;
    m_claimed += isGranted ? items : 0;
    return isGranted;
}

void MP4InputStream::message(const char* format, ...) const
{
    if (!m_debug)
        return;
    constexpr int kIndent = 4;
    std::printf("%*s", m_depth * kIndent, "");
    va_list arguments;
    va_start(arguments, format);
    std::vprintf(format, arguments);
    va_end(arguments);
    std::putchar('\n');
}

MP4InputStream::Section::Section(MP4InputStream& stream, uint64_t size) : m_stream(stream), m_outerEnd(stream.m_end)
{
    if (size > stream.available())
        stream.fail(MP4ErrShortData);
    else
        stream.m_end = stream.m_position + size;
    // The depth is raised even after a failure, because the destructor always lowers it. The 33rd
    // nested level fails.
    if (++stream.m_depth > kDeepest || ++stream.m_numSections > kMostSections)
        stream.fail(MP4ErrMalformed);
}

MP4InputStream::Section::~Section()
{
    // Leaving a section skips whatever its parser did not read, so the next one starts at the
    // right place. This must use the inner end before the outer one is restored.
    m_stream.m_position = m_stream.m_end;
    m_stream.m_end = m_outerEnd;
    --m_stream.m_depth;
}
