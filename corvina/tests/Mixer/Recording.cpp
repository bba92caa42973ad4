// The performance as a file.
#include <QAction>
#include <QDir>
#include <QProcess>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>

#include <fcntl.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/resource.h>

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Models/DocumentError.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "pelionpro/core/PnRuntime.h"
#include "platform/base/Descriptor.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"

namespace fs = std::filesystem;

namespace {

// Records the concert to disk through its controller while folders vanish, disks fill, hang or
// come loose, and checks that the sound goes on somewhere and that the user is told. A test starts
// a recording, lets time pass, disturbs the place of its file and waits for a message in problems,
// which can arrive later than the failure. HOME normally lies inside the recordings folder, so
// that both fail together; tests of the way home set another one first. Settings, HOME, mounts and
// limits belong to the whole process and have to be put back.
constexpr unsigned long EXT4_IOC_SHUTDOWN = _IOR('X', 125, uint32_t);

class Recording : public PlayedConcert {
protected:
    Recording()
    {
        QDir().mkpath(folder);
        WsPreferences::setAudioRecordingsFolder(folder);
        // Messages are gathered here instead of being shown, so tests can count them and wait for
        // them.
        controller.showProblem = [this](const DocumentError& problem) { problems += problem.message; };
    }
    // The settings would otherwise reach the next test. MNT_DETACH removes a disk even if files on
    // it are still open, and where nothing is mounted the call fails without harm.
    ~Recording() override
    {
        for (const char* key : {"recordingsFolder", "recordingsFolderAsChosen"})
            UserSettings::standard().remove(key);
        ::umount2(folder.toUtf8(), MNT_DETACH);
    }

    // Folders are left out, so the home folder inside this one does not count as a recording.
    QStringList files() const { return QDir(folder).entryList(QDir::Files); }

    // These return false if the user is not the administrator, who alone can mount disks.
    static bool makePrivateMounts()
    {
        // The process gets its own view of the mounts, and making them private keeps those that
        // follow from spreading to the rest of the system.
        return ::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    }
    bool mountSmallDisk() const
    {
        // Mounts nothing unless the private view was made first. The 48 MB are few enough for a
        // test to fill.
        return makePrivateMounts() && ::mount("tmpfs", folder.toUtf8(), "tmpfs", 0, "size=48m") == 0;
    }
    // A real one, in a file.
    bool mountDisk(const fs::path& image, QStringList options = {}) const
    {
        std::ofstream(image).close();
        // Grows the empty file to 1 GiB without writing it, so it takes hardly any room. Calling
        // this again empties the image and starts with a fresh disk.
        fs::resize_file(image, 1 << 30);
        const auto path = QString::fromStdString(image);
        return QProcess::execute("mkfs.ext4", options << "-q" << path) == 0
            && QProcess::execute("mount", {"-o", "loop", path, folder}) == 0;
    }

    static double numFramesIn(const QString& folder)
    {
        // value(0) gives an empty name when there is no recording yet, where first() would not be
        // allowed; this lets tests ask repeatedly until one appears.
        const auto file = QDir(folder).entryList({"*.aif"}, QDir::Files).value(0);
        return measureSound((folder + '/' + file).toStdString()).frames;
    }
    // What the tests of failing disks share: starts in the usual folder, lets the failure happen,
    // and expects one message, a recording that is still on, and one file with sound in the other
    // home folder.
    void expectToContinueAtHomeAfter(const std::function<void()>& failure)
    {
        // Outside the recordings folder, so that it outlasts whatever the failure does to that
        // one.
        const EnvironmentVariable otherHome("HOME", Stage::folder.path() / "home");
        DocumentError error;
        ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        pass(1);
        failure();
        // Lets the concert run on between the looks, so that there is more to write after the
        // failure.
        ASSERT_TRUE(eventually([&] { return !problems.isEmpty(); }, [&] { pass(1); }));
        EXPECT_TRUE(controller.isRecording());
        pass(1);
        EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        QDir music(QDir::homePath() + "/Music/Corvina");
        EXPECT_EQ(music.entryList(QDir::Files).size(), 1);
        // More than half a second of sound, so the file at home is not just an empty beginning.
        EXPECT_GT(numFramesIn(music.path()), kRate / 2);
        // A caller may come back for a second round, which again expects a single file and an
        // empty list of messages.
        music.removeRecursively();
        problems.clear();
    }

    // Returns once the recording waits for room.
    void fillDisk()
    {
        QFile others(folder + "/others");
        ASSERT_TRUE(others.open(QFile::WriteOnly));
        // Writes blocks of 64 KiB until one fails. The flush is needed because QFile keeps data in
        // a buffer, and write() alone could still succeed on a full disk.
        while (others.write(QByteArray(1 << 16, 'x')) > 0 && others.flush()) {}
        // The engine has stopped writing while the controller still counts as recording: that is
        // what waiting for room means. A failed ASSERT leaves only this helper, not the test that
        // called it.
        ASSERT_TRUE(eventually([] { return !PnRecordIsOn(); }, [&] { pass(1); }));
        EXPECT_TRUE(controller.isRecording());
    }

    WsMixerModelController& controller = *document.mixerModelController();
    // Declared before home, whose value is made from it; members are initialised in this order.
    const QString folder = QString::fromStdString((Stage::folder.path() / "Recordings").string());
    const EnvironmentVariable home {"HOME", (folder + "/home").toStdString()};  // on the same disk
    QStringList problems;
};

TEST_F(Recording, isNamedAfterConcertAndTimeAndNeverReplacesAnother)
{
    const auto piano = addSampler(patch);
    play(0.2);
    press(piano);
    QList<bool> states;
    const auto observation =
        controller.observe("recording", [&](const auto& change) { states += change.newValue.toBool(); });
    DocumentError error;
    for (int take = 0; take < 2; ++take) {
        ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        EXPECT_TRUE(document.corvinaEngine()->corvinaConfiguration().isRecording());
        play(0.5);
        ASSERT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    }
    // Two takes, each with one change to on and one to off.
    EXPECT_EQ(states, (QList<bool> {true, false, true, false}));
    ASSERT_EQ(files().size(), 2);
    // Both takes can fall into the same second, and then the later one gets a " 2" instead of
    // replacing the first.
    const QRegularExpression name(R"(^Untitled Concert \d{4}-\d\d-\d\d \d\d\.\d\d\.\d\d( 2)?\.aif$)");
    for (const auto& file : files()) {
        EXPECT_TRUE(name.match(file).hasMatch()) << file.toStdString();
        // The key that press() holds is 69, the A of 440 Hz.
        EXPECT_NEAR(measureSound((folder + '/' + file).toStdString()).frequency, 440, 5);
    }
}

// As when a sound engineer has asked for the instruments on other outputs.
TEST_F(Recording, saysThatItStaysSilentIfEverythingPlaysOnOtherOutputs)
{
    const auto piano = addSampler(patch);
    const auto organ = addSampler(patch);
    // The rows build on each other. The piano moves to output 1 while the organ is still heard, so
    // there is no message; then the organ leaves too and there is one. At -1 the organ is still
    // not recorded, and in the last row the piano's return to output 0 is enough.
    for (const auto& [instrument, output, numProblems] :
        {std::tuple {piano, 1, 0}, std::tuple {organ, 1, 1}, std::tuple {organ, -1, 1}, std::tuple {piano, 0, 0}}) {
        ASSERT_TRUE(instrument->setOutputIndexIsBus(output, false));
        problems.clear();
        ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(nullptr, nullptr));
        EXPECT_EQ(problems.size(), numProblems) << output;
        ASSERT_TRUE(controller.stopRecordingOutErrorFromMapping(nullptr, nullptr));
    }
}

// Of the concert's name, without its extension.
TEST_F(Recording, hasANameThatUSBSticksAccept)
{
    DocumentError error;
    document.setFilePath("/tours/Tour 2.5: Berlin?.concert");
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    play(0.2);
    ASSERT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    ASSERT_EQ(files().size(), 1);
    // Only the last extension is cut, so "2.5" keeps its dot, while the colon and the question
    // mark become underlines. The 2 at the end begins the year.
    EXPECT_TRUE(files().first().startsWith("Tour 2.5_ Berlin_ 2")) << files().first().toStdString();
}

// Somebody else may have put them there.
TEST_F(Recording, passesOverLinksThatLeadNowhere)
{
    // One link for each of the next 600 seconds, so the name is taken whenever the recording
    // starts. A check that follows links finds no file there and takes the name for free.
    for (int second = 0; second < 600; ++second)
        QFile::link("/nowhere",
            folder
                + QDateTime::currentDateTime().addSecs(second).toString(
                    "/'Untitled Concert' yyyy-MM-dd hh.mm.ss.'aif'"));
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    play(0.2);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
}

TEST_F(Recording, saysWhatIsMissing)
{
    DocumentError error;
    // The stage has no such output. The setting is removed again below, so that the second failure
    // can only come from the folder.
    UserSettings::standard().setValue(17, "recordingOutputIndex");
    EXPECT_FALSE(controller.startRecordingOutErrorFromMapping(&error, nullptr));
    EXPECT_TRUE(error.message.contains("output")) << error.message.toStdString();
    UserSettings::standard().remove("recordingOutputIndex");

    QDir(folder).removeRecursively();
    std::ofstream(folder.toStdString()) << "no folder, and none for the home folder in it";
    EXPECT_FALSE(controller.startRecordingOutErrorFromMapping(&error, nullptr));
    // The message has to name the folder the user chose, not the home folder that was tried as
    // well.
    EXPECT_TRUE(error.message.contains(folder)) << error.message.toStdString();
    EXPECT_FALSE(controller.isRecording());
}

TEST_F(Recording, beginsAtHomeWhenTheDiskOfItsFolderIsAway)
{
    const EnvironmentVariable otherHome("HOME", Stage::folder.path() / "home");
    QDir(folder).removeRecursively();
    DocumentError error;
    // A start that fails because of the output, although the folder is missing too. It must not
    // leave a message about going home, which is why exactly one is expected after the second
    // start.
    UserSettings::standard().setValue(17, "recordingOutputIndex");
    EXPECT_FALSE(controller.startRecordingOutErrorFromMapping(&error, nullptr));
    UserSettings::standard().remove("recordingOutputIndex");
    EXPECT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    EXPECT_TRUE(eventually([&] { return !problems.isEmpty(); }));
    EXPECT_EQ(problems.size(), 1) << "none tells of a recording that has not begun";
    pass(1);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    EXPECT_GT(numFramesIn(QDir::homePath() + "/Music/Corvina"), kRate / 2);
    EXPECT_FALSE(QFileInfo::exists(folder)) << "the place for its disk stays free";
}

TEST_F(Recording, beginsAtHomeWhenItsFolderTakesNoFile)
{
    const EnvironmentVariable otherHome("HOME", Stage::folder.path() / "home");
    if (!mountSmallDisk())
        GTEST_SKIP();
    // The full disk has to come first, as nothing more can be written once it is read-only; the
    // file that filled it then stays for the second round.
    for (const bool isReadOnly : {false, true}) {
        SCOPED_TRACE(isReadOnly ? "read-only" : "full");
        if (isReadOnly)
            ASSERT_EQ(::mount("", folder.toUtf8(), "", MS_REMOUNT | MS_RDONLY, nullptr), 0);
        else
            std::ofstream((folder + "/others").toStdString()) << std::string(48 << 20, 'x');
        DocumentError error;
        ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        // Takes the messages out at each look, which also leaves the list empty for the next
        // round.
        EXPECT_TRUE(eventually([&] { return std::exchange(problems, {}).size() == 1; }));
        EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        // The failed attempt leaves no empty recording behind on the disk.
        EXPECT_EQ(files(), QStringList("others"));
    }
    // One file from each round.
    EXPECT_EQ(QDir(QDir::homePath() + "/Music/Corvina").entryList(QDir::Files).size(), 2);
}

// Others can write into the folder above it.
TEST_F(Recording, staysClosedWhenAMoreOpenFolderHasTakenThePlaceOfTheChosenOne)
{
    const EnvironmentVariable home("HOME", Stage::folder.path() / "home");
    const fs::path shared = Stage::folder.path() / "band", closed = shared / "Ann", takes = closed / "Takes";
    fs::create_directories(takes);
    // Anyone may rename or replace what lies in these two, which is how another folder can come to
    // stand where the chosen one was.
    for (const auto& open : {Stage::folder.path(), shared})
        fs::permissions(open, fs::perms(0777));
    fs::permissions(closed, fs::perms(0700));
    // Tells whether the take went into the chosen folder. Starting and stopping must succeed
    // either way, because a refused folder sends the recording home.
    const auto record = [&] {
        DocumentError error;
        const auto count = [](const fs::path& folder) { return QDir(QString::fromStdString(folder)).count(); };
        const auto before = count(takes);
        EXPECT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        play(0.2);
        EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
        return count(takes) > before;
    };
    // Choosing the folder also records how closed it is at that moment, which later takes are
    // measured against.
    WsPreferences::setAudioRecordingsFolder(QString::fromStdString(takes));
    EXPECT_TRUE(record());

    const auto exchange = [&](int permissions) {
        // Moves the old folder aside under a name made from the new permissions, which differ from
        // call to call, and builds another at the same path.
        fs::rename(closed, shared / std::to_string(permissions));
        fs::create_directories(takes);
        fs::permissions(closed, fs::perms(permissions));
        return record();
    };
    EXPECT_TRUE(exchange(0700)) << "it is as closed";
    EXPECT_TRUE(problems.isEmpty());
    EXPECT_FALSE(exchange(0755));
    // Trying again does not count as consent: the folder is refused a second time, with a second
    // message.
    EXPECT_FALSE(record());
    EXPECT_TRUE(eventually([&] { return problems.size() == 2; }));
    // The same path as before, but choosing it anew accepts the folder as it is now.
    WsPreferences::setAudioRecordingsFolder(QString::fromStdString(takes));
    EXPECT_TRUE(record()) << "the user has agreed";
    EXPECT_TRUE(exchange(0777)) << "nobody can write into the folder of the recordings itself";
    fs::permissions(takes, fs::perms(0777));
    EXPECT_TRUE(record()) << "the user has opened it";
    EXPECT_EQ(problems.size(), 2);
}

TEST_F(Recording, leavesThatOfAnotherConcertAlone)
{
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    {
        // A second controller plays the part of another concert; the engine can make only one
        // recording at a time.
        WsMixerModelController other(document);
        EXPECT_FALSE(other.startRecordingOutErrorFromMapping(&error, nullptr));
        EXPECT_EQ(error.message, "Another concert is being recorded.");
    }
    play(0.2);
    // The refused start has made no file, and the first recording goes on.
    EXPECT_EQ(files().size(), 1);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
}

// An evening is longer than a file can be.
TEST_F(Recording, continuesInAnotherFileWhenOneIsFull)
{
    // Without this, the signal sent for a file over the limit would end the process; ignored, it
    // lets the write fail with an error that the recorder can act on.
    const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
    rlimit before {};
    getrlimit(RLIMIT_FSIZE, &before);
    // Two seconds at 6 bytes a frame. The hard limit stays as it was, since a user without rights
    // could not raise it again afterwards.
    const rlimit twoSeconds {2 * 6 * uint64_t(kRate), before.rlim_max};
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    setrlimit(RLIMIT_FSIZE, &twoSeconds);
    for (int seconds = 0; files().size() < 3 && seconds < 60; ++seconds)
        pass(1);
    // The limit holds for every file the process writes, so it is lifted before the checks,
    // whatever the loop has found.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, ignored);
    EXPECT_GE(files().size(), 3);
    EXPECT_TRUE(controller.isRecording());
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    EXPECT_GT(measureSound((folder + '/' + files().first()).toStdString()).frames, kRate);
}

TEST_F(Recording, continuesInAnotherFileWhenSomebodyDeletesIt)
{
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    pass(1);
    ASSERT_TRUE(QFile::remove(folder + '/' + files().value(0)));
    for (int seconds = 0; problems.isEmpty() && seconds < 60; ++seconds)
        pass(1);
    EXPECT_EQ(problems, QStringList("The file of the recording has been deleted."));
    EXPECT_TRUE(controller.isRecording());
    // The deleted file is gone, so the one that is counted is its successor.
    EXPECT_EQ(files().size(), 1);

    ASSERT_TRUE(QDir(folder).removeRecursively());
    // Now the successor and the home folder are gone as well, so nothing is left to finish, and
    // stopping reports the failure.
    EXPECT_FALSE(controller.stopRecordingOutErrorFromMapping(&error, nullptr));
    EXPECT_EQ(error.message, problems.value(0));
}

TEST_F(Recording, continuesInAnotherFileWhenAFullDiskHasRoomAgain)
{
    if (!mountSmallDisk())
        GTEST_SKIP();
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    // In the first round the recording must go on by itself once there is room. In the second the
    // test does not wait for that, so the stop can meet a recording that is still waiting.
    for (const size_t numFiles : {1, 2}) {
        pass(1);
        fillDisk();
        EXPECT_EQ(problems.size(), qsizetype(numFiles));
        ASSERT_TRUE(QFile::remove(folder + "/others"));
        if (numFiles == 1)
            EXPECT_TRUE(eventually([] { return PnRecordIsOn(); }));
    }
    EXPECT_EQ(files().size(), 2);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    // A recording that was stopped while it waited must not come back when it finds room.
    EXPECT_TRUE(staysTrue([] { return !PnRecordIsOn(); }, std::chrono::seconds(2))) << "the user has ended it";
    // A plain umount refuses while any file on the disk is open, so success shows that the
    // recorder has let go of it.
    EXPECT_EQ(::umount(folder.toUtf8()), 0) << "its disk can be removed";
}

TEST_F(Recording, continuesAtHomeWhenItsDiskIsFull)
{
    if (!mountSmallDisk())
        GTEST_SKIP();
    // As much as the whole disk holds, so the write ends only when nothing is free, while the
    // other home folder has room.
    expectToContinueAtHomeAfter(
        [this] { std::ofstream((folder + "/others").toStdString()) << std::string(48 << 20, 'x'); });
}

TEST_F(Recording, continuesAtHomeWhenSomebodyDeletesItsFolder)
{
    expectToContinueAtHomeAfter([this] { QDir(folder).removeRecursively(); });
}

TEST_F(Recording, continuesAtHomeWhenItsDiskComesLoose)
{
    // mountDisk() does not do this itself, and the loop needs only one private view for both of
    // its disks.
    if (!makePrivateMounts())
        GTEST_SKIP();
    for (const bool isReadOnly : {false, true}) {  // as the kernel makes some of them
        SCOPED_TRACE(isReadOnly);
        if (!mountDisk(Stage::folder.path() / "disk"))
            GTEST_SKIP();
        expectToContinueAtHomeAfter([&] {
            uint32_t withoutWriting = 2;
            // The ioctl needs an open file on the disk it shuts down. It is closed at the end of
            // the function, so it does not hold the disk afterwards.
            const Descriptor disk(::open(folder.toUtf8(), O_RDONLY | O_CLOEXEC));
            if (isReadOnly)
                QProcess::execute("mount", {"-o", "remount,abort", folder});
            else
                EXPECT_EQ(::ioctl(disk.get(), EXT4_IOC_SHUTDOWN, &withoutWriting), 0);
        });
        ::umount2(folder.toUtf8(), MNT_DETACH);
    }
}

// Without a journal, the kernel goes on taking what is written.
TEST_F(Recording, continuesAtHomeWhenAStickIsPulled)
{
    // Comes before the server, so that whatever the server mounts is already within the private
    // view.
    const bool canMount = makePrivateMounts();
    const HangingServer server(Stage::folder);
    // The image of the stick lies on the server, so ending the server takes the medium away
    // beneath a file system that is still mounted.
    if (!canMount || !server.isThere || !mountDisk(fs::path(server.path) / "stick", {"-O", "^has_journal"}))
        GTEST_SKIP() << "nothing can be mounted here";
    expectToContinueAtHomeAfter([&] { server.end(); });
}

TEST_F(Recording, continuesAtHomeWhenItsDiskHangs)
{
    const HangingServer server(Stage::folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    WsPreferences::setAudioRecordingsFolder(QString::fromStdString(server.path));
    expectToContinueAtHomeAfter([&] { server.hang(); });

    DocumentError error;
    // The disk still hangs here, so a start that touched it directly would not return.
    EXPECT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << "the window does not wait for it";
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    server.answer();
    // More than 20 seconds of sound arrive on the disk after it answers, so the writes that hung
    // were kept and not dropped.
    EXPECT_TRUE(eventually([&] { return numFramesIn(QString::fromStdString(server.path)) > 20 * kRate; }))
        << "what waited for it is there";
}

// As one that still answers what only reads.
TEST_F(Recording, doesNotHoldUpTheWindowWhenItsDiskSeemsToAnswer)
{
    const HangingServer server(Stage::folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    WsPreferences::setAudioRecordingsFolder(QString::fromStdString(server.path));
    server.hangUnnoticed();
    // Has to succeed at once; that the disk does not take the file is found out only later, and
    // told by a message.
    EXPECT_TRUE(controller.startRecordingOutErrorFromMapping(nullptr, nullptr));
    EXPECT_TRUE(eventually([&] { return problems.size() == 1; })) << "it goes elsewhere";
    server.answer();
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(nullptr, nullptr));
}

TEST_F(Recording, leavesRoomToSaveTheConcertOnItsDisk)
{
    if (!mountSmallDisk())
        GTEST_SKIP();
    const std::filesystem::path disk = folder.toStdString();
    // Leaves 6 MB of 48. The recording has to pause while more than 4 MB are still free, so it may
    // use less than 2 MB of them.
    std::ofstream(disk / "others") << std::string(42 << 20, 'x');
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    ASSERT_TRUE(eventually([] { return !PnRecordIsOn(); }, [&] { pass(1); }));
    // The home folder is on the same disk, so going there is no way out and the recording can only
    // wait.
    EXPECT_EQ(problems, QStringList("The recording waits, because the disk is full."));
    EXPECT_GT(std::filesystem::space(disk).available, 4 << 20);
}

TEST_F(Recording, continuesInAnotherFolderThatIsChosenWhenTheDiskIsFull)
{
    if (!mountSmallDisk())
        GTEST_SKIP();
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    pass(1);
    fillDisk();
    // Works because a waiting recording keeps no file open on the disk.
    EXPECT_EQ(::umount(folder.toUtf8()), 0) << "its disk can be removed";
    ASSERT_TRUE(QDir(folder).removeRecursively()) << "as its place is then";
    // With a plain file in the way, neither the folder nor the home folder inside it can be made,
    // so the recording has to go on waiting.
    std::ofstream(folder.toStdString()) << "no place for the home folder";
    EXPECT_TRUE(staysTrue([&] { return controller.isRecording(); }, std::chrono::seconds(2)));
    const auto next = folder + " 2";
    QDir().mkpath(next);
    WsPreferences::setAudioRecordingsFolder(next);
    // Choosing a folder is enough to go on; nobody presses record again.
    EXPECT_TRUE(eventually([] { return PnRecordIsOn(); }));
    EXPECT_EQ(QDir(next).entryList(QDir::Files).size(), 1);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
}

TEST_F(Recording, leavesThatOfAnotherConcertAloneWhileItWaitsForRoom)
{
    if (!mountSmallDisk())
        GTEST_SKIP();
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    pass(1);
    fillDisk();
    // Uncovers the folder beneath the full disk, so that the other controller has room to record
    // there.
    EXPECT_EQ(::umount(folder.toUtf8()), 0);
    WsMixerModelController other(document);
    ASSERT_TRUE(other.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    // The first controller still counts as recording but has no file. Its stop must end only its
    // own waiting and not touch the engine, which now works for the other.
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    EXPECT_TRUE(PnRecordIsOn());
    EXPECT_TRUE(other.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
}

TEST_F(Recording, staysWholeWhenItsFolderIsRenamed)
{
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    pass(1);
    // Read before the renaming, since files() looks only at the old path.
    const QString name = files().value(0), next = folder + " 2027";
    ASSERT_TRUE(QDir().rename(folder, next));
    pass(1);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    // Nearly all of the two seconds, one before and one after the renaming, are in the same file.
    EXPECT_GT(measureSound((next + '/' + name).toStdString()).frames, 1.5 * kRate);
}

TEST_F(Recording, staysOnWhileItsFilesFollowOneAnother)
{
    auto& framesPerFile = PnRuntime::shared().recorder.framesPerFile;
    // One second per file. The recorder is shared by the whole process, so the old value is put
    // back below; until then only EXPECT is used, as an ASSERT could leave the test before that.
    const auto before = std::exchange(framesPerFile, int32_t(kRate));
    QList<bool> states;
    const auto observation =
        controller.observe("recording", [&](const auto& change) { states += change.newValue.toBool(); });
    DocumentError error;
    EXPECT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    for (int seconds = 0; files().size() < 3 && seconds < 60; ++seconds)
        pass(1);
    EXPECT_TRUE(controller.stopRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    framesPerFile = before;
    EXPECT_GE(files().size(), 3);
    // One change to on and one to off, although at least three files were written: going from file
    // to file must not show in the button.
    EXPECT_EQ(states, (QList<bool> {true, false}));
}

TEST_F(Recording, endsByItsMenuItemWhileTheStageIsLaidOut)
{
    document.showWindows();
    auto& window = *document.mainWindowController();
    DocumentError error;
    ASSERT_TRUE(controller.startRecordingOutErrorFromMapping(&error, nullptr)) << error.message.toStdString();
    play(0.2);
    window.setWindowMode(WsWindowMode::Layout);
    QAction item;
    // The item has to be available in the layout mode as well, or a recording could not be ended
    // from there.
    EXPECT_TRUE(window.validate("toggleRecording", item));
    window.toggleRecording(&item);
    EXPECT_FALSE(controller.isRecording());

    EXPECT_TRUE(window.validate("togglePlayStop", item));
    window.togglePlayStop(&item);
    // Starting to play is likewise possible while the stage is laid out.
    EXPECT_TRUE(document.sequencerIsPlaying());
}

}  // namespace
