/*
 * Measures how long searches take in an index of 20000 made-up records, and how long indexing
 * 10000 small files takes. makeIndex writes records straight into an index file, without any loop
 * files behind them, and DfSearchEngineWrapper then searches them. The second test creates real
 * files and runs CSearchEngine over them twice, first with everything new and then with nothing
 * changed.
 */
#include "kxloopmanagement/loop/CSearchEngine.h"
#include "kxloopmanagement/loop/DfFileIndexInfo.h"
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"
#include "kxloopmanagement/tests/Files/LoopFiles.h"
#include "kxloopmanagement/tests/PlainLoops.h"
#include "platform/testing/Benchmark.h"

using namespace loop;

namespace {

constexpr int kLoops = 20000;

// An index like that of a big library: each loop has an instrument, a subtype, a genre and four moods.
void makeIndex(const PlainLoops& loops)
{
    const auto& dictionary = KeywordDictionary::shared();
    const auto file = CSearchEngine(PlainLoops::read).findOrCreateIndexFile(loops.root());
    for (int i = 0; i < kLoops; ++i) {
        const auto& instrument = dictionary.instruments()[size_t(i) % dictionary.instruments().size()];
        CFileIndexInfo record;
        record.additionalFileInfo = {.tempo = 120, .rootNote = 48 + i % 12, .numberOfBeats = 8};
        record.instrumentKeyword = SearchKey(instrument.name);
        // Some instruments have no subtypes, and the modulo below would then divide by zero.
        if (!instrument.subTypes.empty())
            record.instrumentSubTypeKeyword = SearchKey(instrument.subTypes[size_t(i) % instrument.subTypes.size()]);
        record.genreKeyword = SearchKey(dictionary.genres()[size_t(i) % dictionary.genres().size()]);
        // Bit number pair of i chooses between two neighbouring descriptors, so half of the loops
        // have any given one of these eight. For i = 5 (binary 0101) the entries are 1, 2, 5 and
        // 6.
        for (size_t pair = 0; pair < 4; ++pair)
            record.descriptorKeywords[pair] = SearchKey(dictionary.descriptors()[2 * pair + size_t(i >> pair) % 2]);
        record.descriptorCount = 4;
        record.fileName.assign(loops.root() + "/A pack of loops/Some instrument/Loop " + std::to_string(i) + ".caf");
        // The keywords are derived from the finished record, so that what the index can find
        // agrees with what the record says. This has to come after all fields are set.
        const DfFileIndexInfo info(std::make_shared<CFileIndexInfo>(record), false);
        std::vector<SearchKey> keywords;
        for (const auto keyword : info.allKeywords())
            keywords.emplace_back(keyword);
        file->addRecord(record, keywords);
    }
    // Set only once all records are in.
    file->setState(IndexState::Complete);
}

}  // namespace

TEST(Speed, OfSearchesAmong20000Loops)
{
    const PlainLoops loops;
    makeIndex(loops);
    DfSearchEngineWrapper::deleteSharedObjects();
    std::unique_ptr<DfSearchEngineWrapper> engine;
    // engine is declared outside the lambda because the searches below go on using it after the
    // measurement.
    reportTime(
        "Opening the index", timeOf([&] { engine = std::make_unique<DfSearchEngineWrapper>(); }), Milliseconds(400));
    engine->setProjectKey(-1);

    // Sets both the keywords and the name filter, so nothing is left over from the search before.
    // Only doSearch is timed, and the check for results keeps a fast but empty search from
    // passing.
    const auto search = [&](const char* what, const std::vector<std::string>& keywords, const char* name) {
        engine->setSearchKeywordArray(engine->localizedKeywordsForRealKeywords(keywords));
        engine->setSearchNameFilter(name);
        size_t found = 0;
        reportTime(what, timeOf([&] { found = engine->doSearch().size(); }), Milliseconds(20));
        EXPECT_GT(found, 0u) << what;
    };
    search("Searching for an instrument", {"Drums"}, "");
    search("Searching for a keyword that half of the loops have", {"Single"}, "");
    // The files are named "Loop 1.caf" and so on, so this finds something only if the filter
    // ignores case.
    search("Searching for two keywords and a name", {"Single", "Jazz"}, "loop 1");
    reportTime("Searching for a text", timeOf([&] { engine->infoForSearchString("loop 12"); }), Milliseconds(20));
    reportTime("Listing all loops", timeOf([&] { engine->infoForNoFilters(); }), Milliseconds(20));
    reportTime("Listing the keywords", timeOf([&] { engine->localizedKeywordsForFilters(); }), Milliseconds(20));
    DfSearchEngineWrapper::deleteSharedObjects();
}

// Once the files are in the system's cache, as they are here.
TEST(Speed, OfIndexing10000Loops)
{
    const PlainLoops loops;
    const auto tags =
        aiffChunk("cate", big(1, text50("Drums"), text50("Kick"), text50("Jazz"), zeros(66), uint16_t(0)));
    // Odd numbers become AIFF files with tags, even ones WAVE files without. As 50 is even, a
    // folder holds 200 files of one kind: "Pack 7" has Loop 7.aif, Loop 57.aif and so on.
    for (int i = 0; i < 10000; ++i)
        loops.add("Pack " + std::to_string(i % 50) + "/Loop " + std::to_string(i) + (i % 2 ? ".aif" : ".wav"),
            i % 2 ? aiffLoop(1, basc(4, 48, 2, 4, 4, 1) + tags) : waveLoop(1, acid(0, 0, 4)));
    CSearchEngine engine;
    const auto index = engine.findOrCreateIndexFile(loops.root());
    reportTime("Indexing 10000 files", timeOf([&] { engine.indexNow(index); }), std::chrono::seconds(5));
    // These are the AIFF files, whose tags name an instrument.
    EXPECT_EQ(engine.counts().indexed, 5000);  // nothing tells what the others are
    // Passes the same index again; the files are untouched, so a fifth of the time has to do.
    reportTime("Finding that nothing has changed", timeOf([&] { engine.indexNow(index); }), std::chrono::seconds(1));
}
