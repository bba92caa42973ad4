/*
 * Answers searches for loops and lists the keywords to choose from, using the indexes of the
 * search engine it owns. Loop queries visit the searched indexes through forEachIndex() and
 * forEachLoop(), and an InfoSet drops loops that several indexes contain. Keyword queries work on
 * m_knownKeywords, a copy that reloadKeywords() refreshes. The index numbers of ordinary keywords
 * are positions in that copy, so they can change with each reload.
 */
#include "kxloopmanagement/loop/DfSearchEngineInnerWrapper.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "kxloopmanagement/loop/LocalizedString.h"
#include "kxloopmanagement/loop/SpecialKeywords.h"
#include "kxloopmanagement/ztcore/Text.h"

using namespace loop;

namespace {

std::unique_ptr<DfSearchEngineInnerWrapper>& sharedWrapper()
{
    NameKeywords::shared();  // create it first, so that it outlives an indexing that is running at exit
    static std::unique_ptr<DfSearchEngineInnerWrapper> wrapper;
    return wrapper;
}

using Infos = DfSearchEngineInnerWrapper::Infos;

// A list of loops without duplicates: indexed folders can be inside each other.
class InfoSet {
public:
    // If several indexes contain a file, the first one added wins. The stored view points to the
    // text in the record and not into `info`, so it survives the move and the growth of m_infos.
    void add(DfFileIndexInfo info)
    {
        if (m_files.insert(info.fileName()).second)
            m_infos.push_back(std::move(info));
    }
    // Has to be the last call: the loops now belong to the caller, and the views in m_files depend
    // on them.
    Infos take() { return std::move(m_infos); }

private:
    Infos m_infos;  // keep the names in m_files valid
    std::unordered_set<std::string_view> m_files;
};

// Both lists must be sorted in ascending order, as std::ranges::set_intersection requires; the
// result is sorted too.
std::vector<uint32_t> intersection(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b)
{
    std::vector<uint32_t> both;
    std::ranges::set_intersection(a, b, std::back_inserter(both));
    return both;
}

// The files that have all keywords of one list, and at least one of the other unless that is empty.
std::vector<uint32_t> filesWithKeywords(
    const CIndexFile::Reading& index, const std::vector<SearchKey>& all, const std::vector<SearchKey>& any)
{
    // If one keyword of `any` is in files 1 and 4 and another in 4 and 7, the union is 1, 4, 7. A
    // keyword of `all` in files 4 and 9 then leaves only 4.
    std::vector<uint32_t> files;
    for (const auto& keyword : any) {
        const auto more = index.filesWithKeyword(keyword);
        std::vector<uint32_t> merged;
        std::ranges::set_union(files, more, std::back_inserter(merged));
        files = std::move(merged);
    }
    // Without `any`, the first list of `all` is taken as it is, since an intersection with the
    // empty `files` would find nothing. If `any` was given but matched no file, the result rightly
    // stays empty.
    bool isFirst = any.empty();
    for (const auto& keyword : all) {
        auto with = index.filesWithKeyword(keyword);
        files = isFirst ? std::move(with) : intersection(files, with);
        isFirst = false;
    }
    return files;
}

// The groups hold positions in `loops`, not the loops themselves.
std::map<std::string, std::vector<size_t>> groupByKeyword(const Infos& loops)
{
    std::unordered_map<std::string_view, std::vector<size_t>> groups;
    for (size_t i = 0; i < loops.size(); ++i)
        for (const auto keyword : loops[i].allKeywords()) {
            // A loop can carry the same keyword twice, for example as genre and as descriptor.
            // Because i only grows, a look at the last entry is enough to avoid a duplicate.
            auto& group = groups[keyword];
            if (group.empty() || group.back() != i)
                group.push_back(i);
        }

    std::map<std::string, std::vector<size_t>> sorted;
    // The special groups come first because they read the lists that are moved away below. Also,
    // emplace() keeps an existing entry, so a special group wins over a keyword of the same name.
    for (const auto& special : specialKeywords()) {
        // Merges and sorts the positions: members with 0, 2 and 2, 5 give 0, 2, 5.
        std::set<size_t> any;
        for (const auto member : special.members)
            if (const auto group = groups.find(member); group != groups.end())
                any.insert(group->second.begin(), group->second.end());
        if (!any.empty())
            sorted.emplace(special.name, std::vector(any.begin(), any.end()));
    }
    for (auto& [keyword, group] : groups)
        sorted.emplace(keyword, std::move(group));
    return sorted;
}

// "Horn/Wind" is found by "horn" and by "wind".
bool hasPart(const std::string& localizedKeyword, const NameFilter& text)
{
    return std::ranges::any_of(
        ztcore::split(localizedKeyword, '/'), [&](std::string_view part) { return text.isText(part); });
}

DfLocalizedKeyword localized(std::string_view keyword, int indexNumber)
{
    const std::string text(keyword);
    return {LocalizedString::forKey(text), text, indexNumber};
}

}  // namespace

// Creates the wrapper on first use, and again after deleteSharedInnerWrapper().
DfSearchEngineInnerWrapper& DfSearchEngineInnerWrapper::sharedInnerWrapper()
{
    if (!sharedWrapper())
        sharedWrapper() = std::make_unique<DfSearchEngineInnerWrapper>();
    return *sharedWrapper();
}

// Also destroys the engine, which cancels a running indexing and waits for it. References obtained
// from sharedInnerWrapper() are invalid afterwards.
void DfSearchEngineInnerWrapper::deleteSharedInnerWrapper() { sharedWrapper().reset(); }

DfSearchEngineInnerWrapper::DfSearchEngineInnerWrapper(CFileIndexer::Read read) : m_engine(std::move(read))
{
    reloadKeywords();
}

// ---- Loops ----

void DfSearchEngineInnerWrapper::forEachIndex(auto visit) const
{
    // The Reading lasts only for one call of `visit`, so a visitor may keep records but not the
    // Reading itself.
    for (const auto& [root, file] : m_engine.indexFiles())
        if (file->isSearched())
            visit(CIndexFile::Reading(*file), file->isWebContent());
}

void DfSearchEngineInnerWrapper::forEachLoop(auto visit) const
{
    forEachIndex([&](const CIndexFile::Reading& index, bool isWebContent) {
        for (const auto& record : index.records())
            if (!record->isDeleted())
                visit(DfFileIndexInfo(record, isWebContent));
    });
}

bool DfSearchEngineInnerWrapper::passesFilters(const CFileIndexInfo& loop) const
{
    const auto& filter = m_parameters.filter;
    return filter.passesKeyType(loop) && filter.passesSignature(loop) && filter.passesProjectKey(loop);
}

// Unlike passesFilters(), uses passesKeyTypeIfTuned() for the key type. It has to test for deleted
// loops itself because loopsWithKeywords() fetches records by ID and not through forEachLoop(),
// which skips them.
bool DfSearchEngineInnerWrapper::passesSearch(const CFileIndexInfo& loop, const NameFilter& name) const
{
    const auto& filter = m_parameters.filter;
    return !loop.isDeleted() && filter.passesKeyTypeIfTuned(loop) && filter.passesSignature(loop)
        && filter.passesProjectKey(loop) && (name.isEmpty() || name.matchesPath(loop.fileName.view()));
}

DfSearchEngineInnerWrapper::SearchResult DfSearchEngineInnerWrapper::doSearch() const
{
    std::vector<SearchKey> all;
    std::vector<SearchKey> any;
    for (const auto& keyword : m_parameters.keywords) {
        if (keyword.keyword().empty())
            continue;
        if (const auto* special = findSpecialKeyword(keyword.keyword()))
            any.assign(special->members.begin(), special->members.end());  // of several groups the last one counts
        else
            all.emplace_back(keyword.keyword());
    }
    SearchResult result;
    // With keywords, the favorites only narrow the result inside loopsWithKeywords(). Without
    // keywords they are the result, and if they are not asked for either, nothing is found.
    if (!all.empty() || !any.empty())
        result.loops = loopsWithKeywords(all, any);
    else if (m_parameters.searchForFavorites)
        result.loops = favorites();
    // The groups refer to positions in result.loops, so the loops must not be reordered without
    // them.
    result.keywords = groupByKeyword(result.loops);
    return result;
}

Infos DfSearchEngineInnerWrapper::loopsWithKeywords(
    const std::vector<SearchKey>& all, const std::vector<SearchKey>& any) const
{
    const NameFilter name(m_parameters.nameFilter);
    // Holds views of the strings in m_parameters, so that each hit is looked up without copying or
    // walking the list.
    const std::unordered_set<std::string_view> favorites(
        m_parameters.favoritePaths.begin(), m_parameters.favoritePaths.end());
    InfoSet found;
    forEachIndex([&](const CIndexFile::Reading& index, bool isWebContent) {
        for (const auto fileID : filesWithKeywords(index, all, any)) {
            const auto& record = index.record(int32_t(fileID));
            if (passesSearch(*record, name)
                && (!m_parameters.searchForFavorites || favorites.contains(record->fileName.view())))
                found.add({record, isWebContent});
        }
    });
    return found.take();
}

// The result follows the order of favoritePaths; paths that are not indexed drop out.
Infos DfSearchEngineInnerWrapper::favorites() const
{
    const NameFilter name(m_parameters.nameFilter);
    auto infos = infoForPaths(m_parameters.favoritePaths);
    std::erase_if(infos, [&](const auto& info) { return !passesSearch(info.record(), name); });
    return infos;
}

std::optional<DfFileIndexInfo> DfSearchEngineInnerWrapper::infoForPath(const std::string& path) const
{
    // All indexes are visited, so if several contain the file, the last one wins, whereas an
    // InfoSet keeps the first.
    std::optional<DfFileIndexInfo> found;
    forEachIndex([&](const CIndexFile::Reading& index, bool isWebContent) {
        if (const auto record = index.recordOfFile(path); record && !record->isDeleted())
            found.emplace(record, isWebContent);
    });
    return found;
}

Infos DfSearchEngineInnerWrapper::infoForPaths(const Paths& paths) const
{
    Infos infos;
    for (const auto& path : paths)
        if (auto info = infoForPath(path))
            infos.push_back(std::move(*info));
    return infos;
}

Infos DfSearchEngineInnerWrapper::infoForNoFilters() const
{
    InfoSet found;
    forEachLoop([&](DfFileIndexInfo info) { found.add(std::move(info)); });
    return found.take();
}

// Applies only the key type, signature and project key; the keywords, the name filter and the
// favorites of m_parameters play no part.
Infos DfSearchEngineInnerWrapper::infoForFilters() const
{
    InfoSet found;
    forEachLoop([&](DfFileIndexInfo info) {
        if (passesFilters(info.record()))
            found.add(std::move(info));
    });
    return found.take();
}

Infos DfSearchEngineInnerWrapper::infoForSearchString(const std::string& text) const
{
    const NameFilter name(text);
    // An empty text finds nothing, not everything.
    if (name.isEmpty())
        return {};
    // Many loops share the same few keywords. Each distinct one is localized and compared once per
    // call, and the answer is reused.
    std::unordered_map<std::string, bool> keywords;  // whether the text is that keyword
    const auto isKeyword = [&](std::string_view keyword) {
        const auto [known, isNew] = keywords.try_emplace(std::string(keyword));
        if (isNew)
            known->second = hasPart(LocalizedString::forKey(known->first), name);
        return known->second;
    };
    auto infos = infoForFilters();
    // A loop stays if its name matches or at least one of its keywords does.
    std::erase_if(infos, [&](const auto& info) {
        return !name.matchesName(info.fileName()) && std::ranges::none_of(info.allKeywords(), isKeyword);
    });
    return infos;
}

bool DfSearchEngineInnerWrapper::anyResultsForPaths(const Paths& paths) const
{
    return std::ranges::any_of(infoForPaths(paths), [&](const auto& info) { return passesFilters(info.record()); });
}

bool DfSearchEngineInnerWrapper::isFileIndexed(const std::string& path) const { return infoForPath(path).has_value(); }

std::optional<std::string> DfSearchEngineInnerWrapper::findPathForLoopname(
    const std::string& name, int& tempo, int& rootNote) const
{
    // Folder and extension are ignored on both sides, but case counts. If several loops fit, the
    // last one visited is returned.
    const auto wanted = nameWithoutExtension(name);
    std::optional<DfFileIndexInfo> found;
    forEachLoop([&](const DfFileIndexInfo& info) {
        const auto& file = info.record().additionalFileInfo;
        // 0 accepts any tempo. A fractional tempo fits both neighbours: 119.6 is found with 119
        // and with 120, while 120.0 is found only with 120.
        const bool hasTempo = tempo == 0 || std::floor(file.tempo) == tempo || std::ceil(file.tempo) == tempo;
        if (hasTempo && (rootNote == 0 || file.rootNote == rootNote) && nameWithoutExtension(info.fileName()) == wanted)
            found = info;
    });
    if (!found)
        return {};
    // Filled in only after the search, because the lambda above reads both values for each loop.
    // If nothing is found they stay as they were.
    if (tempo == 0)
        tempo = found->wholeTempo();
    if (rootNote == 0)
        rootNote = found->record().additionalFileInfo.rootNote;
    return std::string(found->fileName());
}

// The stem may be anywhere in the name, and case counts: "Beat" also finds "Old Beat 01". An empty
// stem finds all loops that are not web loops.
DfSearchEngineInnerWrapper::Paths DfSearchEngineInnerWrapper::findLoopFamilyForName(const std::string& stem) const
{
    Paths paths;
    forEachLoop([&](const DfFileIndexInfo& info) {
        if (!info.isWebLoop() && nameWithoutExtension(info.fileName()).find(stem) != std::string_view::npos)
            paths.emplace_back(info.fileName());
    });
    return paths;
}

// exchange() reads and clears in one step, so a file that a running indexing counts in the
// meantime is not lost but appears in the next call.
long DfSearchEngineInnerWrapper::takeCounts()
{
    m_indexedFilesInLastIndexing = m_engine.counts().indexed.exchange(0);
    return m_engine.counts().notIndexed.exchange(0);
}

// ---- Keywords ----

void DfSearchEngineInnerWrapper::reloadKeywords() { m_knownKeywords = m_engine.knownKeywords(); }

bool DfSearchEngineInnerWrapper::isKnown(std::string_view keyword) const
{
    return std::ranges::any_of(m_knownKeywords, [&](const auto& known) { return known.key.view() == keyword; });
}

DfSearchEngineInnerWrapper::Keywords DfSearchEngineInnerWrapper::localizedKeywordsForCategory(KeywordCategory category)
{
    reloadKeywords();
    Keywords keywords;
    // The number is the position in m_knownKeywords, not in the returned list. It therefore has
    // gaps if a category is chosen, and sorting does not change it.
    for (size_t i = 0; i < m_knownKeywords.size(); ++i)
        if (category == KeywordCategory::All || m_knownKeywords[i].category == category)
            keywords.push_back(localized(m_knownKeywords[i].key.view(), int(i)));
    std::ranges::stable_sort(keywords, [](const auto& a, const auto& b) { return a.lessIgnoringCase(b); });

    // Relies on the order of the values in KeywordCategory. The groups are added after sorting, so
    // they stay at the end.
    if (category <= KeywordCategory::InstrumentSubType) {
        // Limits the test to the ordinary keywords, so that a group added in this loop cannot
        // count as a member of the next. The iterators are fetched anew for each group because
        // push_back() may invalidate them.
        const auto ordinary = keywords.size();
        for (const auto& special : specialKeywords())
            if (std::any_of(keywords.begin(), keywords.begin() + ptrdiff_t(ordinary),
                    [&](const auto& keyword) { return special.hasMember(keyword.keyword()); }))
                keywords.push_back(localized(special.name, special.indexNumber));
    }
    return keywords;
}

std::vector<std::string> DfSearchEngineInnerWrapper::realKeywordsForCategory(KeywordCategory category)
{
    reloadKeywords();
    std::vector<std::string> keywords;
    for (const auto& known : m_knownKeywords)
        if (category == KeywordCategory::All || known.category == category)
            keywords.emplace_back(known.key.view());
    // Unlike in localizedKeywordsForCategory(), the groups are added even if no loop has one of
    // their members.
    if (category <= KeywordCategory::InstrumentSubType)
        for (const auto& special : specialKeywords())
            keywords.emplace_back(special.name);
    return keywords;
}

// Returns one entry for each given keyword, in the same order; one that no loop has gets kNone. It
// does not reload, so the numbers match the last reload.
DfSearchEngineInnerWrapper::Keywords DfSearchEngineInnerWrapper::localizedKeywordsForRealKeywords(
    const std::vector<std::string>& realKeywords) const
{
    Keywords keywords;
    for (const auto& keyword : realKeywords) {
        int indexNumber = DfLocalizedKeyword::kNone;
        const auto known =
            std::ranges::find_if(m_knownKeywords, [&](const auto& k) { return k.key.view() == keyword; });
        // A known keyword comes before a special group of the same name. A group gets its number
        // only if at least one member is known.
        if (known != m_knownKeywords.end())
            indexNumber = int(known - m_knownKeywords.begin());
        else if (const auto* special = findSpecialKeyword(keyword))
            if (std::ranges::any_of(special->members, [&](auto member) { return isKnown(member); }))
                indexNumber = special->indexNumber;
        keywords.push_back(localized(keyword, indexNumber));
    }
    return keywords;
}

DfSearchEngineInnerWrapper::Keywords DfSearchEngineInnerWrapper::localizedKeywordsForInfos(const Infos& infos) const
{
    std::unordered_set<std::string_view> carried;
    for (const auto& info : infos)
        for (const auto keyword : info.allKeywords())
            carried.insert(keyword);
    // The order of an unordered_set is unspecified, so the keywords are sorted by their stored
    // spelling to give a repeatable list, followed by the groups.
    std::vector<std::string> keywords(carried.begin(), carried.end());
    std::ranges::sort(keywords);
    for (const auto& special : specialKeywords())
        if (std::ranges::any_of(special.members, [&](auto member) { return carried.contains(member); }))
            keywords.emplace_back(special.name);
    return localizedKeywordsForRealKeywords(keywords);
}
