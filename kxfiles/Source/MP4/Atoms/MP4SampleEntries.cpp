/*
 * Reads and writes the entries that tell how samples are decoded, and the descriptors tied to
 * them. Each codeFields() serves both directions: the coder decides whether a field is filled or
 * stored, so the order of the calls is the layout in the file. For an entry, code() handles the
 * common head, lets the type add its own fields, then takes one child atom and keeps the rest as
 * raw data.
 */
#include "kxfiles/Source/MP4/Atoms/MP4SampleEntries.h"

using bytes::fourCC;

void MP4ESDAtom::codeFields(MP4Coder& coder)
{
    if (!coder.isReading()) {
        if (descriptor)
            coder.record(*descriptor);
    } else if (coder.left() == 0) {
        coder.stream().message("Warning: ESD size is zero");
    } else {
        MP4ParseDescriptor(coder.stream(), descriptor);
    }
}

// ---- Entries

void MP4SampleEntryAtom::code(MP4Coder& coder)
{
    coder.data(reserved, "reserved");
    coder.field(dataReferenceIndex, "dataReferenceIndex");
    codeFields(coder);
    // The child comes directly after the fields of the type, so those must all be consumed first.
    // A generic entry has no child on reading, and everything after its head ends up in data.
    if (coder.isReading() && m_hasChild && coder.left() > 0)
        MP4ParseAtom(coder.stream(), child);
    else if (child && !coder.isReading())
        coder.record(*child);
    coder.rest(data, "data");
}

void MP4AudioSampleEntryAtom::codeFields(MP4Coder& coder)
{
    coder.data(reserved2, "reserved2");
    coder.field(channelCount, "reserved3");
    coder.field(sampleSize, "reserved4");
    coder.field(reserved5, "reserved5");
    coder.field(timeScale, "timeScale");
    coder.field(timeScaleFraction, "reserved6");
}

void MP4VisualSampleEntryAtom::codeFields(MP4Coder& coder)
{
    coder.data(reserved2, "reserved2");
    coder.field(width, "width");
    coder.field(height, "height");
    coder.field(horizontalResolution, "reserved4");
    coder.field(verticalResolution, "reserved5");
    coder.field(reserved6, "reserved6");
    coder.field(frameCount, "reserved7");
    coder.field(nameLength, "nameLength");
    coder.data(name31, "name31");
    coder.field(depth, "reserved8");
    coder.field(reserved9, "reserved9");
}

// ---- Their list

MP4Err MP4ParseSampleEntry(MP4InputStream& stream, std::unique_ptr<MP4SampleEntryAtom>& entry)
{
    // Types outside this list become a generic entry, so an unknown format can still be listed and
    // written again.
    constexpr uint32_t kModelled[] = {fourCC("mp4s"), fourCC("mp4v"), fourCC("mp4a")};
    std::unique_ptr<MP4Atom> atom;
    const MP4Err error = MP4ParseAtomWithDefault(stream, kModelled, fourCC("!gnr"), atom);
    // Ownership moves to entry even when an error is returned.
    entry.reset(static_cast<MP4SampleEntryAtom*>(atom.release()));  // the four types that it can have are such entries
    return error;
}

void MP4SampleDescriptionAtom::codeFields(MP4Coder& coder) { coder.records(m_entries, MP4ParseSampleEntry); }

// ---- Object descriptor

void MP4ObjectDescriptorAtom::codeFields(MP4Coder& coder)
{
    if (coder.isReading())
        MP4ParseDescriptor(coder.stream(), m_descriptor);
    else if (m_descriptor)
        coder.record(*m_descriptor);
}

MP4Err MP4ObjectDescriptorAtom::setDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    // A second descriptor is refused and destroyed with the parameter, and the first stays.
    if (m_descriptor)
        return MP4ErrBadArgument;
    m_descriptor = std::move(descriptor);
    // The new descriptor must not be null, as its size is computed at once.
    return m_descriptor->computeSize();
}
