/*
 * Converts the description of lossless sound between the sample entry of an MPEG-4 file and the
 * magic cookie. Both contain the same atoms, so each conversion finds them with atomsIn, copies
 * them unchanged with writeAtoms and builds only the wrapping anew. The format can be read from
 * either form. No state is kept, and the atoms found are spans into the caller's bytes.
 */
#include "kxfiles/Source/XStream/Formats/LosslessCookie.h"

#include <algorithm>

#include "platform/audio/codecs/AudioTypes.h"
#include "platform/audio/codecs/CABitReader.h"

using bytes::fourCC;

namespace losslesscookie {

namespace {

constexpr size_t kAtomHeaderSize = 8;
constexpr size_t kFullAtomHeaderSize = 12;
constexpr size_t kSampleEntrySize = 36;  // without the atoms inside
constexpr size_t kConfigSize = 24;
constexpr size_t kLayoutAtomSize = 24;

// Finds an atom by type in a sequence of atoms; empty if it is missing or truncated.
std::span<const uint8_t> findAtom(std::span<const uint8_t> atoms, uint32_t type)
{
    while (atoms.size() >= kAtomHeaderSize) {
        const auto size = bytes::loadBig<uint32_t>(atoms.data());
        // A size of 0 would keep the loop in place forever, and one beyond the rest would make
        // subspan run past the end.
        if (size < kAtomHeaderSize || size > atoms.size())
            return {};
        if (bytes::loadBig<uint32_t>(&atoms[4]) == type)
            return atoms.first(size);
        atoms = atoms.subspan(size);
    }
    return {};
}

struct Atoms {
    std::span<const uint8_t> config;
    std::span<const uint8_t> layout;
};

Atoms atomsIn(std::span<const uint8_t> entryOrCookie)
{
    // Only the entry has fixed fields before its atoms. It is known by its type at offset 4, where
    // a cookie from fromSampleEntry has 'frma'.
    const bool isEntry =
        entryOrCookie.size() >= kSampleEntrySize && bytes::loadBig<uint32_t>(&entryOrCookie[4]) == kFormatLossless;
    const auto atoms = isEntry ? entryOrCookie.subspan(kSampleEntrySize) : entryOrCookie;
    return {findAtom(atoms, kFormatLossless), findAtom(atoms, fourCC("chan"))};
}

void writeAtoms(ByteWriter& writer, const Atoms& atoms)
{
    writer.writeBytes(atoms.config);
    if (atoms.layout.size() == kLayoutAtomSize)
        writer.writeBytes(atoms.layout);
}

}  // namespace

std::optional<Description> describe(std::span<const uint8_t> entryOrCookie)
{
    const auto atoms = atomsIn(entryOrCookie);
    // Ensures the 24 bytes that are read or skipped below: 4 + 1 + 1 + 3 + 1 + 10 + 4.
    if (atoms.config.size() < kFullAtomHeaderSize + kConfigSize)
        return std::nullopt;
    ByteReader config(atoms.config.subspan(kFullAtomHeaderSize));
    Description result {{.formatID = kFormatLossless}, std::nullopt};
    result.format.framesPerPacket = config.read<uint32_t>();
    config.skip(1);
    const auto bits = config.read<uint8_t>();
    config.skip(3);
    result.format.channelsPerFrame = config.read<uint8_t>();
    config.skip(10);
    result.format.sampleRate = config.read<uint32_t>();
    constexpr uint8_t kDepths[] = {16, 20, 24, 32};  // flags 1 to 4
    const auto* depth = std::ranges::find(kDepths, bits);
    // A depth of 24 is at index 2 and gives flag 3; one that is not listed gives 0.
    result.format.formatFlags = depth == std::end(kDepths) ? 0 : uint32_t(depth - kDepths) + 1;
    if (atoms.layout.size() == kLayoutAtomSize)
        result.layoutTag = bytes::loadBig<uint32_t>(&atoms.layout[kFullAtomHeaderSize]);
    return result;
}

std::vector<uint8_t> fromSampleEntry(std::span<const uint8_t> entry)
{
    ByteWriter cookie;
    for (const uint32_t word : {uint32_t(kFullAtomHeaderSize), fourCC("frma"), uint32_t(kFormatLossless)})
        cookie.write<uint32_t>(word);
    writeAtoms(cookie, atomsIn(entry));
    cookie.write<uint32_t>(kAtomHeaderSize);
    cookie.write<uint32_t>(0);
    return cookie.takeData();
}

std::vector<uint8_t> toSampleEntry(std::span<const uint8_t> cookie, uint32_t sampleRate)
{
    constexpr uint16_t kChannels = 2, kBits = 16;
    ByteWriter atoms;
    writeAtoms(atoms, atomsIn(cookie));
    // A plain configuration begins with the frames per packet. findAtom takes 4096 for a size,
    // finds it larger than the 24 bytes there, and returns nothing. The atom made here then has 12
    // + 24 = 36 bytes.
    if (atoms.size() == 0) {
        atoms.write<uint32_t>(uint32_t(kFullAtomHeaderSize + cookie.size()));
        atoms.write<uint32_t>(kFormatLossless);
        atoms.write<uint32_t>(0);
        atoms.writeBytes(cookie);
    }
    ByteWriter entry;
    entry.write<uint32_t>(uint32_t(kSampleEntrySize + atoms.size()));
    entry.write<uint32_t>(kFormatLossless);
    entry.writeZeros(6);
    entry.write<uint16_t>(1);  // the data reference
    entry.writeZeros(8);
    entry.write<uint16_t>(kChannels);
    entry.write<uint16_t>(kBits);
    entry.writeZeros(4);
    // A 16.16 fixed-point number: 44100 becomes 0xAC440000. 96000 needs more than 16 bits, so 0 is
    // written; describe takes the rate from the configuration instead.
    entry.write<uint32_t>(sampleRate <= UINT16_MAX ? sampleRate << 16 : 0);
    entry.writeBytes(atoms.data());
    return entry.takeData();
}

uint32_t framesIn(std::span<const uint8_t> packet)
{
    constexpr uint32_t kUsualFrames = 4096, kHasFrameCount = 8;
    CABitReader reader(packet);
    reader.SkipBits(19);
    // The highest of the 4 bits says that a 32-bit count follows.
    return reader.ReadBits(4) & kHasFrameCount ? reader.ReadBits(32) : kUsualFrames;
}

}  // namespace losslesscookie
