// A simple interface for linear PCM files, read and written as interleaved floats. Rejects compressed files and files
// without a header.
//     CAuFileIO file;
//     if (file.CreateAndOpen(reference, 2, 24, 48000, bytes::fourCC("WAVE")) == kFileOk)
//         file.WriteFloat(samples, file.NumFrames(), frames);
// Functions return a FileStatus, unless noted. Not real-time safe; use it from one thread at a time.
#pragma once

#include <optional>

#include "kxfiles/Source/CAudioFileIO.h"

// The part that is a CFileRef names the file, whether or not it is open.
class CAuFileIO : public CFileRef {
public:
    CAuFileIO() = default;
    CAuFileIO(int32_t& status, const CFileRef& file, bool forWriting);  // opens
    ~CAuFileIO();                                                       // closes

    // kFileBadFormat for a file that is no linear PCM. A file that is open in that way already stays open.
    int32_t Open(bool forWriting);
    // Closes the file that is open, and opens another.
    int32_t Open(const CFileRef& file, bool forWriting);
    // Makes a new file for whole numbers of 8, 16 or 24 bits, or floats for 32, and opens it for writing. The types are
    // those of CAudioFileIO.
    int32_t CreateAndOpen(const CFileRef& file, int32_t channels, int32_t bits, int32_t sampleRate, uint32_t fileType);
    // What was known of the file can still be asked.
    int32_t Close();
    void CloseFileAndInit();

    int32_t NumChannels() const { return info().numChannels; }
    int32_t BitDepth() const { return info().bitDepth; }
    int32_t SampleRate() const { return info().sampleRate; }
    uint32_t FileType() const { return info().fileType; }
    int64_t NumFrames() const { return info().numFrames; }
    // The samples are little-endian, or unsigned bytes.
    bool Swapped() const { return info().swapped; }
    AudioStreamBasicDescription StreamDescription() const;
    int64_t FramesToBytes(int32_t frames) const { return int64_t(frames) * frameBytes(); }
    int64_t BytesToFrames(uint64_t bytes) const
    {
        return frameBytes() > 0 ? int64_t(bytes / uint64_t(frameBytes())) : 0;
    }
    // Of the numbers in the file's chunks.
    ::ByteOrder ByteOrder() const
    {
        return FileType() == bytes::fourCC("WAVE") ? ::ByteOrder::Little : ::ByteOrder::Big;
    }

    // Reads frames from `start` on. At the end of the file there may be fewer; `framesRead` receives their number.
    // Returns kFileEnd past the end. The rest of the buffer is silent.
    int32_t ReadFloat(float* samples, int32_t start, int32_t frames, int32_t* framesRead = nullptr);
    // Writes frames over those from `start` on. The file grows when they reach past its end; none may begin beyond
    // that. kFilePermission when the file is not open for writing.
    int32_t WriteFloat(const float* samples, int32_t start, int32_t frames);
    // Writes samples that already have the file's sample type. They must be signed and in native byte order.
    int32_t WriteData(const void* samples, int32_t start, int32_t frames);

    // Custom chunks of programs. If there are several of one type, the first one is used.

    // 1 when it was found, -1 without an open file, -2 without such a chunk, -3 when it cannot be read. Of the record
    // only the data and the code are set.
    int32_t FindChunk(uint32_t type, CChunkData& chunk);
    // Adds the chunk, or puts its data into the one that is there. 1, or -1 when that fails.
    int32_t AddChunk(const CChunkData& chunk);
    // Takes the chunk away, or empties it when others of its type follow. -1 when the file is not open for writing.
    int32_t RemoveChunk(uint32_t type);
    // The file describes itself as a loop.
    bool IsKorvanLoop();

private:
    AudioFileInfo info() const { return m_file ? m_file->info() : AudioFileInfo(); }
    int32_t frameBytes() const { return NumChannels() * ((BitDepth() + 7) / 8); }
    bool isWritable() const { return m_file && m_file->isWritable(); }
    int32_t write(int32_t start, int32_t frames, const std::function<int32_t()>& writeFrames);

    std::optional<CAudioFileIO> m_file;
};
