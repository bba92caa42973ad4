// The loop library as a loop browser sees it: loops are searched by keyword, key, signature and name, and folders of
// loops are indexed. Any number of these objects share one index; each remembers its own last result.
//
//     DfSearchEngineWrapper engine;
//     engine.setSearchKeywordArray(engine.localizedKeywordsForRealKeywords({"Drums", "Acoustic"}));
//     engine.setSearchNameFilter("funk");
//     for (const auto& loop : engine.doSearch())
//         show(loop.filename(), loop.tempo());
//
// Texts and paths are UTF-8; a path keeps the bytes that the disk has, so make a QString of it with
// QFile::decodeName(). Main thread only, but for isFileIndexable(). Nothing here throws: what fails returns an empty
// value. Results have no order.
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

// A folder whose indexing in the background has ended, whether it is complete, was cancelled or has failed.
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

    // What a number of loops is for a folder that has no index.
    static constexpr long kNotFound = -1;

    DfSearchEngineWrapper();
    ~DfSearchEngineWrapper();
    DfSearchEngineWrapper(const DfSearchEngineWrapper&) = delete;
    DfSearchEngineWrapper& operator=(const DfSearchEngineWrapper&) = delete;

    // The folders that hold index files: the user's own are read first, then those for all users, then those of an
    // older program. Set them before the first object is made.
    static void setIndexDirectory(const std::string& path);
    static std::string indexDirectory();
    static void setOldIndexDirectory(const std::string& path);
    static std::string oldIndexDirectory();
    static void setUserIndexDirectory(const std::string& path);
    static std::string userIndexDirectory();
    // Whether loops are listed that are not on this disk yet.
    static void setWebVelvosEnabled(bool enabled);
    static bool webVelvosEnabled();
    // Ends indexing and closes the index. The next object opens it again.
    static void deleteSharedObjects();

    // "Drums-Kick" or "Drums" for the icon of an indexed loop, "" when it has no instrument; none for other files.
    static std::optional<std::string> iconNameForFile(const std::string& path);
    // The loop's kind of instrument in the user's language.
    static std::optional<std::string> localizedNameForFile(const std::string& path);

    // What to search for. A loop is found when it has all keywords and passes every filter.
    void setSearchKeywordArray(const Keywords& keywords);
    Keywords searchKeywordArray() const;
    void setSearchNameFilter(const std::string& text);  // one letter: how the name begins; more: anywhere in the path
    std::string searchNameFilter() const;
    void setSearchKeyType(int keyType);  // 0 any, 1 minor, 2 major, 3 neither, 4 both
    int searchKeyType() const;
    void setSearchSignature(DfSignature signature);  // 0/0: any; 4/4 at first
    DfSignature searchSignature() const;
    void setProjectKey(int key);  // 0 to 11: loops near that key; -1: any. 0 at first
    int projectKey() const;
    void setFavoritePaths(const Paths& paths);
    Paths favoritePaths() const;
    void setSearchForFavorites(bool favoritesOnly);
    bool searchForFavorites() const;
    void setSearchKeyFilterRange(int range);  // kept for callers; changes no search
    int searchKeyFilterRange() const;

    // Searches, and remembers which keywords the found loops have. Without keywords only favourites are found.
    Results doSearch();
    // Of the last doSearch(): the loops under each keyword that at least one of them has ...
    const std::map<std::string, Results>& realKeywordResults() const { return m_keywordResultsDictionary; }
    // ... and these keywords sorted, the one with most loops in front.
    const std::vector<std::string>& sortedKeywordsFromResult() const { return m_sortedResultKeywords; }

    // Other questions. "Filters" are key, key type and signature.
    Results infoForPaths(const Paths& paths) const;  // in the order of the paths; those without a record are left out
    Results infoForFilters() const;
    Results infoForNoFilters() const;  // every loop there is
    Results infoForSearchString(const std::string& text) const;
    bool anyResultsForPaths(const Paths& paths) const;  // with the filters
    bool isFileIndexed(const std::string& path) const;
    // Whether the file is a loop that can be indexed. Reads no more than its header. Thread-safe.
    bool isFileIndexable(const std::string& path) const;
    // The path of a loop of that name. A tempo or root note other than 0 must fit; one of 0 is filled in.
    std::optional<std::string> findPathForLoopnameTempoRootNote(
        const std::string& name, int& tempo, int& rootNote) const;
    // "Funk Beat 03.aif" has the family of all loops with "Funk Beat " in their name.
    Paths loopFamilyForName(const std::string& fileName) const;
    float playDurationForFile(const std::string& path);  // in seconds, 0 when unknown
    // Called for each result with its root note and its tempo times 10000; DfSearchEngineResultItem::fileMatch().
    void setFileMatchFunctionPointer(std::function<int(int rootNote, int tempo)> match);

    // Keywords. A category is 0 all, 1 instruments, 2 their subtypes, 3 genres, 4 moods, 5 those of the favourites.
    Keywords localizedKeywordsForCategory(int category) const;
    std::vector<std::string> realKeywordsForCategory(int category) const;
    Keywords localizedKeywordsForRealKeywords(
        const std::vector<std::string>& keywords) const;  // one for each, in order
    Keywords localizedKeywordsForPaths(const Paths& paths) const;
    Keywords localizedKeywordsForFilters() const;
    Keywords localizedKeywordsForSearchString(const std::string& text) const;
    std::unordered_set<int> searchKeyNumbersForPath(const std::string& path) const;
    void reloadKeywords();  // after folders were indexed, removed or switched

    // Folders of loops. In the background: startIndexingForDirectory(), indexingFinishedNotification,
    // finishIndexingForDirectory(). The latter, like index1Directory(), returns how many files could not be indexed.
    bool startIndexingForDirectory(const std::string& path);
    // The same from scratch. The folder's loops are found meanwhile as before.
    bool startNewIndexForDirectory(const std::string& path);
    // -1 if it failed. A folder whose indexing was cancelled or has failed is forgotten, or keeps the index that it had
    // before a new one was started.
    long finishIndexingForDirectory(const std::string& path);
    // Folders whose indexing was ended by the end of the program. Not all of their loops are found.
    Paths interruptedDirectories() const;
    void cancelIndexing();
    bool isBackgroundIndexingRunning() const;
    long index1Directory(const std::string& path);  // returns when it is done; -1 when it failed
    long indexedFilesInLastIndexing() const;
    bool deleteDirectory(const std::string& path);  // from the index; no loop is touched
    Paths indexFiles() const;                       // the indexed folders
    int numberOfIndexFiles() const;
    long totalNumberOfLoops() const;
    long numberOfLoopsInIndexFile(const std::string& path) const;        // one less than there are records
    long numberOfIndexFilesForDirectory(const std::string& path) const;  // the records
    bool isDirectoryEnabled(const std::string& path) const;
    void setDirectoryEnabled(const std::string& path, bool enabled);  // whether its loops are found
    bool isWebContent(const std::string& path) const;
    // Files that turn out not to be loops are deleted while their folder is indexed. Off at first.
    void setDeleteNotIndexableFiles(bool delete_);
    bool deleteNotIndexableFiles() const;
    // Where new index files go: to the folder for all users when both are off.
    void setIndexToUserDirectoryEnabled(bool enabled);
    bool indexToUserDirectoryEnabled() const;
    void setIndexToOldIndexDirectoryEnabled(bool enabled);
    bool indexToOldIndexDirectoryEnabled() const;

private:
    DfSearchEngineResultItem resultItemFrom(const loop::DfFileIndexInfo& info) const;
    Results resultItemsFrom(const std::vector<loop::DfFileIndexInfo>& infos) const;
    void sortResultKeywords();

    std::map<std::string, Results> m_keywordResultsDictionary;
    std::vector<std::string> m_sortedResultKeywords;
    std::unordered_map<std::string, float> m_durationCacheDictionary;
    std::function<int(int rootNote, int tempo)> m_fileMatch;
};
