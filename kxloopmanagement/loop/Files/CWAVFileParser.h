// Loops in WAVE files. Loop-authoring tools put beats and key into an 'acid' chunk and transients into a 'strc' chunk.
// There are no search tags, and the signature is always 4/4.
#pragma once

#include "kxloopmanagement/loop/Files/IFileParser.h"

namespace loop {

class CWAVFileParser : public IFileParser {
public:
    using IFileParser::IFileParser;
    bool validate() override { return beginsWith("RIFF", "fmt ", "data"); }

protected:
    void readContainerHeader() override;
    void readDataChunk() override;
    void readFormat() override;
    void readBasicInfo() override;
    void readTransients() override;
    void readTextChunks() override;
    void checkTransients() override { m_areTransientsValid = findChunk("strc"); }

private:
    bool takeTransients(std::span<const uint8_t> data);
};

}  // namespace loop
