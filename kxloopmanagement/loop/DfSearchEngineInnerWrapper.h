// The state shared by all DfSearchEngineWrapper objects: index, search criteria and results, in terms of the index.
// Main thread only.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "kxloopmanagement/loop/CSearchEngine.h"
#include "kxloopmanagement/loop/DfFileIndexInfo.h"
#include "kxloopmanagement/loop/DfLocalizedKeyword.h"
#include "kxloopmanagement/loop/LoopFilter.h"

class DfSearchEngineInnerWrapper {
public:
    using Infos = std::vector<loop::DfFileIndexInfo>;
    using Paths = std::vector<std::string>;
    using Keywords = std::vector<DfLocalizedKeyword>;

    // Created by the first call.
    static DfSearchEngineInnerWrapper& sharedInnerWrapper();
    static void deleteSharedInnerWrapper();

    explicit DfSearchEngineInnerWrapper(loop::CFileIndexer::Read read = loop::readLoopFile);

    loop::CSearchEngine& engine() { return m_engine; }

    struct Parameters {
        Keywords keywords;
        std::string nameFilter;
        loop::LoopFilter filter;
        Paths favoritePaths;
        bool searchForFavorites = false;
        int filterRange = 2;
    };
    Parameters& parameters() { return m_parameters; }

    // The loops that were found and, for each of their keywords, the indices of the loops that have it.
    struct SearchResult {
        Infos loops;
        std::map<std::string, std::vector<size_t>> keywords;
    };
    SearchResult doSearch() const;

    Infos infoForPaths(const Paths& paths) const;
    Infos infoForFilters() const;
    Infos infoForNoFilters() const;
    Infos infoForSearchString(const std::string& text) const;
    bool anyResultsForPaths(const Paths& paths) const;
    bool isFileIndexed(const std::string& path) const;

    // Returns the number of files that the last run could not index, and resets it. Stores the number of added files.
    long takeCounts();
    long indexedFilesInLastIndexing() const { return m_indexedFilesInLastIndexing; }

    void reloadKeywords();
    Keywords localizedKeywordsForCategory(loop::KeywordCategory category);
    Keywords localizedKeywordsForRealKeywords(const std::vector<std::string>& keywords) const;
    Keywords localizedKeywordsForInfos(const Infos& infos) const;

    // ---- Offered: Corvina does not call these ----

    std::optional<std::string> findPathForLoopname(const std::string& name, int& tempo, int& rootNote) const;
    Paths findLoopFamilyForName(const std::string& stem) const;
    std::vector<std::string> realKeywordsForCategory(loop::KeywordCategory category);

private:
    // Calls visit(reading, isWebContent) for each enabled index file.
    void forEachIndex(auto visit) const;
    // Calls visit(info) for each loop in the enabled index files.
    void forEachLoop(auto visit) const;
    std::optional<loop::DfFileIndexInfo> infoForPath(const std::string& path) const;
    bool passesFilters(const loop::CFileIndexInfo& loop) const;
    bool passesSearch(const loop::CFileIndexInfo& loop, const loop::NameFilter& name) const;
    Infos loopsWithKeywords(const std::vector<loop::SearchKey>& all, const std::vector<loop::SearchKey>& any) const;
    Infos favorites() const;
    bool isKnown(std::string_view keyword) const;

    loop::CSearchEngine m_engine;
    Parameters m_parameters;
    long m_indexedFilesInLastIndexing = 0;
    std::vector<loop::SearchKeyInfo> m_knownKeywords;  // that loops have, sorted
};
