// A simple interface for linear PCM files, read and written as interleaved floats. Rejects compressed files and files
// without a header.
//     CAuFileIO file;
//     if (file.CreateAndOpen(reference, 2, 24, 48000, bytes::fourCC("WAVE")) == kFileOk)
//         file.WriteFloat(samples, file.NumFrames(), frames);
// Functions return a FileStatus, unless noted. Not real-time safe; use it from one thread at a time.
#pragma once

#include <optional>

#include "kxfiles/Source/CAudioFileIO.h"

// Its base class refers to the file, whether or not it is open.
class CAuFileIO : public CFileRef {
public:
    CAuFileIO() = default;
    CAuFileIO(int32_t& status, const CFileRef& file, bool forWriting);  // opens
    ~CAuFileIO();                                                       // closes

    // Returns kFileBadFormat if the file is not linear PCM. No effect if it is already open in this mode.
    int32_t Open(bool forWriting);
    // Closes the current file and opens another.
    int32_t Open(const CFileRef& file, bool forWriting);
    // Creates a file and opens it for writing. Its samples are integers of 8, 16 or 24 bits, or 32-bit floats. For the
    // file types see CAudioFileIO.
    int32_t CreateAndOpen(const CFileRef& file, int32_t channels, int32_t bits, int32_t sampleRate, uint32_t fileType);
    // The functions below still return the file's properties.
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
    // The byte order of numbers in the file's chunks.
    ::ByteOrder ByteOrder() const
    {
        return FileType() == bytes::fourCC("WAVE") ? ::ByteOrder::Little : ::ByteOrder::Big;
    }

    // Reads frames from `start` on; at the end of the file there may be fewer. `framesRead` receives their number, and
    // the rest of the buffer is cleared. Returns kFileEnd if there are none.
    int32_t ReadFloat(float* samples, int32_t start, int32_t frames, int32_t* framesRead = nullptr);
    // Overwrites frames from `start` on, which must not be beyond the end; the file grows if necessary. Returns
    // kFilePermission if it is not open for writing.
    int32_t WriteFloat(const float* samples, int32_t start, int32_t frames);
    // Writes samples that already have the file's sample type. They must be signed and in native byte order.
    int32_t WriteData(const void* samples, int32_t start, int32_t frames);

    // Custom chunks of programs. If there are several of one type, the first one is used.

    // Returns 1 if the chunk was found, -1 if no file is open, -2 if there is no such chunk, -3 if it cannot be read.
    // Only sets the data and the code of `chunk`.
    int32_t FindChunk(uint32_t type, CChunkData& chunk);
    // Adds the chunk, or replaces the data of an existing one. Returns 1, or -1 on failure.
    int32_t AddChunk(const CChunkData& chunk);
    // Removes the chunk, or empties it if others of its type follow. Returns -1 if the file is not open for writing.
    int32_t RemoveChunk(uint32_t type);
    // Whether the file's metadata mark it as a loop.
    bool IsKorvanLoop();

private:
    AudioFileInfo info() const { return m_file ? m_file->info() : AudioFileInfo(); }
    int32_t frameBytes() const { return NumChannels() * ((BitDepth() + 7) / 8); }
    bool isWritable() const { return m_file && m_file->isWritable(); }
    int32_t write(int32_t start, int32_t frames, const std::function<int32_t()>& writeFrames);

    std::optional<CAudioFileIO> m_file;
};
