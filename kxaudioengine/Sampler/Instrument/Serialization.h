// The form in which zones and groups go to the clipboard: blocks that begin with a four-character tag. Readers rely on
// the order of the blocks and look at no tag. Numbers are big-endian, but the tags' characters are reversed.
#pragma once

#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"

// A tag without a size.
void writeTag(ByteWriter& writer, uint32_t tag);
// Begins a block whose contents have so many bytes.
void writeBlock(ByteWriter& writer, uint32_t tag, size_t size);
void writeName(ByteWriter& writer, uint32_t tag, const CSamplerObject& object);

void skipTag(ByteReader& reader);
// Passes the head of a block.
void skipBlockHead(ByteReader& reader);
std::string readName(ByteReader& reader);
// Gives the object a name that was read; a copy's ends with " copy" when there is room.
void takeName(CSamplerObject& object, const std::string& name, bool asCopy);
