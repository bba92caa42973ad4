/*
 * Sorts the descriptors inside each command into lists by their tags and codes them. When reading,
 * readDescriptors() hands each parsed descriptor to addDescriptor(); when writing, the lists
 * follow each other in a fixed order, so descriptors of different kinds may change places.
 */
#include "kxfiles/Source/MP4/Descriptors/MP4Commands.h"

using namespace mp4;

MP4Err MP4ObjectDescriptorUpdate::addDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    auto& list = descriptor->tag == kObjectDescriptorTag ? objectDescriptors : otherDescriptors;
    list.push_back(std::move(descriptor));
    return MP4ErrNone;
}

void MP4ObjectDescriptorUpdate::code(MP4Coder& coder)
{
    if (coder.isReading())
        readDescriptors(coder);
    else
        codeDescriptors(coder, {&objectDescriptors, &otherDescriptors});
}

MP4Err MP4ESDescriptorUpdate::addDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    auto& list = descriptor->tag == kESDescriptorTag ? esDescriptors
        : descriptor->tag == kESIDRefTag             ? esIdRefs
                                                     : otherDescriptors;
    list.push_back(std::move(descriptor));
    return MP4ErrNone;
}

void MP4ESDescriptorUpdate::code(MP4Coder& coder)
{
    constexpr int kIDShift = 6;
    // The ID fills the upper 10 bits and the lower 6 are written as 0: ID 5 is stored as 320. An
    // ID above 1023 loses its top bits.
    auto value = uint16_t(objectDescriptorID << kIDShift);
    coder.field(value, "val");
    objectDescriptorID = value >> kIDShift;
    if (coder.isReading())
        readDescriptors(coder);
    else
        codeDescriptors(coder, {&esDescriptors, &esIdRefs, &otherDescriptors});
}

MP4Err MP4IPMPToolDescriptorUpdate::addDescriptor(std::unique_ptr<MP4Descriptor> descriptor)
{
    // When reading, this error goes to the coder and ends the loop in readDescriptors().
    if (descriptor->tag != kIPMPToolDescriptorTag)
        return MP4ErrMalformed;
    toolDescriptors.push_back(std::move(descriptor));
    return MP4ErrNone;
}

void MP4IPMPToolDescriptorUpdate::code(MP4Coder& coder)
{
    if (coder.isReading())
        readDescriptors(coder);
    else
        codeDescriptors(coder, {&toolDescriptors});
}
