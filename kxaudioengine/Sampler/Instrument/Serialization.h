// The clipboard format of zones and groups: blocks that begin with a four-character tag. Readers rely on the order of
// the blocks and ignore the tags. Numbers are big-endian, but the characters of the tags are reversed.
#pragma once

#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"

// Writes a tag without a size.
void writeTag(ByteWriter& writer, uint32_t tag);
// Starts a block with `size` bytes of content.
void writeBlock(ByteWriter& writer, uint32_t tag, size_t size);
void writeName(ByteWriter& writer, uint32_t tag, const CSamplerObject& object);

void skipTag(ByteReader& reader);
// Skips the header of a block.
void skipBlockHead(ByteReader& reader);
std::string readName(ByteReader& reader);
// Sets the object's name. With `asCopy`, appends " copy" if there is room.
void takeName(CSamplerObject& object, const std::string& name, bool asCopy);
