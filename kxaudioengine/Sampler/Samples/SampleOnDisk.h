// A long sample that stays on the disk, but for what its voices begin with. Voices read on through a ReadAhead of their
// own.
#pragma once

#include <mutex>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Engine/Disk/ReadAhead.h"
#include "kxfiles/Source/CFileIO.h"

inline namespace kxaudioengine {

// The file stays open as long as the sample is loaded: it may then be moved or deleted while somebody plays.
class SampleOnDisk final : public FrameSource {
public:
    struct Layout {
        int64_t position = 0;  // of the first frame, in bytes
        Long numFrames = 0;
        Long numChannels = 0;
        int bytesPerSample = 0;
        NToFloatConverter converter = nullptr;
    };
    // Null when the file cannot be opened.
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
};

}  // namespace kxaudioengine

// Streaming from the disk, as the sampler's preferences have it. Host's thread, while no instrument is loading.

// Reads the preferences. Samples that are loaded from now on may stay on the disk.
void MDInitDDS();
void MDExitDDS();
// Whether a sample of so many bytes has to stay there, because memory is short. From the thread that loads.
bool MDStreamsSample(int64_t bytes);
// How much of a sample lies in memory, for so many bytes a second.
int64_t MDCalcDDSStartBufferSize(int64_t bytesPerSecond);
// For bounces, which play faster than time: waits until all voices have what they need next.
void MDWaitForDDSIdle();
