/*
 * Reads and writes the brands of a file and the atoms of a JPEG 2000 header. Each code() method
 * serves both directions, so the order of its calls is the order in the file, and checks of the
 * remaining bytes apply only when reading.
 */
#include "kxfiles/Source/MP4/Atoms/MP4FileTypeAtoms.h"

using bytes::fourCC;

void MP4FileTypeAtom::setBrand(uint32_t brand, uint32_t minorVersion)
{
    m_brand = brand;
    m_minorVersion = minorVersion;
    // Makes sure that front() exists; otherwise the old first brand is overwritten and the others
    // stay.
    if (m_compatible.empty())
        m_compatible.push_back(brand);
    m_compatible.front() = brand;
}

void MP4FileTypeAtom::code(MP4Coder& coder)
{
    coder.field(m_brand, "brand");
    coder.field(m_minorVersion, "minorVersion");
    // The list has no stored count. It fills the rest of the atom, so 8 bytes left mean two
    // brands, while 0 or 6 are malformed.
    if (coder.isReading() && (coder.left() == 0 || coder.left() % sizeof(uint32_t) != 0))
        return coder.fail(MP4ErrMalformed);
    coder.table(m_compatible, coder.isReading() ? coder.left() / sizeof(uint32_t) : 0);
}

// ---- JPEG 2000

void MP4JPEG2000ImageHeaderAtom::code(MP4Coder& coder)
{
    coder.field(height, "height");
    coder.field(width, "width");
    coder.field(compCount, "compCount");
    coder.field(compBits, "compBits");
    coder.field(compressionType, "compressionType");
    coder.field(colorspaceKnown, "colorspaceKnown");
    coder.field(ip, "ip");
}

void MP4JPEG2000BitsPerComponentAtom::code(MP4Coder& coder)
{
    if (coder.isReading() && coder.left() == 0)
        return coder.fail(MP4ErrMalformed);
    coder.rest(bitsPerComponent, "bitsPerComponent[items]");
}

void MP4JPEG2000ColorSpecificationAtom::code(MP4Coder& coder)
{
    coder.field(method, "method");
    coder.field(precedence, "precedence");
    coder.field(approx, "approx");
    // The method must be coded first, as it selects what follows. With any other value neither
    // field is coded.
    if (method == kEnumerated)
        coder.field(enumCS, "enumCS");
    else if (method == kProfile)
        coder.rest(profile, "profile");
}

MP4Err MP4JPEG2000HeaderAtom::adopt(MP4Atom& child)
{
    switch (child.type) {
    case fourCC("ihdr"): return place(imageHeader, child);
    case fourCC("bpcc"): return place(bitsPerComponent, child);
    case fourCC("colr"): return place(colorSpecification, child);
    default: return MP4ErrNone;
    }
}
