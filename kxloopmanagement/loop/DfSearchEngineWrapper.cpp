#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

// TODO(DfSearchEngineInnerWrapper): there is no index yet, so nothing is found.
DfSearchEngineWrapper::DfSearchEngineWrapper() = default;
DfSearchEngineWrapper::~DfSearchEngineWrapper() = default;
void DfSearchEngineWrapper::setIndexDirectory(const std::string&) {}
std::string DfSearchEngineWrapper::indexDirectory() { return {}; }
void DfSearchEngineWrapper::setOldIndexDirectory(const std::string&) {}
std::string DfSearchEngineWrapper::oldIndexDirectory() { return {}; }
void DfSearchEngineWrapper::setUserIndexDirectory(const std::string&) {}
std::string DfSearchEngineWrapper::userIndexDirectory() { return {}; }
void DfSearchEngineWrapper::setWebVelvosEnabled(bool) {}
bool DfSearchEngineWrapper::webVelvosEnabled() { return {}; }
void DfSearchEngineWrapper::deleteSharedObjects() {}
std::optional<std::string> DfSearchEngineWrapper::iconNameForFile(const std::string&) { return {}; }
std::optional<std::string> DfSearchEngineWrapper::localizedNameForFile(const std::string&) { return {}; }
void DfSearchEngineWrapper::setSearchKeywordArray(const Keywords&) {}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::searchKeywordArray() const { return {}; }
void DfSearchEngineWrapper::setSearchNameFilter(const std::string&) {}
std::string DfSearchEngineWrapper::searchNameFilter() const { return {}; }
void DfSearchEngineWrapper::setSearchKeyType(int) {}
int DfSearchEngineWrapper::searchKeyType() const { return {}; }
void DfSearchEngineWrapper::setSearchSignature(DfSignature) {}
DfSignature DfSearchEngineWrapper::searchSignature() const { return {}; }
void DfSearchEngineWrapper::setProjectKey(int) {}
int DfSearchEngineWrapper::projectKey() const { return {}; }
void DfSearchEngineWrapper::setFavoritePaths(const Paths&) {}
DfSearchEngineWrapper::Paths DfSearchEngineWrapper::favoritePaths() const { return {}; }
void DfSearchEngineWrapper::setSearchForFavorites(bool) {}
bool DfSearchEngineWrapper::searchForFavorites() const { return {}; }
void DfSearchEngineWrapper::setSearchKeyFilterRange(int) {}
int DfSearchEngineWrapper::searchKeyFilterRange() const { return {}; }
DfSearchEngineWrapper::Results DfSearchEngineWrapper::doSearch() { return {}; }
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForPaths(const Paths&) const { return {}; }
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForFilters() const { return {}; }
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForNoFilters() const { return {}; }
DfSearchEngineWrapper::Results DfSearchEngineWrapper::infoForSearchString(const std::string&) const { return {}; }
bool DfSearchEngineWrapper::anyResultsForPaths(const Paths&) const { return {}; }
bool DfSearchEngineWrapper::isFileIndexed(const std::string&) const { return {}; }
bool DfSearchEngineWrapper::isFileIndexable(const std::string&) const { return {}; }
std::optional<std::string> DfSearchEngineWrapper::findPathForLoopnameTempoRootNote(const std::string&, int&, int&) const
{
    return {};
}
DfSearchEngineWrapper::Paths DfSearchEngineWrapper::loopFamilyForName(const std::string&) const { return {}; }
float DfSearchEngineWrapper::playDurationForFile(const std::string&) { return {}; }
void DfSearchEngineWrapper::setFileMatchFunctionPointer(std::function<int(int, int tempo)>) {}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForCategory(int) const { return {}; }
std::vector<std::string> DfSearchEngineWrapper::realKeywordsForCategory(int) const { return {}; }
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForRealKeywords(
    const std::vector<std::string>&) const
{
    return {};
}
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForPaths(const Paths&) const { return {}; }
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForFilters() const { return {}; }
DfSearchEngineWrapper::Keywords DfSearchEngineWrapper::localizedKeywordsForSearchString(const std::string&) const
{
    return {};
}
std::unordered_set<int> DfSearchEngineWrapper::searchKeyNumbersForPath(const std::string&) const { return {}; }
void DfSearchEngineWrapper::reloadKeywords() {}
bool DfSearchEngineWrapper::startIndexingForDirectory(const std::string&) { return {}; }
long DfSearchEngineWrapper::finishIndexingForDirectory(const std::string&) { return {}; }
void DfSearchEngineWrapper::cancelIndexing() {}
bool DfSearchEngineWrapper::isBackgroundIndexingRunning() const { return {}; }
long DfSearchEngineWrapper::index1Directory(const std::string&) { return {}; }
long DfSearchEngineWrapper::indexedFilesInLastIndexing() const { return {}; }
bool DfSearchEngineWrapper::deleteDirectory(const std::string&) { return {}; }
DfSearchEngineWrapper::Paths DfSearchEngineWrapper::indexFiles() const { return {}; }
int DfSearchEngineWrapper::numberOfIndexFiles() const { return {}; }
long DfSearchEngineWrapper::totalNumberOfLoops() const { return {}; }
long DfSearchEngineWrapper::numberOfLoopsInIndexFile(const std::string&) const { return {}; }
long DfSearchEngineWrapper::numberOfIndexFilesForDirectory(const std::string&) const { return {}; }
bool DfSearchEngineWrapper::isDirectoryEnabled(const std::string&) const { return {}; }
void DfSearchEngineWrapper::setDirectoryEnabled(const std::string&, bool) {}
bool DfSearchEngineWrapper::isWebContent(const std::string&) const { return {}; }
void DfSearchEngineWrapper::setDeleteNotIndexableFiles(bool) {}
bool DfSearchEngineWrapper::deleteNotIndexableFiles() const { return {}; }
void DfSearchEngineWrapper::setIndexToUserDirectoryEnabled(bool) {}
bool DfSearchEngineWrapper::indexToUserDirectoryEnabled() const { return {}; }
void DfSearchEngineWrapper::setIndexToOldIndexDirectoryEnabled(bool) {}
bool DfSearchEngineWrapper::indexToOldIndexDirectoryEnabled() const { return {}; }
