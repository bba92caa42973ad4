// What a sampler instrument consists of: the instrument itself, its zones, groups, sample files and control values.
// Each object has a header and a record (SamplerRecords.h), which go to the instrument file as they are. All of this
// belongs to the host's thread; real-time threads read the ZoneMatrix, which is made from it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Sampler/Instrument/SamplerRecords.h"

class CSamplerObject {
public:
    CSamplerObject(SamplerType type, Long size, Long id);
    virtual ~CSamplerObject() = default;
    CSamplerObject(const CSamplerObject&) = delete;
    CSamplerObject& operator=(const CSamplerObject&) = delete;

    // The bytes of the record; empty for none.
    virtual std::span<uint8_t> GetData() { return {}; }
    // The object for the clipboard, in big-endian form. Zones and groups have one.
    virtual std::optional<std::vector<uint8_t>> CopySerialization() const { return std::nullopt; }
    // The object's settings as lines of text; empty but for zones and groups.
    virtual std::string CopyDescription() const { return {}; }

    std::string name() const;
    void setName(std::string_view name);  // the first 63 bytes count

    SamplerType type() const { return SamplerType(header.type); }
    bool isDeleted() const { return header.flags & kObjectDeleted; }

    SamplerObject header;
    // A number that no other object of this process has or had.
    const Long reference;
};

// "Zone #3" is the name of a zone that has not got another: `what` and the number + 1.
std::string defaultSamplerName(const char* what, Long number);

// Outputs 0 to 4 are stereo pairs, 5 to 10 single channels; others have an empty name.
constexpr int kNumStereoOutputs = 5;
constexpr int kLastOutput = 16;
const char* samplerOutputName(int output);
