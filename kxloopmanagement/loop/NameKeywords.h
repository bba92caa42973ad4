// Finds keywords in the names of a loop and its folders: "Drums/Funky Kick 03.wav" has "Drums", "Kick" and "Urban".
#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "kxloopmanagement/loop/KeywordDictionary.h"

namespace loop {

// The keywords of one file, sorted and without duplicates.
struct LessByKey {
    bool operator()(const SearchKeyInfo& a, const SearchKeyInfo& b) const { return a.key < b.key; }
};
using KeywordSet = std::set<SearchKeyInfo, LessByKey>;

class NameKeywords {
public:
    // The rules of "Loop Name Rules.plist", for instance that "Gtr" means "Guitars". Thread-safe.
    static const NameKeywords& shared();

    NameKeywords(const KeywordDictionary& dictionary, const std::filesystem::path& rules);

    void addKeywordsOfPath(std::string_view path, KeywordSet& keywords) const;

    // The name without the number at its end: "Funky Beat" of "Funky Beat 03".
    static std::string_view stemOf(std::string_view name);

private:
    void addCandidates(std::string_view name, KeywordSet& keywords) const;
    void addFromDictionary(std::string_view candidate, KeywordSet& keywords) const;
    void addPartsOf(std::string_view name, char separator, KeywordSet& keywords) const;

    const KeywordDictionary& m_dictionary;
    std::map<std::string, std::vector<std::string>> m_rules;  // from a stem in capitals to keywords
};

}  // namespace loop
