// Loops in AIFF and AIFF-C files. These have chunks for the loop ('basc'), its search tags ('cate') and its transients
// ('trns'); a '.mid' chunk has its notes.
#pragma once

#include "kxloopmanagement/loop/Files/IFileParser.h"

namespace loop {

class CAIFFileParser : public IFileParser {
public:
    using IFileParser::IFileParser;
    bool validate() override;

protected:
    void readContainerHeader() override;
    void readDataChunk() override;
    void readFormat() override;
    void readBasicInfo() override;
    void readTransients() override;
    void readTextChunks() override;
    void readCategory() override;
    void checkTransients() override;

private:
    bool isCurrent(const tagging::TransientsChunk& chunk) const;
    bool takeTransients(std::vector<uint8_t> data);
    std::string textOf(const char (&type)[5]) const;
};

}  // namespace loop
