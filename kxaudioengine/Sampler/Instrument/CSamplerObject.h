// Base class of the parts of a sampler instrument: the instrument itself, zones, groups, sample files and control
// values. Each object has a header and a record (SamplerRecords.h), which are written to the instrument file. Host
// thread only; real-time threads use the ZoneMatrix, which is compiled from these objects.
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

    // The bytes of the record; empty if there is none.
    virtual std::span<uint8_t> GetData() { return {}; }
    // Serialises the object for the clipboard, big-endian. Only for zones and groups.
    virtual std::optional<std::vector<uint8_t>> CopySerialization() const { return std::nullopt; }
    // The object's settings as lines of text. Only for zones and groups; otherwise empty.
    virtual std::string CopyDescription() const { return {}; }

    std::string name() const;
    void setName(std::string_view name);  // truncated to 63 bytes

    SamplerType type() const { return SamplerType(header.type); }
    bool isDeleted() const { return header.flags & kObjectDeleted; }

    SamplerObject header;
    // A number that is unique within the process and never reused.
    const Long reference;
};

// The default name, such as "Zone #3": `what` and `number` + 1.
std::string defaultSamplerName(const char* what, Long number);

// Names of the sampler's outputs: 0 to 4 are stereo pairs, 5 to 10 single channels; others have an empty name.
constexpr int kNumStereoOutputs = 5;
constexpr int kLastOutput = 16;
const char* samplerOutputName(int output);
