/*
 * Turns calls with plain strings, numbers and value types into queries on the shared inner
 * wrapper, and turns the index records that come back into result items. Search criteria are
 * written straight into the shared parameters, so a criterion set through one instance also
 * applies to the searches of the others. An instance itself keeps the keyword groups of its last
 * search, a cache of durations and the match function. Queries that return loops pass through
 * resultItemsFrom(), which works out length, root note and match value for each record. Callers
 * set the criteria first, then run doSearch(), and only then read the keyword groups.
 */
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

#include <algorithm>
#include <filesystem>
#include <unordered_map>

#include "kxloopmanagement/loop/DfSearchEngineInnerWrapper.h"
#include "kxloopmanagement/loop/IndexFolders.h"
#include "kxloopmanagement/loop/LocalizedString.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/Text.h"

using namespace loop;

namespace {

constexpr int kFavoritesCategory = 5;

// Looked up anew on each call instead of being kept in a member, because deleteSharedObjects() may
// destroy the object while instances still exist. A stored reference would then dangle.
DfSearchEngineInnerWrapper& inner() { return DfSearchEngineInnerWrapper::sharedInnerWrapper(); }

// The beats are counted in the note value that the signature's lower number gives, while the tempo
// counts quarter notes, hence the factor 4 / beat. 16 beats in 4/4 at 120 bpm last 16 * 4 / 4 * 60
// / 120 = 8 seconds; 12 beats in 6/8 at the same tempo are 6 quarter notes and last 3 seconds.
float lengthOf(const CFileIndexInfo& loop)
{
    const auto& info = loop.additionalFileInfo;
    const auto beat = loop.timeSignature.bottomNumber;
    // Written as a negated comparison so that a NaN tempo is caught too, along with 0 and the -1
    // of files that are not loops. Both divisors below are then nonzero.
    if (beat == 0 || !(info.tempo > 0))
        return 0;
    return float(info.numberOfBeats) * 4 / float(beat) * 60 / info.tempo;
}

bool fileExists(std::string_view path)
{
    // With an error code, exists() reports a disk error as false instead of throwing, so a path
    // that cannot be checked counts as absent.
    std::error_code error;
    return std::filesystem::exists(path, error);
}

std::string_view withoutDigitsAtEnd(std::string_view text)
{
    // If the text has nothing but digits, find_last_not_of() returns npos, and adding 1 wraps it
    // to 0: the result is empty. "Beat 03" gives "Beat " with its space. The result points into
    // the characters of the argument, which must outlive it.
    return text.substr(0, text.find_last_not_of("0123456789") + 1);
}

}  // namespace

// Creates the shared state now, if there is none yet, and not at the first query.
DfSearchEngineWrapper::DfSearchEngineWrapper() { inner(); }
DfSearchEngineWrapper::~DfSearchEngineWrapper() = default;

void DfSearchEngineWrapper::setIndexDirectory(const std::string& path) { IndexFolders::current().index = path; }
std::string DfSearchEngineWrapper::indexDirectory() { return IndexFolders::current().index; }
void DfSearchEngineWrapper::setOldIndexDirectory(const std::string& path) { IndexFolders::current().oldIndex = path; }
std::string DfSearchEngineWrapper::oldIndexDirectory() { return IndexFolders::current().oldIndex; }
void DfSearchEngineWrapper::setUserIndexDirectory(const std::string& path) { IndexFolders::current().userIndex = path; }
std::string DfSearchEngineWrapper::userIndexDirectory() { return IndexFolders::current().userIndex; }
void DfSearchEngineWrapper::setWebVelvosEnabled(bool on) { IndexFolders::current().webContentEnabled = on; }
bool DfSearchEngineWrapper::webVelvosEnabled() { return IndexFolders::current().webContentEnabled; }
void DfSearchEngineWrapper::deleteSharedObjects() { DfSearchEngineInnerWrapper::deleteSharedInnerWrapper(); }

// ---- What to search for ----

void DfSearchEngineWrapper::setSearchKeywordArray(const Keywords& keywords)
{
    inner().parameters().keywords = keywords;
}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::searchKeywordArray() const
{
    return inner().parameters().keywords;
}
void DfSearchEngineWrapper::setSearchNameFilter(const std::string& text) { inner().parameters().nameFilter = text; }
std::string DfSearchEngineWrapper::searchNameFilter() const { return inner().parameters().nameFilter; }
void DfSearchEngineWrapper::setSearchKeyType(int keyType) { inner().parameters().filter.keyType = KeyType(keyType); }
int DfSearchEngineWrapper::searchKeyType() const { return int(inner().parameters().filter.keyType); }
void DfSearchEngineWrapper::setSearchSignature(DfSignature signature)
{
    inner().parameters().filter.signature = {signature.topNumber, signature.bottomNumber};
}
DfSignature DfSearchEngineWrapper::searchSignature() const
{
    const auto signature = inner().parameters().filter.signature;
    return {signature.topNumber, signature.bottomNumber};
}
void DfSearchEngineWrapper::setProjectKey(int key) { inner().parameters().filter.projectKey = key; }
int DfSearchEngineWrapper::projectKey() const { return inner().parameters().filter.projectKey; }
void DfSearchEngineWrapper::setFavoritePaths(const Paths& paths) { inner().parameters().favoritePaths = paths; }
DfSearchEngineWrapper::Paths DfSearchEngineWrapper::favoritePaths() const { return inner().parameters().favoritePaths; }
void DfSearchEngineWrapper::setSearchForFavorites(bool only) { inner().parameters().searchForFavorites = only; }
bool DfSearchEngineWrapper::searchForFavorites() const { return inner().parameters().searchForFavorites; }
void DfSearchEngineWrapper::setSearchKeyFilterRange(int range) { inner().parameters().filterRange = range; }
int DfSearchEngineWrapper::searchKeyFilterRange() const { return inner().parameters().filterRange; }

// ---- Results ----

DfSearchEngineResultItem DfSearchEngineWrapper::resultItemFrom(const DfFileIndexInfo& info) const
{
    const auto& record = info.record();
    const auto& file = record.additionalFileInfo;
    // In the record 0 stands for "no root note", and real notes start at kFirstRootNote. A stored
    // kFirstRootNote + 9 becomes 9, nine semitones above C. The test for 0 must come first, or the
    // subtraction would yield a meaningless negative note.
    const int rootNote =
        file.rootNote == 0 ? DfSearchEngineResultItem::kNoRootNote : file.rootNote - LoopFilter::kFirstRootNote;
    // The item gets its own copy of the path, so it stays valid when the record is gone. The disk
    // is only asked about web loops, since && stops at the first false; a web loop that has been
    // downloaded is shown as an ordinary one.
    DfSearchEngineResultItem item(std::string(info.fileName()),
        {
            .length = lengthOf(record),
            .tempo = file.tempo,
            .rootNote = rootNote,
            .numberOfBeats = file.numberOfBeats,
            .isMidiFile = record.contentFileType == ContentFileType::Midi,
            .signature = {record.timeSignature.topNumber, record.timeSignature.bottomNumber},
            .isWebLoop = info.isWebLoop() && !fileExists(info.fileName()),
        });
    // Needs the finished item, as the function is given its root note (-1 if it has none) and
    // tempo; 120.5 bpm is passed as 1205000.
    item.updateFileMatch(m_fileMatch);
    return item;
}

DfSearchEngineWrapper::Results DfSearchEngineWrapper::resultItemsFrom(const std::vector<DfFileIndexInfo>& infos) const
{
    // Makes exactly one item for each record, in the same order. doSearch() relies on this when it
    // uses positions in the records as positions in the items.
    Results items;
    items.reserve(infos.size());
    for (const auto& info : infos)
        items.push_back(resultItemFrom(info));
    return items;
}

DfSearchEngineWrapper::Results DfSearchEngineWrapper::doSearch()
{
    const auto found = inner().doSearch();
    auto loops = resultItemsFrom(found.loops);
    // Otherwise keywords that only the previous search had found would remain in the dictionary.
    m_keywordResultsDictionary.clear();
    for (const auto& [keyword, places] : found.keywords) {
        auto& group = m_keywordResultsDictionary[keyword];
        group.reserve(places.size());
        // The places are indices into found.loops and so fit `loops` as well: for places 0 and 2,
        // the group gets the first and third loop. The copies share the string of the file name.
        for (const auto place : places)
            group.push_back(loops[place]);
    }
    // Must follow the loop above, because it reads the keywords and the sizes of their groups.
    sortResultKeywords();
    return loops;
}

void DfSearchEngineWrapper::sortResultKeywords()
{
    // Only the keyword with the most loops moves to the front; the others stay in alphabetical
    // order, whatever their counts. Bass with 3 loops, Drums with 9 and Funk with 5 become Drums,
    // Bass, Funk.
    m_sortedResultKeywords.clear();
    for (const auto& [keyword, loops] : m_keywordResultsDictionary)
        m_sortedResultKeywords.push_back(keyword);
    std::ranges::stable_sort(m_sortedResultKeywords, ztcore::lessIgnoringCase);
    // Of several equally large groups, max_element() picks the first, which is the alphabetically
    // first. The lookup with [] adds no entries, since the keywords were just taken from the same
    // dictionary.
    const auto largest = std::ranges::max_element(
        m_sortedResultKeywords, {}, [this](const auto& keyword) { return m_keywordResultsDictionary[keyword].size(); });
    // Without results there is no largest element, and largest + 1 would lie past the end.
    if (largest != m_sortedResultKeywords.end())
        std::rotate(m_sortedResultKeywords.begin(), largest, largest + 1);
}

DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForPaths(const Paths& paths) const
{
    return resultItemsFrom(inner().infoForPaths(paths));
}
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForFilters() const
{
    return resultItemsFrom(inner().infoForFilters());
}
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForNoFilters() const
{
    return resultItemsFrom(inner().infoForNoFilters());
}
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForSearchString(const std::string& text) const
{
    return resultItemsFrom(inner().infoForSearchString(text));
}
bool DfSearchEngineWrapper::anyResultsForPaths(const Paths& paths) const { return inner().anyResultsForPaths(paths); }
bool DfSearchEngineWrapper::isFileIndexed(const std::string& path) const { return inner().isFileIndexed(path); }
bool DfSearchEngineWrapper::isFileIndexable(const std::string& path) const
{
    // Uses an indexer of its own and does not touch the shared state, which belongs to the main
    // thread. That is what lets other threads call this.
    return CFileIndexer().entryFor(path).has_value();
}

std::optional<std::string> DfSearchEngineWrapper::findPathForLoopnameTempoRootNote(
    const std::string& name, int& tempo, int& rootNote) const
{
    return inner().findPathForLoopname(name, tempo, rootNote);
}

// Of "Beat 03" and "Beat 03.1" the family is all that is called "Beat ".
DfSearchEngineWrapper::Paths DfSearchEngineWrapper::loopFamilyForName(const std::string& fileName) const
{
    // For "Funk Beat 03.1.aif" the stem goes from "Funk Beat 03." to "Funk Beat 03" and ends as
    // "Funk Beat ". `name` has to stay alive, as the stem is only a view.
    const auto name = nameWithoutExtension(fileName);
    auto stem = withoutDigitsAtEnd(name);
    // Nothing was cut off, so the name has no number and no family.
    if (stem.size() == name.size())
        return {};
    if (stem.ends_with('.')) {
        stem.remove_suffix(1);
        const auto shorter = withoutDigitsAtEnd(stem);
        // The dot must separate two numbers: "Beat v.2" ends here, because no digit precedes its
        // dot.
        if (shorter.size() == stem.size())
            return {};
        stem = shorter;
    }
    if (stem.empty())
        return {};  // every loop would be of the family "03"
    auto paths = inner().findLoopFamilyForName(std::string(stem));
    // Compares file names without their folders, so that members of a family from different
    // folders are interleaved by number. Equal names keep the order of the index.
    std::ranges::stable_sort(paths, ztcore::lessIgnoringCase, nameOfPath);
    return paths;
}

float DfSearchEngineWrapper::playDurationForFile(const std::string& path)
{
    // The 0 is entered before the file is read, so a file that cannot be read is remembered as
    // well and not tried again by this instance.
    const auto [cached, isNew] = m_durationCacheDictionary.try_emplace(path, 0.0f);
    if (isNew)
        try {
            cached->second = readLoopFile(path).duration;
        } catch (const ztcore::CException&) {
            // stays 0
        }
    return cached->second;
}

void DfSearchEngineWrapper::setFileMatchFunctionPointer(std::function<int(int rootNote, int tempo)> match)
{
    m_fileMatch = std::move(match);
}

// ---- Names ----

std::optional<std::string> DfSearchEngineWrapper::iconNameForFile(const std::string& path)
{
    const auto infos = inner().infoForPaths({path});
    return infos.empty() ? std::nullopt : std::optional(infos.front().iconName());
}

std::optional<std::string> DfSearchEngineWrapper::localizedNameForFile(const std::string& path)
{
    auto name = iconNameForFile(path);
    if (!name || name->empty())
        return name;
    // Cuts up to the first hyphen: "Drums-Kick" becomes "Kick". Without a hyphen, npos + 1 is 0
    // and nothing is erased, so "Drums" stays whole.
    name->erase(0, name->find('-') + 1);
    std::ranges::replace(*name, '|', '/');
    // Compared after the prefix is gone, so the replacement key is used whatever the group before
    // the hyphen.
    return LocalizedString::forKey(*name == "Explosions" ? "Boom" : *name);
}

DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForCategory(int category) const
{
    // Caught before the cast, because these keywords are not looked up by category but collected
    // from the loops at the favourite paths. They follow each call of setFavoritePaths().
    if (category == kFavoritesCategory)
        return localizedKeywordsForPaths(favoritePaths());
    return inner().localizedKeywordsForCategory(KeywordCategory(category));
}
std::vector<std::string> DfSearchEngineWrapper::realKeywordsForCategory(int category) const
{
    return inner().realKeywordsForCategory(KeywordCategory(category));
}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForRealKeywords(
    const std::vector<std::string>& keywords) const
{
    return inner().localizedKeywordsForRealKeywords(keywords);
}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForPaths(const Paths& paths) const
{
    return inner().localizedKeywordsForInfos(inner().infoForPaths(paths));
}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForFilters() const
{
    return inner().localizedKeywordsForInfos(inner().infoForFilters());
}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForSearchString(const std::string& text) const
{
    return inner().localizedKeywordsForInfos(inner().infoForSearchString(text));
}
std::unordered_set<int> DfSearchEngineWrapper::searchKeyNumbersForPath(const std::string& path) const
{
    std::unordered_set<int> numbers;
    for (const auto& keyword : localizedKeywordsForPaths({path}))
        numbers.insert(keyword.searchKeyIndexNumber());
    return numbers;
}
void DfSearchEngineWrapper::reloadKeywords() { inner().reloadKeywords(); }
