// Reads and writes the samples of an audio file as interleaved floats, independent of the file's sample format.
//     CAudioFileIO file(reference, 0);
//     std::vector<float> samples(size_t(file.info().numFrames) * size_t(file.info().numChannels));
//     if (file.Read(samples.data(), 0, file.info().numFrames) == kFileOk) ...
// Functions return a FileStatus. Not real-time safe; use it from one thread at a time.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/base/Bytes.h"

class MDOverview;

// Open modes, also for GetAudioFileInfo(). The first accepts compressed files whose exact length is unknown; the second
// MPEG-4 files with any sample rate and bit rate, and with chapters and pictures. With the third, compressed files keep
// their sample rate; otherwise they are decoded to 44100 Hz, as positions in sampler instruments require.
constexpr uint32_t kAcceptsEstimatedLength = 2;
constexpr uint32_t kAcceptsAnyMovie = 8;
constexpr uint32_t kKeepsSampleRate = 16;

// Converts open modes to the flags for opening a stream.
uint32_t streamFlagsOf(uint32_t openMode);

constexpr int32_t kNoAudioFile = -1;  // result if no file with samples is open

// A chunk that is read from or written to a file.
struct CChunkData {
    std::vector<uint8_t> data;
    uint32_t id = 0;           // a four-character code
    int64_t position = 0;      // offset of its header in the file
    int64_t nextPosition = 0;  // offset after the chunk and its pad byte
};

inline namespace kxfiles {

// Results of finding and adding chunks. Errors are negative.
enum ChunkStatus : int32_t {
    kChunkDone = 1,
    kChunkNone = 0,          // no such chunk; when adding, a file without chunks
    kChunkNoWalk = -1,       // no file is open, or its chunks do not reach the end of its sound
    kChunkNoForm = -2,       // the file has no chunk header
    kChunkBadHeader = -3,    // a chunk's header cannot be read or written
    kChunkNotWritten = -4,   // the new data cannot be written
    kChunkBadData = -5,      // the data cannot be read, or a size cannot be corrected
    kChunkNotWritable = -6,  // the file is not open for writing
    kChunkNotReplaced = -7,  // the old chunks cannot be removed
};

}  // namespace kxfiles

class CAudioFileIO : public CFileIO {
public:
    CAudioFileIO() = default;
    CAudioFileIO(const CFileRef& file, uint32_t openMode);  // opens the file; check isOpen()
    // Opens the same file once more, to read elsewhere in it, without describing it again. `other` must stay open.
    explicit CAudioFileIO(const CAudioFileIO& other);

    // Closes the file without updating the header of a new file; call Close() for that.
    ~CAudioFileIO();

    // Closes the file that is open, as Close() does, and opens another. info() describes it.
    int32_t Open(const CFileRef& file, uint32_t openMode);

    // Creates a file with 8, 16 or 24-bit integer or 32-bit float samples, and opens it for writing. Its header already
    // states `frames`, and the disk must have enough space for them; on failure no file is left. File types are 'AIFF',
    // 'WAVE', 'caff' and 'Sd2f' (with 32-bit integers). Returns kFileBadParameter for other types and for a bus format
    // without channels.
    int32_t CreateAndOpen(const CFileRef& file, int32_t frames, TAudioBusFormat busFormat, int32_t bits,
        int32_t sampleRate, uint32_t fileType);

    // Updates the header of a new file with the number of written frames, and closes the file. Returns the first error.
    int32_t Close();
    int32_t UpdateHeader();

    // The description of the open file; for a new file numFrames is the number of written frames.
    const AudioFileInfo& info() const { return m_info; }

    // Reads frames from `start` on. On errors, including the end of the file (kFileEnd), the buffer is filled with
    // silence.
    int32_t Read(float* samples, int32_t start, int32_t frames);

    // Reads integers of `bits` width (8-bit samples are unsigned if little-endian). On errors the buffer is not
    // changed.
    int32_t ReadInt(void* samples, int32_t start, int32_t frames, int32_t bits, bool bigEndian);

    // Uses an existing open stream to read a compressed file, and takes ownership of it.
    void takeStream(XStreamRef stream);
    // Null if the file is not compressed. Only use it to read properties.
    XStreamRef stream() const { return m_stream; }

    // Writes frames from `start` on. Only new files can grow; others return kFileWritePermission past their end, and so
    // do compressed files.
    int32_t Write(const float* samples, int32_t start, int32_t frames);

    // ---- chunks

    // Returns 'AIFF', 'WAVE' or 'REX2' if the file has such a header, otherwise 0. CAF files also have chunks, but in
    // another format.
    uint32_t IsChunkBased();
    bool isCAF() const;
    // The byte order of numbers in the file's chunks.
    ::ByteOrder ByteOrder() const;

    struct ChkHeader {
        uint32_t id = 0;
        int32_t size = 0;  // unsigned in WAVE files
    };

    // Finds the last chunk with that id; in CAF files the first one that is not empty. Returns a ChunkStatus. If `data`
    // is null, the data are not read.
    int32_t FindChunk(uint32_t id, std::vector<uint8_t>* data, int32_t* size, int64_t* position, int64_t* nextPosition);
    // Id 0 finds no chunk, but sets the positions to those of the last one.
    int32_t FindChunk(uint32_t id, CChunkData& chunk);

    // Adds a chunk after all others, so that the sound is not moved. With `replace`, first removes chunks with that id.
    // A new file cannot grow afterwards. Returns a ChunkStatus or kFileTooLarge.
    int32_t AddChunk(uint32_t id, std::span<const uint8_t> data, bool replace);
    int32_t AddChunk(const CChunkData& chunk, bool replace) { return AddChunk(chunk.id, chunk.data, replace); }

    // Removes all chunks with that id; in CAF files only the first. Also returns 0 if there is none.
    int32_t RemoveChunk(uint32_t id);

    // Replaces the data of a chunk that was found, in place. Returns a ChunkStatus or a negative FileStatus.
    int32_t ReplaceChunk(const CChunkData& found, std::span<const uint8_t> data);

    // ---- Offered: Corvina does not call these ----

    // Writes samples that already have the file's sample type. They must be signed and in native byte order.
    int32_t WriteData(const void* samples, int32_t start, int32_t frames);
    // Reads the header of the chunk after the one at `position` (0: the first chunk), and returns its position; the
    // file's length if there is none. Not for CAF files.
    int64_t NextChunkHeader(int64_t position, const ChkHeader& current, ChkHeader* next, int32_t* error);
    // Like CreateAndOpen(), for any number of channels. The file specifies their speakers if there is a standard order.
    int32_t CreateAndOpenChannels(
        const CFileRef& file, int32_t frames, int32_t channels, int32_t bits, int32_t sampleRate, uint32_t fileType);
    // Extends an existing file. The content of the added frames is undefined until the next Write().
    int32_t AddFrames(int32_t frames);
    // Sets an overview that is updated with all written frames; null: none. It must stay valid until the file is closed
    // or another one is set.
    void setOverview(MDOverview* overview) { m_overview = overview; }
    // Finds the first chunk with that id, which may be empty.
    int32_t FindFirstChunk(uint32_t id, CChunkData& chunk);

private:
    struct Chunk;
    int32_t create(const CFileRef& file, int32_t frames, int32_t channels, TAudioBusFormat busFormat, int32_t bits,
        int32_t sampleRate, uint32_t fileType);
    int32_t readChunk(const Chunk& chunk, std::vector<uint8_t>* data);
    int64_t sizeOf(const ChkHeader& header) const;
    int32_t readHeader(int64_t position, ChkHeader* header);
    int32_t writeSize(int64_t position, int64_t size);
    int64_t largestForm() const;
    int32_t walkChunks(const std::function<bool(const Chunk&)>& visit);
    int32_t appendChunk(const Chunk& last, uint32_t id, std::span<const uint8_t> data);

    // Converts `count` samples, starting with index `first`, to the file's format.
    using Packer = std::function<void(char* packed, int64_t first, int64_t count)>;
    int32_t writeFrames(int32_t start, int32_t frames, const void* samples, const Packer& pack);
    int32_t describeNewFile(int32_t headerSize);
    int32_t readPacked(float* samples, int32_t start, int32_t frames);
    int32_t readStream(float* samples, int32_t start, int32_t frames);
    AudioStreamBasicDescription streamFormat() const;
    void closeStream();
    int32_t frameBytes() const { return m_info.numChannels * ((m_info.bitDepth + 7) / 8); }

    AudioFileInfo m_info;
    XStreamRef m_stream = nullptr;  // for compressed files
    uint32_t m_streamType = 0;      // kXStreamFileFormat of a file that was opened once more: its path has no extension
    MDOverview* m_overview = nullptr;
    bool m_headerPending = false;
};

// Writes the resources that describe a Sound Designer II file. A rate of 0 means 44100. Returns a FileStatus.
int32_t WriteResDigiInfos(const CFileRef& file, int32_t sampleRate, int16_t channels, int16_t bits);
