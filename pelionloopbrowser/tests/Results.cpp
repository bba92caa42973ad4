/*
 * Checks the table model that shows the loops found by a search: sorting, texts, paths, matches
 * and dragging. Each test fills it with setSearchResults() and reads it back through ordinary
 * model calls, often through column(), which collects the texts of one column from top to bottom.
 */
#include <gtest/gtest.h>

#include <QAbstractItemModelTester>
#include <QMimeData>
#include <QUrl>

#include "pelionloopbrowser/Browser/LoopResults.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using Facts = DfSearchEngineResultItem::Facts;

struct Results : testing::Test {
    QStringList column(int column) const
    {
        QStringList texts;
        for (int row = 0; row < results.rowCount(); ++row)
            texts.append(results.index(row, column).data().toString());
        return texts;
    }

    LoopResults results;
    // Attached before the first results are set, so it watches each change and aborts the run when
    // one breaks the rules for item models.
    QAbstractItemModelTester tester {&results, QAbstractItemModelTester::FailureReportingMode::Fatal};
};

TEST_F(Results, AreSortedByNameWhereAColumnIsAlike)
{
    results.setSearchResults({{"/1/c.wav", {.tempo = 90}}, {"/2/B.wav", {.tempo = 120}}, {"/3/a.wav", {.tempo = 120}}});
    // Case is ignored; by character codes B would come before a.
    EXPECT_EQ(column(LoopResults::Name), QStringList({"a", "B", "c"}));
    // Must follow its loop through each sorting: B goes from row 1 to row 2 and then to row 0.
    const QPersistentModelIndex selected = results.index(1, 0);  // B
    results.sort(LoopResults::Tempo, Qt::AscendingOrder);
    EXPECT_EQ(column(LoopResults::Name), QStringList({"c", "a", "B"}));
    results.sort(LoopResults::Tempo, Qt::DescendingOrder);
    EXPECT_EQ(column(LoopResults::Name), QStringList({"B", "a", "c"})) << "names are turned round, too";
    EXPECT_EQ(selected.row(), 0);
    // New results take the order chosen last, here the falling tempo: 120 before 90.
    results.setSearchResults({{"/1/c.wav", {.tempo = 90}}, {"/2/B.wav", {.tempo = 120}}});
    EXPECT_EQ(column(LoopResults::Name), QStringList({"B", "c"}));

    // A column that is clicked again has the order that it had last.
    results.sort(LoopResults::Name, Qt::AscendingOrder);
    const auto order = [&](int section) {
        return results.headerData(section, Qt::Horizontal, Qt::InitialSortOrderRole);
    };
    // Tempo was last sorted downwards and keeps that although Name came after it; Beats was not
    // sorted yet and starts upwards.
    EXPECT_EQ(order(LoopResults::Tempo), Qt::DescendingOrder);
    EXPECT_EQ(order(LoopResults::Beats), Qt::AscendingOrder);
}

TEST_F(Results, FindLoopsWithAnyName)
{
    // File names are bytes and need not be UTF-8. Here 0xfc cannot begin a character, 0x80
    // continues none, and 0xc3 lacks its second byte. The last name is valid, with a character
    // beyond 16 bits and one for private use.
    for (const std::string path :
        {"/1/gr\xfc\xdf.wav", "/\xfc/\x80\xc3.wav", "/1/\u00e9\x80.wav", "/1/\U0001f3b9\uef80.wav"}) {
        results.setSearchResults({{path, {}}});
        // The path has to survive being stored as UTF-8 and lead back to the same bytes.
        const auto stored = QString::fromUtf8(results.path(0).toUtf8());  // as a favourite is
        EXPECT_EQ(enginePath(stored), path);
        EXPECT_EQ(results.rowOfPath(stored), 0);
    }
    results.setSearchResults({{"/1/gr\xfc\xdf.wav", {}}});
    // The shown name needs no way back, so each of the two bad bytes becomes a replacement
    // character.
    EXPECT_EQ(column(LoopResults::Name), QStringList("gr\ufffd\ufffd"));
}

TEST_F(Results, ShowWhatIsKnownOfALoop)
{
    const struct {
        Facts facts;
        const char* tempo;
        const char* key;
        const char* beats;
    } cases[] = {
        {{.tempo = 92.5F, .rootNote = 1, .numberOfBeats = 8}, "92.5", "C#", "8"},
        {{.tempo = -1, .rootNote = -1, .numberOfBeats = 8}, "0", "-", "-"},
        {{.tempo = 100, .rootNote = 12, .numberOfBeats = 0}, "100", "-", "-"},
    };
    // Unknown values must not show as numbers: a root note of -1 and a beat count of 0 give a
    // dash. A root note of 12 is not wrapped round to C, and a negative tempo shows as 0.
    for (const auto& [facts, tempo, key, beats] : cases) {
        results.setSearchResults({{"/loops/My.Loop.wav", facts}});
        EXPECT_EQ(column(LoopResults::Name), QStringList("My.Loop"));
        EXPECT_EQ(column(LoopResults::Tempo), QStringList(tempo));
        EXPECT_EQ(column(LoopResults::Key), QStringList(key));
        EXPECT_EQ(column(LoopResults::Beats), QStringList(beats));
    }
}

TEST_F(Results, GiveTheFullTempoToTheMatchFunction)
{
    results.setSearchResults({{"/a.wav", {.tempo = 92.5F, .rootNote = 3}}});
    // The tempo arrives as a whole number of ten-thousandths: 92.5 gives 925000, and 3 * 10000000
    // + 925000 is 30925000.
    results.updateMatches([](int rootNote, int tempo) { return rootNote * 10'000'000 + tempo; });
    EXPECT_EQ(column(LoopResults::Match), QStringList("30925000"));
    results.updateMatches({});
    EXPECT_EQ(column(LoopResults::Match), QStringList("0"));
}

TEST_F(Results, AreDraggedAsFiles)
{
    const TemporaryFolder folder;
    const auto file = folder.write("a b.wav");
    results.setSearchResults({{file, {}}, {"/gone.wav", {}}, {"/web.wav", {.isWebLoop = true}}});
    QModelIndexList all;
    // Two cells of each row are dragged, yet a loop must be in the data only once.
    for (int row = 0; row < results.rowCount(); ++row)
        all += {results.index(row, LoopResults::Name), results.index(row, LoopResults::Tempo)};
    const std::unique_ptr<QMimeData> data(results.mimeData(all));
    ASSERT_TRUE(data);
    const auto path = QString::fromStdString(file);
    // The missing file and the web loop are left out.
    EXPECT_EQ(data->urls(), QList<QUrl>({QUrl::fromLocalFile(path)}));
    EXPECT_EQ(readPropertyList(data->data(LoopResults::loopsMimeType)), QVariantList({path}));
    const int web = results.rowOfPath("/web.wav");
    // With nothing left to drag there is no data at all. A web loop cannot become a favourite
    // either.
    EXPECT_EQ(results.mimeData({results.index(web, LoopResults::Name)}), nullptr);
    EXPECT_FALSE(results.setData(results.index(web, LoopResults::Favorites), Qt::Checked, Qt::CheckStateRole));
}

}  // namespace
