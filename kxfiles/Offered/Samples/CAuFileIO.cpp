/*
 * Wraps a CAudioFileIO so that only files of linear PCM get through, and narrows its results to a
 * few codes. Opening checks the format and drops the file object if anything fails; closing keeps
 * the object, so its properties can still be asked for. Sound goes through ReadFloat() and, for
 * both kinds of writing, write(), which makes room in the file when needed. The chunk functions
 * work on the first chunk of a type and treat an empty one as absent, because that is how
 * RemoveChunk() may leave it.
 */
#include "kxfiles/Offered/Samples/CAuFileIO.h"

#include <algorithm>

#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "platform/audio/codecs/AudioFormats.h"

using bytes::fourCC;

namespace {

constexpr int32_t kDone = 1, kFailed = -1, kNoSuchChunk = -2, kUnreadableChunk = -3;

bool isLinearPCM(const CAudioFileIO& file)
{
    const auto& info = file.info();
    return info.readError == 0 && !info.isRaw && !info.isCompressed && !info.isRex && info.numChannels > 0
        && info.bitDepth > 0;
}

// Chunks without which the file has no sound.
bool isOfTheSound(uint32_t type)
{
    // AddChunk() and RemoveChunk() refuse these, as replacing or emptying one would destroy the
    // sound.
    constexpr uint32_t kTypes[] = {fourCC("fmt "), fourCC("data"), fourCC("COMM"), fourCC("SSND"), fourCC("desc")};
    return std::ranges::find(kTypes, type) != std::end(kTypes);
}

}  // namespace

CAuFileIO::CAuFileIO(int32_t& status, const CFileRef& file, bool forWriting) : CFileRef(file)
{
    status = Open(forWriting);
}

CAuFileIO::~CAuFileIO() { Close(); }

int32_t CAuFileIO::Open(bool forWriting)
{
    // A file that was closed still has its object, so isOpen() is asked too. A change of mode
    // closes the file and opens it anew.
    if (m_file && m_file->isOpen() && m_file->isWritable() == forWriting)
        return kFileOk;
    CloseFileAndInit();
    if (!Exists())
        return kFileNotFound;
    auto status = m_file.emplace().Open(*this, forWriting ? CFileIO::kReadWrite : CFileIO::kReadOnly);
    if (status == kFileOk && !isLinearPCM(*m_file))
        status = kFileBadFormat;
    if (status != kFileOk)
        m_file.reset();
    return status;
}

int32_t CAuFileIO::Open(const CFileRef& file, bool forWriting)
{
    // Has to come before the call of Open() below, which would otherwise find a file open in the
    // right mode and keep the old one.
    CloseFileAndInit();
    CFileRef::operator=(file);
    return Open(forWriting);
}

int32_t CAuFileIO::CreateAndOpen(
    const CFileRef& file, int32_t channels, int32_t bits, int32_t sampleRate, uint32_t fileType)
{
    CloseFileAndInit();
    if (bits < 8 || bits > 32 || bits % 8 != 0 || sampleRate <= 0)
        return kFileBadParameter;
    // The reference moves to the new file only on success; after a failure it still names the
    // previous one, which is closed.
    const auto status = m_file.emplace().CreateAndOpenChannels(file, 0, channels, bits, sampleRate, fileType);
    if (status == kFileOk)
        CFileRef::operator=(file);
    else
        m_file.reset();
    return status;
}

int32_t CAuFileIO::Close() { return m_file ? m_file->Close() : int32_t(kFileOk); }

void CAuFileIO::CloseFileAndInit()
{
    Close();
    m_file.reset();
}

AudioStreamBasicDescription CAuFileIO::StreamDescription() const
{
    const auto known = info();
    if (known.numChannels == 0)
        return {};
    // Bytes are unsigned only in files marked as swapped. A swapped 8-bit file gets neither the
    // signed nor the big-endian flag, a swapped 16-bit file only the signed one.
    const bool isUnsigned = known.bitDepth <= 8 && known.swapped;
    const uint32_t kind = known.isFloat ? kPCMIsFloat : isUnsigned ? 0 : kPCMIsSigned;
    return audioformat::linearPCM(known.sampleRate, uint32_t(known.numChannels), uint32_t(known.bitDepth),
        kind | (known.swapped ? 0 : kPCMIsBigEndian));
}

int32_t CAuFileIO::ReadFloat(float* samples, int32_t start, int32_t frames, int32_t* framesRead)
{
    if (framesRead)
        *framesRead = 0;
    if (!m_file || !m_file->isOpen())
        return kNoAudioFile;
    if (frames < 0)
        return kFileBadParameter;
    // Of 256 frames from 900 on in a file of 1000, 100 are there and the other 156 are cleared.
    // Negative counts are refused above, as std::clamp() needs an upper limit that is not below
    // the lower.
    const auto there = int32_t(std::clamp<int64_t>(NumFrames() - start, 0, frames));
    std::fill(samples + int64_t(there) * NumChannels(), samples + int64_t(frames) * NumChannels(), 0.0F);
    if (there == 0 && frames > 0)
        return kFileEnd;
    const auto status = m_file->Read(samples, start, there);
    if (framesRead && status == kFileOk)
        *framesRead = there;
    return status;
}

int32_t CAuFileIO::WriteFloat(const float* samples, int32_t start, int32_t frames)
{
    return write(start, frames, [=, this] { return m_file->Write(samples, start, frames); });
}

int32_t CAuFileIO::WriteData(const void* samples, int32_t start, int32_t frames)
{
    return write(start, frames, [=, this] { return m_file->WriteData(samples, start, frames); });
}

int32_t CAuFileIO::write(int32_t start, int32_t frames, const std::function<int32_t()>& writeFrames)
{
    if (!isWritable())
        return kFilePermission;
    if (start < 0 || frames < 0 || start > NumFrames())
        return kFileBadParameter;
    // Worked out before writing, which may change NumFrames(). Writing 300 frames from 900 on in a
    // file of 1000 lacks 200. The sum has 64 bits, as it can exceed an int32_t.
    const auto missing = int64_t(start) + frames - NumFrames();
    const auto status = writeFrames();
    if (status != kFileWritePermission || missing <= 0)
        return status;
    // The file was not made here, or has got chunks since: its sound is not the last thing in it.
    const auto added = missing <= INT32_MAX ? m_file->AddFrames(int32_t(missing)) : int32_t(kFileTooLarge);
    // The frames are written a second time from the start, so `writeFrames` must be repeatable.
    return added == kFileOk ? writeFrames() : added;
}

int32_t CAuFileIO::FindChunk(uint32_t type, CChunkData& chunk)
{
    if (!m_file || !m_file->isOpen())
        return kFailed;
    CChunkData found;
    const auto result = m_file->FindFirstChunk(type, found);
    if (result == kChunkBadData) {
        chunk = {};
        return kUnreadableChunk;
    }
    // `chunk` keeps its contents here, while an unreadable chunk clears it.
    if (result != kChunkDone || found.data.empty())
        return kNoSuchChunk;
    chunk = {std::move(found.data), type, -1, -1};
    return kDone;
}

int32_t CAuFileIO::AddChunk(const CChunkData& chunk)
{
    if (!isWritable() || isOfTheSound(chunk.id))
        return kFailed;
    CChunkData old;
    const auto result = m_file->FindFirstChunk(chunk.id, old);
    // A chunk that RemoveChunk() has emptied is still found here, and gets the new data in its old
    // place.
    const auto added = result == kChunkDone ? m_file->ReplaceChunk(old, chunk.data)
        : result == kChunkNone              ? m_file->AddChunk(chunk, false)
                                            : kFailed;
    return added == kChunkDone ? kDone : kFailed;
}

int32_t CAuFileIO::RemoveChunk(uint32_t type)
{
    if (!isWritable() || isOfTheSound(type))
        return kFailed;
    CChunkData old;
    const auto result = m_file->FindFirstChunk(type, old);
    if (result == kChunkNone || (result == kChunkDone && old.data.empty()))
        return kFileOk;
    // Some programs refuse files with an empty chunk. Ahead of another one of its type it has to stay, as the first.
    if (CChunkData last; result == kChunkDone && !m_file->isCAF() && m_file->FindChunk(type, last) == kChunkDone
        && last.position == old.position)
        return m_file->RemoveChunk(type);
    // Emptying keeps the chunk in front of the others of its type. If it were removed, the next
    // one would become the first, and FindChunk() would return that instead of reporting none.
    const auto removed = result == kChunkDone ? m_file->ReplaceChunk(old, {}) : result;
    return removed == kChunkDone ? int32_t(kFileOk) : removed;
}

bool CAuFileIO::IsKorvanLoop()
{
    CChunkData loop;
    // An empty chunk does not count, as FindChunk() takes it for absent.
    return FindChunk(fourCC("basc"), loop) == kDone;
}
