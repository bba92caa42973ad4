/*
 * Reads atoms from a stream and codes their common parts. Parsing checks the header, confines the
 * stream to the atom's body, creates an object for the type and lets it parse itself. Containers
 * call the same parser for their children, so nested atoms are read recursively. The code()
 * methods serve both reading and writing, depending on the coder.
 */
#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kUserType = fourCC("uuid");
constexpr uint32_t kLargeSizeFollows = 1;

struct Header {
    uint32_t size = 0;
    uint32_t type = 0;
    std::array<uint8_t, 16> extendedType {};
};

MP4Err readHeader(MP4InputStream& stream, Header& header)
{
    // Both are taken before the first read, so that the size, which includes the header, can be
    // compared with them.
    const uint64_t start = stream.tell(), available = stream.available();
    const auto stored = stream.read<uint32_t>();
    uint64_t size = stored == 0 ? available : stored;  // 0: up to the end
    header.type = stream.read<uint32_t>();
    if ((header.type == fourCC("chap") || header.type == fourCC("vmhd")) && !stream.isForgiving())
        return MP4ErrMalformed;
    if (stored == kLargeSizeFollows)
        size = stream.read<uint64_t>();
    if (header.type == kUserType)
        stream.readData(header.extendedType);
    // Must precede the checks of the size, which means nothing if a read has failed.
    if (stream.status() != MP4ErrNone)
        return stream.status();
    if (size > UINT32_MAX)
        return MP4ErrSizeTooLarge;
    // The atom must fit into the enclosing data and cover its own header: a 'uuid' atom of size 20
    // is malformed, as its header takes 24 bytes.
    if (size > available || size < stream.tell() - start)
        return MP4ErrMalformed;
    header.size = uint32_t(size);
    return MP4ErrNone;
}

}  // namespace

void MP4Atom::codeHeader(MP4Coder& coder)
{
    coder.field(size);
    coder.field(type);
    if (type == kUserType)
        coder.data(extendedType);
}

void MP4FullAtom::code(MP4Coder& coder)
{
    // The version and the flags come first, so codeFields() can depend on them.
    coder.field(version, "atom version");
    coder.field24(flags, "atom flags");
    codeFields(coder);
}

MP4Err MP4ContainerAtom::addAtom(std::unique_ptr<MP4Atom> atom)
{
    // The atom is stored before adopt() keeps a pointer to it, and removed again if adopt()
    // refuses it. Pointers to children stay valid when the vector grows, as it holds only
    // unique_ptrs.
    m_children.push_back(std::move(atom));
    const MP4Err error = adopt(*m_children.back());
    if (error != MP4ErrNone)
        m_children.pop_back();
    return error;
}

void MP4ContainerAtom::removeAtom(const MP4Atom& atom)
{
    // Destroys the atom, so the container's member for it must already point elsewhere; replace()
    // sees to that.
    std::erase_if(m_children, [&atom](const auto& child) { return child.get() == &atom; });
}

void MP4ContainerAtom::code(MP4Coder& coder)
{
    if (coder.isReading()) {
        readChildren(coder);
        return coder.expectEnd();
    }
    for (auto& child : m_children)
        coder.record(*child);
}

void MP4ContainerAtom::readChildren(MP4Coder& coder)
{
    while (coder.status() == MP4ErrNone && coder.left() >= kSmallest) {
        // Padding atoms are dropped here and thus are not written again with the container.
        std::unique_ptr<MP4Atom> child;
        if (MP4ParseAtom(coder.stream(), child) != MP4ErrNone || child->type == fourCC("free")
            || child->type == fourCC("skip"))
            continue;
        // A child that the container refuses is already destroyed. A forgiving stream goes on
        // without it.
        if (const MP4Err error = addAtom(std::move(child)); !coder.stream().isForgiving())
            coder.fail(error);
    }
}

MP4Err MP4ParseAtom(MP4InputStream& stream, std::unique_ptr<MP4Atom>& atom)
{
    return MP4ParseAtomWithDefault(stream, {}, 0, atom);
}

MP4Err MP4ParseAtomWithDefault(MP4InputStream& stream, std::span<const uint32_t> allowedTypes, uint32_t defaultType,
    std::unique_ptr<MP4Atom>& atom)
{
    atom.reset();
    stream.message("{");
    const uint64_t start = stream.tell();
    Header header;
    if (const MP4Err error = readHeader(stream, header)) {
        stream.fail(error);
        return error;
    }
    {
        // For a 'uuid' atom of 40 bytes, whose header takes 24, the body has 16.
        const MP4InputStream::Section body(stream, start + header.size - stream.tell());
        const bool isAllowed = allowedTypes.empty() || std::ranges::count(allowedTypes, header.type) > 0;
        auto parsed = MP4CreateAtom(isAllowed ? header.type : defaultType);
        // The object may have been created for the default type, so the type that was read is put
        // back.
        parsed->type = header.type;
        parsed->extendedType = header.extendedType;
        parsed->size = header.size;
        parsed->streamOffset = start;
        stream.message("atom size is %u", header.size);
        stream.message("atom type is '%s'", MP4FourCCToString(header.type).c_str());
        stream.message("atom name is '%s'", parsed->name);
        // The caller's pointer stays null if the body could not be parsed.
        if (stream.status() == MP4ErrNone && parsed->parse(stream) == MP4ErrNone)
            atom = std::move(parsed);
        if (stream.available() > 0)
            stream.message("##### atom size is %u but parse used %llu bytes ####", header.size,
                static_cast<unsigned long long>(stream.tell() - start));
    }
    stream.message("}");
    return stream.status();
}

std::string MP4FourCCToString(uint32_t code)
{
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8) {
        // The most significant byte comes first: 0x6D703461 gives "mp4a".
        const char character = char(code >> shift);
        text += character >= ' ' && character <= '~' ? character : '.';
    }
    return text;
}
