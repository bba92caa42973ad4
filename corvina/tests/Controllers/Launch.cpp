// What is open when the program has started, and before another concert opens.
#include <gtest/gtest.h>

#include <QDialog>
#include <QDir>
#include <QListWidget>

#include "corvina/Source/Controllers/ConcertTemplates.h"
#include "corvina/Source/Controllers/RecentConcerts.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/registerClasses.h"
#include "platform/model/FileWrapper.h"
#include "platform/model/UserSettings.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

struct Launch : testing::Test {
    Launch()
    {
        registerClasses();
        qputenv("XDG_DATA_HOME", folder.path().c_str());
    }
    ~Launch() override
    {
        for (const char* key : {"StartupAction", "RecoveringFromCrash", "RecentConcerts"})
            UserSettings::standard().remove(key);
    }

    QString makeConcert(const QString& path) const
    {
        EXPECT_TRUE(QDir().mkpath(QFileInfo(path).path()));
        std::error_code error;
        EXPECT_FALSE(FileWrapper::read(concertTemplates().first(), error)->write(path));
        return path;
    }

    // The list of templates that is shown, or null.
    static QDialog* shownList()
    {
        for (auto* window : QApplication::topLevelWidgets()) {
            if (auto* dialog = qobject_cast<QDialog*>(window); dialog && dialog->isVisible())
                return dialog;
        }
        return nullptr;
    }

    const TemporaryFolder folder;
    WsDocumentController documents;
};

TEST_F(Launch, makesAConcertWhenThereIsNothingToChoose)
{
    documents.applicationDidFinishLaunching();
    ASSERT_TRUE(documents.currentDocument());
    EXPECT_EQ(documents.currentDocument()->filePath(), "");
    EXPECT_EQ(shownList(), nullptr);
}

TEST_F(Launch, listsTheUsersTemplates)
{
    const auto own = WsPreferences::userApplicationSupportFolder() + "/Corvina Concerts";
    makeConcert(own + "/Gig.concert");
    makeConcert(own + "/Church/Sunday.concert");
    const auto templates = concertTemplates();
    EXPECT_TRUE(templates.contains(own + "/Gig.concert"));
    EXPECT_TRUE(templates.contains(own + "/Church/Sunday.concert"));

    documents.newDocument();
    EXPECT_EQ(documents.currentDocument(), nullptr);
    auto* list = shownList();
    ASSERT_TRUE(list);
    EXPECT_EQ(list->findChild<QListWidget*>()->count(), templates.size());

    EXPECT_TRUE(documents.openDocumentWithContentsOfURLDisplay(templates.last(), true));
    EXPECT_EQ(shownList(), nullptr) << "there is no more to choose when a concert opens";
}

TEST_F(Launch, reopensTheLastConcertUnlessThatHasFailedBefore)
{
    UserSettings::standard().setValue(1, "StartupAction");
    const auto path = makeConcert(QString::fromStdString((folder.path() / "Damaged.concert").string()));
    ASSERT_TRUE(QFile::remove(path + "/Nodes/base.plist"));
    noteRecentConcert(path);
    {
        const AlertAnswer answer("OK");
        documents.applicationDidFinishLaunching();
        EXPECT_EQ(answer.messages().size(), 1);
    }
    ASSERT_TRUE(shownList()) << "a program without a window is of no use";
    shownList()->close();
    EXPECT_TRUE(UserSettings::standard().boolForKey("RecoveringFromCrash"));

    const AlertAnswer answer("OK");
    documents.applicationDidFinishLaunching();
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_FALSE(UserSettings::standard().boolForKey("RecoveringFromCrash"));
    ASSERT_TRUE(shownList());
    shownList()->close();
}

TEST_F(Launch, forgetsConcertsThatHaveGone)
{
    const auto kept = makeConcert(QString::fromStdString((folder.path() / "Kept.concert").string()));
    noteRecentConcert(makeConcert(QString::fromStdString((folder.path() / "Trash/files/Old.concert").string())));
    noteRecentConcert(kept);
    noteRecentConcert("/nowhere/Gone.concert");
    EXPECT_EQ(recentConcerts(), QStringList(kept));
}

TEST_F(Launch, asksBeforeAnotherConcertOpens)
{
    EXPECT_TRUE(documents.checkToCloseCurrentDocument()) << "nothing is open";
    documents.newDocument();
    const auto ask = [&](const char* button) {
        const AlertAnswer answer(button);
        const bool goesOn = documents.checkToCloseCurrentDocument();
        EXPECT_EQ(answer.messages(), QStringList("Do you want to close the current concert before opening a new concert?"));
        return goesOn;
    };
    EXPECT_FALSE(ask("Cancel"));
    EXPECT_TRUE(ask("Don't Close"));
    EXPECT_EQ(documents.documents().size(), 1u);
    EXPECT_TRUE(ask("Close"));
    EXPECT_EQ(documents.documents().size(), 0u);
}

}  // namespace
