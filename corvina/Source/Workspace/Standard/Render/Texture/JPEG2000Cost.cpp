/*
 * Estimates from the headers of a JPEG 2000 file how much a decoder would have to set up, without
 * decoding a pixel. It walks the boxes to the picture, collects size and coding from the main
 * header in a Cost, and compares that with fixed limits. Then it steps from tile to tile to make
 * sure that no tile header changes what was counted. What it does not recognize makes the answer
 * false.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/JPEG2000Cost.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "platform/base/Bytes.h"

namespace {

enum Marker : uint16_t {
    kStart = 0xFF4F,
    kSize = 0xFF51,
    kCoding = 0xFF52,
    kTile = 0xFF90,
    kData = 0xFF93,
    kEnd = 0xFFD9,
};

// Those that say nothing about the parts: quantization, lengths, comments and the like.
bool isHarmless(uint16_t marker)
{
    constexpr uint16_t harmless[] = {0xFF55, 0xFF57, 0xFF58, 0xFF5C, 0xFF5D, 0xFF5E, 0xFF60, 0xFF61, 0xFF63, 0xFF64};
    return std::ranges::find(harmless, marker) != std::end(harmless);
}

// Doubles, since products of several 32-bit numbers from a file could overflow an integer, while a
// double only loses precision.
struct Cost {
    double width = 0, height = 0, numTiles = 0, numComponents = 0;
    double numParts = 0, numLayers = 0;

    void readSize(ByteReader& reader)
    {
        reader.skip(2);
        const auto number = [&] { return double(reader.read<uint32_t>()); };
        const double right = number(), bottom = number(), left = number(), top = number();
        const double tileWidth = number(), tileHeight = number(), tilesLeft = number(), tilesTop = number();
        numComponents = reader.read<uint16_t>();
        width = right - left;
        height = bottom - top;
        // Tiles at the edge count in full: a picture that ends at 4000, with tiles of 1024 from 0,
        // has ceil(3.9) = 4 columns.
        numTiles = std::ceil((right - tilesLeft) / tileWidth) * std::ceil((bottom - tilesTop) / tileHeight);
    }

    void readCoding(ByteReader& reader)
    {
        const bool hasPrecincts = reader.read<uint8_t>() & 1;
        reader.skip(1);
        numLayers = reader.read<uint16_t>();
        reader.skip(1);
        const int levels = reader.read<uint8_t>();
        const int blockWidth = reader.read<uint8_t>() + 2,
                  blockHeight = reader.read<uint8_t>() + 2;  // as powers of two
        reader.skip(2);
        // A further coding segment replaces the count instead of adding to it.
        numParts = 0;
        for (int level = 0; level <= levels; ++level) {
            constexpr int largest = 15;
            const int precinct = hasPrecincts ? reader.read<uint8_t>() : largest << 4 | largest;
            // Each level but the first has three bands of half its size.
            const int isHalf = level > 0;
            // Blocks along one side of a band. For a side of 4096, 5 levels and blocks of 2^6,
            // level 5 has bands of 2048 and thus 32 blocks; levels 0 and 1 both have 128 and thus
            // 2. A precinct is measured on its level, so within the half-sized bands its exponent
            // is one less.
            const auto count = [&](double side, int block, int precinctSide) {
                const double ofBand = side / std::exp2(levels - level + isHalf);
                return std::ceil(ofBand / std::exp2(std::min(block, precinctSide - isHalf)));
            };
            // Each tile adds a part to each band, so many tiny tiles are costly even if the
            // picture has few blocks.
            numParts += (isHalf ? 3 : 1)
                * (numTiles + count(width, blockWidth, precinct & 0xF) * count(height, blockHeight, precinct >> 4));
        }
    }

    bool isLow() const
    {
        // NaN from a division fails a comparison, so these must ask what is low enough, not what
        // is too high.
        constexpr double mostParts = 400'000, mostPartsInLayers = 3e7, mostTiles = 4096;
        const double parts = numParts * numComponents;
        return numTiles <= mostTiles && parts <= mostParts && parts * numLayers <= mostPartsInLayers;
    }
};

// Leaves the reader where the picture itself begins.
bool findPicture(ByteReader& reader)
{
    constexpr uint32_t picture = 0x6A703263;  // "jp2c"
    constexpr uint32_t header = 8;
    for (;;) {
        const auto start = reader.position();
        const auto length = reader.read<uint32_t>();
        // Compared before the length is judged, because the last box may have the length 0,
        // meaning up to the end of the file.
        if (reader.read<uint32_t>() == picture)
            return !reader.failed();
        // A box includes its own header of 8 bytes. A smaller length would not lead past it, and 0
        // would repeat this box forever.
        if (reader.failed() || length < header)
            return false;
        reader.seek(start + length);
    }
}

// Reads a header up to the marker that ends it.
template <typename Read>
bool readHeader(ByteReader& reader, uint16_t end, Read read)
{
    for (;;) {
        const auto marker = reader.read<uint16_t>();
        if (reader.failed() || marker == end)
            return !reader.failed();
        const auto start = reader.position();
        const auto length = reader.read<uint16_t>();
        if (!read(marker) && !isHarmless(marker))
            return false;
        // The length counts from its own first byte, so this finds the next marker however much
        // read() has consumed.
        reader.seek(start + length);
    }
}

}  // namespace

bool isCheapJPEG2000(std::span<const uint8_t> file)
{
    ByteReader reader(file);
    Cost cost;
    const auto readMain = [&](uint16_t marker) {
        if (marker == kSize)
            cost.readSize(reader);
        else if (marker == kCoding)
            cost.readCoding(reader);
        return marker == kSize || marker == kCoding;
    };
    if (!findPicture(reader) || reader.read<uint16_t>() != kStart || !readHeader(reader, kTile, readMain)
        || !cost.isLow())
        return false;
    for (;;) {
        // The tile's marker has already been read, and the length of the tile counts from that
        // marker.
        const auto start = reader.position() - sizeof(uint16_t);
        reader.skip(4);
        const auto length = reader.read<uint32_t>();
        reader.skip(2);
        // With nothing accepted but harmless markers, a tile cannot bring its own coding, which
        // the cost would not include.
        if (!readHeader(reader, kData, [](uint16_t) { return false; }))
            return false;
        // Length 0 means that this tile reaches to the end of the picture, so no other follows.
        if (length == 0)
            return true;
        // The next tile must lie behind this header; going back could loop forever.
        if (start + length < reader.position())
            return false;
        reader.seek(start + length);
        const auto next = reader.read<uint16_t>();
        if (reader.failed() || next == kEnd)
            return true;
        if (next != kTile)
            return false;
    }
}
