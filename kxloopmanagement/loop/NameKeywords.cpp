/*
 * Derives keywords from a loop's path. Each folder name and the file name is tried as a whole,
 * then in parts and in pairs of parts. A candidate loses its trailing number and is then replaced
 * by the keywords of a rule, or looked up unchanged if no rule fits. Only words that the
 * dictionary knows reach the caller's set, which may already contain others.
 */
#include "kxloopmanagement/loop/NameKeywords.h"

#include "kxloopmanagement/ztcore/Text.h"
#include "platform/base/Folders.h"
#include "platform/base/ReadFile.h"
#include "platform/base/plist/PropertyList.h"

namespace loop {
namespace {

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Removes the extension of the file's name, if it has one.
std::string_view withoutExtension(std::string_view path)
{
    // Without a slash rfind() gives npos, and adding 1 wraps to 0, the start of the path.
    const auto name = path.rfind('/') + 1;
    const auto dot = path.rfind('.');
    // A dot in a folder's name lies before the name, and one at its very start belongs to it:
    // "a.b/Kick" and ".Kick" stay whole.
    return dot != path.npos && dot > name ? path.substr(0, dot) : path;
}

}  // namespace

const NameKeywords& NameKeywords::shared()
{
    static const NameKeywords keywords(KeywordDictionary::shared(), resourceFolder() / "Loop Name Rules.plist");
    return keywords;
}

// Keeps a reference to the dictionary, which must outlive this object. If the rules cannot be
// read, the dictionary alone decides.
NameKeywords::NameKeywords(const KeywordDictionary& dictionary, const std::filesystem::path& file)
    : m_dictionary(dictionary)
{
    const auto bytes = readFile(file);
    const auto contents = bytes ? plist::read(*bytes) : plist::Value();
    if (!contents.dictionary())
        return;
    for (const auto& [stem, value] : *contents.dictionary()) {
        // The entry is made before the value is examined. A stem with an empty list therefore has
        // a rule without keywords, and addCandidates() finds nothing for it, even if the
        // dictionary has the word.
        auto& keywords = m_rules[ztcore::upperCase(stem)];
        if (const auto* keyword = value.text())
            keywords.push_back(*keyword);
        if (const auto* list = value.list())
            for (const auto& entry : *list)
                if (const auto* keyword = entry.text())
                    keywords.push_back(*keyword);
    }
}

void NameKeywords::addKeywordsOfPath(std::string_view path, KeywordSet& keywords) const
{
    for (const auto component : ztcore::split(withoutExtension(path), '/')) {
        if (ztcore::utf16Length(component) <= 2)
            continue;
        addCandidates(component, keywords);
        for (const char separator : {' ', '-', '_'})
            addPartsOf(component, separator, keywords);
    }
}

// Adds each part, and each pair of successive parts: "Steel Guitar" is a different instrument than "Guitar".
void NameKeywords::addPartsOf(std::string_view name, char separator, KeywordSet& keywords) const
{
    // Each separator is tried by itself. "Funky_Kick 03" gives "Funky_Kick" and "03" at the space,
    // but "Funky" and "Kick 03" at the underscore, and the latter leads to "Kick".
    const auto parts = ztcore::split(name, separator);
    if (parts.size() < 2)
        return;
    for (const auto part : parts)
        if (ztcore::utf16Length(part) > 1)
            addCandidates(part, keywords);
    // Pairs are joined by a space whatever the separator was, so "Steel-Guitar" is looked up as
    // "Steel Guitar".
    for (size_t i = 1; i < parts.size(); ++i)
        addCandidates(std::string(parts[i - 1]) + " " + std::string(parts[i]), keywords);
}

std::string_view NameKeywords::stemOf(std::string_view name)
{
    // Steps back over text behind the last number, then over its digits. "Funky Beat 03 dry" thus
    // becomes "Funky Beat" too.
    auto end = name.size();
    while (end > 0 && !isDigit(name[end - 1]))
        --end;
    while (end > 0 && isDigit(name[end - 1]))
        --end;
    // The number must follow a space: "808 Kick" and "Beat03" keep their digits.
    if (end == 0 || name[end - 1] != ' ')
        return name;
    const auto last = name.find_last_not_of(' ', end - 1);
    return last == name.npos ? name : name.substr(0, last + 1);
}

void NameKeywords::addCandidates(std::string_view name, KeywordSet& keywords) const
{
    const auto stem = stemOf(name);
    const auto rule = m_rules.find(ztcore::upperCase(stem));
    // A rule's keywords go straight to the dictionary, so rules do not lead to other rules.
    if (rule == m_rules.end())
        addFromDictionary(stem, keywords);
    else
        for (const auto& keyword : rule->second)
            addFromDictionary(keyword, keywords);
}

void NameKeywords::addFromDictionary(std::string_view candidate, KeywordSet& keywords) const
{
    const auto* entry = m_dictionary.findIgnoringCase(candidate);
    if (!entry)
        return;
    keywords.insert(*entry);
    if (entry->parent.isSet())
        keywords.insert({entry->parent, KeywordCategory::Instrument, {}});
}

}  // namespace loop
