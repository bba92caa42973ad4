#include "kxfiles/Offered/CFileUtilData.h"

#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileAttributes.h"
#include "platform/base/ReplaceFile.h"

namespace {

constexpr int32_t kNoData = -1;

bool hasChunks(CAudioFileIO& audio) { return audio.isOpen() && (audio.isCAF() || audio.IsChunkBased()); }

void swapData(ChunkSwapCallback swap, CChunkData& chunk, bool toHost)
{
    if (swap)
        swap(chunk.data.data(), int32_t(chunk.data.size()), int8_t(toHost));
}

}  // namespace

CFileRef sideFileOf(const CFileRef& file, std::string_view extension)
{
    CFileRef side = file;
    return side.ReplaceExtensionBy(extension) && side != file ? side : CFileRef();
}

int32_t writeSideFile(const CFileRef& sideFile, uint32_t type, std::span<const uint8_t> data)
{
    const auto* path = sideFile.GetPath();
    if (!path)
        return kFileBadParameter;
    if (const auto error = replaceFile(path, data))
        return fileStatusFromErrno(error.value());
    writeFinderInfo(path, {.type = type});
    return kFileOk;
}

int32_t CFileUtilAddData(
    const CFileRef& file, CChunkData& chunk, std::string_view sideExtension, uint32_t flags, ChunkSwapCallback swap)
{
    // Whether the file has chunks is asked without writing: a side file beside such a file would never be read.
    CAudioFileIO audio(file, CFileIO::kReadOnly);
    if (!hasChunks(audio)) {
        swapData(swap, chunk, false);
        return writeSideFile(sideFileOf(file, sideExtension), chunk.id, chunk.data);
    }
    if ((flags & kUnlessFileHasTransients) && audio.info().numTransients > 0 && audio.info().numEighths > 0)
        return kFileOk;
    if (const auto status = audio.Open(file, CFileIO::kReadWrite); status != kFileOk)
        return status;
    swapData(swap, chunk, false);
    const auto result = audio.AddChunk(chunk, true);
    return result < 0 ? result : audio.Close();
}

int32_t CFileUtilReadData(
    const CFileRef& file, CChunkData& chunk, std::string_view sideExtension, ChunkSwapCallback swap)
{
    if (CAudioFileIO audio(file, CFileIO::kReadOnly); hasChunks(audio)) {
        if (audio.FindChunk(chunk.id, chunk) != kChunkDone)
            return kNoData;
    } else {
        CFileIO side(sideFileOf(file, sideExtension), CFileIO::kReadOnly);
        std::vector<uint8_t> data;
        if (!side.isOpen() || side.Read(&data) != kFileOk)
            return kNoData;
        chunk.data = std::move(data);
    }
    swapData(swap, chunk, true);
    return kFileOk;
}

int32_t CFileUtilRemoveData(const CFileRef& file, uint32_t id, std::string_view sideExtension)
{
    CAudioFileIO audio(file, CFileIO::kReadOnly);
    if (!hasChunks(audio))
        return CFileUtilDelete(sideFileOf(file, sideExtension));
    const auto status = audio.Open(file, CFileIO::kReadWrite);
    return status == kFileOk ? audio.RemoveChunk(id) : status;
}
