// Atoms (boxes), the blocks of an MPEG-4 file. A plain atom has a size and a type, a full atom also a version and
// flags, and a container holds other atoms. MP4AtomFactory.cpp lists the supported types; others are preserved as raw
// bytes.
#pragma once

#include <array>
#include <memory>

#include "kxfiles/Source/MP4/MP4Coder.h"

class MP4Atom : public MP4Record {
public:
    static constexpr uint64_t kSmallest = 8;  // the size and the type alone

    // The name describes the type in the debugging output.
    MP4Atom(uint32_t atomType, const char* atomName) : type(atomType), name(atomName) {}

    uint32_t type;  // a four-character code
    const char* const name;
    std::array<uint8_t, 16> extendedType {};  // the user's type of a 'uuid' atom
    uint64_t streamOffset = 0;                // offset of the atom in the stream from which it was parsed

protected:
    // Never writes 64-bit sizes, as sizes are limited to 32 bits here.
    void codeHeader(MP4Coder& coder) override;
};

class MP4FullAtom : public MP4Atom {
public:
    using MP4Atom::MP4Atom;

    uint8_t version = 0;
    uint32_t flags = 0;  // 24 bits

protected:
    void code(MP4Coder& coder) final;
    virtual void codeFields(MP4Coder&) {}
};

class MP4ContainerAtom : public MP4Atom {
public:
    using MP4Atom::MP4Atom;

    // Fails if the container already has an atom of a type that may occur only once.
    MP4Err addAtom(std::unique_ptr<MP4Atom> atom);
    const std::vector<std::unique_ptr<MP4Atom>>& children() const { return m_children; }

    // Returns the child of that kind, creating it if necessary.
    template <typename Atom>
    Atom& require(Atom* const& place)
    {
        if (!place)
            addAtom(std::make_unique<Atom>());
        return *place;
    }

protected:
    void code(MP4Coder& coder) override;
    // Stops if the remaining data are too short for an atom.
    void readChildren(MP4Coder& coder);
    // Stores a pointer to a known child in the container's member for it.
    virtual MP4Err adopt(MP4Atom&) { return MP4ErrNone; }
    template <typename Atom>
    static MP4Err place(Atom*& place, MP4Atom& child, MP4Err whenTaken = MP4ErrMalformed)
    {
        if (place)
            return whenTaken;
        place = dynamic_cast<Atom*>(&child);
        return place ? MP4ErrNone : MP4ErrMalformed;
    }
    // For adopt(): a second child replaces the first.
    template <typename Atom>
    MP4Err replace(Atom*& place, MP4Atom& child)
    {
        auto* const typed = dynamic_cast<Atom*>(&child);
        if (!typed)
            return MP4ErrMalformed;
        if (const auto* former = std::exchange(place, typed))
            removeAtom(*former);
        return MP4ErrNone;
    }
    // For adopt(): adds a child to a list.
    template <typename Atom>
    static MP4Err placeIn(std::vector<Atom*>& list, MP4Atom& child, size_t most = SIZE_MAX)
    {
        auto* const typed = dynamic_cast<Atom*>(&child);
        if (!typed || list.size() >= most)
            return MP4ErrMalformed;
        list.push_back(typed);
        return MP4ErrNone;
    }

private:
    void removeAtom(const MP4Atom& atom);

    std::vector<std::unique_ptr<MP4Atom>> m_children;
};

// An atom of an unsupported type, or an item of user data.
class MP4UnknownAtom final : public MP4Atom {
public:
    explicit MP4UnknownAtom(uint32_t atomType = 0) : MP4Atom(atomType, "unknown atom") {}

    MP4Handle data;

private:
    void code(MP4Coder& coder) override { coder.unusedRest(data, "unknown atom data"); }
};

// An empty atom, with the defaults of a new file.
std::unique_ptr<MP4Atom> MP4CreateAtom(uint32_t type);

// Reads the next atom. Unless the stream is forgiving, 'chap' and 'vmhd' atoms are rejected, as files with chapters or
// pictures are not supported. Unused bytes of the atom are skipped.
MP4Err MP4ParseAtom(MP4InputStream& stream, std::unique_ptr<MP4Atom>& atom);
// An atom whose type is not among those allowed is read as one of the default type, and keeps its own.
MP4Err MP4ParseAtomWithDefault(MP4InputStream& stream, std::span<const uint32_t> allowedTypes, uint32_t defaultType,
    std::unique_ptr<MP4Atom>& atom);

// The four characters, with '.' for what cannot be printed.
std::string MP4FourCCToString(uint32_t code);
