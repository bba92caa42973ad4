// Reads frames of a loop file's linear PCM in another sample format. Blocks can be read in any order: the result is the
// same as when converting from the beginning.
#pragma once

#include <memory>

#include "kxloopmanagement/loop/Files/IFileData.h"
#include "platform/audio/codecs/AudioConverter.h"

namespace loop {

class SampleConverter {
public:
    // Throws when the conversion is not supported. The file must outlive the converter.
    SampleConverter(IFileData& file, const SampleConversion& conversion);

    int64_t frameCount() const { return m_frameCount; }  // after the conversion
    uint32_t channels() const { return m_converter->outputFormat().channelsPerFrame; }
    uint32_t bytesPerFrame() const { return m_converter->outputFormat().bytesPerFrame; }
    uint32_t bytesPerSample() const { return bytesPerFrame() / channels(); }

    // Reads whole frames, starting with `firstFrame`; silence past the end.
    void read(int64_t firstFrame, std::span<uint8_t> frames);

private:
    uint32_t convert(std::span<uint8_t> frames);
    OSStatus supply(uint32_t wanted, AudioPackets& packets);

    IFileData& m_file;
    AudioStreamBasicDescription m_source;
    int64_t m_dataOffset = 0;
    int64_t m_sourceFrames = 0;
    int64_t m_frameCount = 0;
    std::unique_ptr<AudioConverter> m_converter;
    int64_t m_nextSourceFrame = 0;
    int64_t m_nextFrame = 0;
    std::vector<uint8_t> m_input;
    AudioBuffer m_inputBuffer;
};

}  // namespace loop
