// The 'strg' chunk of a CAF file: the names of its markers and regions, by their IDs.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

class CAFStringTable {
public:
    // Skips entries that point outside the chunk.
    void Load(std::span<const uint8_t> content);
    std::vector<uint8_t> Build() const;

    std::optional<std::string> GetString(uint32_t id) const;
    // Changes nothing if there is no text.
    void SetString(uint32_t id, const std::optional<std::string>& text);

private:
    std::map<uint32_t, std::string> m_strings;
};
