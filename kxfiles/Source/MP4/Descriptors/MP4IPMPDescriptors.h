// Descriptors of the tools that protect a presentation (IPMP, ISO/IEC 14496-1 and 14496-13). They are kept and written
// here; nothing is protected or unlocked.
#pragma once

#include <optional>

#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"

class MP4IPMPDescriptorPointer final : public MP4Descriptor {
public:
    static constexpr uint8_t kExtendedID = 255;

    explicit MP4IPMPDescriptorPointer(uint8_t descriptorTag = mp4::kIPMPPointerTag) : MP4Descriptor(descriptorTag) {}

    uint8_t ipmpDescriptorId = 0;
    // These are only stored if the descriptor's ID is kExtendedID.
    uint16_t ipmpToolDescriptorId = 0;
    uint16_t ipmpEsId = 0;

private:
    void code(MP4Coder& coder) override;
};

struct MP4IPMPToolID {
    uint64_t upperPart = 0;
    uint64_t lowerPart = 0;

    bool isZero() const { return upperPart == 0 && lowerPart == 0; }
    void code(MP4Coder& coder);
};

class MP4IPMPTool final : public MP4Descriptor {
public:
    MP4IPMPTool() : MP4Descriptor(mp4::kIPMPToolTag) {}

    MP4IPMPToolID toolId;
    std::vector<MP4IPMPToolID> alternates;
    std::optional<MP4Handle> toolParamDesc;
    std::vector<MP4Handle> urls;

private:
    void code(MP4Coder& coder) override;
};

class MP4IPMPToolListDescriptor final : public MP4Descriptor {
public:
    MP4IPMPToolListDescriptor() : MP4Descriptor(mp4::kIPMPToolListTag) {}

    MP4Descriptors tools;

    // Accepts only tools.
    MP4Err addDescriptor(std::unique_ptr<MP4Descriptor> descriptor) override;

private:
    void code(MP4Coder& coder) override;
};

// Any other data for a tool.
class MP4IPMPXDefaultData final : public MP4Record {
public:
    uint8_t tag = 0;
    MP4Handle data;

private:
    static constexpr uint8_t kVersion = 1;

    void codeHeader(MP4Coder& coder) override;
    void code(MP4Coder& coder) override;
};
using MP4IPMPXDataList = std::vector<std::unique_ptr<MP4IPMPXDefaultData>>;

// Initialises a tool.
class MP4IPMPInitialize final : public MP4Record {
public:
    uint8_t controlPointCode = 0;
    uint8_t sequenceCode = 0;
    MP4IPMPXDataList ipmpxData;

private:
    void codeHeader(MP4Coder&) override {}
    void code(MP4Coder& coder) override;
};

class MP4IPMPToolDescriptor final : public MP4Descriptor {
public:
    MP4IPMPToolDescriptor() : MP4Descriptor(mp4::kIPMPToolDescriptorTag) {}

    uint16_t ipmpToolDescriptorId = 0;
    MP4IPMPToolID ipmpToolId;
    MP4Handle url;  // for a tool without an ID; it has no other fields
    std::unique_ptr<MP4IPMPInitialize> initialize;
    MP4IPMPXDataList ipmpxData;

private:
    void code(MP4Coder& coder) override;
};

MP4Err MP4ParseIPMPXData(MP4InputStream& stream, std::unique_ptr<MP4IPMPXDefaultData>& data);

// ---- Offered: Corvina does not call these ----

// Descriptors in serialised form: each call fills the first handle or appends to it.

// Pass a tool descriptor's ID if and only if the descriptor ID is 255.
MP4Err MP4NewIPMPDescriptorPointer(MP4Handle& handle, uint8_t descriptorID, uint16_t toolDescriptorID);
MP4Err MP4NewIPMPToolList(MP4Handle& handle);
MP4Err MP4NewIPMPTool(MP4Handle& handle, MP4IPMPToolID toolID, std::span<const MP4IPMPToolID> alternates = {},
    const MP4Handle* parameters = nullptr);
MP4Err MP4AddIPMPToolURL(MP4Handle& tool, const MP4Handle& url);
MP4Err MP4AddIPMPToolToList(MP4Handle& list, const MP4Handle& tool);
MP4Err MP4NewIPMPToolDescriptor(
    MP4Handle& handle, uint16_t toolDescriptorID, MP4IPMPToolID toolID, const MP4Handle* initialize = nullptr);
MP4Err MP4NewIPMPInitialize(MP4Handle& handle, uint8_t controlPointCode, uint8_t sequenceCode);
MP4Err MP4AddIPMPXDataToInitialize(MP4Handle& initialize, const MP4Handle& data);
MP4Err MP4AddIPMPXDataToToolDescriptor(MP4Handle& toolDescriptor, const MP4Handle& data);
MP4Err MP4NewIPMPToolDescriptorUpdate(MP4Handle& handle);
MP4Err MP4AddDescriptorToCommand(MP4Handle& command, const MP4Handle& descriptor);
