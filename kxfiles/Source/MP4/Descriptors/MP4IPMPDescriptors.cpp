/*
 * Codes the IPMP descriptors, and offers functions that build and extend them as bytes in handles.
 * The functions named New fill in a record and serialise it; those named Add parse the stored
 * bytes, change the record and serialise it into the same handle. A record to be added is parsed
 * as well, so malformed bytes are refused before the target changes. Limits on counts and required
 * fields are checked in the code() methods, so they also apply when a handle is written.
 */
#include "kxfiles/Source/MP4/Descriptors/MP4IPMPDescriptors.h"

#include "kxfiles/Source/MP4/Descriptors/MP4Commands.h"

using namespace mp4;

namespace {

void codeBlock(MP4Coder& coder, MP4Handle& block, const char* label)
{
    // The size goes in front of the bytes, and when reading it tells data() how many to take.
    const uint32_t size = coder.count(block, label);
    coder.data(block, size, label);
}

// The number of items, stored in one byte.
template <typename T>
uint8_t codeShortCount(MP4Coder& coder, const std::vector<T>& list, const char* label)
{
    // The cast below would turn 256 items into a count of 0.
    if (list.size() > UINT8_MAX)
        coder.fail(MP4ErrSizeTooLarge);
    auto count = uint8_t(list.size());
    coder.field(count, label);
    return count;
}

void codeIPMPXData(MP4Coder& coder, MP4IPMPXDataList& list)
{
    const uint8_t count = codeShortCount(coder, list, "ipmpxDataCount");
    if (!coder.isReading()) {
        for (auto& data : list)
            coder.record(*data);
        return;
    }
    // Reading expects an empty list, as entries already in it would count towards the stored
    // number.
    for (std::unique_ptr<MP4IPMPXDefaultData> data; list.size() < count;) {
        if (MP4ParseIPMPXData(coder.stream(), data) != MP4ErrNone)
            return;
        list.push_back(std::move(data));
    }
}

// Applies `change` to the record in the handle.
template <typename Record>
MP4Err edit(MP4Handle& handle, auto parse, auto change)
{
    std::unique_ptr<MP4Descriptor> descriptor;
    MP4InputStream stream(handle);
    // An error from parsing or from the change returns before the handle is written, so the old
    // bytes stay.
    if (const MP4Err error = parse(stream, descriptor))
        return error;
    // Parsing picks the class by the tag, so a handle with another kind of descriptor is refused
    // here.
    auto* const record = dynamic_cast<Record*>(descriptor.get());
    if (!record)
        return MP4ErrBadArgument;
    const MP4Err error = change(*record);
    return error != MP4ErrNone ? error : record->serialise(handle);
}

template <typename Record>
MP4Err parseFrom(const MP4Handle& handle, auto parse, std::unique_ptr<Record>& record)
{
    MP4InputStream stream(handle);
    return parse(stream, record);
}

}  // namespace

void MP4IPMPDescriptorPointer::code(MP4Coder& coder)
{
    coder.field(ipmpDescriptorId, "ipmpDescriptorId");
    // Tests the value that was just coded, so the same branch works for reading and writing. With
    // another ID, the two fields are not stored.
    if (ipmpDescriptorId == kExtendedID) {
        coder.field(ipmpToolDescriptorId, "ipmpToolDescriptorId");
        coder.field(ipmpEsId, "ipmpEsId");
    }
    coder.expectEnd();
}

// ---- Tools

void MP4IPMPToolID::code(MP4Coder& coder)
{
    // The ID has no header of its own here: the enclosing record calls this method directly.
    coder.field(upperPart, "upperPart");
    coder.field(lowerPart, "lowerPart");
}

void MP4IPMPTool::code(MP4Coder& coder)
{
    enum Flags : uint8_t { kHasAlternates = 0x80, kHasParameters = 0x40 };
    toolId.code(coder);
    // Alternates without parameters give 0x80, both together 0xC0. Parameters that are present but
    // empty still set their flag.
    auto flags = uint8_t((alternates.empty() ? 0 : kHasAlternates) | (toolParamDesc ? kHasParameters : 0));
    coder.field(flags, "flags");
    if (flags & kHasAlternates) {
        const uint8_t count = codeShortCount(coder, alternates, "numAlternates");
        coder.list(alternates, count, sizeof(MP4IPMPToolID), [&](auto& id) { id.code(coder); });
    }
    // When reading, the optional is still empty, and emplace() makes the block to read into. When
    // writing, the flag is set only if the block exists.
    if (flags & kHasParameters)
        codeBlock(coder, toolParamDesc ? *toolParamDesc : toolParamDesc.emplace(), "toolParamDesc");
    const uint8_t count = codeShortCount(coder, urls, "numUrls");
    coder.list(urls, count, sizeof(uint32_t), [&](auto& url) { codeBlock(coder, url, "url"); });
    coder.expectEnd();
}

MP4Err MP4IPMPToolListDescriptor::addDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    if (descriptor->tag != kIPMPToolTag)
        return MP4ErrBadArgument;
    tools.push_back(std::move(descriptor));
    return MP4ErrNone;
}

void MP4IPMPToolListDescriptor::code(MP4Coder& coder)
{
    if (!coder.isReading())
        return codeDescriptors(coder, {&tools});
    std::unique_ptr<MP4Descriptor> tool;
    // Does not use readDescriptors(), so that a descriptor of the wrong kind in a file gives
    // MP4ErrNotFound and not the MP4ErrBadArgument of addDescriptor().
    while (coder.status() == MP4ErrNone && coder.left() > 0)
        if (MP4ParseDescriptor(coder.stream(), tool) == MP4ErrNone && addDescriptor(std::move(tool)) != MP4ErrNone)
            coder.fail(MP4ErrNotFound);
}

void MP4IPMPToolDescriptor::code(MP4Coder& coder)
{
    constexpr uint8_t kHasInitialize = 0x80;
    coder.field(ipmpToolDescriptorId, "ipmpToolDescriptorId");
    ipmpToolId.code(coder);
    // With a zero tool ID, a URL takes the place of all that follows: `initialize` and `ipmpxData`
    // are not stored. Writing without a URL then fails.
    if (ipmpToolId.isZero()) {
        if (!coder.isReading() && url.empty())
            coder.fail(MP4ErrMalformed);
        codeBlock(coder, url, "url");
        return coder.expectEnd();
    }
    uint8_t flags = initialize ? kHasInitialize : 0;
    coder.field(flags, "initFlag");
    if (flags & kHasInitialize) {
        if (coder.isReading()) {
            // The flag alone announces this record. No tag is read to choose a class, so the
            // object is made here and parses itself.
            initialize = std::make_unique<MP4IPMPInitialize>();
            initialize->parse(coder.stream());
        } else {
            coder.record(*initialize);
        }
    }
    codeIPMPXData(coder, ipmpxData);
    coder.expectEnd();
}

// ---- Their data

void MP4IPMPInitialize::code(MP4Coder& coder)
{
    coder.field(controlPointCode, "controlPointCode");
    coder.field(sequenceCode, "sequenceCode");
    codeIPMPXData(coder, ipmpxData);
}

void MP4IPMPXDefaultData::codeHeader(MP4Coder& coder)
{
    // One byte for the tag and four for the size. A total of 25 stores 20, and a size not yet
    // known stores 0 in the same space.
    constexpr uint32_t kHeaderSize = 5;
    coder.field(tag);
    writeDescriptorSize(coder, size > kHeaderSize ? size - kHeaderSize : 0);
}

void MP4IPMPXDefaultData::code(MP4Coder& coder)
{
    uint8_t version = kVersion;
    coder.field(version, "version");
    // Can fail only when reading, as writing always stores kVersion.
    if (version != kVersion)
        coder.fail(MP4ErrMalformed);
    coder.rest(data, "data");
}

MP4Err MP4ParseIPMPXData(MP4InputStream& stream, std::unique_ptr<MP4IPMPXDefaultData>& data)
{
    // Parsed into a new object, so `data` keeps its old value on failure; unlike parseWith(),
    // nothing is cleared first.
    auto parsed = std::make_unique<MP4IPMPXDefaultData>();
    parsed->tag = stream.read<uint8_t>("class tag");
    const uint32_t size = readDescriptorSize(stream);
    const MP4InputStream::Section body(stream, size);
    if (stream.status() == MP4ErrNone && parsed->parse(stream) == MP4ErrNone)
        data = std::move(parsed);
    return stream.status();
}

// ---- As bytes

MP4Err MP4NewIPMPDescriptorPointer(MP4Handle& handle, uint8_t descriptorID, uint16_t toolDescriptorID)
{
    // The extended ID and a tool descriptor ID must come together: either one without the other is
    // refused.
    if ((descriptorID == MP4IPMPDescriptorPointer::kExtendedID) != (toolDescriptorID != 0))
        return MP4ErrBadArgument;
    MP4IPMPDescriptorPointer pointer;
    pointer.ipmpDescriptorId = descriptorID;
    pointer.ipmpToolDescriptorId = toolDescriptorID;
    return pointer.serialise(handle);
}

MP4Err MP4NewIPMPToolList(MP4Handle& handle) { return MP4IPMPToolListDescriptor().serialise(handle); }

MP4Err MP4NewIPMPTool(
    MP4Handle& handle, MP4IPMPToolID toolID, std::span<const MP4IPMPToolID> alternates, const MP4Handle* parameters)
{
    MP4IPMPTool tool;
    tool.toolId = toolID;
    tool.alternates.assign(alternates.begin(), alternates.end());
    // Null means no parameters. A pointer to an empty handle stores an empty block.
    if (parameters)
        tool.toolParamDesc = *parameters;
    return tool.serialise(handle);
}

MP4Err MP4AddIPMPToolURL(MP4Handle& tool, const MP4Handle& url)
{
    // A tool holds at most 255 URLs; one more fails when the tool is serialised, as the count has
    // one byte.
    return edit<MP4IPMPTool>(tool, MP4ParseDescriptor, [&](auto& parsed) {
        parsed.urls.push_back(url);
        return MP4ErrNone;
    });
}

MP4Err MP4AddIPMPToolToList(MP4Handle& list, const MP4Handle& tool)
{
    std::unique_ptr<MP4Descriptor> parsed;
    // Parsed before the list is touched. Whether it is a tool at all is checked later by
    // addDescriptor().
    if (const MP4Err error = parseFrom(tool, MP4ParseDescriptor, parsed))
        return error;
    return edit<MP4IPMPToolListDescriptor>(
        list, MP4ParseDescriptor, [&](auto& tools) { return tools.addDescriptor(std::move(parsed)); });
}

MP4Err MP4NewIPMPToolDescriptor(
    MP4Handle& handle, uint16_t toolDescriptorID, MP4IPMPToolID toolID, const MP4Handle* initialize)
{
    // Zero stands for no tool descriptor in MP4NewIPMPDescriptorPointer(), so it cannot serve as
    // an ID.
    if (toolDescriptorID == 0)
        return MP4ErrBadArgument;
    MP4IPMPToolDescriptor descriptor;
    descriptor.ipmpToolDescriptorId = toolDescriptorID;
    // The tool ID must not be zero: that form needs a URL, which is not set here, so serialising
    // would fail.
    descriptor.ipmpToolId = toolID;
    if (initialize) {
        MP4InputStream stream(*initialize);
        descriptor.initialize = std::make_unique<MP4IPMPInitialize>();
        if (const MP4Err error = descriptor.initialize->parse(stream))
            return error;
    }
    return descriptor.serialise(handle);
}

MP4Err MP4NewIPMPInitialize(MP4Handle& handle, uint8_t controlPointCode, uint8_t sequenceCode)
{
    constexpr uint8_t kForbiddenCode = 255;
    MP4IPMPInitialize initialize;
    initialize.controlPointCode = controlPointCode;
    initialize.sequenceCode = sequenceCode;
    // The forbidden code returns before the handle is written.
    return controlPointCode == kForbiddenCode ? MP4ErrBadArgument : initialize.serialise(handle);
}

MP4Err MP4AddIPMPXDataToInitialize(MP4Handle& initialize, const MP4Handle& data)
{
    // edit() does not fit here, as it needs a parse function that chooses the class by a tag. Both
    // inputs are parsed before the bytes are replaced.
    MP4InputStream stream(initialize);
    MP4IPMPInitialize parsed;
    std::unique_ptr<MP4IPMPXDefaultData> added;
    if (const MP4Err error = parsed.parse(stream))
        return error;
    if (const MP4Err error = parseFrom(data, MP4ParseIPMPXData, added))
        return error;
    parsed.ipmpxData.push_back(std::move(added));
    return parsed.serialise(initialize);
}

MP4Err MP4AddIPMPXDataToToolDescriptor(MP4Handle& toolDescriptor, const MP4Handle& data)
{
    std::unique_ptr<MP4IPMPXDefaultData> added;
    if (const MP4Err error = parseFrom(data, MP4ParseIPMPXData, added))
        return error;
    // The change runs at most once, so it may move the parsed data into the record.
    return edit<MP4IPMPToolDescriptor>(toolDescriptor, MP4ParseDescriptor, [&](auto& parsed) {
        parsed.ipmpxData.push_back(std::move(added));
        return MP4ErrNone;
    });
}

MP4Err MP4NewIPMPToolDescriptorUpdate(MP4Handle& handle) { return MP4IPMPToolDescriptorUpdate().serialise(handle); }

MP4Err MP4AddDescriptorToCommand(MP4Handle& command, const MP4Handle& descriptor)
{
    std::unique_ptr<MP4Descriptor> added;
    if (const MP4Err error = parseFrom(descriptor, MP4ParseDescriptor, added))
        return error;
    // The base class accepts every command, and the command's own addDescriptor() decides: an IPMP
    // tool update refuses other tags, and an unsupported command refuses all descriptors.
    // MP4ParseCommand is needed because the same tags mean other classes among descriptors.
    return edit<MP4Descriptor>(
        command, MP4ParseCommand, [&](auto& parsed) { return parsed.addDescriptor(std::move(added)); });
}
