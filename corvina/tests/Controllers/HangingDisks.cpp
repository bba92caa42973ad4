// Concerts on a disk that stops to answer, as a network folder does whose server hangs.
#include <gtest/gtest.h>

#include <QFileInfo>
#include <cstdio>
#include <thread>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowConcertItem.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "platform/model/files/DiskWork.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using SaveOperation = WsDocument::SaveOperation;

// A disk in a file. Only the administrator can mount one.
class HangingDisk {
public:
    explicit HangingDisk(const TemporaryFolder& folder) : path((folder.path() / "disk").string())
    {
        const auto image = (folder.path() / "image").string();
        std::filesystem::create_directory(path);
        isThere =
            run("truncate -s 64M " + image + " && mkfs.ext4 -q " + image + " && mount -o loop " + image + " " + path);
        // Answers again and goes away when this process ends, even if it crashes: nothing else could end what waits.
        if (isThere)
            m_guard = popen(("read end; fsfreeze -u " + path + " 2>/dev/null; umount -l " + path).c_str(), "we");
    }
    ~HangingDisk()
    {
        if (m_guard)
            pclose(m_guard);
    }
    HangingDisk(const HangingDisk&) = delete;
    HangingDisk& operator=(const HangingDisk&) = delete;

    void hang() const { ASSERT_TRUE(run("fsfreeze -f " + path)); }
    void answer() const { ASSERT_TRUE(run("fsfreeze -u " + path)); }

    const std::string path;
    bool isThere = false;

private:
    static bool run(const std::string& command) { return std::system((command + " 2>/dev/null").c_str()) == 0; }

    std::FILE* m_guard = nullptr;
};

struct HangingDisks : testing::Test {
    HangingDisks()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
    }
    void SetUp() override
    {
        if (!disk.isThere)
            GTEST_SKIP() << "only the administrator can mount a disk";
        concert = documents.openUntitledDocumentAndDisplay(false);
        ASSERT_TRUE(concert && concert->saveToURLForSaveOperation(path, SaveOperation::SaveAs));
        rename("Lead");
        disk.hang();
    }
    ~HangingDisks() override
    {
        for (auto* document : documents.documents())
            document->close();
    }
    void rename(const QString& name) const { concert->concert()->getPatchAtIndex(0)->setName(name); }
    // What is on the disk, without waiting for it.
    qint64 timeOfSave() const { return QFileInfo(path + "/concert.plist").lastModified().toMSecsSinceEpoch(); }

    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const HangingDisk disk {folder};
    const QString path = QString::fromStdString(disk.path + "/Live.concert");
    WsDocumentController documents;
    WsDocument* concert = nullptr;
};

TEST_F(HangingDisks, getTheConcertWhenTheyAnswer)
{
    const auto before = timeOfSave();
    concert->saveDocument();
    concert->saveDocument();
    EXPECT_TRUE(concert->isDirty());
    rename("Solo");
    EXPECT_EQ(timeOfSave(), before);
    disk.answer();
    EXPECT_TRUE(eventually([&] { return !concert->isDirty(); }));
    EXPECT_GT(timeOfSave(), before);
    concert->close();
    auto* again = documents.openDocumentWithContentsOfURLDisplay(path, false);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->concert()->getPatchAtIndex(0)->name(), "Solo");
}

TEST_F(HangingDisks, letAConcertCloseThatTheNextStartOffers)
{
    concert->saveDocument();
    const AlertAnswer answer("Close");
    ASSERT_TRUE(concert->canClose());
    concert->close();
    const auto copies = autosavedConcerts();
    ASSERT_EQ(copies.size(), 1);
    EXPECT_EQ(copies.first().concertPath, path);
    disk.answer();
}

TEST_F(HangingDisks, areNotChosenForACopyAgainstTheUsersWill)
{
    const AlertAnswer answer("Cancel");
    DocumentError error;
    EXPECT_FALSE(concert->saveToURLForSaveOperation(path + "2", SaveOperation::SaveAs, &error));
    EXPECT_FALSE(error);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(concert->filePath(), path);
    disk.answer();
}

struct HangingServers : testing::Test {
    HangingServers()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
    }
    void SetUp() override
    {
        if (!server.isThere)
            GTEST_SKIP() << "nothing can be mounted here";
        concert = documents.openUntitledDocumentAndDisplay(false);
        ASSERT_TRUE(concert && concert->saveToURLForSaveOperation(path, SaveOperation::SaveAs));
    }
    ~HangingServers() override
    {
        for (auto* document : documents.documents())
            document->close();
    }

    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const HangingServer server {folder};
    const QString path = QString::fromStdString(server.path + "/Live.concert");
    WsDocumentController documents;
    WsDocument* concert = nullptr;
};

TEST_F(HangingServers, doNotHoldUpWhatLooksForAFile)
{
    server.hang();
    EXPECT_FALSE(server.answers());
    EXPECT_FALSE(server.answers());
    concert->followMove(path);  // as when its window comes to the front
    EXPECT_FALSE(documents.documentAt(QString::fromStdString(folder.write("Local.concert"))));
    EXPECT_EQ(documents.documentAt(path), concert);
    server.answer();
}

TEST_F(HangingServers, keepTheirConcertsAmongTheRecentOnes)
{
    addRecentConcert(path);
    const FoundConcert kept {QString::fromStdString((folder.path() / "Kept.concert").string()), path, {}};
    std::filesystem::copy(path.toStdString(), kept.copy.toStdString(), std::filesystem::copy_options::recursive);
    concert->close();
    server.hang();
    EXPECT_TRUE(recentConcerts().contains(path));
    EXPECT_EQ(WsFanshowConcertItem(path, false).imageTitle(), "Live");
    EXPECT_FALSE(wasSavedSince(kept));
    DocumentError error;
    {
        const AlertAnswer answer("Cancel");
        EXPECT_FALSE(documents.openDocumentWithContentsOfURLDisplay(path, false, &error));
        EXPECT_EQ(answer.messages().size(), 1);
    }
    WsDocument copy;
    EXPECT_TRUE(copy.readFromAutosavedConcert(kept, &error));
    documents.setCurrentDocument(nullptr);
    server.answer();
}

// The server stops while a large file of the concert is copied to it.
TEST_F(HangingServers, canStopInTheMiddleOfASave)
{
    const auto local = QString::fromStdString((folder.path() / "Local.concert").string());
    ASSERT_TRUE(concert->saveToURLForSaveOperation(local, SaveOperation::SaveAs));
    const auto film = folder.write("Local.concert/film.mov", std::string(1 << 20, 'x'));
    const auto command =
        "for i in $(seq 400); do cat '" + film + "'; done > '" + film + "2' && mv '" + film + "2' '" + film + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::thread stop([&] {
        // Other files come and go there.
        const auto isCopying = [&] {
            namespace fs = std::filesystem;
            std::error_code error;
            for (fs::recursive_directory_iterator item(folder.path() / "real", error); item != fs::end(item);
                 item.increment(error)) {
                std::error_code gone;
                if (item->path().filename() == "film.mov" && item->file_size(gone) > 1 << 20 && !gone)
                    return true;
            }
            return false;
        };
        while (!isCopying())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        server.hang();
    });
    const AlertAnswer answer("Cancel");
    DocumentError error;
    EXPECT_FALSE(concert->saveToURLForSaveOperation(path + "2", SaveOperation::SaveAs, &error));
    EXPECT_FALSE(error);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(concert->filePath(), local);
    stop.join();
    EXPECT_TRUE(concert->saveToURLForSaveOperation(local, SaveOperation::Save, &error)) << qPrintable(error.suggestion);
    server.answer();
}

}  // namespace
