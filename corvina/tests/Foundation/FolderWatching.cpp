/*
 * Lets shell commands change a real temporary folder and checks which folders a
 * WsFSEventController reports for it. The fixture is itself the delegate: each path it is told
 * goes to the end of one list, which changes() empties once nothing more arrives. A test therefore
 * creates its watcher first, then runs a command, then asks for the changes, and each answer
 * covers only what came since the one before. Sharing of controllers, latency, release from inside
 * a callback and the number of system watches are tested in the same way.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

#include "corvina/Source/Foundation/WsFSEventController.h"
#include "platform/testing/Eventually.h"

namespace {

struct FolderWatching : testing::Test, WsFSEventDelegate {
    void fsPathUpdatedPath(WsFSEventController*, const QString& path) override
    {
        told.append(path);
        // Drops the fixture's reference while the controller is still in the middle of telling its
        // delegate, so the controller has to survive that and tell no further path.
        if (release)
            watcher.reset();
    }
    void fsPathsWereUpdated() override { ++times; }
    auto watch(const QStringList& paths)
    {
        return WsFSEventController::eventStreamControllerWithPathsLatencyDelegate(paths, 0.02F, this);
    }
    // What has been told, relative to the temporary folder and in order, once nothing more comes.
    QStringList changes()
    {
        // Starting at -1 forces at least one round. A round lasts about 120 ms, six times the
        // latency of 0.02 s that watch() asks for, and the loop ends with the first round that
        // adds nothing.
        for (qsizetype before = -1; before != told.size();) {
            before = told.size();
            // A stall of the machine cannot use up the time of so many turns.
            for (int turn = 0; turn < 12; ++turn)
                QTest::qWait(10);
        }
        QStringList paths;
        // The exchange leaves the list empty for the next call. The watched temporary folder
        // itself becomes "." here.
        for (const auto& path : std::exchange(told, {}))
            paths.append(QDir(folder.path()).relativeFilePath(path));
        paths.sort();
        paths.removeDuplicates();
        return paths;
    }
    // The assertions leave only this function, not the test that calls it. With -e the shell stops
    // at the first command that fails, so a broken setup shows as an exit code.
    void run(const QString& command)
    {
        QProcess process;
        process.setWorkingDirectory(folder.path());
        process.start("sh", {"-ec", command});
        ASSERT_TRUE(process.waitForFinished());
        ASSERT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
    }

    // Members are destroyed in reverse order: the watcher goes before the lists it reports into
    // and before the folder it watches.
    const QTemporaryDir folder;
    QStringList told;
    int times = 0;
    std::shared_ptr<WsFSEventController> watcher;
    bool release = false;
};

TEST_F(FolderWatching, reportsEveryFolderOfATreeInWhichSomethingChanged)
{
    run("mkdir -p tree/old/deep elsewhere/inner/most; echo 1 >tree/old/deep/file; echo 1 >elsewhere/inner/most/file");
    watcher = watch({folder.filePath("tree")});
    EXPECT_EQ(changes(), QStringList()) << "what was there before is no change";
    // The cases build on each other, so their order matters. A write reports the folder that holds
    // the file; a folder that arrives is reported with those inside it, along with the parents
    // that lost or gained an entry.
    const std::pair<const char*, QStringList> cases[] = {
        {"echo 2 >tree/old/deep/file", {"tree/old/deep"}},
        {"cp -r elsewhere tree/copy", {"tree", "tree/copy", "tree/copy/inner", "tree/copy/inner/most"}},
        {"echo 2 >tree/copy/inner/most/file", {"tree/copy/inner/most"}},
        {"mv tree/copy tree/old/moved",
            {"tree", "tree/old", "tree/old/moved", "tree/old/moved/inner", "tree/old/moved/inner/most"}},
        {"echo 3 >tree/old/moved/inner/most/file", {"tree/old/moved/inner/most"}},
        {"mv tree/old/moved gone", {"tree/old"}},
        {"echo 3 >gone/inner/most/file; echo 3 >elsewhere/file", {}},
    };
    for (const auto& [command, expected] : cases) {
        run(command);
        EXPECT_EQ(changes(), expected) << command;
    }
}

TEST_F(FolderWatching, reportsWhatGitChecksOut)
{
    // The second commit changes a/b/file, removes c and adds d, so going back one commit rewrites
    // a file in place and makes a folder anew.
    run("git init -q tree; cd tree; git config user.name t; git config user.email t@t; mkdir -p a/b c;"
        "echo 1 >a/b/file; echo 1 >c/file; git add .; git commit -qm one;"
        "echo 2 >a/b/file; git rm -qr c; mkdir d; echo 2 >d/file; git add .; git commit -qm two");
    watcher = watch({folder.filePath("tree")});
    run("cd tree; git checkout -q HEAD~1");
    const auto paths = changes();
    // Only asks that these are among the paths, because git also writes to its own folder inside
    // the tree.
    for (const auto* path : {"tree", "tree/a/b", "tree/c"})
        EXPECT_TRUE(paths.contains(path)) << path;
}

TEST_F(FolderWatching, aFolderMayAppearLaterGoAndComeBack)
{
    watcher = watch({folder.filePath("not/there/yet")});
    // Creates a parent of the awaited folder and a neighbour, neither of which is a change of the
    // folder asked for.
    run("echo 1 >file; mkdir -p not/here");
    EXPECT_EQ(changes(), QStringList());
    run("mkdir -p not/there/yet");
    EXPECT_EQ(changes(), QStringList {"not/there/yet"});
    run("echo 1 >not/there/yet/file");
    EXPECT_EQ(changes(), QStringList {"not/there/yet"});
    run("rm -r not");
    EXPECT_EQ(changes(), QStringList {"not/there/yet"});
    // The folder returns with content already in it, so the inner one must be found by looking,
    // not only by events.
    run("mkdir -p not/there/yet/inner; echo 1 >not/there/yet/inner/file");
    EXPECT_EQ(changes(), (QStringList {"not/there/yet", "not/there/yet/inner"}));
}

TEST_F(FolderWatching, aDelegateSharesTheWatchOfTheSameFoldersUntilItLetsGo)
{
    const auto path = folder.path();
    WsFSEventDelegate other;
    watcher = watch({path});
    auto again = watch({path});
    EXPECT_EQ(watcher, again);
    EXPECT_NE(watcher, watch({path, path}));
    EXPECT_NE(watcher, WsFSEventController::eventStreamControllerWithPathsLatencyDelegate({path}, 0, &other));
    // Holds no share itself, so it can show that the two references of the fixture and the test
    // were the last ones.
    const std::weak_ptr<WsFSEventController> weak = watcher;
    watcher.reset();
    run("echo 1 >file");
    EXPECT_EQ(changes(), QStringList {"."});
    again.reset();
    EXPECT_TRUE(weak.expired());
    EXPECT_NE(watch({}), nullptr) << "never reports anything";
}

TEST_F(FolderWatching, changesWaitForTheLatencyAndEndWithTheWatcher)
{
    run("mkdir a b");
    watcher = WsFSEventController::eventStreamControllerWithPathsLatencyDelegate({folder.path()}, 0.3F, this);
    release = true;
    QElapsedTimer time;
    time.start();
    for (int i = 0; i < 5; ++i) {
        run("echo 1 >a/file; echo 1 >b/file");
        QTest::qWait(5);
        // On a slow machine the five rounds may outlast the latency, so news is allowed from 300
        // ms on.
        EXPECT_TRUE(told.isEmpty() || time.elapsed() >= 300);
    }
    EXPECT_TRUE(eventually([&] { return !told.isEmpty(); }));
    EXPECT_GE(time.elapsed(), 300);
    EXPECT_EQ(told, QStringList {folder.filePath("a")}) << "released while told of the first";
}

// A folder of the library can be shared with others. The system limits the watches of a user, and each change has the
// program look for new folders again.
TEST_F(FolderWatching, aLimitedNumberOfFoldersIsWatched)
{
    // Counts over the whole process, as each inotify watch has its line under its descriptor. That
    // is why callers compare with a number taken before. A listed descriptor can be gone by the
    // time it is opened.
    const auto watches = [] {
        qsizetype count = 0;
        for (const auto& file : QDir("/proc/self/fdinfo").entryList(QDir::Files)) {
            QFile info("/proc/self/fdinfo/" + file);
            if (info.open(QFile::ReadOnly))
                count += info.readAll().count("inotify wd:");
        }
        return count;
    };
    // Makes 11,001 folders with the tree itself, more than the 10,000 watches allowed below.
    run("mkdir tree; cd tree; seq 11000 | xargs mkdir");
    const auto before = watches();
    watcher = watch({folder.filePath("tree")});
    EXPECT_GT(watches(), before + 1000);
    EXPECT_LE(watches(), before + 10'000);
    run("echo 1 >tree/file");
    EXPECT_EQ(changes(), QStringList {"tree"});
}

TEST_F(FolderWatching, aThousandFoldersThatComeTogetherAreReportedTogether)
{
    // sed turns 7 into 7/inner, so every number gives two nested folders.
    run("mkdir tree new; cd new; seq 1000 | sed s,$,/inner, | xargs mkdir -p");
    watcher = watch({folder.filePath("tree")});
    run("mv new tree");
    EXPECT_EQ(changes().size(), 1002);
    // Counts the rounds of notification, not the paths: a thousand folders may not cause a
    // thousand rounds.
    EXPECT_LT(times, 10);
}

}  // namespace
