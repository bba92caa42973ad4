// A long sample that is streamed from disk, except for the parts at which voices start. Each voice has its own
// ReadAhead.
#pragma once

#include <mutex>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Engine/Disk/ReadAhead.h"
#include "kxfiles/Source/CFileIO.h"
#include "platform/base/FileBeginning.h"

inline namespace kxaudioengine {

// The file stays open while the sample is loaded, so it can be moved or deleted during playback.
class SampleOnDisk final : public FrameSource {
public:
    struct Layout {
        int64_t position = 0;  // offset of the first frame in bytes
        Long numFrames = 0;
        Long numChannels = 0;
        int bytesPerSample = 0;
        NToFloatConverter converter = nullptr;
    };
    // Returns null if the file cannot be opened.
    static std::shared_ptr<SampleOnDisk> make(const CFileRef& place, const Layout& layout);

    Long read(float* samples, Long start, Long frames) override;
    Long numFrames() const override { return m_layout.numFrames; }
    Long numChannels() const override { return m_layout.numChannels; }
    std::string name() const override { return m_name; }

private:
    SampleOnDisk(const CFileRef& place, const Layout& layout);

    const std::string m_name;
    const Layout m_layout;
    std::mutex m_mutex;
    CFileIO m_file;
    FileBeginning m_beginning;
};

}  // namespace kxaudioengine

// Disk streaming, as set in the sampler's preferences. Host thread, while no instrument is loading.

// Reads the preferences. Applies to samples that are loaded afterwards.
void MDInitDDS();
// Whether a sample of that size, as floats, must be streamed: it is huge, or memory is short. Call it on the loading
// thread.
bool MDStreamsSample(int64_t bytes);
// How many bytes of a streamed sample to keep in memory, for a given data rate.
int64_t MDCalcDDSStartBufferSize(int64_t bytesPerSecond);

// ---- Offered: Corvina does not call these ----

void MDExitDDS();
// For faster-than-real-time bounces: waits until the data for all voices have been loaded.
void MDWaitForDDSIdle();
