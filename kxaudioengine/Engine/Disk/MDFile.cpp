/*
 * Reads and writes one audio file, and keeps the list of files that the engine knows. A file is
 * open either through m_audio for playing or through m_target for recording; beginRecording() and
 * endRecording() switch between them under m_mutex. During a recording, write() converts and
 * stores samples and updates m_numFrames, and the header follows at intervals and at the end.
 * Markers and samples kept in memory are in an immutable Elastic that is replaced as a whole, so
 * read() can use it without waiting for the disk.
 */
#include "kxaudioengine/Engine/Disk/MDFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>

#include <unistd.h>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Engine/Disk/LockWithTimeout.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "platform/base/Clock.h"
#include "platform/base/DiskRoom.h"
#include "platform/base/OpenFile.h"

namespace {

// A crash during a recording, or unplugging its disk, loses no more than this. In microseconds, and not in frames: a
// slow disk catches up between two flushes.
constexpr uint64_t kFlushInterval = 2'000'000;

// Bits are rounded up to whole bytes: stereo with 20 bits takes 2 * 3 = 6 bytes.
Long frameBytes(const AudioFileInfo& info) { return info.numChannels * ((info.bitDepth + 7) / 8); }

}  // namespace

MDFile::~MDFile() { close(); }

Long MDFile::open(const UserFileInfo* userInfo, bool withoutMarkers)
{
    const std::lock_guard lock(m_mutex);
    AudioFileInfo info;
    // On an error the previous description of the file remains.
    if (const Long error = GetAudioFileInfo(m_place, &info))
        return error;
    m_info = info;
    m_numChannels = info.numChannels;
    m_numFrames = info.numFrames;
    if (!withoutMarkers)
        setElastic(loadElastic(userInfo));
    return m_isRecording ? m_target.OpenReadWrite(m_place, 0) : openForPlaying();
}

Long MDFile::openForPlaying()
{
    // The caller holds m_mutex. A different number of channels must be refused, as read() and its
    // callers size their buffers by m_numChannels.
    const Long error = m_audio.Open(m_place, CFileIO::kReadOnly);
    if (error == kNoErr && m_audio.info().numChannels != m_info.numChannels) {  // somebody has put another file there
        m_audio.Close();
        return kFileBadFormat;
    }
    if (error == kNoErr && m_info.isCompressed)
        if (const std::unique_ptr<XStreamSaver> saver {XStreamSaver::FindXStreamObject(m_place)})
            m_audio.takeStream(std::exchange(saver->stream, nullptr));
    // The exchange leaves null in the saver, so the stream is not released with it.
    return error;
}

void MDFile::close()
{
    const std::lock_guard lock(m_mutex);
    m_isRecording = false;
    m_audio.Close();
    // Completes the header if frames were added since it was last written.
    if (m_target.isOpen() && m_framesInHeader != m_numFrames)
        writeHeader();
    m_target.Close();
}

bool MDFile::isOpen() const
{
    const std::lock_guard lock(m_mutex);
    return m_audio.isOpen() || m_target.isOpen();
}

// ---- Playing -------------------------------------------------------------------------------------------------------

Long MDFile::read(float* samples, Long start, Long frames)
{
    const auto channels = std::max<int64_t>(m_numChannels, 1);
    // Keeps this version of the data in use even if setElastic() replaces it during the copy.
    const auto known = elastic();
    const bool isInMemory = !known->samples.empty();
    const Long numFrames = isInMemory ? Long(int64_t(known->samples.size()) / channels) : m_numFrames.load();
    // Splits the request into silence before the file, frames that exist, and silence after it.
    // With 1000 frames in the file, 100 frames from -10 give 10 silent and 90 real ones; from 950
    // they give 50 real and 50 silent ones. Reading outside the file is no error.
    const Long before = std::clamp(-start, 0, frames);
    const Long there = std::clamp(numFrames - std::max(start, 0), 0, frames - before);
    std::fill_n(samples, before * channels, 0.0F);
    std::fill_n(samples + (before + there) * channels, (frames - before - there) * channels, 0.0F);
    if (there == 0)
        return kNoErr;
    float* const to = samples + before * channels;
    if (isInMemory) {
        std::copy_n(known->samples.begin() + int64_t(std::max(start, 0)) * channels, there * channels, to);
        return kNoErr;
    }
    const std::lock_guard lock(m_mutex);
    return m_audio.Read(to, std::max(start, 0), there);
}

Long MDFile::readBytes(void* buffer, int64_t position, Long count)
{
    const std::lock_guard lock(m_mutex);
    if (!m_audio.isOpen())
        return kFileNotFound;
    const Long bytes = frameBytes(m_info);
    // Uncompressed data are copied as they are in the file. Compressed ones are decoded below, so
    // the byte position must first be turned into a frame.
    if (!m_info.isCompressed)
        return static_cast<CFileIO&>(m_audio).Read(buffer, position, count);
    if (bytes < 1 || count < 0)
        return kFileBadParameter;
    // Positions from the data offset on are counted from there, smaller ones from the first frame.
    // With 4 bytes per frame and an offset of 44, position 444 is frame 100.
    const int64_t start = (position >= m_info.dataOffset ? position - m_info.dataOffset : position) / bytes;
    if (start > INT32_MAX)
        return kFileEnd;
    return m_audio.ReadInt(buffer, Long(start), count / bytes, m_info.bitDepth, !m_info.swapped);
}

// Loops with transient markers, and files for which the host requests it, are kept in memory completely.
MDFile::Elastic MDFile::loadElastic(const UserFileInfo* userInfo) const
{
    Elastic elastic;
    const auto numMarkers = size_t(std::max(m_info.numTransients, 0));
    if (m_info.numFrames < 1 || m_info.numChannels < 1)
        return elastic;
    // Without markers, the host's other settings are ignored too.
    if (userInfo && userInfo->markers.empty())
        userInfo = nullptr;
    if (!userInfo && numMarkers == 0)
        return elastic;
    elastic.numEighths = m_info.numEighths;
    elastic.rootKey = m_info.rootKey;
    if (userInfo) {
        const Long eighth = std::max(m_info.sampleRate / 8, 1);
        // Without a number from the host, it assumes four eighths per second, as at 120 beats per
        // minute: 88200 frames at 44100 Hz give 88200 / 5512 / 2 = 8. Both divisions drop the
        // remainder.
        elastic.numEighths = userInfo->numEighths > 0 ? userInfo->numEighths : float(m_info.numFrames / eighth / 2);
        elastic.rootKey = userInfo->rootKey;
        elastic.markers.assign(userInfo->markers.begin(), userInfo->markers.end());
    } else {
        std::vector<uint32_t> markers(numMarkers);
        AudioFileInfo info;
        GetAudioFileInfo(m_place, &info, markers.data(), int32_t(numMarkers * sizeof(uint32_t)), eGetTransients);
        elastic.markers.assign(markers.begin(), markers.end());
    }
    std::ranges::sort(elastic.markers);
    if ((numMarkers > 0 && m_info.numEighths > 0) || (userInfo && userInfo->keepInMemory)) {
        elastic.samples.resize(size_t(m_info.numFrames) * size_t(m_info.numChannels));
        CAudioFileIO sound(m_place, CFileIO::kReadOnly);
        // The channels must match, as the buffer was sized from m_info. If the sound cannot be
        // loaded, the markers are dropped as well and the file plays from disk.
        if (sound.info().numChannels != m_info.numChannels
            || sound.Read(elastic.samples.data(), 0, m_info.numFrames) != kFileOk)
            elastic = {};
    }
    return elastic;
}

void MDFile::setElastic(Elastic elastic)
{
    // Declared before the lock, so the old data are released after it.
    auto next = std::make_shared<const Elastic>(std::move(elastic));
    const std::lock_guard lock(m_elasticMutex);
    m_elastic.swap(next);
}

// ---- Recording -----------------------------------------------------------------------------------------------------

Long MDFile::beginRecording()
{
    // Gives up with kFileBusy instead of blocking the host while a disk hangs.
    const auto lock = lockWithTimeout(m_mutex);
    if (!lock)
        return kFileBusy;
    if (m_info.isCompressed || frameBytes(m_info) < 1)
        return kFileWritePermission;
    m_audio.Close();
    const Long error = m_target.OpenReadWrite(m_place, 0);
    if (error != 0) {
        // Returns to playing, since the file was closed for the attempt.
        openForPlaying();
        return error;
    }
    // Otherwise read() would go on playing the old samples from memory.
    setElastic({});
    m_isLinked = m_target.numLinks() > 0;
    m_framesInHeader = m_numFrames;
    m_isRecording = true;
    return kNoErr;
}

Long MDFile::endRecording()
{
    const auto lock = lockWithTimeout(m_mutex);
    if (!lock)
        return kFileBusy;
    m_isRecording = false;
    if (!m_target.isOpen())
        return kNoErr;
    // For a deleted file, writeHeader() is called just for its error, as closing alone might
    // report success.
    const Long header = m_framesInHeader != m_numFrames || isDeleted() ? writeHeader() : kNoErr;
    const Long closed = m_target.Close();
    // Done even after an error, which is still returned. An error of the header takes precedence
    // over one from closing.
    openForPlaying();
    return header != 0 ? header : closed;
}

Long MDFile::write(const float* samples, Long start, Long frames)
{
    const std::lock_guard lock(m_mutex);
    if (!m_target.isOpen())
        return kFileNotOpenForWriting;
    const Long bytes = frameBytes(m_info);
    const int64_t count = int64_t(frames) * m_info.numChannels;
    m_packed.resize(size_t(frames) * size_t(bytes));
    GetConvertFloatToN(converterWidth(m_info), m_info.swapped)(m_packed.data(), samples, count, nullptr);
    // Room is checked just when the file grows. Overwriting existing frames needs none.
    if (start + frames > m_numFrames && !leavesRoomToSave(pathOf(m_target.descriptor()), m_packed.size()))
        return kFileDiskFull;
    const int64_t position = m_info.dataOffset + int64_t(start) * bytes;
    if (const Long error = m_target.Write(m_packed.data(), position, int32_t(m_packed.size())))
        return error;
    // For integer formats the overview is built from the converted samples, as they are in the
    // file.
    if (m_overview && m_info.isFloat)
        m_overview->Add(samples, start, frames, m_info.numChannels);
    else if (m_overview)
        m_overview->Add(m_packed.data(), start, frames, m_info.numChannels, converterWidth(m_info), m_info.swapped);
    // Overwriting frames in the middle does not shorten the file.
    m_numFrames = std::max(m_numFrames.load(), start + frames);
    return microsecondsNow() < m_nextFlush ? Long(kNoErr) : flush();
}

// Some disks that have been unplugged report it only here: until then, what is written stays in memory.
Long MDFile::flush()
{
    // The header goes first, so that the sync covers it together with the samples. After an error
    // m_nextFlush is unchanged, and the next write tries again.
    if (const Long error = writeHeader())
        return error;
    if (::fdatasync(m_target.descriptor()) != 0)
        return fileStatusFromErrno(errno);
    m_nextFlush = microsecondsNow() + kFlushInterval;
    return kNoErr;
}

Long MDFile::SetEOF(Long frames)
{
    const auto lock = lockWithTimeout(m_mutex);
    if (!lock)
        return kFileBusy;
    if (!m_target.isOpen())
        return kFileNotOpenForWriting;
    if (const Long error = m_target.SetEOF(m_info.dataOffset + int64_t(frames) * frameBytes(m_info)))
        return error;
    // The count may shrink here, unlike in write(), so the header is updated at once.
    m_numFrames = frames;
    return writeHeader();
}

// Only a header of the same size can be replaced. Writing to a deleted file would succeed.
Long MDFile::writeHeader()
{
    if (isDeleted())
        return kFileNotFound;
    m_framesInHeader = m_info.numFrames = m_numFrames;
    std::array<char, kMaxAudioFileHeaderSize> header;
    const auto size = BuildAudioFileHeader(header.data(), m_info.fileType, m_info.numFrames, m_info.sampleRate,
        m_info.numChannels, m_info.bitDepth, m_info.busFormat);
    // A header of another size would overwrite samples or leave a gap before them. It is then
    // skipped without an error.
    return size == m_info.dataOffset && size > 0 ? m_target.Write(header.data(), int64_t(0), size) : Long(kNoErr);
}

Long MDFile::mostFrames() const
{
    const auto most = MaxNumberOfFramesInAudioFile(m_info.fileType, m_info.bitDepth, m_info.busFormat);
    return Long(std::clamp<int64_t>(most, 0, INT32_MAX));
}

void MDFile::attachOverview(std::vector<char>* overview)
{
    const std::lock_guard lock(m_mutex);
    // The previous overview is completed before it is replaced. Null detaches it.
    if (m_overview)
        m_overview->Finalize();
    m_overview = overview ? std::make_unique<MDOverview>(overview) : nullptr;
}

std::vector<char>* MDFile::overview() const
{
    const std::lock_guard lock(m_mutex);
    return m_overview ? m_overview->overview() : nullptr;
}

// ---- All files -----------------------------------------------------------------------------------------------------

void MDFiles::add(std::shared_ptr<MDFile> file)
{
    const std::lock_guard lock(m_mutex);
    m_files.insert(m_files.begin(), std::move(file));
}

std::shared_ptr<MDFile> MDFiles::find(const MDFile* file) const
{
    const std::lock_guard lock(m_mutex);
    // The pointer is compared and not dereferenced, so it may belong to a file that no longer
    // exists.
    const auto found = std::ranges::find(m_files, file, &std::shared_ptr<MDFile>::get);
    return found == m_files.end() ? nullptr : *found;
}

std::shared_ptr<MDFile> MDFiles::remove(const MDFile* file)
{
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find(m_files, file, &std::shared_ptr<MDFile>::get);
    if (found == m_files.end())
        return nullptr;
    // The caller receives the list's reference, so the file is not closed under this lock.
    auto removed = std::move(*found);
    m_files.erase(found);
    for (const auto& other : m_files) {
        // Other files must not keep a pointer to a file that may soon be destroyed.
        for (MDFile** link : {&other->linked, &other->linkedFrom}) {
            if (*link == file)
                *link = nullptr;
        }
    }
    return removed;
}

std::vector<std::shared_ptr<MDFile>> MDFiles::all() const
{
    const std::lock_guard lock(m_mutex);
    // Returns a copy, so the caller can go through the files without the lock while others are
    // added or removed.
    return m_files;
}

void MDFiles::clear()
{
    const std::lock_guard lock(m_mutex);
    // Files that are still in use elsewhere stay open until their last owner releases them.
    m_files.clear();
}
