/*
 * Fills a list of transients from one of two sources: the markers in the audio file, and a stored
 * chunk only if the markers give nothing. LoadTransientsFromFilePath() clears the list and hands
 * it to both helpers, which append to it and simply return on failure, so that an empty list is
 * the sign of failure.
 */
#include "kxfiles/Offered/Samples/Transients.h"

#include "frameworks/KxCore/core/ByteSwap.h"
#include "kxfiles/Offered/CFileUtilData.h"

namespace {

void takeMarkers(const CFileRef& file, CTransients& transients)
{
    AudioFileInfo info;
    if (GetAudioFileInfo(file, &info) != kFileOk || info.numTransients < 1)
        return;
    std::vector<int32_t> positions(size_t(info.numTransients));
    const auto size = int32_t(positions.size() * sizeof(int32_t));
    if (GetAudioFileInfo(file, &info, positions.data(), size, eGetTransients) != kFileOk)
        return;
    // The second call writes the count again. If it is lower now, the entries beyond it were not
    // filled; if it is higher, the buffer's size is the limit.
    positions.resize(std::min(positions.size(), size_t(info.numTransients)));
    for (const auto position : positions)
        transients.push_back({.position = position});
}

void takeStored(const CFileRef& file, CTransients& transients)
{
    constexpr size_t kHead = 1024, kEntry = 36;
    CChunkData stored;
    stored.id = bytes::fourCC("PNBM");
    if (CFileUtilReadData(file, stored, "pbm", SwapTransientCallback) != kFileOk)
        return;
    // A rest shorter than an entry is ignored: 1100 bytes give two entries, at 1024 and 1060, and
    // leave 4.
    for (auto at = kHead; at + kEntry <= stored.data.size(); at += kEntry) {
        TransientRecord transient;
        std::memcpy(&transient.position, stored.data.data() + at, sizeof(transient.position));
        std::memcpy(&transient.value, stored.data.data() + at + sizeof(transient.position), sizeof(transient.value));
        transients.push_back(transient);
    }
}

}  // namespace

bool LoadTransientsFromFilePath(CTransients* transients, const char* path)
{
    if (!transients)
        return false;
    transients->clear();
    const CFileRef file(path);
    if (!file.Exists())
        return false;
    takeMarkers(file, *transients);
    if (transients->empty())
        takeStored(file, *transients);
    return !transients->empty();
}
