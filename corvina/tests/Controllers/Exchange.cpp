// Patches, sets, layouts, templates and projects on their way out of a concert and into it.
#include <gtest/gtest.h>

#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <cstdio>
#include <filesystem>
#include <thread>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/Exchange/WsConsolidateProjectWindowController.h"
#include "corvina/Source/Controllers/Exchange/WsProjectSettingsWindowController.h"
#include "corvina/Source/Controllers/Exchange/WsRenameProjectWindowController.h"
#include "corvina/Source/Controllers/Exchange/WsSaveAsOptionsController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Mapping/MappingTable.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowConcertItem.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/midi/MidiMessage.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

namespace fs = std::filesystem;

// Gives each test an untitled concert made from the keyboard template, and a temporary folder for
// what it saves. Tests act through the commands of the concert's window and then look at the node
// list, at the files or at a concert that is opened from them.
struct Exchange : testing::Test {
    Exchange()
    {
        registerClasses();
        // The template has to be set before the untitled concert is opened, because the concert is
        // made from it.
        documents.setTemplatePath(keyboardTemplate());
        concert = documents.openUntitledDocumentAndDisplay(true);
    }
    ~Exchange() override
    {
        // Documents are closed in the body of the destructor, while the controller and the
        // temporary folder still exist; members are destroyed after it.
        for (auto* document : documents.documents())
            document->close();
        // These settings outlive the fixture, so what one test leaves in them would change how the
        // next one begins.
        for (const char* key : {"RecentConcerts", "project_isProject", "consolidateProject_OVTMode"})
            UserSettings::standard().remove(key);
    }

    // Looks the commands up at each call, so they belong to the window of whatever concert the
    // pointer names now. The concert has to be open and to have a window.
    ExchangeCommands& commands() const
    {
        return *concert->mainWindowController()->findChild<ExchangeCommands*>();
    }
    // Joins the strings and creates nothing, so a folder inside the name has to be made by the
    // test.
    QString pathOf(const QString& name) const { return QString::fromStdString(folder.path()) + '/' + name; }
    // A snapshot of all node names in order. Comparing two of them shows whether an import added,
    // moved or renamed anything.
    QStringList names() const
    {
        QStringList names;
        for (const auto& node : concert->concert()->allNodes())
            names.append(node->name());
        return names;
    }

    // Has to be declared before the data home, whose path is built from it. With the data home in
    // here, the trash of a test also lands in this folder and not in that of the user.
    TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path() / "data"};
    WsDocumentController documents;
    // A plain pointer. Tests that close the concert have to set it again before they use the
    // helpers above.
    WsDocument* concert = nullptr;
};

}  // namespace

TEST_F(Exchange, songsAreImportedFromTheFileMenuWhileAnotherPaneHasTheFocus)
{
    auto& window = *concert->mainWindowController();
    // Asks as a menu would: an item that carries the name of the command is validated. A new item
    // is made each time, so no earlier answer sticks to it.
    const auto isOffered = [] {
        QAction item;
        item.setProperty("command", "importAudioFiles");
        return Commands::validate(item);
    };
    // The focus is in the patch list, which must not turn the item off; switching the window to
    // Layout mode must.
    window.outlineController()->takeFocus();
    EXPECT_TRUE(isOffered());
    window.setWindowMode(WsWindowMode::Layout);
    EXPECT_FALSE(isOffered());
}

// Concerts from one template begin with the same strips.
TEST_F(Exchange, aSharedStripIsTheOneOfItsOwnConcert)
{
    // Collects the identifiers of all strips and checks on the way that each one leads back to the
    // very same strip within its own document.
    const auto uuidsOf = [](const WsDocument& document) {
        QStringList uuids;
        for (const auto& channel : document.mixerModel()->channels()) {
            uuids << channel->UUID();
            EXPECT_EQ(document.mixerModel()->channelForUUID(channel->UUID()), channel);
        }
        return QSet(uuids.begin(), uuids.end());
    };
    const auto* next = documents.openUntitledDocumentAndDisplay(false);
    // Without several strips in the concert, the comparison below would prove little.
    EXPECT_GT(uuidsOf(*concert).size(), 1);
    EXPECT_FALSE(uuidsOf(*concert).intersects(uuidsOf(*next)));
}

TEST_F(Exchange, takesASetFromOneConcertToTheNext)
{
    auto& list = *concert->mainWindowController()->outlineController();
    list.selectItemsByExtendingSelection({concert->concert()->getPatchAtIndex(0)}, false);
    EXPECT_EQ(commands().exportPatchSetString(), "Save as Patch...");
    // Wraps the selected patch in a new set, which becomes the first child of the concert.
    list.addSetFromSelection(nullptr);
    const auto set = concert->concert()->children().first();
    ASSERT_TRUE(set->isSet());
    set->setName("Ballads");
    list.selectItemsByExtendingSelection({set}, false);
    EXPECT_EQ(commands().exportPatchSetString(), "Save as Set...");
    // The same set is saved under two names. The file name must not rename the set in the concert,
    // but it is the name that the set has when it is imported: the second file comes back as
    // "Encores" below.
    ASSERT_TRUE(commands().saveNodesToURL({set}, pathOf("Ballads.patch")));
    ASSERT_TRUE(commands().saveNodesToURL({set}, pathOf("Encores.patch")));
    EXPECT_EQ(set->name(), "Ballads");

    concert->close();
    // Setting the pointer makes the commands that follow work on the new concert, which has none
    // of the sets from the old one.
    concert = documents.openUntitledDocumentAndDisplay(true);
    const auto before = names();
    commands().addPatchSetWithURL(pathOf("Ballads.patch"));
    const auto added = std::ranges::find_if(concert->concert()->children(), [](const auto& node) { return node->isSet(); });
    ASSERT_NE(added, concert->concert()->children().end());
    EXPECT_EQ((*added)->name(), "Ballads");
    EXPECT_FALSE((*added)->patches().first()->channels().isEmpty());

    // Next to the patch that is played, a set cannot stand in another one.
    concert->setCurrentNode((*added)->patches().first());
    // The current patch is inside the imported set, so the second import has to move up a level
    // and land directly behind that set.
    const auto place = concert->concert()->indexOfChild(**added);
    commands().addPatchSetWithURL(pathOf("Ballads.patch"));
    EXPECT_TRUE(concert->concert()->children()[place + 1]->isSet());
    // Two imports were made, and one undo for each brings back the list as it was. Making a patch
    // current in between adds no step of its own.
    concert->undoManager()->undo();
    concert->undoManager()->undo();
    EXPECT_EQ(names(), before);

    concert->mainWindowController()->setWindowMode(WsWindowMode::Layout);
    commands().addPatchSetWithURL(pathOf("Encores.patch"));
    EXPECT_EQ(concert->concert()->childAtIndex(1)->name(), "Encores");
}

// A mate who reads the concert would get to know them.
TEST_F(Exchange, importsNothingPrivateToWhichAMatesLinkLeads)
{
    const auto patch = concert->concert()->getPatchAtIndex(0);
    fs::create_directory(folder.path() / "private");
    ASSERT_TRUE(commands().saveNodesToURL({patch}, pathOf("private/Solo.patch")));
    ASSERT_TRUE(commands().saveLayoutToURL(pathOf("private/Stage.layout")));
    // Saved patches and layouts are folders, so these are links to folders. Each link is handed to
    // another user, which needs administrator rights; without them the test is skipped, as a link
    // of one's own would not show the case.
    for (const auto& [link, target] : {std::pair("Bass.patch", "Solo.patch"), {"Band.layout", "Stage.layout"}}) {
        fs::create_directory_symlink(folder.path() / "private" / target, folder.path() / link);
        if (!giveToStranger(folder.path() / link))
            GTEST_SKIP() << "only the administrator can make links for others";
    }
    const auto before = names();
    // The import through the commands tells the user with one alert, while the layout, opened
    // directly on the document, reports its refusal by the return value.
    const AlertAnswer answer("OK");
    commands().addPatchSetWithURL(pathOf("Bass.patch"));
    EXPECT_EQ(names(), before);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_FALSE(concert->openLayoutWithURL(pathOf("Band.layout")));
}

TEST_F(Exchange, tellsTwoOpenVersionsOfAConcertApart)
{
    const auto mine = pathOf("Show.concert"), theirs = pathOf("From the Band/Show.concert");
    ASSERT_TRUE(concert->saveToURLForSaveOperation(mine, WsDocument::SaveOperation::SaveAs));
    // The recursive copy creates the concert's own folder but not the one around it, so that one
    // has to be there first.
    fs::create_directory(folder.path() / "From the Band");
    fs::copy(mine.toStdString(), theirs.toStdString(), fs::copy_options::recursive);
    const auto titleOf = [](const WsDocument* open) { return open->mainWindowController()->window()->windowTitle(); };
    EXPECT_EQ(titleOf(concert), "Show.concert[*]");
    const auto* version = documents.openDocumentWithContentsOfURLDisplay(theirs, true);
    ASSERT_TRUE(version);
    // The "[*]" is where Qt shows that a window has unsaved changes. The path in the middle
    // depends on the temporary folder, so just the beginning and the end are compared.
    EXPECT_TRUE(titleOf(version).startsWith("Show.concert - ")) << titleOf(version).toStdString();
    EXPECT_TRUE(titleOf(version).endsWith("/From the Band[*]")) << titleOf(version).toStdString();
}

TEST_F(Exchange, exportsAndCopiesAPatchAndItsStripsAsTheySound)
{
    const auto patch = concert->concert()->getPatchAtIndex(0);
    concert->setCurrentNode(patch);
    const Key knob("Knob");
    // Ties the knob to the volume of the first strip. The mapping then has two values that can
    // differ: the saved one and the one that is heard.
    patch->setParameterMappingsForPluginIdentity(
        {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(patch->channels().first(), kPnVolume)}, knob);
    const auto volume = patch->mappingForPluginIdentityAtIndex(knob, 0)->parameterMapping();
    // A controller value of 100 sits in the top byte of the 32-bit parameter value. The event
    // below plays 50, so the heard value moves away from it while the saved one stays.
    const int32_t former = 100 << 24;
    volume->setSavedValue(former);
    const auto quieter = eventFromMessage(midi::ControlChange, midi::Volume, 50);
    PnSendCorvinaEvent(concert->pelionDocument(), patch->channels().first()->instID(), quieter);
    ASSERT_EQ(volume->savedValue(), former) << "playing saves nothing";
    const auto heard = volume->longValue();
    // If both values were equal, the checks below would pass without telling which of them was
    // copied.
    ASSERT_NE(heard, former);
    ASSERT_TRUE(commands().saveNodesToURL({patch}, pathOf("Soft.patch")));
    // Works out the neighbour at each call, because duplicating and importing both put a new node
    // directly behind the patch.
    const auto next = [&] { return concert->concert()->childAtIndex(concert->concert()->indexOfChild(*patch) + 1); };
    // A copy has to hold the heard value as its saved one, while the original keeps its former
    // saved value. All three ways of copying are held to this.
    const auto expectHeard = [&](const std::shared_ptr<WsAbstractNode>& copy, const char* way) {
        EXPECT_EQ(copy->mappingForPluginIdentityAtIndex(knob, 0)->parameterMapping()->savedValue(), heard) << way;
        EXPECT_EQ(volume->savedValue(), former) << "the concert is not saved by this";
    };
    const auto other = WsPatch::patchWithNameAndDocument("Other", concert);
    concert->concert()->addPatch(other);
    // Takes the strips through the data form used for copying and reads them back for the other
    // patch, instead of adding the strip itself.
    const auto copied = CopiedChannels::in(CopiedChannels::dataOf(patch->channels(), *concert).get());
    other->addChannelInteractively(copied->read(*other, false).first(), false);
    expectHeard(other, "copied strip");
    concert->mainWindowController()->outlineController()->duplicate(nullptr);
    expectHeard(next(), "duplicated");
    // Makes the original current again, so that the import lands directly behind it and not behind
    // the duplicate.
    concert->setCurrentNode(patch);
    commands().addPatchSetWithURL(pathOf("Soft.patch"));
    expectHeard(next(), "exported");
}

TEST_F(Exchange, aPatchThatWasFadedOutIsHeardAgainWithoutTheFader)
{
    const auto patch = concert->concert()->getPatchAtIndex(0);
    const auto strip = patch->channels().first(), master = concert->mixerModel()->masterChannel();
    // Another patch that shares the strip would have no fader for it.
    const auto sharing = WsPatch::patchWithNameAndDocument("Sharing", concert);
    concert->concert()->addPatch(sharing);
    sharing->addChannelInteractively(WsChannelAlias::aliasOfChannel(strip), false);
    // Makes the node current and then has the engine carry out the patch change, so the strips are
    // in their new state when the next line looks at them.
    const auto changeTo = [&](const auto& node) {
        concert->setCurrentNode(node);
        concert->corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::PatchChange);
    };
    changeTo(patch);
    // The mappings belong to an identity for which this test puts no control into the layout, as
    // when a fader was deleted and its mappings stayed.
    const Key deletedFader("Fader");
    patch->setParameterMappingsForPluginIdentity(
        {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(strip, kPnVolume),
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(master, kPnVolume)},
        deletedFader);
    const auto saved = strip->longVolume(), ofMaster = master->longVolume();
    // The strip's mapping saves its original volume, but the one for the master saves 0. That 0
    // must not reach the master in the reopened concert, since the other patches are heard through
    // it too.
    patch->mappingForPluginIdentityAtIndex(deletedFader, 0)->parameterMapping()->setSavedValue(saved);
    patch->mappingForPluginIdentityAtIndex(deletedFader, 1)->parameterMapping()->setSavedValue(0);
    const auto settings = patch->engineNode()->dictForIdentity(deletedFader);
    using enum mapping::PatchChangeBehavior;
    // Each round fades the strip to 0 and leaves the patch. With Preference the reopened strip has
    // the saved volume again; with Keep it stays at 0.
    for (const auto& [behavior, expected] : {std::pair(Preference, saved), {Keep, 0}}) {
        settings->setObjectForKey(int(behavior), "patchChangeBehavior");
        settings->setContainsForKey(true, "patchChangeBehavior");
        // Returns to the patch at the start of a round, because the round before ended in another
        // one.
        changeTo(patch);
        PnSendCorvinaEvent(
            concert->pelionDocument(), strip->instID(), eventFromMessage(midi::ControlChange, midi::Volume, 0));
        changeTo(concert->concert()->getPatchAtIndex(1));
        // The running concert keeps the strip silent after the change; the volume is brought back
        // in the file, which is why the test has to open it again.
        EXPECT_EQ(strip->longVolume(), 0) << "a chord may ring on";
        const auto path = pathOf(QString("Faded %1.concert").arg(int(behavior)));
        ASSERT_TRUE(concert->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo));
        const auto* reopened = documents.openDocumentWithContentsOfURLDisplay(path, false);
        ASSERT_TRUE(reopened);
        EXPECT_EQ(reopened->concert()->getPatchAtIndex(0)->channels().first()->longVolume(), expected);
        EXPECT_EQ(reopened->mixerModel()->masterChannel()->longVolume(), ofMaster) << "all patches use it";
    }
}

TEST_F(Exchange, exportsThePatchThatIsPlayedDuringAPerformance)
{
    auto& window = *concert->mainWindowController();
    // The list selection names the whole concert, which counts as a set. In Perform mode the
    // current patch decides instead, although this selection was made before.
    window.outlineController()->selectItemsByExtendingSelection({concert->concert()}, false);
    EXPECT_EQ(commands().exportPatchSetString(), "Save as Set...");
    window.setWindowMode(WsWindowMode::Perform);
    concert->setCurrentNode(concert->concert()->getPatchAtIndex(0));
    EXPECT_EQ(commands().exportPatchSetString(), "Save as Patch...");
}

TEST_F(Exchange, importsNextToThePatchForWhichTheDialogWasOpened)
{
    auto& patches = *concert->concert();
    ASSERT_TRUE(commands().saveNodesToURL({patches.getPatchAtIndex(0)}, pathOf("New.patch")));
    concert->setCurrentNode(patches.getPatchAtIndex(0));
    // The import below blocks in its dialog, so the answer has to be scheduled beforehand; the
    // timer fires once the dialog runs its event loop.
    QTimer::singleShot(0, concert, [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        concert->setCurrentNode(patches.getPatchAtIndex(1));  // a program change
        // This is the name field of Qt's own file dialog, so the test relies on that dialog being
        // shown and not a native one.
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(pathOf("New.patch"));
        // QFileDialog makes accept() protected, while QDialog has it public, hence the cast.
        static_cast<QDialog*>(dialog)->accept();
    });
    const auto playing = patches.getPatchAtIndex(1);
    auto expected = names();
    // In this list the first patch is at 1, so the new one belongs at 2. Had the import followed
    // the program change, it would be at 3. The patch that plays stays current.
    expected.insert(2, "New");
    commands().addPatchSet();
    EXPECT_EQ(names(), expected);
    EXPECT_EQ(concert->currentNode(), playing);
}

// Bases are built from left to right, so the stage is there before the concert is opened and is
// taken down after it.
struct ExchangeWithSound : Stage, Exchange {};

// From a friend who has other plug-ins.
TEST_F(ExchangeWithSound, namesThePlugInsOfAPatchThatAreMissingHere)
{
    const TestBundles bundles;
    bundles.addInstalled("mda.lv2");
    // Starts a scan and waits until it is over and the plug-in is offered or gone, as asked. Time
    // has to be passed on in small steps while waiting.
    const auto scanFor = [&](bool isThere) {
        PnLv2PlugInsScan();
        return eventually([&] {
            pass(0.05);
            return !PnLv2PlugInsAreScanning() && PnPlugInIsOffered(plugInNamed("MDA Piano")) == isThere;
        });
    };
    ASSERT_TRUE(scanFor(true));
    const auto patch = concert->concert()->getPatchAtIndex(0);
    ASSERT_TRUE(patch->channels().first()->setCurrentPlugInIndexForSlot(plugInNamed("MDA Piano"), 0));
    ASSERT_TRUE(commands().saveNodesToURL({patch}, pathOf("Idea.patch")));
    ASSERT_EQ(patch->channels().first()->saveChannelStripToFile(pathOf("Idea.cst")), std::nullopt);
    // The first round, with the plug-in installed, shows that no message appears without cause. It
    // has to come first, since the second removes the plug-in for good.
    for (const bool isMissing : {false, true}) {
        if (isMissing)
            remove(bundles.path("mda.lv2"));
        ASSERT_TRUE(scanFor(!isMissing));
        for (const bool isPatch : {true, false}) {
            const AlertAnswer answer("OK");
            if (isPatch)
                commands().addPatchSetWithURL(pathOf("Idea.patch"));
            else
                EXPECT_TRUE(patch->channels().first()->loadChannelStripWithContentsOfFileRestoreInputMonitoring(
                    pathOf("Idea.cst"), false));
            // The message may come after the call has returned. With a plug-in missing this waits
            // until there is one; otherwise the empty list satisfies it at once.
            EXPECT_TRUE(eventually([&] { return answer.messages().isEmpty() != isMissing; }));
            const auto message = answer.messages().join(' ');
            EXPECT_EQ(message.contains("The concert plays without missing plug-ins"), isMissing) << qPrintable(message);
        }
    }
}

TEST_F(Exchange, refusesDamagedAndForeignFilesByName)
{
    ASSERT_TRUE(commands().saveNodesToURL({concert->concert()->getPatchAtIndex(0)}, pathOf("Damaged.patch")));
    // Keeps the folder and its file names but replaces the content of each file, so the patch
    // looks right until it is read.
    for (const auto& name : QDir(pathOf("Damaged.patch")).entryList(QDir::Files))
        folder.write("Damaged.patch/" + name.toStdString(), "x");
    // A plain file where a folder is expected. The missing patch and the missing layout are not
    // created at all.
    folder.write("Foreign.patch", "a drawing");
    folder.write("Empty.layout/readme.txt", "nothing");
    folder.write("Damaged.layout/setup.layout", "x");
    const auto before = names();
    // A failed import must not leave an undo step that would take back nothing.
    const bool couldUndo = concert->undoManager()->canUndo();
    for (const auto* name : {"Damaged.patch", "Foreign.patch", "Missing.patch"}) {
        const AlertAnswer answer("OK");
        commands().addPatchSetWithURL(pathOf(name));
        EXPECT_TRUE(answer.messages().join(' ').contains("Can't open")) << name;
    }
    for (const auto* name : {"Empty.layout", "Damaged.layout", "Missing.layout"}) {
        DocumentError error;
        EXPECT_FALSE(concert->openLayoutWithURL(pathOf(name), &error));
        EXPECT_TRUE(error.message.contains(name)) << qPrintable(error.message);
    }
    EXPECT_EQ(names(), before);
    EXPECT_EQ(concert->undoManager()->canUndo(), couldUndo);
    DocumentError error;
    // The parent of this path is the plain file from above, so the folder for the patch can't be
    // made, and the error has to name the patch.
    EXPECT_FALSE(commands().saveNodesToURL({concert->concert()->getPatchAtIndex(0)}, pathOf("Foreign.patch/x.patch"), &error));
    EXPECT_TRUE(error.message.contains("x.patch"));
}

TEST_F(Exchange, takesALayoutAlong)
{
    auto& controller = *concert->mainWindowController();
    controller.setWindowMode(WsWindowMode::Layout);
    const auto count = controller.standardWorkspaceController()->objectsTypesAndPositions().size();
    ASSERT_TRUE(commands().saveLayoutToURL(pathOf("Mine.layout")));
    concert->close();
    documents.setTemplatePath(keyboardTemplate());
    concert = documents.openUntitledDocumentAndDisplay(true);
    // Renaming leaves an undo step. Cancelling the import must keep it, while continuing clears
    // the undo history and leaves the concert dirty with the same node current.
    concert->concert()->getPatchAtIndex(0)->setName("Lead");
    const auto node = concert->currentNode();
    {
        const AlertAnswer answer("Cancel Import");
        commands().openLayoutWithURL(pathOf("Mine.layout"));
        EXPECT_TRUE(concert->undoManager()->canUndo());
    }
    const AlertAnswer answer("Continue Import");
    commands().openLayoutWithURL(pathOf("Mine.layout"));
    EXPECT_FALSE(concert->undoManager()->canUndo());
    EXPECT_TRUE(concert->isDirty());
    EXPECT_EQ(concert->currentNode(), node);
    EXPECT_EQ(concert->mainWindowController()->standardWorkspaceController()->objectsTypesAndPositions().size(), count);
}

TEST_F(Exchange, savesATemplateWithoutMovingTheConcert)
{
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Show.concert"), WsDocument::SaveOperation::SaveAs));
    ASSERT_TRUE(commands().saveTemplateToURL(pathOf("Mine.concert")));
    // Unlike the save before it, saving a template must not make the concert continue in the new
    // file. The template is still a complete concert that can be opened.
    EXPECT_EQ(concert->filePath(), pathOf("Show.concert"));
    EXPECT_TRUE(documents.openDocumentWithContentsOfURLDisplay(pathOf("Mine.concert"), false));
}

TEST_F(Exchange, givesATemplateItsOwnName)
{
    // Reads the title from the file at each call, as the list of templates would show it.
    const auto shown = [&](const char* name) { return WsFanshowConcertItem(pathOf(name)).imageTitle(); };
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Show.concert"), WsDocument::SaveOperation::SaveAs));
    // Gives the saved concert a display name that differs from its file name. A template saved
    // elsewhere must not inherit it and is called "Mine" after its file; saving onto the concert
    // itself keeps "Stage Keys".
    const QVariantMap texts {{"_LOCALIZABLE_", QVariantMap {{"Name", "Stage Keys"}}}};
    folder.write("Show.concert/template.plist", writePropertyList(texts, PropertyListFormat::Xml).toStdString());
    ASSERT_TRUE(commands().saveTemplateToURL(pathOf("Mine.concert")));
    EXPECT_EQ(shown("Mine.concert"), "Mine");
    ASSERT_TRUE(commands().saveTemplateToURL(pathOf("Show.concert")));
    EXPECT_EQ(shown("Show.concert"), "Stage Keys") << "this is the template itself";
}

// In a shared folder, others can move what they cannot read.
TEST_F(Exchange, savesATemplateAndLeavesAloneWhatAMatePutsIntoIt)
{
    const fs::path diary = folder.write("Private/diary.txt", "secret"),
                   moved = folder.path() / "Mine.concert/template.plist";
    // Tries again and again to move the private folder to where the template's texts belong. The
    // move fails until the new concert folder exists, so it can succeed at any moment during the
    // save.
    std::jthread mate([&](const std::stop_token& end) {
        while (!end.stop_requested() && ::rename(diary.parent_path().c_str(), moved.c_str()) != 0) {}
    });
    ASSERT_TRUE(commands().saveTemplateToURL(pathOf("Mine.concert")));
    // The thread has to be finished before looking, or the folder could still be on its way. If
    // the save fails, the destructor of the thread stops and joins it as well.
    mate.request_stop();
    mate.join();
    // Whether the move succeeded is a matter of timing, so both places are accepted; what must not
    // happen is that the diary is gone.
    EXPECT_TRUE(fs::exists(diary) || fs::exists(moved / "diary.txt"));
}

TEST_F(Exchange, movesThePatchesAndLayoutsThatItReplacesToTheTrash)
{
    concert->mainWindowController()->setWindowMode(WsWindowMode::Layout);
    const auto patch = concert->concert()->getPatchAtIndex(0);
    // Picks the command by the ending, so that patches and layouts go through the same steps.
    const auto save = [&](const QString& name) {
        return name.endsWith("patch") ? commands().saveNodesToURL({patch}, pathOf(name))
                                      : commands().saveLayoutToURL(pathOf(name));
    };
    for (const auto* name : {"Mine.patch", "Mine.layout"}) {
        ASSERT_TRUE(save(name));
        // A file that the save did not write shows what becomes of the old folder: the new one
        // must not contain it, and the trash must.
        folder.write(std::string(name) + "/Takes/take.wav", "a mate has moved it there");
        ASSERT_TRUE(save(name));
        EXPECT_FALSE(QFileInfo::exists(pathOf(name) + "/Takes"));
        const auto trash = folder.path() / "data/Trash/files" / name;
        // The old folder may reach the trash after the save has returned, so this waits for it.
        EXPECT_TRUE(eventually([&] { return fs::exists(trash / "Takes/take.wav"); })) << name;
    }
}

// Its samples would be offered as templates.
TEST_F(Exchange, savesTheTemplateOfAProjectInAFolderOfItsOwn)
{
    concert->setProject(true);
    const auto templates = pathOf("Templates");
    QDir().mkpath(templates);
    // The file dialog begins in this folder, so pressing Return accepts the suggested name there.
    // The dialog blocks, which is why the key press is scheduled first.
    UserSettings::standard().setValue(templates, "WsCurrentOpenPanelPath_concertTemplate");
    QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Return); });
    commands().saveAsTemplate();
    // The fixture does not clear this setting, so it is removed here before the expectations.
    UserSettings::standard().remove("WsCurrentOpenPanelPath_concertTemplate");
    // One entry means that the concert and the folders of the project lie together in a folder
    // named after it, with nothing beside it.
    EXPECT_EQ(QDir(templates).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("Untitled Concert"));
    EXPECT_EQ(concertPackage::findProjectConcertInFolder(templates + "/Untitled Concert"), "Untitled Concert.concert");
}

TEST_F(Exchange, makesTheFolderOfAProjectThatIsSavedAs)
{
    QDir().mkpath(pathOf("Gigs"));
    const auto chosen = pathOf("Gigs/Show.concert");
    {
        WsSaveAsOptionsController options(*concert);
        EXPECT_EQ(options.panelUserEnteredFilename(chosen), chosen) << "no project";
        // For a project, a folder named after the file is put in between: Gigs/Show.concert
        // becomes Gigs/Show/Show.concert. The choice stays in the options until apply() hands it
        // to the concert, which has to happen before the save.
        options.setProject(true);
        const auto path = options.panelUserEnteredFilename(chosen);
        ASSERT_EQ(path, pathOf("Gigs/Show/Show.concert"));
        EXPECT_FALSE(concert->isProject()) << "not before it is saved";
        options.apply();
        ASSERT_TRUE(concert->saveToURLForSaveOperation(*path, WsDocument::SaveOperation::SaveAs));
    }
    // Made after the save, so it starts from the concert as it is now: a project whose own folder
    // is Gigs/Show.
    WsSaveAsOptionsController again(*concert);
    EXPECT_TRUE(again.isProject());
    const auto inside = pathOf("Gigs/Show/Other.concert");
    EXPECT_EQ(again.panelUserEnteredFilename(inside), inside) << "it is its own folder";
    {
        const AlertAnswer answer("Cancel");
        EXPECT_FALSE(again.panelUserEnteredFilename(chosen)) << "there is one already";
        EXPECT_TRUE(QFileInfo::exists(pathOf("Gigs/Show/Show.concert"))) << "replacing is left to the save";
    }
    // Without a file of its own, the concert no longer counts Gigs/Show as its folder, so the same
    // path now raises a question. "Use" keeps the path, and "Create" puts a folder Other inside
    // the existing one.
    concert->resetFileReference();
    for (const auto& [button, expected] : {std::pair {"Use", inside}, std::pair {"Create", pathOf("Gigs/Show/Other/Other.concert")}}) {
        const AlertAnswer answer(button);
        EXPECT_EQ(again.panelUserEnteredFilename(inside), expected);
        EXPECT_TRUE(answer.messages().first().contains("Existing project folder found."));
    }
}

TEST_F(Exchange, aProjectWhoseFolderCannotBeMadeTellsWhy)
{
    WsSaveAsOptionsController options(*concert);
    options.setProject(true);
    const AlertAnswer answer("OK");
    // Common Linux file systems allow 255 bytes for a name, so a folder with 300 letters can't be
    // made, and the system's own reason has to reach the user.
    EXPECT_FALSE(options.panelUserEnteredFilename(pathOf(QString(300, 'a') + ".concert")));
    EXPECT_EQ(answer.details(), QStringList("File name too long"));
}

// The project's files would lie where the link leads, such as among the user's plug-ins.
TEST_F(Exchange, takesNoLinkForTheFolderOfAProject)
{
    QDir().mkpath(pathOf("Plug-Ins"));
    // The link has the name that the project's folder would get, and it leads to an existing
    // folder. It must be refused rather than used as if it were that folder.
    ASSERT_TRUE(QFile::link("Plug-Ins", pathOf("Show")));
    WsSaveAsOptionsController options(*concert);
    options.setProject(true);
    const AlertAnswer answer("OK");
    EXPECT_FALSE(options.panelUserEnteredFilename(pathOf("Show.concert")));
    EXPECT_EQ(answer.details(), QStringList("There is another folder of that name. Choose another name."));
}

TEST_F(Exchange, undoInAProjectsWindowTakesBackNoEditOfTheConcert)
{
    const auto patch = concert->concert()->getPatchAtIndex(0);
    // An edit of the concert that an undo reaching the wrong window would take back.
    patch->setName("Lead");
    auto* settings = new WsProjectSettingsWindowController(*concert);
    settings->centreAndShow(nullptr);
    // The key goes to the widget that has the focus, so the window has to be active first.
    ASSERT_TRUE(eventually([&] { return settings->window()->isActiveWindow(); }));
    QTest::keyClick(settings->window()->focusWidget(), Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(patch->name(), "Lead");
}

// Or what is added later would stay where only this computer finds it.
TEST_F(Exchange, aConcertThatBecomesAProjectGoesOnCopyingWhatItHasTaken)
{
    concert->setProject(false);
    concert->setShouldCopyOVTFiles(false);
    concert->setShouldCopyOVTSamples(false);
    concert->setShouldCopyLoopPlaybackFiles(false);
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Show.concert"), WsDocument::SaveOperation::SaveAs));
    // Copying is asked for just the first kind of file. Both of its copy settings have to be
    // switched on by this, while the one for loop playback, whose files are left, stays off.
    ASSERT_TRUE(concert->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
        kPnCopyFiles, kPnLeaveFiles, kPnLeaveFiles, kPnLeaveFiles, false));
    EXPECT_TRUE(concert->shouldCopyOVTFiles() && concert->shouldCopyOVTSamples());
    EXPECT_FALSE(concert->shouldCopyLoopPlaybackFiles());
}

TEST_F(Exchange, renamesAndConsolidatesFromWindows)
{
    concert->setProject(true);
    QDir().mkpath(pathOf("Gigs/Show"));
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Gigs/Show/Show.concert"), WsDocument::SaveOperation::SaveAs));
    auto* rename = new WsRenameProjectWindowController(*concert);
    EXPECT_EQ(rename->newName(), "Show");
    // An empty name and one with a leading dot, which would hide the file, are each refused with a
    // single message.
    for (const auto* name : {"", ".Tour"}) {
        rename->setNewName(name);
        const AlertAnswer answer("OK");
        rename->rename();
        EXPECT_EQ(answer.messages().size(), 1) << name;
    }
    rename->setNewName("Tour");
    rename->centreAndShow(nullptr);
    // Return triggers the renaming in the window. The concert file gets the new name, but its
    // folder is still called Show.
    QTest::keyClick(rename->window(), Qt::Key_Return);
    EXPECT_EQ(concert->filePath(), pathOf("Gigs/Show/Tour.concert"));

    WsConsolidateProjectWindowController consolidate(*concert);
    using Window = WsConsolidateProjectWindowController;
    EXPECT_EQ(consolidate.projectPath(), pathOf("Gigs/Show"));
    QDir().mkpath(pathOf("Gigs/Copy"));
    // The path has to follow each save. The second place is the first folder again, where the
    // consolidation at the end is expected to work.
    for (const auto* place : {"Gigs/Copy", "Gigs/Show"}) {  // while the window is open
        ASSERT_TRUE(
            concert->saveToURLForSaveOperation(pathOf(place) + "/Tour.concert", WsDocument::SaveOperation::SaveAs));
        EXPECT_EQ(consolidate.projectPath(), pathOf(place));
    }
    // Choosing to move asks a question, and the answer decides the mode: the same call ends in
    // Copy, Leave or Move.
    for (const auto& [button, mode] : {std::pair {"No, copy instead", Window::Copy}, std::pair {"No, leave", Window::Leave},
             std::pair {"Yes, move", Window::Move}}) {
        const AlertAnswer answer(button);
        consolidate.setOVTMode(Window::Move);
        EXPECT_EQ(consolidate.OVTMode(), mode);
    }
    // The last answer left the mode at Move, so this also shows that copying everything replaces
    // an earlier choice.
    consolidate.copyAll();
    EXPECT_EQ(consolidate.OVTMode(), Window::Copy);
    consolidate.consolidate();
    EXPECT_FALSE(QDir(pathOf("Gigs/Show/Sampler Instruments")).isEmpty());
}
