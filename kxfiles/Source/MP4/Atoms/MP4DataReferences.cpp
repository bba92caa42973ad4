/*
 * Gives access to media data, which may lie in the parsed stream or in memory, and handles the
 * references that tell which file holds them. Parsing a media data atom only notes where its bytes
 * are; read() fetches them on demand, so the stream must remain usable. Data entries store a
 * location, which is resolved to a path relative to the movie's folder where necessary.
 */
#include "kxfiles/Source/MP4/Atoms/MP4DataReferences.h"

#include <functional>

#include "kxfiles/Source/MP4/MP4FileMapping.h"

// ---- Media data

uint64_t MP4MediaDataAtom::dataSize() const
{
    // The ranges follow each other without gaps, so the end of the last one is the size of them
    // all. Data in memory come after them.
    const uint64_t inFile = m_fileRanges.empty() ? 0 : m_fileRanges.back().position + m_fileRanges.back().size;
    return inFile + m_data.size();
}

MP4Err MP4MediaDataAtom::addData(std::span<const uint8_t> data)
{
    m_data.insert(m_data.end(), data.begin(), data.end());
    return MP4ErrNone;
}

void MP4MediaDataAtom::appendMediaData(const MP4MediaDataAtom& other)
{
    // One stream serves all ranges, so those already present must belong to the same one.
    m_stream = other.m_stream;
    // dataSize() grows with each range added: in an empty atom, ranges of 100 and 50 bytes get the
    // positions 0 and 100.
    for (const auto& range : other.m_fileRanges)
        m_fileRanges.push_back({range.offset, range.size, dataSize()});
}

MP4Err MP4MediaDataAtom::read(uint64_t offset, std::span<uint8_t> data) const
{
    // Written with a subtraction because offset + size could overflow.
    if (data.size() > dataSize() || offset > dataSize() - data.size())
        return MP4ErrBadArgument;
    const auto isBehind = [offset](const FileRange& range) { return range.position + range.size > offset; };
    // Starts at the first range that ends behind the offset. With ranges of 100 and 50 bytes,
    // reading 30 bytes at 90 takes 10 from the first and 20 from the second.
    for (auto range = std::ranges::partition_point(m_fileRanges, std::not_fn(isBehind));
         range != m_fileRanges.end() && !data.empty(); ++range) {
        const uint64_t within = offset - range->position;
        const auto count = size_t(std::min<uint64_t>(data.size(), range->size - within));
        if (const MP4Err error = m_stream->readAt(range->offset + within, data.first(count)))
            return error;
        data = data.subspan(count);
        offset += count;
    }
    // What remains is in memory and is located from the end: of 190 bytes, 40 of them in memory,
    // offset 160 is 30 before the end.
    if (!data.empty())
        std::copy_n(m_data.end() - ptrdiff_t(dataSize() - offset), data.size(), data.begin());
    return MP4ErrNone;
}

void MP4MediaDataAtom::code(MP4Coder& coder)
{
    if (coder.isReading()) {
        m_stream = &coder.stream();
        if (coder.left() > 0)
            m_fileRanges = {{m_stream->tell(), coder.left(), 0}};
        return m_stream->skip(coder.left());
    }
    coder.produce(dataSize(), [this](std::span<uint8_t> output) { return read(0, output); });
}

// ---- Entries

MP4Err MP4DataEntryAtom::addData(std::span<const uint8_t> data)
{
    // The size is counted even if there is no media data atom to receive the bytes.
    m_dataSize += data.size();
    return mediaData ? mediaData->addData(data) : MP4ErrNone;
}

void MP4DataEntryURLAtom::codeFields(MP4Coder& coder)
{
    const bool isWritten = !isSelfContained() && !location.empty();
    // When reading, an atom without further bytes has no location, and text() is not called.
    if (coder.isReading() ? coder.left() > 0 : isWritten)
        coder.text(location, "location");
}

void MP4DataEntryURNAtom::codeFields(MP4Coder& coder)
{
    MP4Handle both;
    if (!isSelfContained() && !location.empty())
        for (const auto* text : {&nameURN, &location}) {
            both.insert(both.end(), text->begin(), text->end());
            both.push_back(0);
        }
    // Holds both strings, each ended by a zero byte. When reading, the first zero is required,
    // while the location may also end with the data.
    coder.rest(both, "nameURN");
    if (!coder.isReading() || both.empty())
        return;
    const auto nameEnd = std::ranges::find(both, 0);
    if (nameEnd == both.end())
        return coder.fail(MP4ErrMalformed);
    nameURN.assign(both.begin(), nameEnd);
    location.assign(nameEnd + 1, std::find(nameEnd + 1, both.end(), 0));
}

// ---- Their list

MP4DataEntryAtom* MP4DataReferenceAtom::getEntry(uint32_t index) const
{
    // Indices count from 1. The result is also null if the atom in the list is not a data entry.
    return index >= 1 && index <= m_entries.size() ? dynamic_cast<MP4DataEntryAtom*>(m_entries[index - 1].get())
                                                   : nullptr;
}

void MP4DataReferenceAtom::codeFields(MP4Coder& coder) { coder.records(m_entries, MP4ParseAtom); }

MP4Err MP4DataInformationAtom::adopt(MP4Atom& child)
{
    return child.type == bytes::fourCC("dref") ? place(dataReference, child) : MP4ErrNone;
}

// ---- Other files

MP4Err MP4ResolveDataEntryPath(const MP4FileMapping* movieFile, const MP4DataEntryAtom& entry, std::string& path)
{
    if (entry.isMovieFile() || entry.location.empty())
        return MP4ErrBadArgument;
    path = MP4PathFromURL(entry.location);
    // A location that MP4PathFromURL() leaves unchanged is taken as relative to the movie. The
    // folder is put before it without a separator, so it must end with one.
    if (movieFile && path == entry.location)
        path = movieFile->folder + path;
    return MP4ErrNone;
}

MP4Err MP4DataEntryExists(const MP4FileMapping* movieFile, const MP4DataEntryAtom& entry)
{
    std::string path;
    const MP4Err error = MP4ResolveDataEntryPath(movieFile, entry, path);
    return error != MP4ErrNone ? error : MP4FileExists(path);
}
