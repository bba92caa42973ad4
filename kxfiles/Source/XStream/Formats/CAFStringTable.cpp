/*
 * Converts names between the bytes of a chunk and a map from ID to text. Load replaces the whole
 * map, GetString and SetString work on it, and Build lays it out again in order of ID.
 */
#include "kxfiles/Source/XStream/Formats/CAFStringTable.h"

#include "kxfiles/Source/XStream/Files/InfoDictionary.h"
#include "platform/base/Bytes.h"

// A count, for each string its ID and its offset from the end of these entries, and the strings, each ending in a zero.
void CAFStringTable::Load(std::span<const uint8_t> content)
{
    // Added up by hand, 12 bytes, because a struct of both fields would usually be padded to 16.
    constexpr size_t kEntrySize = sizeof(uint32_t) + sizeof(int64_t);
    m_strings.clear();
    ByteReader reader(content);
    ByteReader entries(reader.readBytes(reader.read<uint32_t>() * kEntrySize));
    const auto strings = reader.readBytes(reader.left());
    size_t length = 0;  // of all texts: entries can share one
    // Many entries pointing at one long text could otherwise make the copies far larger than the
    // chunk.
    while (entries.left() > 0 && length <= strings.size()) {
        const auto id = entries.read<uint32_t>();
        const auto offset = uint32_t(entries.read<int64_t>());
        if (offset < strings.size())
            length +=
                m_strings.try_emplace(id, xstream::info::markerName(strings.subspan(offset))).first->second.size();
    }
}

std::vector<uint8_t> CAFStringTable::Build() const
{
    ByteWriter content, strings;
    content.write<uint32_t>(uint32_t(m_strings.size()));
    for (const auto& [id, text] : m_strings) {
        content.write<uint32_t>(id);
        // Taken before the text is added: "Bass" and "Drum" get the offsets 0 and 5, the zero
        // included.
        content.write<int64_t>(int64_t(strings.size()));
        strings.writeText(text);
        strings.writeZeros(1);
    }
    content.writeBytes(strings.data());
    return content.takeData();
}

std::optional<std::string> CAFStringTable::GetString(uint32_t id) const
{
    const auto found = m_strings.find(id);
    return found == m_strings.end() ? std::nullopt : std::optional(found->second);
}

void CAFStringTable::SetString(uint32_t id, const std::optional<std::string>& text)
{
    if (text)
        m_strings[id] = *text;
}
