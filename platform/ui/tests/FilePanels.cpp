/*
 * Runs the real panels for opening and saving and checks the paths they return, the messages they
 * show and how they treat the file system. The functions that ask block until their panel closes,
 * so a test first queues a timer, which fires in the panel's own event loop, finds the panel as
 * the active modal widget, fills it in and closes it. Temporary folders hold the files, and
 * AlertAnswer answers the alerts and keeps their texts. Two tests mount file systems and pass or
 * are skipped where that is not possible.
 */
#include "platform/ui/FilePanels.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QTimer>
#include <filesystem>
#include <fstream>

#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/OpenedItems.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/FileDialogs.h"

namespace {

TEST(FilePanels, saveUnderTheWholeNameWithQuotationMarks)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Pad");
    // This has to be queued before the panel is asked for, as the call below returns when the
    // panel has closed.
    QTimer::singleShot(0, qApp, [] {
        auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        panel->findChild<QLineEdit*>("fileNameEdit")->setText("Tom's \"Big\" Pad 2.5");
        panel->accept();
    });
    // The ".5" does not count as an extension, so "cst" is added after it.
    EXPECT_EQ(askWhereToSaveFile(nullptr, "Save", path, "Settings", "cst"),
        QString::fromStdString(folder.path() / "Tom's \"Big\" Pad 2.5.cst"));
}

TEST(FilePanels, saveBesideAFolderOfTheSameName)
{
    const TemporaryFolder folder;
    // The typed name "Gig" matches this folder, while the file to be saved is "Gig.cst". The panel
    // must return the file and not enter the folder.
    std::filesystem::create_directory(folder.path() / "Gig");
    QTimer::singleShot(0, qApp, [] {
        auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        panel->findChild<QLineEdit*>("fileNameEdit")->setText("Gig");
        const auto* save = panel->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save);
        EXPECT_TRUE(eventually([&] {
            QApplication::processEvents();
            return save->isEnabled();
        }));
        panel->accept();
        // If accepting did not close the panel, this ends its event loop, and the test fails
        // instead of hanging.
        if (panel->isVisible())
            panel->reject();
    });
    const auto path = QString::fromStdString(folder.path() / "Pad.cst");
    EXPECT_EQ(askWhereToSaveFile(nullptr, "Save", path, "Settings", "cst"),
        QString::fromStdString(folder.path() / "Gig.cst"));
}

// Somebody else could keep it closed, and the window would stand still.
TEST(FilePanels, openNoFileToFindItsIcon)
{
    const TemporaryFolder folder;
    // The name has no extension, so its kind as a PDF could be found out just by reading the
    // content.
    folder.write("notes", "%PDF-1.4");
    const auto path = QString::fromStdString(folder.path());
    OpenedItems opened(folder.path());
    const auto expectTypesByName = [&](QFileDialog* dialog) {
        ASSERT_TRUE(dialog);
        const auto* files = dialog->findChild<QFileSystemModel*>();
        // A type that is filled in shows that the model has dealt with the file; looking earlier
        // at what was opened would prove nothing.
        EXPECT_TRUE(eventually([&] { return !files->type(files->index(path + "/notes")).isEmpty(); }));
        EXPECT_FALSE(opened.take().contains("notes")) << dialog->windowTitle().toStdString();
        dialog->reject();
    };
    // Queues the check and then asks, so that one check serves both panels that block. The dialog
    // opened further down does not block and is checked directly.
    const auto run = [&](const auto& ask) {
        QTimer::singleShot(
            0, qApp, [&] { expectTypesByName(qobject_cast<QFileDialog*>(QApplication::activeModalWidget())); });
        ask();
    };
    run([&] { askWhereToSaveFile(nullptr, "Save", path + "/Pad", "Settings", "cst"); });
    run([&] { fileDialogs::askForFile(nullptr, "Open", path); });
    const QPointer dialog = new QFileDialog(nullptr, "Load", path);
    fileDialogs::open(dialog);
    expectTypesByName(dialog);
    // Waits until the dialog has deleted itself, so that the last check also covers what happens
    // while it closes.
    EXPECT_TRUE(eventually([&] { return !dialog; }));
    EXPECT_FALSE(opened.take().contains("notes")) << "when it was closed";
}

TEST(FilePanels, keepRoomForTheFilesWhenTheOptionsGrow)
{
    const TemporaryFolder folder;
    QWidget options;
    options.setFixedHeight(20);
    QTimer::singleShot(0, qApp, [&] {
        auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        // Half the panel's height is far more than the 20 pixels the options had at first, so the
        // panel has to make room while it is open.
        const int height = panel->height() / 2;
        options.setFixedHeight(height);
        const auto* files = panel->findChild<QWidget*>("splitter");
        // The new layout comes with later events. It is done when the lower edge of the options
        // lies within the panel.
        EXPECT_TRUE(eventually([&] {
            QApplication::processEvents();
            return options.y() + height < panel->height();
        }));
        EXPECT_GE(files->height(), 200);
        panel->reject();
    });
    const auto path = QString::fromStdString(folder.path() / "Show.concert");
    askWhereToSavePackage("Save", path, {"concert", "Concert", "Concerts", {}}, {.view = &options});
}

// Neither the panels nor the libraries show files whose names begin with a dot.
TEST(FilePanels, saveNothingWhereTheUserCannotFindItAgain)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / ".38 Special.patch");
    // Answers the alert about the name, which would otherwise wait for a user.
    const AlertAnswer answer("OK");
    QTimer::singleShot(0, qApp, [] {
        auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        auto& name = *panel->findChild<QLineEdit*>("fileNameEdit");
        // The suggested name has already lost its dot; the one typed next brings it back.
        EXPECT_EQ(name.text(), "38 Special.patch");
        name.setText(".38 Special");
        panel->accept();
        // A refused name leaves the panel open, so the test has to reject it. That is why the path
        // returned is empty.
        EXPECT_TRUE(panel->isVisible());
        panel->reject();
    });
    EXPECT_EQ(askWhereToSavePackage("Export", path, {"patch", "Patch", "Patches", {}}), "");
    EXPECT_EQ(answer.messages(), QStringList("A name cannot begin with a dot."));
}

TEST(FilePanels, tellWhyANameIsNotPossibleAndStayOpen)
{
    const TemporaryFolder folder;
    // A folder whose name looks like a settings file; "Bass.cst/Pad" below tries to save inside
    // it.
    std::filesystem::create_directory(folder.path() / "Bass.cst");
    const auto path = QString::fromStdString(folder.path() / "Pad.cst");
    const AlertAnswer answer("OK");
    QTimer::singleShot(0, qApp, [] {
        auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        // The 130 letters take two bytes each in UTF-8, 260 in all, more than the 255 that common
        // Linux file systems allow for a name. The empty and the blank name are refused without a
        // message, so five names give three messages.
        for (const auto& name :
            {QString("AC/DC"), QString("ü").repeated(130), QString("Bass.cst/Pad"), QString(), QString("  ")}) {
            panel->findChild<QLineEdit*>("fileNameEdit")->setText(name);
            panel->accept();
            EXPECT_TRUE(panel->isVisible());
        }
        panel->reject();
    });
    EXPECT_EQ(askWhereToSaveFile(nullptr, "Save", path, "Settings", "cst"), "");
    // Stops the test here if a message is missing, as the lines below index the list.
    ASSERT_EQ(answer.messages().size(), 3);
    // "AC/DC" is read as a file "DC" in a folder "AC", so the message names the folder that does
    // not exist.
    EXPECT_TRUE(answer.messages()[0].contains(QString::fromStdString(folder.path() / "AC")));
    EXPECT_EQ(answer.messages()[1], "This name is too long.");
    EXPECT_EQ(answer.messages()[2], "\"Bass.cst\" is not a folder to save in.");
}

// Qt would call it "Open", as packages are folders.
TEST(FilePanels, theButtonSaysWhatIsDoneWithAPackageThatIsThere)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Pad.patch";
    std::filesystem::create_directory(path);
    const auto expectButton = [](const QString& action) {
        // The action is captured by value, because the timer fires after expectButton() has
        // returned.
        QTimer::singleShot(0, qApp, [action] {
            auto* panel = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(panel);
            panel->findChild<QLineEdit*>("fileNameEdit")->setText("Pad.patch");
            // The label follows the typed name only after some events, so it is read until it
            // matches.
            EXPECT_TRUE(eventually([&] {
                QApplication::processEvents();
                return panel->labelText(QFileDialog::Accept) == action;
            }));
            panel->reject();
        });
    };
    const PackageType type {"patch", "Patch", "Patches", {}};
    expectButton("Export");
    askWhereToSavePackage("Export", QString::fromStdString(path), type, {.action = "Export"});
    expectButton("Import");
    askForPackage("Import", QString::fromStdString(folder.path()), type, "Import");
}

TEST(FilePanels, tellWhatBecomesOfThatWhichIsReplaced)
{
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder.path() / "Pad.patch");
    folder.write("Pad.cst", "setting");
    // Declines to replace anything, so the package and the file stay as they are.
    const AlertAnswer answer("Cancel");
    const auto ask = [&](const auto& run) {
        QTimer::singleShot(0, qApp, [] {
            auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(panel);
            // Accepting asks whether to replace what is there. After "Cancel" the panel is still
            // open, and the next line closes it.
            panel->accept();
            panel->reject();
        });
        run(QString::fromStdString(folder.path()));
    };
    ask([](const QString& path) {
        askWhereToSavePackage("Export", path + "/Pad.patch", {"patch", "Patch", "Patches", {}});
    });
    ask([](const QString& path) { askWhereToSaveFile(nullptr, "Save", path + "/Pad.cst", "Settings", "cst"); });
    ASSERT_EQ(answer.details().size(), 2);
    // The two kinds are replaced differently: the text speaks of the trash for a package and of
    // deleting for a plain file.
    EXPECT_TRUE(answer.details()[0].contains("trash"));
    EXPECT_TRUE(answer.details()[1].contains("deletes"));
}

// Returns 0 if a dialog lists the stick, and does not leave it to the dialogs of other programs; also if nothing can be
// mounted here.
int isStickMissed()
{
    const char* const stick = "/mnt/Stick";
    // The order matters: the process first gets its own mount namespace, then cuts its mounts off
    // from the others, and only then mounts. An empty tmpfs over /mnt gives a place where the
    // folder for the stick can be made. Without the rights for this, the first step fails and the
    // result is 0.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
        || ::mount("disks", "/mnt", "tmpfs", 0, nullptr) != 0 || ::mkdir(stick, 0777) != 0
        || ::mount("stick", stick, "tmpfs", 0, nullptr) != 0)
        return 0;
    const auto isListed = [&](const QFileDialog& dialog) {
        return dialog.sidebarUrls().contains(QUrl::fromLocalFile(stick));
    };
    auto dialog = fileDialogs::make<QFileDialog>();
    const bool isThere = isListed(*dialog);
    // The dialog is closed and destroyed before the plain one below is made, so that anything it
    // leaves behind in the shared list would show there.
    dialog->reject();
    dialog.reset();
    // Adds one for each failure: the stick missing from our dialog, or present in a plain Qt
    // dialog afterwards. So 0 is success.
    return !isThere + isListed(QFileDialog());
}

TEST(FilePanels, listTheSticksThatArePluggedIn)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that does not know the mounted disks yet
    // The child process alone gets the mounts, and they vanish with it. Its exit code carries the
    // result back.
    EXPECT_EXIT(_exit(isStickMissed()), testing::ExitedWithCode(0), "");
}

TEST(FilePanels, keepTheFoldersThatTheUserAddsToTheirList)
{
    const TemporaryFolder folder;
    const auto songs = QUrl::fromLocalFile(QString::fromStdString(folder.path().string()));
    auto dialog = fileDialogs::make<QFileDialog>();
    dialog->setSidebarUrls(dialog->sidebarUrls() << songs);  // as by a drag
    dialog->reject();
    dialog.reset();
    // A plain dialog reads the list that Qt keeps for all programs, so the folder must have been
    // stored there. A plugged-in stick, in contrast, must not be.
    EXPECT_TRUE(QFileDialog().sidebarUrls().contains(songs));
}

TEST(FilePanels, closeWhileTheServerOfTheirFolderHangs)
{
    const TemporaryFolder folder;
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    const auto shown = QString::fromStdString(server.path);
    // So many files keep the panel reading long enough for the server to hang in the middle of it.
    for (int i = 0; i < 20'000; ++i)
        std::ofstream(folder.path() / "real" / (std::to_string(i) + ".concert"));
    QPointer<QDialog> panel;
    QTimer::singleShot(0, qApp, [&] {
        panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        server.hang();  // while the panel reads the folder
        panel->reject();
    });
    EXPECT_EQ(askForPackage("Open", shown, {"concert", "Concert", "Concerts", {}}), "");
    // The call has returned although the folder does not answer, and the panel still exists.
    EXPECT_TRUE(panel) << "it is destroyed later";
    QTimer::singleShot(0, qApp, [&] {
        auto* next = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(next);
        // As the folder still does not answer, the next dialog starts in the home folder instead
        // of waiting for it.
        EXPECT_EQ(next->directory(), QDir::home());
        next->reject();
    });
    EXPECT_EQ(fileDialogs::askForFile(nullptr, "Open", shown), "");
    // Once the server answers, the first panel can finish and be destroyed.
    server.answer();
    EXPECT_TRUE(eventually([&] { return !panel; }));
}

}  // namespace
