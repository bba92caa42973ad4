// An MDAudioDataProvider for a file. Keeps a few blocks of the file in memory: those around the current position, and
// those where playback may start.
#pragma once

#include "frameworks/KxDSP/MDAudioDataProvider.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"
#include "platform/base/GracePeriod.h"

inline namespace kxaudioengine {

class FileAudioData final : public MDAudioDataProvider {
public:
    // Returns null if the file cannot be played.
    static std::unique_ptr<FileAudioData> make(const CFileRef& file);

    ~FileAudioData() override;

    int32_t numFrames() const override;
    int32_t numChannels() const override;
    double sampleRate() const override;
    bool Read(float* const* channels, int32_t count, int64_t position, int32_t frames, bool isReverse) override;
    bool Mark(int32_t mark, int64_t position) override;

private:
    struct Start;
    explicit FileAudioData(std::shared_ptr<MDFile> file);
    const float* find(int64_t position, Long& count);

    const std::shared_ptr<MDFile> m_file;
    const std::shared_ptr<ReadAhead> m_reader = std::make_shared<ReadAhead>();
    std::array<std::unique_ptr<Start>, 4> m_starts;
    std::array<std::atomic<Start*>, 4> m_marks {};
    GracePeriod m_reads;
    Reader m_reading {m_reads};  // for the real-time thread
};

}  // namespace kxaudioengine
