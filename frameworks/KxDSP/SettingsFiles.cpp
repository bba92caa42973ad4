/*
 * Reads and replaces the file paths in a block of saved settings. The block has a 12-byte header
 * with the signature and the number of pairs, then 8 bytes for each pair, then paths that each
 * follow their 32-bit length, and a checksum at the end. Both public functions let headOf check
 * the block and find where the paths begin; the bytes before that are passed on unchanged.
 */
#include "frameworks/KxDSP/SettingsFiles.h"

#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Bytes.h"

namespace {

constexpr uint32_t kSignature = bytes::fourCC("KDSP");
constexpr size_t kHeaderSize = 12;
constexpr size_t kPairSize = 8;
constexpr size_t kChecksumSize = 4;

// Returns everything before the file paths; empty for invalid settings. For the format see ControlledPlugIn.h.
std::span<const uint8_t> headOf(std::span<const uint8_t> settings)
{
    // The shortest valid block has 16 bytes; this also keeps the subtraction below from wrapping
    // around.
    if (settings.size() < kHeaderSize + kChecksumSize)
        return {};
    const auto checked = settings.first(settings.size() - kChecksumSize);
    ByteReader reader(checked);
    const bool isOurs = reader.read<uint32_t>() == kSignature;
    reader.skip(sizeof(uint32_t));
    const size_t numPairs = reader.read<uint32_t>();
    const bool isWhole = checksumOf(checked) == bytes::loadBig<uint32_t>(settings.last(kChecksumSize).data());
    // Dividing the bytes left, instead of multiplying the count, cannot overflow. A block of 40
    // bytes has 24 left here, so at most 3 pairs.
    return isOurs && isWhole && numPairs <= reader.left() / kPairSize ? checked.first(kHeaderSize + numPairs * kPairSize)
                                                                      : std::span<const uint8_t>();
}

}  // namespace

std::vector<std::string> filesInSettings(std::span<const uint8_t> settings)
{
    std::vector<std::string> files;
    const auto head = headOf(settings);
    if (head.empty())
        return files;
    ByteReader reader(settings.first(settings.size() - kChecksumSize).subspan(head.size()));
    while (reader.left() > 0) {
        const auto path = reader.readBytes(reader.read<uint32_t>());
        // A path that is cut short discards those before it, too, so that callers do not get half
        // a list.
        if (reader.failed())
            return {};
        files.emplace_back(path.begin(), path.end());
    }
    return files;
}

std::vector<uint8_t> settingsWithFiles(std::span<const uint8_t> settings, const std::vector<std::string>& files)
{
    const auto head = headOf(settings);
    if (head.empty())
        return {settings.begin(), settings.end()};
    ByteWriter writer;
    writer.writeBytes(head);
    for (const auto& path : files) {
        writer.write<uint32_t>(uint32_t(path.size()));
        writer.writeText(path);
    }
    // Covers the head and the new paths, so it has to be written last.
    writer.write<uint32_t>(checksumOf(writer.data()));
    return writer.takeData();
}
