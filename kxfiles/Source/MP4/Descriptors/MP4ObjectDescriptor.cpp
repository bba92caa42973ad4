/*
 * Reads, measures and writes object descriptors, one code() serving all three. The 10-bit ID
 * shares a 16-bit word with flags and reserved bits, then come an optional URL and the nested
 * descriptors. In memory these are sorted into lists by tag, and writing goes list by list, so the
 * order within a file may change when it is written again.
 */
#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"

using namespace mp4;

namespace {

constexpr int kIDShift = 6;
constexpr uint16_t kHasURL = 0x20;
constexpr uint16_t kInlineProfile = 0x10;

}  // namespace

MP4Err MP4ObjectDescriptor::addDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    // In an initial descriptor, ES_ID_Ref entries fall through to otherDescriptors, because its
    // code() does not write esIdRefs.
    const bool hasRefs = tag != kFileInitialObjectDescriptorTag && tag != kInitialObjectDescriptorTag;
    auto& list = descriptor->tag == kIPMPPointerTag ? ipmpPointers
        : descriptor->tag == kESIDIncTag            ? esIdIncs
        : descriptor->tag == kESDescriptorTag       ? esDescriptors
        : descriptor->tag == kESIDRefTag && hasRefs ? esIdRefs
                                                    : otherDescriptors;
    list.push_back(std::move(descriptor));
    return MP4ErrNone;
}

void MP4ObjectDescriptor::readLists(MP4Coder& coder)
{
    constexpr uint8_t kFirstOCITag = 0x40, kLastOCITag = 0x5F;
    readDescriptors(coder);
    // addDescriptor() leaves these tags in otherDescriptors, so they are picked out here after
    // reading. Each move leaves a null pointer behind, which must be erased before anything walks
    // the list again.
    const auto isOCI = [](const auto& descriptor) {
        return descriptor->tag >= kFirstOCITag && descriptor->tag <= kLastOCITag;
    };
    for (auto& descriptor : otherDescriptors)
        if (isOCI(descriptor))
            ociDescriptors.push_back(std::move(descriptor));
    std::erase(otherDescriptors, nullptr);
}

void MP4ObjectDescriptor::code(MP4Coder& coder)
{
    constexpr uint16_t kReservedBits = 0x1F;
    // For example, ID 5 without a URL gives 5 << 6 = 0x140, and with the reserved bits 0x15F. The
    // cast drops ID bits above the tenth.
    auto start = uint16_t(objectDescriptorID << kIDShift | (URLString.empty() ? 0 : kHasURL) | kReservedBits);
    coder.field(start, "objectDescriptorID and urlflag");
    objectDescriptorID = start >> kIDShift;
    if (start & kHasURL)
        coder.shortData(URLString, "URLString");
    if (coder.isReading())
        readLists(coder);
    else
        codeDescriptors(
            coder, {&esDescriptors, &esIdIncs, &esIdRefs, &ociDescriptors, &ipmpPointers, &otherDescriptors});
}

void MP4InitialObjectDescriptor::code(MP4Coder& coder)
{
    constexpr uint16_t kReservedBits = 0x0F;
    auto start = uint16_t(objectDescriptorID << kIDShift | (URLString.empty() ? 0 : kHasURL)
        | (inlineProfileFlag ? kInlineProfile : 0) | kReservedBits);
    coder.field(start, "objectDescriptorID, urlflag and inlineProfileFlag");
    objectDescriptorID = start >> kIDShift;
    inlineProfileFlag = start & kInlineProfile;
    // Taken from the word as coded, so while reading it reflects the file and not the URLString
    // held before.
    const bool hasURL = start & kHasURL;
    if (hasURL) {
        coder.shortData(URLString, "URLString");
    } else {
        coder.field(OD_profileAndLevel, "OD_profileAndLevel");
        coder.field(scene_profileAndLevel, "scene_profileAndLevel");
        coder.field(audio_profileAndLevel, "audio_profileAndLevel");
        coder.field(visual_profileAndLevel, "visual_profileAndLevel");
        coder.field(graphics_profileAndLevel, "graphics_profileAndLevel");
    }
    if (coder.isReading())
        readLists(coder);
    else if (!hasURL)
        codeDescriptors(coder, {&esDescriptors, &esIdIncs, &ociDescriptors, &ipmpPointers});
    if (!coder.isReading())
        codeDescriptors(coder, {&otherDescriptors});
}
