/*
 * Codes the ES descriptor with its decoder and packet configurations. The same code() methods
 * serve both directions: they pack members into a local value, pass it to the coder and unpack it
 * again, which changes the members when reading. MP4ES_Descriptor::addDescriptor() puts each child
 * into a single member or a list, and code() writes these in a fixed order, whatever order they
 * were read in.
 */
#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"

using namespace mp4;

namespace {

// Takes the descriptor over only if the place is free and the class fits; otherwise the descriptor
// is destroyed on return. For a place of the base class, only a second descriptor is refused.
template <typename Descriptor>
MP4Err place(std::unique_ptr<Descriptor>& place, std::unique_ptr<MP4Descriptor> descriptor)
{
    auto* const typed = dynamic_cast<Descriptor*>(descriptor.get());
    if (place || !typed)
        return MP4ErrNotFound;
    descriptor.release();
    place.reset(typed);
    return MP4ErrNone;
}

bool isContentIdentifier(uint8_t tag) { return tag == 7 || tag == 8 || (tag >= 0x4A && tag <= 0x5F); }

}  // namespace

// ---- The decoder's configuration

void MP4DecoderConfigDescriptor::code(MP4Coder& coder)
{
    constexpr uint8_t kReservedBit = 1;
    coder.field(objectTypeIndication, "objectTypeIndication");
    // Stream type 5 without upstream gives 5 * 4 + 1 = 21, and 21 >> 2 gives 5 again. A stream
    // type above 63 would lose its top bits.
    auto kind = uint8_t(streamType << 2 | (upstream ? 2 : 0) | kReservedBit);
    coder.field(kind);
    streamType = kind >> 2;
    upstream = kind & 2;
    coder.field24(bufferSizeDB, "bufferSizeDB");
    coder.field(maxBitrate, "maxBitrate");
    coder.field(avgBitrate, "avgBitrate");
    if (!coder.isReading()) {
        if (decoderSpecificInfo)
            coder.record(*decoderSpecificInfo);
        return;
    }
    coder.stream().message("upstream = %d", upstream);
    coder.stream().message("streamType = %d", streamType);
    // The decoder specific info is optional. A descriptor with another tag in its place is dropped
    // with a message, and reading goes on.
    if (coder.left() == 0) {
        coder.stream().message("(no decoder specific info)");
    } else if (MP4ParseDescriptor(coder.stream(), decoderSpecificInfo) == MP4ErrNone
        && decoderSpecificInfo->tag != kDecoderSpecificInfoTag) {
        coder.stream().message("note: got bogus decoderspecific info");
        decoderSpecificInfo.reset();
    }
}

// ---- The configuration of the packets

void MP4SLConfigDescriptor::code(MP4Coder& coder)
{
    auto& c = config;
    coder.field(c.predefined, "predefined");
    // Only the predefined value 0 stores flags and lengths. For other values, reading sets the
    // time stamp flag itself, while a writer must have set it in the configuration, or writing
    // fails below.
    if (c.predefined == 0) {
        codeFlags(coder);
        codeLengths(coder);
    } else if (coder.isReading()) {
        c.useTimestampsFlag = true;
        if (c.predefined != kPredefinedForFiles)
            coder.fail(MP4ErrNotFound);
    }
    // Has to follow codeFlags(), which reads durationFlag.
    if (c.durationFlag) {
        coder.field(c.timeScale, "timeScale");
        coder.field(c.AUDuration, "AUDuration");
        coder.field(c.CUDuration, "CUDuration");
    }
    // Start time stamps, which only streams without other time stamps have, are skipped when reading.
    if (!coder.isReading() && !c.useTimestampsFlag)
        coder.fail(MP4ErrUnsupported);
}

void MP4SLConfigDescriptor::codeFlags(MP4Coder& coder)
{
    auto& c = config;
    // The order is that of the bits, from the top one down. With useTimestampsFlag alone, the
    // sixth entry, the byte is 0x04.
    const std::pair<bool*, const char*> inOrder[] = {{&c.useAccessUnitStartFlag, "useAccessUnitStartFlag"},
        {&c.useAccessUnitEndFlag, "useAccessUnitEndFlag"}, {&c.useRandomAccessPointFlag, "useRandomAccessPointFlag"},
        {&c.useRandomAccessUnitsOnlyFlag, "useRandomAccessUnitsOnlyFlag"}, {&c.usePaddingFlag, "usePaddingFlag"},
        {&c.useTimestampsFlag, "useTimestampsFlag"}, {&c.useIdleFlag, "useIdleFlag"},
        {&c.durationFlag, "durationFlag"}};
    uint8_t flags = 0;
    for (const auto& [flag, label] : inOrder)
        flags = uint8_t(flags << 1 | *flag);
    coder.field(flags);
    // Unpacks in the same order. When writing, this gives the flags their old values.
    for (uint8_t bit = 0x80; const auto& [flag, label] : inOrder) {
        *flag = flags & bit;
        bit >>= 1;
        if (coder.isReading())
            coder.stream().message("%s = %d", label, *flag);
    }
}

void MP4SLConfigDescriptor::codeLengths(MP4Coder& coder)
{
    auto& c = config;
    coder.field(c.timestampResolution, "timestampResolution");
    coder.field(c.OCRResolution, "OCRResolution");
    coder.field(c.timestampLength, "timestampLength");
    coder.field(c.OCRLength, "OCRLength");
    coder.field(c.AULength, "AULength");
    coder.field(c.instantBitrateLength, "instantBitrateLength");
    // Lengths of 1, 2 and 3 give 4096 + 256 + 12 + 3 = 0x110F. The two lowest bits are written as
    // 1 and ignored when reading. The 5-bit lengths must not exceed 31, or they would run into the
    // bits of their neighbour.
    auto lengths = uint16_t(c.degradationPriorityLength << 12 | c.AUSeqNumLength << 7 | c.packetSeqNumLength << 2 | 3);
    coder.field(lengths);
    c.degradationPriorityLength = uint8_t(lengths >> 12);
    c.AUSeqNumLength = lengths >> 7 & 0x1F;
    c.packetSeqNumLength = lengths >> 2 & 0x1F;
}

// ---- The stream

MP4Err MP4ES_Descriptor::addDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    switch (const uint8_t kind = descriptor->tag) {
    case kDecoderConfigTag: return place(decoderConfig, std::move(descriptor));
    case kSLConfigTag: return place(slConfig, std::move(descriptor));
    case kIPIPointerTag: return place(ipiPointer, std::move(descriptor));
    case kQoSTag: return place(qosDescriptor, std::move(descriptor));
    default:
        // No tag is refused here. Only kIPMPPointerTag goes to ipmpPointers; kOtherIPMPPointerTag
        // ends up in otherDescriptors.
        auto& list = isContentIdentifier(kind) ? contentIdentifiers
            : kind == kLanguageTag             ? languageDescriptors
            : kind == kIPMPPointerTag          ? ipmpPointers
                                               : otherDescriptors;
        list.push_back(std::move(descriptor));
        return MP4ErrNone;
    }
}

void MP4ES_Descriptor::code(MP4Coder& coder)
{
    enum Flags : uint8_t { kDependsOnStream = 0x80, kHasURL = 0x40, kHasClockStream = 0x20, kPriorityBits = 0x1F };
    coder.field(ESID, "ESID");
    // An ID of 0 or an empty URL clears its flag and is not stored. A dependsOnES of 7 with
    // priority 3 and nothing else gives 0x83. When reading, the stored byte replaces this value,
    // so the branches below follow the file.
    auto flags = uint8_t((dependsOnES ? kDependsOnStream : 0) | (URLString.empty() ? 0 : kHasURL)
        | (OCRESID ? kHasClockStream : 0) | (streamPriority & kPriorityBits));
    coder.field(flags, "flags");
    streamPriority = flags & kPriorityBits;
    if (flags & kDependsOnStream)
        coder.field(dependsOnES, "dependsOnES");
    if (flags & kHasURL)
        coder.shortData(URLString, "URLString");
    if (flags & kHasClockStream)
        coder.field(OCRESID, "OCRESID");
    if (coder.isReading())
        return readDescriptors(coder);

    // The single descriptors are optional, and null ones are left out.
    const auto single = [&](const auto& descriptor) {
        if (descriptor)
            coder.record(*descriptor);
    };
    single(decoderConfig);
    single(slConfig);
    single(ipiPointer);
    codeDescriptors(coder, {&contentIdentifiers, &ipmpPointers, &languageDescriptors});
    single(qosDescriptor);
    codeDescriptors(coder, {&otherDescriptors});
}
