/*
 * Checks that settings written through `UserSettings` reach a file and come back from it, and that
 * engine code on another thread reaches the standard ones. The `SettingsTest` cases work on one
 * path in a temporary folder, and `open()` makes a new object on it, so a second `open()` shows
 * what the file holds rather than what the first object remembers. Changes get to the file either
 * by `synchronize()` or by sending posted events and then waiting for the global thread pool. A
 * replacement for `fsync` records whether the main thread had to wait for the disk.
 */
#include <gtest/gtest.h>

#include <sys/syscall.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QThreadPool>
#include <atomic>
#include <thread>

#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/base/Notices.h"
#include "platform/base/Settings.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

// Atomic because the `fsync` below may run on a pool thread while the test reads or clears it.
std::atomic<bool> mainThreadHasWaited = false;

}  // namespace

// Stands in for that of the system: it returns when the disk has the file, which can take seconds.
extern "C" int fsync(int file)
{
    // On Linux the first thread of a process has the process id as its thread id, so this holds
    // for the main thread alone.
    if (gettid() == getpid())
        mainThreadHasWaited = true;
    // Asks the kernel directly, as a call of `fsync` by name would end up in this function again.
    return int(syscall(SYS_fsync, file));
}

namespace {

struct SettingsTest : testing::Test {
    // Gives an independent object on the same file, which is how the tests play a later start or a
    // second program.
    std::shared_ptr<UserSettings> open()
    {
        const auto settings = std::make_shared<UserSettings>();
        settings->open(path);
        return settings;
    }
    QTemporaryDir folder;
    // Initialised from `folder`, so it has to be declared after it. The directory `new` does not
    // exist at first, so the first save must create it.
    QString path = folder.filePath("new/settings.plist");
};

TEST_F(SettingsTest, whatTheUserChoseHoldsOverDefaultsAndIsStillThereLater)
{
    const QVariantMap recent {{"2", QVariantList {"~/a.cst", "~/b.cst"}}};
    auto settings = open();
    settings->registerDefaults({{"delay", 1}, {"name", "base"}});
    // The later registration wins: `name` goes from base to model.
    settings->registerDefaults({{"name", "model"}});
    settings->setValue(0.5, "delay");
    settings->setValue(recent, "recent");
    // The length is given because the text would otherwise end at its zero byte. 0xFF is not valid
    // UTF-8, so the value survives only if it is stored as bytes and not as text.
    settings->setValue(QByteArray("\0\xFF", 2), "bytes");
    EXPECT_EQ(settings->stringForKey("name"), "model");
    // Events first, then the pool: work that a posted event starts would not be in the pool yet if
    // the order were reversed, and the file would be examined too early.
    QCoreApplication::sendPostedEvents();

    QThreadPool::globalInstance()->waitForDone();
    EXPECT_FALSE(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther)) << "they hold a secret";
    settings = open();
    // Defaults live in the object, so the new one needs them again. The stored 0.5 must win over
    // this 1.
    settings->registerDefaults({{"delay", 1}});
    EXPECT_EQ(settings->value("delay"), 0.5);
    EXPECT_EQ(settings->value("recent"), QVariant(recent));
    EXPECT_EQ(settings->value("bytes"), QByteArray("\0\xFF", 2));
    EXPECT_FALSE(settings->value("name").isValid()) << "defaults are not stored";
    // With the stored 0.5 gone, the default 1 shows through. The object opened at the end has no
    // defaults, so there the key must have no value at all.
    settings->remove("delay");
    EXPECT_EQ(settings->value("delay"), 1);
    settings->synchronize();
    EXPECT_FALSE(open()->value("delay").isValid());
}

// As on two computers with the same home folder.
TEST_F(SettingsTest, twoProgramsChangeDifferentValues)
{
    const auto first = open();
    first->setValue(1, "both");
    first->setValue(1, "removed");
    first->synchronize();
    const auto second = open();
    second->setValue(2, "second");
    second->setValue(2, "both");
    second->remove("removed");
    second->synchronize();
    // `first` still remembers both = 1 and removed = 1 from before `second` saved. Its save may
    // therefore write just what it changed since, here `first`, into what the file now holds.
    // Writing all it knows would turn `both` back from 2 to 1 and bring `removed` back.
    first->setValue(1, "first");
    first->synchronize();
    const auto next = open();
    EXPECT_EQ(next->value("first"), 1);
    EXPECT_EQ(next->value("second"), 2);
    EXPECT_EQ(next->value("both"), 2);
    EXPECT_FALSE(next->value("removed").isValid());
}

TEST_F(SettingsTest, aChangeReachesTheFileWhileTheMainThreadGoesOn)
{
    const auto settings = open();
    // Cleared after opening, so that only the changes and their saves count.
    mainThreadHasWaited = false;
    // Sending events in each round lets a save start while later changes are still being made.
    // Whatever the saves overlap with, the last value, 99, must be the one that stays in the file.
    for (int change = 0; change < 100; ++change) {
        settings->setValue(change, "change");
        QCoreApplication::sendPostedEvents();
    }
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_FALSE(mainThreadHasWaited);
    EXPECT_EQ(open()->value("change"), 99);
}

TEST_F(SettingsTest, typedReadsTakeOneKindForAnother)
{
    const auto settings = open();
    struct Case {
        QVariant value;
        bool asBool;
        int asInt;
        double asDouble;
        QString asText;
    };
    for (const auto& [value, asBool, asInt, asDouble, asText] : {
             // The text NO reads as false although it is not empty. 2.9 is cut to 2, not rounded
             // to 3, and true has the text 1. A list and an invalid value read as false, zero and
             // empty text.
             Case {"NO", false, 0, 0, "NO"},
             Case {"12", true, 12, 12, "12"},
             Case {2.9, true, 2, 2.9, "2.9"},
             Case {true, true, 1, 1, "1"},
             Case {QVariantList {1}, false, 0, 0, ""},
             Case {QVariant(), false, 0, 0, ""},
         }) {
        settings->setValue(value, "key");
        EXPECT_EQ(settings->boolForKey("key"), asBool);
        EXPECT_EQ(settings->intForKey("key"), asInt);
        EXPECT_EQ(settings->doubleForKey("key"), asDouble);
        EXPECT_EQ(settings->stringForKey("key"), asText);
    }
}

TEST_F(SettingsTest, findsKeysByTheirBeginning)
{
    const auto settings = open();
    settings->registerDefaults({{"dontWarn_default", true}});
    for (const auto* key : {"dontWarn", "dontWarn_b", "dontWarn_a", "dontX", "dont"})
        settings->setValue(true, key);
    // The result is sorted, though b was set before a. `dontWarn` lacks the underscore, and
    // `dontWarn_default` is left out because it is just a registered default.
    EXPECT_EQ(settings->keysWithPrefix("dontWarn_"), (QStringList {"dontWarn_a", "dontWarn_b"}));
}

TEST_F(SettingsTest, aValueThatNoFileHoldsIsRefusedAndADamagedFileIsKept)
{
    const ExpectedRefusal refusal("canBeStored");
    LogCapture log;
    auto settings = open();
    settings->setValue(1, "good");
    // A reference to an object has no form in the file. Its refusal must concern this value alone,
    // so `good`, set before it, is still saved.
    settings->setValue(QVariant::fromValue(ObjectRef(std::make_shared<Object>())), "bad");
    settings->synchronize();
    EXPECT_EQ(open()->value("good"), 1);

    // Opening for writing empties the file, so the settings in it are replaced by text that cannot
    // be read as settings. The next object starts without values but can save again, and the
    // unreadable file stays beside the new one under another name.
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("not a list");
    file.close();
    settings = open();
    EXPECT_FALSE(settings->value("good").isValid());
    settings->setValue(2, "good");
    settings->synchronize();
    EXPECT_EQ(open()->value("good"), 2);
    EXPECT_TRUE(QFile::exists(path + ".damaged"));
}

TEST_F(SettingsTest, tellOnceWhenTheyCannotBeKept)
{
    const LogCapture log;
    const auto settings = open();
    int told = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        UserSettings::notSavedNotification, settings.get(), [&] { ++told; });
    // Returns whether the save worked. Events are sent before returning, so that a notice that was
    // posted is counted in `told`.
    const auto change = [&](const char* key) {
        settings->setValue(1, key);
        settings->synchronize();
        QCoreApplication::sendPostedEvents();
        return settings->problem().isEmpty();
    };
    // A plain file where the folder should be stops even root, whom missing permissions would not
    // stop.
    const auto place = QFileInfo(path).path();
    QFile(place).open(QFile::WriteOnly);  // in the place of the folder
    EXPECT_FALSE(change("a"));
    EXPECT_FALSE(change("b"));
    EXPECT_EQ(told, 1);
    QFile::remove(place);
    // A save that works ends the trouble, so the next failure is told again: two failures in a row
    // gave one notice, the one after this success makes it two.
    EXPECT_TRUE(change("c"));
    QFile::remove(path);
    // A directory under the name of the settings file makes the save fail at the file itself, not
    // at its folder.
    QDir().mkpath(path);
    EXPECT_FALSE(change("d"));
    EXPECT_EQ(told, 2);
}

TEST_F(SettingsTest, aFailedSaveIsTriedAgainWhenTheProgramEnds)
{
    const LogCapture log;
    const auto settings = open();
    const auto place = QFileInfo(path).path();
    QFile(place).open(QFile::WriteOnly);  // in the place of the folder
    settings->setValue(1, "a");
    settings->synchronize();
    EXPECT_FALSE(settings->problem().isEmpty());
    QFile::remove(place);
    // Nothing was set since the failure, so this writes the value only if the failed save left it
    // marked as unsaved.
    settings->synchronize();
    EXPECT_TRUE(settings->problem().isEmpty());
    EXPECT_EQ(open()->value("a"), 1);
}

TEST(EngineServices, engineCodeReachesSettingsMainThreadAndNotifications)
{
    static constexpr NotificationName<int> deviceListChanged {"DeviceListChanged"};
    installEngineServices();
    QStringList told;
    const auto main = std::this_thread::get_id();
    const auto tell = [&](const QString& text) {
        // The callbacks have to arrive on the main thread, which is also why `told` needs no lock.
        EXPECT_EQ(std::this_thread::get_id(), main);
        told.append(text);
    };
    // The address of `told` serves as the identity of the sender: `post()` below passes the same
    // one.
    const Observation observations[] = {
        UserSettings::standard().observe("devices", [&](const auto&) { tell("setting"); }),
        NotificationCenter::defaultCenter().addObserver(deviceListChanged, NotificationSender::engineObject(&told),
            [&](int count) { tell("notice " + QString::number(count)); }),
    };
    // The main thread is blocked in `join()` and sends no events, so the three calls must return
    // without its help. The new value can be read at once; the callbacks come with
    // `sendPostedEvents()`, in the order in which the thread caused them.
    std::thread([&] {
        settings::setValue("devices", Setting::Dictionary {{"output", "Null"}});
        notices::post(deviceListChanged, &told, 3);
        callOnMainThread([&] { tell("call"); });
    }).join();
    EXPECT_EQ(settings::value("devices")["output"].toString(), "Null");
    QCoreApplication::sendPostedEvents();
    EXPECT_EQ(told, (QStringList {"setting", "notice 3", "call"}));
}

}  // namespace
