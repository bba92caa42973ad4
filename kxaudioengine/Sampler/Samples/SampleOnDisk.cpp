/*
 * Reads parts of long samples as floats, and decides which samples are streamed and how much of
 * their beginnings stays in memory. MDInitDDS() turns the preferences and the available memory
 * into three atomic values, which the other functions use. Until it has run, MDStreamsSample()
 * answers false for every size. Reads of one sample share a file handle, so they take turns under
 * its mutex.
 */
#include "kxaudioengine/Sampler/Samples/SampleOnDisk.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxaudioengine/Sampler/MDSamplerPrefs.h"
#include "kxaudioengine/Sampler/Samples/CMDVMManager.h"
#include "platform/base/Descriptor.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Machine.h"
#include "platform/base/Settings.h"

// ---- The sample ----------------------------------------------------------------------------------------------------

SampleOnDisk::SampleOnDisk(const CFileRef& place, const Layout& layout)
    : m_name(place.GetFileName()), m_layout(layout), m_file(place, CFileIO::kReadOnly), m_beginning(m_file.descriptor())
{
}

std::shared_ptr<SampleOnDisk> SampleOnDisk::make(const CFileRef& place, const Layout& layout)
{
    // The constructor is private, so std::make_shared could not call it.
    std::shared_ptr<SampleOnDisk> sample(new SampleOnDisk(place, layout));
    return sample->m_file.isOpen() ? sample : nullptr;
}

Long SampleOnDisk::read(float* samples, Long start, Long frames)
{
    const int64_t channels = m_layout.numChannels;
    // Frames outside the sample are silent, and only the rest is read. For example, 10 frames from
    // -3 of a sample with 5 frames give 3 silent ones, the 5 of the sample, and 2 silent ones.
    const Long before = std::clamp(-start, 0, frames);
    const Long there = std::clamp(m_layout.numFrames - std::max(start, 0), 0, frames - before);
    std::fill_n(samples, before * channels, 0.0F);
    std::fill_n(samples + (before + there) * channels, (frames - before - there) * channels, 0.0F);
    if (there == 0)
        return kNoErr;
    float* const to = samples + before * channels;
    const int64_t frameBytes = channels * m_layout.bytesPerSample;
    const std::lock_guard lock(m_mutex);
    // The raw bytes go straight into the caller's buffer and are converted in place below, so the
    // converter gets the same address for its input and output.
    Long error = m_file.Read(to, m_layout.position + std::max(start, 0) * frameBytes, int32_t(there * frameBytes));
    // Checked after reading, so that data from a file that was changed since it was opened are not
    // played.
    if (error == kFileOk && !m_beginning.isSame())
        error = kFileBadFormat;
    if (error == kFileOk)
        m_layout.converter(to, to, there * channels, nullptr);
    else
        std::fill_n(to, there * channels, 0.0F);
    return error;
}

// ---- Streaming -----------------------------------------------------------------------------------------------------

namespace {

std::atomic<bool> g_isOn = false;
std::atomic<int64_t> g_budget = 0;  // bytes for samples in memory
std::atomic<bool> g_startsLong = false;

// Half of the available memory, unless the setting specifies another size.
int64_t memoryForSamples()
{
    constexpr int64_t megabyte = 1 << 20;
    // Zero, a negative number or no number means that there is no setting. A value of 2048 gives
    // 2147483648 bytes, which needs the 64-bit product.
    const int wanted = settings::value("SampleMemoryMB").toInt(0);
    return wanted > 0 ? wanted * megabyte : int64_t(availableMemory() / 2);
}

}  // namespace

void MDInitDDS()
{
    CMDVMManager::GetGlobalVMManager().SetOption(
        CMDVMManager::kPossible, !CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32));
    auto* preferences = CMDPelionInterface::GetMDSamplerPrefs();
    g_isOn = preferences && preferences->IsDiskStreamingEnabled();
    if (!g_isOn)
        return;
    g_budget = memoryForSamples();
    g_startsLong = preferences->GetDiskBufferSize() > 3;
    // Each streamed sample keeps its file open while it is loaded.
    allowManyFiles();
    ReadAhead::forgetProblems();
    ReadAheadPool::fill();
}

// Only samples that are loaded later are affected; the budget stays as it is.
void MDExitDDS() { g_isOn = false; }

bool MDStreamsSample(int64_t bytes)
{
    return g_isOn && (bytes > int64_t(largest::sampleInMemory) || CSamplerFile::mAllocatedMem + bytes > g_budget);
}

int64_t MDCalcDDSStartBufferSize(int64_t bytesPerSecond)
{
    // Beginnings become shorter before they fill the memory, so that the last samples of a huge library have one, too.
    const bool isShort = CSamplerFile::mAllocatedMem > g_budget / 4 * 5;
    // This is 1 second of sound, or 1.5 with a large disk buffer, and a quarter of that when
    // memory is short. At 352800 bytes per second, these are 352800, 529200, 88200 and 132300
    // bytes.
    return bytesPerSecond * (g_startsLong ? 15 : 10) / (isShort ? 40 : 10);
}

void MDWaitForDDSIdle() { ReadAhead::waitUntilIdle(); }
