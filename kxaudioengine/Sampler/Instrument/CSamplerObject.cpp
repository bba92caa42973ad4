/*
 * Sets up the header that all sampler objects share, gives each object its process-wide reference
 * number, and forms default and output names.
 */
#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"

#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/Instrument/UniqueNumber.h"

CSamplerObject::CSamplerObject(SamplerType type, Long size, Long id) : reference(uniqueNumber())
{
    header.type = uint8_t(type);
    header.size = size;
    header.id = id;
}

std::string CSamplerObject::name() const { return storedText(header.name); }
void CSamplerObject::setName(std::string_view name) { storeText(header.name, name); }

std::string defaultSamplerName(const char* what, Long number)
{
    // Numbers count from 0 but are shown from 1. Widening first keeps the largest Long from
    // overflowing.
    return std::string(what) + " #" + std::to_string(int64_t(number) + 1);
}

const char* samplerOutputName(int output)
{
    static constexpr const char* kNames[] = { "Main", "3-4", "5-6", "7-8", "9-10", "11", "12", "13", "14", "15", "16" };
    return output >= 0 && output < int(std::size(kNames)) ? kNames[output] : "";
}
