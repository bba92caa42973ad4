// Reads and writes the samples of an audio file as interleaved floats, whatever form they have in the file.
//     CAudioFileIO file(reference, 0);
//     std::vector<float> samples(size_t(file.info().numFrames) * size_t(file.info().numChannels));
//     if (file.Read(samples.data(), 0, file.info().numFrames) == kFileOk) ...
// Operations answer a FileStatus. One thread at a time; never a thread that plays.
#pragma once

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/XStream/XStream.h"

class MDOverview;

constexpr int32_t kNoAudioFile = -1;  // the answer when no file with samples is open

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
    // 'WAVE' and 'caff'; any other, and a bus format without channels, gives kFileBadParameter.
    int32_t CreateAndOpen(const CFileRef& file, int32_t frames, TAudioBusFormat busFormat, int32_t bits, int32_t sampleRate,
                          uint32_t fileType);

    // Makes the header of a new file count the frames written, and closes. The answer is the first error.
    int32_t Close();
    int32_t UpdateHeader();

    // What is open; of a new file numFrames counts what was written.
    const AudioFileInfo& info() const { return m_info; }

    // Reads frames from `start` on. After an error, as past the end (kFileEnd), the buffer holds silence.
    int32_t Read(float* samples, int32_t start, int32_t frames);

    // Writes frames from `start` on. Only new files grow; others answer kFileWritePermission past their end, and so do
    // compressed ones.
    int32_t Write(const float* samples, int32_t start, int32_t frames);

    // An overview that gets all frames written from now on; null for none. It must outlive the file or the next call.
    void setOverview(MDOverview* overview) { m_overview = overview; }

private:
    int32_t describeNewFile(int32_t headerSize);
    int32_t readPacked(float* samples, int32_t start, int32_t frames);
    int32_t readStream(float* samples, int32_t start, int32_t frames);
    void closeStream();
    int32_t frameBytes() const { return m_info.numChannels * ((m_info.bitDepth + 7) / 8); }

    AudioFileInfo m_info;
    XStreamRef m_stream = nullptr;  // of a compressed file, from the first Read on
    MDOverview* m_overview = nullptr;
    bool m_headerPending = false;
};
