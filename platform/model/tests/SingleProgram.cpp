/*
 * Checks how several starts under one name agree on which of them opens files. `handOver()`
 * returns true when a running one has taken the files and false when the caller has to go on by
 * itself; `listen()` then lets that caller accept the files of others. The first one answers from
 * its event loop, so a second start either runs on a thread of its own while the main thread
 * processes events, or gets a short time limit that it is meant to exceed. The environment points
 * to a temporary folder, which keeps the tests apart from programs that are really running.
 */
#include "platform/model/application/SingleProgram.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QFileInfo>
#include <atomic>
#include <filesystem>
#include <memory>
#include <thread>

#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

struct SinglePrograms : testing::Test {
    // Another start on a thread of its own, as it waits for the first one's event loop.
    bool startAgain(const QStringList& files)
    {
        // -1 stands for no answer yet; the bool of `handOver()` makes it 0 or 1 and so ends the
        // loop below.
        std::atomic<int> answer = -1;
        std::thread other([&] { answer = SingleProgram("settings").handOver(files); });
        // Joining at once would leave `handOver()` without its answer, which depends on events of
        // this thread.
        while (answer < 0)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 10);
        other.join();
        // Delivers what may still be queued after the answer, so that `taken` is complete for the
        // caller.
        QCoreApplication::processEvents();
        return answer;
    }

    const TemporaryFolder folder;
    // Declared after `folder`, whose path it needs.
    const EnvironmentVariable runtimeFolder {"XDG_RUNTIME_DIR", folder.path()};
    QList<QStringList> taken;
};

TEST_F(SinglePrograms, handTheirFilesToTheFirst)
{
    auto first = std::make_unique<SingleProgram>("settings");
    // Nobody runs yet, so the caller keeps its files and they do not show up in `taken`.
    EXPECT_FALSE(first->handOver({"/own.concert"}));
    first->listen([&](const QStringList& files, auto) { taken.append(files); });
    // Some 200,000 characters in all, with letters outside ASCII: a long list must arrive whole,
    // in order and with its spelling intact. The empty list sent before it counts as a message
    // too.
    QStringList many;
    for (int i = 0; i < 5000; ++i)
        many.append(QString("/home/musician/Konzerte/Größe %1.concert").arg(i));
    EXPECT_TRUE(startAgain({}));
    EXPECT_TRUE(startAgain(many));
    EXPECT_EQ(taken, (QList<QStringList> {{}, many}));
    EXPECT_FALSE(SingleProgram("other settings").handOver({}));

    // Destroying the first gives up its place, so the next start finds nobody and keeps its file.
    first.reset();
    EXPECT_FALSE(startAgain({"/next.concert"})) << "nobody runs any more";
}

TEST_F(SinglePrograms, findEachOtherWithoutAFolderOfTheSession)
{
    // Takes away one place after another: there is no session folder, and a plain file occupies
    // the name in the temporary one. That leaves the cache folder, which the last check looks for.
    const EnvironmentVariable noSession {"XDG_RUNTIME_DIR", ""};
    const EnvironmentVariable temporary {"TMPDIR", folder.path()};
    const QString user = QFileInfo(QString::fromStdString(folder.path())).owner();
    folder.write("runtime-" + user.toStdString(), "");  // as if another user had taken the name of the folder
    const EnvironmentVariable cache {"XDG_CACHE_HOME", folder.path() / "cache"};
    SingleProgram first("settings");
    EXPECT_FALSE(first.handOver({}));
    first.listen([&](const QStringList& files, auto) { taken.append(files); });
    EXPECT_TRUE(startAgain({"/a.concert"}));
    EXPECT_EQ(taken, QList<QStringList> {{"/a.concert"}});
    EXPECT_TRUE(std::filesystem::exists(folder.path() / "cache/Corvina")) << "root can use any folder";
}

TEST_F(SinglePrograms, openFilesThemselvesThatTheFirstHasNoTimeFor)
{
    auto first = std::make_unique<SingleProgram>("settings");
    EXPECT_FALSE(first->handOver({}));
    // Holding on to `waiting` keeps the answer to the other start open after the callback has
    // returned.
    std::shared_ptr<void> busy;
    first->listen([&](const QStringList& files, const std::shared_ptr<void>& waiting) {
        taken.append(files);
        busy = waiting;  // as while it asks the user whether to save
    });
    std::atomic<int> answer = -1;
    std::thread other(
        [&] { answer = SingleProgram("settings").handOver({"/a.concert"}, std::chrono::milliseconds(100)); });
    EXPECT_TRUE(eventually([&] { return !taken.isEmpty(); }, [] { QCoreApplication::processEvents(); }));
    // The limit of 100 ms has long passed after 300 ms. It does not apply once the listener has
    // received the files.
    EXPECT_TRUE(staysTrue([&] { return answer < 0; }, std::chrono::milliseconds(300))) << "however long it takes";
    // Listening ends before `busy` is let go, and the release must not pass for success: the other
    // start gets 0 and opens the file itself.
    first->stopListening();
    busy.reset();
    first.reset();
    other.join();
    EXPECT_EQ(answer, 0);
}

TEST_F(SinglePrograms, noticeThatTheFirstHangs)
{
    SingleProgram first("settings");
    EXPECT_FALSE(first.handOver({}));
    // The first holds the place but does not listen. That is no hang in its own eyes, while the
    // second finds one as soon as its 100 ms are over.
    EXPECT_FALSE(first.doesAnotherHang());
    SingleProgram second("settings");
    EXPECT_FALSE(second.handOver({"/a.concert"}, std::chrono::milliseconds(100)));
    EXPECT_TRUE(second.doesAnotherHang());
}

TEST_F(SinglePrograms, handOverOnceToAFirstThatWasOnlyBusy)
{
    SingleProgram first("settings"), second("settings");
    EXPECT_FALSE(first.handOver({}));
    first.listen([&](const QStringList& files, auto) { taken.append(files); });
    // No events are processed meanwhile, so both tries run out of time although the first does
    // listen. Once it gets to its events, `second` notices, and the file must arrive once, not
    // once for each try. The third `handOver()` then reports success without delivering it again.
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(second.handOver({"/a.concert"}, std::chrono::milliseconds(100)));
    EXPECT_FALSE(second.hasAnotherMoved());
    const auto processEvents = [] { QCoreApplication::processEvents(); };
    EXPECT_TRUE(eventually([&] { return second.hasAnotherMoved() && !taken.isEmpty(); }, processEvents));
    EXPECT_TRUE(second.handOver({"/a.concert"}));
    EXPECT_TRUE(staysTrue([&] { return taken.size() == 1; }, std::chrono::milliseconds(200)));
}

TEST_F(SinglePrograms, leaveNothingToABusyFirstWhenTheUserQuitsOrOpensTheFilesAnyway)
{
    SingleProgram first("settings");
    EXPECT_FALSE(first.handOver({}));
    first.listen([&](const QStringList& files, auto) { taken.append(files); });
    SingleProgram beside("settings");
    EXPECT_FALSE(beside.handOver({"/a.concert"}, std::chrono::milliseconds(100)));
    // This temporary object is gone at the end of the statement, as when the user quits, while
    // `beside` goes on and listens itself. Both requests must be withdrawn, or the first would
    // open the files later as well.
    EXPECT_FALSE(SingleProgram("settings").handOver({"/b.concert"}, std::chrono::milliseconds(100)));
    beside.listen({});
    EXPECT_TRUE(staysTrue([&] { return taken.isEmpty(); }, std::chrono::milliseconds(200)));
}

TEST_F(SinglePrograms, areNotStoppedByWhatAKilledOneLeft)
{
    for (const bool isDiskFull : {true, false}) {
        // `_exit` runs no destructors, so what the child has put on disk stays there, as after a
        // kill. It also keeps the child from running the remaining tests.
        if (fork() == 0) {
            SingleProgram killed("settings");
            killed.handOver({});
            killed.listen({});
            _exit(0);
        }
        int status = 0;
        wait(&status);
        // With a limit of zero no file can grow, which stands in for a full disk. The next start
        // must still neither take the dead one for a hanging one nor hand its files over.
        const auto fullDisk = isDiskFull ? std::make_unique<FileSizeLimit>(0) : nullptr;
        SingleProgram next("settings");
        EXPECT_FALSE(next.handOver({}, std::chrono::seconds(1)));
        EXPECT_FALSE(next.doesAnotherHang()) << isDiskFull;
        next.listen([&](const QStringList& files, auto) { taken.append(files); });
        if (!isDiskFull)
            EXPECT_TRUE(startAgain({"/a.concert"}));
    }
    // Only the round without the limit starts another program, hence one entry from two rounds.
    EXPECT_EQ(taken.size(), 1);
}

}  // namespace
