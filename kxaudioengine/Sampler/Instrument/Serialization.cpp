#include "kxaudioengine/Sampler/Instrument/Serialization.h"

#include <cstring>

#include "platform/base/TextEncoding.h"

namespace {

constexpr auto kUnits = "UTF-16BE";
constexpr size_t kUnitSize = 2;

}  // namespace

void writeTag(ByteWriter& writer, uint32_t tag)
{
    uint8_t reversed[4];
    bytes::storeLittle(reversed, tag);
    writer.writeBytes(reversed);
}

void writeBlock(ByteWriter& writer, uint32_t tag, size_t size)
{
    writeTag(writer, tag);
    writer.write<uint32_t>(uint32_t(size));
}

void writeName(ByteWriter& writer, uint32_t tag, const CSamplerObject& object)
{
    const auto units = encodeText(object.name(), kUnits).value_or("");
    writeBlock(writer, tag, units.size() / kUnitSize);
    writer.writeText(units);
}

void skipTag(ByteReader& reader) { reader.skip(4); }
void skipBlockHead(ByteReader& reader) { reader.skip(8); }

std::string readName(ByteReader& reader)
{
    skipTag(reader);
    const auto units = reader.readBytes(size_t(reader.read<uint32_t>()) * kUnitSize);
    return decodeText({ reinterpret_cast<const char*>(units.data()), units.size() }, kUnits).value_or("");
}

void takeName(CSamplerObject& object, const std::string& name, bool asCopy)
{
    constexpr size_t kLongestWithRoom = 57;
    object.setName(name);
    if (asCopy && std::strlen(object.header.name.data()) <= kLongestWithRoom)
        object.setName(name + " copy");
}
