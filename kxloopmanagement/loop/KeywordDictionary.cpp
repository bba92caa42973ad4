/*
 * Loads the known keywords from a property list and looks them up by name. The constructor first
 * collects instruments, genres and descriptors, then turns them into one sorted list of entries. A
 * second list holds the upper-case names with indexes into the first. Both lookups are binary
 * searches, so neither list may change after construction.
 */
#include "kxloopmanagement/loop/KeywordDictionary.h"

#include <algorithm>

#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/Text.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/base/ReadFile.h"
#include "platform/base/plist/PropertyList.h"

namespace loop {
namespace {

// The strings in a list, or a single string.
std::vector<std::string> textsOf(const plist::Value& value)
{
    // Entries of a list that are not strings are skipped.
    std::vector<std::string> texts;
    if (const auto* text = value.text())
        texts.push_back(*text);
    if (const auto* list = value.list())
        for (const auto& entry : *list)
            if (const auto* text = entry.text())
                texts.push_back(*text);
    return texts;
}

// "Acoustic/Electric" contains two descriptors.
void appendParts(std::vector<std::string>& parts, const std::string& pair)
{
    // Splits at the first slash: "A/B/C" would give "A" and "B/C". Without a slash the whole text
    // is one descriptor.
    const auto slash = pair.find('/');
    parts.push_back(pair.substr(0, slash));
    if (slash != std::string::npos)
        parts.push_back(pair.substr(slash + 1));
}

}  // namespace

const KeywordDictionary& KeywordDictionary::shared()
{
    // Runs once, even with several threads. After a failure the substitute is kept, and later
    // calls don't try again.
    static const auto dictionary = [] {
        try {
            return KeywordDictionary(resourceFolder() / "Keyword Dictionary.plist");
        } catch (const ztcore::CException& problem) {
            logMessage("There are no keywords: %s", problem.what());
            return KeywordDictionary({});
        }
    }();
    return dictionary;
}

KeywordDictionary::KeywordDictionary(const std::filesystem::path& file)
{
    const auto bytes = readFile(file);
    const auto contents = bytes ? plist::read(*bytes) : plist::Value();
    // A file that can't be read or has no dictionary at its top leaves the object without
    // keywords, and without an exception.
    if (!contents.dictionary())
        return;
    for (const auto& [key, value] : *contents.dictionary()) {
        // If the value under this key is not a dictionary, none of the branches match and the last
        // one raises an exception.
        if (key == "Instrument Types" && value.dictionary())
            for (const auto& [name, subTypes] : *value.dictionary())
                m_instruments.push_back({name, textsOf(subTypes)});
        else if (key == "Genres")
            m_genres = textsOf(value);
        else if (key == "Descriptors")
            for (const auto& pair : textsOf(value))
                appendParts(m_descriptors, pair);
        else
            ztcore::CParamException("got invalid key = %s", key.c_str()).raise();
    }
    std::ranges::stable_sort(m_instruments, ztcore::lessIgnoringCase, &Instrument::name);

    for (const auto& instrument : m_instruments) {
        add(instrument.name, KeywordCategory::Instrument);
        for (const auto& subType : instrument.subTypes)
            add(subType, KeywordCategory::InstrumentSubType, instrument.name);
    }
    for (const auto& genre : m_genres)
        add(genre, KeywordCategory::Genre);
    for (const auto& descriptor : m_descriptors)
        add(descriptor, KeywordCategory::Descriptor);
    // Equal keys keep the order in which they were added, and find() returns the first: a word
    // that is both a genre and a descriptor is found as a genre.
    std::ranges::stable_sort(m_entries, {}, &SearchKeyInfo::key);
    // Has to follow the sorting, since the indexes refer to the final order of m_entries.
    for (size_t i = 0; i < m_entries.size(); ++i)
        m_folded.emplace_back(ztcore::upperCase(m_entries[i].key.view()), i);
    // Names that differ only in case are ordered by index, so the first entry among them is the
    // one found.
    std::ranges::sort(m_folded);
}

void KeywordDictionary::add(std::string_view key, KeywordCategory category, std::string_view parent)
{
    m_entries.push_back({SearchKey(key), category, SearchKey(parent)});
}

const SearchKeyInfo* KeywordDictionary::find(std::string_view keyword) const
{
    const auto found =
        std::ranges::lower_bound(m_entries, keyword, {}, [](const SearchKeyInfo& entry) { return entry.key.view(); });
    // lower_bound() gives the first entry that is not less than the keyword, which may be a
    // different word or the end. The returned pointer refers to m_entries and is valid as long as
    // the dictionary exists.
    return found != m_entries.end() && found->key.view() == keyword ? &*found : nullptr;
}

const SearchKeyInfo* KeywordDictionary::findIgnoringCase(std::string_view name) const
{
    // An exact match comes first, in case several keywords differ only in case.
    if (const auto* same = find(name))
        return same;
    const auto folded = ztcore::upperCase(name);
    const auto found = std::ranges::lower_bound(m_folded, folded, {}, &std::pair<std::string, size_t>::first);
    return found != m_folded.end() && found->first == folded ? &m_entries[found->second] : nullptr;
}

}  // namespace loop
