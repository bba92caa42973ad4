#include "corvina/Source/Models/Archives/CompressedData.h"

#include <algorithm>
#include <functional>
#include <new>

#include "frameworks/KxCore/core/Compression.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"

namespace {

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

bool isWithinLimits(const FileWrapper& package)
{
    size_t room = largest::expanded;
    const std::function<bool(const FileWrapper&)> fits = [&](const FileWrapper& item) {
        const auto size = decompressedSize(bytesOf(item.contents()), room);  // 0 for files that are not compressed
        const bool isFitting = size <= room;
        room -= isFitting ? size : 0;
        return isFitting && std::ranges::all_of(item.members(), [&](const auto& entry) { return fits(*entry.second); });
    };
    return fits(package);
}

std::optional<QByteArray> dataOfMember(
    const FileWrapper& package, const QString& compressedName, const QString& plainName)
{
    if (const auto member = package.member(compressedName); member && !member->isDirectory())
        if (auto data = decompressed(member->contents()))
            return data;
    if (const auto member = package.member(plainName); member && !member->isDirectory())
        return member->contents();
    return std::nullopt;
}
