/*
 * Tests searches over five small loops with known keywords, root notes and signatures. The fixture
 * indexes them once; a test then sets keywords or filters in the wrapper's parameters, runs
 * doSearch or one of the infoFor methods, and compares the names found as one line of text.
 * Parameters stay in force from one search to the next, so a test that tries several filters must
 * reset them itself.
 */
#include <cmath>
#include <gtest/gtest.h>

#include "kxloopmanagement/loop/DfSearchEngineInnerWrapper.h"
#include "kxloopmanagement/tests/PlainLoops.h"

using namespace loop;

namespace {

class Searching : public testing::Test {
protected:
    Searching()
    {
        loops.add("Brass Line.aif", "Horn/Wind\nTrumpet\nEnsemble\nroot 48\nkey 2");
        loops.add("bone.aif", "Horn/Wind\nTrombone\nroot 59\nkey 1");
        loops.add("Sax/Line.aif", "Horn/Wind\nSaxophone\nSingle\nroot 55");
        loops.add("Bass Line 01.aif", "Bass\nElectric Bass\nbeats 3");
        loops.add("Slap Bass.aif", "Bass\nEnsemble\nmidi 1\nroot 55");
        index = wrapper.engine().findOrCreateIndexFile(loops.root());
        wrapper.engine().indexNow(index);
        // Must follow the indexing, as the list of keywords is drawn from what the index holds.
        wrapper.reloadKeywords();
        filter().projectKey = LoopFilter::kNoProjectKey;
        filter().signature = {0, 0};
    }

    LoopFilter& filter() { return wrapper.parameters().filter; }

    std::string namesOf(const DfSearchEngineInnerWrapper::Infos& infos) const
    {
        // Sorts by bytes, capitals first, hence "Line" before "bone". It also merges equal names,
        // so tests for duplicates count the loops instead.
        std::set<std::string> names;
        for (const auto& info : infos)
            names.emplace(nameWithoutExtension(info.fileName()));
        std::string text;
        for (const auto& name : names)
            text += (text.empty() ? "" : ", ") + name;
        return text;
    }
    std::string search(const std::vector<std::string>& keywords)
    {
        wrapper.parameters().keywords = wrapper.localizedKeywordsForRealKeywords(keywords);
        return namesOf(wrapper.doSearch().loops);
    }

    PlainLoops loops;
    DfSearchEngineInnerWrapper wrapper {PlainLoops::read};
    CIndexFileRef index;
};

}  // namespace

TEST_F(Searching, FindsLoopsThatHaveAllKeywords)
{
    EXPECT_EQ(search({"Horn/Wind"}), "Brass Line, Line, bone");
    EXPECT_EQ(search({"Horn/Wind", "Ensemble"}), "Brass Line");
    EXPECT_EQ(search({"Bass", "Trumpet"}), "");
    // No keywords means no loops, not all of them.
    EXPECT_EQ(search({}), "");
    EXPECT_EQ(search({"Tuba"}), "");  // no loop has it
    EXPECT_EQ(search({"Horn/Wind", "Tuba"}), "");
}

TEST_F(Searching, TakesAKeywordThatStandsForSeveral)
{
    // No loop is tagged Brass. The word covers Trumpet and Trombone here, and one of them is
    // enough.
    EXPECT_EQ(search({"Brass"}), "Brass Line, bone");
    EXPECT_EQ(search({"Brass", "Ensemble"}), "Brass Line");
    EXPECT_EQ(search({"Brass", "Single"}), "");  // no brass loop, though there are such loops
    EXPECT_EQ(search({"Brass", "Jazz"}), "");
    EXPECT_EQ(search({"Woodwind"}), "Line");
}

TEST_F(Searching, TellsWhichLoopsEachKeywordWouldLeave)
{
    // Called for the keywords it leaves in the parameters; the search in the loop below uses them
    // again.
    search({"Horn/Wind"});
    std::string text;
    for (const auto& [keyword, loops] : wrapper.doSearch().keywords)
        text += keyword + " " + std::to_string(loops.size()) + "; ";
    // The counts are taken within the three loops found, and a keyword that would leave none, such
    // as Bass, is not listed. Words that stand for several are counted too: Brass 2 is Trumpet and
    // Trombone.
    EXPECT_EQ(text, "Brass 2; Ensemble 1; Horn/Wind 3; Saxophone 1; Single 1; Trombone 1; Trumpet 1; Woodwind 1; ");
}

TEST_F(Searching, PassesLoopsWhoseKeyIsNearThatOfTheProject)
{
    filter().projectKey = 0;  // the roots are C, B and G
    // B is 11 above C and passes, as it is 1 short of the octave. G is 7 above and does not.
    EXPECT_EQ(search({"Horn/Wind"}), "Brass Line, bone");
    EXPECT_EQ(search({"Bass"}), "Bass Line 01, Slap Bass");  // without root; with notes
    // Up to 2 steps pass either way, and so do 10 and 11, which are close to C from the other
    // side. A distance of exactly 12 does not, so this is more than a remainder by 12.
    const std::pair<int, bool> distances[] = {{-12, false}, {-11, true}, {-10, true}, {-9, false}, {-3, false},
        {-2, true}, {0, true}, {2, true}, {3, false}, {9, false}, {10, true}, {11, true}, {12, false}};
    CFileIndexInfo loop;
    for (const auto& [distance, passes] : distances) {
        loop.additionalFileInfo.rootNote = 48 + distance;
        EXPECT_EQ(filter().passesProjectKey(loop), passes) << distance;
    }
}

TEST_F(Searching, FiltersByScaleAndSignature)
{
    filter().keyType = KeyType::Major;
    EXPECT_EQ(search({"Horn/Wind"}), "Brass Line");
    EXPECT_EQ(search({"Bass"}), "Bass Line 01");  // has no root note
    // The keyword Bass is still set but does not count here. Unlike the search above, this leaves
    // out the loop without a root note.
    EXPECT_EQ(namesOf(wrapper.infoForFilters()), "Brass Line");
    filter().keyType = KeyType::None;
    filter().signature = {3, 4};
    EXPECT_EQ(search({"Bass"}), "Bass Line 01");
}

TEST_F(Searching, FiltersByName)
{
    const struct {
        const char* text;
        // One letter is compared with the start of the name only, so "b" misses "Slap Bass".
        // Longer texts may stand anywhere, in any case, and may reach into the folder.
        const char* found;
    } cases[] = {{"b", "Bass Line 01"}, {"BASS", "Bass Line 01, Slap Bass"}, {"loops/slap", "Slap Bass"}, {"x", ""}};
    for (const auto& [text, found] : cases) {
        wrapper.parameters().nameFilter = text;
        EXPECT_EQ(search({"Bass"}), found) << text;
    }
}

TEST_F(Searching, FindsATextInNamesAndKeywords)
{
    // Keywords are compared by whole words: "wind" finds Horn/Wind, but "sax" does not find
    // Saxophone, and the folder Sax does not count either. One letter again looks only at the
    // start of names.
    const std::pair<const char*, const char*> cases[] = {{"line", "Bass Line 01, Brass Line, Line"},
        {"wind", "Brass Line, Line, bone"}, {"b", "Bass Line 01, Brass Line, bone"}, {"sax", ""}, {"saxophone", "Line"},
        {"", ""}};
    for (const auto& [text, found] : cases)
        EXPECT_EQ(namesOf(wrapper.infoForSearchString(text)), found) << text;
    // The text has one character for the umlaut and the path an o with a combining mark. They must
    // be brought to one form before they are compared.
    EXPECT_TRUE(NameFilter("gl\u00F6ck").matchesName("/loops/Glo\u0308ckchen.aif")) << "packed on a Mac";
}

TEST_F(Searching, KeepsToFavoritesWhenAsked)
{
    wrapper.parameters().favoritePaths = {loops.root() + "/bone.aif", loops.root() + "/Slap Bass.aif", "/gone.aif"};
    wrapper.parameters().searchForFavorites = true;
    // With favorites an empty list of keywords lets all of them through. The path that is in no
    // index is passed over.
    EXPECT_EQ(search({}), "Slap Bass, bone");
    EXPECT_EQ(search({"Horn/Wind"}), "bone");
    // Key 5 is F, and bone's B lies 6 above it, too far. "Slap Bass" passes as it has notes that
    // can be moved.
    filter().projectKey = 5;
    EXPECT_EQ(search({}), "Slap Bass");
}

TEST_F(Searching, ListsTheKeywordsThatLoopsHave)
{
    const auto texts = [](const auto& keywords) {
        std::string text;
        for (const auto& keyword : keywords)
            text += keyword.localizedKeyword() + " " + std::to_string(keyword.searchKeyIndexNumber()) + "; ";
        return text;
    };
    // The number is the place among all keywords in use, by the alphabet and across categories, so
    // a category shows gaps. Words that stand for several are numbered from 1000.
    EXPECT_EQ(texts(wrapper.localizedKeywordsForCategory(KeywordCategory::Instrument)), "Bass 0; Horn/Wind 3; ");
    EXPECT_EQ(texts(wrapper.localizedKeywordsForCategory(KeywordCategory::InstrumentSubType)),
        "Electric Bass 1; Saxophone 4; Trombone 6; Trumpet 7; Brass 1000; Woodwind 1001; ");
    EXPECT_EQ(texts(wrapper.localizedKeywordsForCategory(KeywordCategory::Descriptor)), "Ensemble 2; Single 5; ");
    // The answer has one entry for each question, in the same order; -1 marks a keyword that no
    // loop has.
    EXPECT_EQ(texts(wrapper.localizedKeywordsForRealKeywords({"Brass", "", "Effects", "Bass", "Tuba"})),
        "Brass 1000;  -1; Effects -1; Bass 0; Tuba -1; ");
    EXPECT_EQ(texts(wrapper.localizedKeywordsForInfos(wrapper.infoForPaths({loops.root() + "/bone.aif"}))),
        "Horn/Wind 3; Trombone 6; Brass 1000; ");
}

// Buttons keep their keyword though others have come before it.
TEST_F(Searching, GoesByTheKeywordWhenTheListHasChanged)
{
    wrapper.parameters().keywords = wrapper.localizedKeywordsForRealKeywords({"Bass"});
    // Acoustic comes before Bass, so Bass moves from 0 to 1 while the parameters still hold the
    // keyword made with 0.
    loops.add("a.aif", "Acoustic");
    wrapper.engine().indexNow(index);
    wrapper.reloadKeywords();
    EXPECT_EQ(namesOf(wrapper.doSearch().loops), "Bass Line 01, Slap Bass");
}

TEST_F(Searching, LeavesOutFoldersThatAreSwitchedOffOrMissing)
{
    const auto expectNothing = [&] {
        EXPECT_EQ(search({"Bass"}), "");
        EXPECT_TRUE(wrapper.infoForNoFilters().empty());
        EXPECT_FALSE(wrapper.isFileIndexed(loops.root() + "/bone.aif"));
    };
    index->setEnabled(false);
    expectNothing();
    index->setEnabled(true);
    index->setMissing(true);
    expectNothing();
    // Missing and switched off are kept apart, so a folder that comes back is as the user left it.
    EXPECT_TRUE(index->isEnabled());
    index->setMissing(false);
    EXPECT_NE(search({"Bass"}), "");
}

TEST_F(Searching, FindsALoopOnceThoughTwoFoldersHaveIt)
{
    wrapper.engine().indexNow(wrapper.engine().findOrCreateIndexFile(loops.root() + "/Sax"));
    // The loop in Sax is now in two indexes, yet the total stays at five.
    EXPECT_EQ(wrapper.infoForNoFilters().size(), 5u);
    search({"Saxophone"});
    EXPECT_EQ(wrapper.doSearch().loops.size(), 1u);
}

TEST_F(Searching, FindsALoopByNameTempoAndRoot)
{
    int tempo = 0;
    int root = 59;
    // Folder and extension are ignored. A tempo of 0 matches any and is replaced by the one found,
    // while 121 below matches nothing.
    EXPECT_EQ(wrapper.findPathForLoopname("/other/bone.wav", tempo, root), loops.root() + "/bone.aif");
    EXPECT_EQ(tempo, 120);
    tempo = 121;
    EXPECT_FALSE(wrapper.findPathForLoopname("bone", tempo, root));
}

TEST_F(Searching, NamesTheIconOfALoop)
{
    const auto icon = [&](const char* name) { return wrapper.infoForPaths({loops.root() + name}).at(0).iconName(); };
    // Ensemble adds "-Section", but only after a subtype: "Slap Bass" is an ensemble too and gets
    // the plain icon.
    EXPECT_EQ(icon("/Brass Line.aif"), "Horn|Wind-Trumpet-Section");
    EXPECT_EQ(icon("/bone.aif"), "Horn|Wind-Trombone");
    EXPECT_EQ(icon("/Slap Bass.aif"), "Bass");
}

TEST(LoopInfo, HasNoTempoThatNoLoopCanHave)
{
    // The fraction is cut off and -1 stays, as the mark for no tempo. The last three do not fit an
    // int, and converting them would be undefined, so they give 0.
    const std::pair<float, int> cases[] = {{120.9f, 120}, {-1, -1}, {1e30f, 0}, {-INFINITY, 0}, {NAN, 0}};
    for (const auto& [tempo, whole] : cases) {
        const auto record = std::make_shared<CFileIndexInfo>();
        record->additionalFileInfo.tempo = tempo;
        EXPECT_EQ(DfFileIndexInfo(record, false).wholeTempo(), whole) << tempo;
    }
}
