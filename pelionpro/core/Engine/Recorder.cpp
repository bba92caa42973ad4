#include "pelionpro/core/Engine/Recorder.h"

#include <filesystem>
#include <utility>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "platform/base/Bytes.h"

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

}  // namespace

PnRecordError Recorder::start(
    CDriver* engine, const std::string& path, int32_t outputPair, std::function<void(PnRecordError)> hasEnded)
{
    if (isOn())
        return PnRecordError::NotWritten;
    if (!engine)
        return PnRecordError::NoEngine;
    if (outputPair < 0 || 2 * int64_t(outputPair) >= engine->DrvGetInfo(kDrvNumOutputs))
        return PnRecordError::NoOutput;
    const CFileRef place(path.c_str());
    std::error_code ignored;
    if (std::filesystem::exists(path, ignored))
        return PnRecordError::NotWritten;
    {
        CAudioFileIO file;
        Long error = file.CreateAndOpen(place, 0, kBusStereo, kBits, engine->GetSampleRate(), kAIFF);
        if (error == kFileOk)
            error = file.Close();
        if (error != kFileOk)
            return errorOf(error);
    }

    m_output = short(2 * outputPair);
    Long error = engine->NewFile(place, &m_file, nullptr, 1);
    if (error == kFileOk)
        error = engine->FileRecordEnable(m_file, 0);
    if (error == kFileOk) {
        const auto most = MaxNumberOfFramesInAudioFile(kAIFF, kBits, kBusStereo);
        // Longer than the maximum file size, so that reaching the limit is reported as an error.
        AREGION region {.length = Long(std::min<int64_t>(most, INT32_MAX - 1) + 1), .file = m_file};
        error = engine->SetBounceRegion(kOutputStream, m_output, &region);
    }
    if (error != kFileOk) {
        if (MDFile* file = std::exchange(m_file, nullptr))
            engine->DisposeFile(file, 0);
        std::filesystem::remove(path, ignored);
        return errorOf(error);
    }
    m_engine = engine;
    m_hasEnded = std::move(hasEnded);
    return PnRecordError::None;
}

PnRecordError Recorder::stop()
{
    m_untold.reset();
    return conclude();
}

PnRecordError Recorder::conclude()
{
    MDFile* const file = std::exchange(m_file, nullptr);
    if (!file)
        return PnRecordError::None;
    const Long written = m_engine->SetBounceRegion(kOutputStream, m_output, nullptr);
    const Long closed = m_engine->FileRecordDisable(file);
    m_engine->DisposeFile(file, 0);
    return errorOf(written != kFileOk ? written : closed);
}

void Recorder::idle()
{
    if (m_file && !m_engine->FileRecordEnabled(m_file))
        m_untold = conclude();
    if (const auto error = std::exchange(m_untold, std::nullopt))
        std::exchange(m_hasEnded, nullptr)(*error);
}

void Recorder::engineWillStop()
{
    if (m_file)
        m_untold = conclude();
}

}  // namespace pelion
