// The keywords of loops: instruments with their subtypes, genres, and moods. Loaded once from the resource "Keyword
// Dictionary.plist". Loop files contain exactly these words; the user sees their translation.
//
//     for (const auto& instrument : loop::KeywordDictionary::shared().instruments())
//         addMenu(instrument.name, instrument.subTypes);
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "kxloopmanagement/loop/SearchKeyInfo.h"

namespace loop {

class KeywordDictionary {
public:
    struct Instrument {
        std::string name;
        std::vector<std::string> subTypes;  // as the dictionary lists them; may be empty
    };

    // The dictionary that comes with the program. Thread-safe.
    static const KeywordDictionary& shared();

    // Reads another dictionary. Throws a CException if it has an entry of an unknown kind. A missing file gives an
    // empty dictionary.
    explicit KeywordDictionary(const std::filesystem::path& file);

    const std::vector<Instrument>& instruments() const { return m_instruments; }  // sorted, ignoring case
    const std::vector<std::string>& genres() const { return m_genres; }
    const std::vector<std::string>& descriptors() const { return m_descriptors; }  // each followed by its opposite

    // Case-sensitive. Returns null if there is no such keyword.
    const SearchKeyInfo* find(std::string_view keyword) const;
    // Ignores case: "drums" finds "Drums".
    const SearchKeyInfo* findIgnoringCase(std::string_view name) const;

private:
    void add(std::string_view key, KeywordCategory category, std::string_view parent = {});

    std::vector<Instrument> m_instruments;
    std::vector<std::string> m_genres;
    std::vector<std::string> m_descriptors;
    std::vector<SearchKeyInfo> m_entries;  // sorted by key; equal keys in the order instruments, genres, descriptors
    std::vector<std::pair<std::string, size_t>> m_folded;  // keys in upper case, with their entry; sorted
};

}  // namespace loop
