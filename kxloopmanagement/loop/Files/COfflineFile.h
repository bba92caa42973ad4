// Placeholder for a loop whose file is missing: no metadata and a short silence.
#pragma once

#include <array>

#include "kxloopmanagement/loop/Files/IFileParser.h"

namespace loop {

// Has no bytes and no modification time, and ignores conversions, so getSampleConversion never has
// a value.
class COfflineFileData : public IFileData {
public:
    COfflineFileData() : IFileData(ByteOrder::Big) {}

    int64_t size() const override { return 0; }
    ModificationTime modificationTime() const override { return {}; }
    void setSampleConversion(const SampleConversion&) override {}
    std::optional<SampleConversion> getSampleConversion() const override { return std::nullopt; }
    // The same 800 zero bytes answer every range, however long; that is 400 samples of 2 bytes.
    std::span<const uint8_t> readSamples(int64_t, int64_t, bool) override { return m_silence; }
    bool areSamplesLoaded(int64_t, int64_t) override { return true; }

protected:
    // Reports that nothing was read and leaves the target as it was.
    size_t readAt(int64_t, std::span<uint8_t>) override { return 0; }

private:
    std::array<uint8_t, 800> m_silence {};
};

class COfflineFileParser : public IFileParser {
public:
    using IFileParser::IFileParser;
    // Does nothing, so no header is looked for in data that has no bytes.
    void parse(uint16_t) override {}

protected:
    void readContainerHeader() override {}
    void readDataChunk() override {}
    void readFormat() override {}
};

}  // namespace loop
