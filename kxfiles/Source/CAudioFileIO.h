// Reads and writes the samples of an audio file as interleaved floats, whatever form they have in the file.
//     CAudioFileIO file(reference, 0);
//     std::vector<float> samples(size_t(file.info().numFrames) * size_t(file.info().numChannels));
//     if (file.Read(samples.data(), 0, file.info().numFrames) == kFileOk) ...
// Operations answer a FileStatus. One thread at a time; never a real-time thread.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/base/Bytes.h"

class MDOverview;

// Open modes, also for GetAudioFileInfo(). The first opens compressed files whose length is only known about; the
// second MPEG-4 files with sound of any rate and bit rate, and with chapters and pictures. With the third, compressed
// files keep their sample rate; else they are decoded to 44100 Hz, as the positions in sampler instruments expect.
constexpr uint32_t kAcceptsEstimatedLength = 2;
constexpr uint32_t kAcceptsAnyMovie = 8;
constexpr uint32_t kKeepsSampleRate = 16;

// The flags with which such a file's stream is opened.
uint32_t streamFlagsOf(uint32_t openMode);

constexpr int32_t kNoAudioFile = -1;  // the answer when no file with samples is open

// A chunk on its way from or to a file.
struct CChunkData {
    std::vector<uint8_t> data;
    uint32_t id = 0;           // a four-character code
    int64_t position = 0;      // of its header in the file
    int64_t nextPosition = 0;  // behind it and its pad byte
};

inline namespace kxfiles {

// What finding and adding a chunk answer. Errors are negative.
enum ChunkStatus : int32_t {
    kChunkDone = 1,
    kChunkNone = 0,          // no such chunk; when adding, a file without chunks
    kChunkNoWalk = -1,       // no file is open, or its chunks do not reach the end of its sound
    kChunkNoForm = -2,       // the file does not begin like one with chunks
    kChunkBadHeader = -3,    // a chunk's header cannot be read or written
    kChunkNotWritten = -4,   // nor the new data
    kChunkBadData = -5,      // the data cannot be read, or a size cannot be corrected
    kChunkNotWritable = -6,  // the file is not open for writing
    kChunkNotReplaced = -7,  // the old chunks cannot be removed
};

}  // namespace kxfiles

class CAudioFileIO : public CFileIO {
public:
    CAudioFileIO() = default;
    CAudioFileIO(const CFileRef& file, uint32_t openMode);  // opens; ask isOpen()

    // Closes, but leaves the header of a new file as CreateAndOpen wrote it.
    ~CAudioFileIO();

    // Closes the file that is open, as Close() does, and opens another. info() describes it.
    int32_t Open(const CFileRef& file, uint32_t openMode);

    // Makes a new file for samples of 8, 16 or 24 bits, or floats for 32, and opens it for writing. Its header counts
    // `frames` already, and the disk must have room for them; after a failure there is no file. The types are 'AIFF',
    // 'WAVE', 'caff' and 'Sd2f' (whose 32 bits are whole numbers); any other, and a bus format without channels, gives
    // kFileBadParameter.
    int32_t CreateAndOpen(const CFileRef& file, int32_t frames, TAudioBusFormat busFormat, int32_t bits, int32_t sampleRate,
                          uint32_t fileType);
    // The same for any number of channels. The file names their speakers when there is a usual order.
    int32_t CreateAndOpenChannels(
        const CFileRef& file, int32_t frames, int32_t channels, int32_t bits, int32_t sampleRate, uint32_t fileType);

    // Makes the header of a new file count the frames written, and closes. The answer is the first error.
    int32_t Close();
    int32_t UpdateHeader();

    // What is open; of a new file numFrames counts what was written.
    const AudioFileInfo& info() const { return m_info; }

    // Reads frames from `start` on. After an error, as past the end (kFileEnd), the buffer holds silence.
    int32_t Read(float* samples, int32_t start, int32_t frames);

    // The same as whole numbers of that width (single bytes are unsigned when little-endian). An error leaves the
    // buffer.
    int32_t ReadInt(void* samples, int32_t start, int32_t frames, int32_t bits, bool bigEndian);

    // Reads a compressed file through a stream of it that is open already, and closes that in the end.
    void takeStream(XStreamRef stream);

    // Writes frames from `start` on. Only new files grow; others answer kFileWritePermission past their end, and so do
    // compressed ones.
    int32_t Write(const float* samples, int32_t start, int32_t frames);

    // The same for samples that have the file's width and kind already. They are signed, in the machine's byte order.
    int32_t WriteData(const void* samples, int32_t start, int32_t frames);

    // Makes a file longer that is not new. What the added frames hold is left to the next Write().
    int32_t AddFrames(int32_t frames);

    // An overview that gets all frames written from now on; null for none. It must outlive the file or the next call.
    void setOverview(MDOverview* overview) { m_overview = overview; }

    // ---- chunks

    // 'AIFF', 'WAVE' or 'REX2' for a file that begins like one, else 0. CAF files have chunks too, but of another form.
    uint32_t IsChunkBased();
    bool isCAF() const;
    // Of the numbers in the file's chunks.
    ::ByteOrder ByteOrder() const;

    // Reads the header that follows the chunk at `position`, or for 0 the first, and answers where it is; the file's
    // length when there is none. Not for CAF files.
    struct ChkHeader {
        uint32_t id = 0;
        int32_t size = 0;  // unsigned in WAVE files
    };
    int64_t NextChunkHeader(int64_t position, const ChkHeader& current, ChkHeader* next, int32_t* error);

    // Finds the last chunk of that code; in a CAF file the first that is not empty. Answers a ChunkStatus. With null
    // for `data` they are not read.
    int32_t FindChunk(uint32_t id, std::vector<uint8_t>* data, int32_t* size, int64_t* position, int64_t* nextPosition);
    // The code 0 finds none, but leaves the positions of the last chunk.
    int32_t FindChunk(uint32_t id, CChunkData& chunk);

    // The same for the first chunk of that code, which may be empty.
    int32_t FindFirstChunk(uint32_t id, CChunkData& chunk);

    // Adds a chunk behind all others, so that the sound stays where it is; with `replace` after RemoveChunk. A new
    // file cannot grow afterwards. Answers a ChunkStatus, or kFileTooLarge.
    int32_t AddChunk(uint32_t id, std::span<const uint8_t> data, bool replace);
    int32_t AddChunk(const CChunkData& chunk, bool replace) { return AddChunk(chunk.id, chunk.data, replace); }

    // Removes all chunks of that code; from a CAF file the first. Returns 0 also when there is none.
    int32_t RemoveChunk(uint32_t id);

    // Puts other data into the one chunk that was found, in its place. Answers a ChunkStatus or a FileStatus below 0.
    int32_t ReplaceChunk(const CChunkData& found, std::span<const uint8_t> data);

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

    // Packs `count` samples, from the one with the index `first` on, as the file has them.
    using Packer = std::function<void(char* packed, int64_t first, int64_t count)>;
    int32_t writeFrames(int32_t start, int32_t frames, const void* samples, const Packer& pack);
    int32_t describeNewFile(int32_t headerSize);
    int32_t readPacked(float* samples, int32_t start, int32_t frames);
    int32_t readStream(float* samples, int32_t start, int32_t frames);
    AudioStreamBasicDescription streamFormat() const;
    void closeStream();
    int32_t frameBytes() const { return m_info.numChannels * ((m_info.bitDepth + 7) / 8); }

    AudioFileInfo m_info;
    XStreamRef m_stream = nullptr;  // of a compressed file, from the first Read on
    MDOverview* m_overview = nullptr;
    bool m_headerPending = false;
};

// Writes the resources that describe a Sound Designer II file. A rate of 0 is 44100. Answers a FileStatus.
int32_t WriteResDigiInfos(const CFileRef& file, int32_t sampleRate, int16_t channels, int16_t bits);
