// The loop browser's interface to the loop library: searches loops by keyword, key, signature and name, and indexes
// folders of loops. All instances share one index; each has its own last result.
//
//     DfSearchEngineWrapper engine;
//     engine.setSearchKeywordArray(engine.localizedKeywordsForRealKeywords({"Drums", "Acoustic"}));
//     engine.setSearchNameFilter("funk");
//     for (const auto& loop : engine.doSearch())
//         show(loop.filename(), loop.tempo());
//
// Texts and paths are UTF-8; a path keeps the bytes that the disk has, so make a QString of it with
// QFile::decodeName(). Main thread only, except isFileIndexable(). No exceptions are thrown: functions return an empty
// value on failure. Results are unsorted.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kxloopmanagement/loop/DfLocalizedKeyword.h"
#include "kxloopmanagement/loop/DfSearchEngineResultItem.h"
#include "platform/base/NotificationName.h"

// Posted when background indexing of a folder has ended: completed, cancelled or failed.
struct DfFinishedIndexing {
    std::string directory;
};

namespace loop {
class DfFileIndexInfo;
}

class DfSearchEngineWrapper {
public:
    using Paths = std::vector<std::string>;
    using Keywords = std::vector<DfLocalizedKeyword>;
    using Results = std::vector<DfSearchEngineResultItem>;

    // Posted with notices::post(). isBackgroundIndexingRunning() is false from then on.
    static constexpr NotificationName<DfFinishedIndexing> indexingFinishedNotification {
        "QlIndexingFinishedNotificiation"};

    // The "number of loops" for a folder without index.
    static constexpr long kNotFound = -1;

    DfSearchEngineWrapper();
    ~DfSearchEngineWrapper();
    DfSearchEngineWrapper(const DfSearchEngineWrapper&) = delete;
    DfSearchEngineWrapper& operator=(const DfSearchEngineWrapper&) = delete;

    // The folders of index files, in order of reading: the user's own, those for all users, and those of an older
    // program. Set them before creating the first object.
    static void setIndexDirectory(const std::string& path);
    static void setOldIndexDirectory(const std::string& path);
    static void setUserIndexDirectory(const std::string& path);
    // Whether to list loops that are not downloaded yet.
    static void setWebVelvosEnabled(bool enabled);
    // Stops indexing and closes the index. The next instance opens it again.
    static void deleteSharedObjects();

    // Search criteria. A loop must have all keywords and match all filters.
    void setSearchKeywordArray(const Keywords& keywords);
    // one letter: start of the name; longer text: anywhere in the path
    void setSearchNameFilter(const std::string& text);
    void setSearchKeyType(int keyType);              // 0 any, 1 minor, 2 major, 3 neither, 4 both
    void setSearchSignature(DfSignature signature);  // 0/0: any; 4/4 at first
    void setProjectKey(int key);  // 0 to 11: loops near that key; -1: any. 0 at first
    int projectKey() const;
    void setFavoritePaths(const Paths& paths);
    Paths favoritePaths() const;
    void setSearchForFavorites(bool favoritesOnly);
    bool searchForFavorites() const;

    // Runs the search, and stores the keywords of the results. Without keywords, only finds favourites.
    Results doSearch();
    // Results of the last doSearch() by keyword ...
    const std::map<std::string, Results>& realKeywordResults() const { return m_keywordResultsDictionary; }
    // ... and their keywords, sorted by number of loops, largest first.
    const std::vector<std::string>& sortedKeywordsFromResult() const { return m_sortedResultKeywords; }

    // Other queries. "Filters" are key, key type and signature.
    Results infoForPaths(const Paths& paths) const;  // in the order of the paths; those without a record are left out
    Results infoForFilters() const;
    Results infoForNoFilters() const;  // every loop there is
    Results infoForSearchString(const std::string& text) const;
    bool anyResultsForPaths(const Paths& paths) const;  // with the filters
    bool isFileIndexed(const std::string& path) const;
    // Whether the file is a loop that can be indexed. Only reads its header. Thread-safe.
    bool isFileIndexable(const std::string& path) const;
    // Called for each result with its root note and its tempo in units of 1/10000 bpm; sets
    // DfSearchEngineResultItem::fileMatch().
    void setFileMatchFunctionPointer(std::function<int(int rootNote, int tempo)> match);

    // Keywords. Categories: 0 all, 1 instruments, 2 instrument subtypes, 3 genres, 4 moods, 5 keywords of favourites.
    Keywords localizedKeywordsForCategory(int category) const;
    Keywords localizedKeywordsForRealKeywords(
        const std::vector<std::string>& keywords) const;  // one for each, in order
    Keywords localizedKeywordsForPaths(const Paths& paths) const;
    Keywords localizedKeywordsForFilters() const;
    std::unordered_set<int> searchKeyNumbersForPath(const std::string& path) const;
    void reloadKeywords();  // after folders were indexed, removed or switched

    // Folders of loops. In the background: startIndexingForDirectory(), indexingFinishedNotification,
    // finishIndexingForDirectory(). The latter, like index1Directory(), returns how many files could not be indexed.
    bool startIndexingForDirectory(const std::string& path);
    // Indexes from scratch. Meanwhile, searches use the old index.
    bool startNewIndexForDirectory(const std::string& path);
    // Returns -1 on failure. If indexing was cancelled or has failed, the folder is removed or, if it was being
    // reindexed, keeps its old index.
    long finishIndexingForDirectory(const std::string& path);
    // Folders whose indexing was interrupted when the program exited, so that not all of their loops are indexed.
    Paths interruptedDirectories() const;
    // Whether somebody else could have written the index that names the folder.
    bool isIndexShared(const std::string& path) const;
    void cancelIndexing();
    bool isBackgroundIndexingRunning() const;
    long indexedFilesInLastIndexing() const;
    bool deleteDirectory(const std::string& path);  // only removes it from the index; no files are deleted
    Paths indexFiles() const;                       // the indexed folders
    long totalNumberOfLoops() const;
    long numberOfIndexFilesForDirectory(const std::string& path) const;  // number of records
    bool isDirectoryEnabled(const std::string& path) const;
    void setDirectoryEnabled(const std::string& path, bool enabled);  // whether searches include its loops
    // Searches pass over a missing folder. It stays enabled, and is searched again when it is back.
    void setDirectoryMissing(const std::string& path, bool isMissing);
    bool isWebContent(const std::string& path) const;
    // Whether indexing deletes files that are not loops. Default: off.
    void setDeleteNotIndexableFiles(bool delete_);
    bool deleteNotIndexableFiles() const;
    // Where new index files are stored; if both are off, in the folder for all users.
    void setIndexToUserDirectoryEnabled(bool enabled);
    bool indexToUserDirectoryEnabled() const;

    // ---- Offered: Corvina does not call these ----

    // "Drums-Kick" or "Drums" for the icon of an indexed loop, "" if it has no instrument; nullopt for other files.
    static std::optional<std::string> iconNameForFile(const std::string& path);
    // The loop's kind of instrument in the user's language.
    static std::optional<std::string> localizedNameForFile(const std::string& path);
    void setSearchKeyFilterRange(int range);  // stored, but has no effect on searches
    int searchKeyFilterRange() const;
    // Finds a loop by name. Tempo and root note must match unless they are 0; then they are set to the loop's values.
    std::optional<std::string> findPathForLoopnameTempoRootNote(
        const std::string& name, int& tempo, int& rootNote) const;
    // Finds related loops: for "Funk Beat 03.aif", all loops with "Funk Beat " in their name.
    Paths loopFamilyForName(const std::string& fileName) const;
    float playDurationForFile(const std::string& path);  // in seconds, 0 when unknown
    std::vector<std::string> realKeywordsForCategory(int category) const;
    Keywords localizedKeywordsForSearchString(const std::string& text) const;
    long index1Directory(const std::string& path);  // synchronous; returns -1 on failure
    int numberOfIndexFiles() const;
    long numberOfLoopsInIndexFile(const std::string& path) const;  // number of records minus one
    void setIndexToOldIndexDirectoryEnabled(bool enabled);
    bool indexToOldIndexDirectoryEnabled() const;
    static std::string indexDirectory();
    static std::string oldIndexDirectory();
    static std::string userIndexDirectory();
    static bool webVelvosEnabled();
    Keywords searchKeywordArray() const;
    std::string searchNameFilter() const;
    int searchKeyType() const;
    DfSignature searchSignature() const;

private:
    DfSearchEngineResultItem resultItemFrom(const loop::DfFileIndexInfo& info) const;
    Results resultItemsFrom(const std::vector<loop::DfFileIndexInfo>& infos) const;
    void sortResultKeywords();

    std::map<std::string, Results> m_keywordResultsDictionary;
    std::vector<std::string> m_sortedResultKeywords;
    std::unordered_map<std::string, float> m_durationCacheDictionary;
    std::function<int(int rootNote, int tempo)> m_fileMatch;
};
