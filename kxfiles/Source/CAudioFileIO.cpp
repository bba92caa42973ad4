/*
 * Moves samples between an audio file and interleaved floats; offsets, widths and byte order come
 * from m_info. Opening a file describes it first, and a read then either converts packed samples
 * in blocks or takes decoded ones from a stream. Creating a file writes a header for the planned
 * length, reads it back into m_info and sets m_headerPending. While that flag is set, writing may
 * extend the file and numFrames counts what was written. The next UpdateHeader(), directly or
 * through Close(), stores that count and ends the growth, so a new file needs Close() before the
 * object is destroyed.
 */
#include "kxfiles/Source/CAudioFileIO.h"

#include "frameworks/KxCore/core/ByteSwap.h"
#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/MDOverview.h"
#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/Descriptor.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/OpenFile.h"

#include <fcntl.h>

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace {

constexpr int32_t kBytesInBlock = 1 << 16;

int32_t firstError(int32_t first, int32_t second) { return first != kFileOk ? first : second; }

}  // namespace

CAudioFileIO::CAudioFileIO(const CFileRef& file, uint32_t openMode) { Open(file, openMode); }

// The stream itself is not shared; readStream() opens one for the copy at its first read.
// m_headerPending keeps its default, so the copy does not rewrite the header of a file that
// `other` is still creating.
CAudioFileIO::CAudioFileIO(const CAudioFileIO& other) : m_info(other.m_info), m_streamType(other.m_streamType)
{
    if (other.m_stream)
        XStreamGetProperty(other.m_stream, kXStreamFileFormat, m_streamType);
    CFileIO::OpenRead(CFileRef(pathOf(other.descriptor()).c_str()), other.openMode());
}

CAudioFileIO::~CAudioFileIO() { closeStream(); }

int32_t CAudioFileIO::Open(const CFileRef& file, uint32_t openMode)
{
    const CFileRef wanted = file;  // `file` may be this object
    const auto closed = Close();
    OpenStream stream;
    describeAudioFile(wanted, openMode, m_info, stream);
    if (stream && m_info.isCompressed)
        takeStream(stream.release());
    return firstError(CFileIO::Open(wanted, openMode), closed);
}

int32_t CAudioFileIO::CreateAndOpen(const CFileRef& file, int32_t frames, TAudioBusFormat busFormat, int32_t bits,
                                    int32_t sampleRate, uint32_t fileType)
{
    return create(file, frames, channelCount(busFormat), busFormat, bits, sampleRate, fileType);
}

int32_t CAudioFileIO::CreateAndOpenChannels(
    const CFileRef& file, int32_t frames, int32_t channels, int32_t bits, int32_t sampleRate, uint32_t fileType)
{
    return create(file, frames, channels, defaultBusFormat(channels), bits, sampleRate, fileType);
}

int32_t CAudioFileIO::create(const CFileRef& file, int32_t frames, int32_t channels, TAudioBusFormat busFormat,
    int32_t bits, int32_t sampleRate, uint32_t fileType)
{
    const CFileRef target = file;  // `file` may be this object
    const std::filesystem::path path(std::string {target});
    const HeldFolder folder(path.parent_path());
    const CFileRef held((folder.path() / path.filename()).c_str());
    if (const auto status = Close(); status != kFileOk)
        return status;
    m_info = {};

    std::array<char, kMaxAudioFileHeaderSize> header;
    const auto headerSize = BuildAudioFileHeader(header.data(), fileType, frames, sampleRate, channels, bits, busFormat);
    // numChannels is an int8_t, so 127 channels are the limit. A header size of 0 is accepted for
    // 'Sd2f' alone, whose format goes into resources instead.
    if (channels < 1 || channels > INT8_MAX || (headerSize == 0 && fileType != bytes::fourCC("Sd2f")))
        return kFileBadParameter;
    if (const auto status = CFileIO::Create(held, 0644, fileType); status != kFileOk)
        return folder.isOpen() ? status : int32_t(kFileNoFolder);

    // Checks whether the disk has enough space.
    auto status = SetEOF(headerSize + int64_t(std::max(frames, 0)) * channels * ((bits + 7) / 8));
    // The full length was set as a test, 176400 bytes plus the header for one second of 16-bit
    // stereo at 44100 Hz. It is taken back so that the file has no frames that were not written.
    if (status == kFileOk)
        status = SetEOF(0);
    if (status == kFileOk)
        status = headerSize > 0 ? CFileIO::Write(header.data(), 0, headerSize)
                                : WriteResDigiInfos(held, sampleRate, int16_t(channels), int16_t(bits));
    if (status == kFileOk)
        status = describeNewFile(headerSize);
    if (status != kFileOk) {
        // The duplicate still identifies the new file for FileRemoval after the object's own
        // descriptor is closed. CFileIO::Close() is called directly because no header is to be
        // written any more.
        const Descriptor created(::fcntl(descriptor(), F_DUPFD_CLOEXEC, 0));
        CFileIO::Close();
        removeSidecar(std::string(held));
        FileRemoval(folder).remove(path.filename(), created);  // nothing else that has its name by now
    } else {
        CFileRef::operator=(target);
    }
    return status;
}

// Takes the description from the header just written, so that dataOffset, byte order and sample
// type are those a later reader finds. The header states the planned frames, hence numFrames
// restarts at 0 and writeFrames() counts from there.
int32_t CAudioFileIO::describeNewFile(int32_t headerSize)
{
    const auto status = GetAudioFileInfo(*this, 0, &m_info);
    m_info.numFrames = 0;
    m_info.fileSize = headerSize;
    m_headerPending = status == kFileOk;
    return status;
}

int32_t CAudioFileIO::Close()
{
    const auto updated = UpdateHeader();
    closeStream();
    return firstError(updated, CFileIO::Close());
}

int32_t CAudioFileIO::UpdateHeader()
{
    // Clearing the flag makes this work once per new file, also when the write fails, and ends the
    // file's growth. A file created for 48000 frames of which 12000 were written gets a header
    // that states 12000.
    if (!std::exchange(m_headerPending, false))
        return kFileOk;
    std::array<char, kMaxAudioFileHeaderSize> header;
    const auto size = BuildAudioFileHeader(header.data(), m_info.fileType, m_info.numFrames, m_info.sampleRate,
                                           m_info.numChannels, m_info.bitDepth, m_info.busFormat);
    return size > 0 ? CFileIO::Write(header.data(), 0, size) : int32_t(kFileOk);
}

int32_t CAudioFileIO::Read(float* samples, int32_t start, int32_t frames)
{
    if (!isOpen() || frameBytes() < 1)
        return kNoAudioFile;
    if (frames < 0)
        return kFileBadParameter;
    // If the file could not be described, its bytes would be noise, and its samples may be wider than floats.
    auto status = kNoAudioFile;
    if (m_info.readError == 0)
        status = m_info.isCompressed ? readStream(samples, start, frames) : readPacked(samples, start, frames);
    if (status != kFileOk)
        std::fill_n(samples, int64_t(frames) * m_info.numChannels, 0.0F);
    return status;
}

// Goes through floats, so that the formats Read() handles need no converters of their own here.
// The caller's buffer is touched only after a successful read.
int32_t CAudioFileIO::ReadInt(void* samples, int32_t start, int32_t frames, int32_t bits, bool bigEndian)
{
    const auto count = int64_t(std::max(frames, 0)) * std::max<int>(m_info.numChannels, 0);
    const std::unique_ptr<float[]> floats(new (std::nothrow) float[size_t(count)]);
    if (!floats)
        return kFileNoMemory;
    const auto status = Read(floats.get(), start, frames);
    if (status == kFileOk)
        GetConvertFloatToN(bits / 8, !bigEndian)(samples, floats.get(), count, nullptr);
    return status;
}

int32_t CAudioFileIO::readPacked(float* samples, int32_t start, int32_t frames)
{
    if (start < 0)
        return kFileBeforeStart;
    // All or nothing: 10 frames from 95 on in a file of 100 give kFileEnd, not the 5 that exist.
    // The 64-bit sum cannot overflow.
    if (int64_t(start) + frames > m_info.numFrames)
        return kFileEnd;
    const auto toFloat = GetConvertNToFloat(converterWidth(m_info), m_info.swapped);
    const auto blockFrames = std::max(1, kBytesInBlock / frameBytes());
    for (int32_t done = 0; done < frames;) {
        const auto count = std::min(blockFrames, frames - done);
        const auto position = m_info.dataOffset + (int64_t(start) + done) * frameBytes();
        // The packed bytes are read into the memory of the floats and widened in place, which
        // needs no second buffer but requires samples of at most 4 bytes.
        auto* block = samples + int64_t(done) * m_info.numChannels;
        if (const auto status = CFileIO::Read(block, position, count * frameBytes()); status != kFileOk)
            return status;
        toFloat(block, block, int64_t(count) * m_info.numChannels, nullptr);
        done += count;
    }
    return kFileOk;
}

// Streams deliver samples in the described format, so that they are converted like those of any other file.
AudioStreamBasicDescription CAudioFileIO::streamFormat() const
{
    return {.sampleRate = double(m_info.sampleRate),
        .formatID = kLinearPCM,
        .formatFlags = kPCMIsSigned | kPCMIsPacked | (m_info.swapped ? 0U : kPCMIsBigEndian),
        .bytesPerPacket = uint32_t(frameBytes()),
        .framesPerPacket = 1,
        .bytesPerFrame = uint32_t(frameBytes()),
        .channelsPerFrame = uint32_t(m_info.numChannels),
        .bitsPerChannel = uint32_t(m_info.bitDepth)};
}

// If the stream refuses the client format it is closed, and the next read opens another. Do not
// pass the stream that is already held, because that one is closed first.
void CAudioFileIO::takeStream(XStreamRef stream)
{
    closeStream();
    m_stream = stream;
    if (XStreamSetProperty(stream, kXStreamClientFormat, streamFormat()) != 0)
        closeStream();
}

int32_t CAudioFileIO::readStream(float* samples, int32_t start, int32_t frames)
{
    // There is no stream yet in a copied object, and none after a chunk was removed or replaced;
    // it is opened by the read that needs it.
    if (!m_stream) {
        const auto format = streamFormat();
        const auto status = XStreamOpenWithFileRef(
            *this, streamFlagsOf(openMode()), kXStreamRead, m_streamType, &format, nullptr, &m_stream);
        if (status != 0)
            return status;
    }
    XStreamFrameRequest request { .flags = 1, .positionMode = 1, .position = start, .requestCount = uint32_t(frames),
                                  .buffer = samples };
    // Reaching the end is no error here, unlike in readPacked(): a request for 1000 stereo frames
    // that yields 600 gives 1200 converted samples and 800 zeros.
    if (const auto status = XStreamReadFrames(m_stream, &request); status != 0 && status != kFileEnd)
        return status;
    const auto delivered = int64_t(std::min(request.actualCount, uint32_t(frames))) * m_info.numChannels;
    GetConvertNToFloat(converterWidth(m_info), m_info.swapped)(samples, samples, delivered, nullptr);
    std::fill(samples + delivered, samples + int64_t(frames) * m_info.numChannels, 0.0F);
    return kFileOk;
}

int32_t CAudioFileIO::Write(const float* samples, int32_t start, int32_t frames)
{
    const auto fromFloat = GetConvertFloatToN(converterWidth(m_info), m_info.swapped);
    return writeFrames(start, frames, samples,
        [=](char* packed, int64_t first, int64_t count) { fromFloat(packed, samples + first, count, nullptr); });
}

int32_t CAudioFileIO::WriteData(const void* samples, int32_t start, int32_t frames)
{
    const int32_t width = (m_info.bitDepth + 7) / 8;
    // `swapped` is relative to big-endian, while these samples are in native order. On a
    // little-endian machine a 16-bit big-endian file (false) needs the swap and a little-endian
    // one (true) does not. One-byte samples have no order, so `swapped` alone decides.
    const bool needsSwap = m_info.swapped != (width > 1 && std::endian::native == std::endian::little);
    return writeFrames(start, frames, samples, [=](char* packed, int64_t first, int64_t count) {
        std::memcpy(packed, static_cast<const char*>(samples) + first * width, size_t(count * width));
        if (needsSwap)
            ProcessSwapIntel(packed, int32_t(count), 0, 8 * width);
    });
}

// `samples` are floats if the file contains floats.
int32_t CAudioFileIO::writeFrames(int32_t start, int32_t frames, const void* samples, const Packer& pack)
{
    if (!isOpen() || frameBytes() < 1)
        return kNoAudioFile;
    if (start < 0 || frames < 0)
        return kFileBadParameter;
    if (m_info.readError != 0)
        return kNoAudioFile;
    const auto end = int64_t(start) + frames;
    // Frames that exist can be overwritten in an uncompressed file; passing the end needs a
    // pending header, which will record the new length.
    if (m_info.isCompressed || (end > m_info.numFrames && !m_headerPending))
        return kFileWritePermission;
    if (end > INT32_MAX)
        return kFileTooLarge;
    const auto blockFrames = std::max(1, kBytesInBlock / frameBytes());
    std::vector<char> packed(size_t(std::min(blockFrames, frames)) * size_t(frameBytes()));
    for (int32_t done = 0; done < frames;) {
        const auto count = std::min(blockFrames, frames - done);
        const auto first = start + done;
        const auto firstSample = int64_t(done) * m_info.numChannels;
        pack(packed.data(), firstSample, int64_t(count) * m_info.numChannels);
        const auto position = m_info.dataOffset + int64_t(first) * frameBytes();
        if (const auto status = CFileIO::Write(packed.data(), position, count * frameBytes()); status != kFileOk)
            return status;
        // The overview gets floats as they came, but integers after packing, so that it shows the
        // values that are in the file.
        if (m_overview && m_info.isFloat)
            m_overview->Add(static_cast<const float*>(samples) + firstSample, first, count, m_info.numChannels);
        else if (m_overview)
            m_overview->Add(packed.data(), first, count, m_info.numChannels, converterWidth(m_info), m_info.swapped);
        done += count;
        // Counted per block, so that after an error the completed blocks are included. The maximum
        // keeps the length when earlier frames are overwritten.
        m_info.numFrames = std::max(m_info.numFrames, start + done);
    }
    return kFileOk;
}

void CAudioFileIO::closeStream()
{
    if (auto* stream = std::exchange(m_stream, nullptr))
        XStreamClose(stream);
    m_streamType = 0;
}

int32_t WriteResDigiInfos(const CFileRef& file, int32_t sampleRate, int16_t channels, int16_t bits)
{
    if (!file.IsFile())
        return kFileNotFound;
    ResourceFork fork {std::string(file)};
    // Each resource is a Pascal string: one byte for the length, then the characters, which limits
    // the text to 255.
    const auto setText = [&fork](int16_t id, std::string_view name, const std::string& text) {
        ByteWriter counted;
        counted.write<uint8_t>(uint8_t(text.size()));
        counted.writeText(text);
        fork.set(bytes::fourCC("STR "), id, name, counted.data());
    };
    setText(1000, "sample-size", std::to_string(bits / 8));
    setText(1001, "sample-rate", std::to_string(sampleRate != 0 ? sampleRate : 44100) + ".000000");
    setText(1002, "channels", std::to_string(channels));
    return fork.save();
}
