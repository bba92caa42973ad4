// Loops in CAF files. Musical information and search tags are strings in a chunk with a certain UUID.
#pragma once

#include <array>

#include "kxloopmanagement/loop/Files/IFileParser.h"

namespace loop {

class CCAFFileParser : public IFileParser {
public:
    using IFileParser::IFileParser;
    float duration() const override { return m_duration; }

protected:
    void readContainerHeader() override;
    std::vector<Chunk> listChunks() override { return listCAFChunks(file()); }
    void readDataChunk() override;
    void readFormat() override;
    void readBasicInfo() override;
    void readTransients() override;
    void readCategory() override;

private:
    using UUID = std::array<uint8_t, 16>;
    static const UUID kLoopMetadata;
    static const UUID kLoopTransients;

    // The chunk's data after the identifier.
    std::optional<Chunk> findUUIDChunk(const UUID& identifier) const;
    double secondsOf(const AudioStreamBasicDescription& format) const;

    float m_duration = 0;
};

}  // namespace loop
