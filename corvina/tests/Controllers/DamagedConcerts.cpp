// A concert that cannot be read whole takes nothing with it: neither its mappings, nor the sound of the open one.
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Damages a saved concert on disk in several ways and checks what opening and saving it again
// leave behind. The constructor gives each test the same start: a concert with one mapping in its
// first patch, saved to `path` and closed. The tests then remove, rename, cut or rewrite members
// of that folder and call open(), which reads them from the disk. Several repeat opening and
// saving, because the second round reads what the first one wrote. An AlertAnswer collects the
// messages of the whole test in one growing list, so its length tells which openings were silent.
struct DamagedConcerts : testing::Test {
    // A concert whose first patch has a mapping for the keyboard.
    DamagedConcerts()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
        auto* document = documents.openUntitledDocumentAndDisplay(false, nullptr);
        // first() needs a list that is not empty, so the template has to bring at least one
        // keyboard.
        const auto keyboard = document->hardwareSetup()->keyboardIdentities().first();
        mappingsOf(*document)->addObjectForKey(WsNoParameterMapping::emptyMapping(), keyboard);
        saveAndClose(*document);
    }

    // Goes through the engine node of the patch at index 0, the same one that the constructor
    // maps. One entry after reopening therefore means that the mapping has survived.
    static std::shared_ptr<WsReversingHierarchicalDictionary> mappingsOf(const WsDocument& document)
    {
        return document.concert()->getPatchAtIndex(0)->engineNode()->parameterMappingMap();
    }
    // EXPECT rather than ASSERT lets close() run even after a failed save, so that no document
    // stays open for the next step. Saving again to the same path replaces what the last round
    // read.
    void saveAndClose(WsDocument& document) const
    {
        EXPECT_TRUE(document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs));
        document.close();
    }
    // Returns null for a concert that is refused, so callers check the result before they use it.
    // No window is displayed; a test that needs one calls showWindows().
    WsDocument* open() { return documents.openDocumentWithContentsOfURLDisplay(path, false, nullptr); }

    // The order of these members matters. `dataHome` and `path` are made from `folder`, and
    // `documents` is built when the variable already points there. Destruction runs backwards, so
    // the controller goes while the folder still exists.
    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const QString path = QString::fromStdString((folder.path() / "Live.concert").string());
    WsDocumentController documents;
};

TEST_F(DamagedConcerts, keepTheirMappingsWhileTheLayoutCannotBeRead)
{
    const auto layout = path + "/workspace.layout/";
    // The intact copy lies beside the concert, as Live.concert.layout, out of reach of the damage
    // and the saves inside the folder.
    const auto whole = path + ".layout";
    ASSERT_TRUE(QFile::copy(layout + "setup.layout", whole));
    // In the first pass setup.layout itself is damaged. In the second it is gone, and a damaged
    // setupZ.layout lies there instead.
    for (const char* name : {"setup.layout", "setupZ.layout"}) {
        QFile::remove(layout + "setup.layout");
        folder.write(std::string("Live.concert/workspace.layout/") + name, "damaged");
        const AlertAnswer answer("OK");
        // Round two opens what round one has saved. It must give the same message again, so a save
        // may not pass off a layout that could not be read as a good one.
        for (int round = 0; round < 2; ++round) {
            auto* document = open();
            ASSERT_TRUE(document);
            saveAndClose(*document);
        }
        EXPECT_EQ(answer.messages(), QStringList(2, "The layout of the concert \"Live.concert\" could not be opened."))
            << name;

        // QFile::copy() refuses to overwrite, so a setup.layout that is still there has to go
        // before the intact one returns.
        QFile::remove(layout + "setup.layout");
        ASSERT_TRUE(QFile::copy(whole, layout + "setup.layout"));
        auto* mended = open();
        ASSERT_TRUE(mended);
        EXPECT_EQ(mappingsOf(*mended)->_dictionaryEntries().size(), 1) << name;
        mended->close();
    }
}

TEST_F(DamagedConcerts, canBePlayedAtOnceWhileTheLayoutCannotBeRead)
{
    folder.write("Live.concert/workspace.layout/setup.layout", "damaged");
    // The preference asks for the layout mode when a concert is empty. One whose layout is damaged
    // must come up in the edit mode all the same.
    UserSettings::standard().setValue(true, "openEmptyConcertsInLayout");
    const AlertAnswer answer("OK");
    auto* document = open();
    ASSERT_TRUE(document);
    document->showWindows();
    EXPECT_EQ(document->mainWindowController()->windowMode(), WsWindowMode::Edit) << "the layout mode is silent";
    document->close();
    // The settings are shared by the whole process, so the key must not stay set for later tests.
    UserSettings::standard().remove("openEmptyConcertsInLayout");
}

// Such a concert opens as a new, untitled one.
TEST_F(DamagedConcerts, keepTheirMappingsWithoutTheirLayout)
{
    const auto away = path + ".layout";
    // Here the whole layout folder is missing, not just a file in it. It is kept aside, to be
    // given back below.
    ASSERT_TRUE(QDir().rename(path + "/workspace.layout", away));
    const AlertAnswer answer("OK");
    for (int round = 0; round < 2; ++round) {
        auto* document = open();
        ASSERT_TRUE(document);
        saveAndClose(*document);
    }
    EXPECT_EQ(answer.messages(), QStringList(2, "The layout of the concert \"Live.concert\" could not be opened."));

    auto* mended = open();
    ASSERT_TRUE(mended && mended->openLayoutWithURL(away));
    saveAndClose(*mended);
    // The two rounds and the opening of `mended` make three messages. This opening must add none,
    // because the layout was saved with the concert in the meantime.
    auto* again = open();
    ASSERT_TRUE(again);
    EXPECT_EQ(mappingsOf(*again)->_dictionaryEntries().size(), 1);
    EXPECT_EQ(answer.messages().size(), 3) << "it has a layout again";
    again->close();
}

TEST_F(DamagedConcerts, thatAreRefusedNeverInterruptTheOpenOne)
{
    const auto* playing = documents.openUntitledDocumentAndDisplay(false, nullptr);
    // Set only after the untitled concert is open, since opening a concert switches the metronome
    // off, as the last check shows. While it stays on, no refused concert has got that far.
    UserSettings::standard().setValue(true, "metronomeEnabled");
    bool wasAskedToResign = false;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::willLoadNotification, [&] { wasAskedToResign = true; });
    for (const char* member : {"mixer.plist", "windowProperties.plist", "Nodes", "Nodes/base.plist",
             "Nodes/1 Electric Piano/mappings.plist"}) {
        const auto away = path + ".away";
        ASSERT_TRUE(QDir().rename(path + "/" + member, away));
        EXPECT_FALSE(open()) << member;
        // Reads the flag and clears it at once, so that each member is judged on its own.
        EXPECT_FALSE(std::exchange(wasAskedToResign, false)) << member;
        EXPECT_TRUE(playing->isActive()) << member;
        ASSERT_TRUE(QDir().rename(away, path + "/" + member));
    }
    // These files stay in place but lose their second half: one of 1000 bytes keeps 500. Reading
    // has to notice the missing end, not a missing file.
    for (const char* member : {"pelionData", "mixer.plist", "Nodes/1 Electric Piano/base.plist"}) {
        const auto file = path + "/" + member, whole = path + ".whole";
        ASSERT_TRUE(QFile::copy(file, whole) && QFile::resize(file, QFileInfo(file).size() / 2));
        EXPECT_FALSE(open()) << member;
        EXPECT_FALSE(std::exchange(wasAskedToResign, false)) << member;
        EXPECT_TRUE(playing->isActive()) << member;
        EXPECT_TRUE(UserSettings::standard().boolForKey("metronomeEnabled")) << member;
        // QFile::rename() does not overwrite either, so the cut file is removed before the whole
        // one takes its place.
        ASSERT_TRUE(QFile::remove(file) && QFile::rename(whole, file));
    }
    // With every member restored, the same concert opens, announces itself and resets the
    // metronome. This shows that the checks above watch things that a real load does change.
    EXPECT_TRUE(open());
    EXPECT_TRUE(wasAskedToResign);
    EXPECT_FALSE(UserSettings::standard().boolForKey("metronomeEnabled")) << "each concert begins without a click";
}

// Every save writes the copies in the nodes anew.
TEST_F(DamagedConcerts, getTheirStripsBackAndTellOfThemOnce)
{
    constexpr int32_t volume = 0x22000000;
    const auto firstChannel = [](const WsDocument& document) {
        return document.concert()->getPatchAtIndex(0)->channels().first();
    };
    auto* document = open();
    ASSERT_TRUE(document);
    firstChannel(*document)->setLongVolume(volume);
    saveAndClose(*document);

    // An empty project can be read without trouble but holds none of the concert's strips, so
    // these have to come from the copies in the nodes.
    const auto project = PnDocumentCreate();
    const auto empty = PnDocumentGetData(project);
    PnDocumentDelete(project);
    folder.write("Live.concert/pelionData", std::string(empty.begin(), empty.end()));
    const AlertAnswer answer("OK");
    for (int round = 0; round < 2; ++round) {
        document = open();
        ASSERT_TRUE(document);
        // The list is shared by both rounds. One entry after the second means that the first save
        // has put the strips back into the project.
        EXPECT_EQ(answer.messages(), QStringList("Channel strips are missing in the concert \"Live.concert\"."));
        const auto channel = firstChannel(*document);
        EXPECT_EQ(channel->longVolume(), volume);
        EXPECT_TRUE(PnInsertGet(document->pelionDocument(), channel->instID(), 0)) << "the instrument";
        saveAndClose(*document);
    }
}

TEST_F(DamagedConcerts, keepAliasesWhoseChannelsAreGone)
{
    auto* document = open();
    ASSERT_TRUE(document);
    const auto original = document->concert()->getPatchAtIndex(0)->channels().first();
    const auto uuid = original->UUID().toLatin1();
    document->concert()->addChannelInteractively(WsChannelAlias::aliasOfChannel(original), false);
    saveAndClose(*document);

    // Swaps bytes directly in the saved archive. ReadWrite keeps the old content, and writing from
    // offset 0 covers the file exactly as long as `before` and `after` have the same length.
    const auto exchange = [&](const QByteArray& before, const QByteArray& after) {
        QFile file(path + "/Nodes/base.plist");
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        auto archive = file.readAll();
        ASSERT_TRUE(archive.contains(before));
        file.seek(0);
        file.write(archive.replace(before, after));
    };
    // As long as the real UUID, so the archive keeps its size and everything behind the identifier
    // stays where it was.
    const QByteArray other(uuid.size(), 'X');
    exchange(uuid, other);
    const AlertAnswer answer("OK");
    document = open();
    ASSERT_TRUE(document);
    EXPECT_EQ(answer.messages(), QStringList("Channel strips are missing in the concert \"Live.concert\"."));
    saveAndClose(*document);

    // Finding `other` in the file again already proves that the save has kept the alias, although
    // its channel was unknown.
    exchange(other, uuid);
    document = open();
    ASSERT_TRUE(document);
    EXPECT_EQ(answer.messages().size(), 1) << "the alias has its channel again";
    document->close();
}

}  // namespace
