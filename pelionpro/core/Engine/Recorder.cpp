/*
 * Has the engine write an output pair into an AIFF file and follows that file to its end. start()
 * and beginNextFile() both go through recordTo(), which creates the file and has writeTo() attach
 * it to the output. conclude() is the common end for stop(), idle() and engineWillStop(). idle()
 * has to be called regularly, as it asks the engine for failures and for the length reached.
 * Around a restart, engineWillStop() leaves the file in m_pause and engineDidStart() attaches it
 * again. An end that nobody has asked for waits in m_untold until idle() or stop() takes it.
 */
#include "pelionpro/core/Engine/Recorder.h"

#include <fcntl.h>

#include <filesystem>
#include <thread>
#include <utility>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/OpenFile.h"

namespace pelion {

namespace {

constexpr uint32_t kAIFF = bytes::fourCC("AIFF");
constexpr int kBits = 24;

PnRecordError errorOf(Long status)
{
    switch (status) {
    case kFileOk: return PnRecordError::None;
    case kFileDiskFull:
    case kFileQuotaExceeded: return PnRecordError::DiskFull;
    case kFileBusy: return PnRecordError::TooSlow;
    case kFileTooLarge: return PnRecordError::TooLong;
    case kFileNotFound:
    case kFileNoFolder:
    case kFileNotAFolder:
    case kFileAccessDenied:
    case kFilePermission:
    case kFileWritePermission: return PnRecordError::NoFolder;
    default: return PnRecordError::NotWritten;
    }
}

// Nothing else that has its name by now.
void removeFile(const std::filesystem::path& path, const Descriptor& file)
{
    FileRemoval(HeldFolder(path.parent_path())).remove(path.filename(), file);
}

}  // namespace

PnRecordError Recorder::start(CDriver* engine, const std::string& path, int32_t outputPair,
    std::function<void(PnRecordError)> hasEnded, std::function<std::string()> nextPath)
{
    if (isOn())
        return PnRecordError::NotWritten;
    if (!engine)
        return PnRecordError::NoEngine;
    // The pair is widened before it is doubled, so a huge number cannot overflow. With 3 outputs,
    // pair 1 begins at output 2 and is accepted; pair 2 would begin at 4 and is refused.
    if (outputPair < 0 || 2 * int64_t(outputPair) >= engine->DrvGetInfo(kDrvDeviceOutputs))
        return PnRecordError::NoOutput;
    m_engine = engine;
    m_output = short(2 * outputPair);
    const auto error = recordTo(path, m_held);
    if (error == PnRecordError::None) {
        m_hasEnded = std::move(hasEnded);
        m_nextPath = std::move(nextPath);
    }
    return error;
}

// Starts the recording in a new file, or continues it there without a gap. After an error m_file is as before.
PnRecordError Recorder::recordTo(const std::string& path, Descriptor& file)
{
    auto error = createFile(path, file);
    if (error != PnRecordError::None)
        return error;
    error = writeTo(file, 0);
    if (error == PnRecordError::None) {
        m_path = path;
        return error;
    }
    removeFile(path, file);
    return error;
}

PnRecordError Recorder::createFile(const std::string& path, Descriptor& created) const
{
    CAudioFileIO file;
    const Long error =
        file.CreateAndOpen(CFileRef(path.c_str()), 0, kBusStereo, kBits, m_engine->GetSampleRate(), kAIFF);
    if (error != kFileOk)
        return errorOf(error);
    // The duplicate has to be made before Close() gives up the original descriptor. It keeps hold
    // of the file itself, whatever happens to its name.
    created = Descriptor(::fcntl(file.descriptor(), F_DUPFD_CLOEXEC, 0));
    return errorOf(created.isOpen() ? file.Close() : int32_t(kFileFailed));
}

PnRecordError Recorder::writeTo(const Descriptor& file, int64_t start)
{
    MDFile* next = nullptr;
    Long error = m_engine->NewFile(CFileRef(pathOf(file.get()).c_str()), &next, nullptr, 1);
    if (error == kFileOk)
        error = m_engine->FileRecordEnable(next, 0);
    if (error == kFileOk) {
        const auto most = MaxNumberOfFramesInAudioFile(kAIFF, kBits, kBusStereo);
        // Longer than the maximum file size, so that reaching the limit is reported as an error.
        AREGION region {.length = Long(std::min<int64_t>(most, INT32_MAX - 1) + 1), .file = next};
        region.fileOffset = Long(std::min<int64_t>(start, most));
        error = m_engine->SetBounceRegion(kOutputStream, m_output, &region);
    }
    if (error != kFileOk) {
        if (next)
            m_engine->DisposeFile(next, 0);
        return errorOf(error);
    }
    m_file = next;
    m_start = start;
    return PnRecordError::None;
}

void Recorder::beginNextFile()
{
    MDFile* const before = m_file;
    Descriptor next(-1);
    if (recordTo(m_nextPath(), next) != PnRecordError::None) {
        m_nextPath = nullptr;  // do not try again: the recording goes on until its file is full
        return;
    }
    // The output already writes into the next file here. The old descriptor is replaced last,
    // since the engine has opened the earlier file through it.
    m_engine->FileRecordDisable(before);
    m_engine->DisposeFile(before, 0);
    m_held = std::move(next);
}

PnRecordError Recorder::stop()
{
    // During a pause the file is already complete, so forgetting the pause is enough. An end that
    // idle() has not reported yet is returned here, and `hasEnded` is then not called for it.
    m_pause.reset();
    const auto untold = std::exchange(m_untold, std::nullopt);
    return untold ? *untold : conclude();
}

PnRecordError Recorder::conclude()
{
    MDFile* const file = std::exchange(m_file, nullptr);
    if (!file)
        return PnRecordError::None;
    const Long written = m_engine->SetBounceRegion(kOutputStream, m_output, nullptr);
    // If the disk hangs, the engine completes the file when it answers.
    const Long closed = written == kFileBusy ? written : m_engine->FileRecordDisable(file);
    m_engine->DisposeFile(file, 0);
    const Long status = written != kFileOk ? written : closed;
    // The same status means a missing folder when a recording starts, but a deleted file when it
    // ends.
    const auto error = status == kFileNotFound ? PnRecordError::Deleted : errorOf(status);
    // After other errors, the disk may not answer.
    if (error == PnRecordError::DiskFull || error == PnRecordError::TooLong)
        removeIfEmpty();
    if (error == PnRecordError::TooSlow)
        std::thread([held = std::move(m_held)] {}).detach();  // closing a file also waits for its disk
    m_held.close();
    return error;
}

// Needs m_held still open. If the file was renamed, or another one has taken its name, m_path no
// longer leads to it and nothing is removed.
void Recorder::removeIfEmpty() const
{
    const std::string held = pathOf(m_held);
    std::error_code ignored;
    if (CAudioFileIO(CFileRef(held.c_str()), CFileIO::kReadOnly).info().numFrames == 0
        && std::filesystem::equivalent(m_path, held, ignored))
        removeFile(m_path, m_held);
}

// False if it was deleted. Some disks do not count the names of a file.
bool Recorder::isThere(const Descriptor& file) const
{
    struct stat state {};
    std::error_code error;
    return (::fstat(file.get(), &state) == 0 && state.st_nlink > 0)
        || std::filesystem::equivalent(m_path, pathOf(file.get()), error);
}

void Recorder::idle()
{
    // If the engine no longer records the file, conclude() finds out why. Otherwise the length
    // decides: m_start is added as the engine may have begun late in the file. The default of
    // 345,600,000 frames lasts two hours at 48 kHz, but one hour at 96 kHz.
    if (m_file && !m_engine->FileRecordEnabled(m_file))
        m_untold = conclude();
    else if (m_file && m_nextPath
        && m_start + m_engine->StreamGetInfo(kOutputStream, m_output, kStreamRunningPosition) >= framesPerFile)
        beginNextFile();
    // Both members are emptied before the call, so isOn() is false by then and `hasEnded` can
    // start a new recording.
    if (const auto error = std::exchange(m_untold, std::nullopt))
        std::exchange(m_hasEnded, nullptr)(*error);
}

void Recorder::engineWillStop()
{
    if (!m_file)
        return;
    // This comes before conclude(), which closes m_held. The time that closing takes therefore
    // counts as silence, too.
    Pause pause {m_engine->GetSampleRate(), microsecondsNow(), Descriptor(::fcntl(m_held.get(), F_DUPFD_CLOEXEC, 0))};
    if (const auto error = conclude(); error != PnRecordError::None)
        m_untold = error;
    else
        m_pause = std::move(pause);
}

void Recorder::engineDidStart(CDriver* engine)
{
    if (!m_pause)
        return;
    m_engine = engine;
    Pause pause = std::move(*m_pause);
    m_pause.reset();
    const bool isDeleted = !isThere(pause.file);
    if (isDeleted || engine->GetSampleRate() != pause.sampleRate || m_output >= engine->DrvGetInfo(kDrvNumOutputs)) {
        m_untold = isDeleted ? PnRecordError::Deleted : PnRecordError::None;
        return;
    }
    m_held = std::move(pause.file);
    const int64_t recorded = CAudioFileIO(CFileRef(pathOf(m_held.get()).c_str()), CFileIO::kReadOnly).info().numFrames;
    // A restart of 1.5 s at 48 kHz gives 1,500,000 * 48,000 / 1,000,000 = 72,000 frames.
    // Multiplying first keeps the fractions of a second.
    const auto silence = int64_t((microsecondsNow() - pause.since) * uint64_t(pause.sampleRate) / 1'000'000);
    if (const auto error = writeTo(m_held, recorded + silence); error != PnRecordError::None)
        m_untold = error;
}

}  // namespace pelion
