/*
 * Tests the search engine through DfSearchEngineWrapper, with real AIFF and WAVE data built in a
 * temporary folder. A test writes loops, indexes the folder at once or in the background, and then
 * searches by keywords or asks about single files. Folders and shared objects belong to the class,
 * not to one wrapper, so the fixture sets the folders before it makes a wrapper and clears the
 * shared objects after the wrapper is gone.
 */
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

#include <gtest/gtest.h>

#include "kxloopmanagement/tests/Files/LoopFiles.h"
#include "platform/base/Notices.h"
#include "platform/testing/Eventually.h"

namespace {

std::string tags(const char* instrument, const char* subType, const std::string& mood = "Dry")
{
    // Jazz is in each of these chunks, so a search for it finds every loop tagged this way.
    return aiffChunk(
        "cate", big(1, text50(instrument), text50(subType), text50("Jazz"), zeros(66), uint16_t(1), text50(mood)));
}

class SearchInterface : public testing::Test {
protected:
    SearchInterface()
    {
        DfSearchEngineWrapper::setIndexDirectory(folder.path() / "index");
        DfSearchEngineWrapper::setUserIndexDirectory(folder.path() / "user");
        DfSearchEngineWrapper::setOldIndexDirectory(folder.path() / "old");
        engine = std::make_unique<DfSearchEngineWrapper>();
        // With -1 and {0, 0} neither key nor signature narrows a search, so tests see all loops
        // that have the keywords.
        engine->setProjectKey(-1);
        engine->setSearchSignature({0, 0});
    }
    ~SearchInterface() override
    {
        engine.reset();
        DfSearchEngineWrapper::deleteSharedObjects();
    }

    // Eight beats in four seconds.
    std::string add(const std::string& name, const std::string& tags, int16_t rootNote = 48, int16_t loopType = 1) const
    {
        return folder.write("loops/" + name, aiffLoop(4, basc(8, rootNote, 2, 4, 4, loopType) + tags));
    }
    std::string root() const { return folder.path() / "loops"; }

    DfSearchEngineWrapper::Results search(const std::vector<std::string>& keywords)
    {
        // The engine takes localized keywords, so the real ones must be translated first.
        engine->setSearchKeywordArray(engine->localizedKeywordsForRealKeywords(keywords));
        return engine->doSearch();
    }

    TemporaryFolder folder;
    std::unique_ptr<DfSearchEngineWrapper> engine;
};

}  // namespace

TEST_F(SearchInterface, TellsWhatALoopIsLike)
{
    const auto path = add("Line.aif", tags("Bass", "Electric Bass"));
    EXPECT_EQ(engine->index1Directory(root()), 0);
    // Stands in for a real rating and shows what is handed over: root 48 arrives as 0 and tempo
    // 120 as 1200000, in ten-thousandths, which makes 1200000 in all.
    engine->setFileMatchFunctionPointer([](int rootNote, int tempo) { return rootNote + tempo; });
    const auto found = search({"Bass"});
    ASSERT_EQ(found.size(), 1u);
    const auto& loop = found[0];
    EXPECT_EQ(loop.filename(), path);
    EXPECT_FLOAT_EQ(loop.length(), 4);
    // 8 beats in 4 seconds are 2 a second and so 120 a minute.
    EXPECT_FLOAT_EQ(loop.tempo(), 120);
    EXPECT_EQ(loop.rootNote(), 0);
    EXPECT_EQ(loop.numberOfBeats(), 8);
    EXPECT_EQ(loop.signature(), (DfSignature {4, 4}));
    EXPECT_EQ(loop.fileMatch(), 1200000);
    EXPECT_FALSE(loop.isMidiFile());
    EXPECT_FALSE(loop.isWebLoop());
    EXPECT_FLOAT_EQ(engine->playDurationForFile(path), 4);
    EXPECT_EQ(engine->playDurationForFile("/gone.aif"), 0);
}

TEST_F(SearchInterface, GivesAOneShotNoLengthAndAnUntunedLoopNoKey)
{
    // Root note 0 means no key and loop type 2 a one-shot. Tempo and root note are then given as
    // -1, but the length as 0.
    add("Hit.aif", tags("Drums", "Kick"), 0, 2);
    engine->index1Directory(root());
    const auto found = search({"Kick"});
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].tempo(), -1);
    EXPECT_EQ(found[0].length(), 0);
    EXPECT_EQ(found[0].rootNote(), -1);
}

TEST_F(SearchInterface, PutsTheKeywordOfMostLoopsInFront)
{
    // Gives Jazz 5 loops, Dry 4, Bass 3, Drums 2 and Single 1.
    for (int i = 0; i < 5; ++i)
        add(std::to_string(i) + ".aif", tags(i < 3 ? "Bass" : "Drums", "", i < 4 ? "Dry" : "Single"));
    engine->index1Directory(root());
    search({"Jazz"});
    // Only the most frequent keyword moves to the front. The others follow by the alphabet, which
    // is why Bass with 3 loops comes before Dry with 4.
    EXPECT_EQ(
        engine->sortedKeywordsFromResult(), (std::vector<std::string> {"Jazz", "Bass", "Drums", "Dry", "Single"}));
    EXPECT_EQ(engine->realKeywordResults().at("Bass").size(), 3u);
    search({"Drums"});
    EXPECT_FALSE(engine->realKeywordResults().contains("Bass"));
}

TEST_F(SearchInterface, NamesLoopsByTheirInstrument)
{
    const auto trumpet = add("a.aif", tags("Horn/Wind", "Trumpet"));
    const auto boom = add("b.aif", tags("Sound Effect", "Explosions"));
    const auto wind = add("c.aif", tags("Horn/Wind", ""));
    engine->index1Directory(root());
    // The slash of the instrument becomes a bar, as an icon's name may not look like a path.
    EXPECT_EQ(DfSearchEngineWrapper::iconNameForFile(trumpet), "Horn|Wind-Trumpet");
    EXPECT_EQ(DfSearchEngineWrapper::localizedNameForFile(trumpet), "Trumpet");
    // A displayed name may differ from the keyword: Explosions is shown as Boom. Without a subtype
    // the instrument itself is named.
    EXPECT_EQ(DfSearchEngineWrapper::localizedNameForFile(boom), "Boom");
    EXPECT_EQ(DfSearchEngineWrapper::localizedNameForFile(wind), "Horn/Wind");
    EXPECT_EQ(DfSearchEngineWrapper::iconNameForFile("/gone.aif"), std::nullopt);
}

TEST_F(SearchInterface, FindsTheFamilyOfANumberedLoop)
{
    for (const char* name :
        {"Funk Beat 03.aif", "funk beat 1.aif", "Funk Beat 02.aif", "Slow Funk Beat 1.aif", "Funk Beat.aif"})
        add(name, tags("Drums", ""));
    engine->index1Directory(root());
    // The family has the stem "Funk Beat" followed by a number, in the same case. Text before the
    // stem does no harm, so the slow one belongs to it, while "funk beat 1" and the unnumbered
    // "Funk Beat" do not.
    const std::vector<std::string> family = {
        root() + "/Funk Beat 02.aif", root() + "/Funk Beat 03.aif", root() + "/Slow Funk Beat 1.aif"};
    EXPECT_EQ(engine->loopFamilyForName("Funk Beat 03.aif"), family);
    // A further number after a dot is taken off before the stem is sought.
    EXPECT_EQ(engine->loopFamilyForName("Funk Beat 03.1.aif"), family);
    // Without a number, or without text before it, there is no stem to go by. "Funk Beat.1" loses
    // its ".1" and then has no number left.
    for (const char* alone : {"Funk Beat.aif", "Funk Beat.1.aif", "", ".aif", "03.aif", "1.2.aif"})
        EXPECT_TRUE(engine->loopFamilyForName(alone).empty()) << alone;
}

TEST_F(SearchInterface, IndexesInTheBackgroundAndSaysWhenItIsDone)
{
    add("a.aif", tags("Drums", ""));
    folder.write("loops/b.aif", "no loop");
    std::string finished;
    // The text is written by the thread that posts and has no lock, so it may be read only after
    // cancelIndexing has waited for that thread.
    const notices::Listener listener([&](const Notice& notice) {
        if (notice.name == DfSearchEngineWrapper::indexingFinishedNotification)
            finished = std::any_cast<DfFinishedIndexing>(notice.details).directory;
    });
    EXPECT_FALSE(engine->isBackgroundIndexingRunning());
    EXPECT_TRUE(engine->startIndexingForDirectory(root()));
    ASSERT_TRUE(eventually([&] { return !engine->isBackgroundIndexingRunning(); }));
    EXPECT_EQ(engine->finishIndexingForDirectory(root()), 1);
    EXPECT_EQ(engine->indexedFilesInLastIndexing(), 1);
    engine->cancelIndexing();  // waits for the thread that has posted
    EXPECT_EQ(finished, root());
    EXPECT_EQ(engine->indexFiles(), (std::vector {root()}));
    EXPECT_EQ(engine->numberOfLoopsInIndexFile(root()), 0);
    EXPECT_EQ(engine->numberOfIndexFilesForDirectory(root()), 1);
}

TEST_F(SearchInterface, ForgetsAFolderWhoseIndexingWasCancelled)
{
    // Many files, so that the cancelling is likely to come while there is still work to do.
    for (int i = 0; i < 1000; ++i)
        folder.write("loops/" + std::to_string(i) + ".aif", "no loop");
    engine->startIndexingForDirectory(root());
    engine->cancelIndexing();
    EXPECT_FALSE(engine->isBackgroundIndexingRunning());
    // The run may have ended before it was cancelled. Only if it did not must the folder be
    // forgotten.
    if (engine->finishIndexingForDirectory(root()) == 0)
        EXPECT_TRUE(engine->indexFiles().empty());
}

TEST_F(SearchInterface, RefusesAFolderWhoseIndexCannotBeMade)
{
    const std::string endless = folder.path() / "endless";
    // A link to itself cannot be resolved, so each attempt to use it as a folder fails. The other
    // place fails because /dev/null is no folder.
    std::filesystem::create_symlink(endless, endless);
    for (const auto& place : {std::string("/dev/null/index"), endless}) {
        DfSearchEngineWrapper::setIndexDirectory(place);
        EXPECT_FALSE(engine->startIndexingForDirectory(root()));
        EXPECT_EQ(engine->index1Directory(root()), -1);
    }
    // A folder that was refused must not stay behind in the list.
    EXPECT_TRUE(engine->indexFiles().empty());
}

TEST_F(SearchInterface, TriesAFileWithoutAnIndex)
{
    EXPECT_TRUE(engine->isFileIndexable(add("a.aif", tags("Drums", ""))));
    EXPECT_TRUE(engine->isFileIndexable(folder.write("Kick 1.wav", waveLoop(1))));
    // The same data as in "Kick 1.wav", which passes. A WAVE file without tags gets its keywords
    // from its name, and this one yields none.
    EXPECT_FALSE(engine->isFileIndexable(folder.write("xyz.wav", waveLoop(1))));
    EXPECT_FALSE(engine->isFileIndexable(folder.write("Drums.txt", "text")));
    EXPECT_FALSE(engine->isFileIndexable("/gone.aif"));
    // Trying files leaves no trace: not even the folder for indexes is made.
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "index"));
}
