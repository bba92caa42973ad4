/*
 * Checks the small helpers for what users read and what is stored: shortened lists of names, paths
 * relative to concert or home, sorted names, digests and colours. Most tests run a table of inputs
 * and expected results through one function. Paths go through it in both directions, and digests
 * are compared with those of the md5sum program.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>

#include "corvina/Source/Foundation/ShortList.h"
#include "corvina/Source/Foundation/WsArrayAdditions.h"
#include "corvina/Source/Foundation/WsDataAdditions.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Foundation/WsUserDefaultsAdditions.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/application/UserSettings.h"

namespace {

TEST(NamesAndPaths, aShortListShowsNamesAsTheyAre)
{
    // A name such as "%2" looks like a placeholder of QString::arg, so it would be replaced if the
    // text were put together with one arg() after another.
    EXPECT_EQ(shortListOf({"%2", "Organ", "Bass", "Pad", "Choir"}), "%2, Organ, Bass and 2 more");
}

TEST(NamesAndPaths, storedPathsSurviveMovingTheConcert)
{
    const auto home = QDir::homePath();
    struct Case {
        QString path;
        QString concert;
        QString stored;
    };
    // "+" stands for the concert and "~" for the home folder, and the concert wins where both fit.
    // A prefix counts only up to a whole path component: /a/Song2 does not lie in /a/Song.
    const Case cases[] = {
        {"/a/Song/icons/1.png", "/a/Song", "+/icons/1.png"},
        {"/a/Song", "/a/Song", "+"},
        {"/a/Song2/x", "/a/Song", "/a/Song2/x"},
        {home + "/a/Song/x", home + "/a/Song", "+/x"},
        {home + "/a/Song2/x", home + "/a/Song", "~/a/Song2/x"},
        {home + "/x", "", "~/x"},
        {home, "", "~"},
        {home + "2/x", "", home + "2/x"},
        {"/a/Song/x", "", "/a/Song/x"},
        {"", "/a/Song", ""},
    };
    for (const auto& [path, concert, stored] : cases) {
        EXPECT_EQ(abbreviatePath(path, concert), stored);
        EXPECT_EQ(expandPath(stored, concert), path);
    }
    EXPECT_EQ(expandPath("+/x", "/moved/Song"), "/moved/Song/x");
    // abbreviatePath gives no such form, but expansion still accepts it by putting the concert's
    // path in place of the "+" alone.
    EXPECT_EQ(expandPath("+2/x", "/a/Song"), "/a/Song2/x") << "as older files have it";
    EXPECT_EQ(expandPath("+/x", ""), "+/x");
}

TEST(NamesAndPaths, packagesAreNoFoldersAndDottedNamesAreInvisible)
{
    const QTemporaryDir folder;
    // A dot inside the name marks a package, with or without a slash at the end of the path, and a
    // dot at the start hides the folder.
    for (const auto* name : {"Plain", "My.Concert", "a.patch", ".hidden"})
        QDir(folder.path()).mkdir(name);
    EXPECT_TRUE(isDirectory(folder.filePath("Plain")));
    EXPECT_TRUE(isDirectory(folder.filePath("Plain/")));
    EXPECT_FALSE(isDirectory(folder.filePath("My.Concert")));
    EXPECT_FALSE(isDirectory(folder.filePath("a.patch/")));
    EXPECT_FALSE(isDirectory(folder.filePath("missing")));
    EXPECT_FALSE(isInvisible(folder.filePath("Plain")));
    EXPECT_TRUE(isInvisible(folder.filePath(".hidden")));
    // What does not exist counts as invisible, so callers need no check of their own.
    EXPECT_TRUE(isInvisible(folder.filePath("missing")));
}

// To draw a name of one letter with thousands of accents keeps a list busy for seconds.
TEST(NamesAndPaths, lettersKeepAFewAccents)
{
    const auto accents = [](int count) { return QString(count, QChar(0x301)); };
    const auto family = QString("👩🏽‍❤️‍💋‍👨🏽").repeated(20);
    // The limit counts UTF-16 units, and with surrogate pairs an odd limit would cut the last
    // character in half.
    const auto rare = QString("𝅘") + QString("𝅥").repeated(1000);  // each has two units
    // The limit holds for each letter by itself, including its base: "e" keeps one accent fewer
    // than the limit. A long name of short letters stays whole.
    const std::pair<QString, QString> cases[] = {
        {"e" + accents(1999), "e" + accents(largest::letter - 1)},
        {"Caf" + ("e" + accents(100)).repeated(2) + "s",
            "Caf" + ("e" + accents(largest::letter - 1)).repeated(2) + "s"},
        {("e" + accents(3)).repeated(50), ("e" + accents(3)).repeated(50)},
        {family, family},
        {"x" + rare, "x" + rare.first(largest::letter)},
        {QString(100, 'x'), QString(100, 'x')},
        {"", ""},
    };
    for (const auto& [name, kept] : cases)
        EXPECT_EQ(nameInOneLine(name), kept);
}

TEST(NamesAndPaths, namesSortAsFileManagersShowThem)
{
    QStringList names {"Track 2", "track 10", "Track 1", "TRACK 1", "track 1"};
    for (int i = 0; i < 3; ++i) {
        // Gives each round another starting order. Names that differ only in case must still end
        // in one fixed order, so the comparison may not call them equal.
        std::ranges::rotate(names, names.begin() + 2);
        finderSort(names);
        EXPECT_EQ(names, (QStringList {"TRACK 1", "Track 1", "track 1", "Track 2", "track 10"}));
    }
    EXPECT_LT(numericCompare("a9", "A10"), 0);
    EXPECT_NE(numericCompare("a", "A"), 0);
    EXPECT_EQ(numericCompare("a", "a"), 0);
    // Compares "a" with "c": the folders before do not matter, nor does the slash at the end.
    EXPECT_LT(lastPathcomponentLocalizedCompare("/z/a", "/b/c/"), 0);
}

TEST(NamesAndPaths, objectsFindTheirPlaceInASortedList)
{
    const auto compare = [](int a, int b) { return a - b; };
    const std::vector<int> list {1, 3, 7, 9};
    EXPECT_EQ(insertionIndexForObjectSortedUsingSelector(list, 5, compare), 2);
    // An equal object goes before the one already there.
    EXPECT_EQ(insertionIndexForObjectSortedUsingSelector(QList<int> {1, 3, 7}, 3, compare), 1);
    EXPECT_EQ(insertionIndexForObjectSortedUsingSelector(QList<int>(), 3, compare), 0);
    EXPECT_EQ(indexOfObjectMatchingComparison(list, 7, compare), 2);
    EXPECT_EQ(indexOfObjectMatchingComparison(list, 8, compare), -1);
    QStringList names;
    for (const auto* name : {"c", "a", "b", "d"})
        addSortedObject(names, QString(name));
    insertObjectsFromArrayAtIndex(names, QStringList {"x", "y"}, 1);
    EXPECT_EQ(names, (QStringList {"a", "x", "y", "b", "c", "d"}));
}

TEST(NamesAndPaths, digestsAgreeWithMd5sum)
{
    EXPECT_EQ(MD5("abc").toHex(), "900150983cd24fb0d6963f7d28e17f72");
    // Covers empty input, a single byte, exactly one 64-byte block of MD5 and many blocks. The
    // size is also the seed, so the data is the same in each run.
    for (const int size : {0, 1, 64, 200000}) {
        QByteArray data(size, '\0');
        QRandomGenerator random(size);
        std::ranges::generate(data, [&] { return char(random.generate()); });
        QProcess md5sum;
        md5sum.start("md5sum");
        md5sum.write(data);
        // md5sum reads until its input ends and would otherwise not finish.
        md5sum.closeWriteChannel();
        ASSERT_TRUE(md5sum.waitForFinished());
        // The digest is the first 32 characters; the name of the input follows it.
        EXPECT_EQ(MD5(data).toHex(), md5sum.readAllStandardOutput().left(32)) << size;
    }
}

TEST(NamesAndPaths, coloursStandInTheSettings)
{
    const auto settings = std::make_shared<UserSettings>();
    const QColor color(10, 20, 30, 40);
    setColorForKey(*settings, color, "color");
    EXPECT_EQ(colorForKey(*settings, "color").rgba(), color.rgba());
    EXPECT_FALSE(colorForKey(*settings, "none").isValid());
    // Bytes that are no stored colour must give an invalid colour, just like a missing key.
    settings->setValue(QByteArray("damaged"), "color");
    EXPECT_FALSE(colorForKey(*settings, "color").isValid());
}

}  // namespace
