// The type of the file, and the header of JPEG 2000 files.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

// Keeps the major brand twice, in a field and at the front of the compatible list. setBrand
// changes both together, but a parsed atom takes both as the file states them, so there they can
// differ.
class MP4FileTypeAtom final : public MP4Atom {
public:
    MP4FileTypeAtom() : MP4FileTypeAtom({bytes::fourCC("isom"), bytes::fourCC("isom")}) {}
    // The first brand is the major one.
    explicit MP4FileTypeAtom(std::vector<uint32_t> brands)
        : MP4Atom(bytes::fourCC("ftyp"), "file type atom"), m_brand(brands.front()), m_compatible(std::move(brands))
    {
    }

    uint32_t brand() const { return m_brand; }
    uint32_t minorVersion() const { return m_minorVersion; }

    // ---- Offered: Corvina does not call these ----

    void addCompatibleBrand(uint32_t brand) { m_compatible.push_back(brand); }
    bool hasCompatibleBrand(uint32_t brand) const { return std::ranges::count(m_compatible, brand) > 0; }
    // The first compatible brand is always the major one.
    void setBrand(uint32_t brand, uint32_t minorVersion);

private:
    void code(MP4Coder& coder) override;

    // Must stay declared before m_compatible: members are initialized in this order, and the
    // constructor reads brands.front() before it moves the list away.
    uint32_t m_brand;
    uint32_t m_minorVersion = 0;
    std::vector<uint32_t> m_compatible;
};

class MP4JPEG2000SignatureAtom final : public MP4Atom {
public:
    MP4JPEG2000SignatureAtom() : MP4Atom(bytes::fourCC("jP  "), "JPEG 2000 signature atom") {}

    uint32_t signature = 0x0D0A870A;

private:
    void code(MP4Coder& coder) override { coder.field(signature, "signature"); }
};

class MP4JPEG2000ImageHeaderAtom final : public MP4Atom {
public:
    MP4JPEG2000ImageHeaderAtom() : MP4Atom(bytes::fourCC("ihdr"), "JPEG 2000 image header atom") {}

    // The types of these fields give the stored widths: 4 + 4 + 2 bytes and four single ones, 14
    // in all.
    uint32_t height = 0, width = 0;
    uint16_t compCount = 0;
    uint8_t compBits = 0, compressionType = 0, colorspaceKnown = 0, ip = 0;

private:
    void code(MP4Coder& coder) override;
};

class MP4JPEG2000BitsPerComponentAtom final : public MP4Atom {
public:
    MP4JPEG2000BitsPerComponentAtom() : MP4Atom(bytes::fourCC("bpcc"), "JPEG 2000 bits-per-component atom") {}

    // Starts with one zero byte, because code() rejects an atom without any when reading.
    MP4Handle bitsPerComponent {0};

private:
    void code(MP4Coder& coder) override;
};

// Holds a color space either as a number in enumCS or as raw profile bytes. Only the one that the
// method selects is read or written, so set the method along with the value.
class MP4JPEG2000ColorSpecificationAtom final : public MP4Atom {
public:
    static constexpr uint8_t kEnumerated = 1;
    static constexpr uint8_t kProfile = 2;

    MP4JPEG2000ColorSpecificationAtom() : MP4Atom(bytes::fourCC("colr"), "JPEG 2000 color specification atom") {}

    uint8_t method = kEnumerated;
    uint8_t precedence = 0, approx = 0;
    uint32_t enumCS = 0;
    MP4Handle profile;

private:
    void code(MP4Coder& coder) override;
};

class MP4JPEG2000HeaderAtom final : public MP4ContainerAtom {
public:
    MP4JPEG2000HeaderAtom() : MP4ContainerAtom(bytes::fourCC("jp2h"), "JPEG 2000 header atom") {}

    // These point to child atoms and are null until adopt() meets a child of the type, so check
    // them before use.
    MP4JPEG2000ImageHeaderAtom* imageHeader = nullptr;
    MP4JPEG2000BitsPerComponentAtom* bitsPerComponent = nullptr;
    MP4JPEG2000ColorSpecificationAtom* colorSpecification = nullptr;

private:
    MP4Err adopt(MP4Atom& child) override;
};
