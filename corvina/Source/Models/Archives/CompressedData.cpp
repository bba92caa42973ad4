/*
 * Connects Qt's byte arrays with the compression functions of KxCore, and reads compressed members
 * of file packages. expandMembers() walks through a package in advance and stores expanded
 * contents in its items, within one limit for the whole. expandedContents(), and through it
 * dataOfMember(), takes such stored contents first and decompresses when there are none.
 */
#include "corvina/Source/Models/Archives/CompressedData.h"

#include <algorithm>
#include <functional>
#include <new>

#include "frameworks/KxCore/core/Compression.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"

namespace {

// Nothing is copied, so the span is valid as long as the array exists unchanged.
std::span<const uint8_t> bytesOf(const QByteArray& data)
{
    return { reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size()) };
}

QByteArray arrayOf(const std::vector<uint8_t>& bytes)
{
    return QByteArray(reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size()));
}

}  // namespace

QByteArray compressed(const QByteArray& data)
{
    try {
        return arrayOf(compressedData(bytesOf(data)));
    } catch (const std::bad_alloc&) {
        throw ArchiveError(QStringLiteral("There is not enough memory to compress the data."));
    }
}

std::optional<QByteArray> decompressed(const QByteArray& data)
{
    const auto bytes = decompressedData(bytesOf(data));
    return bytes ? std::optional(arrayOf(*bytes)) : std::nullopt;
}

bool expandMembers(FileWrapper& package)
{
    // The items share this allowance. If it were 100, members of 60 and 30 would leave 10, and
    // another of 20 would end the walk with false.
    size_t room = largest::expanded;
    const std::function<bool(FileWrapper&)> expand = [&](FileWrapper& item) {
        const auto bytes = bytesOf(item.contents());
        const auto data = decompressedData(bytes, room);
        // Damaged files take as long. For files that are not compressed, it is 0.
        const auto size = data ? data->size() : decompressedSize(bytes, room);
        if (size > room)
            return false;
        room -= size;
        if (data)
            item.setExpanded(arrayOf(*data));
        return std::ranges::all_of(item.members(), [&](const auto& entry) { return expand(*entry.second); });
    };
    return expand(package);
}

std::optional<QByteArray> expandedContents(const FileWrapper& file, size_t longest)
{
    // Contents that were expanded in advance are held to the caller's limit as well.
    if (const auto& known = file.expanded())
        return size_t(known->size()) <= longest ? known : std::nullopt;
    const auto bytes = decompressedData(bytesOf(file.contents()), longest);
    return bytes ? std::optional(arrayOf(*bytes)) : std::nullopt;
}

std::optional<QByteArray> dataOfMember(
    const FileWrapper& package, const QString& compressedName, const QString& plainName)
{
    if (const auto member = package.member(compressedName); member && !member->isDirectory())
        if (auto data = expandedContents(*member))
            return data;
    // Also reached when the compressed member exists but cannot be expanded, so the plain one
    // serves as a substitute.
    if (const auto member = package.member(plainName); member && !member->isDirectory())
        return member->contents();
    return std::nullopt;
}
