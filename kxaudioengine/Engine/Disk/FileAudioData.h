// An MDAudioDataProvider on a file. It keeps a few blocks of the file in memory: those around the place that plays, and
// those where playing may begin.
#pragma once

#include "frameworks/KxDSP/MDAudioDataProvider.h"
#include "kxaudioengine/Engine/Disk/DiskThread.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"

inline namespace kxaudioengine {

class FileAudioData final : public MDAudioDataProvider {
public:
    // Null when the file cannot be played.
    static std::unique_ptr<FileAudioData> make(const CFileRef& file);

    int32_t numFrames() const override;
    int32_t numChannels() const override;
    double sampleRate() const override;
    bool Read(float* const* channels, int32_t count, int64_t position, int32_t frames, bool isReverse) override;
    bool Mark(int32_t mark, int64_t position) override;
    bool ReadNow(float* const* channels, int32_t count, int64_t position, int32_t frames) override;

private:
    class Blocks;
    explicit FileAudioData(std::shared_ptr<Blocks> blocks) : m_blocks(std::move(blocks)) {}

    std::shared_ptr<Blocks> m_blocks;  // shared with the disk thread
};

}  // namespace kxaudioengine
